#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <iostream>
#include <string>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/serialization/container.h"

/// Times the work, and tells under a name how many times the plain work it takes.
template <typename Plain, typename Work>
void compare(benchmark::State& state, char const* name, Plain const& plain, Work const& work) {
  using Clock = std::chrono::steady_clock;
  std::chrono::duration<double> plainTime{}, time{};
  for (auto _ : state) {
    auto const start = Clock::now();
    work();
    auto const middle = Clock::now();
    plain();
    time += middle - start;
    plainTime += Clock::now() - middle;
    state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
  }
  state.counters[name] = time / plainTime;
}

/// What storing bytes takes at least: their checksum, and a copy in memory that is new.
inline void checkAndCopy(void const* data, std::size_t size) {
  auto const* const bytes = static_cast<char const*>(data);
  benchmark::DoNotOptimize(pxg::geometry::crc32(0, bytes, size));
  std::string copy(bytes, size);
  benchmark::DoNotOptimize(copy.data());
}

/// Times storing an object in a container. Returns its size in bytes.
template <typename T>
std::size_t measureStoring(benchmark::State& state, T const& object) {
  std::string bytes;
  auto const store = [&] {
    pxg::geometry::serialization::OutputBuffer out;
    object.serialize(out, false);
    if (bytes.empty()) bytes = out.data();
  };
  store();
  compare(
      state, "checked_copies", [&] { checkAndCopy(bytes.data(), bytes.size()); }, store);
  return bytes.size();
}

/// Times loading a stored object of the type, which begins with checking the container.
template <typename T>
void measureLoading(benchmark::State& state, T const& object) {
  pxg::geometry::serialization::OutputBuffer out;
  object.serialize(out, false);
  std::string const bytes = out.data();
  std::cout.setstate(std::ios::failbit);  // the reader tells the version of each list array
  compare(
      state, "checked_copies", [&] { checkAndCopy(bytes.data(), bytes.size()); },
      [&] {
        // Opening the container checks all its bytes once, reading the chunks does so again.
        pxg::geometry::serialization::InputBuffer in(bytes);
        T back;
        if (!back.deserialize(in, {})) state.SkipWithError("not read back");
      });
  std::cout.clear();
}
