// The choice of the diagonal that splits a cell between sample lines into two triangles.

#pragma once

namespace pxg::geometry {

/// True when the diagonal from the lower left to the upper right corner is to be used. The
/// arguments are the squared lengths of this diagonal and of the other one.
///
/// The other diagonal is used only if its squared length is at least 1.1 times smaller. Otherwise
/// rounding would decide between diagonals of equal length.
inline bool takesRisingDiagonal(double sqrRising, double sqrFalling) {
  return 1.1 * sqrFalling > sqrRising;
}

}  // namespace pxg::geometry
