#pragma once

#include <array>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// A point and its derivatives along u, v, uv, uu and vv, as far as the order goes.
template <int Order>
using Derivatives = std::array<math::Vec3<double>, (Order + 1) * (Order + 2) / 2>;

}  // namespace pxg::geometry
