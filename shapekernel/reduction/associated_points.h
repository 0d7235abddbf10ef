// Removed points stay associated with the triangles that took their place, so that the surface
// never moves too far from any of them.

#pragma once

#include <vector>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/foundation/zeroed_array.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// The removed points of a mesh, in a list for each triangle.
class AssociatedPoints {
 public:
  struct Point {
    unsigned int id;
    unsigned int edge;     // the edge of the mesh at which it lies; its triangle lists the point
    unsigned int feature;  // the features that it had; 0 for one of a border
    bool isBoundary;
    math::Vec3<float> position;

    /// Whether it stays on a border or a feature.
    bool isSpecial() const { return isBoundary || feature != 0; }
  };

  AssociatedPoints() = default;
  AssociatedPoints(unsigned int numPoints, unsigned int numTriangles)
      : m_rows(numPoints), m_first(numTriangles, NO_ID) {}

  /// Each point can be in one list.
  void add(Point const& point) {
    unsigned int& first = m_first[edge::triangle(point.edge)];
    m_rows[point.id] = {point, first};
    first = point.id;
  }
  void clear(unsigned int triangle) { m_first[triangle] = NO_ID; }

  /// Fetches the list in good time: first where it begins, then its first point.
  void prefetch(unsigned int triangle) const { __builtin_prefetch(&m_first[triangle]); }
  void prefetchPoint(unsigned int triangle) const {
    unsigned int const id = m_first[triangle];
    if (id != NO_ID) __builtin_prefetch(&m_rows[id]);
  }

  template <typename F>
  void forEach(unsigned int triangle, F f) const {
    for (unsigned int id = m_first[triangle]; id != NO_ID; id = m_rows[id].next)
      f(m_rows[id].point);
  }

 private:
  struct Row {
    Point point;
    unsigned int next;
  };

  ZeroedArray<Row> m_rows;  // by point; only those in a list mean something
  std::vector<unsigned int> m_first;
};

}  // namespace pxg::geometry
