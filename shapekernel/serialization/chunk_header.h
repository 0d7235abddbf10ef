#pragma once

#include <iosfwd>
#include <set>

#include "shapekernel/foundation/uuid.h"

namespace pxg::geometry::serialization {

/// An offset that stands for "no chunk".
inline constexpr unsigned long long NOWHERE = ~0ull;

/// The header that a container stores in front of the payload of each chunk.
struct ChunkHeader {
  VrnUuid type;
  VrnUuid id;
  std::set<VrnUuid> dependencies;
  /// The range of the payload in the container: the offset of its first byte, and the offset behind
  /// its last byte.
  unsigned long long dataStart = NOWHERE;
  unsigned long long dataEnd = NOWHERE;
  unsigned char compressed = 0;
  /// The crc32 checksum of the payload before compression.
  unsigned int payloadChecksum = 0;

  /// Writes the header, followed by its checksum. The number of bytes written depends only on the
  /// number of dependencies, so a header can be overwritten later with its final values.
  void write(std::ostream& out) const;
  /// Reads a header and compares its checksum. Returns false when the header is damaged or
  /// incomplete.
  bool read(std::istream& in);
};

}  // namespace pxg::geometry::serialization
