#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <iostream>
#include <string>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/serialization/container.h"

/// Times `work` and `plain`. Prints, under the given name, how many times as long `work` takes.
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

/// Does the least that storing bytes requires: computes their checksum, and copies them into newly
/// allocated memory.
inline void checkAndCopy(void const* data, std::size_t size) {
  auto const* const bytes = static_cast<char const*>(data);
  benchmark::DoNotOptimize(pxg::geometry::crc32(0, bytes, size));
  std::string copy(bytes, size);
  benchmark::DoNotOptimize(copy.data());
}

/// Times how long it takes to store an object in a container file. Returns the size of the file in
/// bytes.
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

/// Stores the object, then times how long it takes to load it. This includes checking the file.
template <typename T>
void measureLoading(benchmark::State& state, T const& object) {
  pxg::geometry::serialization::OutputBuffer out;
  object.serialize(out, false);
  std::string const bytes = out.data();
  std::cout.setstate(std::ios::failbit);  // hides what the reader prints for each multi array
  compare(
      state, "checked_copies", [&] { checkAndCopy(bytes.data(), bytes.size()); },
      [&] {
        // Opening the file computes the checksum of all its bytes, and reading the chunks computes
        // it again.
        pxg::geometry::serialization::InputBuffer in(bytes);
        T back;
        if (!back.deserialize(in, {})) state.SkipWithError("not read back");
      });
  std::cout.clear();
}
