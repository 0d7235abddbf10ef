/*
 * Turns bytes into Base64 text three at a time, and text back into bytes four characters at a
 * time. The pointer versions do the conversion in a buffer of the caller. The versions for strings
 * and vectors size their container first and then call them. Decoding uses a table computed from
 * the same alphabet that encoding reads.
 */
#include "shapekernel/foundation/base64.h"

#include <array>

namespace pxg::geometry::base64 {

namespace {

constexpr char ALPHABET[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

/// The 6-bit value of each character; -1 for characters outside the alphabet.
constexpr std::array<signed char, 256> VALUES = [] {
  std::array<signed char, 256> values;
  values.fill(-1);
  for (int i = 0; i < 64; ++i) {
    values[static_cast<unsigned char>(ALPHABET[i])] = static_cast<signed char>(i);
  }
  return values;
}();

}  // namespace

bool encode(char* out, unsigned long long capacity, unsigned char const* data,
            unsigned long long n) {
  if (numEncodedBytes(n) > capacity) return false;
  for (unsigned long long i = 0; i < n; i += 3) {
    unsigned long long const left = n - i;
    // Packs three bytes into 24 bits, with zeros for missing ones. The single byte 0x4D gives
    // 0x4D0000, whose first two 6-bit values are 19 and 16, so the text is TQ==.
    unsigned int const group =
        data[i] << 16 | (left > 1 ? data[i + 1] << 8 : 0) | (left > 2 ? data[i + 2] : 0);
    *out++ = ALPHABET[group >> 18];
    *out++ = ALPHABET[group >> 12 & 63];
    *out++ = left > 1 ? ALPHABET[group >> 6 & 63] : '=';
    *out++ = left > 2 ? ALPHABET[group & 63] : '=';
  }
  return true;
}

bool encode(std::string& out, std::vector<unsigned char> const& data) {
  out.resize(numEncodedBytes(data.size()));
  return encode(out.data(), out.size(), data.data(), data.size());
}

bool decode(unsigned char* out, unsigned long long& length, char const* text,
            unsigned long long n) {
  unsigned long long const bytes = n / 4 * 3;
  if (n % 4 != 0 || bytes > length) return false;
  unsigned long long end = n;
  while (end > 0 && text[end - 1] == '=') --end;
  // Rejects a text with too much padding, such as "====". Each '=' makes the decoded result one
  // byte shorter, so the result would get a negative length.
  if (n - end > bytes) return false;

  for (unsigned long long i = 0; i < n; i += 4) {
    int group = 0;
    for (unsigned long long k = i; k < i + 4; ++k) {
      // Padding at the end counts as zero bits. An '=' further forward is looked up like any
      // character, gives -1 and is rejected.
      int const value = k < end ? VALUES[static_cast<unsigned char>(text[k])] : 0;
      // Earlier groups are already in the output here, but `length` is unchanged.
      if (value < 0) return false;
      group = group << 6 | value;
    }
    *out++ = static_cast<unsigned char>(group >> 16);
    *out++ = static_cast<unsigned char>(group >> 8);
    *out++ = static_cast<unsigned char>(group);
  }
  // For TQ== this is 3 - 2 = 1, although the loop wrote three bytes.
  length = bytes - (n - end);
  return true;
}

bool decode(std::vector<unsigned char>& out, std::string const& text) {
  if (text.size() % 4 != 0) return false;
  out.resize(text.size() / 4 * 3);
  unsigned long long length = out.size();
  if (!decode(out.data(), length, text.data(), text.size())) return false;
  out.resize(length);
  return true;
}

}  // namespace pxg::geometry::base64
