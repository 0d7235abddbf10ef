// Where the grid between the sample lines of a surface misses it.

#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <vector>

#include "shapekernel/brep/face_surface.h"

namespace pxg::geometry {

/// Whether there are sample lines both ways, and so cells between them.
inline bool hasLines(Face::Surface const& surface) {
  return surface.sampleSlotU(0).size() >= 2 && surface.sampleSlotV(0).size() >= 2;
}

/// A cell whose triangles are too far from the surface, and what keeps them from it: how far the
/// surface bends away from the sides that run along u, from those along v, and how far the corners
/// are from one plane. All distances are parts of the limit.
struct MissingCell {
  unsigned int column, row;  // along u and v
  float bendU, bendV, twist;
};

/// Measures points all over each cell, on the surface, against the triangles that the cell is split
/// into, and visits the cells beyond the limit until that returns false. Rows of cells are numbered
/// along v. Cells smaller than the tolerance say nothing. Each cell is split along the better
/// diagonal, unless it is told which one.
void findMissingCells(Face::Surface const& surface, std::size_t firstRow, std::size_t endRow,
                      double tolerance, double limit, std::optional<bool> isRising,
                      std::function<bool(MissingCell const&)> const& visit);

/// Into how many parts the intervals between lines have to be divided.
struct GridParts {
  std::vector<unsigned char> alongU, alongV;
};

/// As few as bring all cells within the limit, as far as that can be told from here.
GridParts partsFor(std::vector<MissingCell> cells, std::size_t numColumns, std::size_t numRows);

}  // namespace pxg::geometry
