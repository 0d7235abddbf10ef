// Corners of the surfaces of a surface row: parameters at which lines that run along the row can
// change their direction suddenly. Chords should end there instead of cutting corners off.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

/// True when the lines of a surface along its row are straight between knots.
bool isPolyline(BodyTessellator::SurfaceArrayTessData const& data);

/// Returns the parameters at which a surface can have a corner, without the ends of the domain.
/// These are all inner knots if the lines are straight between knots.
std::span<double const> cornersOf(BodyTessellator::SurfaceArrayTessData const& data);

/// A corner of one surface of a row.
struct RowCorner {
  BodyTessellator::SurfaceArrayTessData* data;
  double param;
  double place;  // index of the fine sample before it, plus a fraction of the step from there
};

/// Adds fine parameters at the corners of all surfaces of a row, on every surface. On those without
/// a corner of their own there, the new parameters are interpolated. Returns the corners; `place`
/// is then the index of a fine sample. `tolerance` is the distance within which the corners of
/// neighbouring surfaces count as one.
std::vector<RowCorner> insertCorners(std::list<BodyTessellator::SurfaceArrayTessData>& row,
                                     double tolerance);

/// Returns the indices of the fine samples that lie on corners, in ascending order. The first and
/// the last fine sample aren't among them.
std::vector<int> cornerSamples(std::list<BodyTessellator::SurfaceArrayTessData> const& row);

/// Divides each interval i between the sample lines of a surface into parts[i] parts. New lines lie
/// on corners as far as there are enough of them. Where lines are straight between corners, an
/// interval without more corners gets no further lines.
Array<double> divideAtCorners(BodyTessellator::SurfaceArrayTessData const& data,
                              Array<double> const& lines, std::span<unsigned char const> parts);

}  // namespace pxg::geometry
