// Times storing and reading a body of 20,000 faces, in one chunk and in many. The baseline is
// packing and unpacking the same bytes.
//
// Also times the conversion of 64 bodies with 25,000 faces in all on a thread pool. The baseline is
// the same conversion on one thread.

#include "benchmarks/compare.h"
#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/stored_block.h"
#include "tests/brep/shapes.h"
#include "tests/exchange/records.h"

using namespace pxg::geometry;

namespace {

// Makes the 20,000 linked faces once. The benchmarks first call this before they start timing, so
// making the ring doesn't count.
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
  // Set by compressedBody. The block has to be unpacked in the same form in which it was encoded.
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
  // Encoding once and unpacking the result yields the bytes that the baseline packs. The ratio
  // then compares encoding the whole body with packing alone, in the same form.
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

void convertBodies(benchmark::State& state) {
  constexpr int NUM_BODIES = 64, NUM_PEBBLES = 64;
  std::vector<std::unique_ptr<FaceRecords>> records;
  for (int i = 0; i < NUM_BODIES; ++i) {
    std::vector<VRNFace*> patches;
    for (int k = 0; k < NUM_PEBBLES; ++k) {
      // Spaces the pebbles 100 apart: pebble 3 of body 2 is at (300, 200, 0).
      std::ranges::copy(makePebble({100.0 * k, 100.0 * i, 0}), std::back_inserter(patches));
    }
    records.push_back(std::make_unique<FaceRecords>(patches));
  }
  auto const convert = [&](bool multiThreaded) {
    // Has its full size from the start, because the converters keep pointers to the elements, and
    // growing the vector would invalidate them.
    std::vector<Body> bodies(NUM_BODIES);
    std::vector<std::shared_ptr<TarskIO::VrnBodyInfo>> infos;
    for (int i = 0; i < NUM_BODIES; ++i) {
      infos.push_back(std::make_shared<TarskIO::VrnBodyInfo>());
      infos.back()->converter =
          TarskIO::createDefault(&bodies[i], nullptr, false, false, false, 0.01);
      // A plain pointer, so the records must outlive the conversion. They are made once and serve
      // all runs.
      infos.back()->faceList = records[i].get();
    }
    TarskIO::convertToBodies(infos, multiThreaded, nullptr);
    for (Body const& body : bodies) {
      // Each body should have 6 * 64 = 384 faces. Without this check, a conversion that drops
      // faces would just look fast.
      if (body.numFaces() != 6 * NUM_PEBBLES) state.SkipWithError("faces are missing");
    }
  };
  // The threaded run is the measured work, so values below 1 mean a gain: 0.25 is four times as
  // fast as one thread.
  compare(
      state, "times_one_thread", [&] { convert(false); }, [&] { convert(true); });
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
BENCHMARK(convertBodies)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
