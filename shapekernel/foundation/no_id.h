#pragma once

namespace pxg::geometry {

/// Stands for none wherever elements have numbers: points, triangles, faces, knots, arrays.
constexpr unsigned int NO_ID = 0xFFFFFFFF;

}  // namespace pxg::geometry
