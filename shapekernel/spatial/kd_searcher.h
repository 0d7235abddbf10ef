// Searches for the nearest elements in a kd-tree.
//
// A search first goes down to the leaf whose cell contains the query point. At each split on the
// way down, it stores the child that it doesn't enter, together with the distance from the query
// point to the cell of this child. Afterwards, it also searches the stored children whose cells are
// near enough.

#pragma once

#include <array>

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/spatial/kd_tree.h"

namespace pxg::geometry {

/// Searches in one tree, which must outlive the searcher and may grow between searches. Several
/// threads may search in the same tree, each with its own searcher.
template <typename T, typename DataArrayT>
class KdTreeSearcher {
  using Tree = KdTreeBase<T>;

 public:
  using Point = typename Tree::Point;
  using Scalar = typename Tree::Scalar;

  explicit KdTreeSearcher(KdTreeDS<T, DataArrayT> const* tree) : m_tree(tree) {}

  /// Finds the element nearest to the point, among those nearer than maxDistance. If there is none,
  /// outIndex is 0xFFFFFFFF and outDistance is maxDistance. The largest value of Scalar as
  /// maxDistance means no limit; if no element is found, outDistance is then the square root of
  /// this value.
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

  /// Finds the k elements nearest to the point, among those nearer than maxDistance. Appends their
  /// indices and distances to the two lists, the farthest element first. With k = 0xFFFFFFFF, finds
  /// all elements nearer than maxDistance.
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

  /// A subtree that is still to be searched. `sqrDist` is the squared distance from the query point
  /// to its cell, `offsets` are the distances along each axis.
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

  /// Calls `visit` for each leaf whose cell is nearer than `bound`, which is a squared distance.
  /// `visit` may lower the bound.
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

  /// Calls `take` for each element of a leaf that is nearer than `bound`, which is a squared
  /// distance. `take` may lower the bound.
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
        if (bound == 0) return;  // no other element can be nearer
      }
    }
  }

  KdTreeDS<T, DataArrayT> const* m_tree;
  std::vector<Pending> m_pool;
  std::vector<Found> m_found;
  bool m_hasHint = false;
  typename Tree::Hint m_hint;
};

/// A kd-tree that contains its own searcher.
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

  /// Inserts element i. If its leaf is full, splits the leaf along the longest axis of the leaf's
  /// cell. This cell is computed from the box of the whole tree. If nearest() has just been called
  /// for the same point, the box from before the insertion is used.
  void insert(unsigned int i) { this->insertAt(i, *this); }

  using Searcher::nearest;
  /// Returns the index of the nearest element, among those nearer than maxDistance. Returns -1 when
  /// there is none.
  int nearest(Point const& point, Scalar maxDistance) {
    std::uint32_t index;
    Scalar distance;
    nearest(point, index, distance, maxDistance);
    return static_cast<int>(index);
  }
};

}  // namespace pxg::geometry
