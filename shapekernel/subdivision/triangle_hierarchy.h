// Which triangle came from which.
//
// Ids stay with a triangle while it is refined, so an entry is named by the id and the level. As
// refinement adds levels to a triangle and undoing takes the highest away, the entries of each id
// are a stack whose top is the triangle as it now is.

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

  void clear() {
    m_nodes.clear();
    m_tops.clear();
    m_firstFree = NO_ID;
  }

  /// The level must be above all that the triangle has. A parent must be there before its children,
  /// of which it has three at most.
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
    m_nodes[node] = {key, parentNode, m_tops[key.triangle], NO_ID, NO_ID};
    m_tops[key.triangle] = node;
    if (parentNode == NO_ID) return;
    m_nodes[node].sibling = m_nodes[parentNode].firstChild;
    m_nodes[parentNode].firstChild = node;
  }

  /// Removes the highest entry of a triangle, if that is the one; its parent then has no children,
  /// for they come and go together.
  void remove(Key const& key) {
    if (key.triangle >= m_tops.size()) return;
    unsigned int const node = m_tops[key.triangle];
    if (node == NO_ID || m_nodes[node].key != key) return;
    Node& removed = m_nodes[node];
    if (removed.parent != NO_ID) m_nodes[removed.parent].firstChild = NO_ID;
    m_tops[key.triangle] = removed.below;
    removed.below = m_firstFree;
    m_firstFree = node;
  }

  /// A key without an entry is a leaf without a parent.
  Item operator[](Key const& key) const {
    Item item;
    unsigned int const node = find(key);
    if (node == NO_ID) return item;
    if (m_nodes[node].parent != NO_ID) item.parent = m_nodes[m_nodes[node].parent].key;
    for (unsigned int c = m_nodes[node].firstChild; c != NO_ID; c = m_nodes[c].sibling) {
      item.children[item.numChildren++] = m_nodes[c].key;
    }
    return item;
  }

 private:
  struct Node {
    Key key;
    unsigned int parent = NO_ID;
    unsigned int below = NO_ID;  // of the same triangle; the next free node when it is free
    unsigned int firstChild = NO_ID;
    unsigned int sibling = NO_ID;
  };

  unsigned int find(Key const& key) const {
    unsigned int node = key.triangle < m_tops.size() ? m_tops[key.triangle] : NO_ID;
    while (node != NO_ID && m_nodes[node].key.level > key.level) node = m_nodes[node].below;
    return node != NO_ID && m_nodes[node].key == key ? node : NO_ID;
  }

  std::vector<Node> m_nodes;
  std::vector<unsigned int> m_tops;  // of each triangle
  unsigned int m_firstFree = NO_ID;
};

}  // namespace pxg::geometry
