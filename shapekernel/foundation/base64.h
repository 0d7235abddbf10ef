#pragma once

#include <string>
#include <vector>

#include "shapekernel/foundation/export.h"

/// Bytes as text in the standard alphabet, padded with '='.
namespace pxg::geometry::base64 {

/// The length of the text of n bytes.
constexpr unsigned long long numEncodedBytes(unsigned long long n) { return (n + 2) / 3 * 4; }
/// Room enough for decoding n characters.
constexpr unsigned long long maxNumDecodedBytes(unsigned long long n) { return (n + 3) / 4 * 3; }

/// False when the text does not fit into the capacity. Writes no terminator.
SHAPEKERNEL_EXPORT bool encode(char* out, unsigned long long capacity, unsigned char const* data,
                               unsigned long long n);
SHAPEKERNEL_EXPORT bool encode(std::string& out, std::vector<unsigned char> const& data);

/// The length holds the capacity of out and then the number of decoded bytes; it takes three bytes
/// for every four characters, padding included. False when the text is not Base64.
SHAPEKERNEL_EXPORT bool decode(unsigned char* out, unsigned long long& length, char const* text,
                               unsigned long long n);
SHAPEKERNEL_EXPORT bool decode(std::vector<unsigned char>& out, std::string const& text);

}  // namespace pxg::geometry::base64
