// Storing and reading a body of 20,000 faces, in one chunk and in many, beside packing and
// unpacking the same bytes.

#include "benchmarks/compare.h"
#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/stored_block.h"
#include "tests/brep/shapes.h"

using namespace pxg::geometry;

namespace {

Body const& ring() {
  static Body const body = [] {
    Body patches = makeRing(1000, 20, 400);
    patches.determineSegmentNeighbors(0.1, 0.1, {}, false, false);
    patches.determineSurfaceNeighbors(0.1, {});
    return patches;
  }();
  return body;
}

StoredBlock viewOf(BodyChunk const& chunk) {
  bool multiChunk;
  unsigned char const* const block = chunk.compressedBody(multiChunk);
  return StoredBlock::ofUnknownLength(block,
                                      multiChunk ? BlockForm::MANY_CHUNKS : BlockForm::ONE_CHUNK);
}

void storeBody(benchmark::State& state) {
  bool const multiChunk = state.range(0) > 0;
  BodyChunk chunk;
  chunk.encodeBody(ring(), multiChunk);
  Array<unsigned char> payload;
  viewOf(chunk).unpack(payload);
  state.counters["payload_MB"] = double(payload.size()) / 1e6;
  compare(
      state, "times_packing",
      [&] {
        benchmark::DoNotOptimize(
            StoredBlock::pack(payload, multiChunk ? BlockForm::MANY_CHUNKS : BlockForm::ONE_CHUNK));
      },
      [&] { chunk.encodeBody(ring(), multiChunk); });
}

void readBody(benchmark::State& state) {
  BodyChunk chunk;
  chunk.encodeBody(ring(), state.range(0) > 0);
  Array<unsigned char> payload;
  Body body;
  compare(
      state, "times_unpacking", [&] { viewOf(chunk).unpack(payload); },
      [&] {
        if (!chunk.decodeBody(body)) state.SkipWithError("not read back");
      });
}

BENCHMARK(storeBody)
    ->ArgName("multi_chunk")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(readBody)
    ->ArgName("multi_chunk")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
