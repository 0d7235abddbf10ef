#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

/// Finds the edges near a position while new edges are added. New edges are kept in a list. When
/// the list gets long, the search tree over the other edges is built again and the list is cleared.
class GrowingEdgeIndex {
 public:
  using Box = BoundingBox<math::Vec3<float>>;
  using Tree = IndexedPrimitiveBVH<math::Vec3<float>>;

  /// `rebuild` is called when the list has become too long. It must build the tree anew, with all
  /// edges.
  GrowingEdgeIndex(Tree const& tree, std::size_t numEdges, std::function<void()> rebuild)
      : m_tree(tree), m_mostWaiting(256 + numEdges / 64), m_rebuild(std::move(rebuild)) {}

  /// Adds a new or moved edge. A moved edge can still be found at its old position, too.
  void add(unsigned int e, math::Vec3<float> const& start, math::Vec3<float> const& end) {
    Box box(start, start);
    box.extend(end);
    m_waiting.push_back({box, e});
    if (m_waiting.size() <= m_mostWaiting) return;
    m_rebuild();
    m_waiting.clear();
  }

  /// Returns the edges whose bounding boxes touch the sphere with the given centre and radius, in
  /// ascending order. The list is valid until the next call.
  std::vector<unsigned int> const& near(math::Vec3<float> const& center, float radius) {
    m_found.clear();
    m_tree.getIntersectingLeafNodes(m_found, {center, radius});
    for (auto const& [box, e] : m_waiting) {
      if (box.squaredDistance(center) <= radius * radius) m_found.push_back(e);
    }
    std::ranges::sort(m_found);
    m_found.erase(std::unique(m_found.begin(), m_found.end()), m_found.end());
    return m_found;
  }

 private:
  Tree const& m_tree;
  std::size_t m_mostWaiting;
  std::function<void()> m_rebuild;
  std::vector<Tree::BuildPrimitive> m_waiting;
  std::vector<unsigned int> m_found;
};

}  // namespace pxg::geometry
