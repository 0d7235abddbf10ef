#include "shapekernel/foundation/reallocate.h"

#include <cstdlib>

#ifdef __linux__
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#endif

namespace pxg::geometry {

void* reallocate(void* memory, std::size_t size) {
  void* const grown = std::realloc(memory, size);
#ifdef __linux__
  if (grown && size >= std::size_t(4) << 20) {
    static auto const pageSize = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));
    std::uintptr_t const begin = reinterpret_cast<std::uintptr_t>(grown) & -pageSize;
    std::uintptr_t const end = reinterpret_cast<std::uintptr_t>(grown) + size;
    // Only a hint: a system without large pages refuses it.
    madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
  }
#endif
  return grown;
}

}  // namespace pxg::geometry
