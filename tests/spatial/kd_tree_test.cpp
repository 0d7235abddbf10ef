/*
 * Checks kd-trees by comparing their searches with a linear search and by counting leaves and
 * levels. Trees refer to a separate container: a test appends a point there first and then inserts
 * its index, or lets the constructor take in all points at once. Small grids provoke ties and
 * duplicates, and other tests use infinite, NaN, collinear or sorted coordinates. Distance limits
 * are exclusive, and k-nearest searches append their results with the farthest first.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "shapekernel/foundation/array.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace {

using namespace pxg::geometry;
using namespace pxg::math;

constexpr float FAR = std::numeric_limits<float>::max();

using Points = std::vector<Vec3<float>>;
using Tree = KdTreeDS<Vec3<float>, Points>;
using Searcher = KdTreeSearcher<Vec3<float>, Points>;

template <typename T, typename Data>
bool isSound(KdTreeDS<T, Data> const& tree) {
  return tree.checkSubtree({&tree, true});
}

/// Makes random points on a small grid, so that many of them coincide or have equal distances.
template <typename V>
struct GridPoints {
  std::mt19937 random{5};
  // Draws 12 values per axis. In two dimensions that gives only 144 places, so many of 1000 points
  // must coincide.
  V operator()() {
    V v;
    for (int k = 0; k < V::DIMENSION; ++k) v[k] = static_cast<typename V::Scalar>(random() % 12);
    return v;
  }
};

template <typename V>
struct KdTreeOf : testing::Test {};
using PointTypes =
    testing::Types<Vec2<float>, Vec3<float>, Vec4<float>, Vec2<double>, Vec3<double>>;
TYPED_TEST_SUITE(KdTreeOf, PointTypes);

TYPED_TEST(KdTreeOf, FindsWhatALinearSearchFinds) {
  using V = TypeParam;
  using Scalar = typename V::Scalar;
  GridPoints<V> gridPoint;
  Array<V> points;
  KdTreeDSAndSearcher<V, Array<V>> grown(8, &points, false);
  for (int i = 0; i < 1000; ++i) {
    V const p = gridPoint() * Scalar(1.5);
    std::vector<Scalar> expected;
    for (V const& q : points) expected.push_back((p - q).length());
    std::sort(expected.begin(), expected.end());

    std::uint32_t index;
    Scalar distance;
    grown.nearest(p, index, distance, std::numeric_limits<Scalar>::max());
    if (points.empty()) {
      EXPECT_EQ(index, NO_ID);
    } else {
      // Several points can be equally near, so the distance is compared and not the index.
      EXPECT_EQ(distance, expected.front());
      EXPECT_EQ((p - points[index]).length(), distance);
    }

    std::vector<std::uint32_t> indices;
    std::vector<Scalar> distances;
    Scalar const radius = 3;
    // Alternates between at most 7 results and, with NO_ID, no limit on their number.
    std::uint32_t const k = i % 2 ? 7 : NO_ID;
    grown.kNearest(p, indices, distances, k, radius);
    expected.erase(std::lower_bound(expected.begin(), expected.end(), radius), expected.end());
    if (expected.size() > k) expected.resize(k);
    std::reverse(expected.begin(), expected.end());
    EXPECT_EQ(distances, expected);
    for (std::size_t j = 0; j < indices.size(); ++j) {
      EXPECT_EQ((p - points[indices[j]]).length(), distances[j]);
    }

    points.push_back(i % 3 ? p : gridPoint());
    grown.insert(i);
  }
  EXPECT_TRUE(isSound(grown));

  // The first 500 points are inserted at once, the others one by one.
  Array<V> copied(points.begin(), points.begin() + 500);
  KdTreeDSAndSearcher<V, Array<V>> built(8, &copied, true);
  for (unsigned int i = 500; i < points.size(); ++i) {
    copied.push_back(points[i]);
    built.insert(i);
  }
  EXPECT_TRUE(isSound(built));
  KdTreeSearcher<V, Array<V>> searcher(&built);
  std::vector<std::uint32_t> all;
  std::vector<Scalar> distances;
  // Without limits each index must come back exactly once, so the sorted list is 0, 1, 2 and so
  // on.
  searcher.kNearest(V(), all, distances, NO_ID, std::numeric_limits<Scalar>::max());
  std::sort(all.begin(), all.end());
  ASSERT_EQ(all.size(), points.size());
  for (std::uint32_t i = 0; i < all.size(); ++i) EXPECT_EQ(all[i], i);
}

TEST(KdTree, ElementsMustBeNearerThanTheLimit) {
  Points const points = {{0, 0, 0}, {2, 0, 0}, {5, 0, 0}};
  KdTreeDSAndSearcher<Vec3<float>, Points> tree(32, &points, true);
  // The point at 2 is exactly 0.5 away, which isn't nearer than the limit 0.5. With limit 0 even a
  // coinciding point is refused.
  EXPECT_EQ(tree.nearest({2.5f, 0, 0}, 0.5f), -1);
  EXPECT_EQ(tree.nearest({2.5f, 0, 0}, 0.501f), 1);
  EXPECT_EQ(tree.nearest({2, 0, 0}, 0), -1);

  std::uint32_t index;
  float distance;
  // On a miss the distance output takes the limit: the nearest point is 4 away, so 3 is returned.
  tree.nearest({9, 0, 0}, index, distance, 3);
  EXPECT_EQ(index, NO_ID);
  EXPECT_EQ(distance, 3);

  // These old entries must stay in front of the new ones.
  std::vector<std::uint32_t> indices = {77};
  std::vector<float> distances = {7};
  tree.kNearest({1.5f, 0, 0}, indices, distances, 2, FAR);
  EXPECT_EQ(indices, (std::vector<std::uint32_t>{77, 0, 1}));
  EXPECT_EQ(distances, (std::vector<float>{7, 1.5f, 0.5f}));
  tree.kNearest({1.5f, 0, 0}, indices, distances, 0, FAR);
  EXPECT_EQ(indices.size(), 3u);
}

TEST(KdTree, OnlyLeavesWithTooManySeparablePointsAreSplit) {
  Points points;
  Tree tree(SPLIT_MIDPOINT, 4, &points, false);
  auto const add = [&](Vec3<float> const& p) {
    points.push_back(p);
    tree.insert(static_cast<unsigned int>(points.size() - 1));
    return tree.numLeaves();
  };
  // A hundred equal points can't be separated, so their leaf stays whole despite the limit of 4.
  // The point at 2 splits it. Then 3, 4 and 5 fill the second leaf to four points, and 6 is the
  // fifth that splits it again.
  for (int i = 0; i < 100; ++i) EXPECT_EQ(add({1, 1, 1}), 1u);
  EXPECT_EQ(add({2, 1, 1}), 2u);
  for (float x : {3, 4, 5}) EXPECT_EQ(add({x, 1, 1}), 2u);
  EXPECT_EQ(add({6, 1, 1}), 3u);
  EXPECT_EQ(tree.numNodes(), 5u);
  EXPECT_EQ(tree.maxDepth(), 2u);
  EXPECT_TRUE(isSound(tree));
  // Moves a point without telling the tree, which leaves it on the wrong side of a split.
  points[0] = {9, 9, 9};
  EXPECT_FALSE(isSound(tree));

  // SPLIT_MEDIAN takes the higher of the two coordinates. Nothing lies above it, so the leaf isn't
  // split.
  Points const two = {{0, 0, 0}, {1, 0, 0}};
  EXPECT_EQ(Tree(SPLIT_MEDIAN, 1, &two, true).numLeaves(), 1u);
  EXPECT_EQ(Tree(SPLIT_MIDPOINT, 1, &two, true).numLeaves(), 2u);
  EXPECT_EQ(Tree(7, 1, &two, true).numLeaves(), 1u);
}

TEST(KdTree, FlatSetsFarFromAllOthersAreSplitToo) {
  Points points = {{0, 0, 0}};
  // The 64 x 64 plane is 63 wide but 1e6 away from the first point. Its 4096 points need at least
  // 4096 / 32 = 128 leaves.
  for (int i = 0; i < 4096; ++i) {
    points.push_back({static_cast<float>(i % 64), static_cast<float>(i / 64), 1e6f});
  }
  KdTreeDSAndSearcher<Vec3<float>, Points> tree(32, &points, false);
  for (unsigned int i = 0; i < points.size(); ++i) tree.insert(i);
  EXPECT_GE(tree.numLeaves(), 128u);
}

TEST(KdTree, NeighbouringAndInfiniteCoordinatesAreSeparated) {
  float const infinity = std::numeric_limits<float>::infinity(), nan = std::nanf("");
  // No float lies between 1 and its successor, and the midpoint with infinity or NaN isn't finite,
  // so no midpoint falls strictly between the two points.
  for (float const other : {std::nextafter(1.0f, 2.0f), infinity, -infinity, nan}) {
    Points const points = {{1, 0, 0}, {other, 0, 0}};
    KdTreeDSAndSearcher<Vec3<float>, Points> tree(1, &points, true);
    EXPECT_TRUE(isSound(tree));
    EXPECT_EQ(tree.nearest({1, 0, 0}, FAR), 0);
    EXPECT_EQ(tree.nearest({nan, 0, 0}, FAR), -1);
  }
}

TEST(KdTree, AnInfiniteCoordinateDoesntMakeTheTreeDeep) {
  float const infinity = std::numeric_limits<float>::infinity();
  for (float const other : {infinity, -infinity}) {
    Points points = {{other, 0, 0}};
    for (int i = 0; i < 4096; ++i) points.push_back({static_cast<float>(i), 0, 0});
    KdTreeDSAndSearcher<Vec3<float>, Points> const tree(32, &points, true);
    // Halving 4096 points down to 32 takes 7 levels, so the bound allows only a few more.
    EXPECT_LT(tree.maxDepth(), 12u);
  }
}

TEST(KdTree, StaysShallowWhenPointsComeInOrder) {
  std::mt19937 random(9);
  struct Case {
    char const* name;
    std::function<Vec3<float>(int)> point;
  };
  // In "towards an end", x takes the 100 powers of two from 2^50 to 2^-49, so halving the range
  // splits off only the largest values each time.
  Case const cases[] = {
      {"line", [](int i) { return Vec3<float>(float(i), 0, 0); }},
      {"row of squares",
       [](int i) { return Vec3<float>(float(i / 4), float(i / 2 % 2), float(i % 2)); }},
      {"towards an end", [](int i) { return Vec3<float>(std::ldexp(1.0f, 50 - i % 100), 1, 0); }},
      {"line of clusters",
       [&](int i) { return Vec3<float>(float(i / 40), float(random() % 5) * 0.1f, 0); }},
  };
  for (Case const& c : cases) {
    Points points;
    KdTreeDSAndSearcher<Vec3<float>, Points> tree(1, &points, false);
    for (int i = 0; i < 4000; ++i) {
      points.push_back(c.point(i));
      tree.insert(i);
    }
    EXPECT_TRUE(isSound(tree)) << c.name;
    // 12 levels are enough for 4096 separate points, so this allows four times the ideal depth and
    // 40 levels more.
    EXPECT_LT(tree.maxDepth(), 4 * 12 + 40u) << c.name;
    std::vector<std::uint32_t> all;
    std::vector<float> distances;
    tree.kNearest({}, all, distances, NO_ID, FAR);
    std::sort(all.begin(), all.end());
    ASSERT_EQ(all.size(), points.size()) << c.name;
    for (std::uint32_t i = 0; i < all.size(); ++i) EXPECT_EQ(all[i], i);
    for (Vec3<float> const& p : points) EXPECT_EQ(points[tree.nearest(p, FAR)], p);
  }
}

TEST(KdTree, HintsFromEarlierSearchesStayValidAfterInsertions) {
  GridPoints<Vec3<float>> gridPoint;
  Points points;
  Tree tree(SPLIT_MIDPOINT, 4, &points, false);
  // This searcher is made while the tree is empty and is used across insertions. Index 4 is
  // inserted with the state left by the search for point 0, another point and four insertions
  // earlier, and the tree must stay sound.
  Searcher early(&tree);
  std::uint32_t index;
  float distance;
  for (unsigned int i = 0; i < 500; ++i) {
    points.push_back(gridPoint());
    if (i % 5 == 0) early.nearest(points.back(), index, distance, FAR);
    if (i % 5 == 4) {
      tree.insertAt(i, early);
    } else {
      tree.insert(i);
    }
  }
  EXPECT_TRUE(isSound(tree));
  for (auto const& p : points) {
    early.nearest(p, index, distance, FAR);
    EXPECT_EQ(distance, 0);
  }
}

TEST(KdTree, SurfaceAreaHeuristicsAreRefusedWithOneMessage) {
  Points const points = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}};
  // Capturing starts before the constructor runs, so a message from there or from an insertion is
  // counted. Three insertions must not repeat it.
  testing::internal::CaptureStderr();
  Tree tree(SURFACE_AREA_HEURISTICS, 1, &points, false);
  for (unsigned int i = 0; i < 3; ++i) tree.insert(i);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Error: SURFACE_AREA_HEURISTICS makes no sense for search trees.\n");
  EXPECT_EQ(tree.numLeaves(), 1u);
}

/// An array in which every slot with an odd index is free.
struct HalfFreeArray {
  Points points;
  Vec3<float> const& operator[](unsigned int id) const { return points[id]; }
  // Five points give the ids 0, 2 and 4: the size is 3, and the highest id is 2 * 3 - 2 = 4.
  unsigned int size() const { return static_cast<unsigned int>(points.size() + 1) / 2; }
  bool valid(unsigned int id) const { return id % 2 == 0; }
  unsigned int currentMaxId() const { return 2 * size() - 2; }
};

struct Landmark {
  int height = 0;
  Vec2<double> position;
};

}  // namespace

// Tells trees where the point of a Landmark is. The specialisation must stand outside the unnamed
// namespace and before the first tree of landmarks is instantiated.
template <>
struct pxg::geometry::PointAccess<Landmark> {
  static Vec2<double> const& point(Landmark const& landmark) { return landmark.position; }
};

namespace {

TEST(KdTree, SkipsFreeSlotsAndAcceptsRecordsThatContainAPoint) {
  HalfFreeArray const array = {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}}};
  KdTreeDSAndSearcher<Vec3<float>, HalfFreeArray const> tree(1, &array, true);
  // The point at 3 is nearer, but its slot is free. In the next search slot 1 is free, and its
  // neighbours are exactly as far away as the limit.
  EXPECT_EQ(tree.nearest({3.2f, 0, 0}, FAR), 4);
  EXPECT_EQ(tree.nearest({1, 0, 0}, 1), -1);

  std::vector<Landmark> const landmarks = {{100, {1, 1}}, {200, {5, 5}}};
  KdTreeDSAndSearcher<Landmark, std::vector<Landmark>> map(32, &landmarks, true);
  EXPECT_EQ(map.nearest({4, 4}, 2), 1);
}

}  // namespace
