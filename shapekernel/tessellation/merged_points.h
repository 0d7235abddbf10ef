#pragma once

#include <span>

#include "shapekernel/foundation/unset_array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class StageRunner;

/// The result of merging close points: which points are kept, and which kept point replaces each of
/// the others.
struct MergedPoints {
  UnsetArray<unsigned int> kept;  // indices of the kept points, ascending
  // For each point, the index in `kept` of the point that replaces it.
  UnsetArray<unsigned int> ids;
};

/// Merges close points. Each point, in order, is replaced by the nearest kept point before it that
/// is closer than `distance`. If there is none, the point is kept itself.
MergedPoints mergeClosePoints(std::span<math::Vec3<float> const> points, float distance,
                              StageRunner& stage);

}  // namespace pxg::geometry
