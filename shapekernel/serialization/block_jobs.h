#pragma once

#include <algorithm>
#include <atomic>
#include <vector>

#include "shapekernel/foundation/thread_pool.h"

namespace pxg::geometry::serialization {

/// Runs the job on every block, in parallel on all processors. Returns false when a job has failed.
/// Jobs that have not started by then are skipped.
template <typename Block>
bool runBlockJobs(bool (*job)(Block const&), std::vector<Block> const& blocks) {
  std::atomic<bool> good = true;
  auto const run = [&](Block const& block) {
    if (good && !job(block)) good = false;
  };
  auto const threads = static_cast<unsigned int>(
      std::min<std::size_t>(ThreadPoolBase::numSystemCPUs(true), blocks.size()));
  if (threads > 1) {
    // The interval at which the pool updates its progress reporter. This pool has no reporter, so
    // the value has no effect on the result.
    constexpr unsigned int UPDATE_INTERVAL_MS = 250;
    ThreadPool pool(threads, UPDATE_INTERVAL_MS, nullptr);
    for (Block const& block : blocks) pool.schedule([&] { run(block); });
    pool.wait();
  } else {
    for (Block const& block : blocks) run(block);
  }
  return good;
}

}  // namespace pxg::geometry::serialization
