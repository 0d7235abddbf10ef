// Splits the wrap into its connected components. Applications use this to keep only some of them.

#include <algorithm>
#include <numeric>

#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/shrinkwrap/voxel_components.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using VoxelSet = SmartAllocVector<Vec3<int>>;

/// Turns the voxels of the layer into wrap. Returns those that were not wrap before.
VoxelRows newWrap(DomainBlocks const& blocks, VoxelLists const& layer) {
  VoxelRows voxels(blocks, layer);
  std::vector<unsigned int> const list = voxels.blocks();
  std::vector<VoxelChanges> changes(list.size());
  blocks.forEach(list, [&](std::size_t i) {
    BlockRows const wrap = rowsOfStates(*blocks[list[i]].statesField(), 1 << VoxelShrinkWrap::WRAP);
    // Old wrap voxels have to be taken out before the changes are applied, since afterwards they
    // look the same as the new ones.
    BlockRows const added = without(*voxels.of(list[i]), wrap);
    changes[i].set(added, VoxelShrinkWrap::WRAP);
    voxels.set(list[i], added);
  });
  applyChanges(blocks, list, changes);
  return voxels;
}

std::unordered_map<long long, VoxelSet> componentsOf(DomainBlocks const& blocks,
                                                     VoxelRows const& voxels) {
  VoxelComponents const components(blocks, voxels, VoxelComponents::THROUGH_CORNERS);
  std::vector<VoxelSet> found(components.size());
  for (unsigned int const block : voxels.blocks()) {
    Vec3<int> const offset = blocks.position(block) * 32;
    components.visitRuns(block, [&](std::size_t component, Vec3<int> first, int length) {
      // The offset turns the position within the block into one in the domain. In a block at x
      // position 1, a run with first.x = 5 and length 3 yields x = 37, 38 and 39.
      for (first += offset; length > 0; --length, ++first.x) found[component].push_back(first);
    });
  }
  std::unordered_map<long long, VoxelSet> sets;
  for (std::size_t i = 0; i < found.size(); ++i) {
    // The ids count from 0 in each call. Sets from different calls therefore share ids, and need
    // new ones before they can go into one map.
    sets.emplace(static_cast<long long>(i), std::move(found[i]));
  }
  return sets;
}

// Functions that resize the memory into which the block compressor writes.

void* resizeSet(void* set, unsigned long long size) {
  auto& voxels = *static_cast<VoxelSet*>(set);
  // Rounds up, so that the packed bytes fit. If a Vec3<int> takes 12 bytes, 25 bytes need 36 / 12
  // = 3 elements. Until it is unpacked, the set holds raw bytes, and its size is not a number of
  // voxels.
  voxels.assign((size + sizeof(Vec3<int>) - 1) / sizeof(Vec3<int>), {});
  return voxels.data();
}

void* resizeAddresses(void* vector, unsigned long long size) {
  auto& addresses = *static_cast<std::vector<long long>*>(vector);
  // Nothing is lost by the division, because compressUSVoxelPosList packs whole addresses.
  addresses.resize(size / sizeof(long long));
  return addresses.data();
}

}  // namespace

void VoxelShrinkWrap::getVoxelSets(VoxelSets& sets) {
  DomainBlocks const blocks(*this);
  VoxelRows const wrap = newWrap(blocks, m_dilationFront);
  // Only the lists are emptied; the keys of the blocks stay in the map.
  for (auto& [key, voxels] : m_dilationFront) voxels.clear();
  sets = componentsOf(blocks, wrap);
}

void VoxelShrinkWrap::getVoxelSetsPerBlock(BlockThreadData* record, VoxelSets* sets,
                                           std::vector<short>* front) {
  if (!record || !sets || !front) return;
  record->owner->countJob();
  DomainBlocks const block(*record->owner, record->key, 0);
  *sets = componentsOf(block, newWrap(block, {{record->key, std::exchange(*front, {})}}));
}

void VoxelShrinkWrap::mergeVoxelSets(SmartAllocVector<long long> const& border, VoxelSets& sets,
                                     SmartAllocVector<VoxelBackRefItem>& references) const {
  // Finds the component of a voxel by binary search, which is why the references must be sorted.
  // The result -1 means that the voxel is in no component, so ids must not be negative.
  auto const setOf = [&](long long address) {
    auto const found = std::lower_bound(
        references.begin(), references.end(), address,
        [](VoxelBackRefItem const& item, long long a) { return item.voxelAddress < a; });
    return found != references.end() && found->voxelAddress == address ? found->setId : -1;
  };
  // For each component, the id of the component that it has been merged into, or its own id when it
  // hasn't been merged into another one.
  std::unordered_map<long long, long long> unitedWith;
  for (auto const& [id, set] : sets) unitedWith.emplace(id, id);
  // Follows the entries to an id that refers to itself, and shortens the path on the way. With 7
  // -> 5 -> 2, the entry of 7 becomes 2. Since `at` throws for unknown ids, each id in the
  // references must also be in `sets`.
  auto const rootOf = [&](long long id) {
    while (unitedWith.at(id) != id) id = unitedWith.at(id) = unitedWith.at(unitedWith.at(id));
    return id;
  };
  for (long long const address : border) {
    long long const set = setOf(address);
    if (set < 0) continue;
    for (Vec3<int> const& step : m_neighMask) {
      Vec3<int> const neighbor = voxelBlockPos(address) + step;
      if ((!isRealVolume() && step.z != 0) || !contains(neighbor)) continue;
      long long const other = setOf(voxelAddress(neighbor));
      // When both already have the same root, this assigns the root to itself and changes nothing.
      // A neighbour is found only if it is in `references`, but it needn't be in `border`.
      if (other >= 0) unitedWith[rootOf(other)] = rootOf(set);
    }
  }
  for (auto it = sets.begin(); it != sets.end();) {
    long long const root = rootOf(it->first);
    if (root == it->first) {
      ++it;
      continue;
    }
    // The root is still in the map whatever the order of iteration, because only sets that aren't
    // roots are erased. Erasing leaves the other elements of an unordered_map in place.
    VoxelSet& whole = sets.at(root);
    whole.insert(whole.end(), it->second.begin(), it->second.end());
    it = sets.erase(it);
  }
  // This works for erased sets too, since `unitedWith` keeps their ids.
  for (VoxelBackRefItem& item : references) item.setId = rootOf(item.setId);
}

void VoxelShrinkWrap::setStateOfVoxelSet(VoxelSet const& set, unsigned char state) {
  VoxelLists lists;
  for (Vec3<int> const& voxel : set) {
    // The call below stores the key of the voxel's block here, and the voxels are then grouped by
    // this key.
    long long key = 0;
    short const address = blockVoxelAddressAndBlockIndex(key, voxel);
    lists[key].push_back(address);
  }
  setStates(lists, static_cast<State>(state));
}

void VoxelShrinkWrap::compressUSVoxelPosList(VoxelSet& set, int method) {
  if (set.empty()) return;
  // The compressor reads from this copy, because resizeSet overwrites the set with the output.
  std::vector<long long> addresses(set.size());
  std::transform(set.begin(), set.end(), addresses.begin(),
                 [](Vec3<int> const& voxel) { return voxelAddress(voxel); });
  std::sort(addresses.begin(), addresses.end());
  // Stores each address as the distance from the previous one, so that neighbouring voxels give
  // small, repetitive numbers: 100, 101, 105 becomes 100, 1, 4. The first address stays as it is.
  std::adjacent_difference(addresses.begin(), addresses.end(), addresses.begin());
  compression::compress(method, &set, resizeSet, addresses.data(),
                        addresses.size() * sizeof(long long), nullptr, nullptr,
                        compression::IN_ONE_CHUNK);
}

void VoxelShrinkWrap::uncompressUSVoxelPosList(VoxelSet& set) {
  std::vector<long long> addresses;
  if (!set.empty()) compression::uncompress(&addresses, resizeAddresses, set.data());
  // Undoes the differences by adding them up: 100, 1, 4 becomes 100, 101, 105 again.
  std::partial_sum(addresses.begin(), addresses.end(), addresses.begin());
  // The set may change its size only now, because until here it held the packed data.
  set.resize(addresses.size());
  std::transform(addresses.begin(), addresses.end(), set.begin(),
                 [](long long address) { return voxelBlockPos(address); });
}

}  // namespace pxg::geometry
