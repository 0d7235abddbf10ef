// Replaces the two functions by which the library allocates memory: operator new and reallocate.
// These versions can be made to fail.

#include "tests/arrays/failing_allocations.h"

#include <cstdlib>
#include <new>

#include "shapekernel/foundation/platform.h"
#include "shapekernel/foundation/reallocate.h"

int pxg::geometry::allocationsLeft = -1;

namespace {

bool isToFail() {
  using pxg::geometry::allocationsLeft;
  return allocationsLeft >= 0 && allocationsLeft-- == 0;
}

}  // namespace

void* operator new(std::size_t size, std::nothrow_t const&) noexcept {
  return isToFail() ? nullptr : std::malloc(size ? size : 1);
}
void* operator new(std::size_t size) {
  void* const memory = operator new(size, std::nothrow);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

void* pxg::geometry::reallocate(void* memory, std::size_t, std::size_t newSize) {
  void* const grown = isToFail() ? nullptr : std::realloc(memory, newSize);
  if (grown && newSize >= std::size_t(4) << 20) platform::preferLargePages(grown, newSize);
  return grown;
}
