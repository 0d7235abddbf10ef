// Writes values to byte streams and reads them back. The bytes are stored as they lie in memory
// (little-endian), and each of them is added to a running checksum.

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

/// Reads values and adds their bytes to the checksum. When the stream ends too early, the remaining
/// bytes of the values stay as they were. So set a value to something that no file contains before
/// reading it; then the end of the stream can be recognised.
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

/// Reads one value. Returns `preset` when the stream has ended.
template <typename T>
T readValue(unsigned int& crc, std::istream& in, T preset = T()) {
  readWithCrc(crc, in, preset);
  return preset;
}

/// Returns the number of bytes between the current position and the end of the stream; 0 when the
/// stream has failed or can't tell. Compare a size that comes from a file with it before allocating
/// memory.
inline unsigned long long bytesLeft(std::istream& in) {
  if (!in.good()) return 0;
  std::streamoff const here = in.tellg();
  in.seekg(0, std::ios::end);
  std::streamoff const end = in.tellg();
  in.seekg(here);
  return in.good() && here <= end ? static_cast<unsigned long long>(end - here) : 0;
}

}  // namespace pxg::geometry
