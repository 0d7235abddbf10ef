/*
 * Keeps the compressed blocks in an array indexed by kind and moves data in and out of them.
 * Payloads go through store and load, which pack and unpack them with StoredBlock, while bytes and
 * setBytes pass the compressed form on as it is. Each block carries a flag for its form, one chunk
 * or many, and has to be read in the form in which it was packed. The functions at the end do the
 * same for plain arrays of derived classes, where the caller keeps track of the form.
 */
#include "shapekernel/exchange/body_chunk.h"

#include <algorithm>

#include "shapekernel/exchange/stored_block.h"

namespace pxg::geometry {

namespace {

BlockForm formOf(bool multiChunk) {
  return multiChunk ? BlockForm::MANY_CHUNKS : BlockForm::ONE_CHUNK;
}

// Chooses the form by which pointer is set: `single` wins if both are, and two null pointers give
// a null view in the form of many chunks. A caller that knows the form passes null for the other
// pointer.
StoredBlock viewOf(unsigned char const* single, unsigned char const* multi) {
  return StoredBlock::ofUnknownLength(single ? single : multi, formOf(!single));
}

// The old block must come from new[] or be null. The pointer is cleared before the allocation, so
// it doesn't dangle if new throws.
void replace(unsigned char*& block, Array<unsigned char> const& bytes) {
  delete[] block;
  block = nullptr;
  if (bytes.empty()) return;
  block = new unsigned char[bytes.size()];
  std::copy(bytes.begin(), bytes.end(), block);
}

}  // namespace

// Works on a const object because m_blocks is mutable. The old block is dropped before packing, so
// no outdated data remains if pack throws. For the same reason the payload must not point into the
// block of this kind.
void BodyChunk::store(Kind kind, std::span<unsigned char const> payload, bool multiChunk) const {
  Block& block = m_blocks[kind];
  block = {};
  // Data that is too large for one chunk is always split into many. Readers accept both forms.
  bool const isMany =
      multiChunk || !StoredBlock::fitsIntoOneChunk(payload.size(), BlockForm::ONE_CHUNK);
  // Records the form that was really used. For a payload too large for one chunk, the flag is true
  // even if the caller passed false, and load depends on that.
  block = {StoredBlock::pack(payload, formOf(isMany)), isMany};
}

bool BodyChunk::load(Kind kind, Array<unsigned char>& payload) const {
  Block const& block = m_blocks[kind];
  // The view is made from the array itself, so the length of the block is known here, unlike in
  // viewOf.
  return StoredBlock(block.bytes, formOf(block.isMultiChunk)).unpack(payload);
}

// The pointer refers to memory of this object and is valid only until the block of this kind is
// replaced or removed.
unsigned char const* BodyChunk::bytes(Kind kind, bool& multiChunk) const {
  multiChunk = !hasBlock(kind) || m_blocks[kind].isMultiChunk;
  return hasBlock(kind) ? m_blocks[kind].bytes.data() : nullptr;
}

void BodyChunk::setBytes(Kind kind, unsigned char const* data, int size, bool multiChunk) {
  // The copy is made first, because `data` may point into the block that is replaced.
  Block block;
  // A negative size removes the block too. The flag then stays at its default, true, whatever the
  // caller passed. The bytes aren't checked here.
  if (data && size > 0) block = {{data, data + size}, multiChunk};
  m_blocks[kind] = std::move(block);
}

unsigned long long BodyChunk::size(Kind kind) const {
  return StoredBlock(m_blocks[kind].bytes, formOf(m_blocks[kind].isMultiChunk)).size();
}

unsigned long long BodyChunk::payloadSize(Kind kind) const {
  return StoredBlock(m_blocks[kind].bytes, formOf(m_blocks[kind].isMultiChunk)).payloadSize();
}

unsigned char const* BodyChunk::compressedBody(bool& multiChunk) const {
  return bytes(BODY, multiChunk);
}
unsigned char const* BodyChunk::compressedBodyInfo(bool& multiChunk) const {
  return bytes(BODY_INFO, multiChunk);
}
unsigned char const* BodyChunk::compressedBodyUvs(bool& multiChunk) const {
  return bytes(BODY_UVS, multiChunk);
}
unsigned char const* BodyChunk::compressedSamples(bool& multiChunk) const {
  return bytes(SAMPLES, multiChunk);
}
unsigned char const* BodyChunk::compressedTessConfigs(bool& multiChunk) const {
  return bytes(TESS_CONFIGS, multiChunk);
}
// The form isn't reported, and the matching setter marks its bytes as many chunks. Blocks of this
// kind and of the reference UVs must therefore be stored in that form to survive a round trip
// through the host.
unsigned char const* BodyChunk::compressedArcLengthParams() const {
  bool multiChunk;
  return bytes(ARC_LENGTH_PARAMS, multiChunk);
}
unsigned char const* BodyChunk::compressedReferenceUvs() const {
  bool multiChunk;
  return bytes(REFERENCE_UVS, multiChunk);
}

void BodyChunk::setCompressedBody(unsigned char const* data, int size, bool multiChunk) {
  setBytes(BODY, data, size, multiChunk);
}
void BodyChunk::setCompressedBodyInfo(unsigned char const* data, int size, bool multiChunk) {
  setBytes(BODY_INFO, data, size, multiChunk);
}
void BodyChunk::setCompressedBodyUvs(unsigned char const* data, int size, bool multiChunk) {
  setBytes(BODY_UVS, data, size, multiChunk);
}
void BodyChunk::setCompressedSamples(unsigned char const* data, int size, bool multiChunk) {
  setBytes(SAMPLES, data, size, multiChunk);
}
void BodyChunk::setCompressedTessConfigs(unsigned char const* data, int size, bool multiChunk) {
  setBytes(TESS_CONFIGS, data, size, multiChunk);
}
void BodyChunk::setCompressedArcLengthParams(unsigned char const* data, int size) {
  setBytes(ARC_LENGTH_PARAMS, data, size, true);
}
void BodyChunk::setCompressedReferenceUvs(unsigned char const* data, int size) {
  setBytes(REFERENCE_UVS, data, size, true);
}

unsigned long long BodyChunk::sizeOfCompressedBody() const { return size(BODY); }
unsigned long long BodyChunk::sizeOfCompressedBodyInfo() const { return size(BODY_INFO); }
unsigned long long BodyChunk::sizeOfCompressedBodyUvs() const { return size(BODY_UVS); }
unsigned long long BodyChunk::sizeOfCompressedSamples() const { return size(SAMPLES); }
unsigned long long BodyChunk::sizeOfCompressedTessConfigs() const { return size(TESS_CONFIGS); }
unsigned long long BodyChunk::sizeOfCompressedArcLengthParams() const {
  return size(ARC_LENGTH_PARAMS);
}
unsigned long long BodyChunk::sizeOfCompressedReferenceUvs() const { return size(REFERENCE_UVS); }

unsigned long long BodyChunk::sizeOfUncompressedBody() const { return payloadSize(BODY); }
unsigned long long BodyChunk::sizeOfUncompressedBodyInfo() const { return payloadSize(BODY_INFO); }
unsigned long long BodyChunk::sizeOfUncompressedBodyUvs() const { return payloadSize(BODY_UVS); }
unsigned long long BodyChunk::sizeOfUncompressedSamples() const { return payloadSize(SAMPLES); }
unsigned long long BodyChunk::sizeOfUncompressedTessConfigs() const {
  return payloadSize(TESS_CONFIGS);
}
unsigned long long BodyChunk::sizeOfUncompressedArcLengthParams() const {
  return payloadSize(ARC_LENGTH_PARAMS);
}
unsigned long long BodyChunk::sizeOfUncompressedReferenceUvs() const {
  return payloadSize(REFERENCE_UVS);
}

// These numbers are the upper limits in hasInvalidDataChunks. If a format gets a new version, its
// number has to rise as well, or newly written blocks are reported as invalid.
int BodyChunk::maxSupportedComprBodyVersion() { return 5; }
// Taken from a default-constructed BodyInfo, so it follows that class without a change here.
int BodyChunk::maxSupportedComprBodyInfoVersion() { return static_cast<int>(BodyInfo().version()); }
int BodyChunk::maxSupportedComprBodyUvsVersion() { return 1; }
int BodyChunk::maxSupportedComprSamplesVersion() { return 4; }
int BodyChunk::maxSupportedComprTessConfigsVersion() { return 1; }
int BodyChunk::maxSupportedComprArcLengthParamsVersion() { return 4; }
int BodyChunk::maxSupportedComprReferenceUvsVersion() { return 4; }

// The form isn't detected from the bytes. The caller has to know it and pick the matching
// function.
int BodyChunk::versionOfSingleChunk(unsigned char const* block) {
  return StoredBlock::ofUnknownLength(block, BlockForm::ONE_CHUNK).version();
}

int BodyChunk::versionOfMultiChunk(unsigned char const* block) {
  return StoredBlock::ofUnknownLength(block, BlockForm::MANY_CHUNKS).version();
}

bool BodyChunk::hasInvalidDataChunks() const {
  // Indexed by Kind, so the entries must keep the order of the enum: samples come second and body
  // UVs fourth. A new kind before BODY_INFO needs an entry here, otherwise the loop reads past the
  // end.
  int const newest[] = {maxSupportedComprBodyVersion(),
                        maxSupportedComprSamplesVersion(),
                        maxSupportedComprTessConfigsVersion(),
                        maxSupportedComprBodyUvsVersion(),
                        maxSupportedComprArcLengthParamsVersion(),
                        maxSupportedComprReferenceUvsVersion()};
  for (int kind = BODY; kind < BODY_INFO; ++kind) {
    Block const& block = m_blocks[kind];
    if (block.bytes.empty()) continue;
    int const version = StoredBlock(block.bytes, formOf(block.isMultiChunk)).version();
    // Version 0 counts as damaged. For samples, whose newest version is 4, a block of version 4
    // passes and one of version 5 is reported.
    if (version == 0 || version > newest[kind]) return true;
  }
  return false;
}

// An empty array makes replace free the block without allocating a new one. A null block is fine,
// since delete[] ignores it.
void BodyChunk::deleteChunk(unsigned char*& block) const { replace(block, {}); }

// Unlike store, this doesn't switch to many chunks for a large payload, so the caller has to
// choose the form. Packing is finished before replace frees the old block.
void BodyChunk::compressSingleChunk(unsigned char*& block,
                                    Array<unsigned char> const& payload) const {
  replace(block, StoredBlock::pack(payload, BlockForm::ONE_CHUNK));
}

void BodyChunk::compressMultiChunk(unsigned char*& block,
                                   Array<unsigned char> const& payload) const {
  replace(block, StoredBlock::pack(payload, BlockForm::MANY_CHUNKS));
}

bool BodyChunk::decompressSingleChunk(unsigned char*& block, Array<unsigned char>& payload) const {
  return viewOf(block, nullptr).unpack(payload);
}

// The null in first place makes viewOf select many chunks. The block is only read, although it is
// passed by reference.
bool BodyChunk::decompressMultiChunk(unsigned char*& block, Array<unsigned char>& payload) const {
  return viewOf(nullptr, block).unpack(payload);
}

unsigned long long BodyChunk::sizeOfCompressedChunk(unsigned char* single,
                                                    unsigned char* multi) const {
  return viewOf(single, multi).size();
}

// Selects the block by the same rule as sizeOfCompressedChunk, so with the same arguments both
// sizes describe the same block.
unsigned long long BodyChunk::sizeOfUncompressedChunk(unsigned char* single,
                                                      unsigned char* multi) const {
  return viewOf(single, multi).payloadSize();
}

}  // namespace pxg::geometry
