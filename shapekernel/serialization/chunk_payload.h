// Compresses and uncompresses the payload of a chunk. The payload is cut into blocks of 512 KB,
// which are processed in parallel on all processors.

#pragma once

#include <span>

#include "shapekernel/serialization/byte_array.h"

namespace pxg::geometry::serialization {

/// Compresses the payload into `out`. Returns false when one of the blocks doesn't get smaller; the
/// payload should then be stored uncompressed.
///
/// A payload whose size is a multiple of 512 KB is never compressed: it counts as ending in an
/// empty block, which can't get smaller.
bool compressChunkPayload(ByteArray& out, std::span<unsigned char const> payload);

/// Restores the payload from its compressed form. Returns false, with an empty `out`, when the data
/// is damaged. Safe for any input.
bool uncompressChunkPayload(ByteArray& out, std::span<unsigned char const> blockForm);

}  // namespace pxg::geometry::serialization
