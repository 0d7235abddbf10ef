/*
 * Checks how samples of surfaces and trim segments, and arc length samples, are stored in a
 * BodyChunk and brought back into a body. The payload holds no geometry, so it has to be decoded
 * into a body of matching structure. Most tests therefore build the same sampled box twice, once
 * as the source and once as the target. Others use a different body, another version number or
 * damaged bytes, and check what is refused and what stays as it was.
 */
#include <gtest/gtest.h>

#include "shapekernel/exchange/body_chunk.h"
#include "tests/brep/shapes.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

using Sample = Face::TrimLoopSegmentSample;

/// Creates a body in which two faces share a surface, and in which segments have two sample slots.
Body makeSampledBody() {
  Body body = makeBox();
  // Faces 1 and 3 now share a surface, which leaves 5 surfaces for 6 faces.
  body.face(3)->setSurface(body.face(1)->surface());
  body.face(0)->createUvCutSegment(Face::DomainCurve::createLine({1, 1}, {9, 9}, 0, 1), 0);
  body.face(0)->surface()->sampleSlotU(0) = {0, 0.1, 10};
  body.face(5)->surface()->sampleSlotV(0) = {3};
  // This comes after the UV cut is created, so its segment gets two slots as well, and before slot
  // 1 is filled below, because a new segment has just one slot.
  for (int f = 0; f < body.numFaces(); ++f) {
    forEachSegment(*body.face(f), [](Body::TrimLoopSegment& s) { s.setNumSampleSlots(2); });
  }
  Array<Sample>& slot = body.face(0)->trimmingLoop(0)->segment(2)->sampleSlot(1);
  for (double const t : {0.0, 0.1, 1.0}) slot.emplace_back(t, Vec2<double>(t, 0.7), Vec3<double>());
  slot[1].setOnIsoline(true);
  slot[1].setSegOnDomainBoundary(true);
  slot[2].setEndSample(true);
  slot[2].setFromNeighbor(true);
  return body;
}

Bytes encoded(Body const& body) {
  BodyChunk chunk;
  chunk.encodeSamples(body, false);
  bool multiChunk;
  return payloadOf(chunk.compressedSamples(multiChunk), false);
}

bool decode(Bytes const& payload, Body& body) {
  BodyChunk chunk;
  Bytes const block = plainBlock(payload);
  chunk.setCompressedSamples(block.data(), static_cast<int>(block.size()), false);
  return chunk.decodeSamples(body);
}

Bytes withVersion(Bytes payload, unsigned char version) {
  // The payload is passed by value, so the caller can use the original again with another version.
  payload[0] = version;
  return payload;
}

TEST(SamplePayloads, BringSamplesBack) {
  Body const source = makeSampledBody();
  Bytes const payload = encoded(source);
  // The payload has 5 surfaces and 25 segments with 2 slots each. They contain 4 values and 3
  // samples.
  EXPECT_EQ(payload.size(), 1048u + 2 * 2 * 5 + 25 * 2 + 4 * 4 + (25 * 2 + 2 + 3 * 20));
  Body body = makeSampledBody();
  // The target is built with the same samples as the source. Clearing them first makes sure that
  // what is checked below comes from the payload.
  body.clearSamples(3);
  ASSERT_TRUE(decode(payload, body));
  EXPECT_EQ(body.face(0)->surface()->sampleSlotU(0), (Array<double>{0, 0.1f, 10}));
  EXPECT_EQ(body.face(5)->surface()->sampleSlotV(0), (Array<double>{3}));
  Array<Sample> const& slot = body.face(0)->trimmingLoop(0)->segment(2)->sampleSlot(1);
  ASSERT_EQ(slot.size(), 3u);
  // Parameters are stored as float, so 0.1 comes back as 0.1f.
  EXPECT_EQ(slot[1].t(), 0.1f);
  EXPECT_EQ(slot[1].point2D(), Vec2<double>(0.1, 0.7));
  Vec3<double> point;
  body.face(0)->surface()->eval(point, 0.1, 0.7);
  // The source samples have default 3D points, so decoding must have computed this one from the
  // surface at (0.1, 0.7).
  EXPECT_EQ(slot[1].point(), point);
  // Sample 1 had two marks set and gives 9, which is 8 + 1. Sample 2 also had two set, but the
  // expected 4 is a single bit.
  EXPECT_TRUE(slot[0].flags() == 0 && slot[1].flags() == 9 && slot[2].flags() == 4);
}

TEST(SamplePayloads, CanHoldAnyNumberOfValues) {
  Body body = makeBox();
  Array<double>& values = body.face(0)->surface()->sampleSlotV(0);
  // 255 is the largest count that fits in one byte, 256 needs two, and 70000 is more than two
  // bytes can hold.
  for (std::size_t const count : {255, 256, 70000}) {
    values.assign(count, 1);
    Body read = makeBox();
    ASSERT_TRUE(decode(encoded(body), read));
    EXPECT_EQ(read.face(0)->surface()->sampleSlotV(0).size(), count);
  }
}

TEST(SamplePayloads, AreRefusedByAnotherBody) {
  Bytes const payload = encoded(makeSampledBody());
  Body other = makeCylinder(), fewerSegments = makeSampledBody();
  EXPECT_FALSE(decode(payload, other));
  fewerSegments.face(0)->trimmingLoop(0)->deleteSegment(0);
  EXPECT_TRUE(decode(payload, fewerSegments));
  EXPECT_EQ(fewerSegments.face(0)->surface()->sampleSlotU(0).size(), 3u);
  // Segment 1 is the former segment 2, which had three samples in this slot. They don't survive a
  // payload with a different number of segments, although decoding succeeds.
  EXPECT_TRUE(fewerSegments.face(0)->trimmingLoop(0)->segment(1)->sampleSlot(1).empty());

  Body body = makeSampledBody();
  EXPECT_FALSE(decode(withVersion(payload, 6), body));
  EXPECT_TRUE(decode(withVersion(payload, 5), body));
  // Version 1 didn't store samples of segments, so the present ones stay.
  body.face(0)->trimmingLoop(0)->segment(2)->sampleSlot(1).resize(1);
  EXPECT_TRUE(decode(withVersion(payload, 1), body));
  // If the samples of segments had been read, there would be three again.
  EXPECT_EQ(body.face(0)->trimmingLoop(0)->segment(2)->sampleSlot(1).size(), 1u);
}

TEST(SamplePayloads, AreRefusedIfTheyHaveMoreSlotsThanBytes) {
  PayloadWriter out;
  // The header of a payload for one segment, with 2000 slots.
  for (int n : {4, 6, 1, 2000, 1, 1}) out.value(n);
  out.zeros(2 * 6 * 2000 + 2000);
  Body body = makeBox();
  EXPECT_FALSE(decode(out.array(), body));
  // The payload must be refused before any slots are created, so the segment still has its single
  // slot.
  EXPECT_EQ(body.face(0)->trimmingLoop(0)->segment(0)->numSampleSlots(), 1);
}

TEST(SamplePayloads, BringArcLengthsBack) {
  Body const source = makeSampledBody();
  source.face(1)->surface()->arcLengthSamplesU() = {0, 0.1, 5};
  BodyChunk chunk;
  chunk.encodeArcLengthParams(source);
  // Unlike the samples, arc lengths are counted for 6 faces, not 5 surfaces. The three values of
  // the shared surface are thus stored twice, at 3 * 4 = 12 bytes each time. The 24 segments are
  // those of the trimming loops, without the UV cut.
  EXPECT_EQ(chunk.sizeOfUncompressedArcLengthParams(),
            1044u + 2 * 6 + 24 + 2 * 12 + 6 * 4 + 24 * 4);
  Body body = makeSampledBody(), other = makeCylinder();
  ASSERT_TRUE(chunk.decodeArcLengthParams(body));
  EXPECT_EQ(body.face(3)->surface()->arcLengthSamplesU(), (Array<double>{0, 0.1f, 5}));
  EXPECT_FALSE(chunk.decodeArcLengthParams(other));
}

TEST(SamplePayloads, RefuseDamage) {
  Bytes const samples = encoded(makeSampledBody());
  // Leaves out the last 1024 bytes, so that the damage falls on the data in front of them.
  feedDamaged(Bytes(samples.begin(), samples.end() - 1024), 2000, [](Bytes const& payload) {
    Body body = makeSampledBody();
    if (!decode(payload, body)) {
      // After a refusal the body must still have the three values that it was built with.
      ASSERT_EQ(body.face(0)->surface()->sampleSlotU(0).size(), 3u);
    }
  });
  BodyChunk chunk;
  chunk.encodeArcLengthParams(makeSampledBody());
  Bytes const arcs = payloadOf(chunk.compressedArcLengthParams(), true);
  // Cutting the payload to its first 60 bytes concentrates the damage on the start. The result of
  // decoding is ignored, since a short payload may well be refused; what counts is that reading it
  // does no harm.
  feedDamaged(Bytes(arcs.begin(), arcs.begin() + 60), 2000, [&](Bytes const& payload) {
    Bytes const block = StoredBlock::pack(payload, BlockForm::MANY_CHUNKS);
    chunk.setCompressedArcLengthParams(block.data(), static_cast<int>(block.size()));
    Body body = makeSampledBody();
    chunk.decodeArcLengthParams(body);
  });
}

}  // namespace
}  // namespace pxg::geometry
