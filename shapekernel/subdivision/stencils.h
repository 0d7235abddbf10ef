// Stencils: the existing points from which the position of a new point is computed.

#pragma once

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Stencil {
 public:
  virtual ~Stencil() = default;
  virtual unsigned int& operator[](unsigned int i) = 0;
  virtual unsigned int const& operator[](unsigned int i) const = 0;
  virtual bool regular() const = 0;
  virtual unsigned int numPoints() const = 0;
};

/// The twelve points in and around a triangle, in order. For each corner k there are four:
///
///   4k      the corner itself
///   4k + 1  the point beyond the edge from the corner to point 4k + 2
///   4k + 2  the opposite corner of the triangle beyond edge k
///   4k + 3  the point beyond the edge from point 4k + 2 to the next corner
class SHAPEKERNEL_EXPORT RegularStencil final : public Stencil {
 public:
  static constexpr unsigned int SIZE = 12;

  /// Leaves the ids uninitialized; call init before reading them.
  RegularStencil() {}

  void init() { m_points.fill(NO_ID); }
  unsigned int& operator[](unsigned int i) override { return m_points[i]; }
  unsigned int const& operator[](unsigned int i) const override { return m_points[i]; }
  unsigned int& operator()(unsigned int i, unsigned int j) { return m_points[(i + j) % SIZE]; }
  unsigned int const& operator()(unsigned int i, unsigned int j) const {
    return m_points[(i + j) % SIZE];
  }
  bool regular() const override { return true; }
  unsigned int numPoints() const override { return SIZE; }
  /// Returns the index in the stencil of a corner of the triangle. Returns 0xFFFFFFFF for any other
  /// point.
  unsigned int offset(unsigned int point) const {
    for (unsigned int i = 0; i < SIZE; i += 4) {
      if (m_points[i] == point) return i;
    }
    return NO_ID;
  }
  bool valid() const { return std::ranges::find(m_points, NO_ID) == m_points.end(); }

 private:
  std::array<unsigned int, SIZE> m_points;
};

/// A ring of points around an extraordinary vertex: a point inside the surface at which other than
/// six triangles meet. It also counts the triangles that use a point of the ring as their split
/// point.
class SHAPEKERNEL_EXPORT ExtraStencil final : public Stencil {
 public:
  /// Sets the number of points. New ids are 0xFFFFFFFF.
  void init(unsigned int n) {
    m_points.resize(n, NO_ID);
    m_sortedIndices.clear();
  }
  unsigned int& operator[](unsigned int i) override {
    m_sortedIndices.clear();
    return m_points[i];
  }
  unsigned int const& operator[](unsigned int i) const override { return m_points[i]; }
  // The index i + j is taken modulo the number of points. The ring must not be empty.
  unsigned int& operator()(unsigned int i, unsigned int j) { return (*this)[(i + j) % size()]; }
  unsigned int const& operator()(unsigned int i, unsigned int j) const {
    return m_points[(i + j) % size()];
  }
  bool regular() const override { return false; }
  unsigned int numPoints() const override { return size(); }
  unsigned int size() const { return static_cast<unsigned int>(m_points.size()); }
  /// Returns the first index of a point, or 0xFFFFFFFF if it isn't in the ring.
  unsigned int offset(unsigned int point) const {
    if (!m_sortedIndices.empty()) {
      auto const found = std::ranges::lower_bound(m_sortedIndices, std::pair(point, 0u));
      return found == m_sortedIndices.end() || found->first != point ? NO_ID : found->second;
    }
    auto const found = std::ranges::find(m_points, point);
    return found == m_points.end() ? NO_ID : static_cast<unsigned int>(found - m_points.begin());
  }
  /// Prepares a large ring for fast calls of offset(), by storing a sorted copy of its ids. Any
  /// write access to a point of the ring deletes this copy.
  void sortPlaces() {
    if (size() <= 64) return;
    m_sortedIndices.clear();
    for (unsigned int i = 0; i < size(); ++i) m_sortedIndices.emplace_back(m_points[i], i);
    std::ranges::sort(m_sortedIndices);
  }
  bool valid() const { return std::ranges::find(m_points, NO_ID) == m_points.end(); }

  void addRef() { ++m_numRefs; }
  /// Decreases the number of triangles that use the ring. Returns true when none is left.
  bool removeRef() { return --m_numRefs == 0; }
  bool isUsed() const { return m_numRefs != 0; }

 private:
  std::vector<unsigned int> m_points;
  // A copy of the ids in m_points, sorted so that offset() finds them quickly, each with its index
  // in m_points. Empty for small rings, and from a change of m_points until the next call of
  // sortPlaces().
  std::vector<std::pair<unsigned int, unsigned int>> m_sortedIndices;
  unsigned int m_numRefs = 0;
};

}  // namespace pxg::geometry
