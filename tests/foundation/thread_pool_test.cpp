#include "shapekernel/foundation/thread_pool.h"

#include <gtest/gtest.h>

#include <latch>
#include <set>
#include <stdexcept>

#include "shapekernel/foundation/progress_reporter.h"

using namespace pxg::geometry;

namespace {

/// A reporter that answers yes when it is first asked whether to cancel. Remembers the last step
/// and the threads on which setStep was called.
struct Host : pxgVrnProgressReporter {
  void setStep(unsigned int step) override {
    lastStep = step;
    callers.insert(std::this_thread::get_id());
  }
  bool checkUserCancel() override { return ++questions == 1; }

  std::atomic<unsigned int> lastStep = 0;
  int questions = 0;
  std::set<std::thread::id> callers;
};

std::string outputOf(std::function<void()> const& work) {
  testing::internal::CaptureStdout();
  work();
  return testing::internal::GetCapturedStdout();
}

}  // namespace

TEST(ThreadPool, StartsItsThreadsWhenTheyAreFirstNeeded) {
  int const hardware = static_cast<int>(std::thread::hardware_concurrency());
  EXPECT_EQ(outputOf([] { ThreadPool(3, 250, nullptr).setThreadPriority(52); }), "");
  EXPECT_EQ(outputOf([&] {
              ThreadPool pool(3, 250, nullptr);
              EXPECT_EQ(pool.numThreads(), 3u);
              EXPECT_EQ(pool.getThreadId(3), std::thread::id());
              EXPECT_NE(pool.getThreadId(2), std::thread::id());
            }),
            "setting main thread to priority = NORMAL\n"
            "setting pool threads to priority = BELOW_NORMAL\n");
  EXPECT_EQ(ThreadPool(0, 250, nullptr).numThreads(), static_cast<unsigned int>(hardware));
  EXPECT_EQ(ThreadPool(1 - hardware, 250, nullptr).numThreads(), 1u);
  EXPECT_EQ(ThreadPool(-1000, 250, nullptr).numThreads(), 1u);
}

TEST(ThreadPool, PassesProgressAndCancelOnTheWaitingThread) {
  Host host;
  ThreadPool pool(2, 1, host.vrnReporter());
  pool.wait();
  EXPECT_EQ(host.questions, 0);

  for (int i = 0; i < 3; ++i) pool.schedule([&] { pool.increaseProgressBar(); });
  // Keeps the pool busy until the reporter has received all three steps. Otherwise the pool could
  // finish before it reports them.
  pool.schedule([&] {
    while (host.lastStep < 3) std::this_thread::yield();
  });
  pool.wait();
  EXPECT_EQ(host.lastStep, 3u);
  EXPECT_EQ(host.callers, std::set{std::this_thread::get_id()});

  // The cancel lasts until reset(). Later jobs still run; each of them has to ask whether it should
  // stop.
  std::atomic<int> cancelled = 0;
  for (int i = 0; i < 5; ++i) pool.schedule([&] { cancelled += pool.checkCancel(); });
  pool.wait();
  EXPECT_EQ(cancelled, 5);
  pool.reset();
  EXPECT_FALSE(pool.checkCancel());
}

TEST(ThreadPool, RunsAllJobsAndThrowsTheirExceptionAtTheWaitingThread) {
  ThreadPool pool(4, 250, nullptr);
  std::atomic<int> count = 0;
  for (int i = 0; i < 100; ++i) {
    pool.schedule([&, i] {
      ++count;
      if (i == 50) throw std::runtime_error("too large");
      // Jobs may schedule other jobs.
      pool.schedule([&] { ++count; });
    });
  }
  EXPECT_THROW(pool.wait(), std::runtime_error);
  EXPECT_EQ(count, 199);
  pool.wait();

  pool.schedule({});
  EXPECT_THROW(pool.wait(), std::bad_function_call);
  // Nobody waits for this job, so its exception is dropped when the pool ends.
  pool.schedule([] { throw 1; });
}

TEST(ThreadPool, WorkersHelpTheCallingThreadAndThrowThere) {
  ThreadPool pool(3, 250, nullptr);
  for (int round = 0; round < 100; ++round) {
    std::latch allThere(3);
    EXPECT_NO_THROW(pool.runTogether(3, [&] { allThere.arrive_and_wait(); }));
    std::thread::id const caller = std::this_thread::get_id();
    std::latch helperThere(2);
    EXPECT_THROW(pool.runTogether(2,
                                  [&] {
                                    helperThere.arrive_and_wait();
                                    if (std::this_thread::get_id() != caller) throw 1;
                                  }),
                 int);
  }
}

TEST(ThreadPool, ShutsDownWithOrWithoutTheQueuedJobs) {
  for (bool waitFirst : {false, true}) {
    std::atomic<int> count = 0;
    std::latch started(1), proceed(1);
    ThreadPool pool(1, 250, nullptr);
    pool.schedule([&] {
      started.count_down();
      proceed.wait();
      ++count;
    });
    started.wait();
    for (int i = 0; i < 10; ++i) pool.schedule([&] { ++count; });
    EXPECT_EQ(pool.numRemainingJobs(), 10u);
    // The running job can end only after shutdown() has begun.
    std::thread release([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
      proceed.count_down();
    });
    pool.shutdown(waitFirst);
    release.join();
    EXPECT_EQ(count, waitFirst ? 11 : 1);
    pool.shutdown(true);
    EXPECT_THROW(pool.schedule([] {}), std::logic_error);
  }
}

TEST(ThreadPool, HasADebugVersionThatRunsJobsImmediately) {
  ThreadPoolDebug pool(0, 250, nullptr);
  EXPECT_EQ(pool.numThreads(), ThreadPoolBase::numSystemCPUs(true));
  bool done = false;
  pool.schedule([&] { done = true; });
  EXPECT_TRUE(done);
  EXPECT_GE(ThreadPoolBase::numSystemCPUs(false), 1u);
}

TEST(ThreadStorage, BelongsToOneThreadAndOnlyGrows) {
  using Pool = ThreadPoolBase;
  Pool::initializeThreadLocalStorage(7, 100);
  std::vector<unsigned char>& buffer = Pool::threadLocalStorage(7);
  buffer[99] = 1;
  Pool::initializeThreadLocalStorage(7, 50);
  EXPECT_EQ(buffer.size(), 100u);
  Pool::initializeThreadLocalStorage(7, 200);
  EXPECT_EQ(buffer[99], 1);
  EXPECT_EQ(buffer[199], 0);

  ThreadPool pool(1, 250, nullptr);
  std::atomic<unsigned long long> size = 0;
  auto const sizeOnWorker = [&] {
    pool.schedule([&] { size = Pool::sizeOfThreadLocalStorage(7); });
    pool.wait();
    return size.load();
  };
  EXPECT_EQ(sizeOnWorker(), 0u);
  pool.schedule([] { Pool::initializeThreadLocalStorage(7, 10); });
  EXPECT_EQ(sizeOnWorker(), 10u);
  Pool::resetThreadLocalStorage(&pool);
  EXPECT_EQ(sizeOnWorker(), 0u);

  EXPECT_EQ(Pool::sizeOfThreadLocalStorage(7), 200u);
  Pool::resetThreadLocalStorage(7);
  EXPECT_EQ(Pool::sizeOfThreadLocalStorage(7), 0u);
}
