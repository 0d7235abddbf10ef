#pragma once

#include <algorithm>
#include <cstddef>

#include "shapekernel/foundation/thread_pool.h"

namespace pxg::geometry {

/// Splits the numbers from 0 to count - 1 into ranges of at most `atOnce` numbers. Calls job(first,
/// last) on the pool for each range, where `last` is excluded, and waits until all jobs are done.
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

/// Splits the numbers from 0 to count - 1 into ranges of at most `atOnce` numbers. Calls job(first,
/// last) for each range, where `last` is excluded, and waits until all jobs are done. Several
/// ranges run on the pool, a single one runs on the calling thread.
template <typename Job>
void runRanges(ThreadPoolBase& pool, std::size_t count, std::size_t atOnce, Job const& job) {
  if (count > atOnce) return scheduleRanges(pool, count, atOnce, job);
  if (count > 0) job(std::size_t(0), count);
}

/// Calls job(i) for each i below `count` and waits until all are done. The calls are spread over
/// the pool in ranges of at most `atOnce` numbers.
template <typename Job>
void runAll(ThreadPoolBase& pool, std::size_t count, std::size_t atOnce, Job const& job) {
  runRanges(pool, count, atOnce, [&job](std::size_t first, std::size_t last) {
    for (std::size_t i = first; i < last; ++i) job(i);
  });
}

}  // namespace pxg::geometry
