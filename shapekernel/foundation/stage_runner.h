#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>

#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/foundation/report.h"

namespace pxg::geometry {

/// Runs the items of one stage after another, on a pool or on the calling thread, and tells the
/// reporter. Jobs on a pool may run in any order.
class StageRunner {
 public:
  /// A pool that may not be used for jobs is asked for a cancel only, and only without a reporter.
  /// Pool and reporter may be null.
  StageRunner(ProgressReporter* reporter, ThreadPool* pool, bool usePool)
      : m_isReported(reporter), m_steps(reporter), m_pool(pool), m_usePool(usePool && pool) {}

  /// For the reporter and, from here on, for its steps.
  void begin(char const* message, std::size_t numSteps) {
    m_step = 0;
    if (m_usePool) m_pool->reset();
    m_steps.begin(message, numSteps);
  }

  /// Calls job(i) for each item and counts a step for each. False after a cancel; items may then be
  /// left out.
  template <typename Job>
  bool run(std::size_t numItems, Job const& job) {
    return runWith<Nothing>(numItems, [&](Nothing&, std::size_t i) { job(i); });
  }

  /// The same with job(buffers, i): each thread has buffers that serve it for one item after
  /// another.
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
    share<Buffers>(numItems, true, [&](Buffers& buffers, std::size_t i) {
      if (m_pool->checkCancel()) return;
      job(buffers, i);
      m_pool->increaseProgressBar();
    });
    return !m_pool->checkCancel();
  }

  /// Whether the user has cancelled since the last stage began, also while items ran silently. The
  /// next stage forgets it.
  bool isCancelled() const { return m_usePool && m_pool->checkCancel(); }

  /// Without steps and to the end.
  template <typename Job>
  void runSilently(std::size_t numItems, Job const& job) {
    runSilentlyWith<Nothing>(numItems, [&](Nothing&, std::size_t i) { job(i); });
  }
  template <typename Buffers, typename Job>
  void runSilentlyWith(std::size_t numItems, Job const& job) {
    if (m_usePool) return share<Buffers>(numItems, false, job);
    Buffers buffers;
    for (std::size_t i = 0; i < numItems; ++i) job(buffers, i);
  }

  /// The same for small items: calls job(first, end) for so many at once.
  template <typename Job>
  void runInRanges(std::size_t numItems, std::size_t atOnce, Job const& job) {
    runSilently((numItems + atOnce - 1) / atOnce,
                [&](std::size_t i) { job(i * atOnce, std::min((i + 1) * atOnce, numItems)); });
  }

  /// Where the jobs run. Null when they run on the calling thread.
  ThreadPool* pool() const { return m_usePool ? m_pool : nullptr; }

 private:
  struct Nothing {};

  /// Each thread takes the next items when it has done its own: the first ones singly, since large
  /// ones are put there, and then some at once, since very many are small.
  template <typename Buffers, typename Job>
  void share(std::size_t numItems, bool isReported, Job const& job) {
    constexpr std::size_t SINGLE = 256;
    std::size_t const atOnce = std::clamp<std::size_t>(numItems / 2048, 1, 64);
    auto const firstOf = [&](std::size_t turn) {
      return turn < SINGLE ? turn : SINGLE + (turn - SINGLE) * atOnce;
    };
    std::atomic<std::size_t> nextTurn = 0;
    auto const takeTurns = [&](auto mayGoOn) {
      Buffers buffers;
      while (mayGoOn()) {
        std::size_t const turn = nextTurn++;
        std::size_t const end = std::min(firstOf(turn + 1), numItems);
        for (std::size_t i = firstOf(turn); i < end; ++i) job(buffers, i);
        if (end == numItems) return;
      }
    };

    bool const isAlone = isTooEarlyForThreads();
    if (isAlone) takeTurns([&] { return isTooEarlyForThreads(); });
    std::size_t const numDone = std::min(firstOf(nextTurn), numItems);
    if (numDone == numItems) {
      if (isAlone && isReported) m_pool->updateDataInMainThread();
      return;
    }
    std::size_t const numLeft = numItems - numDone;
    auto const takeAll = [&] { takeTurns([] { return true; }); };
    if (isCallerForReporter(isReported)) {
      std::size_t const numJobs = std::min<std::size_t>(m_pool->numThreads(), numLeft);
      // A pool that starts its threads forgets its count.
      for (std::size_t i = 0; isAlone && isReported && i < numDone; ++i) {
        m_pool->increaseProgressBar();
      }
      scheduleRanges(*m_pool, numJobs, 1, [&](std::size_t, std::size_t) { takeAll(); });
    } else {
      m_pool->runTogether(numLeft, [&] { takeAll(); });
    }
  }

  /// Small bodies are done before threads would have started.
  bool isTooEarlyForThreads() const {
    return !m_pool->hasStarted() && m_pool->age() < std::chrono::milliseconds(1);
  }

  /// Whether the caller stays free to tell the reporter: in stages that it hears of, and in runs
  /// that last.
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
