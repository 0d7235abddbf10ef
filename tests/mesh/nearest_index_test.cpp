#include "shapekernel/mesh/nearest_index.h"

#include <gtest/gtest.h>

#include <random>

#include "shapekernel/mesh/raw_mesh.h"

using namespace pxg::geometry;
using namespace pxg::math;

namespace {

constexpr float MAX = std::numeric_limits<float>::max();
constexpr float INF = std::numeric_limits<float>::infinity();

/// Finds the nearest position by comparing all of them.
template <typename V>
unsigned int nearestOf(std::vector<V> const& places, V const& place, double distance) {
  unsigned int nearest = NO_ID;
  double best = distance < MAX ? distance * distance : INF;
  for (unsigned int id = 0; id < places.size(); ++id) {
    double squared = 0;
    for (int i = 0; i < V::DIMENSION; ++i) {
      squared += std::pow(static_cast<double>(place[i]) - places[id][i], 2);
    }
    if (squared < best) {
      best = squared;
      nearest = id;
    }
  }
  return nearest;
}

template <typename V>
void expectNearest(float extent, float distance, unsigned int seed) {
  std::minstd_rand random(seed);
  // Uses only few coordinates, so that equal positions and equal distances occur.
  auto const place = [&] {
    V v;
    for (int i = 0; i < V::DIMENSION; ++i) v[i] = extent * (static_cast<int>(random() % 33) - 16);
    return v;
  };
  NearestIndex<V> index(distance);
  std::vector<V> places;
  for (int i = 0; i < 2000; ++i) {
    V const v = place();
    unsigned int const expected = nearestOf(places, v, distance);
    ASSERT_EQ(index.nearest(v), expected) << extent << " " << distance;
    if (expected != NO_ID && places[expected] == v) continue;
    index.insert(v, static_cast<unsigned int>(places.size()));
    places.push_back(v);
  }
}

}  // namespace

TEST(NearestIndex, FindsTheNearestPositionAndTheLowestIdOfSeveral) {
  unsigned int seed = 1;
  for (float const extent : {1.0f, 0.1f, 1e-40f, 1e30f}) {
    for (float const steps : {0.5f, 1.0f, 1.5f, 4.0f, 100.0f}) {
      expectNearest<Vec2<float>>(extent, steps * extent, seed++);
      expectNearest<Vec3<float>>(extent, steps * extent, seed++);
      expectNearest<Vec4<float>>(extent, steps * extent, seed++);
    }
    // Tests a distance that is much smaller than the coordinates, and an unlimited one.
    expectNearest<Vec3<float>>(extent, 1e-20f * extent, seed++);
    expectNearest<Vec3<float>>(extent, MAX, seed++);
    expectNearest<Vec3<float>>(extent, INF, seed++);
  }
}

TEST(NearestIndex, NeverFindsInfiniteOrNaNPositions) {
  for (float const distance : {0.0f, 1.0f, MAX}) {
    NearestIndex<Vec2<float>> index(distance);
    for (Vec2<float> const& v : {Vec2<float>(INF, 0), {0, -INF}, {0, std::nanf("")}}) {
      index.insert(v, 0);
      EXPECT_NE(index.memoryAround(v), nullptr);
      EXPECT_EQ(index.nearest(v), NO_ID);
    }
    index.insert({0, 0}, 1);
    EXPECT_EQ(index.nearest({0, 0}), distance > 0 ? 1 : NO_ID);
  }
}
