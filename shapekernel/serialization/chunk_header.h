#pragma once

#include <iosfwd>
#include <set>

#include "shapekernel/foundation/uuid.h"

namespace pxg::geometry::serialization {

/// An offset that no chunk has.
inline constexpr unsigned long long NOWHERE = ~0ull;

/// What a container says about a chunk, in front of its payload.
struct ChunkHeader {
  VrnUuid type;
  VrnUuid id;
  std::set<VrnUuid> dependencies;
  /// Where the payload lies in the container: its first byte, and the one behind its last.
  unsigned long long dataStart = NOWHERE;
  unsigned long long dataEnd = NOWHERE;
  unsigned char compressed = 0;
  /// Over the payload before it was compressed.
  unsigned int payloadChecksum = 0;

  /// The header and its checksum. The length depends on the number of dependencies alone.
  void write(std::ostream& out) const;
  /// False when the stream holds no sound header.
  bool read(std::istream& in);
};

}  // namespace pxg::geometry::serialization
