// Computes the checksum with tables, eight bytes at a time.
//
// Each byte is taken as a signed number. For a byte below 0 the sign extension XORs 0xFFFFFF00 into
// the CRC register; for all other bytes it changes nothing. A CRC is linear, so the effect of the
// sign extensions can be computed separately and XORed in at the end of each word of eight bytes.
// The table SIGNS holds this effect for every combination of signs in a word.
//
// Processors with carry-less multiplication take 64 bytes at a time, about as fast as memory
// delivers them. In that version, the sign extension of a byte is XORed into the three bytes behind
// it.

#include "shapekernel/foundation/checksum.h"

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

static_assert(std::endian::native == std::endian::little);

namespace pxg::geometry {

namespace {

using Table = std::array<std::uint32_t, 256>;

constexpr std::uint32_t POLYNOMIAL = 0xEDB88320;

/// SLICES[k][b] is the CRC register after the byte b and k zero bytes, starting from 0.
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

/// The effect that the sign extensions in a word of eight bytes have on the CRC register. It must
/// be XORed into the register after the word. Bit i of the index is set when byte i of the word is
/// negative.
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

/// Collects the top bits of the eight bytes of a word. Bit i of the result comes from byte i.
std::uint64_t topBits(std::uint64_t word) {
  return ((word & 0x8080808080808080) >> 7) * 0x0102040810204080 >> 56;
}

/// Returns the CRC register after eight more bytes, where r is the register before them. Computes
/// the common CRC, without the sign extensions of negative bytes.
std::uint32_t fold(std::uint32_t r, std::uint64_t word) {
  std::uint64_t const x = word ^ r;
  r = 0;
  for (int i = 0; i < 8; ++i) r ^= SLICES[7 - i][x >> 8 * i & 255];
  return r;
}

#if defined(__x86_64__)

#define CARRYLESS [[gnu::target("pclmul,sse4.1")]]

bool const HAS_CARRYLESS = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");

/// XORs the sign extension of each negative byte into the three bytes behind it, which can lie in
/// the next block. `signs` tells which bytes are negative: on entry those of the previous block, on
/// return those of this block.
CARRYLESS __m128i withSigns(__m128i block, __m128i& signs) {
  __m128i const before = signs;
  signs = _mm_cmpgt_epi8(_mm_setzero_si128(), block);
  block = _mm_xor_si128(block, _mm_alignr_epi8(signs, before, 15));
  block = _mm_xor_si128(block, _mm_alignr_epi8(signs, before, 14));
  return _mm_xor_si128(block, _mm_alignr_epi8(signs, before, 13));
}

/// Multiplies a block by a power of x, which moves it forward to the position of a later block in
/// the data. Returns the XOR of the result and the later block. `distance` holds the factors for
/// the two halves of the block.
CARRYLESS __m128i foldInto(__m128i later, __m128i block, __m128i distance) {
  __m128i const low = _mm_clmulepi64_si128(block, distance, 0x00);
  return _mm_xor_si128(later, _mm_xor_si128(low, _mm_clmulepi64_si128(block, distance, 0x11)));
}

/// Computes the checksum of all whole groups of 64 bytes. Returns the new CRC register and moves
/// `data` and `size` on to the bytes that are left.
CARRYLESS std::uint32_t foldBy64(std::uint32_t r, char const*& data, unsigned long long& size) {
  // Powers of x modulo the polynomial. They move the two halves of a block forward by 64 and by 16
  // bytes.
  __m128i const over64 = _mm_set_epi64x(0x1C6E41596, 0x154442BD4);
  __m128i const over16 = _mm_set_epi64x(0x0CCAA009E, 0x1751997D0);
  __m128i sums[4] = {}, signs = {};
  // The old register is XORed into the first four bytes of the data.
  __m128i start = _mm_cvtsi32_si128(static_cast<int>(r));
  for (; size >= 64; size -= 64) {
    for (__m128i& sum : sums) {
      __m128i const block = _mm_loadu_si128(reinterpret_cast<__m128i const*>(data));
      sum = foldInto(_mm_xor_si128(withSigns(block, signs), start), sum, over64);
      start = _mm_setzero_si128();
      data += 16;
    }
  }
  for (int i = 1; i < 4; ++i) sums[i] = foldInto(sums[i], sums[i - 1], over16);
  r = fold(fold(0, _mm_extract_epi64(sums[3], 0)), _mm_extract_epi64(sums[3], 1));
  // The sign extensions of the last three bytes must be XORed into the bytes behind this data. XORs
  // them into the register instead. This has the same effect, because the register will be XORed
  // with those bytes.
  return r ^ static_cast<std::uint32_t>(_mm_cvtsi128_si32(withSigns(__m128i{}, signs)));
}

#else

constexpr bool HAS_CARRYLESS = false;
std::uint32_t foldBy64(std::uint32_t r, char const*&, unsigned long long&) { return r; }

#endif

}  // namespace

unsigned int crc32(unsigned int crc, char const* data, unsigned long long size) {
  std::uint32_t r = ~crc;
  if (size >= 64 && HAS_CARRYLESS) r = foldBy64(r, data, size);
  for (; size >= 8; size -= 8, data += 8) {
    std::uint64_t word;
    std::memcpy(&word, data, 8);
    r = fold(r, word) ^ SIGNS[topBits(word)];
  }
  for (; size; --size, ++data) {
    auto const byte = static_cast<unsigned char>(*data);
    r = SLICES[0][(r ^ byte) & 255] ^ r >> 8 ^ (byte & 0x80 ? 0xFFFFFF : 0);
  }
  return ~r;
}

}  // namespace pxg::geometry
