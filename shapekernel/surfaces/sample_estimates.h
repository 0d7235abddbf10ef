#pragma once

#include "shapekernel/surfaces/bezier_patches.h"

namespace pxg::geometry {

/// How densely a surface has to be sampled, from bounds on its derivatives.
///
/// Chords of n equal steps stray from a patch by no more than its bend divided by n squared.
struct SampleEstimates {
  struct Patch {
    double bend[2];   ///< along u and v
    double speed[2];  ///< the length that a step across the patch may cover
  };

  SampleEstimates() = default;
  SampleEstimates(ControlNet const& net, BezierPatches const& bezierPatches);

  Array<Patch> patches;        ///< u runs fastest
  Array<double> intervals[2];  ///< the strongest bend of the patches on each knot interval
};

}  // namespace pxg::geometry
