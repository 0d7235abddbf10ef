// The layout of a compressed block: first one byte with the compression method, the number of
// chunks and the width of the size fields, then the sizes of the chunks, then their data without
// gaps.

#include "shapekernel/serialization/block_compressor.h"

#include <lz4.h>
#include <lz4hc.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/serialization/lzma_stream.h"

namespace pxg::geometry::compression {

namespace {

constexpr unsigned int MAX_CHUNKS = 32;

/// The sizes of one chunk in bytes. When both are equal, the chunk is stored uncompressed.
struct Chunk {
  std::size_t raw;
  std::size_t packed;
};

struct Layout {
  bool wide;  // true when the size fields have 32 bits, false when they have 16
  int method;
  unsigned int chunkCount;

  explicit Layout(unsigned char first)
      : wide(first & 1), method(first >> 1 & 3), chunkCount((first >> 3) + 1u) {}
  Layout(bool wide, int method, unsigned int chunkCount)
      : wide(wide), method(method), chunkCount(chunkCount) {}

  unsigned char firstByte() const {
    return static_cast<unsigned char>(wide | method << 1 | (chunkCount - 1) << 3);
  }

  std::size_t sizeWidth() const { return wide ? 4 : 2; }
  bool hasPackedSizes() const { return method != STORED || (wide && chunkCount > 1); }
  std::size_t headerSize() const {
    return 1 + sizeWidth() * (hasPackedSizes() ? 2 : 1) * chunkCount;
  }

  Chunk chunk(unsigned char const* block, unsigned int i) const {
    if (hasPackedSizes()) return {size(block, 2 * i), size(block, 2 * i + 1)};
    return {size(block, i), size(block, i)};
  }
  void setChunk(unsigned char* block, unsigned int i, Chunk const& chunk) const {
    if (hasPackedSizes()) {
      setSize(block, 2 * i, chunk.raw);
      setSize(block, 2 * i + 1, chunk.packed);
    } else {
      setSize(block, i, chunk.raw);
    }
  }

  /// Returns how many bytes the data of the chunk takes in the block. In a block of method LZMA, a
  /// packed chunk begins with the properties of its LZMA stream. A chunk that is stored
  /// uncompressed ends with the same number of zero bytes instead.
  std::size_t storedSize(Chunk const& chunk) const {
    return chunk.packed + (method == LZMA ? LZMA_PROPERTIES_SIZE : 0);
  }

  BlockSizes blockSizes(unsigned char const* block) const {
    BlockSizes sizes{0, headerSize()};
    for (unsigned int i = 0; i < chunkCount; ++i) {
      sizes.raw += chunk(block, i).raw;
      sizes.stored += storedSize(chunk(block, i));
    }
    return sizes;
  }

 private:
  std::size_t size(unsigned char const* block, unsigned int i) const {
    unsigned char const* const at = block + 1 + sizeWidth() * i;
    return wide ? loadUnaligned<std::uint32_t>(at) : loadUnaligned<std::uint16_t>(at);
  }
  void setSize(unsigned char* block, unsigned int i, std::size_t value) const {
    std::memcpy(block + 1 + sizeWidth() * i, &value, sizeWidth());
  }
};

/// Compresses the data with LZ4. Returns the number of bytes written, or 0 when the result would be
/// larger than the raw data.
std::size_t packLz4(int method, void* state, std::span<unsigned char const> raw,
                    unsigned char* to) {
  if (raw.size() > LZ4_MAX_INPUT_SIZE) return 0;
  auto const* const from = reinterpret_cast<char const*>(raw.data());
  auto* const out = reinterpret_cast<char*>(to);
  int const size = static_cast<int>(raw.size());
  int packed;
  if (method == LZ4) {
    packed = state ? LZ4_compress_fast_extState(state, from, out, size, size, 1)
                   : LZ4_compress_default(from, out, size, size);
  } else {
    packed = state ? LZ4_compress_HC_extStateHC(state, from, out, size, size, LZ4HC_CLEVEL_MAX)
                   : LZ4_compress_HC(from, out, size, size, LZ4HC_CLEVEL_MAX);
  }
  return static_cast<std::size_t>(std::max(packed, 0));
}

/// Compresses one chunk into `to` and returns its sizes. Stores the chunk uncompressed when
/// compression doesn't save more bytes than the headers take. With LZMA and several chunks, any
/// saving is enough.
Chunk pack(Layout const& layout, void* lz4State, std::span<unsigned char const> raw,
           unsigned char* to) {
  std::size_t packed = 0;
  std::size_t overhead = layout.headerSize();
  if (layout.method == LZMA) {
    std::span<unsigned char, LZMA_PROPERTIES_SIZE> const properties(to, LZMA_PROPERTIES_SIZE);
    packed = lzmaEncode({to + LZMA_PROPERTIES_SIZE, raw.size()}, properties, raw).value_or(0);
    overhead = layout.chunkCount == 1 ? overhead + LZMA_PROPERTIES_SIZE : 0;
  } else if (layout.method != STORED) {
    packed = packLz4(layout.method, lz4State, raw, to);
  }
  if (packed > 0 && packed + overhead < raw.size()) return {raw.size(), packed};
  unsigned char* const end = std::copy(raw.begin(), raw.end(), to);
  if (layout.method == LZMA) std::fill_n(end, LZMA_PROPERTIES_SIZE, 0);
  return {raw.size(), raw.size()};
}

bool unpack(Layout const& layout, Chunk const& chunk, unsigned char const* from,
            unsigned char* to) {
  if (chunk.packed == chunk.raw) {
    std::copy_n(from, chunk.raw, to);
    return true;
  }
  if (layout.method == LZMA) {
    std::span<unsigned char const, LZMA_PROPERTIES_SIZE> const properties(from,
                                                                          LZMA_PROPERTIES_SIZE);
    return lzmaDecode({to, chunk.raw}, properties, {from + LZMA_PROPERTIES_SIZE, chunk.packed});
  }
  if (chunk.packed > LZ4_MAX_INPUT_SIZE || chunk.raw > LZ4_MAX_INPUT_SIZE) return false;
  int const size = static_cast<int>(chunk.raw);
  return LZ4_decompress_safe(reinterpret_cast<char const*>(from), reinterpret_cast<char*>(to),
                             static_cast<int>(chunk.packed), size) == size;
}

}  // namespace

void* compress(int method, void* allocationContext, Allocator allocate, void const* source,
               unsigned long long size, std::vector<unsigned char>* scratch, void* lz4State,
               unsigned long long chunkSize) {
  if (method < STORED || method > LZMA) return nullptr;
  if (!allocationContext || !allocate || !source) return nullptr;
  bool const wide = size > UINT16_MAX;
  if (!wide || size < chunkSize) chunkSize = size;
  if (chunkSize > UINT32_MAX || (wide && chunkSize == 0)) return nullptr;
  unsigned long long const chunkCount = wide ? (size - 1) / chunkSize + 1 : 1;
  if (chunkCount > MAX_CHUNKS) return nullptr;
  Layout layout(wide, method, static_cast<unsigned int>(chunkCount));

  std::vector<unsigned char> ownScratch;
  std::vector<unsigned char>& data = scratch ? *scratch : ownScratch;
  data.resize(size + LZMA_PROPERTIES_SIZE * chunkCount);
  std::span<unsigned char const> rest(static_cast<unsigned char const*>(source), size);
  std::array<Chunk, MAX_CHUNKS> chunks;
  std::size_t dataSize = 0;
  for (unsigned int i = 0; i < chunkCount; ++i) {
    auto const raw = rest.first(std::min<std::size_t>(chunkSize, rest.size()));
    chunks[i] = pack(layout, lz4State, raw, data.data() + dataSize);
    if (chunkCount == 1 && chunks[i].packed == raw.size()) layout.method = STORED;
    dataSize += layout.storedSize(chunks[i]);
    rest = rest.subspan(raw.size());
  }

  auto* const block =
      static_cast<unsigned char*>(allocate(allocationContext, layout.headerSize() + dataSize));
  if (!block) return nullptr;
  block[0] = layout.firstByte();
  for (unsigned int i = 0; i < chunkCount; ++i) layout.setChunk(block, i, chunks[i]);
  std::copy_n(data.data(), dataSize, block + layout.headerSize());
  return block;
}

void* uncompress(void* allocationContext, Allocator allocate, void const* block) {
  if (!allocationContext || !allocate || !block) return nullptr;
  auto const* const bytes = static_cast<unsigned char const*>(block);
  Layout const layout(bytes[0]);
  void* const out = allocate(allocationContext, layout.blockSizes(bytes).raw);
  if (!out) return nullptr;
  unsigned char const* from = bytes + layout.headerSize();
  auto* to = static_cast<unsigned char*>(out);
  for (unsigned int i = 0; i < layout.chunkCount; ++i) {
    Chunk const chunk = layout.chunk(bytes, i);
    if (!unpack(layout, chunk, from, to)) {
      allocate(allocationContext, 0);
      return nullptr;
    }
    from += layout.storedSize(chunk);
    to += chunk.raw;
  }
  return out;
}

double compressionRate(void const* block, unsigned long long& compressedTotal,
                       unsigned long long& uncompressedTotal) {
  if (!block) return -1.0;
  auto const* const bytes = static_cast<unsigned char const*>(block);
  Layout const layout(bytes[0]);
  BlockSizes const sizes = layout.blockSizes(bytes);
  compressedTotal += sizes.stored;
  uncompressedTotal += sizes.raw;
  return static_cast<double>(sizes.stored - layout.headerSize()) / static_cast<double>(sizes.raw);
}

unsigned long long sizeofLZ4StateMemory(int method) {
  if (method == LZ4) return static_cast<unsigned long long>(LZ4_sizeofState());
  if (method == LZ4_HIGH) return static_cast<unsigned long long>(LZ4_sizeofStateHC());
  return 0;
}

std::optional<BlockSizes> blockSizes(std::span<unsigned char const> bytes) {
  if (bytes.empty()) return {};
  Layout const layout(bytes[0]);
  if (layout.headerSize() > bytes.size()) return {};
  BlockSizes const sizes = layout.blockSizes(bytes.data());
  if (sizes.stored > bytes.size() || sizes.raw > sizes.stored * LZMA_MAX_RATIO) return {};
  return sizes;
}

}  // namespace pxg::geometry::compression
