/*
 * Checks the order in which ReduceQueue hands out removals, and how RemovalInfo computes the costs
 * behind that order. Random changes are mirrored in a map, whose smallest value has to match the
 * top of the queue after each step.
 */
#include "shapekernel/reduction/reduce_queue.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace pxg::geometry {
namespace {

RemovalInfo removal(float distance) { return {nullptr, distance, 1, 1, 1, 1}; }

TEST(ReduceQueue, TheCheapestIsOnTopWhateverComesAndGoes) {
  constexpr unsigned int CAPACITY = 50;
  ReduceQueue queue(nullptr, CAPACITY);
  std::map<unsigned int, float> expected;
  std::minstd_rand random(1);
  for (int i = 0; i < 5000; ++i) {
    unsigned int const entry = random() % CAPACITY;
    if (random() % 3 == 0) {
      // The entry is often not in the queue. Removing it must then change nothing, as the
      // comparison of the sizes shows.
      queue.remove(entry);
      expected.erase(entry);
    } else {
      queue.update(entry, removal(expected[entry] = static_cast<float>(random() % 20)));
    }
    ASSERT_EQ(queue.size(), expected.size());
    if (expected.empty()) continue;
    auto const isCheaper = [](auto const& a, auto const& b) { return a.second < b.second; };
    float const least = std::ranges::min_element(expected, isCheaper)->second;
    // With only 20 different distances, equal costs are common. Therefore the costs are compared
    // and not the entries.
    ASSERT_EQ(queue.top().getDistanceCosts(), least);
  }
}

TEST(ReduceQueue, OfEqualCostsTheFirstStaysOnTop) {
  ReduceQueue queue(nullptr, 3);
  for (unsigned int entry = 0; entry < 3; ++entry) {
    RemovalInfo info = removal(entry == 2 ? 5.f : 3.f);
    // Stores the entry as the edge, so that the order of equal costs can be seen at the top.
    info.setCollapseInfo(entry, 1);
    queue.push(entry, info);
  }
  for (unsigned int entry = 0; entry < 3; ++entry) {
    EXPECT_EQ(queue.top().collapseEdge, entry);
    queue.pop();
  }
  EXPECT_TRUE(queue.empty());
}

TEST(RemovalInfo, OtherCostsMultiplyTheDistanceOnlyIfEnabled) {
  ReduceData weighted, plain;
  plain.allowWeightCosts(false);
  EXPECT_EQ(RemovalInfo(&plain, 2, 9, 0, 0, 0).computeCosts(), 2);
  EXPECT_EQ(RemovalInfo(&weighted, 2, 9, 0, 0, 0).computeCosts(), 20);
  // Each other cost is raised by one before it multiplies the distance: 2 * (1 + 0) * (1 + 1) * (1
  // + 2) * (1 + 3) = 48.
  EXPECT_EQ(RemovalInfo(&weighted, 2, 0, 1, 2, 3).computeCosts(), 48);
  // The left side costs 1 * (1 + 1) = 2. Without ReduceData, the right side costs just its
  // distance of 1.5.
  EXPECT_GT(RemovalInfo(&weighted, 1, 1, 0, 0, 0), removal(1.5f));
}

}  // namespace
}  // namespace pxg::geometry
