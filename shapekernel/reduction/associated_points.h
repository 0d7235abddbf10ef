// Remembers the points that a reduction has removed. Each removed point is associated with the
// triangle that now covers its position. So later collapses can keep the surface close to the
// removed points.

#pragma once

#include <vector>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/foundation/zeroed_array.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// Holds a list of removed points for each triangle of a mesh.
class AssociatedPoints {
 public:
  struct Point {
    unsigned int id;
    // The point is in the list of the triangle to which this edge belongs. If the point lay on a
    // border or a feature, the border or feature now runs along this edge.
    unsigned int edge;
    // feature bits that the point had before its removal; 0 for a point on a border
    unsigned int feature;
    bool isBoundary;
    math::Vec3<float> position;

    /// Returns true when the point lay on a border or a feature. The distance of such a point is
    /// measured to the edge that now belongs to the border or feature, not to the surface.
    bool isSpecial() const { return isBoundary || feature != 0; }
  };

  AssociatedPoints() = default;
  AssociatedPoints(unsigned int numPoints, unsigned int numTriangles)
      : m_entries(numPoints), m_first(numTriangles, NO_ID) {}

  /// Adds the point to the list of the triangle to which point.edge belongs. A point can be in only
  /// one list.
  void add(Point const& point) {
    unsigned int& first = m_first[edge::triangle(point.edge)];
    m_entries[point.id] = {point, first};
    first = point.id;
  }
  void clear(unsigned int triangle) { m_first[triangle] = NO_ID; }

  /// Ask the processor to load the list of a triangle before it is needed. Call prefetch() first
  /// and prefetchPoint() later: the second needs the data that the first one loads.
  void prefetch(unsigned int triangle) const { __builtin_prefetch(&m_first[triangle]); }
  void prefetchPoint(unsigned int triangle) const {
    unsigned int const id = m_first[triangle];
    if (id != NO_ID) __builtin_prefetch(&m_entries[id]);
  }

  /// Calls f with each point in the list of the triangle.
  template <typename F>
  void forEach(unsigned int triangle, F f) const {
    for (unsigned int id = m_first[triangle]; id != NO_ID; id = m_entries[id].next)
      f(m_entries[id].point);
  }

 private:
  struct ListEntry {
    Point point;
    unsigned int next;
  };

  // for each removed point: its data and the next point in its list; undefined for all other points
  ZeroedArray<ListEntry> m_entries;
  // for each triangle: the first point in its list, or NO_ID
  std::vector<unsigned int> m_first;
};

}  // namespace pxg::geometry
