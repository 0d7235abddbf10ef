#pragma once

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/surfaces/bezier_patches.h"
#include "shapekernel/surfaces/step_pyramid.h"

namespace pxg::geometry {

/// Estimates how densely a surface must be sampled, and where its patches lie. Both follow from the
/// Bezier points.
///
/// The bend of a patch along u or v is an upper bound for the distance between the patch and a
/// single chord in that direction. If the patch is divided into n equal steps, the bound falls to
/// the bend divided by n squared.
struct SampleEstimates {
  using Box = BoundingBox<math::Vec3<double>>;

  SampleEstimates() = default;
  SampleEstimates(ControlNet const& net, BezierPatches const& bezierPatches);

  bool isEmpty() const { return boxes.empty(); }
  std::size_t sizeInMemory() const;

  /// An array with room for one element without allocation, because nearly all surfaces have a
  /// single patch.
  template <typename T>
  using Values = SmallArray<T, 1>;

  Values<math::Vec2<double>> bends;  ///< the bends of each patch along u and v; u changes fastest
  /// For each knot interval of u and v, the largest bend of the patches in it. The bend is an upper
  /// bound for the distance between a patch and a single chord.
  Values<double> intervals[2];
  double strongest[2] = {};  ///< the largest bend along u and along v
  /// Sum of the square roots of `intervals`, for u and for v. The estimate of the total number of
  /// samples in a direction is computed from it.
  double sumOfRoots[2] = {};

  StepPyramid steps;
  Values<Box> boxes;  ///< for each patch, a box that contains it, before any transform
  Values<Box> rowBoxes;
};

}  // namespace pxg::geometry
