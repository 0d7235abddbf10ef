/*
 * Checks how the last layer of the dilation is split into connected sets of voxels, and how voxel
 * lists survive being packed and stored. Two wraps get the same random front: one finds the
 * components in one go with getVoxelSets, the other through setsByBlock, which joins the sets of
 * single blocks across their borders. contents brings both results into a form that can be
 * compared with a flood fill in a DenseWrap.
 */
#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "shapekernel/shrinkwrap/layer_record.h"
#include "tests/shrinkwrap/dense_wrap.h"

namespace pxg::geometry {
namespace {

/// Creates randomly scattered geometry and enters it as the last layer of the dilation.
void makeRandomFront(OpenWrap& wrap, unsigned int percent) {
  // The seed is fixed, so wraps of the same size get the same front for the same percentage.
  std::mt19937 random(9);
  // The loop runs over a temporary copy, so the states set below don't affect which voxels are
  // visited.
  DenseWrap(wrap).forEach([&](Vec3<int> const& voxel) {
    if (random() % 100 >= percent) return;
    long long key = 0;
    short const address = wrap.blockVoxelAddressAndBlockIndex(key, voxel);
    wrap.m_dilationFront[key].push_back(address);
    wrap.setState(voxel, OpenWrap::GEOMETRY, 0);
  });
}

// Splits the front of each block by itself, then merges the sets that meet at block borders. The
// voxels on those borders are what the merge goes by; references also holds the number of the set
// each one is in.
OpenWrap::VoxelSets setsByBlock(OpenWrap& wrap) {
  OpenWrap::VoxelSets all;
  SmartAllocVector<long long> border;
  SmartAllocVector<OpenWrap::VoxelBackRefItem> references;
  for (auto& [key, front] : wrap.m_dilationFront) {
    OpenWrap::VoxelSets sets;
    wrap.getVoxelSetsPerBlock(wrap.blockThreadData(key), &sets, &front);
    for (auto& [id, set] : sets) {
      // The merge gets lists that have been packed and unpacked, so a voxel lost on the way would
      // show in the result.
      wrap.compressUSVoxelPosList(set, 1);
      wrap.uncompressUSVoxelPosList(set);
      // A running number replaces the id from the single block. It is unique over all blocks, as
      // nothing is removed from all before the merge.
      auto const number = static_cast<long long>(all.size());
      for (Vec3<int> const& voxel : set) {
        if (!OpenWrap::isOnBlockBoundary(voxel, wrap.isRealVolume() ? 3 : 2)) continue;
        border.push_back(OpenWrap::voxelAddress(voxel));
        references.push_back({OpenWrap::voxelAddress(voxel), number});
      }
      all.emplace(number, std::move(set));
    }
  }
  std::sort(references.begin(), references.end(),
            [](auto const& a, auto const& b) { return a.voxelAddress < b.voxelAddress; });
  wrap.mergeVoxelSets(border, all, references);
  for (auto const& [address, id] : references) {
    // The merge has to update the references too: at() throws if one still names a set that is
    // gone, and the set it names must hold the voxel exactly once.
    OpenWrap::VoxelSet const& set = all.at(id);
    EXPECT_EQ(std::count(set.begin(), set.end(), OpenWrap::voxelBlockPos(address)), 1);
  }
  return all;
}

/// Returns the voxels of each component as a sorted list. The result doesn't depend on the ids of
/// the components.
std::set<std::vector<long long>> contents(OpenWrap::VoxelSets const& sets) {
  std::set<std::vector<long long>> all;
  for (auto const& [id, set] : sets) {
    std::vector<long long> voxels;
    for (Vec3<int> const& voxel : set) voxels.push_back(OpenWrap::voxelAddress(voxel));
    std::sort(voxels.begin(), voxels.end());
    EXPECT_FALSE(voxels.empty());
    all.insert(std::move(voxels));
  }
  return all;
}

TEST(VoxelSets, AreTheComponentsOfTheLastLayerWhetherFoundTogetherOrByBlock) {
  for (bool const isFlat : {false, true}) {
    OpenWrap whole(2, nullptr), byBlock(1, nullptr);
    for (OpenWrap* const wrap : {&whole, &byBlock}) {
      ASSERT_TRUE(wrap->initialize({{}, {70, 40, isFlat ? 1.f : 40.f}}, {}, isFlat));
      // A voxel has more neighbors in a volume than in a flat wrap, so a smaller share is set
      // there to leave enough separate components.
      makeRandomFront(*wrap, isFlat ? 30 : 6);
    }
    DenseWrap dense(whole);
    std::set<std::vector<long long>> expected;
    for (Vec3<int> const& first : dense.voxels(DenseWrap::GEOMETRY)) {
      std::vector<long long> component;
      for (DenseWrap::Voxels next = {first}; !next.empty();) {
        Vec3<int> const voxel = next.back();
        next.pop_back();
        // Several neighbors can push the same voxel. The first visit sets it to 3, so later ones
        // end here, and a start that was reached before leaves its component empty.
        if (!dense.is(voxel, DenseWrap::GEOMETRY)) continue;
        dense.set({voxel}, 3);
        component.push_back(OpenWrap::voxelAddress(voxel));
        dense.anyNeighbor(voxel, false, [&](auto const& q) { return next.push_back(q), false; });
      }
      std::sort(component.begin(), component.end());
      if (!component.empty()) expected.insert(component);
    }

    OpenWrap::VoxelSets sets;
    whole.getVoxelSets(sets);
    EXPECT_GT(expected.size(), 50u);
    EXPECT_EQ(contents(sets), expected);
    // The flood fill has turned all geometry into state 3, and getVoxelSets must have done the
    // same in the wrap.
    EXPECT_EQ(dense.numDifferences(DenseWrap(whole)), 0u);
    EXPECT_EQ(contents(setsByBlock(byBlock)), expected);
    // Zero percent enters no voxel, so the next call must clear the old content of sets and not
    // report the former components again.
    makeRandomFront(whole, 0);
    whole.getVoxelSets(sets);
    EXPECT_TRUE(sets.empty());
  }
}

TEST(PackedLists, AreStoredLikePlainOnes) {
  OpenWrap wrap(1, nullptr);
  ASSERT_TRUE(wrap.initialize({{}, {70, 40, 20}}, {}, false));
  makeRandomFront(wrap, 20);
  VoxelLists const plain = wrap.m_dilationFront;
  VoxelLists packed = plain;
  for (auto& [key, voxels] : packed) ASSERT_TRUE(OpenWrap::compressBlockVoxelList(voxels, true));

  std::stringstream stream;
  unsigned int crc = 0, readCrc = 0;
  std::unordered_set<short> const set = {5, 32767, 0}, empty;
  EXPECT_TRUE(OpenWrap::serialize(crc, stream, packed, &wrap, true));
  EXPECT_TRUE(OpenWrap::serialize(crc, stream, set));
  EXPECT_TRUE(OpenWrap::serialize(crc, stream, empty));
  VoxelLists lists, fromLayer;
  // readEmpty starts with an element, so reading an empty set has to clear what was there.
  std::unordered_set<short> readSet, readEmpty = {1};
  // The three reads follow the order of the writes, as they share the stream and the running
  // checksum.
  EXPECT_TRUE(OpenWrap::deserialize(readCrc, stream, lists, &wrap));
  EXPECT_TRUE(OpenWrap::deserialize(readCrc, stream, readSet));
  EXPECT_TRUE(OpenWrap::deserialize(readCrc, stream, readEmpty));
  EXPECT_EQ(lists, plain);
  EXPECT_EQ(readSet, set);
  EXPECT_EQ(readEmpty, empty);
  EXPECT_EQ(crc, readCrc);

  LayerRecord record;
  wrap.compressLayer(record, packed, true);
  EXPECT_TRUE(wrap.uncompressLayer(fromLayer, record));
  EXPECT_EQ(fromLayer, plain);
}

TEST(PackedLists, CanHoldVoxelsWithLargeCoordinates) {
  // Three of these coordinates exceed 65535 and don't fit into 16 bits.
  OpenWrap::VoxelSet set = {{1900000, 5, 2}, {70000, 5, 2}, {3, 2000000, 1}, {9, 9, 1}};
  OpenWrap::compressUSVoxelPosList(set, 3);
  OpenWrap::uncompressUSVoxelPosList(set);
  // The voxels come back ordered by z, then y, then x, and not in the order they were given.
  EXPECT_EQ(set, (OpenWrap::VoxelSet{{9, 9, 1}, {3, 2000000, 1}, {70000, 5, 2}, {1900000, 5, 2}}));
}

}  // namespace
}  // namespace pxg::geometry
