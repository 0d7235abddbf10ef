// Packs a byte buffer into one block that knows how it was packed.
//
// Made for many small buffers on many threads at once: the caller chooses where blocks are
// allocated and may keep the work areas from call to call.

#pragma once

#include <optional>
#include <span>
#include <vector>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry::compression {

enum Method : int { STORED = 0, LZ4 = 1, LZ4_HIGH = 2, LZMA = 3 };

/// Memory for size bytes, owned by the caller, or null.
using Allocator = void* (*)(void* context, unsigned long long size);

/// The block, in memory from one call of the allocator; null on a wrong argument or when the input
/// doesn't fit into 32 chunks of less than 4 GB. What doesn't get smaller is stored as it is.
///
/// Inputs of 64 KB and more are cut into chunks of chunkSize, each packed on its own. The scratch
/// vector and the LZ4 state may be null; the state has sizeofLZ4StateMemory bytes, aligned to 8.
SHAPEKERNEL_EXPORT void* compress(int method, void* allocationContext, Allocator allocate,
                                  void const* source, unsigned long long size,
                                  std::vector<unsigned char>* scratch, void* lz4State,
                                  unsigned long long chunkSize);

/// The raw bytes, in memory from the allocator. When the block is damaged, the allocator is called
/// again with size 0 and the result is null.
///
/// The sizes in the block are trusted: check blocks from outside with blockSizes first.
SHAPEKERNEL_EXPORT void* uncompress(void* allocationContext, Allocator allocate, void const* block);

/// Adds the sizes of the block and of its raw bytes to the totals. The result is the ratio of the
/// two without the block's header, and -1 for a null block.
SHAPEKERNEL_EXPORT double compressionRate(void const* block, unsigned long long& compressedTotal,
                                          unsigned long long& uncompressedTotal);

/// Bytes of the work area that the method can reuse; 0 for methods without one.
SHAPEKERNEL_EXPORT unsigned long long sizeofLZ4StateMemory(int method);

struct BlockSizes {
  unsigned long long raw = 0;
  unsigned long long stored = 0;  // with the header
};

/// The sizes of the block that the bytes begin with, or nothing when it doesn't lie within them.
/// Compare the raw size with the memory at hand; uncompress is then safe, whatever the bytes hold.
std::optional<BlockSizes> blockSizes(std::span<unsigned char const> bytes);

}  // namespace pxg::geometry::compression
