// Blocks: the compressed data that a host application stores for bodies and wire sets.
//
// A block of one chunk consists of the header of the chunk (see packed_block.h) and its compressed
// bytes. A block of many chunks begins with the number 1 and the number of chunks. Then follow all
// headers, then the compressed bytes of all chunks.
//
// If compression would not make a chunk smaller, it is stored uncompressed, with one extra byte at
// the end. Readers recognise it by its stored size, which is one more than the size of the data.

#pragma once

#include <cstddef>
#include <span>

#include "shapekernel/foundation/array.h"

namespace pxg::geometry {

enum class BlockForm {
  ONE_CHUNK,
  MANY_CHUNKS,  // several chunks, compressed and decompressed on all processors
  ONE_STREAM,   // one chunk that is always compressed, even if it becomes larger
};

/// A view of one block. It checks all sizes that are stored in the block against the number of
/// bytes that are really there.
class StoredBlock {
 public:
  StoredBlock(std::span<unsigned char const> bytes, BlockForm form);
  /// Creates a view of a block whose length the caller doesn't know. The length is taken from the
  /// block itself, which must be complete. Null means no block.
  static StoredBlock ofUnknownLength(unsigned char const* bytes, BlockForm form);

  /// Returns the number of bytes that the block takes.
  std::size_t size() const;
  /// Returns the size of the data after decompression, or 0 for a damaged block.
  std::size_t payloadSize() const { return m_isWhole ? m_payloadSize : 0; }
  /// Returns the version, which is the first integer of the data, or 0 if there is none.
  /// Decompresses only the first bytes.
  int version() const;
  /// Decompresses the data. Returns false if the block is damaged or empty; `payload` is empty
  /// then.
  bool unpack(Array<unsigned char>& payload) const;

  /// Returns whether a payload of this size can be stored in a single chunk. The header of a chunk
  /// has only 32 bits for each size.
  static bool fitsIntoOneChunk(std::size_t payloadSize, BlockForm form);
  /// Compresses data to a block. Returns an empty array if the payload is empty or too large for
  /// the form.
  static Array<unsigned char> pack(std::span<unsigned char const> payload, BlockForm form);

 private:
  bool isPlainCopy(unsigned char const* header) const;

  std::span<unsigned char const> m_bytes;
  BlockForm m_form;
  std::size_t m_numChunks = 0;
  unsigned char const* m_headers = nullptr;
  std::size_t m_size = 0;  // size of the block according to its headers
  std::size_t m_payloadSize = 0;
  bool m_isWhole = false;
};

}  // namespace pxg::geometry
