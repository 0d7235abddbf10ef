/*
 * Owns the blocks of a grid in a map from key to pointer, and keeps the registered factories that
 * create blocks and fields. A request first finds the factory by the identifier of its class or
 * layer and then lets it do the work, so registration has to come before. Layer ids are indexes
 * that stay fixed while other layers come and go, because freed slots are chained into a list for
 * reuse. Pinning looks blocks up by key in the same map, so a pin and its release must see the
 * same blocks.
 */
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

#include <algorithm>

namespace pxg::geometry {

void SemiSparseVoxelGrid::VoxelBlockFieldFactory::deleteVoxelBlockField(VoxelBlock& block,
                                                                        unsigned int layer) {
  // Holds the field until the end of the function, so that the block lets go of it before it is
  // destroyed.
  std::unique_ptr<VoxelBlockField> const field(block.fieldPtr(layer));
  if (field) block.removeField(layer);
}

SemiSparseVoxelGrid::SemiSparseVoxelGrid(int threads, ProgressReporter* reporter)
    : m_progressReporter(reporter) {
  setNumCPUs(threads);
  // The factory keeps a reference to this grid, so it must not be used after the grid is gone.
  registerVoxelBlock(VoxelBlock::m_voxelBlockClassId, std::make_shared<VoxelBlockFactory>(*this));
}

SemiSparseVoxelGrid::SemiSparseVoxelGrid(std::shared_ptr<ThreadPoolBase> pool,
                                         ProgressReporter* reporter)
    : m_threadPool(std::move(pool)), m_progressReporter(reporter) {
  if (!m_threadPool) setNumCPUs(1);
  registerVoxelBlock(VoxelBlock::m_voxelBlockClassId, std::make_shared<VoxelBlockFactory>(*this));
}

SemiSparseVoxelGrid::~SemiSparseVoxelGrid() {
  // Each call moves `it` on, and the loop stops when the call returns false at the end. During
  // destruction, forgetBlocks reaches this class's version, not an override in a derived class.
  for (auto it = m_voxelBlocks.begin(); removeVoxelBlock(it);) {
  }
}

bool SemiSparseVoxelGrid::initialize(bool twoD) {
  // The qualified name bypasses an override of clear, but clear still calls forgetBlocks
  // virtually.
  SemiSparseVoxelGrid::clear();
  m_dimension = twoD ? 2 : 3;
  return true;
}

void SemiSparseVoxelGrid::clear() {
  // Must come first, while the blocks that derived classes may refer to still exist.
  forgetBlocks(-1);
  for (auto const& [key, block] : m_voxelBlocks) delete block;
  m_voxelBlocks.clear();
}

void SemiSparseVoxelGrid::setNumCPUs(int threads) {
  constexpr unsigned int UPDATE_INTERVAL_MS = 250;
  // Whoever got the old pool from threadPool() keeps it alive and doesn't switch to the new one.
  m_threadPool = std::make_shared<ThreadPool>(threads, UPDATE_INTERVAL_MS, m_progressReporter);
}

bool SemiSparseVoxelGrid::registerVoxelBlock(VrnUuid const& classId,
                                             std::shared_ptr<VoxelBlockFactory> factory) {
  return factory && m_voxelBlockFactories.try_emplace(classId, std::move(factory)).second;
}

bool SemiSparseVoxelGrid::unregisterVoxelBlock(VrnUuid const& classId,
                                               std::shared_ptr<VoxelBlockFactory> factory) {
  auto const known = m_voxelBlockFactories.find(classId);
  if (known == m_voxelBlockFactories.end() || known->second != factory) return false;
  m_voxelBlockFactories.erase(known);
  return true;
}

unsigned int SemiSparseVoxelGrid::registerFieldLayer(
    VrnUuid const& layerGuid, std::shared_ptr<VoxelBlockFieldFactory> factory) {
  if (!factory || fieldLayerId(layerGuid) != NO_FIELD_LAYER) return NO_FIELD_LAYER;
  auto id = static_cast<unsigned int>(m_firstFreeFieldLayer);
  if (m_firstFreeFieldLayer >= 0) {
    // The link must be read before the slot is overwritten below. With layers 0, 1 and 2, removing
    // 1 and then 0 makes the next ids 0, 1 and 3.
    m_firstFreeFieldLayer = m_fieldLayers[id].nextFree;
  } else {
    if (m_fieldLayers.size() == MAX_FIELD_LAYERS) return NO_FIELD_LAYER;
    id = static_cast<unsigned int>(m_fieldLayers.size());
    m_fieldLayers.emplace_back();
  }
  m_fieldLayers[id] = {layerGuid, std::move(factory)};
  return id;
}

unsigned int SemiSparseVoxelGrid::unregisterFieldLayer(
    VrnUuid const& layerGuid, std::shared_ptr<VoxelBlockFieldFactory> factory) {
  unsigned int const id = fieldLayerId(layerGuid);
  if (id == NO_FIELD_LAYER || m_fieldLayers[id].factory != factory) return NO_FIELD_LAYER;
  // The null factory marks the slot as free. The slot stays in the vector, so the ids of the other
  // layers don't shift.
  m_fieldLayers[id] = {{}, {}, m_firstFreeFieldLayer};
  m_firstFreeFieldLayer = static_cast<int>(id);
  return id;
}

unsigned int SemiSparseVoxelGrid::fieldLayerId(VrnUuid const& layerGuid) const {
  auto const isIt = [&](FieldLayer const& layer) {
    // Free slots hold a default identifier, so without the test of the factory a search for that
    // identifier would find them.
    return layer.factory && layer.guid == layerGuid;
  };
  auto const layer = std::find_if(m_fieldLayers.begin(), m_fieldLayers.end(), isIt);
  if (layer == m_fieldLayers.end()) return NO_FIELD_LAYER;
  return static_cast<unsigned int>(layer - m_fieldLayers.begin());
}

int SemiSparseVoxelGrid::compressionMethodOfField(unsigned int layer) const {
  VoxelBlockFieldFactory const* const factory = fieldFactory(layer);
  return factory ? factory->m_compressionMethod : 0;
}

void SemiSparseVoxelGrid::setCompressionMethodOfField(unsigned int layer, int method) const {
  // The method is kept in the factory, so it changes for all layers that share this factory.
  if (auto* const factory = fieldFactory(layer)) factory->m_compressionMethod = method;
}

VoxelBlock* SemiSparseVoxelGrid::voxelBlockPtr(long long key, VrnUuid const& classId) {
  auto const factory = m_voxelBlockFactories.find(classId);
  // Checked before the key, so an unregistered class gives null even when the block exists. An
  // existing block is returned whatever its class.
  if (factory == m_voxelBlockFactories.end()) return nullptr;
  if (auto const known = m_voxelBlocks.find(key); known != m_voxelBlocks.end()) {
    return known->second;
  }
  std::unique_ptr<VoxelBlock> block(factory->second->createVoxelBlock());
  // `block` owns the new block until it is in the map, and deletes it if emplace throws.
  if (block) m_voxelBlocks.emplace(key, block.get());
  return block.release();
}

bool SemiSparseVoxelGrid::removeVoxelBlock(VoxelBlockIterator& it) {
  if (it == m_voxelBlocks.end()) return false;
  forgetBlocks(it->first);
  VoxelBlock* const block = it->second;
  // The ids are collected first, because the loop removes fields from the block.
  std::unordered_set<unsigned int> layers;
  block->getFieldLayers(layers);
  for (unsigned int const layer : layers) {
    if (auto* const factory = fieldFactory(layer)) factory->deleteVoxelBlockField(*block, layer);
  }
  // The class may have been unregistered after the block was created. Such a block is deleted
  // directly.
  auto const factory = m_voxelBlockFactories.find(block->voxelBlockId());
  if (factory != m_voxelBlockFactories.end()) {
    factory->second->deleteVoxelBlock(block);
  } else {
    delete block;
  }
  it = m_voxelBlocks.erase(it);
  return true;
}

bool SemiSparseVoxelGrid::removeVoxelBlock(long long key) {
  auto it = m_voxelBlocks.find(key);
  return removeVoxelBlock(it);
}

VoxelBlockField* SemiSparseVoxelGrid::voxelBlockFieldPtr(VoxelBlock& block,
                                                         VrnUuid const& layerGuid) {
  // An unknown layer gives NO_FIELD_LAYER, which is beyond the last slot, so fieldFactory returns
  // null for it.
  auto const* const factory = fieldFactory(fieldLayerId(layerGuid));
  return factory ? factory->createVoxelBlockField(block) : nullptr;
}

bool SemiSparseVoxelGrid::removeVoxelBlockField(VoxelBlock& block, VrnUuid const& layerGuid) {
  unsigned int const layer = fieldLayerId(layerGuid);
  if (!block.hasField(layer)) return false;
  fieldFactory(layer)->deleteVoxelBlockField(block, layer);
  return true;
}

void SemiSparseVoxelGrid::shiftBlocks(Vec3<int> const& delta) {
  // A second map avoids collisions: in a shift by one block, the new key of a block may still
  // belong to its neighbour. The blocks stay where they are in memory, so pointers to them remain
  // valid, but iterators and keys from before the call don't.
  VoxelBlocks shifted;
  shifted.reserve(m_voxelBlocks.size());
  for (auto const& [key, block] : m_voxelBlocks) {
    shifted.emplace(voxelAddress(voxelBlockPos(key) + delta), block);
  }
  m_voxelBlocks.swap(shifted);
}

void SemiSparseVoxelGrid::collectBlocksForBlockUsage(std::vector<long long>& keys, long long key,
                                                     int ring) const {
  keys.reserve(keys.size() + 27);
  // Added without a check, unlike the neighbours, so addBlockUsage throws when this block is
  // missing.
  keys.push_back(key);
  auto const collect = [&]<std::size_t N>(std::array<long long, N> neighbors, auto list) {
    list(neighbors, voxelBlockPos(key));
    for (long long const neighbor : neighbors) {
      if (hasVoxelBlock(neighbor)) keys.push_back(neighbor);
    }
  };
  if (ring == 1 && isRealVolume()) collect(std::array<long long, 6>(), getBlockFaceNeighbors);
  if (ring == 1 && !isRealVolume()) collect(std::array<long long, 4>(), getBlockFaceNeighbors2D);
  if (ring == 2 && isRealVolume()) collect(std::array<long long, 26>(), getBlockNeighbors);
  if (ring == 2 && !isRealVolume()) collect(std::array<long long, 8>(), getBlockNeighbors2D);
}

void SemiSparseVoxelGrid::addBlockUsage(long long key, int ring) const {
  if (m_compressionLevel < 2) return;
  std::vector<long long> keys;
  collectBlocksForBlockUsage(keys, key, ring);
  // Counts the blocks pinned so far. When the third one throws, the count is 2 and the handler
  // releases blocks 1 and 0, so either all blocks are pinned or none.
  std::size_t pinned = 0;
  try {
    for (; pinned < keys.size(); ++pinned) voxelBlock(keys[pinned]).addBlockUsage();
  } catch (...) {
    while (pinned > 0) voxelBlock(keys[--pinned]).removeBlockUsage();
    throw;
  }
}

void SemiSparseVoxelGrid::removeBlockUsage(long long key, int ring) const {
  if (m_compressionLevel < 2) return;
  std::vector<long long> keys;
  // Collects the neighbours afresh, so the blocks around the key must be the same as when they
  // were pinned. The compression level must not cross 2 in between either, or pins and releases
  // wouldn't balance.
  collectBlocksForBlockUsage(keys, key, ring);
  for (long long const pinned : keys) voxelBlock(pinned).removeBlockUsage();
}

unsigned long long SemiSparseVoxelGrid::sizeInMemory() const {
  // The numbers here are fixed estimates, not sizeof, so they don't follow changes to the members.
  // A free layer slot counts as 4 bytes, a used one as 4 + 56 = 60.
  unsigned long long size = 402 - 24;
  for (auto const& [key, block] : m_voxelBlocks) size += 16 + block->sizeInMemory();
  auto const isUsed = [](FieldLayer const& layer) { return layer.factory != nullptr; };
  size += 24 * m_voxelBlockFactories.size() + 4 * m_fieldLayers.size() +
          56 * std::count_if(m_fieldLayers.begin(), m_fieldLayers.end(), isUsed);
  return size;
}

}  // namespace pxg::geometry
