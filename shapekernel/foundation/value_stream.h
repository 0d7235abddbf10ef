// Values on byte streams: as they lie in memory, little-endian, each byte folded into a checksum.

#pragma once

#include <cstddef>
#include <istream>
#include <ostream>
#include <span>
#include <type_traits>

#include "shapekernel/foundation/checksum.h"

namespace pxg::geometry {

template <typename T, std::size_t N>
void writeWithCrc(unsigned int& crc, std::ostream& out, std::span<T, N> values) {
  static_assert(std::is_trivially_copyable_v<T>);
  auto const* const bytes = reinterpret_cast<char const*>(values.data());
  crc = crc32(crc, bytes, values.size_bytes());
  out.write(bytes, static_cast<std::streamsize>(values.size_bytes()));
}

template <typename T>
void writeWithCrc(unsigned int& crc, std::ostream& out, T const& value) {
  writeWithCrc(crc, out, std::span<T const>(&value, 1));
}

/// Bytes that the stream no longer has stay as they are, and are folded as such: set a value to
/// what no file can hold before reading it.
template <typename T, std::size_t N>
void readWithCrc(unsigned int& crc, std::istream& in, std::span<T, N> values) {
  static_assert(std::is_trivially_copyable_v<T>);
  auto* const bytes = reinterpret_cast<char*>(values.data());
  in.read(bytes, static_cast<std::streamsize>(values.size_bytes()));
  crc = crc32(crc, bytes, values.size_bytes());
}

template <typename T>
void readWithCrc(unsigned int& crc, std::istream& in, T& value) {
  readWithCrc(crc, in, std::span<T>(&value, 1));
}

/// The preset comes back when the stream has no more.
template <typename T>
T readValue(unsigned int& crc, std::istream& in, T preset = T()) {
  readWithCrc(crc, in, preset);
  return preset;
}

/// What a size that was read can be held against before memory is taken for it; 0 when the stream
/// has failed or can't tell.
inline unsigned long long bytesLeft(std::istream& in) {
  if (!in.good()) return 0;
  std::streamoff const here = in.tellg();
  in.seekg(0, std::ios::end);
  std::streamoff const end = in.tellg();
  in.seekg(here);
  return in.good() && here <= end ? static_cast<unsigned long long>(end - here) : 0;
}

}  // namespace pxg::geometry
