#pragma once

#include <cstddef>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Like std::realloc, for memory whose size is known: small pieces don't wait for the thread that
/// allocated them, and the system backs large ones by large pages.
SHAPEKERNEL_EXPORT void* reallocate(void* memory, std::size_t size, std::size_t newSize);

}  // namespace pxg::geometry
