#pragma once

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Folds the bytes into a running checksum that starts at 0. Calls chain: folding a and then b is
/// the same as folding both at once.
///
/// This is the common CRC-32 but for one thing: each byte enters as a signed number. Every file
/// that the library has written depends on it.
SHAPEKERNEL_EXPORT unsigned int crc32(unsigned int crc, char const* data, unsigned long long size);

}  // namespace pxg::geometry
