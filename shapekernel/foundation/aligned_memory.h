#pragma once

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Hands out chunks of memory that start at a multiple of the alignment, a power of two, and whose
/// sizes are rounded up to one.
class SHAPEKERNEL_EXPORT AlignedMemAlloc {
 public:
  constexpr explicit AlignedMemAlloc(unsigned long long alignment)
      : m_alignment(alignment), m_mask(alignment - 1) {}

  unsigned long long alignemnt() const { return m_alignment; }
  unsigned long long alignemntMask() const { return m_mask; }

  /// Null when there is no memory for it.
  void* aquireChunk(unsigned long long size);
  /// A new chunk that starts with the first bytes of the old one, which is freed. Null when there
  /// is no memory for it; the old chunk then stays.
  void* aquireCopyAndReturnChunk(unsigned long long newSize, unsigned long long oldSize,
                                 void* oldChunk, unsigned long long copyBytes);
  void returnChunk(unsigned long long size, void* chunk);

 private:
  unsigned long long m_alignment;
  unsigned long long m_mask;
};

}  // namespace pxg::geometry
