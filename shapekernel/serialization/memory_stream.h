// A stream whose bytes are in memory. The owner can access the bytes directly, without copying
// them.

#pragma once

#include <algorithm>
#include <cstddef>
#include <iostream>
#include <streambuf>

#include "shapekernel/serialization/byte_array.h"

namespace pxg::geometry::serialization {

/// A stream buffer that reads and writes the same growing array. The read position and the write
/// position are independent.
class MemoryBuffer : public std::streambuf {
 public:
  ByteArray const& bytes() const { return m_bytes; }
  std::size_t readPosition() const { return m_read; }
  std::size_t writePosition() const { return m_write; }

  /// Replaces the content. Reading then starts at the first byte, and writing appends behind the
  /// last one.
  void assign(ByteArray bytes) {
    m_bytes = std::move(bytes);
    m_read = 0;
    m_write = m_bytes.size();
  }

  /// Removes all bytes from the write position on.
  void cut() {
    m_bytes.resize(m_write);
    m_read = std::min(m_read, m_write);
  }

 protected:
  std::streamsize xsputn(char const* from, std::streamsize count) override {
    std::size_t const end = m_write + static_cast<std::size_t>(count);
    if (end > m_bytes.size()) m_bytes.resize(end);
    std::copy_n(reinterpret_cast<unsigned char const*>(from), count, m_bytes.data() + m_write);
    m_write = end;
    return count;
  }

  int_type overflow(int_type c) override {
    if (traits_type::eq_int_type(c, traits_type::eof())) return traits_type::not_eof(c);
    char const byte = traits_type::to_char_type(c);
    xsputn(&byte, 1);
    return c;
  }

  std::streamsize xsgetn(char* to, std::streamsize count) override {
    std::size_t const got = std::min<std::size_t>(count, m_bytes.size() - m_read);
    std::copy_n(m_bytes.data() + m_read, got, reinterpret_cast<unsigned char*>(to));
    m_read += got;
    return static_cast<std::streamsize>(got);
  }

  int_type underflow() override {
    return m_read < m_bytes.size() ? m_bytes.data()[m_read] : traits_type::eof();
  }

  int_type uflow() override {
    return m_read < m_bytes.size() ? m_bytes.data()[m_read++] : traits_type::eof();
  }

  /// Moves the read position back by one byte. Fails at the start of the content, or when `c`
  /// differs from the byte there.
  int_type pbackfail(int_type c) override {
    bool const any = traits_type::eq_int_type(c, traits_type::eof());
    if (m_read == 0 || (!any && c != m_bytes.data()[m_read - 1])) return traits_type::eof();
    return m_bytes.data()[--m_read];
  }

  std::streamsize showmanyc() override {
    return static_cast<std::streamsize>(m_bytes.size() - m_read);
  }

  pos_type seekoff(off_type offset, std::ios::seekdir from, std::ios::openmode which) override {
    bool const reads = which & std::ios::in, writes = which & std::ios::out;
    auto const end = static_cast<off_type>(m_bytes.size());
    off_type position = offset;
    if (from == std::ios::end) position += end;
    if (from == std::ios::cur) {
      if (reads == writes) return pos_type(off_type(-1));
      position += static_cast<off_type>(reads ? m_read : m_write);
    }
    if (position < 0 || position > end) return pos_type(off_type(-1));
    if (reads) m_read = static_cast<std::size_t>(position);
    if (writes) m_write = static_cast<std::size_t>(position);
    return pos_type(position);
  }

  pos_type seekpos(pos_type position, std::ios::openmode which) override {
    return seekoff(off_type(position), std::ios::beg, which);
  }

 private:
  ByteArray m_bytes;
  std::size_t m_read = 0;
  std::size_t m_write = 0;
};

class MemoryStream : public std::iostream {
 public:
  MemoryStream() : std::iostream(nullptr) { rdbuf(&m_buffer); }

  MemoryBuffer& buffer() { return m_buffer; }
  MemoryBuffer const& buffer() const { return m_buffer; }

 private:
  MemoryBuffer m_buffer;
};

}  // namespace pxg::geometry::serialization
