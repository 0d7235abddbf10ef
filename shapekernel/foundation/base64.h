#pragma once

#include <string>
#include <vector>

#include "shapekernel/foundation/export.h"

/// Converts bytes to Base64 text and back, in the standard alphabet with '=' as padding.
namespace pxg::geometry::base64 {

/// The number of characters in the Base64 text of n bytes.
constexpr unsigned long long numEncodedBytes(unsigned long long n) { return (n + 2) / 3 * 4; }
/// The number of bytes that n characters of text can decode to at most. An output buffer of this
/// size is always large enough.
constexpr unsigned long long maxNumDecodedBytes(unsigned long long n) { return (n + 3) / 4 * 3; }

/// Writes the Base64 text of n bytes to `out`, without a terminating zero. Returns false when the
/// text is longer than `capacity`.
SHAPEKERNEL_EXPORT bool encode(char* out, unsigned long long capacity, unsigned char const* data,
                               unsigned long long n);
SHAPEKERNEL_EXPORT bool encode(std::string& out, std::vector<unsigned char> const& data);

/// Decodes n characters of text. On entry `length` is the capacity of `out`, which must be 3 bytes
/// for every 4 characters, padding included. On return it is the number of decoded bytes. Returns
/// false when the capacity is too small or the text is not Base64.
SHAPEKERNEL_EXPORT bool decode(unsigned char* out, unsigned long long& length, char const* text,
                               unsigned long long n);
SHAPEKERNEL_EXPORT bool decode(std::vector<unsigned char>& out, std::string const& text);

}  // namespace pxg::geometry::base64
