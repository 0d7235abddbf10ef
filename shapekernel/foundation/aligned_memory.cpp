/*
 * Rounds sizes up to a multiple of the alignment, as std::aligned_alloc expects, and releases
 * chunks with std::free.
 */
#include "shapekernel/foundation/aligned_memory.h"

#include <cstdlib>
#include <cstring>

namespace pxg::geometry {

void* AlignedMemAlloc::aquireChunk(unsigned long long size) {
  // With alignment 16, size 20 becomes (20 + 15) & ~15 = 32. Near the largest value the sum wraps
  // around, and the result is smaller than size.
  unsigned long long const rounded = (size + m_mask) & ~m_mask;
  return rounded < size ? nullptr : std::aligned_alloc(m_alignment, rounded);
}

void* AlignedMemAlloc::aquireCopyAndReturnChunk(unsigned long long newSize, unsigned long long,
                                                void* oldChunk, unsigned long long copyBytes) {
  void* const chunk = aquireChunk(newSize);
  if (!chunk) return nullptr;
  if (oldChunk && copyBytes) std::memcpy(chunk, oldChunk, copyBytes);
  std::free(oldChunk);
  return chunk;
}

void AlignedMemAlloc::returnChunk(unsigned long long, void* chunk) { std::free(chunk); }

}  // namespace pxg::geometry
