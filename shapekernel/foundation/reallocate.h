#pragma once

#include <cstddef>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Changes the size of a block of memory, like std::realloc. It is faster, because the caller tells
/// the old size: small blocks are copied without any lock, and blocks of 4 MiB and more get large
/// memory pages. Returns null when there is not enough memory; the old block then stays.
SHAPEKERNEL_EXPORT void* reallocate(void* memory, std::size_t size, std::size_t newSize);

}  // namespace pxg::geometry
