#include "shapekernel/foundation/platform.h"

#include <sys/random.h>

namespace pxg::geometry::platform {

bool randomBytes(void* bytes, std::size_t size) {
  auto* at = static_cast<char*>(bytes);
  while (size) {
    ssize_t const got = getrandom(at, size, 0);
    if (got <= 0) return false;
    at += got;
    size -= static_cast<std::size_t>(got);
  }
  return true;
}

}  // namespace pxg::geometry::platform
