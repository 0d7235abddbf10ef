#include "shapekernel/foundation/stage_runner.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace pxg::geometry;

TEST(StageRunner, StartsNoThreadsForVeryShortWork) {
  // Tries several times. When another program takes the processor for a while, the pool gets old
  // enough to start its threads, and that attempt doesn't count.
  for (int i = 0; i < 1000; ++i) {
    ThreadPool pool(2, 250, nullptr);
    StageRunner stage(nullptr, &pool, true);
    std::atomic<int> sum = 0;
    stage.runSilently(10, [&](std::size_t item) { sum += static_cast<int>(item); });
    if (pool.hasStarted()) continue;
    EXPECT_EQ(sum, 45);
    return;
  }
  ADD_FAILURE() << "threads always start";
}

TEST(StageRunner, RunsEachItemOnceWhereverThreadsJoinIn) {
  pxgVrnProgressReporter reporter;
  for (ProgressReporter* const told :
       {static_cast<ProgressReporter*>(nullptr), reporter.vrnReporter()}) {
    for (std::size_t const numItems : {1, 2, 300, 10000}) {
      ThreadPool pool(4, 250, told);
      StageRunner stage(told, &pool, true);
      std::vector<int> counts(numItems);
      auto const count = [&](std::size_t i) { ++counts[i]; };
      for (int round = 0; round < 20; ++round) {
        // In round 9 one item takes 2 ms, so that the threads start in the middle of a stage.
        stage.runSilently(numItems, [&](std::size_t i) {
          count(i);
          if (i == numItems / 2 && round == 9) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
          }
        });
        EXPECT_TRUE(stage.run(numItems, count));
      }
      EXPECT_EQ(counts, std::vector<int>(numItems, 40));
    }
  }
}

TEST(StageRunner, CountsAllStepsWhereverThreadsJoinIn) {
  struct Host : pxgVrnProgressReporter {
    void setStep(unsigned int step) override { lastStep = step; }
    unsigned int lastStep = 0;
  } host;
  ThreadPool pool(2, 250, host.vrnReporter());
  StageRunner stage(host.vrnReporter(), &pool, true);
  stage.begin("", 5);
  // Each item takes 2 ms, so that the threads start after the first one.
  stage.run(5, [](std::size_t) { std::this_thread::sleep_for(std::chrono::milliseconds(2)); });
  pool.updateDataInMainThread();
  EXPECT_EQ(host.lastStep, 5u);
}
