// Which way a cell between sample lines is split into two triangles.

#pragma once

namespace pxg::geometry {

/// Whether the diagonal that rises along u and v is taken, by the squares of both lengths: unless
/// the other one is clearly shorter. Equal ones would be decided by rounding.
inline bool takesRisingDiagonal(double sqrRising, double sqrFalling) {
  return 1.1 * sqrFalling > sqrRising;
}

}  // namespace pxg::geometry
