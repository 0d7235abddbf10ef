#pragma once

#include <span>
#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class StageRunner;

/// For each place the one that it joins: the nearest before it that stays, if that is closer than
/// the distance, or else itself, and then it stays.
std::vector<unsigned int> joinNearest(std::span<math::Vec3<float> const> places, float distance,
                                      StageRunner& stage);

}  // namespace pxg::geometry
