// Tests the distance field itself: the positions of voxels, reading and writing, pinned blocks, and
// storage.

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/sdf/signed_distance_field.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/voxel/voxel_grid_hierarchy.h"

using namespace pxg::geometry;

namespace {

struct Field : SignedDistanceField {
  explicit Field(int level = 1,
                 std::shared_ptr<ThreadPoolBase> pool = std::make_shared<ThreadPoolDebug>(1, 250,
                                                                                          nullptr))
      : SignedDistanceField({}, 1, std::move(pool), nullptr) {
    setCompressionLevel(level);
    setCompressionMethodOfScalarField(1);
  }

  static long long key(int x, int y, int z) { return voxelBlockIndexOfVoxelBlockPos(x, y, z); }

  /// Creates an unpinned block in which all voxels have the given value, except for the first,
  /// which has none.
  VoxelBlock& fill(int x, int y, int z, float value) {
    std::vector<float> values(32768, value);
    values[0] = NAN;
    EXPECT_TRUE(makeFinalSignedDistance(key(x, y, z), values.data(), true, false));
    return voxelBlock(key(x, y, z));
  }
};

}  // namespace

TEST(DistanceField, KnowsWhereItsVoxelsAre) {
  Field field;
  field.setGridOffset({10, 20, 30});
  field.setVoxelSize(2);
  Vec3<float> position;
  field.getVoxelMinCorner(position, {1, 2, 3});
  EXPECT_EQ(position, Vec3<float>(12, 24, 36));
  field.getVoxelCenter(position, {1, 2, 3});
  EXPECT_EQ(position, Vec3<float>(13, 25, 37));
  field.getVoxelCorner(position, {1, 2, 3}, 5);
  EXPECT_EQ(position, Vec3<float>(14, 24, 38));
  Vec3<int> voxel;
  field.getVoxelPos(voxel, {13.9f, 24, 29});
  EXPECT_EQ(voxel, Vec3<int>(1, 2, 0));
  field.getVoxelPos(voxel, {1e30f, -1e30f, NAN});
  EXPECT_TRUE(voxel.x > 1 << 21 && voxel.y < 0 && voxel.z < 0);
  // A position far outside must not be taken for a voxel of another block: here the one at (0, 512,
  // 0), which has distances.
  field.setTempSignedDistance({0, 512, 0}, 1);
  field.makeFinalSignedDistance(field.voxelBlockIndexOfVoxelPos(Vec3<int>(0, 512, 0)), false);
  for (float const far : {1e12f, 1e30f}) {
    field.getVoxelPos(voxel, {far, 24, 36});
    EXPECT_TRUE(std::isnan(field.signedDistance(voxel, nullptr)));
  }
}

TEST(DistanceField, HoldsTheVoxelsThatAreSet) {
  Field field;
  EXPECT_EQ(field.maxDistance(), 0);
  EXPECT_TRUE(field.validVoxelStart().stop());
  EXPECT_TRUE(std::isnan(field.setSignedDistance({1, 2, 3}, 5)));
  EXPECT_EQ(field.numVoxelBlocks(), 0);

  std::map<std::array<int, 3>, float> const expected = {
      {{0, 0, 0}, -1}, {{31, 31, 31}, 2}, {{40, 5, 70}, -3}};
  for (auto const& [at, value] : expected) {
    field.setTempSignedDistance({at[0], at[1], at[2]}, value);
  }
  for (auto const& [at, value] : expected) {
    long long const key = field.voxelBlockIndexOfVoxelPos(at[0], at[1], at[2]);
    EXPECT_TRUE(field.makeFinalSignedDistance(key, true));
  }
  EXPECT_FALSE(field.makeFinalSignedDistance(Field::key(9, 9, 9), true));
  std::size_t found = 0;
  for (auto voxel = field.validVoxelStart(); !voxel.stop(); voxel++, ++found) {
    auto const known = expected.find({(*voxel).x, (*voxel).y, (*voxel).z});
    ASSERT_NE(known, expected.end());
    EXPECT_EQ(voxel.currentBlockIndex(), field.voxelBlockIndexOfVoxelPos(*voxel));
    EXPECT_NEAR(field.signedDistance(*voxel, std::this_thread::get_id()), known->second, 0.01);
  }
  EXPECT_EQ(found, expected.size());
  EXPECT_NEAR(field.maxDistance(), 3, 0.01);
  EXPECT_TRUE(std::isnan(field.signedDistance({-1, 0, 0}, nullptr)));
  field.setSignedDistance({0, 0, 1}, 7);
  EXPECT_NEAR(field.signedDistance({0, 0, 1}, nullptr), 7, 0.01);
}

TEST(DistanceField, KeepsBlocksUnpackedWhileAClientNeedsThem) {
  Field field(2);
  VoxelBlock const& block = field.fill(0, 0, 0, 5);
  int client = 0, other = 0;
  EXPECT_TRUE(field.hasCompressedFields());
  field.registerMultithreadedClient(&client);
  for (int i = 0; i < 300; ++i) EXPECT_EQ(field.signedDistance({1, 0, 0}, &client), 5);
  EXPECT_EQ(block.blockUsage(), 1);
  field.signedDistance({1, 0, 0}, &other);
  EXPECT_EQ(block.blockUsage(), 2) << "who isn't registered shares the field's own client";
  field.unregisterMultithreadedClient(&client);
  EXPECT_EQ(block.blockUsage(), 1) << "the field's client needs one pin only";
  field.updateCompression(&client);
  EXPECT_FALSE(field.hasCompressedFields());
  field.updateCompression(&field);
  EXPECT_TRUE(field.hasCompressedFields());

  Field plain(1);
  EXPECT_EQ(plain.fill(0, 0, 0, 5).blockUsage(), 0);
  EXPECT_EQ(plain.signedDistance({1, 0, 0}, &client), 5) << "packed by its release all the same";
}

TEST(DistanceField, ReadsPackedBlocksEvenIfTheirPinsWereLost) {
  auto const field = std::make_shared<Field>(2);
  auto const isPlain = [&] { return field->signedDistance({1, 0, 0}, field.get()) == 5; };
  VoxelBlock* block = &field->fill(0, 0, 0, 5);
  EXPECT_TRUE(isPlain());
  block->removeBlockUsage();
  EXPECT_TRUE(isPlain()) << "after a release too many";
  field->removeVoxelBlock(Field::key(0, 0, 0));
  block = &field->fill(0, 0, 0, 5);
  EXPECT_TRUE(isPlain()) << "in another block at the same place";
  field->updateCompression();
  field->setCompressionLevel(1);
  EXPECT_TRUE(isPlain()) << "at a lower level";
  EXPECT_EQ(field->signedDistance({1, 0, 0}, nullptr), 5) << "without a client";
  field->setCompressionLevel(2);

  field->updateCompression();
  std::stringstream stored;
  unsigned int crc = 0;
  SemiSparseVoxelGrid& grid = *field;
  struct Hierarchy : VoxelGridHierarchy {
    using VoxelGridHierarchy::VoxelGridHierarchy;
    void buildHierarchy(bool) override {}
  } hierarchy(field);
  ASSERT_TRUE(hierarchy.serialize(crc, stored));
  EXPECT_TRUE(isPlain());
  ASSERT_TRUE(hierarchy.deserialize(crc, stored));
  EXPECT_TRUE(isPlain()) << "in blocks that a hierarchy has read";
  grid.removeVoxelBlock(Field::key(0, 0, 0));
  field->fill(0, 0, 0, 7);
  float values[32768] = {};
  EXPECT_TRUE(field->makeFinalSignedDistance(Field::key(0, 0, 0), values, true, true));
  EXPECT_EQ(field->signedDistance({1, 0, 0}, field.get()), 0) << "filled anew while packed";
}

TEST(DistanceField, CanBeReadByManyUnregisteredThreads) {
  Field field(2);
  for (int i = 0; i < 8; ++i) field.fill(i, 0, 0, float(i));
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 2000; ++i) {
        EXPECT_EQ(field.signedDistance({32 * (i % 8) + 1, 0, 0}, std::this_thread::get_id()),
                  i % 8);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  field.updateCompression(&field);
  for (int i = 0; i < 8; ++i) EXPECT_EQ(field.voxelBlock(Field::key(i, 0, 0)).blockUsage(), 0);
}

TEST(DistanceField, LetsThreadsReadBlocksThatWerePackedBeforeItsLevelWasLowered) {
  Field field(2);
  for (int i = 0; i < 8; ++i) field.fill(i, 0, 0, float(i));
  field.setCompressionLevel(1);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      std::thread::id const client = std::this_thread::get_id();
      field.registerMultithreadedClient(client);
      for (int i = 0; i < 2000; ++i) {
        EXPECT_EQ(field.signedDistance({32 * (i % 8) + 1, 0, 0}, client), i % 8);
        field.updateCompression(client);
      }
      field.unregisterMultithreadedClient(client);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_FALSE(field.hasCompressedFields()) << "nothing is packed below level 2";
  field.setCompressionLevel(2);
  field.updateCompression();
  for (int i = 0; i < 8; ++i) EXPECT_EQ(field.voxelBlock(Field::key(i, 0, 0)).blockUsage(), 0);
}

TEST(DistanceField, RecenteringKeepsPositionsAndDistances) {
  Field field(2);
  for (int i = 0; i < 3; ++i) field.fill(i, 0, 0, float(i));
  Vec3<float> before, after;
  field.getVoxelCenter(before, {33, 0, 0});
  EXPECT_EQ(field.signedDistance({33, 0, 0}, &field), 1);
  field.recenterBlocks();
  EXPECT_EQ(field.gridOffset(), Vec3<float>(0, -32, -32));
  EXPECT_EQ(field.signedDistance({33, 32, 32}, &field), 1);
  field.getVoxelCenter(after, {33, 32, 32});
  EXPECT_EQ(before, after);
}

TEST(StoredDistanceField, ComesBackFromAContainer) {
  Field field(2);
  field.setGridOffset({1, 2, 3});
  for (int i = 0; i < 3; ++i) field.fill(i, 1, 0, float(i));
  serialization::OutputBuffer out;
  VrnUuid const id = field.serialize(out, false);
  ASSERT_FALSE(id.isNull());
  serialization::InputBuffer in(out);
  Field copy;
  copy.fill(7, 7, 7, 1);
  ASSERT_TRUE(copy.deserialize(in, {}));
  EXPECT_EQ(copy.gridOffset(), field.gridOffset());
  EXPECT_EQ(copy.voxelSize(), 1);
  EXPECT_EQ(copy.numVoxelBlocks(), 3);
  EXPECT_EQ(copy.signedDistance({65, 32, 0}, nullptr), 2);
  EXPECT_TRUE(std::isnan(copy.signedDistance({64, 32, 0}, nullptr)));
}

TEST(StoredDistanceField, HasAFixedFormAndNoOther) {
  Field field;
  field.setGridOffset({1, 2, 3});
  auto const write = [&](VrnUuid const& id, std::string const& payload, bool withGrid) {
    serialization::OutputBuffer out;
    VrnUuid const grid = field.SemiSparseVoxelGrid::serialize(out, false);
    std::vector<VrnUuid> needed;
    if (withGrid) needed.push_back(grid);
    EXPECT_TRUE(out.openChunk(Field::CHUNK_TYPE_SIGNED_DISTANCE_FIELD, id, needed));
    out.streamBuffer() << payload;
    EXPECT_TRUE(out.closeChunk(crc32(0, payload.data(), payload.size()), false));
    serialization::InputBuffer in(out);
    return Field().deserialize(in, {});
  };
  std::string const payload("\0\0\0\0\0\0\x80\x3f\0\0\0\x40\0\0\x40\x40\0\0\x80\x3f", 20);
  std::stringstream stream;
  unsigned int crc = 0;
  EXPECT_TRUE(field.serialize(crc, stream));
  EXPECT_EQ(stream.str(), payload);
  VrnUuid const id = VrnUuid::createRandom();
  EXPECT_TRUE(write(id, payload, true));
  EXPECT_FALSE(write(id, payload, false)) << "without a grid";
  EXPECT_FALSE(write(id, payload.substr(0, 19), true)) << "cut off";
  EXPECT_FALSE(write(id, payload + "x", true)) << "too long";
  std::string later = payload;
  later[0] = 1;
  EXPECT_FALSE(write(id, later, true)) << "of a later version";
}

TEST(StoredDistanceField, IsReadSafelyWhateverIsDamaged) {
  Field field(2);
  field.fill(0, 1, 2, 3);
  field.voxelBlock(Field::key(0, 1, 2)).addBlockUsage();
  field.fill(1, 1, 2, 3);
  serialization::OutputBuffer out;
  field.serialize(out, false);
  std::string const bytes = out.data();
  auto const pool = std::make_shared<ThreadPoolDebug>(1, 250, nullptr);
  int numRead = 0;
  for (std::size_t at = 0; at < bytes.size(); ++at) {
    std::string damaged = bytes;
    damaged[at] = static_cast<char>(damaged[at] ^ (1 << at % 8));
    if (at % 3 == 0) damaged.resize(at);
    if (damaged.size() >= 4) {
      std::size_t const end = damaged.size() - 4;
      storeUnaligned(damaged.data() + end, crc32(0, damaged.data(), end));
    }
    serialization::InputBuffer in(damaged);
    Field reader(1, pool);
    numRead += reader.deserialize(in, {});
    for (auto it = reader.voxelBlockStart(); it != reader.voxelBlockEnd(); ++it) {
      if (it->second->hasField(reader.getFloatFieldLayerId())) {
        reader.setSignedDistance(reader.voxelBlockOffset(it->first), 1);
      }
    }
  }
  EXPECT_LT(numRead, int(bytes.size() / 4));
}
