// A bounding-volume hierarchy that is made for many nearest searches.
//
// It is built from an IndexedPrimitiveBVH by merging every two levels into one, so that each node
// has four children. The distances to the boxes of all four children are computed at once (SIMD).
// This halves the number of levels and saves most of the work.

#pragma once

#include <array>
#include <vector>

#include "shapekernel/foundation/thread_pool.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

class WideBVH : private IndexedPrimitiveBVH<math::Vec3<float>> {
 public:
  using IndexedPrimitiveBVH::BuildPrimitive;

  /// Builds the hierarchy over the primitives, of which there may be at most 2^30, on the threads
  /// of the pool. Method 1 splits at the centre of the box, method 2 by the surface-area heuristic,
  /// and any other method into halves with the same number of primitives. The primitives are sorted
  /// into the order of the leaves.
  void build(std::vector<BuildPrimitive>& primitives, int method, ThreadPoolBase& pool);

  /// Calls visit(primitive, leaf, squaredBound) for each primitive whose box has a squared distance
  /// of at most squaredBound from `queryPoint`. Visits nearer branches of the tree first. If there
  /// is only one primitive, visits it whatever its distance.
  ///
  /// To find the nearest primitive, `visit` lowers squaredBound to the squared distance that it has
  /// found, so that farther primitives are skipped. `leaf` is the index that the leaf of the
  /// primitive has in an IndexedPrimitiveBVH. When two primitives are equally near, `visit` can
  /// prefer the one with the lower leaf, so that the result doesn't depend on the order of the
  /// visits.
  template <typename Visit>
  void visitNearest(math::Vec3<float> const& queryPoint, float squaredBound, Visit&& visit) const;

  class Surroundings;

 private:
  static constexpr unsigned int WIDTH = 4;
  static constexpr unsigned int INNER = 0xFFFFFFFF;
  static constexpr unsigned int NONE = 0xFFFFFFFE;
  /// The room for children that a search has found but not visited yet. A binary tree over n
  /// primitives has at most about 3 log2(n) + 35 levels. Merging every two levels into one leaves
  /// half as many. Each remaining level adds up to three children to the list. For the largest n,
  /// which is 2^30, that makes about 190.
  static constexpr std::size_t MAX_WAITING = 256;

  /// A child of a node. In a leaf, `index` is the primitive and `leaf` the index that the leaf had
  /// in the IndexedPrimitiveBVH. In an inner node, `index` is the node and `leaf` is INNER. When
  /// there is no child, `leaf` is NONE.
  struct Child {
    unsigned int index = 0;
    unsigned int leaf = NONE;
  };
  using Lanes = float __attribute__((vector_size(WIDTH * sizeof(float))));
  struct Boxes {
    std::array<Lanes, 3> min, max;

    Lanes squaredDistances(math::Vec3<float> const& queryPoint) const {
      return squaredDistances({queryPoint, queryPoint});
    }
    Lanes squaredDistances(BoundingBox<math::Vec3<float>> const& box) const {
      Lanes sum{};
      for (std::size_t axis = 0; axis < 3; ++axis) {
        Lanes const below = min[axis] - box.max[axis], above = box.min[axis] - max[axis];
        Lanes const outside = below > above ? below : above;
        Lanes const distance = outside > Lanes{} ? outside : Lanes{};
        sum += distance * distance;
      }
      return sum;
    }
  };
  /// A node with four children. It fills exactly two cache lines.
  struct alignas(64) WideNode : Boxes {
    std::array<Child, WIDTH> children;
  };
  static_assert(sizeof(WideNode) == 128);

  /// Converts the subtree of the IndexedPrimitiveBVH below a node into wide nodes. Returns the
  /// child that a parent must store to refer to this subtree.
  Child fold(unsigned int node);

  std::vector<WideNode> m_nodes;
  Child m_root;
};

/// The primitives around a small box. They are collected once for many searches from positions
/// inside the box, so that these searches needn't go through the hierarchy.
class WideBVH::Surroundings {
 public:
  /// Collects the primitives whose boxes are at most `reach` away from `box`. Returns false when
  /// there are more than 192, because searching the hierarchy is then faster. Also returns false
  /// when the hierarchy has no inner node.
  bool collect(WideBVH const& hierarchy, BoundingBox<math::Vec3<float>> const& box, float reach);

  /// Calls visit(primitive, leaf, squaredBound) for each collected primitive whose box has a
  /// squared distance of at most squaredBound from `queryPoint`. The order is unspecified. `visit`
  /// can lower squaredBound, so that farther primitives are skipped.
  template <typename Visit>
  void visitNearest(math::Vec3<float> const& queryPoint, float squaredBound, Visit&& visit) const {
    // First lists all primitives that are near, without a branch in the loop. Then visits them, but
    // skips those that are too far away because `visit` has lowered the bound in the meantime.
    std::array<Lanes, CAPACITY / WIDTH> distances;
    std::array<unsigned int, CAPACITY + 1> near;
    unsigned int numNear = 0;
    for (unsigned int i = 0; i < m_size; ++i) {
      Lanes& ofGroup = distances[i / WIDTH];
      if (i % WIDTH == 0) ofGroup = m_boxes[i / WIDTH].squaredDistances(queryPoint);
      near[numNear] = i;
      numNear += ofGroup[i % WIDTH] <= squaredBound;
    }
    for (unsigned int n = 0; n < numNear; ++n) {
      unsigned int const i = near[n];
      if (distances[i / WIDTH][i % WIDTH] > squaredBound) continue;
      visit(m_leaves[i].index, m_leaves[i].leaf, squaredBound);
    }
  }

 private:
  static constexpr unsigned int CAPACITY = 192;

  std::array<Boxes, CAPACITY / WIDTH> m_boxes;
  std::array<Child, CAPACITY> m_leaves;
  unsigned int m_size = 0;
};

template <typename Visit>
void WideBVH::visitNearest(math::Vec3<float> const& queryPoint, float squaredBound,
                           Visit&& visit) const {
  struct Waiting {
    float squaredDistance;
    Child child;
  };
  std::array<Waiting, MAX_WAITING> waiting;
  waiting[0] = {0, m_root};
  for (std::size_t numWaiting = 1; numWaiting > 0;) {
    auto const [squaredDistance, child] = waiting[--numWaiting];
    if (squaredDistance > squaredBound || child.leaf == NONE) continue;
    if (child.leaf != INNER) {
      visit(child.index, child.leaf, squaredBound);
      continue;
    }
    WideNode const& node = m_nodes[child.index];
    Lanes const distances = node.squaredDistances(queryPoint);
    // Sorts the children so that the nearest one is last in the list, because the last one is
    // visited next.
    std::size_t const first = numWaiting;
    for (std::size_t i = 0; i < WIDTH; ++i) {
      if (distances[i] > squaredBound) continue;
      std::size_t at = numWaiting++;
      for (; at > first && waiting[at - 1].squaredDistance < distances[i]; --at) {
        waiting[at] = waiting[at - 1];
      }
      waiting[at] = {distances[i], node.children[i]};
    }
  }
}

}  // namespace pxg::geometry
