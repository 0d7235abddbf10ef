// Raw LZMA streams, all with the same fast settings and a dictionary of 4 KB.
//
// Working memory is kept for each thread, so many small streams cost no allocation.

#pragma once

#include <cstddef>
#include <optional>
#include <span>

namespace pxg::geometry {

/// A stream begins with no size and ends with no mark: the sizes and these bytes, which tell the
/// decoder the settings, are kept beside it.
inline constexpr std::size_t LZMA_PROPERTIES_SIZE = 5;

/// No byte of a stream stands for more raw bytes than this. Sizes from outside that claim more are
/// wrong.
inline constexpr std::size_t LZMA_MAX_RATIO = 8192;

/// The number of bytes written, or nothing when they don't fit into packed.
std::optional<std::size_t> lzmaEncode(std::span<unsigned char> packed,
                                      std::span<unsigned char, LZMA_PROPERTIES_SIZE> properties,
                                      std::span<unsigned char const> raw);

/// False unless the stream fills raw exactly. Safe on any bytes.
bool lzmaDecode(std::span<unsigned char> raw,
                std::span<unsigned char const, LZMA_PROPERTIES_SIZE> properties,
                std::span<unsigned char const> packed);

}  // namespace pxg::geometry
