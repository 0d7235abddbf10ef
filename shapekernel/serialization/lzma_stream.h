// Compresses and uncompresses raw LZMA streams. The encoder uses fast settings and a dictionary of
// 4 KB.
//
// Each thread keeps its working memory, so compressing many small streams needs no allocations.

#pragma once

#include <cstddef>
#include <optional>
#include <span>

namespace pxg::geometry {

/// The number of bytes that hold the encoder's settings, called properties. The decoder needs the
/// settings and the sizes, but the stream contains neither. So the caller has to store them
/// separately.
inline constexpr std::size_t LZMA_PROPERTIES_SIZE = 5;

/// An upper limit for the compression ratio: one packed byte never stands for more raw bytes than
/// this. Stored sizes that claim a higher ratio are damaged.
inline constexpr std::size_t LZMA_MAX_RATIO = 8192;

/// Compresses `raw` into `packed` and writes the encoder's settings to `properties`. Returns the
/// number of packed bytes, or nothing when they don't fit into `packed`.
std::optional<std::size_t> lzmaEncode(std::span<unsigned char> packed,
                                      std::span<unsigned char, LZMA_PROPERTIES_SIZE> properties,
                                      std::span<unsigned char const> raw);

/// Uncompresses `packed` into `raw`. Returns false unless the stream yields exactly `raw.size()`
/// bytes. Safe for any input.
bool lzmaDecode(std::span<unsigned char> raw,
                std::span<unsigned char const, LZMA_PROPERTIES_SIZE> properties,
                std::span<unsigned char const> packed);

}  // namespace pxg::geometry
