// Tests what the library finds out about the machine: time, processor, threads and memory.

#include "shapekernel/foundation/platform.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <thread>

#include "shapekernel/foundation/cpu_features.h"
#include "shapekernel/foundation/timer.h"

using namespace pxg::geometry;

TEST(Timer, AddsUpWhatItMeasured) {
  Timer timer;
  timer.start();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  timer.stop();
  double const first = timer.last();
  EXPECT_GE(first, 0.019);
  EXPECT_EQ(timer.total(), first);
  timer.stop();
  EXPECT_GE(timer.last(), first);
  EXPECT_EQ(timer.total(), first + timer.last());
  timer.reset();
  EXPECT_EQ(timer.total(), 0);
  EXPECT_GE(timer.current(), first);
}

#if defined(__x86_64__)
TEST(Processor, HasTheFeaturesThatTheCompilerReports) {
  std::string names;
  int const mask = sysinfo::getCPUFeatures(names);
  EXPECT_EQ(mask, sysinfo::getCPUFeatures());
  struct {
    int value;
    int offered;
    char const* name;
  } const features[] = {
      {0x1, __builtin_cpu_supports("sse"), "SSE"},
      {0x8, __builtin_cpu_supports("ssse3"), ""},
      {0x20, __builtin_cpu_supports("sse4.2"), "SSE4.2"},
      {0x40, __builtin_cpu_supports("popcnt"), "POPCNT"},
      {0x80, __builtin_cpu_supports("avx"), "AVX"},
      {0x400, __builtin_cpu_supports("avx2"), "AVX2"},
      {0x800, __builtin_cpu_supports("fma"), ""},
      {0x4000, __builtin_cpu_supports("bmi2"), "BMI2"},
      {0x10000, __builtin_cpu_supports("avx512f"), "AVX512F"},
      {0x400000, __builtin_cpu_supports("avx512vl"), "AVX512VL"},
  };
  for (auto const& feature : features) {
    EXPECT_EQ((mask & feature.value) != 0, feature.offered != 0) << feature.value;
    if (!*feature.name) continue;
    std::string const name = " " + std::string(feature.name) + " ";
    EXPECT_EQ((" " + names + " ").find(name) != names.npos, feature.offered != 0) << name;
  }
#if !defined(__clang__)  // some versions of clang don't know "lzcnt"
  bool const hasLzcnt = __builtin_cpu_supports("lzcnt");
  EXPECT_EQ((mask & 0x1000) != 0, hasLzcnt);
  EXPECT_EQ(names.find("LZCNT") != names.npos, hasLzcnt);
#endif
}
#endif

TEST(ThreadLevel, CanBeLowered) {
  if (getpriority(PRIO_PROCESS, 0) > 10) GTEST_SKIP() << "the process runs at the lowest already";
  std::thread([] {
    platform::ThreadId const self = platform::currentThread();
    EXPECT_EQ(platform::threadLevel(self), 0);
    EXPECT_TRUE(platform::setThreadLevel(self, -1));
    EXPECT_EQ(platform::threadLevel(self), -1);
    EXPECT_FALSE(platform::setThreadLevel(self, 7));
  }).join();
}

TEST(ProcessMemory, GrowsWithWhatIsUsed) {
  platform::ProcessMemory const before = platform::processMemory();
  std::vector<char> const used(50'000'000, 'x');
  char const* volatile const needed = used.data();  // else a compiler could leave the vector out
  platform::ProcessMemory const after = platform::processMemory();
  EXPECT_GE(after.resident, before.resident + used.size() / 2);
  EXPECT_GE(after.peakResident, after.resident);
  EXPECT_EQ(*needed, 'x');
}
