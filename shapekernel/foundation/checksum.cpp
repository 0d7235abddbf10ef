// Eight bytes at a time, by tables.
//
// The sign extension of a byte only adds 0xFFFFFF00 to the register where its top bit is set.
// Folding is linear, so these additions can be worked out apart: one more table, indexed by the
// eight top bits of a word, holds what they come to at the end of the word.

#include "shapekernel/foundation/checksum.h"

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

namespace pxg::geometry {

namespace {

using Table = std::array<std::uint32_t, 256>;

constexpr std::uint32_t POLYNOMIAL = 0xEDB88320;

/// SLICES[k][b]: the byte b followed by k zero bytes.
constexpr std::array<Table, 8> SLICES = [] {
  std::array<Table, 8> slices{};
  for (std::uint32_t b = 0; b < 256; ++b) {
    std::uint32_t r = b;
    for (int i = 0; i < 8; ++i) r = r & 1 ? r >> 1 ^ POLYNOMIAL : r >> 1;
    slices[0][b] = r;
  }
  for (int k = 1; k < 8; ++k) {
    for (int b = 0; b < 256; ++b) {
      std::uint32_t const r = slices[k - 1][b];
      slices[k][b] = r >> 8 ^ slices[0][r & 255];
    }
  }
  return slices;
}();

/// SIGNS[bits]: what the sign extensions of the bytes marked in bits add at the end of their word.
constexpr Table SIGNS = [] {
  Table byPosition{}, signs{};
  for (int i = 0; i < 8; ++i) {
    std::uint32_t r = 0xFFFFFF00;
    for (int zeros = 0; zeros < 8 - i; ++zeros) r = r >> 8 ^ SLICES[0][r & 255];
    byPosition[i] = r;
  }
  for (int bits = 0; bits < 256; ++bits) {
    for (int i = 0; i < 8; ++i) signs[bits] ^= bits >> i & 1 ? byPosition[i] : 0;
  }
  return signs;
}();

/// The top bits of the eight bytes, the first byte's lowest.
std::uint64_t topBits(std::uint64_t word) {
  return ((word & 0x8080808080808080) >> 7) * 0x0102040810204080 >> 56;
}

}  // namespace

unsigned int crc32(unsigned int crc, char const* data, unsigned long long size) {
  std::uint32_t r = ~crc;
  for (; size >= 8; size -= 8, data += 8) {
    std::uint64_t word;
    std::memcpy(&word, data, 8);
    std::uint64_t const x = word ^ r;
    r = SIGNS[topBits(word)];
    for (int i = 0; i < 8; ++i) r ^= SLICES[7 - i][x >> 8 * i & 255];
  }
  for (; size; --size, ++data) {
    auto const byte = static_cast<unsigned char>(*data);
    r = SLICES[0][(r ^ byte) & 255] ^ r >> 8 ^ (byte & 0x80 ? 0xFFFFFF : 0);
  }
  return ~r;
}

}  // namespace pxg::geometry
