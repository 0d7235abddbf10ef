/*
 * Records changes of voxel states per block and writes them into the state fields. A change holds
 * one bit per voxel in rows of 32, whereas a field has two bits per voxel, so each row is widened
 * to a 64-bit word that masks the states to replace. Blocks without changes are skipped and not
 * reported as changed.
 */
#include "shapekernel/shrinkwrap/voxel_rules.h"

namespace pxg::geometry {

namespace {

/// Repeats each bit, so that bit i of the row becomes bits 2 i and 2 i + 1 of the result.
std::uint64_t doubledBits(std::uint32_t row) {
  // Each step spreads the bits further, until bit i sits at position 2 i. The row 101 becomes
  // 10001, and times 3 gives 110011.
  std::uint64_t word = row;
  word = (word | word << 16) & 0x0000FFFF0000FFFF;
  word = (word | word << 8) & 0x00FF00FF00FF00FF;
  word = (word | word << 4) & 0x0F0F0F0F0F0F0F0F;
  word = (word | word << 2) & 0x3333333333333333;
  word = (word | word << 1) & 0x5555555555555555;
  return word * 3;
}

}  // namespace

void VoxelChanges::set(BlockRows const& voxels, VoxelShrinkWrap::State state) {
  // Empty sets are dropped, because isEmpty only checks whether the list has entries.
  std::uint32_t any = 0;
  for (std::uint32_t const row : voxels) any |= row;
  if (any) m_changes.push_back({state, voxels});
}

unsigned int VoxelChanges::numVoxels() const {
  unsigned int count = 0;
  // A voxel that is in two changes counts twice.
  for (Change const& change : m_changes) count += countVoxels(change.voxels);
  return count;
}

void VoxelChanges::apply(VoxelBlock4StatesField& field) const {
  VoxelBlock4StatesField::Words words;
  field.getStates(words);
  for (auto const& [state, voxels] : m_changes) {
    // Repeats the two-bit state for 32 voxels: GEOMETRY = 2 gives 0xAAAAAAAAAAAAAAAA.
    std::uint64_t const filled = state * std::uint64_t(0x5555555555555555);
    for (std::size_t i = 0; i < words.size(); ++i) {
      std::uint64_t const changed = doubledBits(voxels[i]);
      words[i] = (words[i] & ~changed) | (filled & changed);
    }
  }
  field.setStates(words);
}

std::uint64_t applyChanges(DomainBlocks const& blocks, std::vector<unsigned int> const& list,
                           std::vector<VoxelChanges> const& changes,
                           std::vector<unsigned int>* changedBlocks) {
  std::vector<unsigned int> changed;
  std::vector<VoxelChanges const*> ofChanged;
  std::uint64_t numVoxels = 0;
  for (std::size_t i = 0; i < list.size(); ++i) {
    if (changes[i].isEmpty()) continue;
    changed.push_back(list[i]);
    ofChanged.push_back(&changes[i]);
    numVoxels += changes[i].numVoxels();
  }
  blocks.forEach(changed,
                 [&](std::size_t i) { ofChanged[i]->apply(*blocks[changed[i]].statesField()); });
  if (changedBlocks) changedBlocks->insert(changedBlocks->end(), changed.begin(), changed.end());
  return numVoxels;
}

}  // namespace pxg::geometry
