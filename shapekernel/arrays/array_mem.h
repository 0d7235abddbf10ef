#pragma once

#include <algorithm>
#include <iosfwd>

#include "shapekernel/arrays/element_format.h"
#include "shapekernel/arrays/element_iterator.h"
#include "shapekernel/foundation/byte_buffer.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

/// Elements of one format, as plain bytes in one growing block. Ids are not checked.
class SHAPEKERNEL_EXPORT ArrayMem : public ArrayMemBase {
 public:
  using RawIteratorT = ElementIterator<ArrayMem, void>;
  using RawConstIteratorT = ElementIterator<ArrayMem const, void const>;

  static constexpr unsigned int m_serializeVersion = 0;

  explicit ArrayMem(ArrayMemBase const& format) : ArrayMemBase(format) {}
  ArrayMem(ComponentType type, unsigned int numComponents) : ArrayMemBase(type, numComponents) {}
  ArrayMem(unsigned int componentSize, unsigned int numComponents)
      : ArrayMemBase(componentSize, numComponents) {}
  /// A copy has room for its elements only.
  ArrayMem(ArrayMem const& other);
  ArrayMem const& operator=(ArrayMem const& other);

  /// Makes room for exactly n elements; never gives room back.
  void reserve(unsigned int n);
  /// Makes sure that the next element can be added without memory.
  void makeRoomForOne();
  /// The element may lie in this memory.
  void pushBack(void const* element);
  void popBack() { --m_size; }
  /// Size and room are exactly n afterwards; new elements are not set to anything. Doesn't fail
  /// when n is no more than the size.
  void resize(unsigned int n);
  /// Keeps the room.
  void clear() { m_size = 0; }
  /// The ranges may not overlap.
  void copy(unsigned int dst, unsigned int src, unsigned int count);

  unsigned int size() const { return m_size; }
  unsigned int capacity() const {
    std::size_t const n = elementSize() ? m_buffer.size() / elementSize() : 0;
    return static_cast<unsigned int>(std::min<std::size_t>(n, NO_ID));
  }
  /// Bytes in use.
  std::size_t dataSize() const { return offset(m_size); }
  bool empty() const { return m_size == 0; }

  void* data() { return m_buffer.data(); }
  void const* data() const { return m_buffer.data(); }
  void* operator[](unsigned int i) { return m_buffer.data() + offset(i); }
  void const* operator[](unsigned int i) const { return m_buffer.data() + offset(i); }
  /// Component k of the whole memory.
  void* component(unsigned int k) { return m_buffer.data() + std::size_t(k) * componentSize(); }
  void const* component(unsigned int k) const { return const_cast<ArrayMem*>(this)->component(k); }
  /// Component j of element i.
  void* component(unsigned int i, unsigned int j) {
    return m_buffer.data() + offset(i) + std::size_t(j) * componentSize();
  }
  void const* component(unsigned int i, unsigned int j) const {
    return const_cast<ArrayMem*>(this)->component(i, j);
  }

  RawIteratorT start() { return RawIteratorT(*this); }
  RawConstIteratorT start() const { return RawConstIteratorT(*this); }

  /// The room that files state: what is allocated, or only what is in use where that number of
  /// bytes would not fit into the file.
  unsigned int storedCapacity() const;
  /// Given the slots, leaves out what free ones still hold of their last element. False also when
  /// the elements take 4 GiB or more, which files can't state.
  bool serialize(unsigned int& crc, std::ostream& out, Slots const* slots = nullptr) const;
  /// Reads only what was stored with the room that this memory has: reserve first.
  bool deserialize(unsigned int& crc, std::istream& in);
  void dprint() const;

 private:
  std::size_t offset(unsigned int i) const { return std::size_t(i) * elementSize(); }

  ByteBuffer m_buffer;
  unsigned int m_size = 0;
};

}  // namespace pxg::geometry
