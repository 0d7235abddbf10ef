/*
 * Passes three block members through a few shared helpers, so that the blocks follow the same
 * rules. A payload enters through a compress function and comes back from the matching decompress
 * function; in between, the host takes the packed bytes from the getters and returns them through
 * the setters. An empty array stands for a block that doesn't exist.
 */
#include "shapekernel/exchange/wire_set_chunk.h"

#include <algorithm>

#include "shapekernel/exchange/stored_block.h"
#include "shapekernel/serialization/packed_block.h"

namespace pxg::geometry {

namespace {

using Bytes = Array<unsigned char>;

StoredBlock viewOf(Bytes const& block) { return {block, BlockForm::ONE_STREAM}; }

// The data pointer of an empty array need not be null, but decodeWireSet relies on null to
// recognize a missing block.
unsigned char const* start(Bytes const& block) { return block.empty() ? nullptr : block.data(); }

unsigned long long sizeOf(Bytes const& block) {
  // The size alone doesn't tell whether a block exists; a null pointer from the getter does.
  return block.empty() ? serialization::BLOCK_HEADER_SIZE : viewOf(block).size();
}

/// Replaces a block by a copy of the given bytes. The copy is made first, because `data` may point
/// into the block.
void set(Bytes& block, unsigned char const* data, int size) {
  // A negative size removes the block too; the range would otherwise end before it starts.
  block = data && size > 0 ? Bytes(data, data + size) : Bytes();
}

void compress(Bytes& block, Bytes const& payload) {
  // If packing throws, the block stays empty instead of keeping old data. The payload must be a
  // different array, since this line would clear it.
  block = {};
  block = StoredBlock::pack(payload, BlockForm::ONE_STREAM);
}

bool isInvalid(Bytes const& block, int newestVersion) {
  int const version = viewOf(block).version();
  // A missing block is not invalid. With 3 as the newest version, a block of version 4 or 0 is.
  return !block.empty() && (version == 0 || version > newestVersion);
}

}  // namespace

// The pointers lead into the members, so they must not be used after a block is replaced, which
// const encoders do as well.
unsigned char const* WireSetChunk::compressedWireSet() const { return start(m_wireSet); }
unsigned char const* WireSetChunk::compressedWireSetInfo() const { return start(m_wireSetInfo); }
unsigned char const* WireSetChunk::compressedTessConfigs() const { return start(m_tessConfigs); }

void WireSetChunk::setCompressedWireSet(unsigned char const* data, int size) {
  set(m_wireSet, data, size);
}
void WireSetChunk::setCompressedWireSetInfo(unsigned char const* data, int size) {
  set(m_wireSetInfo, data, size);
}
void WireSetChunk::setCompressedTessConfigs(unsigned char const* data, int size) {
  set(m_tessConfigs, data, size);
}

unsigned long long WireSetChunk::sizeOfCompressedWireSet() const { return sizeOf(m_wireSet); }
unsigned long long WireSetChunk::sizeOfCompressedWireSetInfo() const {
  return sizeOf(m_wireSetInfo);
}
unsigned long long WireSetChunk::sizeOfCompressedTessConfigs() const {
  return sizeOf(m_tessConfigs);
}

int WireSetChunk::versionOfChunk(unsigned char const* block) {
  return StoredBlock::ofUnknownLength(block, BlockForm::ONE_STREAM).version();
}
// Matches the newest payload version that WireSetRecords accepts, so both must change together.
int WireSetChunk::maxSupportedComprWireSetVersion() { return 3; }
int WireSetChunk::maxSupportedComprWireSetInfoVersion() {
  return static_cast<int>(WireSetInfo().version());
}
int WireSetChunk::maxSupportedComprTessConfigsVersion() { return 1; }

bool WireSetChunk::hasInvalidDataChunks() const {
  return isInvalid(m_wireSet, maxSupportedComprWireSetVersion()) ||
         isInvalid(m_tessConfigs, maxSupportedComprTessConfigsVersion());
}

void WireSetChunk::compressWireSet(Bytes const& payload) const { compress(m_wireSet, payload); }
void WireSetChunk::compressWireSetInfo(Bytes const& payload) const {
  compress(m_wireSetInfo, payload);
}
void WireSetChunk::compressTessConfigs(Bytes const& payload) const {
  compress(m_tessConfigs, payload);
}

void WireSetChunk::decompressWireSet(Bytes& payload) const { viewOf(m_wireSet).unpack(payload); }
void WireSetChunk::decompressWireSetInfo(Bytes& payload) const {
  viewOf(m_wireSetInfo).unpack(payload);
}
void WireSetChunk::decompressTessConfigs(Bytes& payload) const {
  viewOf(m_tessConfigs).unpack(payload);
}

}  // namespace pxg::geometry
