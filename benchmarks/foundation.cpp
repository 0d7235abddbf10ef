// Times the checksum, with a copy of the same bytes as a baseline, and jobs on a thread pool, with
// plain function calls as a baseline.

#include <benchmark/benchmark.h>

#include <cstring>
#include <functional>
#include <thread>
#include <vector>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/foundation/thread_pool.h"

using namespace pxg::geometry;

namespace {

// Sets up its data, job lists and pools before each timing loop, so that only the work itself is
// timed. The copy shows how fast the same bytes can pass through memory at all. The jobs do next
// to nothing, so the pool's times show the cost of scheduling and waiting.
constexpr int BYTES = 100'000'000;
constexpr int JOBS = 10'000;

void copyOf100MB(benchmark::State& state) {
  std::vector<char> const from(BYTES, 'x');
  std::vector<char> to(BYTES);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), BYTES);
    // Makes the compiler assume that the copied bytes are read, so that it can't drop the copy.
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * BYTES);
}
BENCHMARK(copyOf100MB)->Unit(benchmark::kMillisecond);

void checksumOf100MB(benchmark::State& state) {
  std::vector<char> const bytes(BYTES, 'x');
  for (auto _ : state) benchmark::DoNotOptimize(crc32(0, bytes.data(), BYTES));
  state.SetBytesProcessed(state.iterations() * BYTES);
}
BENCHMARK(checksumOf100MB)->Unit(benchmark::kMillisecond);

void calls10000(benchmark::State& state) {
  std::vector<std::function<void()>> const jobs(JOBS, [] { benchmark::ClobberMemory(); });
  for (auto _ : state) {
    for (auto const& job : jobs) job();
  }
}
BENCHMARK(calls10000)->Unit(benchmark::kMillisecond);

void emptyJobs10000(benchmark::State& state) {
  ThreadPool pool(0, 250, nullptr);
  pool.numThreads();
  for (auto _ : state) {
    for (int i = 0; i < JOBS; ++i) pool.schedule([] { benchmark::ClobberMemory(); });
    pool.wait();
  }
}
// The CPU time of this thread would leave out work done on the pool's threads, so wall time is
// used.
BENCHMARK(emptyJobs10000)->Unit(benchmark::kMillisecond)->UseRealTime();

void smallBatch(benchmark::State& state) {
  ThreadPool pool(0, 250, nullptr);
  pool.numThreads();
  for (auto _ : state) {
    for (int i = 0; i < 8; ++i) pool.schedule([] { benchmark::ClobberMemory(); });
    pool.wait();
  }
}
BENCHMARK(smallBatch)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace
