// Blocks: the packed payloads that hosts store for bodies and wire sets.
//
// A block of one chunk is the chunk's header (packed_block.h) and its packed bytes. A block of many
// chunks begins with the number 1 and the number of chunks; all headers follow, then all packed
// bytes. A chunk that would not get smaller is kept as a plain copy, which its size gives away: one
// byte more than the payload.

#pragma once

#include <cstddef>
#include <span>

#include "shapekernel/foundation/array.h"

namespace pxg::geometry {

enum class BlockForm {
  ONE_CHUNK,
  MANY_CHUNKS,  // packed and unpacked side by side, on all processors
  ONE_STREAM,   // one chunk that is never a plain copy, even if it grows
};

/// A view of one block. It believes none of the sizes that the block tells before they fit into the
/// bytes that are there.
class StoredBlock {
 public:
  StoredBlock(std::span<unsigned char const> bytes, BlockForm form);
  /// Where nobody knows the length, it is the one that the block tells. Null is no block.
  static StoredBlock ofUnknownLength(unsigned char const* bytes, BlockForm form);

  /// Of the block within its bytes.
  std::size_t size() const;
  /// 0 for a damaged block.
  std::size_t payloadSize() const { return m_isWhole ? m_payloadSize : 0; }
  /// The number at the start of the payload, 0 when there is none. Unpacks no more than that.
  int version() const;
  /// False when nothing comes out; the payload is empty then.
  bool unpack(Array<unsigned char>& payload) const;

  /// Whether the header of one chunk can tell its sizes.
  static bool fitsIntoOneChunk(std::size_t payloadSize, BlockForm form);
  /// Nothing for an empty payload, and for one that doesn't fit into the form.
  static Array<unsigned char> pack(std::span<unsigned char const> payload, BlockForm form);

 private:
  bool isPlainCopy(unsigned char const* header) const;

  std::span<unsigned char const> m_bytes;
  BlockForm m_form;
  std::size_t m_numChunks = 0;
  unsigned char const* m_headers = nullptr;
  std::size_t m_size = 0;  // as the block tells it
  std::size_t m_payloadSize = 0;
  bool m_isWhole = false;
};

}  // namespace pxg::geometry
