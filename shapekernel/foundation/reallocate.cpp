#include "shapekernel/foundation/reallocate.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "shapekernel/foundation/platform.h"

namespace pxg::geometry {

namespace {

/// Copies the old memory into the new one, frees the old memory and returns the new one. When
/// `moved` is null, the old memory stays.
void* moveTo(void* moved, void* memory, std::size_t size, std::size_t newSize) {
  if (!moved || !memory) return moved;
  std::memcpy(moved, memory, std::min(size, newSize));
  std::free(memory);
  return moved;
}

}  // namespace

void* reallocate(void* memory, std::size_t size, std::size_t newSize) {
  // Copies a small block into a new one, because this is faster than std::realloc. Allocating and
  // freeing small blocks needs no lock, but std::realloc locks the memory pool of the thread that
  // allocated the block.
  constexpr std::size_t SMALL = 1024, LARGE = std::size_t(4) << 20;
  if (memory && size <= SMALL && newSize <= SMALL) {
    return moveTo(std::malloc(newSize), memory, size, newSize);
  }
  if (newSize < LARGE) return std::realloc(memory, newSize);
  if (size >= LARGE) {
    void* const grown = std::realloc(memory, newSize);
    if (grown) platform::preferLargePages(grown, newSize);
    return grown;
  }
  // Rounds the size up to whole large pages. The system would fill an incomplete page with many
  // small ones, which takes longer.
  constexpr std::size_t PAGE = std::size_t(2) << 20;
  if (newSize > -PAGE) return nullptr;
  std::size_t const wholePages = (newSize + PAGE - 1) / PAGE * PAGE;
  void* const grown = std::aligned_alloc(PAGE, wholePages);
  if (grown) platform::preferLargePages(grown, wholePages);
  return moveTo(grown, memory, size, newSize);
}

}  // namespace pxg::geometry
