#include "shapekernel/foundation/reallocate.h"

#include <cstdlib>

#include "shapekernel/foundation/platform.h"

namespace pxg::geometry {

void* reallocate(void* memory, std::size_t size) {
  void* const grown = std::realloc(memory, size);
  if (grown && size >= std::size_t(4) << 20) platform::preferLargePages(grown, size);
  return grown;
}

}  // namespace pxg::geometry
