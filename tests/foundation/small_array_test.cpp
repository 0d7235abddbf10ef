#include "shapekernel/foundation/small_array.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

using pxg::geometry::SmallArray;

TEST(SmallArray, BehavesLikeAVectorBelowAndAboveItsInlineCapacity) {
  using Array = SmallArray<int, 4>;
  std::mt19937 random(1);
  Array array;
  std::vector<int> expected;
  for (int i = 0; i < 5000; ++i) {
    int const value = int(random() % 100);
    std::size_t const at = random() % (expected.size() + 1);
    std::size_t const count = random() % (expected.size() - at + 1);
    switch (random() % 8) {
      case 0:
        array.push_back(value);
        expected.push_back(value);
        break;
      case 1:
        array.insert(array.begin() + at, value);
        expected.insert(expected.begin() + at, value);
        break;
      case 2:
        array.erase(array.begin() + at, array.begin() + at + count);
        expected.erase(expected.begin() + at, expected.begin() + at + count);
        break;
      case 3:
        array.resize(value % 12, value);
        expected.resize(value % 12, value);
        break;
      case 4:
        array.shrink_to_fit();
        ASSERT_EQ(array.allocatedBytes(), array.size() > 4 ? array.size() * sizeof(int) : 0);
        break;
      case 5: {
        Array other = array;
        array.clear();
        array = std::move(other);
        ASSERT_TRUE(other.empty());
        break;
      }
      case 6:
        array.assign(array.begin() + at, array.begin() + at + count);
        expected = std::vector<int>(expected.begin() + at, expected.begin() + at + count);
        break;
      case 7: {
        int const numbers[] = {value, 1, 2};
        array.insert(array.begin() + at, numbers, numbers + 3);
        expected.insert(expected.begin() + at, numbers, numbers + 3);
        break;
      }
    }
    ASSERT_EQ(std::vector<int>(array.begin(), array.end()), expected);
  }
}
