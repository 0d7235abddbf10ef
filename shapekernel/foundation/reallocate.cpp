#include "shapekernel/foundation/reallocate.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "shapekernel/foundation/platform.h"

namespace pxg::geometry {

void* reallocate(void* memory, std::size_t size, std::size_t newSize) {
  // Allocators lock what a thread owns before they resize it. Each thread takes and frees small
  // pieces without a lock.
  constexpr std::size_t SMALL = 1024, LARGE = std::size_t(4) << 20;
  if (memory && size <= SMALL && newSize <= SMALL) {
    void* const moved = std::malloc(newSize);
    if (!moved) return nullptr;
    std::memcpy(moved, memory, std::min(size, newSize));
    std::free(memory);
    return moved;
  }
  void* const grown = std::realloc(memory, newSize);
  if (grown && newSize >= LARGE) platform::preferLargePages(grown, newSize);
  return grown;
}

}  // namespace pxg::geometry
