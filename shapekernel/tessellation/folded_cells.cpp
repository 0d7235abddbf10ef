// Triangulates a cell in space instead of in the domain, as a last resort for cells whose triangles
// would fold over. The pieces of the loops in the cell are moved onto the surface and triangulated
// there. Then the corners of the triangles are mapped back to domain points.

#include <algorithm>
#include <list>
#include <set>
#include <utility>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/spatial/polygon_clipper.h"
#include "shapekernel/spatial/polygon_triangulators.h"
#include "shapekernel/tessellation/domain_tolerance.h"
#include "shapekernel/tessellation/face_tess_data.h"

namespace pxg::geometry {

namespace {

using Point = Vec3<double>;

/// The points of one cell in space, and the domain point of each. The search is linear, because a
/// cell has few points.
struct CellPoints {
  Array<Point> points;
  Array<unsigned int> domainPoints;

  unsigned int nearest(Point const& p, double distance) const {
    unsigned int nearest = NO_ID;
    double least = distance * distance;
    for (unsigned int i = 0; i < points.size(); ++i) {
      double const sqrDist = (points[i] - p).squaredLength();
      if (sqrDist < least) least = sqrDist, nearest = i;
    }
    return nearest;
  }
  unsigned int add(Point const& p, unsigned int domainPoint) {
    points.push_back(p);
    domainPoints.push_back(domainPoint);
    return static_cast<unsigned int>(points.size()) - 1;
  }
};

/// A set of edges that occur an odd number of times. It is empty when every edge has been toggled
/// an even number of times.
class UnpairedEdges {
 public:
  void toggle(unsigned int a, unsigned int b) {
    auto const [edge, isNew] = m_edges.insert(std::minmax(a, b));
    if (!isNew) m_edges.erase(edge);
  }
  bool empty() const { return m_edges.empty(); }

 private:
  std::set<std::pair<unsigned int, unsigned int>> m_edges;
};

}  // namespace

bool BodyTessellator::tessellateQuad3D(FaceTessData& data, Array<Vec3<unsigned int>>& triangles,
                                       int j, int i, int, int) const {
  Vec2<double> const low(data.linesU[j], data.linesV[i]);
  Vec2<double> const high(data.linesU[j + 1], data.linesV[i + 1]);
  double const box[4] = {low.x, low.y, high.x, high.y};

  double const unit = unitForMesh(*data.surface, data.config->maxDist());
  double const raster = lengths::CELL_RASTER * unit, samePoint = lengths::SAME_CELL_POINT * unit;

  CellPoints cell;
  std::list<GluTriangulator::PolyLine> lines;
  for (FaceTessData::DomainPolygon const& polygon : data.loopPolygons) {
    if (polygon.size() == 0) continue;
    BoxClipper clipper;
    clipper.epsilon = data.domainEpsilon;
    BoxClipper::Piece& whole = clipper.pieces.emplace_back();
    for (std::size_t k = 0; k + 1 < polygon.size(); ++k) {
      if (!whole.empty() && polygon[k] == whole.back().point) continue;
      whole.push_back({polygon[k]});
      whole.back().tag = polygon.indices()[k] + 1;
    }
    clipper.clipToBox(box);
    for (BoxClipper::Piece const& piece : clipper.pieces) {
      if (piece.empty()) continue;
      GluTriangulator::PolyLine& line = lines.emplace_back(&cell.points);
      for (ClipPoint const& corner : piece) {
        unsigned int const domainPoint = data.domainPointAt(corner.point);
        // Gives up if a polygon corner was moved onto the side of the cell. The neighbouring cell
        // doesn't have this point on its side, so there would be a crack.
        if (corner.tag && corner.tag != domainPoint + 1) return false;
        Point p = data.point(domainPoint);
        for (int axis : {0, 1, 2}) p[axis] = snapped(p[axis], raster);
        unsigned int id = cell.nearest(p, samePoint);
        if (id == NO_ID) id = cell.add(p, domainPoint);
        // Gives up if two corners have become one, because the raster is too coarse for this cell.
        // The neighbouring cell has both, so there would be a crack.
        if (cell.domainPoints[id] != domainPoint) return false;
        if (line.size() == 0 || line.indices().back() != id) line.pushBack(id);
      }
      if (line.indices().front() != line.indices().back()) line.pushBack(line.indices().front());
    }
  }

  Array<GluTriangulator::PolyLine*> linePointers;
  for (GluTriangulator::PolyLine& line : lines) linePointers.push_back(&line);
  Polygon3DTessellator triangulator(linePointers);
  triangulator.startTessellation();
  std::vector<bool> isUsed(cell.points.size());
  Array<unsigned int> corners;
  for (Point const& p : triangulator.meshPoints()) {
    unsigned int id = cell.nearest(p, 0.5 * samePoint);
    if (id == NO_ID) {
      // The triangulator adds a point where lines cross. Projects it onto the surface to find its
      // domain point.
      Vec2<double> uv;
      Point foot;
      data.surface->findParameter(uv, foot, p, samePoint, samePoint, false, low.x, high.x, low.y,
                                  high.y, false);
      id = cell.add(p, data.domainPointAt(uv));
    }
    if (id < isUsed.size()) isUsed[id] = true;
    corners.push_back(cell.domainPoints[id]);
  }
  if (corners.size() < 3 || !std::ranges::all_of(isUsed, [](bool is) { return is; })) return false;
  Array<Vec3<unsigned int>> ofCell;
  for (std::size_t k = 0; k + 2 < corners.size(); k += 3) {
    ofCell.push_back({corners[k], corners[k + 1], corners[k + 2]});
  }
  // Checks that the triangles fill the cell. For this, collects the edges that occur an odd number
  // of times, on the triangles and in `lines` together. If there are any, the cell would have a
  // hole: thin triangles have vanished because of the raster.
  UnpairedEdges edges;
  for (GluTriangulator::PolyLine const& line : lines) {
    for (std::size_t k = 1; k < line.size(); ++k) {
      edges.toggle(cell.domainPoints[line.indices()[k - 1]], cell.domainPoints[line.indices()[k]]);
    }
  }
  for (Vec3<unsigned int> const& t : ofCell) {
    for (int k = 0; k < 3; ++k) edges.toggle(t[k], t[(k + 1) % 3]);
  }
  if (!edges.empty() || checkForFoldedTriangles(data, ofCell)) return false;
  triangles.insert(triangles.end(), ofCell.begin(), ofCell.end());
  return true;
}

}  // namespace pxg::geometry
