#pragma once

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Allocates chunks of memory that start at a multiple of the alignment, which is a power of two.
/// Sizes are rounded up to a multiple of the alignment, too.
class SHAPEKERNEL_EXPORT AlignedMemAlloc {
 public:
  constexpr explicit AlignedMemAlloc(unsigned long long alignment)
      : m_alignment(alignment), m_mask(alignment - 1) {}

  unsigned long long alignemnt() const { return m_alignment; }
  unsigned long long alignemntMask() const { return m_mask; }

  /// Allocates a chunk of at least `size` bytes. Returns null when there is not enough memory.
  void* aquireChunk(unsigned long long size);
  /// Allocates a new chunk, copies the first `copyBytes` bytes of the old chunk into it and frees
  /// the old one. Returns null when there is not enough memory; the old chunk then stays as it is.
  void* aquireCopyAndReturnChunk(unsigned long long newSize, unsigned long long oldSize,
                                 void* oldChunk, unsigned long long copyBytes);
  void returnChunk(unsigned long long size, void* chunk);

 private:
  unsigned long long m_alignment;
  unsigned long long m_mask;
};

}  // namespace pxg::geometry
