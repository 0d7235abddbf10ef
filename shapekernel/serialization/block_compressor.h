// Compresses a byte buffer into one block that records its own compression method and sizes.
//
// This is made for many small buffers that are compressed on many threads at once: the caller
// chooses where blocks are allocated, and may reuse the working memory from call to call.

#pragma once

#include <optional>
#include <span>
#include <vector>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry::compression {

enum Method : int { STORED = 0, LZ4 = 1, LZ4_HIGH = 2, LZMA = 3 };

/// A function that returns memory for `size` bytes, or null when there is none. The caller of
/// compress and uncompress owns this memory.
using Allocator = void* (*)(void* context, unsigned long long size);

/// A chunk size with which only inputs of more than 2 GB are cut into several chunks.
inline constexpr unsigned long long IN_ONE_CHUNK = 0x80000000;

/// Compresses `size` bytes into one block and returns it, in memory from a single call of the
/// allocator. Data that doesn't get smaller is stored uncompressed. Returns null when an argument
/// is invalid, when there is no memory, or when the input needs more than 32 chunks or a chunk of 4
/// GB or more.
///
/// An input of 64 KB or more is cut into chunks of `chunkSize` bytes, each compressed
/// independently. `scratch` and `lz4State` are working memory that the caller can reuse, and may be
/// null. `lz4State` must have sizeofLZ4StateMemory(method) bytes and be aligned to 8 bytes.
SHAPEKERNEL_EXPORT void* compress(int method, void* allocationContext, Allocator allocate,
                                  void const* source, unsigned long long size,
                                  std::vector<unsigned char>* scratch, void* lz4State,
                                  unsigned long long chunkSize);

/// Unpacks a block and returns its raw bytes, in memory from the allocator. When the packed data is
/// damaged, the function calls the allocator again with size 0, so that it can free the memory, and
/// returns null.
///
/// The sizes in the header of the block are not checked. Check blocks from an untrusted source with
/// blockSizes first.
SHAPEKERNEL_EXPORT void* uncompress(void* allocationContext, Allocator allocate, void const* block);

/// Adds the size of the block to `compressedTotal` and the size of its raw bytes to
/// `uncompressedTotal`. Returns the ratio of compressed to raw size, not counting the block's
/// header, or -1 for a null block.
SHAPEKERNEL_EXPORT double compressionRate(void const* block, unsigned long long& compressedTotal,
                                          unsigned long long& uncompressedTotal);

/// Returns the size in bytes of the working memory that compress can reuse for this method, or 0
/// when the method needs none.
SHAPEKERNEL_EXPORT unsigned long long sizeofLZ4StateMemory(int method);

struct BlockSizes {
  unsigned long long raw = 0;
  unsigned long long stored = 0;  // size of the whole block in bytes, including its header
};

/// Returns the sizes of the block at the start of `bytes`, or nothing when the block would reach
/// beyond the end of `bytes` or claims an impossible compression ratio.
///
/// After this check, uncompress is safe for any content. The caller should still compare the raw
/// size with the available memory.
std::optional<BlockSizes> blockSizes(std::span<unsigned char const> bytes);

}  // namespace pxg::geometry::compression
