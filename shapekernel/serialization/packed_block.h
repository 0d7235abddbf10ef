// Blocks of bytes that are compressed with LZMA. Each block has a header of 13 bytes: the
// properties of the LZMA stream, the raw size and the packed size. The compressed payloads of
// chunks consist of such blocks. Bodies and wire sets are stored in such blocks, too.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/serialization/lzma_stream.h"

namespace pxg::geometry::serialization {

/// The number of raw bytes in each block of a payload. The last block is shorter.
inline constexpr std::size_t BLOCK_SIZE = 0x80000;

inline constexpr std::size_t BLOCK_HEADER_SIZE = LZMA_PROPERTIES_SIZE + 2 * sizeof(std::uint32_t);

inline std::size_t blockRawSize(unsigned char const* header) {
  return loadUnaligned<std::uint32_t>(header + LZMA_PROPERTIES_SIZE);
}

inline std::size_t blockPackedSize(unsigned char const* header) {
  return loadUnaligned<std::uint32_t>(header + LZMA_PROPERTIES_SIZE + sizeof(std::uint32_t));
}

inline void setBlockSizes(unsigned char* header, std::size_t rawSize, std::size_t packedSize) {
  storeUnaligned(header + LZMA_PROPERTIES_SIZE, static_cast<std::uint32_t>(rawSize));
  storeUnaligned(header + LZMA_PROPERTIES_SIZE + sizeof(std::uint32_t),
                 static_cast<std::uint32_t>(packedSize));
}

/// Compresses `raw` into `room` and fills in the block header. Returns false when the packed data
/// doesn't fit into `room`.
inline bool packBlock(unsigned char* header, std::span<unsigned char> room,
                      std::span<unsigned char const> raw) {
  auto const packed = lzmaEncode(
      room, std::span<unsigned char, LZMA_PROPERTIES_SIZE>(header, LZMA_PROPERTIES_SIZE), raw);
  if (packed) setBlockSizes(header, raw.size(), *packed);
  return packed.has_value();
}

/// Uncompresses a block into `raw`. The packed size is taken from the header. Returns false unless
/// the stream yields exactly `raw.size()` bytes.
inline bool unpackBlock(std::span<unsigned char> raw, unsigned char const* header,
                        unsigned char const* packed) {
  return lzmaDecode(
      raw, std::span<unsigned char const, LZMA_PROPERTIES_SIZE>(header, LZMA_PROPERTIES_SIZE),
      {packed, blockPackedSize(header)});
}

}  // namespace pxg::geometry::serialization
