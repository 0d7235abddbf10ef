// Nearest-element queries on a kd-tree.
//
// A query goes down to the leaf that holds its point and leaves the far side of each split behind,
// with the distance of its cell. Then it turns back to those that are still near enough.

#pragma once

#include <array>

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/spatial/kd_tree.h"

namespace pxg::geometry {

/// Searches one tree, which outlives it and may grow between queries. Threads may search a tree at
/// the same time, each with a searcher of its own.
template <typename T, typename DataArrayT>
class KdTreeSearcher {
  using Tree = KdTreeBase<T>;

 public:
  using Point = typename Tree::Point;
  using Scalar = typename Tree::Scalar;

  explicit KdTreeSearcher(KdTreeDS<T, DataArrayT> const* tree) : m_tree(tree) {}

  /// The element nearest to the point among those nearer than maxDistance, and its distance. If
  /// there is none, the index is 0xFFFFFFFF and the distance maxDistance. The largest number stands
  /// for no limit.
  void nearest(Point const& point, std::uint32_t& outIndex, Scalar& outDistance,
               Scalar maxDistance) {
    outIndex = NO_ID;
    Scalar bound = squaredBound(maxDistance);
    std::uint32_t firstLeaf = NO_ID;
    visitLeaves(point, bound, [&](std::uint32_t leaf) {
      if (firstLeaf == NO_ID) firstLeaf = leaf;
      scan(leaf, point, bound, [&](std::uint32_t index, Scalar sqrDist) {
        bound = sqrDist;
        outIndex = index;
      });
    });
    m_hasHint = firstLeaf != NO_ID;
    m_hint = {firstLeaf, m_tree->m_box};
    outDistance = std::sqrt(bound);
  }

  /// Appends the k elements nearest to the point among those nearer than maxDistance, and their
  /// distances, the farthest first. 0xFFFFFFFF stands for all of them.
  void kNearest(Point const& point, std::vector<std::uint32_t>& outIndices,
                std::vector<Scalar>& outDistances, std::uint32_t k, Scalar maxDistance) {
    m_hasHint = false;
    if (k == 0) return;
    auto const nearer = [](Found const& a, Found const& b) { return a.sqrDist < b.sqrDist; };
    Scalar bound = squaredBound(maxDistance);
    m_found.clear();
    visitLeaves(point, bound, [&](std::uint32_t leaf) {
      scan(leaf, point, bound, [&](std::uint32_t index, Scalar sqrDist) {
        if (m_found.size() == k) {
          std::pop_heap(m_found.begin(), m_found.end(), nearer);
          m_found.pop_back();
        }
        m_found.push_back({sqrDist, index});
        std::push_heap(m_found.begin(), m_found.end(), nearer);
        if (m_found.size() == k) bound = m_found.front().sqrDist;
      });
    });
    while (!m_found.empty()) {
      outIndices.push_back(m_found.front().index);
      outDistances.push_back(std::sqrt(m_found.front().sqrDist));
      std::pop_heap(m_found.begin(), m_found.end(), nearer);
      m_found.pop_back();
    }
  }

 private:
  friend class KdTreeDS<T, DataArrayT>;

  static constexpr int DIMENSION = Tree::DIMENSION;

  /// A subtree yet to be searched, with the distance from the point to its cell, whole and by axis.
  struct Pending {
    std::uint32_t node;
    Scalar sqrDist;
    std::array<Scalar, DIMENSION> offsets;
  };
  struct Found {
    Scalar sqrDist;
    std::uint32_t index;
  };

  static Scalar squaredBound(Scalar maxDistance) {
    Scalar const largest = std::numeric_limits<Scalar>::max();
    return maxDistance < largest ? maxDistance * maxDistance : largest;
  }

  /// Calls visit for each leaf whose cell is nearer than the bound, which visit may lower.
  template <typename Visit>
  void visitLeaves(Point const& point, Scalar const& bound, Visit const& visit) {
    Tree const& tree = *m_tree;
    if (m_pool.size() <= tree.maxDepth()) m_pool.resize(2 * tree.maxDepth() + 2);
    Pending* const bottom = m_pool.data();
    Pending* top = bottom;

    std::uint32_t node = Tree::ROOT;
    Scalar sqrDist = 0;
    std::array<Scalar, DIMENSION> position, offsets;
    for (int k = 0; k < DIMENSION; ++k) {
      position[k] = point[k];
      Scalar const below = tree.m_box.min[k] - point[k], above = point[k] - tree.m_box.max[k];
      offsets[k] = below > 0 ? below : above > 0 ? above : Scalar(0);
      sqrDist += offsets[k] * offsets[k];
    }
    if (sqrDist >= bound) return;

    for (;;) {
      while (!tree.isLeaf(node)) {
        unsigned int const axis = tree.axis(node);
        Scalar const difference = position[axis] - tree.splitValue(node);
        Scalar const farSqrDist =
            (difference * difference - offsets[axis] * offsets[axis]) + sqrDist;
        auto const leaveBehind = [&](std::uint32_t far) {
          if (!(farSqrDist < bound)) return;
          *top = {far, farSqrDist, offsets};
          top->offsets[axis] = std::abs(difference);
          ++top;
        };
        if (difference <= 0) {
          leaveBehind(tree.child(node, true));
          node = tree.child(node, false);
        } else {
          leaveBehind(tree.child(node, false));
          node = tree.child(node, true);
        }
      }
      visit(node);
      do {
        if (top == bottom) return;
        --top;
      } while (top->sqrDist >= bound);
      node = top->node;
      sqrDist = top->sqrDist;
      offsets = top->offsets;
    }
  }

  /// Calls take for each element of the leaf that is nearer than the bound, which take may lower.
  template <typename Take>
  void scan(std::uint32_t leaf, Point const& point, Scalar const& bound, Take const& take) const {
    for (auto const& entry : m_tree->leafEntries(leaf)) {
      Scalar sqrDist = 0;
      for (int k = 0; k < DIMENSION; ++k) {
        Scalar const d = point[k] - entry.coordinates[k];
        sqrDist += d * d;
      }
      if (sqrDist < bound) {
        take(entry.index, sqrDist);
        if (bound == 0) return;  // of many equal points, one is enough
      }
    }
  }

  KdTreeDS<T, DataArrayT> const* m_tree;
  std::vector<Pending> m_pool;
  std::vector<Found> m_found;
  bool m_hasHint = false;
  typename Tree::Hint m_hint;
};

/// A tree with a searcher of its own.
template <typename T, typename DataArrayT>
class KdTreeDSAndSearcher : public KdTreeDS<T, DataArrayT>, public KdTreeSearcher<T, DataArrayT> {
  using Tree = KdTreeDS<T, DataArrayT>;
  using Searcher = KdTreeSearcher<T, DataArrayT>;

 public:
  using typename Searcher::Point;
  using typename Searcher::Scalar;

  KdTreeDSAndSearcher(unsigned int maxLeafSize, DataArrayT const* data, bool build)
      : Tree(SPLIT_MIDPOINT, maxLeafSize, data, build), Searcher(this) {}
  KdTreeDSAndSearcher(KdTreeDSAndSearcher const&) = delete;
  KdTreeDSAndSearcher& operator=(KdTreeDSAndSearcher const&) = delete;

  /// Quickest right after a nearest query for the point of the element.
  void insert(unsigned int i) { this->insertAt(i, *this); }

  using Searcher::nearest;
  /// The index of the nearest element that is nearer than maxDistance, or -1.
  int nearest(Point const& point, Scalar maxDistance) {
    std::uint32_t index;
    Scalar distance;
    nearest(point, index, distance, maxDistance);
    return static_cast<int>(index);
  }
};

}  // namespace pxg::geometry
