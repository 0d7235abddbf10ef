// The blocks and layers of a grid, and the pinning that keeps blocks unpacked.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <sstream>

#include "tests/voxel/layers.h"

namespace {

// An id has 32 digits: 30 zeros and the two digits of 10 + number. This works for numbers from 0
// to 89.
VrnUuid layerGuid(int number) {
  return VrnUuid((std::string(30, '0') + std::to_string(10 + number)).c_str());
}

using Factory = LayerFactory<VoxelBlock2StatesField>;

}  // namespace

TEST(VoxelGrid, HasRoomForSixtyFourLayers) {
  OpenGrid grid;
  auto const factory = std::make_shared<Factory>();
  for (unsigned int i = 0; i < 64; ++i)
    EXPECT_EQ(grid.registerFieldLayer(layerGuid(i), factory), i);
  unsigned int const none = 0xFFFFFFFF;
  EXPECT_EQ(grid.registerFieldLayer(layerGuid(64), factory), none);
  EXPECT_EQ(grid.registerFieldLayer(layerGuid(5), factory), none);
  // A layer can only be removed with the very factory it was registered with; another one of the
  // same type isn't enough.
  EXPECT_EQ(grid.unregisterFieldLayer(layerGuid(7), std::make_shared<Factory>()), none);
  EXPECT_EQ(grid.unregisterFieldLayer(layerGuid(7), factory), 7u);
  EXPECT_EQ(grid.unregisterFieldLayer(layerGuid(3), factory), 3u);
  EXPECT_EQ(grid.fieldLayerId(layerGuid(3)), none);
  // Layer 7 was freed before layer 3, but the lowest free number is given out first.
  EXPECT_EQ(grid.registerFieldLayer(layerGuid(64), factory), 3u);
  EXPECT_EQ(grid.registerFieldLayer(layerGuid(65), factory), 7u);
  grid.setCompressionMethodOfField(7, 2);
  EXPECT_EQ(grid.compressionMethodOfField(7), 2);
  EXPECT_EQ(grid.compressionMethodOfField(99), 0);
}

TEST(VoxelGrid, MakesBlocksAndFieldsWhenTheyAreAskedFor) {
  OpenGrid grid;
  EXPECT_EQ(grid.sizeInMemory(), 402u);
  EXPECT_EQ(grid.getNumCPUs(), 1);
  // No block class has this id, so no block is made, and the next two checks still find none.
  // Unlike block(), voxelBlock() never makes one but throws.
  EXPECT_EQ(grid.voxelBlockPtr(5, layerGuid(0)), nullptr);
  EXPECT_FALSE(grid.hasVoxelBlock(5));
  EXPECT_THROW(grid.voxelBlock(5), std::out_of_range);

  auto const factory = std::make_shared<Factory>();
  VoxelBlock& block = grid.block(5, 0, 0);
  EXPECT_EQ(&grid.block(5, 0, 0), &block);
  EXPECT_EQ(block.sizeInMemory(), 65u);
  EXPECT_EQ(grid.voxelBlockFieldPtr(block, layerGuid(0)), nullptr);
  // The number of the layer is known only after registering, and the factory needs it before the
  // first field is made.
  factory->layer = grid.registerFieldLayer(layerGuid(0), factory);
  VoxelBlockField* const field = grid.voxelBlockFieldPtr(block, layerGuid(0));
  EXPECT_EQ(block.fieldPtr(factory->layer), field);
  EXPECT_EQ(block.sizeInMemory(), 89u);
  // The 7 is there to show that getFieldLayers adds to the set without clearing it.
  std::unordered_set<unsigned int> layers{7};
  block.getFieldLayers(layers);
  EXPECT_EQ(layers, (std::unordered_set<unsigned int>{7, factory->layer}));
  EXPECT_TRUE(grid.removeVoxelBlockField(block, layerGuid(0)));
  EXPECT_FALSE(grid.removeVoxelBlockField(block, layerGuid(0)));

  grid.shiftBlocks({-5, 1, 2});
  // The block moved from (5, 0, 0) to (0, 1, 2). A key has 21 bits for each axis with x lowest,
  // which gives 2 << 42 | 1 << 21. The block itself stays the same object; only its key changes.
  EXPECT_EQ(&grid.voxelBlock(2LL << 42 | 1 << 21), &block);
  EXPECT_FALSE(grid.removeVoxelBlock(5));
  EXPECT_TRUE(grid.removeVoxelBlock(2LL << 42 | 1 << 21));
  grid.block(1, 1, 1);
  // Removes all blocks but keeps the layers, as the last check shows.
  EXPECT_TRUE(grid.initialize(true));
  EXPECT_EQ(grid.numVoxelBlocks(), 0);
  EXPECT_FALSE(grid.isRealVolume());
  EXPECT_EQ(grid.fieldLayerId(layerGuid(0)), factory->layer);
}

TEST(VoxelGrid, RegistersEachBlockClassOnce) {
  OpenGrid grid;
  auto const factory = std::make_shared<SemiSparseVoxelGrid::VoxelBlockFactory>(grid);
  // The grid has registered this class itself, and a different factory can neither replace nor
  // remove it.
  EXPECT_FALSE(grid.registerVoxelBlock(VoxelBlock::m_voxelBlockClassId, factory));
  EXPECT_FALSE(grid.unregisterVoxelBlock(VoxelBlock::m_voxelBlockClassId, factory));
  EXPECT_TRUE(grid.registerVoxelBlock(layerGuid(0), factory));
  EXPECT_FALSE(grid.registerVoxelBlock(layerGuid(0), factory));
  EXPECT_NE(grid.voxelBlockPtr(0, layerGuid(0)), nullptr);
  EXPECT_TRUE(grid.unregisterVoxelBlock(layerGuid(0), factory));
}

TEST(VoxelGrid, PinsABlockWithItsNeighbors) {
  // Ring 1 adds the neighbors that share a face: 6, or 4 in a flat grid. Ring 2 adds all others
  // that touch the block, so it would pin 27 or 9 blocks, less the one that is left out below.
  struct {
    bool flat;
    int ring;
    int pinned;
  } const cases[] = {{false, 0, 1}, {false, 1, 7}, {false, 2, 26}, {true, 1, 5}, {true, 2, 8}};
  for (auto const& c : cases) {
    OpenGrid grid;
    grid.initialize(c.flat);
    for (int i = 0; i < 27; ++i) {
      // Leaves out the block at (0, 0, 1), which shares an edge with the middle block.
      bool const isMissing = i == 9;
      // A new block has one user. Removing it lets all counts start at 0, so that their sum shows
      // the pinned blocks only.
      if (!isMissing) grid.block(i % 3, i / 3 % 3, i / 9).removeBlockUsage();
    }
    long long const middle = grid.voxelBlockIndexOfVoxelBlockPos(1, 1, 1);
    auto const countPinned = [&] {
      int count = 0;
      for (auto it = grid.voxelBlockStart(); it != grid.voxelBlockEnd(); ++it) {
        count += it->second->blockUsage();
      }
      return count;
    };
    grid.addBlockUsage(middle, c.ring);
    EXPECT_EQ(countPinned(), 0) << "nothing is packed at level 1";
    grid.setCompressionLevel(2);
    grid.addBlockUsage(middle, c.ring);
    EXPECT_EQ(countPinned(), c.pinned);
    grid.removeBlockUsage(middle, c.ring);
    EXPECT_EQ(countPinned(), 0);
    // There is no block with the key 77. A missing neighbor is skipped, but a missing middle block
    // is an error.
    EXPECT_THROW(grid.addBlockUsage(77, 2), std::out_of_range);
  }
}

TEST(VoxelGrid, LetsManyThreadsPinBlocksAtOnce) {
  auto const pool = std::make_shared<ThreadPool>(4, 250, nullptr);
  OpenGrid grid(pool);
  grid.addLayer<VoxelBlock2StatesField>(layerGuid(0));
  // Must be above 1, or pinning through the grid would do nothing.
  grid.setCompressionLevel(2);
  constexpr int NUM_BLOCKS = 6;
  for (int x = 0; x < NUM_BLOCKS; ++x) {
    VoxelBlock& block = grid.block(x, 0, 0);
    // Each block sets the voxel with its own number, so a field that is read before it is
    // unpacked, or from the wrong block, is noticed.
    grid.field<VoxelBlock2StatesField>(block, layerGuid(0)).setState(short(x), 1);
    block.removeBlockUsage();
  }
  std::atomic<int> numWrong = 0;
  for (int i = 0; i < 600; ++i) {
    // x is copied because i changes while the tasks are waiting. Everything else is shared and
    // outlives the tasks, as the test waits for them below.
    pool->schedule([&, x = i % NUM_BLOCKS] {
      grid.addBlockUsage(x, 1);
      // Visits the blocks that were pinned: the blocks form a row, so x has neighbors at x - 1 and
      // x + 1 only. At the ends there is just one, for example 0 and 1 for x = 0.
      for (int at = std::max(x - 1, 0); at < std::min(x + 2, NUM_BLOCKS); ++at) {
        auto const* const field = grid.voxelBlock(at).fieldPtr(0);
        numWrong += static_cast<VoxelBlock2StatesField const*>(field)->state(short(at)) != 1;
      }
      grid.removeBlockUsage(x, 1);
    });
  }
  pool->wait();
  EXPECT_EQ(numWrong, 0);
  // Each task removed the users it added. A single lost update would leave a count above 0 and a
  // field unpacked.
  for (int x = 0; x < NUM_BLOCKS; ++x) EXPECT_TRUE(grid.voxelBlock(x).fieldPtr(0)->isCompressed());
}

TEST(VoxelBlock, IsUnpackedWhileItHasUsers) {
  OpenGrid grid;
  VoxelBlock& block = grid.block(0, 0, 0);
  auto* const field = new VoxelBlock2StatesField;
  block.m_fields[3] = field;
  field->setState(short(5), 1);
  // The field isn't packed, so no user is added. The next line proves it: one removal takes the
  // count from 1 to 0.
  EXPECT_FALSE(block.addBlockUsageIfNeeded(3));
  EXPECT_EQ(block.removeBlockUsage(), 0);
  EXPECT_TRUE(field->isCompressed());
  // A count of 0 stays 0 and doesn't wrap around.
  EXPECT_EQ(block.removeBlockUsage(), 0);
  EXPECT_TRUE(block.addBlockUsageIfNeeded(3));
  EXPECT_EQ(field->state(5), 1);

  std::stringstream stream;
  unsigned int crc = 0;
  block.addBlockUsage();
  EXPECT_TRUE(block.serialize(crc, stream));
  // The number of users is all that a block stores of itself; its field isn't included.
  EXPECT_EQ(stream.str(), "\2");
  EXPECT_EQ(block.removeBlockUsage(), 1);
  EXPECT_TRUE(block.deserialize(crc, stream));
  EXPECT_EQ(block.blockUsage(), 2);

  // The count is 2 here and becomes full at 255. If it could go down from there, 300 removals
  // would reach 0 and pack the field although two users remain. A full count therefore stays, and
  // the block is never packed again.
  for (int i = 0; i < 300; ++i) block.addBlockUsage();
  for (int i = 0; i < 300; ++i) block.removeBlockUsage();
  EXPECT_FALSE(field->isCompressed()) << "nobody knows how many users there are";
}

TEST(VoxelBlock4States, HasNoFieldAfterItsFieldWasDeleted) {
  OpenGrid grid;
  VoxelBlock4States block(grid, 4);
  EXPECT_TRUE(block.setState(short(7), 2, 0));
  EXPECT_EQ(block.state(short(7)), 2);
  EXPECT_EQ(block.overallState(), 4);
  // Deletes the field through the block's layer, not through the class of the block, which must
  // notice it and not return the old pointer.
  Factory().deleteVoxelBlockField(block, 4);
  EXPECT_EQ(block.statesField(), nullptr);
  // This is the number that a failed registration returns, so such a block has no field.
  EXPECT_EQ(VoxelBlock4States(grid, 0xFFFFFFFF).statesField(), nullptr);
}

TEST(SmartAllocVector, GrowsByATenthWhenItIsLong) {
  SemiSparseVoxelGrid::SmartAllocVector<long long> list;
  list.reserve(65536);
  list.resize(65536, 1);
  // The list is full, so this call moves it to new memory while its argument still refers to the
  // old one. The value must be copied before the old memory is freed.
  list.push_back(list[0]);
  // 65536 * 1.1 = 72089.6, rounded down.
  EXPECT_EQ(list.capacity(), 72089u);
  EXPECT_EQ(list.back(), 1);
}
