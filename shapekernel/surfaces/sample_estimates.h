#pragma once

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/surfaces/bezier_patches.h"
#include "shapekernel/surfaces/step_pyramid.h"

namespace pxg::geometry {

/// How densely a surface has to be sampled, and where its patches lie, as their Bezier points tell.
///
/// Chords of n equal steps stray from a patch by no more than its bend divided by n squared.
struct SampleEstimates {
  using Box = BoundingBox<math::Vec3<double>>;

  SampleEstimates() = default;
  SampleEstimates(ControlNet const& net, BezierPatches const& bezierPatches);

  bool isEmpty() const { return boxes.empty(); }
  std::size_t sizeInMemory() const;

  /// Nearly all surfaces are a single patch.
  template <typename T>
  using Values = SmallArray<T, 1>;

  Values<math::Vec2<double>> bends;  ///< along u and v of each patch; u runs fastest
  Values<double> intervals[2];       ///< the strongest bend of the patches on each knot interval
  double strongest[2] = {};          ///< of all intervals
  double sumOfRoots[2] = {};         ///< the numbers of samples follow the roots of the bends
  StepPyramid steps;
  Values<Box> boxes;  ///< hold the patches, before any transform
  Values<Box> rowBoxes;
};

}  // namespace pxg::geometry
