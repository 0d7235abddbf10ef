// Keeps track of which client has pinned which blocks of a distance field. A pinned block stays
// uncompressed.
//
// A client first pins a block and then notes the pin. So a block whose pin is noted is always
// uncompressed. Two threads can do this for the same client at the same time. The one that finds
// the pin already noted removes its own again.
//
// Below compression level 2, blocks are never compressed again once they are uncompressed. So only
// blocks that are still compressed get a pin, and no pin is ever removed.
//
// To find out whether a block is compressed, its lock must be taken, as another thread may be
// uncompressing it. This would be slow for each voxel. So each thread remembers the last block that
// it has used, and only checks again when blocks have been unpinned since.

#include <atomic>
#include <cstring>

#include "shapekernel/sdf/signed_distance_field.h"

namespace pxg::geometry {

namespace {

/// The block that a thread has used last, with everything that decides whether it is still
/// uncompressed.
struct LastUsedBlock {
  unsigned long long pinState = 0;
  unsigned long long client = 0;
  long long key = -1;
  bool packs = false;

  bool operator==(LastUsedBlock const&) const = default;
};

thread_local LastUsedBlock lastUsedBlock;

}  // namespace

/// Returns a number that is different for each field and each call.
unsigned long long SignedDistanceField::newPinState() {
  static std::atomic<unsigned long long> last = 0;
  return ++last;
}

SignedDistanceField::BlocksToCompressKey::BlocksToCompressKey(std::thread::id const& thread) {
  static_assert(sizeof(thread) <= sizeof(value));
  std::memcpy(&value, &thread, sizeof(thread));
}

void SignedDistanceField::registerMultithreadedClient(BlocksToCompressKey const& client) const {
  if (client.value == 0) return;
  std::scoped_lock const lock(m_blocksToCompressMutex);
  m_blocksToCompress[client];
}

void SignedDistanceField::unregisterMultithreadedClient(BlocksToCompressKey const& client) const {
  std::set<long long> blocks;
  {
    std::scoped_lock const lock(m_blocksToCompressMutex);
    auto const known = m_blocksToCompress.find(client);
    if (known == m_blocksToCompress.end()) return;
    m_pinState = newPinState();
    blocks.swap(known->second);
    m_blocksToCompress.erase(known);
    m_blocksToCompress[this].merge(blocks);
  }
  // `blocks` now holds the blocks that were pinned both by this client and by the field itself. One
  // pin is enough for each of these blocks, so the second pin is removed.
  release(blocks);
}

void SignedDistanceField::releaseBlocks(BlocksToCompressKey const& client) const {
  std::set<long long> blocks;
  {
    std::scoped_lock const lock(m_blocksToCompressMutex);
    auto const known = m_blocksToCompress.find(client);
    if (known == m_blocksToCompress.end() || known->second.empty()) return;
    m_pinState = newPinState();
    blocks.swap(known->second);
  }
  release(blocks);
}

void SignedDistanceField::release(std::set<long long> const& blocks) const {
  for (long long const key : blocks) {
    auto const block = m_voxelBlocks.find(key);
    if (block != m_voxelBlocks.end()) block->second->removeBlockUsage();
  }
}

void SignedDistanceField::updateCompression() const {
  if (m_compressionLevel >= 2) releaseAllBlocks();
}

void SignedDistanceField::releaseAllBlocks() const {
  std::vector<BlocksToCompressKey> clients;
  {
    std::scoped_lock const lock(m_blocksToCompressMutex);
    for (auto const& [client, blocks] : m_blocksToCompress) clients.push_back(client);
  }
  for (BlocksToCompressKey const& client : clients) releaseBlocks(client);
}

void SignedDistanceField::forgetBlocks(long long key) {
  std::scoped_lock const lock(m_blocksToCompressMutex);
  m_pinState = newPinState();
  for (auto& [client, blocks] : m_blocksToCompress) {
    if (key < 0) {
      blocks.clear();
    } else {
      blocks.erase(key);
    }
  }
}

std::set<long long>& SignedDistanceField::blocksOf(BlocksToCompressKey const& client) const {
  auto const known = m_blocksToCompress.find(client);
  return known == m_blocksToCompress.end() ? m_blocksToCompress[this] : known->second;
}

bool SignedDistanceField::hasPinned(long long key, BlocksToCompressKey const& client) const {
  std::scoped_lock const lock(m_blocksToCompressMutex);
  return blocksOf(client).contains(key);
}

bool SignedDistanceField::notePin(long long key, BlocksToCompressKey const& client) const {
  std::scoped_lock const lock(m_blocksToCompressMutex);
  return blocksOf(client).insert(key).second;
}

template <typename Field>
Field& SignedDistanceField::plainField(long long key, VoxelBlock const& block, unsigned int layer,
                                       BlocksToCompressKey const& client) const {
  VoxelBlockField& field = block.m_fields.at(layer);
  // Pins the block again if it is compressed. This can happen when the host has unpinned the block
  // too often.
  if (field.isCompressed() && block.addBlockUsageIfNeeded(layer)) notePin(key, client);
  return static_cast<Field&>(field);
}

template SignedDistanceField::FloatField& SignedDistanceField::plainField(
    long long, VoxelBlock const&, unsigned int, BlocksToCompressKey const&) const;

SignedDistanceField::HalfFloatField& SignedDistanceField::use(
    long long key, VoxelBlock const& block, BlocksToCompressKey const& client) const {
  bool const packs = m_compressionLevel >= 2;
  LastUsedBlock const asked{m_pinState, client.value, key, packs};
  if (asked != lastUsedBlock) {
    if (packs && !hasPinned(key, client)) {
      block.addBlockUsage();
      if (!notePin(key, client)) block.removeBlockUsage();
    }
    if (block.addBlockUsageIfNeeded(m_floatFieldLayerId)) notePin(key, client);
    lastUsedBlock = asked;
  }
  return plainField<HalfFloatField>(key, block, m_floatFieldLayerId, client);
}

bool SignedDistanceField::hasCompressedFields() const {
  for (auto const& [key, block] : m_voxelBlocks) {
    if (block->m_fields.at(m_floatFieldLayerId).isCompressed()) return true;
  }
  return false;
}

void SignedDistanceField::setCompressionMethodOfScalarField(int method) {
  setCompressionMethodOfField(m_floatFieldLayerId, method);
}

}  // namespace pxg::geometry
