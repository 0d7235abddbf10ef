/*
 * Checks that sets of wires survive the way into a payload and back, that payloads with older
 * version numbers are read, and that damaged ones are refused as a whole. Two helpers join the
 * steps: encoded() takes the payload out of the block that a chunk has written, and decode() packs
 * a payload into a block and hands it to a chunk for reading. Tests can thus change the payload
 * itself in between.
 */
#include <gtest/gtest.h>

#include "shapekernel/exchange/wire_set_chunk.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

bool decode(Bytes const& payload, WireSet& wireSet) {
  WireSetChunk chunk;
  Bytes const block = StoredBlock::pack(payload, BlockForm::ONE_STREAM);
  chunk.setCompressedWireSet(block.data(), static_cast<int>(block.size()));
  return chunk.decodeWireSet(wireSet);
}

Bytes encoded(WireSet const& wireSet) {
  WireSetChunk chunk;
  chunk.encodeWireSet(wireSet);
  Bytes payload;
  StoredBlock::ofUnknownLength(chunk.compressedWireSet(), BlockForm::ONE_STREAM).unpack(payload);
  return payload;
}

SmartPtr<WireSet::WireTransform> shiftedBy(double x) {
  SmartPtr<WireSet::WireTransform> const transform = WireSet::createWireTransform();
  transform->matrix().setTranslation({x, 0, 0});
  return transform;
}

void addWires(WireSet& wireSet) {
  using Curve = NURBSCurve<Vec4<double>>;
  wireSet.createWire()->copy(Curve::createCircle({0, 0, 0}, {5, 0, 0}, {0, 5, 0}, 0, 1));
  wireSet.createWire()->copy(Curve::createLine({1, 2, 3}, {4, 5, 6}, 0, 1));
  WireSet::Wire& wire = *wireSet.wire(1);
  wire.setGroupId(8);
  wire.setIsASide(false);
  wire.sampleSlot() = {0.1, 0.5};
  wire.setWireTransform(shiftedBy(3));
  // A shift of 1e-9 is as good as none: after decoding, this wire has no transform.
  wireSet.wire(0)->setWireTransform(shiftedBy(1e-9));
  wireSet.setGroupTransform(8, shiftedBy(4));
  wireSet.setGroupTransform(9, shiftedBy(5));  // no wire belongs to this group
}

TEST(WirePayload, BringsWireSetsBack) {
  WireSet source, wireSet;
  EXPECT_EQ(encoded(source).size(), 24u);
  addWires(source);
  ASSERT_TRUE(decode(encoded(source), wireSet));
  ASSERT_EQ(wireSet.numWires(), 2u);
  for (int i : {0, 1}) EXPECT_TRUE(wireSet.wire(i)->isEqual(*source.wire(i), 0));
  WireSet::Wire const& wire = *wireSet.wire(1);
  EXPECT_TRUE(wire.groupId() == 8 && !wire.isASide() && wire.isVisible());
  // Samples are stored as floats, so 0.1 comes back as 0.1f.
  EXPECT_EQ(wire.sampleSlot(), (Array<double>{0.1f, 0.5f}));
  EXPECT_EQ(wire.wireTransform()->matrix(), shiftedBy(3)->matrix());
  EXPECT_FALSE(wireSet.wire(0)->wireTransform());
  EXPECT_EQ(wireSet.groupTransform(8)->matrix(), shiftedBy(4)->matrix());
  EXPECT_FALSE(wireSet.groupTransform(9));
}

TEST(WirePayload, ReadsOldVersions) {
  for (unsigned int version : {1, 2, 3, 4}) {
    PayloadWriter out;
    for (unsigned int n : {version, 1u, 0u}) out.value(n);
    // From version 2 on, three more numbers follow the first three.
    if (version > 1) {
      for (unsigned int n : {1, 2, 1}) out.value(n);
    }
    for (int n : {1, 0x40}) out.integer(n, 1);  // degree, and the flag of a Bezier spline
    for (int n : {2, 2}) out.integer(n, 2);     // numbers of points and knots
    // All four runs hold 0 and 1, so the point with index 1 is (1, 1, 1).
    for (int i = 0; i < 4; ++i) out.run<double>(2, [](std::size_t k) { return k; });
    // The same byte sets isASide for version 3 and not for versions 1 and 2.
    out.integer(5, 1);
    for (int n : {17, 0}) out.value(n);  // group id, number of samples
    WireSet wireSet;
    ASSERT_EQ(decode(out.array(), wireSet), version < 4);
    if (version == 4) continue;
    EXPECT_EQ(wireSet.wire(0)->isASide(), version == 3);
    EXPECT_TRUE(wireSet.wire(0)->isVisible() && wireSet.wire(0)->groupId() == 17);
    EXPECT_EQ(wireSet.wire(0)->point(1), Vec3<double>(1, 1, 1));
  }
}

TEST(WirePayload, NeverGivesPartOfASetWhenDamaged) {
  WireSet source;
  addWires(source);
  feedDamaged(encoded(source), 1000, [](Bytes const& payload) {
    WireSet wireSet;
    // The set is filled beforehand, so a failed decode has to empty it to pass.
    addWires(wireSet);
    ASSERT_TRUE(decode(payload, wireSet) || wireSet.numWires() == 0);
    encoded(wireSet);
  });
}

}  // namespace
}  // namespace pxg::geometry
