/*
 * Checks a hierarchy of bounding boxes against plain loops over the same boxes, for several vector
 * types and build methods. `Hierarchy` opens up the protected nodes and searches, so that the
 * tests see the shape of the tree as well as the results. A build may reorder the array it is
 * given, so tests that look up boxes by index afterwards keep a copy. In a leaf, `left` holds the
 * index of a primitive; in an inner node, `left` and `right` are positions in `nodes`.
 */
#include "shapekernel/spatial/primitive_bvh.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace pxg::geometry;
using namespace pxg::math;

/// Makes the protected members public that derived classes use.
template <typename V>
struct Hierarchy : IndexedPrimitiveBVH<V> {
  using IndexedPrimitiveBVH<V>::nodes;

  unsigned int leafOf(unsigned int primitive, BoundingBox<V> const& box) const {
    // Stays NO_ID if the search from node 0 ends without a match. The box steers the search, so a
    // wrong box can miss an existing primitive.
    unsigned int node = NO_ID;
    this->getNodeRec(node, primitive, 0, box);
    return node;
  }
  /// Returns the depth of the deepest leaf below a node. The node itself has depth 0.
  unsigned int depth(unsigned int node = 0) const {
    auto const& n = nodes[node];
    // The leaf test has to come first, because the `left` of a leaf is no node and must not be
    // followed.
    return n.isLeaf() ? 0 : 1 + std::max(depth(n.left), depth(n.right));
  }
  std::vector<unsigned int> near(V const& center, typename V::Scalar radius) const {
    // The leftover entry shows whether a search clears the vector before it adds results, even in
    // an empty hierarchy.
    std::vector<unsigned int> found = {99};
    this->getIntersectingLeafNodes(found, {center, radius});
    return found;
  }
};

template <typename V>
std::vector<typename IndexedPrimitiveBVH<V>::BuildPrimitive> randomBoxes(int count) {
  // The fixed seed makes a shorter list equal to the start of a longer one. Whole numbers below
  // 1020 keep the sums exact in float, and a size of 0 gives flat boxes.
  std::mt19937 random(3);
  std::vector<typename IndexedPrimitiveBVH<V>::BuildPrimitive> result(count);
  for (int i = 0; i < count; ++i) {
    V corner, size;
    for (int k = 0; k < V::DIMENSION; ++k) {
      corner[k] = static_cast<typename V::Scalar>(random() % 1000);
      size[k] = static_cast<typename V::Scalar>(random() % 20);
    }
    result[i] = {{corner, corner + size}, static_cast<unsigned int>(i)};
  }
  return result;
}

template <typename V>
struct BvhOf : testing::Test {};
using VectorTypes = testing::Types<Vec2<float>, Vec2<double>, Vec3<float>, Vec3<double>>;
TYPED_TEST_SUITE(BvhOf, VectorTypes);

TYPED_TEST(BvhOf, FindsEveryBoxNearAPointOnceInReverseOrder) {
  using V = TypeParam;
  auto const boxes = randomBoxes<V>(700);
  for (int method : {0, 1, 2, -1}) {
    auto ordered = boxes;
    Hierarchy<V> bvh;
    bvh.build(ordered, method);
    // Each of the 700 boxes has its own leaf, and a binary tree over them needs 699 inner nodes:
    // 1399 in all.
    EXPECT_EQ(bvh.nodes.size(), 2 * boxes.size() - 1);
    BoundingBox<V> all;
    for (auto const& p : boxes) all.extend(p.box);
    EXPECT_EQ(bvh.boundingBox(), all);

    for (auto const& probe : boxes) {
      V const center = probe.box.min;
      std::vector<unsigned int> expected;
      // The search reports leaves from the back of the reordered array to its front, so the
      // expected indices are gathered in that order.
      for (auto p = ordered.rbegin(); p != ordered.rend(); ++p) {
        V closest;
        for (int k = 0; k < V::DIMENSION; ++k) {
          // Clamping the centre to the box gives the point of the box closest to it. A box that
          // just touches the sphere counts, hence the `<=` below.
          closest[k] = std::clamp(center[k], p->box.min[k], p->box.max[k]);
        }
        if ((closest - center).squaredLength() <= 50 * 50) expected.push_back(p->index);
      }
      EXPECT_EQ(bvh.near(center, 50), expected);

      unsigned int const leaf = bvh.leafOf(probe.index, probe.box);
      ASSERT_NE(leaf, NO_ID);
      EXPECT_EQ(bvh.nodes[leaf].left, probe.index);
      EXPECT_EQ(bvh.nodes[leaf].box, probe.box);
    }
    EXPECT_EQ(bvh.leafOf(700, all), NO_ID);
    // Primitive 5 exists, but the box given here lies far outside the hierarchy, so its leaf is
    // not reached.
    EXPECT_EQ(bvh.leafOf(5, {all.max + all.max, all.max + all.max}), NO_ID);
  }
}

TYPED_TEST(BvhOf, TheNearestBoxIsFoundFromAnywhere) {
  using V = TypeParam;
  using Scalar = typename V::Scalar;
  auto boxes = randomBoxes<V>(700);
  boxes[0].box.max.x = std::numeric_limits<Scalar>::infinity();
  boxes[1].box = {};
  auto ordered = boxes;
  Hierarchy<V> bvh;
  bvh.build(ordered, 0);
  int visits = 0;
  for (auto const& probe : randomBoxes<V>(200)) {
    // The factor moves many places out of the region that the boxes fill, so the search also
    // starts from outside.
    V const place = probe.box.max * Scalar(1.5);
    auto const distance = [&](unsigned int i) {
      V nearest;
      for (int k = 0; k < V::DIMENSION; ++k) {
        nearest[k] = std::clamp(place[k], boxes[i].box.min[k], boxes[i].box.max[k]);
      }
      return (nearest - place).squaredLength();
    };
    Scalar expected = distance(0);
    // Starts at 2 because box 1 is empty and has no closest point. Box 0 has already given the
    // first value.
    for (unsigned int i = 2; i < boxes.size(); ++i) expected = std::min(expected, distance(i));

    Scalar found = -1;
    bvh.visitNearest(place, std::numeric_limits<Scalar>::infinity(),
                     [&](unsigned int i, unsigned int leaf, Scalar& squaredBound) {
                       ++visits;
                       EXPECT_EQ(bvh.nodes[leaf].left, i);
                       if (distance(i) > squaredBound) return;
                       // Lowering the bound through the reference narrows the rest of the search.
                       // A farther box must not raise it again.
                       found = squaredBound = distance(i);
                     });
    EXPECT_EQ(found, expected);
    // The bound is below the smallest squared distance: 10 becomes 4, and 0 becomes -1. No box of
    // finite size may be visited then.
    bvh.visitNearest(place, expected / 2 - 1, [](unsigned int i, unsigned int, Scalar) {
      EXPECT_EQ(i, 0u) << "only the box without end may lie within every bound";
    });
  }
  // That is fewer than 60 of the 700 boxes per place on average, which a search that ignores the
  // bound would exceed.
  EXPECT_LT(visits, 200 * 60);
}

TEST(PrimitiveBvh, IsTheSameWhenManyThreadsBuildIt) {
  ThreadPool pool(4, 250, nullptr);
  auto const boxes = randomBoxes<Vec3<float>>(40000);
  for (int const method : {0, 2}) {
    Hierarchy<Vec3<float>> alone, together;
    auto ordered = boxes, orderedTogether = boxes;
    alone.build(ordered, method);
    together.build(orderedTogether, method, pool);
    ASSERT_EQ(alone.nodes.size(), together.nodes.size());
    for (std::size_t i = 0; i < alone.nodes.size(); ++i) {
      auto const &a = alone.nodes[i], &b = together.nodes[i];
      // `left` and `right` are compared as positions, so the order of the nodes must not depend on
      // which thread finishes first.
      ASSERT_TRUE(a.box == b.box && a.left == b.left && a.right == b.right) << i;
    }
  }
}

TEST(PrimitiveBvh, TheFilterSeesEachPrimitiveNearTheSphereOnce) {
  auto boxes = randomBoxes<Vec3<float>>(100);
  Hierarchy<Vec3<float>> bvh;
  bvh.build(boxes, 0);
  std::vector<unsigned int> seen, found;
  BoundingSphere<Vec3<float>> const sphere({500, 500, 500}, 300);
  bvh.getIntersectingLeafNodes(found, sphere, &seen,
                               [](void* user, BoundingSphere<Vec3<float>> const&, unsigned int i) {
                                 static_cast<std::vector<unsigned int>*>(user)->push_back(i);
                                 return i % 2 == 0;
                               });
  // The filter gets every primitive that an unfiltered search finds, in the same order. Only those
  // it accepts, the even ones, reach `found`.
  EXPECT_EQ(seen, bvh.near(sphere.center, sphere.radius));
  std::erase_if(seen, [](unsigned int i) { return i % 2 != 0; });
  EXPECT_EQ(found, seen);
}

TEST(PrimitiveBvh, SurfaceAreaHeuristicsSeparatesClusters) {
  std::vector<IndexedPrimitiveBVH<Vec2<float>>::BuildPrimitive> boxes;
  for (unsigned int i = 0; i < 9; ++i) {
    // Boxes 0 to 6 cover x from 0 to 7, and boxes 7 and 8 start at 1007 and 1008. A split into
    // halves by count would join boxes from both sides of the gap.
    float const x = static_cast<float>(i) + (i < 7 ? 0.0f : 1000.0f);
    boxes.push_back({{{x, 0}, {x + 1, 1}}, i});
  }
  Hierarchy<Vec2<float>> bvh;
  bvh.build(boxes, 2);
  EXPECT_EQ(bvh.nodes[bvh.nodes[0].left].box.max.x, 7);
  EXPECT_EQ(bvh.nodes[bvh.nodes[0].right].box.min.x, 1007);
}

TEST(PrimitiveBvh, StaysShallowOverAFanAroundACorner) {
  for (int const method : {0, 1, 2}) {
    std::vector<IndexedPrimitiveBVH<Vec2<float>>::BuildPrimitive> boxes;
    for (unsigned int i = 0; i < 4000; ++i) {
      // Each box contains all earlier ones. Splitting off one box at a time would make the tree
      // 3999 levels deep, while a balanced one needs 12.
      boxes.push_back({{{0, 0}, {float(i + 1), float(i + 1)}}, i});
    }
    Hierarchy<Vec2<float>> bvh;
    bvh.build(boxes, method);
    EXPECT_EQ(bvh.nodes.size(), 2 * boxes.size() - 1);
    EXPECT_LT(bvh.depth(), 70u) << method;
  }
}

TEST(PrimitiveBvh, AnEmptyHierarchyFindsNothing) {
  float const infinity = std::numeric_limits<float>::infinity();
  Hierarchy<Vec3<float>> bvh;
  EXPECT_TRUE(bvh.empty());
  EXPECT_TRUE(bvh.near({}, infinity).empty());

  std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> none;
  // A build from no primitives still counts as built, so `empty` turns false although the bounding
  // box is empty.
  bvh.build(none, 0);
  EXPECT_FALSE(bvh.empty());
  EXPECT_TRUE(bvh.boundingBox().isEmpty());
  EXPECT_TRUE(bvh.near({}, infinity).empty());

  auto boxes = randomBoxes<Vec3<float>>(5);
  bvh.build(boxes, 0);
  auto const moved = std::move(bvh);
  EXPECT_TRUE(bvh.empty());
  EXPECT_TRUE(bvh.boundingBox().isEmpty());
  EXPECT_EQ(moved.near({}, infinity).size(), 5u);
}

TEST(PrimitiveBvh, BoxesWithoutSizeOrNumbersDoNotHideTheOthers) {
  float const nan = std::nanf(""), infinity = std::numeric_limits<float>::infinity();
  for (int method : {0, 1, 2}) {
    auto boxes = randomBoxes<Vec3<float>>(300);
    // Damages every third box in one of four ways: i = 0, 3, 6, 9 leaves the remainders 0, 3, 2,
    // 1, so each way occurs 25 times.
    for (unsigned int i = 0; i < boxes.size(); i += 3) {
      auto& box = boxes[i].box;
      if (i % 4 == 0) box = {};
      if (i % 4 == 1) box.min.x = nan;
      if (i % 4 == 2) box = {{nan, nan, nan}, {nan, nan, nan}};
      if (i % 4 == 3) box.max = {infinity, infinity, infinity};
    }
    auto const originals = boxes;
    Hierarchy<Vec3<float>> bvh;
    bvh.build(boxes, method);
    for (unsigned int i = 0; i < originals.size(); ++i) {
      if (i % 3 == 0) continue;
      auto const found = bvh.near(originals[i].box.min, 1);
      EXPECT_EQ(std::count(found.begin(), found.end(), i), 1) << method << ' ' << i;
    }

    // No position separates 50 equal points. Each must still get its own leaf and be reported,
    // although all share the index 7 and the radius is 0.
    std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> same(50,
                                                                       {{{1, 1, 1}, {1, 1, 1}}, 7});
    bvh.build(same, method);
    EXPECT_EQ(bvh.near({1, 1, 1}, 0).size(), 50u);
  }
}

}  // namespace
