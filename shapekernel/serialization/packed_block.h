// Blocks of bytes packed by LZMA, each with a header of 13 bytes: the settings of its stream, its
// raw size and its packed size. Chunk payloads and encoded bodies are stored as rows of them.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/serialization/lzma_stream.h"

namespace pxg::geometry::serialization {

/// A payload is cut into blocks of this many raw bytes and a shorter last one.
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

/// Fills the header and as much of the room as the stream takes; false when it doesn't fit.
inline bool packBlock(unsigned char* header, std::span<unsigned char> room,
                      std::span<unsigned char const> raw) {
  auto const packed = lzmaEncode(
      room, std::span<unsigned char, LZMA_PROPERTIES_SIZE>(header, LZMA_PROPERTIES_SIZE), raw);
  if (packed) setBlockSizes(header, raw.size(), *packed);
  return packed.has_value();
}

/// Reads as many packed bytes as the header tells; false unless they fill raw exactly.
inline bool unpackBlock(std::span<unsigned char> raw, unsigned char const* header,
                        unsigned char const* packed) {
  return lzmaDecode(
      raw, std::span<unsigned char const, LZMA_PROPERTIES_SIZE>(header, LZMA_PROPERTIES_SIZE),
      {packed, blockPackedSize(header)});
}

}  // namespace pxg::geometry::serialization
