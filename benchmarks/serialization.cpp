// Times storing, reading and compressing the points of a large mesh. The baselines are plain work
// on the same bytes.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "benchmarks/compare.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/serialization/chunk_payload.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/serialization/lzma_stream.h"

using namespace pxg::geometry;
using namespace pxg::geometry::serialization;

namespace {

using Points = std::vector<pxg::math::Vec3<float>>;

// Compares the layers of storage with plain work on the same bytes: chunks written and read back
// with a checksum, payloads packed and unpacked, and a small block put through several compression
// methods. The points come from a smooth formula, so there is regularity to compress. The
// benchmarks that read or unpack make their input once, before the timed part, with the same
// functions that the other benchmarks time.
constexpr VrnUuid TYPE("11111111111111111111111111111111");

/// Makes the points of a wavy sheet, which take the given number of megabytes.
Points pointsOf(std::size_t megabytes) {
  // Rounds down to whole points: with 12 bytes for each, 100 megabytes give 8,333,333 points.
  Points points(megabytes * 1'000'000 / sizeof(points[0]));
  for (std::size_t i = 0; i < points.size(); ++i) {
    float const x = 0.01f * static_cast<float>(i % 2000), y = 0.01f * static_cast<float>(i / 2000);
    points[i] = {x, y, std::sin(x) * std::cos(y)};
  }
  return points;
}

// The span only views the points, so they must outlive it and keep their size.
std::span<unsigned char const> bytesOf(Points const& points) {
  return {reinterpret_cast<unsigned char const*>(points.data()), points.size() * sizeof(points[0])};
}

/// Writes the points in pieces, one array after another, as a mesh does.
void write(OutputBuffer& out, Points const& points) {
  out.openChunk(TYPE, TYPE, {});
  unsigned int crc = 0;
  // For example, 8,333,333 points make 83 full pieces and one of 33,333. `crc` runs on through all
  // pieces, and an empty list writes none.
  for (std::span<pxg::math::Vec3<float> const> rest(points); !rest.empty();) {
    auto const array = rest.first(std::min<std::size_t>(rest.size(), 100'000));
    writeWithCrc(crc, out.streamBuffer(), array);
    rest = rest.subspan(array.size());
  }
  out.closeChunk(crc, false);
}

void writing100MB(benchmark::State& state) {
  Points const points = pointsOf(100);
  compare(
      state, "checked_copies", [&] { checkAndCopy(points.data(), bytesOf(points).size()); },
      [&] {
        OutputBuffer out;
        write(out, points);
      });
}
BENCHMARK(writing100MB)->UseManualTime()->Unit(benchmark::kMillisecond);

void reading100MB(benchmark::State& state) {
  Points points = pointsOf(100);
  OutputBuffer out;
  write(out, points);
  std::string const bytes = out.data();
  compare(
      state, "checked_copies", [&] { checkAndCopy(points.data(), bytesOf(points).size()); },
      [&] {
        InputBuffer in(bytes);
        in.openChunk(TYPE, TYPE);
        unsigned int crc = 0;
        // Reads in one piece what was written in many, so the checksum must not depend on where
        // the pieces end. The target is also the source of the baseline's copy, and gets back the
        // values it already had.
        readWithCrc(crc, in.streamBuffer(), std::span(points));
        if (!in.closeChunk(crc)) state.SkipWithError("not read back");
      });
}
BENCHMARK(reading100MB)->UseManualTime()->Unit(benchmark::kMillisecond);

constexpr std::size_t BLOCK = 0x80000;

void packingPayload(benchmark::State& state) {
  Points const points = pointsOf(50);
  std::vector<unsigned char> block(BLOCK);
  ByteArray packed;
  compare(
      state, "of_one_core",
      [&] {
        unsigned char properties[LZMA_PROPERTIES_SIZE];
        // Packs one block after another, as the measure for the work of a single core. The
        // 49,999,992 bytes make 95 full blocks of 524,288 and one of 192,632.
        for (auto rest = bytesOf(points); !rest.empty();) {
          auto const raw = rest.first(std::min(BLOCK, rest.size()));
          benchmark::DoNotOptimize(lzmaEncode(block, properties, raw));
          rest = rest.subspan(raw.size());
        }
      },
      [&] { compressChunkPayload(packed, bytesOf(points)); });
  state.counters["packed_to"] = double(packed.size()) / double(bytesOf(points).size());
}
BENCHMARK(packingPayload)->UseManualTime()->Unit(benchmark::kMillisecond);

void unpackingPayload(benchmark::State& state) {
  Points const points = pointsOf(50);
  ByteArray packed, back;
  compressChunkPayload(packed, bytesOf(points));
  compare(
      state, "checked_copies", [&] { checkAndCopy(points.data(), bytesOf(points).size()); },
      [&] { uncompressChunkPayload(back, packed); });
}
BENCHMARK(unpackingPayload)->UseManualTime()->Unit(benchmark::kMillisecond);

// Lets the compressor resize a vector that it knows only as a plain pointer. Resizing may move the
// bytes, so the new address is returned and older ones must not be used.
void* resize(void* vector, unsigned long long size) {
  auto& bytes = *static_cast<std::vector<unsigned char>*>(vector);
  bytes.resize(size);
  return bytes.data();
}

/// Compresses 64 KB, the size of a field in a voxel block, with each of the methods.
void packingBlock(benchmark::State& state) {
  using namespace compression;
  int const method = static_cast<int>(state.range(0));
  Points const points = pointsOf(1);
  std::vector<unsigned char> scratch, block, copy(65536);
  // Elements of 64 bits keep the state aligned for them. The extra one covers the remainder of the
  // division: 100 bytes get 13 elements, and a size of 0 still gets one.
  std::vector<std::uint64_t> lz4State(sizeofLZ4StateMemory(method) / 8 + 1);
  compare(
      state, "copies",
      [&] {
        std::memcpy(copy.data(), points.data(), copy.size());
        benchmark::ClobberMemory();
      },
      [&] {
        compress(method, &block, resize, points.data(), copy.size(), &scratch, lz4State.data(),
                 65536);
      });
  state.counters["packed_to"] = double(block.size()) / double(copy.size());
}
BENCHMARK(packingBlock)->DenseRange(0, 3)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
