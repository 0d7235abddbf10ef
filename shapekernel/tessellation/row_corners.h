// Corners of the surfaces of a surface row: parameters at which lines that run along the row can
// change their direction suddenly. Chords should end there instead of cutting corners off.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

/// True when the lines of a surface along v, or along u, are straight between knots.
inline bool isPolygonal(Face::Surface const& surface, bool alongV) {
  return (alongV ? surface.degreeV() : surface.degreeU()) == 1;
}

/// True when all lines of a surface row are straight between knots, and only the distance limits
/// the length of their chords. Then chords need to end only at knots.
bool isPolygonalRow(std::span<RowMember const> row, bool alongV, TessellatorConfig const& config);

/// Returns the parameters between two others at which a surface can have a corner. These are all
/// knots if its lines are straight between knots.
std::span<double const> cornersBetween(Face::Surface const& surface, bool alongV, double start,
                                       double end);

/// A corner of one surface of a row.
struct RowCorner {
  BodyTessellator::SurfaceArrayTessData* data;
  double param;
  double place;  // index of the fine sample before it, plus a fraction of the step from there
};

/// Adds fine parameters at the corners of all surfaces of a row, on every surface. On surfaces
/// without a corner of their own there, the new parameters are interpolated. Returns the corners;
/// `place` is then the index of a fine sample. `tolerance` is the distance within which the corners
/// of neighbouring surfaces count as one.
std::vector<RowCorner> insertCorners(std::list<BodyTessellator::SurfaceArrayTessData>& row,
                                     double tolerance);

/// Returns the indices of the fine samples at which any surface of a row has a corner, in ascending
/// order, without the first and the last fine sample.
std::vector<int> cornerSamples(std::list<BodyTessellator::SurfaceArrayTessData> const& row);

/// Divides each interval i between the sample lines of a surface into parts[i] parts. New lines lie
/// on corners as far as there are enough of them. If the lines are straight between corners, an
/// interval with fewer corners gets a line at each of them, and no others.
Array<double> divideAtCorners(BodyTessellator::SurfaceArrayTessData const& data,
                              Array<double> const& lines, std::span<unsigned char const> parts);

}  // namespace pxg::geometry
