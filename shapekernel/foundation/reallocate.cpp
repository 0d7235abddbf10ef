#include "shapekernel/foundation/reallocate.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "shapekernel/foundation/platform.h"

namespace pxg::geometry {

namespace {

/// Gives up the old memory for the new one, if there is any.
void* moveTo(void* moved, void* memory, std::size_t size, std::size_t newSize) {
  if (!moved || !memory) return moved;
  std::memcpy(moved, memory, std::min(size, newSize));
  std::free(memory);
  return moved;
}

}  // namespace

void* reallocate(void* memory, std::size_t size, std::size_t newSize) {
  // Allocators lock what a thread owns before they resize it. Each thread takes and frees small
  // pieces without a lock.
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
  // Whole large pages: the system takes long to hand out the many small ones of a rest.
  constexpr std::size_t PAGE = std::size_t(2) << 20;
  if (newSize > -PAGE) return nullptr;
  std::size_t const wholePages = (newSize + PAGE - 1) / PAGE * PAGE;
  void* const grown = std::aligned_alloc(PAGE, wholePages);
  if (grown) platform::preferLargePages(grown, wholePages);
  return moveTo(grown, memory, size, newSize);
}

}  // namespace pxg::geometry
