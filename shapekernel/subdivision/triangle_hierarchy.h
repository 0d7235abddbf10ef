// Records from which triangle each triangle was made.
//
// A triangle keeps its id when it is refined. Therefore the hierarchy has an entry for each level
// of a triangle, identified by the id and the level. Refining a triangle adds an entry with a
// higher level, and undoing the refinement removes this entry. So the entries of each id form a
// stack; its top is the present triangle. To save memory, an entry stores only its parent. The
// class Lookup finds children, too.

#pragma once

#include <compare>
#include <vector>

#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

struct TriangleHierarchyKey {
  TriangleHierarchyKey() = default;
  TriangleHierarchyKey(unsigned int t, unsigned int l) : triangle(t), level(l) {}
  auto operator<=>(TriangleHierarchyKey const&) const = default;

  unsigned int triangle = NO_ID;
  unsigned int level = NO_ID;
};

struct TriangleHierarchyItem {
  TriangleHierarchyKey parent;
  unsigned int numChildren = 0;
  TriangleHierarchyKey children[3];
};

class TriangleHierarchy {
 public:
  using Key = TriangleHierarchyKey;
  using Item = TriangleHierarchyItem;

  /// Finds parents and children. Becomes invalid when an entry is added or removed.
  class Lookup {
   public:
    explicit Lookup(TriangleHierarchy const& hierarchy)
        : m_hierarchy(hierarchy),
          m_firstChildren(hierarchy.m_nodes.size(), NO_ID),
          m_siblings(hierarchy.m_nodes.size(), NO_ID) {
      std::vector<Node> const& nodes = hierarchy.m_nodes;
      for (unsigned int i = 0; i < nodes.size(); ++i) {
        if (nodes[i].parent == NO_ID) continue;
        m_siblings[i] = m_firstChildren[nodes[i].parent];
        m_firstChildren[nodes[i].parent] = i;
      }
    }

    /// Returns the parent and the children of an entry. A key without an entry has neither.
    Item operator[](Key const& key) const {
      Item item;
      unsigned int const node = m_hierarchy.find(key);
      if (node == NO_ID) return item;
      std::vector<Node> const& nodes = m_hierarchy.m_nodes;
      if (nodes[node].parent != NO_ID) item.parent = nodes[nodes[node].parent].key;
      for (unsigned int c = m_firstChildren[node]; c != NO_ID; c = m_siblings[c]) {
        item.children[item.numChildren++] = nodes[c].key;
      }
      return item;
    }

   private:
    TriangleHierarchy const& m_hierarchy;
    std::vector<unsigned int> m_firstChildren;
    std::vector<unsigned int> m_siblings;
  };

  void clear() { *this = {}; }
  /// Reserves memory for numEntries more entries, and for triangle ids below numTriangles.
  void reserve(std::size_t numEntries, unsigned int numTriangles) {
    m_nodes.reserve(m_nodes.size() + numEntries);
    m_tops.reserve(numTriangles);
  }

  /// Adds an entry. Its level must be higher than all levels that the triangle already has. For an
  /// original triangle, which has no parent, `parent` must be an empty key. Otherwise the entry of
  /// the parent must exist. A parent can have at most three children.
  void add(Key const& key, Key const& parent) {
    unsigned int const parentNode = find(parent);
    unsigned int node = m_firstFree;
    if (node == NO_ID) {
      node = static_cast<unsigned int>(m_nodes.size());
      m_nodes.emplace_back();
    } else {
      m_firstFree = m_nodes[node].below;
    }
    if (key.triangle >= m_tops.size()) m_tops.resize(key.triangle + std::size_t(1), NO_ID);
    m_nodes[node] = {key, parentNode, m_tops[key.triangle]};
    m_tops[key.triangle] = node;
  }

  /// Removes the entry if it is the highest one of its triangle. Children must be removed before
  /// their parent.
  void remove(Key const& key) {
    if (key.triangle >= m_tops.size()) return;
    unsigned int const node = m_tops[key.triangle];
    if (node == NO_ID || m_nodes[node].key != key) return;
    m_tops[key.triangle] = m_nodes[node].below;
    m_nodes[node] = {{}, NO_ID, m_firstFree};
    m_firstFree = node;
  }

 private:
  struct Node {
    Key key;
    unsigned int parent = NO_ID;
    // Next lower entry of the same triangle; in a free node, the next free one.
    unsigned int below = NO_ID;
  };

  unsigned int find(Key const& key) const {
    unsigned int node = key.triangle < m_tops.size() ? m_tops[key.triangle] : NO_ID;
    while (node != NO_ID && m_nodes[node].key.level > key.level) node = m_nodes[node].below;
    return node != NO_ID && m_nodes[node].key == key ? node : NO_ID;
  }

  std::vector<Node> m_nodes;
  // For each triangle, the index in m_nodes of its entry with the highest level, or NO_ID.
  std::vector<unsigned int> m_tops;
  unsigned int m_firstFree = NO_ID;
};

}  // namespace pxg::geometry
