// The compressed form of a chunk's payload: blocks of 512 KB that are packed and unpacked side by
// side, on all processors.

#pragma once

#include <span>
#include <vector>

namespace pxg::geometry::serialization {

/// False when a block doesn't get smaller, so that the payload is better stored as it is. An empty
/// block never does, and every payload of a whole number of blocks ends in one.
bool compressChunkPayload(std::vector<unsigned char>& out, std::span<unsigned char const> payload);

/// Safe on any bytes. On false, out is empty.
bool uncompressChunkPayload(std::vector<unsigned char>& out,
                            std::span<unsigned char const> blockForm);

}  // namespace pxg::geometry::serialization
