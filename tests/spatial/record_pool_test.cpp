/*
 * Checks which addresses a record pool hands out after records are freed and after a reset, and
 * that iteration and access by number follow the order of first allocation.
 */
#include "shapekernel/spatial/record_pool.h"

#include <gtest/gtest.h>

namespace {

using pxg::geometry::RecordPool;

TEST(RecordPool, ReusesFreedRecordsFirstAndReturnsTheSameRecordsAfterAReset) {
  RecordPool pool(20, 3, 8);
  EXPECT_TRUE(pool.itemStart().stop());
  std::vector<void*> records;
  for (int i = 0; i < 7; ++i) {
    records.push_back(pool.allocItem());
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(records.back()) % 8, 0u);
  }
  pool.freeItem(records[2]);
  pool.freeItem(records[5]);
  EXPECT_EQ(pool.items(), 5u);
  // The record freed last comes back first. Afterwards all seven are in use again, so the
  // iteration below meets each of them.
  EXPECT_EQ(pool.allocItem(), records[5]);
  EXPECT_EQ(pool.allocItem(), records[2]);

  std::vector<void*> visited;
  for (auto it = pool.itemStart(); !it.stop(); ++it) visited.push_back(*it);
  EXPECT_EQ(visited, records);
  EXPECT_EQ(pool.item(6), records[6]);
  EXPECT_EQ(pool.item(7), nullptr);

  pool.reset();
  EXPECT_TRUE(pool.itemStart().stop());
  for (void* const record : records) EXPECT_EQ(pool.allocItem(), record);
}

}  // namespace
