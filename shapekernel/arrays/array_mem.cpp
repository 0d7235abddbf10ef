#include "shapekernel/arrays/array_mem.h"

#include <cstring>
#include <functional>
#include <iostream>
#include <stdexcept>

#include "shapekernel/arrays/piece_writer.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

ArrayMem::ArrayMem(ArrayMem const& other) : ArrayMemBase(other) { *this = other; }

ArrayMem const& ArrayMem::operator=(ArrayMem const& other) {
  if (this == &other) return *this;
  m_buffer.resize(other.dataSize());
  ArrayMemBase::operator=(other);
  m_size = other.m_size;
  if (m_size) std::memcpy(data(), other.data(), dataSize());
  return *this;
}

void ArrayMem::reserve(unsigned int n) {
  if (n > capacity()) m_buffer.resize(offset(n));
}

void ArrayMem::makeRoomForOne() {
  if (m_size == NO_ID) throw std::length_error("An array has run out of ids");
  m_buffer.grow(dataSize() + elementSize());
}

void ArrayMem::pushBack(void const* element) {
  if (dataSize() + elementSize() > m_buffer.size()) {
    std::byte const* const begin = m_buffer.data();
    auto const* const source = static_cast<std::byte const*>(element);
    bool const own =
        std::less_equal<>()(begin, source) && std::less<>()(source, begin + dataSize());
    std::size_t const ownOffset = own ? static_cast<std::size_t>(source - begin) : 0;
    makeRoomForOne();
    if (own) element = m_buffer.data() + ownOffset;
  }
  std::memcpy((*this)[m_size], element, elementSize());
  ++m_size;
}

void ArrayMem::resize(unsigned int n) {
  m_buffer.resize(offset(n));
  m_size = n;
}

void ArrayMem::copy(unsigned int dst, unsigned int src, unsigned int count) {
  std::memcpy((*this)[dst], (*this)[src], offset(count));
}

unsigned int ArrayMem::storedCapacity() const {
  return offset(capacity()) >> 32 ? m_size : capacity();
}

bool ArrayMem::serialize(unsigned int& crc, std::ostream& out, Slots const* slots) const {
  std::size_t const bytes = offset(storedCapacity());
  if (bytes >> 32) return false;
  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, static_cast<unsigned int>(bytes));
  {
    // Writes zeros for all memory that contains neither an element nor a link between free slots,
    // because such memory may contain anything.
    PieceWriter pieces(crc, out);
    if (!slots || slots->isCompact()) {
      pieces.write(data(), dataSize());
    } else {
      for (unsigned int id = 0; id < m_size; ++id) {
        bool const used = slots->valid(id);
        std::size_t const known = used ? elementSize() : sizeof(NO_ID);
        pieces.write((*this)[id], known);
        pieces.writeZeros(elementSize() - known);
      }
    }
    pieces.writeZeros(bytes - dataSize());
  }
  writeWithCrc(crc, out, static_cast<unsigned long long>(dataSize()));
  return out.good();
}

bool ArrayMem::deserialize(unsigned int& crc, std::istream& in) {
  clear();
  unsigned int version = 0xFFFFFFFF, bytes = 0;
  readWithCrc(crc, in, version);
  if (version != m_serializeVersion) return false;
  readWithCrc(crc, in, bytes);
  if (!in.good() || bytes != offset(capacity())) return false;
  readWithCrc(crc, in, std::span<std::byte>(m_buffer.data(), bytes));
  unsigned long long used = 0;
  readWithCrc(crc, in, used);
  if (!in.good() || used > bytes || (used && used % elementSize())) return false;
  m_size = used ? static_cast<unsigned int>(used / elementSize()) : 0;
  return true;
}

void ArrayMem::dprint() const {
  printComponentType();
  std::cerr << "size(" << m_size << ")" << std::endl;
  printElements(m_size, [&](unsigned int i) { return (*this)[i]; });
}

}  // namespace pxg::geometry
