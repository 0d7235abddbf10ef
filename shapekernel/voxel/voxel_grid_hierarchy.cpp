/*
 * Keeps a stack of level grids over a shared base grid, and reads and writes them together as one
 * chunk. In the level grids a bit of 1 means refined and 0 means leaf. createLevels makes the
 * empty grids, then setLeaf writes the bits and isLeaf reads them, both through findBits. An index
 * into m_levelGrids is a level number; the base grid is not in that list.
 */
#include "shapekernel/voxel/voxel_grid_hierarchy.h"

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/container.h"

namespace pxg::geometry {

namespace {

/// The largest possible number of levels. A grid has at most 2^21 voxels along each axis, so
/// halving it 21 times leaves a single voxel.
constexpr unsigned int MAX_LEVELS = 21;

}  // namespace

VoxelBlockField* VoxelGridHierarchy::OneBitFieldFactory::createVoxelBlockField(
    VoxelBlock& block) const {
  unsigned int const layer = block.grid().fieldLayerId(m_bitFieldId);
  if (layer == SemiSparseVoxelGrid::NO_FIELD_LAYER) return nullptr;
  // This is a reference to the block's own slot, so the assignment below stores the new field in
  // the block, and a second call finds it there.
  VoxelBlockField*& field = block.m_fields[layer];
  if (!field) field = new VoxelBlock2StatesFieldNC;
  return field;
}

VoxelGridHierarchy::VoxelGridHierarchy(std::shared_ptr<SemiSparseVoxelGrid> baseGrid)
    : m_baseGrid(std::move(baseGrid)), m_bitFieldFactory(std::make_shared<OneBitFieldFactory>()) {
  // Registers the layer with one bit for each voxel. This fails when an earlier hierarchy has
  // already registered the layer in this grid. The failure is ignored, because the existing layer
  // can be used.
  m_baseGrid->registerFieldLayer(m_bitFieldId, m_bitFieldFactory);
  m_bitFieldLayer = m_baseGrid->fieldLayerId(m_bitFieldId);
}

void VoxelGridHierarchy::clear() {
  m_levelGrids.clear();
  m_rootVoxelPos = {};
}

std::unique_ptr<SemiSparseVoxelGrid> VoxelGridHierarchy::newLevelGrid() const {
  auto grid = std::make_unique<SemiSparseVoxelGrid>(m_baseGrid->threadPool(),
                                                    m_baseGrid->progressReporter());
  grid->registerFieldLayer(m_bitFieldId, m_bitFieldFactory);
  return grid;
}

// Also resets the root position through clear, so a derived class has to set m_rootVoxelPos after
// this call.
void VoxelGridHierarchy::createLevels(unsigned int numLevels) {
  clear();
  for (; numLevels; --numLevels) m_levelGrids.push_back(newLevelGrid());
}

BoundingBox<Vec3<int>> VoxelGridHierarchy::embracedRegion(unsigned int level,
                                                          Vec3<int> const& pos) const {
  if (level > numLevels()) return {};
  // The size doubles with each step away from the base grid. With 3 levels, level 1 has size 4, so
  // position (1, 0, 2) covers (4, 0, 8) to (7, 3, 11).
  int const size = 1 << (numLevels() - level);
  Vec3<int> const first = pos * size;
  return {first, first + Vec3<int>(size - 1, size - 1, size - 1)};
}

Vec3<int> VoxelGridHierarchy::embracedVolume(unsigned int level, Vec3<int> const& pos) const {
  auto const region = embracedRegion(level, pos);
  return region.isEmpty() ? Vec3<int>() : region.max - region.min;
}

/// Returns the field with one bit for each voxel in a block of the level, or null when the block or
/// the field doesn't exist.
VoxelBlock2StatesField* VoxelGridHierarchy::findBits(unsigned int level, long long key) const {
  SemiSparseVoxelGrid const& grid = *m_levelGrids[level];
  auto const block = grid.m_voxelBlocks.find(key);
  if (block == grid.m_voxelBlocks.end()) return nullptr;
  // The layer id is looked up in this grid, because m_bitFieldLayer holds only for the base grid.
  VoxelBlockField* const bits = block->second->fieldPtr(grid.fieldLayerId(m_bitFieldId));
  return static_cast<VoxelBlock2StatesField*>(bits);
}

bool VoxelGridHierarchy::isLeaf(unsigned int level, Vec3<int> const& pos) const {
  if (level >= numLevels()) return true;
  long long key;
  // Splits the position into block key and address in the block: (33, 2, 0) gives key 1 and
  // address 2 * 32 + 1 = 65.
  short const voxel = SemiSparseVoxelGrid::blockVoxelAddressAndBlockIndex(key, pos);
  auto const* const bits = findBits(level, key);
  return bits && bits->state(voxel) == 0;
}

bool VoxelGridHierarchy::setLeaf(unsigned int level, Vec3<int> const& pos, bool leaf) {
  if (level >= numLevels()) return false;
  long long key;
  short const voxel = SemiSparseVoxelGrid::blockVoxelAddressAndBlockIndex(key, pos);
  auto* bits = findBits(level, key);
  // The block is created even when marking a leaf, because isLeaf returns false where the level
  // has no block.
  if (!bits) {
    SemiSparseVoxelGrid& grid = *m_levelGrids[level];
    VoxelBlock& block = *grid.voxelBlockPtr(key, VoxelBlock::m_voxelBlockClassId);
    bits = static_cast<VoxelBlock2StatesField*>(grid.voxelBlockFieldPtr(block, m_bitFieldId));
  }
  return bits->setState(voxel, leaf ? 0 : 1);
}

// Goes by blocks, not voxels, so the box ends at block borders: a lone block at block position (1,
// 0, 2) gives (32, 0, 64) to (63, 31, 95).
BoundingBox<Vec3<int>> VoxelGridHierarchy::computeBoundingBox() const {
  BoundingBox<Vec3<int>> box;
  for (auto it = m_baseGrid->voxelBlockStart(); it != m_baseGrid->voxelBlockEnd(); ++it) {
    Vec3<int> const first = SemiSparseVoxelGrid::voxelBlockOffset(it->first);
    box.extend({first, first + Vec3<int>(31, 31, 31)});
  }
  return box;
}

unsigned long long VoxelGridHierarchy::sizeInMemory() const {
  unsigned long long size = 65 + 24 + 8 * (numLevels() + 1) + 8 + m_baseGrid->sizeInMemory();
  for (auto const& grid : m_levelGrids) size += grid->sizeInMemory();
  return size;
}

VrnUuid VoxelGridHierarchy::serialize(serialization::OutputBuffer& out, bool compress) const {
  if (!out.openChunk(CHUNK_TYPE_VOXELGRID_HIERARCHY, m_chunkId, {})) return {};
  unsigned int crc = 0;
  bool const written = serialize(crc, out.streamBuffer());
  // closeChunk stands before `written`, so that the chunk is closed even when writing its content
  // failed.
  return out.closeChunk(crc, compress) && written ? m_chunkId : VrnUuid();
}

bool VoxelGridHierarchy::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, m_rootVoxelPos);
  writeWithCrc(crc, out, m_bitFieldLayer);
  writeWithCrc(crc, out, numLevels());
  for (auto const& grid : m_levelGrids) {
    if (!grid->serialize(crc, out)) return false;
  }
  // The qualified name bypasses virtual dispatch, so a base grid of a derived type is written by
  // the same function that deserialize uses to read it.
  return m_baseGrid->SemiSparseVoxelGrid::serialize(crc, out);
}

bool VoxelGridHierarchy::deserialize(serialization::InputBuffer& in, VrnUuid id) {
  clear();
  if (id.isNull()) id = in.firstChunkOfType(CHUNK_TYPE_VOXELGRID_HIERARCHY);
  unsigned int crc = 0;
  if (!in.openChunk(CHUNK_TYPE_VOXELGRID_HIERARCHY, id) || !deserialize(crc, in.streamBuffer()) ||
      !in.closeChunk(crc)) {
    // Needed even after a successful read: when closeChunk fails, the levels are already in place
    // and must go again.
    clear();
    return false;
  }
  m_chunkId = id;
  return true;
}

bool VoxelGridHierarchy::deserialize(unsigned int& crc, std::istream& in) {
  clear();
  // The fallback passed to readValue differs from the expected value, so getting it back fails the
  // check. The layer id and the level count below work the same way.
  if (readValue(crc, in, ~m_serializeVersion) != m_serializeVersion) return false;
  auto const root = readValue<Vec3<int>>(crc, in);
  if (readValue(crc, in, ~m_bitFieldLayer) != m_bitFieldLayer) return false;
  auto const numLevels = readValue(crc, in, MAX_LEVELS + 1);
  if (numLevels > MAX_LEVELS) return false;
  // Levels are collected here and moved into the member only after the base grid has been read, so
  // a failure on the way leaves the hierarchy without levels.
  LevelGrids levels;
  while (levels.size() < numLevels) {
    levels.push_back(newLevelGrid());
    if (!levels.back()->deserialize(crc, in)) return false;
  }
  if (!m_baseGrid->SemiSparseVoxelGrid::deserialize(crc, in)) return false;
  m_levelGrids = std::move(levels);
  m_rootVoxelPos = root;
  return true;
}

}  // namespace pxg::geometry
