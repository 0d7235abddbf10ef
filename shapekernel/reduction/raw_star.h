// Stores the neighbours that points had before a reduction began.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Stores the neighbours, the state and the features of a point at the time of the call to set().
class SHAPEKERNEL_EXPORT RawStar {
 public:
  /// Iterates over the neighbours.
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

  /// Stores the present neighbours, state and features of the point. The mesh must have its
  /// neighbourhood information.
  void set(RawMesh const& mesh, unsigned int const& point);

  unsigned int pointState() const { return m_flags & ~POINT_FEATURE_BITS; }
  unsigned int pointFeature() const { return m_flags & POINT_FEATURE_BITS; }
  ConstIterator start() const { return ConstIterator(*this); }

 private:
  unsigned int m_point = NO_ID;
  Array<unsigned int> m_fan;
  unsigned int m_flags = 0;
};

/// Stores the neighbours of many points in one block of memory.
class RawStars {
 public:
  /// Stores the neighbours of the point. The first point added gets index 0, the next one index 1,
  /// and so on.
  void add(Topology const& topology, unsigned int point);
  unsigned int size() const { return static_cast<unsigned int>(m_begins.size()) - 1; }
  /// Returns the neighbours of the point that was added with index i.
  std::span<unsigned int const> neighbors(unsigned int i) const {
    return {m_neighbors.data() + m_begins[i], m_neighbors.data() + m_begins[i + 1]};
  }

 private:
  std::vector<std::size_t> m_begins = {0};
  std::vector<unsigned int> m_neighbors;
};

}  // namespace pxg::geometry
