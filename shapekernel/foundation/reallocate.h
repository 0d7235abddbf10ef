#pragma once

#include <cstddef>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Like std::realloc, but has the system back large memory by large pages.
SHAPEKERNEL_EXPORT void* reallocate(void* memory, std::size_t size);

}  // namespace pxg::geometry
