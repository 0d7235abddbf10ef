#pragma once

#include <span>

#include "shapekernel/foundation/unset_array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class StageRunner;

/// Places after those that are close to each other have become one.
struct JoinedPlaces {
  UnsetArray<unsigned int> kept;  // the numbers of those that stay, ascending
  UnsetArray<unsigned int> ids;   // for each place, where that which stands for it is in kept
};

/// A place joins the nearest before it that stays, if that is closer than the distance, or else
/// stays itself.
JoinedPlaces joinNearest(std::span<math::Vec3<float> const> places, float distance,
                         StageRunner& stage);

}  // namespace pxg::geometry
