#pragma once

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// Adds bytes to a running checksum and returns the new one. The first call takes 0 as `crc`. Two
/// calls for two blocks give the same result as one call for both blocks together.
///
/// This is the common CRC-32 with one difference: each byte is taken as a signed number. It can't
/// be changed, because every file that the library has written contains such checksums.
SHAPEKERNEL_EXPORT unsigned int crc32(unsigned int crc, char const* data, unsigned long long size);

}  // namespace pxg::geometry
