// Who keeps which blocks of a distance field from being packed.
//
// A pin is taken first and noted second, so that a noted block is plain. Other threads can take the
// same client's pin at the same time: who finds it noted gives his own back.
//
// Below compression level 2 blocks stay plain once they are. Then only those are pinned that have
// been packed before, and none is released.
//
// Whether a block is plain is asked under its lock, as others may be unpacking it. Voxels are
// mostly read block by block, so each thread remembers the block that it has asked last, and asks
// again only when blocks have been released since.

#include <atomic>
#include <cstring>

#include "shapekernel/sdf/signed_distance_field.h"

namespace pxg::geometry {

namespace {

struct PlainBlock {
  unsigned long long pinState = 0;
  unsigned long long client = 0;
  long long key = -1;
  bool packs = false;

  bool operator==(PlainBlock const&) const = default;
};

thread_local PlainBlock lastPlainBlock;

}  // namespace

/// No two fields ever have the same number, nor one field twice.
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
  // What is left was noted for both: it had two pins, and needs one.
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
  // Fields are packed in spite of a pin when the host has released their block more often than it
  // should.
  if (field.isCompressed() && block.addBlockUsageIfNeeded(layer)) notePin(key, client);
  return static_cast<Field&>(field);
}

template SignedDistanceField::FloatField& SignedDistanceField::plainField(
    long long, VoxelBlock const&, unsigned int, BlocksToCompressKey const&) const;

SignedDistanceField::HalfFloatField& SignedDistanceField::use(
    long long key, VoxelBlock const& block, BlocksToCompressKey const& client) const {
  bool const packs = m_compressionLevel >= 2;
  PlainBlock const asked{m_pinState, client.value, key, packs};
  if (asked != lastPlainBlock) {
    if (packs && !hasPinned(key, client)) {
      block.addBlockUsage();
      if (!notePin(key, client)) block.removeBlockUsage();
    }
    if (block.addBlockUsageIfNeeded(m_floatFieldLayerId)) notePin(key, client);
    lastPlainBlock = asked;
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
