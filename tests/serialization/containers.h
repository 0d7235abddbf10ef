// Helpers for tests of containers: each chunk stores a single text.

#pragma once

#include <optional>
#include <random>
#include <string>
#include <vector>

#include "shapekernel/foundation/zyl_string.h"
#include "shapekernel/serialization/container.h"

using namespace pxg::geometry;
using namespace pxg::geometry::serialization;

inline constexpr VrnUuid TEXT("11111111111111111111111111111111");
inline constexpr VrnUuid NOTE("12121212121212121212121212121212");
// Must stay smaller than B, because tests rely on this order for sorted dependencies and for the
// smallest known chunk.
inline constexpr VrnUuid A("0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A");
inline constexpr VrnUuid B("B0B0B0B0B0B0B0B0B0B0B0B0B0B0B0B0");

constexpr std::size_t FILE_HEADER_SIZE = 108;
// Without dependencies. Each dependency adds 20 bytes before the checksum that ends the header.
constexpr std::size_t CHUNK_HEADER_SIZE = 73;

// Starts from the same seed in every call, so a short result is the beginning of a longer one.
inline std::string randomBytes(std::size_t size) {
  std::mt19937 random(1);
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random() >> 24);
  return bytes;
}

/// Returns a text that all compression methods make smaller, but not tiny.
inline std::string someText(std::size_t size) {
  // The last word is cut to reach the exact size: a size of 10 gives "vertex 0ve".
  std::string text;
  for (unsigned int i = 0; text.size() < size; ++i) text += "vertex " + std::to_string(i * i);
  text.resize(size);
  return text;
}

// Serializing updates the checksum that is then passed on to close the chunk.
inline bool store(OutputBuffer& out, VrnUuid const& type, VrnUuid const& id,
                  std::string const& text, bool compress = false,
                  std::vector<VrnUuid> const& dependencies = {}) {
  if (!out.openChunk(type, id, dependencies)) return false;
  unsigned int crc = 0;
  ZYLString(text.data(), static_cast<int>(text.size())).serialize(crc, out.streamBuffer());
  return out.closeChunk(crc, compress);
}

// A null id selects the first chunk of the type. When closing is refused, the text is dropped and
// the chunk stays open, so later calls with this reader fail too.
inline std::optional<std::string> restore(InputBuffer& in, VrnUuid const& type,
                                          VrnUuid const& id = {}) {
  if (!in.openChunk(type, id)) return {};
  unsigned int crc = 0;
  ZYLString text;
  text.deserialize(crc, in.streamBuffer());
  if (!in.closeChunk(crc)) return {};
  return text.nativeString();
}
