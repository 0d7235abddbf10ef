#pragma once

namespace pxg::geometry {

/// The index or id that stands for "none": no point, no triangle, no face, no knot, no array.
constexpr unsigned int NO_ID = 0xFFFFFFFF;

}  // namespace pxg::geometry
