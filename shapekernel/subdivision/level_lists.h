#pragma once

#include <vector>

#include "shapekernel/mesh/topology.h"

namespace pxg::geometry {

/// The triangles of a mesh, or its points, as one doubly linked list for each level, in the order
/// in which they came. The levels and the links are arrays of the mesh.
struct LevelLists {
  using Links = DataArray<math::Vec2<unsigned int>>;  // the elements before and after

  struct Ends {
    unsigned int first = NO_ID;
    unsigned int last = NO_ID;
  };

  unsigned int numLevels() const { return static_cast<unsigned int>(ends.size()); }
  unsigned int first(unsigned int level) const {
    return level < ends.size() ? ends[level].first : NO_ID;
  }
  /// Whether an element stands in the list of its level. Those that a host has added since the
  /// lists were made stand in none.
  bool contains(unsigned int id) const {
    if (!levels || !links || !levels->valid(id) || (*levels)[id] >= ends.size()) return false;
    return (*links)[id].x != NO_ID || ends[(*levels)[id]].first == id;
  }

  void append(unsigned int id, unsigned int level) {
    (*levels)[id] = level;
    if (level >= ends.size()) ends.resize(level + std::size_t(1));
    Ends& list = ends[level];
    (list.last == NO_ID ? list.first : (*links)[list.last].y) = id;
    (*links)[id] = {list.last, NO_ID};
    list.last = id;
  }

  /// The element keeps its level and its links. Levels that are empty at the top are dropped.
  void remove(unsigned int id) {
    math::Vec2<unsigned int> const link = (*links)[id];
    Ends& list = ends[(*levels)[id]];
    (link.x == NO_ID ? list.first : (*links)[link.x].y) = link.y;
    (link.y == NO_ID ? list.last : (*links)[link.y].x) = link.x;
    while (!ends.empty() && ends.back().first == NO_ID) ends.pop_back();
  }

  Topology::Words* levels = nullptr;
  Links* links = nullptr;
  std::vector<Ends> ends;
};

}  // namespace pxg::geometry
