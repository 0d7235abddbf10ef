/*
 * Gathers bytes in m_piece and passes them on through writeWithCrc, in the order of the calls. The
 * last piece goes out in the destructor, so the checksum is complete only after that, and both
 * referenced objects must outlive the writer.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

/// Collects many small writes into pieces of 64 KiB. The checksum and the stream are slow for small
/// amounts of data.
class PieceWriter {
 public:
  PieceWriter(unsigned int& crc, std::ostream& out) : m_crc(crc), m_out(out) {
    m_piece.reserve(PIECE_SIZE);
  }
  PieceWriter(PieceWriter const&) = delete;
  PieceWriter& operator=(PieceWriter const&) = delete;
  ~PieceWriter() { flush(); }

  void write(void const* bytes, std::size_t size) {
    auto const* const first = static_cast<char const*>(bytes);
    if (m_piece.size() + size > PIECE_SIZE) flush();
    // m_piece is empty here: it either was so before or has just been flushed. Large data can
    // therefore bypass it without overtaking earlier bytes.
    if (size >= PIECE_SIZE) {
      writeWithCrc(m_crc, m_out, std::span<char const>(first, size));
    } else {
      m_piece.insert(m_piece.end(), first, first + size);
    }
  }

  void writeZeros(std::size_t size) {
    while (size) {
      if (m_piece.size() == PIECE_SIZE) flush();
      std::size_t const n = std::min(size, PIECE_SIZE - m_piece.size());
      m_piece.resize(m_piece.size() + n);
      size -= n;
    }
  }

 private:
  static constexpr std::size_t PIECE_SIZE = 1 << 16;

  void flush() {
    writeWithCrc(m_crc, m_out, std::span<char const>(m_piece));
    m_piece.clear();
  }

  unsigned int& m_crc;
  std::ostream& m_out;
  std::vector<char> m_piece;
};

}  // namespace pxg::geometry
