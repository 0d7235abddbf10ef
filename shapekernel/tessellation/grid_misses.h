// Finds where the grid between the sample lines of a surface is too far from the surface.

#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <vector>

#include "shapekernel/brep/face_surface.h"

namespace pxg::geometry {

/// The largest distance that a mesh may have from its surface, in multiples of maxDist.
inline constexpr double MOST_DISTANCE = 1.1;
/// The same for the points at which a grid is measured. It is smaller, because points between the
/// measured ones can be farther away.
inline constexpr double MOST_MEASURED_DISTANCE = 1.06;

/// True when a surface has at least two sample lines in each direction, and so cells between them.
inline bool hasLines(Face::Surface const& surface) {
  return surface.sampleSlotU(0).size() >= 2 && surface.sampleSlotV(0).size() >= 2;
}

/// A cell whose triangles are too far from the surface, and the reasons for it.
///
/// bendU tells how far the surface is from the straight sides of the cell that run along u, and
/// bendV the same for the sides along v. `twist` tells how far the corners are from a common plane.
/// All three are divided by the distance limit.
struct DistantCell {
  unsigned int column, row;  // indices of the cell along u and v
  float bendU, bendV, twist;
};

/// Calls visit for each cell whose triangles are farther from the surface than `limit`. Looks only
/// at the rows of cells from firstRow to before endRow, counted along v. Stops when visit returns
/// false.
///
/// Each cell is compared with many points of the surface. Cells with all sides shorter than
/// `tolerance` are skipped. isRising chooses the diagonal that splits each cell: true for the one
/// from the lower left to the upper right corner, false for the other one. Without a value, each
/// cell is split along its shorter diagonal.
void findDistantCells(Face::Surface const& surface, std::size_t firstRow, std::size_t endRow,
                      double tolerance, double limit, std::optional<bool> isRising,
                      std::function<bool(DistantCell const&)> const& visit);

/// The largest number of parts into which an interval between sample lines is divided at once.
inline constexpr unsigned char MOST_PARTS = 8;

/// How many parts to divide each interval between neighbouring sample lines into.
struct GridParts {
  std::vector<unsigned char> alongU, alongV;
};

/// Returns into how many parts each interval between sample lines has to be divided, so that all
/// triangles are close enough to the surface: at most MOST_PARTS, even if that isn't enough.
///
/// The numbers are small, but not always the smallest possible. The search takes the cells one
/// after the other, the worst first, and divides each in the direction that helps more. The
/// distances after the division are only estimated from bendU, bendV and twist, so the new grid has
/// to be measured again.
///
/// Where lines are straight between corners, `polygonal` holds one part more than there are corners
/// inside each interval: with so many parts, the lines aren't bent anymore. Everywhere else it
/// holds a number above MOST_PARTS.
GridParts partsFor(std::vector<DistantCell> cells, GridParts const& polygonal);

}  // namespace pxg::geometry
