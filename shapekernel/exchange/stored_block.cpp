#include "shapekernel/exchange/stored_block.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "shapekernel/foundation/byte_buffer.h"
#include "shapekernel/serialization/block_jobs.h"
#include "shapekernel/serialization/packed_block.h"

namespace pxg::geometry {

using namespace serialization;

namespace {

constexpr std::size_t COUNT_OFFSET = sizeof(std::uint32_t);
constexpr std::size_t TABLE_OFFSET = 2 * sizeof(std::uint32_t);

std::size_t headersOffset(BlockForm form) {
  return form == BlockForm::MANY_CHUNKS ? TABLE_OFFSET : 0;
}

/// A chunk that is to be compressed: its data, and where to write its header and the compressed
/// bytes. With mayBePlain, the data is stored uncompressed if compression doesn't make it smaller.
struct MultiChunkEncodeFuncArgs {
  std::span<unsigned char const> raw;
  unsigned char* header;
  std::span<unsigned char> room;
  bool mayBePlain;
};

/// A chunk that is to be decompressed: its header, its stored bytes, and where to write the data.
struct MultiChunkDecodeFuncArgs {
  std::span<unsigned char> raw;
  unsigned char const* header;
  unsigned char const* packed;
  bool isPlain;
};

/// Returns the number of bytes to reserve for a compressed chunk. In a ONE_STREAM block, LZMA can
/// make the data longer, but never by more than this. In other blocks, such data is stored
/// uncompressed, with one extra byte.
std::size_t roomFor(std::size_t rawSize, BlockForm form) {
  return form == BlockForm::ONE_STREAM ? rawSize + rawSize / 4 + 64 : rawSize + 1;
}

bool packChunk(MultiChunkEncodeFuncArgs const& chunk) {
  std::size_t const size = chunk.raw.size();
  if (!chunk.mayBePlain) return packBlock(chunk.header, chunk.room, chunk.raw);
  if (packBlock(chunk.header, chunk.room.first(size), chunk.raw)) return true;
  *std::copy(chunk.raw.begin(), chunk.raw.end(), chunk.room.data()) = 0;
  setBlockSizes(chunk.header, size, size + 1);
  return true;
}

bool unpackChunk(MultiChunkDecodeFuncArgs const& chunk) {
  if (!chunk.isPlain) return unpackBlock(chunk.raw, chunk.header, chunk.packed);
  std::copy_n(chunk.packed, chunk.raw.size(), chunk.raw.data());
  return true;
}

}  // namespace

StoredBlock::StoredBlock(std::span<unsigned char const> bytes, BlockForm form)
    : m_bytes(bytes), m_form(form) {
  std::size_t const offset = headersOffset(form);
  if (bytes.size() < offset + BLOCK_HEADER_SIZE) return;
  bool const isMany = form == BlockForm::MANY_CHUNKS;
  if (isMany && loadUnaligned<std::uint32_t>(bytes.data()) == 0) return;
  std::size_t const count = isMany ? loadUnaligned<std::uint32_t>(bytes.data() + COUNT_OFFSET) : 1;
  if (count == 0 || count > (bytes.size() - offset) / BLOCK_HEADER_SIZE) return;

  m_numChunks = count;
  m_headers = bytes.data() + offset;
  m_size = offset + count * BLOCK_HEADER_SIZE;
  m_isWhole = true;
  for (std::size_t i = 0; i < count; ++i) {
    unsigned char const* const header = m_headers + i * BLOCK_HEADER_SIZE;
    std::size_t const raw = blockRawSize(header), packed = blockPackedSize(header);
    m_size += packed;
    m_payloadSize += raw;
    if (raw > packed * LZMA_MAX_RATIO || (isMany && raw > BLOCK_SIZE)) m_isWhole = false;
  }
  if (m_size > bytes.size()) m_isWhole = false;
}

StoredBlock StoredBlock::ofUnknownLength(unsigned char const* bytes, BlockForm form) {
  if (!bytes) return {{}, form};
  std::size_t const count =
      form == BlockForm::MANY_CHUNKS ? loadUnaligned<std::uint32_t>(bytes + COUNT_OFFSET) : 1;
  std::size_t size = headersOffset(form) + count * BLOCK_HEADER_SIZE;
  unsigned char const* const headers = bytes + headersOffset(form);
  for (std::size_t i = 0; i < count; ++i) size += blockPackedSize(headers + i * BLOCK_HEADER_SIZE);
  return {{bytes, size}, form};
}

std::size_t StoredBlock::size() const {
  return m_headers ? std::min(m_size, m_bytes.size()) : m_bytes.size();
}

bool StoredBlock::isPlainCopy(unsigned char const* header) const {
  return m_form != BlockForm::ONE_STREAM && blockPackedSize(header) == blockRawSize(header) + 1;
}

int StoredBlock::version() const {
  if (!m_isWhole || blockRawSize(m_headers) < sizeof(int)) return 0;
  unsigned char const* const packed = m_headers + m_numChunks * BLOCK_HEADER_SIZE;
  if (isPlainCopy(m_headers)) return loadUnaligned<int>(packed);

  // Decompresses only the beginning of the data, which contains the version. lzmaDecode returns
  // false, because the compressed data continues after the given bytes. The decoded bytes are
  // correct nevertheless.
  constexpr std::size_t ENOUGH = 40;
  unsigned char start[ENOUGH] = {};
  lzmaDecode({start, std::min(ENOUGH, blockRawSize(m_headers))},
             std::span<unsigned char const, LZMA_PROPERTIES_SIZE>(m_headers, LZMA_PROPERTIES_SIZE),
             {packed, std::min(ENOUGH, blockPackedSize(m_headers))});
  return loadUnaligned<int>(start);
}

bool StoredBlock::unpack(Array<unsigned char>& payload) const {
  payload.clear();
  if (payloadSize() == 0) return false;
  payload.resize(m_payloadSize);
  std::vector<MultiChunkDecodeFuncArgs> chunks;
  chunks.reserve(m_numChunks);
  unsigned char const* packed = m_headers + m_numChunks * BLOCK_HEADER_SIZE;
  std::span<unsigned char> rest = payload;
  for (std::size_t i = 0; i < m_numChunks; ++i) {
    unsigned char const* const header = m_headers + i * BLOCK_HEADER_SIZE;
    std::size_t const size = blockRawSize(header);
    // Skips empty chunks. Older versions wrote one at the end if the data filled all other chunks
    // exactly.
    if (size > 0) chunks.push_back({rest.first(size), header, packed, isPlainCopy(header)});
    rest = rest.subspan(size);
    packed += blockPackedSize(header);
  }
  if (runBlockJobs(unpackChunk, chunks)) return true;
  payload.clear();
  return false;
}

bool StoredBlock::fitsIntoOneChunk(std::size_t payloadSize, BlockForm form) {
  return roomFor(payloadSize, form) <= std::numeric_limits<std::uint32_t>::max();
}

Array<unsigned char> StoredBlock::pack(std::span<unsigned char const> payload, BlockForm form) {
  if (payload.empty()) return {};
  bool const isMany = form == BlockForm::MANY_CHUNKS;
  if (!isMany && !fitsIntoOneChunk(payload.size(), form)) return {};
  std::size_t const chunkSize = isMany ? BLOCK_SIZE : payload.size();
  std::size_t const count = (payload.size() + chunkSize - 1) / chunkSize;

  Array<unsigned char> table(headersOffset(form) + count * BLOCK_HEADER_SIZE);
  if (isMany) {
    storeUnaligned(table.data(), std::uint32_t(1));
    storeUnaligned(table.data() + COUNT_OFFSET, static_cast<std::uint32_t>(count));
  }
  std::size_t const roomSize = roomFor(chunkSize, form);
  ByteBuffer room;
  room.resize(count * roomSize);
  std::vector<MultiChunkEncodeFuncArgs> chunks;
  chunks.reserve(count);
  for (std::size_t i = 0; i < count; ++i) {
    auto const raw = payload.subspan(i * chunkSize);
    chunks.push_back({raw.first(std::min(chunkSize, raw.size())),
                      table.data() + headersOffset(form) + i * BLOCK_HEADER_SIZE,
                      {reinterpret_cast<unsigned char*>(room.data()) + i * roomSize, roomSize},
                      form != BlockForm::ONE_STREAM});
  }
  if (!runBlockJobs(packChunk, chunks)) return {};

  std::size_t size = table.size();
  for (auto const& chunk : chunks) size += blockPackedSize(chunk.header);
  Array<unsigned char> block;
  block.reserve(size);
  block.assign(table.begin(), table.end());
  for (auto const& chunk : chunks) {
    auto const packed = chunk.room.first(blockPackedSize(chunk.header));
    block.insert(block.end(), packed.begin(), packed.end());
  }
  return block;
}

}  // namespace pxg::geometry
