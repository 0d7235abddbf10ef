#pragma once

#include <array>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// A point of a surface and its partial derivatives, in the order point, u, v, uv, uu, vv. Only
/// derivatives up to `Order` are included.
template <int Order>
using Derivatives = std::array<math::Vec3<double>, (Order + 1) * (Order + 2) / 2>;

}  // namespace pxg::geometry
