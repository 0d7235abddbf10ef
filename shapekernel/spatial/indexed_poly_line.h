#pragma once

#include <vector>

#include "shapekernel/foundation/bounding_box.h"

namespace pxg::geometry {

/// A line through points of an array. It stores only the indices of the points, so the array must
/// outlive the line. The last index of a closed line is the same as the first.
template <typename PointArray>
class IndexedPolyLine {
 public:
  using Point = typename PointArray::value_type;
  using Scalar = typename Point::Scalar;

  explicit IndexedPolyLine(PointArray const* points) : m_points(points) {}

  void pushBack(unsigned int index) {
    m_indices.push_back(index);
    m_boxValid = false;
  }
  /// Removes all indices and keeps the memory.
  void clear() {
    m_indices.clear();
    m_boxValid = false;
  }

  PointArray const& points() const { return *m_points; }
  std::vector<unsigned int> const& indices() const { return m_indices; }
  std::size_t size() const { return m_indices.size(); }
  Point const& operator[](std::size_t i) const { return (*m_points)[m_indices[i]]; }

  /// Returns true when the line has at least two indices and its ends have the same position.
  bool isClosed() const {
    Scalar const epsilon = std::numeric_limits<Scalar>::epsilon();
    return size() >= 2 && isWithin((*this)[0], (*this)[size() - 1], epsilon);
  }

  /// Returns the box of the line. It is computed at the first call after a change. During that call
  /// no other thread may use the line.
  BoundingBox<Point> const& boundingBox() const {
    if (!m_boxValid) {
      m_box = {};
      for (unsigned int const index : m_indices) m_box.extend((*m_points)[index]);
      m_boxValid = true;
    }
    return m_box;
  }

  /// Returns the area inside a closed line in the plane, positive when the line runs
  /// counterclockwise. Returns 0 for an open line.
  Scalar signedArea() const requires(Point::DIMENSION == 2) {
    if (size() <= 2 || !isClosed()) return 0;
    Scalar sum = 0;
    for (std::size_t i = 1; i < size(); ++i) {
      Point const &a = (*this)[i - 1], &b = (*this)[i];
      sum += a.x * b.y - b.x * a.y;
    }
    return Scalar(0.5) * sum;
  }

  /// Returns true when a closed line in the plane winds around the point an odd number of times.
  bool isInside(Point const& p) const requires(Point::DIMENSION == 2) {
    if (!isClosed() || !boundingBox().contains(p)) return false;
    bool inside = false;
    for (std::size_t i = 1; i < size(); ++i) {
      Point const &a = (*this)[i - 1], &b = (*this)[i];
      if ((a.y > p.y) == (b.y > p.y)) continue;
      if (p.x < a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x)) inside = !inside;
    }
    return inside;
  }

 private:
  mutable BoundingBox<Point> m_box;
  mutable bool m_boxValid = false;
  PointArray const* m_points;
  std::vector<unsigned int> m_indices;
};

}  // namespace pxg::geometry
