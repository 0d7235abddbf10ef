// A bounding-volume hierarchy for many searches for what is nearest.
//
// It is an IndexedPrimitiveBVH folded so that a node has four children. Their boxes lie side by
// side and are measured at once, which halves the levels and most of the work.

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

  /// See IndexedPrimitiveBVH.
  void build(std::vector<BuildPrimitive>& primitives, int method, ThreadPoolBase& pool);

  /// Does what IndexedPrimitiveBVH does, with the same numbers for the leaves.
  template <typename Visit>
  void visitNearest(math::Vec3<float> const& place, float squaredBound, Visit&& visit) const;

  class Surroundings;

 private:
  static constexpr unsigned int WIDTH = 4;
  static constexpr unsigned int INNER = 0xFFFFFFFF;
  static constexpr unsigned int NONE = 0xFFFFFFFE;
  /// Trees are no deeper than two levels for each bit of a count and 32, and half that when folded.
  /// Each level leaves three nodes behind.
  static constexpr std::size_t MAX_WAITING = 256;

  /// What a child is: a leaf's primitive and number, or a node and INNER, or NONE.
  struct Child {
    unsigned int index = 0;
    unsigned int leaf = NONE;
  };
  using Lanes = float __attribute__((vector_size(WIDTH * sizeof(float))));
  struct Boxes {
    std::array<Lanes, 3> min, max;

    Lanes squaredDistances(math::Vec3<float> const& place) const {
      return squaredDistances({place, place});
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
  /// Two cache lines.
  struct alignas(64) WideNode : Boxes {
    std::array<Child, WIDTH> children;
  };
  static_assert(sizeof(WideNode) == 128);

  Child fold(unsigned int node);

  std::vector<WideNode> m_nodes;
  Child m_root;
};

/// The primitives around a small box, for many searches from places in it. These take no way down
/// the hierarchy.
class WideBVH::Surroundings {
 public:
  /// Takes those within the reach. False when there are so many that a search is better off
  /// without.
  bool collect(WideBVH const& hierarchy, BoundingBox<math::Vec3<float>> const& box, float reach);

  /// See WideBVH.
  template <typename Visit>
  void visitNearest(math::Vec3<float> const& place, float squaredBound, Visit&& visit) const {
    // First all that are near, without a branch.
    std::array<Lanes, CAPACITY / WIDTH> distances;
    std::array<unsigned int, CAPACITY + 1> near;
    unsigned int numNear = 0;
    for (unsigned int i = 0; i < m_size; ++i) {
      Lanes& ofGroup = distances[i / WIDTH];
      if (i % WIDTH == 0) ofGroup = m_boxes[i / WIDTH].squaredDistances(place);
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
void WideBVH::visitNearest(math::Vec3<float> const& place, float squaredBound,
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
    Lanes const distances = node.squaredDistances(place);
    // The nearest comes last, and so is the next.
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
