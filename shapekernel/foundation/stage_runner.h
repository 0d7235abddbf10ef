#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>

#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/foundation/report.h"

namespace pxg::geometry {

/// Runs an operation in stages and reports the progress. A stage calls a job for each of its items:
/// on a thread pool, in any order, or on the calling thread, in ascending order.
class StageRunner {
 public:
  /// Both pointers may be null. Items run on the pool when `usePool` is true, otherwise on the
  /// calling thread. On the calling thread, run() asks the reporter after each item whether the
  /// user has cancelled. When the reporter is null, run() asks the pool instead.
  StageRunner(ProgressReporter* reporter, ThreadPool* pool, bool usePool)
      : m_isReported(reporter), m_steps(reporter), m_pool(pool), m_usePool(usePool && pool) {}

  /// Begins a stage with the given name and number of steps, and tells both to the reporter. If
  /// items run on the pool, also clears the cancel flag of the pool, which the previous stage may
  /// have left set.
  void begin(char const* message, std::size_t numSteps) {
    m_step = 0;
    if (m_usePool) m_pool->reset();
    m_steps.begin(message, numSteps);
  }

  /// Calls job(i) for each item i and counts one step for each. Returns false when the user has
  /// cancelled; some items may not have run then.
  template <typename Job>
  bool run(std::size_t numItems, Job const& job) {
    return runWith<Nothing>(numItems, [&](Nothing&, std::size_t i) { job(i); });
  }

  /// Calls job(buffers, i) for each item i and counts one step for each. Each thread creates one
  /// object of type Buffers and reuses it for all its items, which saves allocations. Returns false
  /// when the user has cancelled; some items may not have run then.
  template <typename Buffers, typename Job>
  bool runWith(std::size_t numItems, Job const& job) {
    if (!m_usePool) {
      Buffers buffers;
      for (std::size_t i = 0; i < numItems; ++i) {
        job(buffers, i);
        if (!step()) return false;
      }
      return true;
    }
    distribute<Buffers>(numItems, true, [&](Buffers& buffers, std::size_t i) {
      if (m_pool->checkCancel()) return;
      job(buffers, i);
      m_pool->increaseProgressBar();
    });
    return !m_pool->checkCancel();
  }

  /// Returns true when the user has cancelled since the current stage began. Call this after
  /// runSilently, which returns nothing. Always returns false when items run on the calling thread
  /// instead of the pool.
  bool isCancelled() const { return m_usePool && m_pool->checkCancel(); }

  /// Calls job(i) for each item i, without counting steps. Runs all items, even after a cancel.
  template <typename Job>
  void runSilently(std::size_t numItems, Job const& job) {
    runSilentlyWith<Nothing>(numItems, [&](Nothing&, std::size_t i) { job(i); });
  }
  template <typename Buffers, typename Job>
  void runSilentlyWith(std::size_t numItems, Job const& job) {
    if (m_usePool) return distribute<Buffers>(numItems, false, job);
    Buffers buffers;
    for (std::size_t i = 0; i < numItems; ++i) job(buffers, i);
  }

  /// Calls job(first, end) for ranges of `atOnce` items, without counting steps. Use it for items
  /// that are too small to be distributed one by one.
  template <typename Job>
  void runInRanges(std::size_t numItems, std::size_t atOnce, Job const& job) {
    runSilently((numItems + atOnce - 1) / atOnce,
                [&](std::size_t i) { job(i * atOnce, std::min((i + 1) * atOnce, numItems)); });
  }

  /// Returns the pool on which the jobs run, null when they run on the calling thread.
  ThreadPool* pool() const { return m_usePool ? m_pool : nullptr; }

 private:
  struct Nothing {};

  /// Distributes the items over the threads of the pool. Each thread takes the next items when it
  /// has finished its own. The first 256 items are taken one at a time, because callers put large
  /// items first. From then on a thread may take up to 64 at a time, because there can be very many
  /// small ones.
  template <typename Buffers, typename Job>
  void distribute(std::size_t numItems, bool isReported, Job const& job) {
    constexpr std::size_t SINGLE = 256;
    std::size_t const atOnce = std::clamp<std::size_t>(numItems / 2048, 1, 64);
    auto const firstOf = [&](std::size_t batch) {
      return batch < SINGLE ? batch : SINGLE + (batch - SINGLE) * atOnce;
    };
    std::atomic<std::size_t> nextBatch = 0;
    auto const runBatches = [&](auto mayGoOn) {
      Buffers buffers;
      while (mayGoOn()) {
        std::size_t const batch = nextBatch++;
        std::size_t const end = std::min(firstOf(batch + 1), numItems);
        for (std::size_t i = firstOf(batch); i < end; ++i) job(buffers, i);
        if (end == numItems) return;
      }
    };

    bool const startsOnCaller = isTooEarlyForThreads();
    if (startsOnCaller) runBatches([&] { return isTooEarlyForThreads(); });
    std::size_t const numDone = std::min(firstOf(nextBatch), numItems);
    if (numDone == numItems) {
      if (startsOnCaller && isReported) m_pool->updateDataInMainThread();
      return;
    }
    std::size_t const numLeft = numItems - numDone;
    auto const runRest = [&] { runBatches([] { return true; }); };
    if (!isCallerForReporter(isReported)) return m_pool->runTogether(numLeft, runRest);

    std::size_t const numJobs = std::min<std::size_t>(m_pool->numThreads(), numLeft);
    // Adds the steps that the calling thread has already done to the progress of the pool.
    // numThreads() has just started the threads, and this has set the progress to 0.
    for (std::size_t i = 0; isReported && i < numDone; ++i) m_pool->increaseProgressBar();
    scheduleRanges(*m_pool, numJobs, 1, [&](std::size_t, std::size_t) { runRest(); });
  }

  /// Returns true in the first millisecond of a pool whose threads have not started yet. During
  /// this time, the calling thread runs the items itself. Operations on small bodies then finish
  /// without starting any threads.
  bool isTooEarlyForThreads() const {
    return !m_pool->hasStarted() && m_pool->age() < std::chrono::milliseconds(1);
  }

  /// Returns true when the calling thread must run no items, because it has to pass the progress to
  /// the reporter. This is always so in a stage whose steps are reported. In other stages it is so
  /// once the pool is older than 250 ms. Returns false when there is no reporter.
  bool isCallerForReporter(bool isReported) const {
    return m_pool->progressReporter() &&
           (isReported || m_pool->age() > std::chrono::milliseconds(250));
  }

  bool step() {
    ++m_step;
    return m_isReported ? m_steps.reach(m_step) : !(m_pool && m_pool->checkCancel());
  }

  bool m_isReported;
  StageSteps m_steps;
  ThreadPool* m_pool;
  bool m_usePool;
  unsigned int m_step = 0;
};

}  // namespace pxg::geometry
