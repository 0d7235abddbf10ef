// The compressed form of a chunk's payload: blocks of 512 KB that are packed and unpacked side by
// side, on all processors.

#pragma once

#include <span>

#include "shapekernel/serialization/byte_array.h"

namespace pxg::geometry::serialization {

/// False when a block doesn't get smaller, so that the payload is better stored as it is. An empty
/// block never does, and every payload of a whole number of blocks ends in one.
bool compressChunkPayload(ByteArray& out, std::span<unsigned char const> payload);

/// Safe on any bytes. On false, out is empty.
bool uncompressChunkPayload(ByteArray& out, std::span<unsigned char const> blockForm);

}  // namespace pxg::geometry::serialization
