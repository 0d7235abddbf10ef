#pragma once

#include <vector>

#include "shapekernel/mesh/topology.h"

namespace pxg::geometry {

/// Sorts the triangles or the points of a mesh by refinement level. There is one doubly linked list
/// for each level, in the order in which elements were added. The levels and the links are stored
/// in arrays of the mesh.
struct LevelLists {
  // For each element, the ids of the previous and the next one in its list.
  using Links = DataArray<math::Vec2<unsigned int>>;

  struct Ends {
    unsigned int first = NO_ID;
    unsigned int last = NO_ID;
  };

  unsigned int numLevels() const { return static_cast<unsigned int>(ends.size()); }
  unsigned int first(unsigned int level) const {
    return level < ends.size() ? ends[level].first : NO_ID;
  }
  /// Returns true when the element is in the list of its level. Elements that the application has
  /// added since initSubdivision are in no list. Split points are in no list either until a
  /// triangle has been split at them.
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

  /// Removes an element from its list. Its stored level and links don't change. Empty lists of the
  /// highest levels are deleted.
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
