#pragma once

#include <algorithm>
#include <cstddef>

#include "shapekernel/foundation/thread_pool.h"

namespace pxg::geometry {

/// Calls job(first, last) on the pool for ranges of at most so many numbers, which together are all
/// those below count, and waits.
template <typename Job>
void scheduleRanges(ThreadPoolBase& pool, std::size_t count, std::size_t atOnce, Job const& job) {
  try {
    for (std::size_t first = 0; first < count; first += atOnce) {
      pool.schedule([&job, first, last = std::min(first + atOnce, count)] { job(first, last); });
    }
  } catch (...) {
    pool.wait();
    throw;
  }
  pool.wait();
}

/// The same, but a single range runs on the calling thread.
template <typename Job>
void runRanges(ThreadPoolBase& pool, std::size_t count, std::size_t atOnce, Job const& job) {
  if (count > atOnce) return scheduleRanges(pool, count, atOnce, job);
  if (count > 0) job(std::size_t(0), count);
}

/// Calls job(i) for all numbers below count on the pool, so many at once on a thread, and waits.
template <typename Job>
void runAll(ThreadPoolBase& pool, std::size_t count, std::size_t atOnce, Job const& job) {
  runRanges(pool, count, atOnce, [&job](std::size_t first, std::size_t last) {
    for (std::size_t i = first; i < last; ++i) job(i);
  });
}

}  // namespace pxg::geometry
