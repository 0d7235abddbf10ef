// What lay around points before a reduction began.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// A point, its neighbours, its state and its features at one moment.
class SHAPEKERNEL_EXPORT RawStar {
 public:
  /// Walks over the neighbours.
  class ConstIterator {
   public:
    unsigned int const& operator*() const { return m_star->m_fan[m_position]; }
    ConstIterator& operator++() {
      ++m_position;
      return *this;
    }
    bool stop() const { return m_position >= m_star->m_fan.size(); }

   private:
    friend class RawStar;
    explicit ConstIterator(RawStar const& star) : m_star(&star) {}

    RawStar const* m_star;
    unsigned int m_position = 0;
  };

  /// The mesh must have its neighbourhood.
  void set(RawMesh const& mesh, unsigned int const& point);

  unsigned int pointState() const { return m_flags & ~POINT_FEATURE_BITS; }
  unsigned int pointFeature() const { return m_flags & POINT_FEATURE_BITS; }
  ConstIterator start() const { return ConstIterator(*this); }

 private:
  unsigned int m_point = NO_ID;
  Array<unsigned int> m_fan;
  unsigned int m_flags = 0;
};

/// The neighbours of many points, in one piece of memory.
class RawStars {
 public:
  /// The points are numbered in the order in which they come.
  void add(Topology const& topology, unsigned int point);
  unsigned int size() const { return static_cast<unsigned int>(m_begins.size()) - 1; }
  std::span<unsigned int const> neighbors(unsigned int i) const {
    return {m_neighbors.data() + m_begins[i], m_neighbors.data() + m_begins[i + 1]};
  }

 private:
  std::vector<std::size_t> m_begins = {0};
  std::vector<unsigned int> m_neighbors;
};

}  // namespace pxg::geometry
