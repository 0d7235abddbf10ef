#pragma once

#include <algorithm>
#include <iosfwd>

#include "shapekernel/arrays/element_format.h"
#include "shapekernel/arrays/element_iterator.h"
#include "shapekernel/foundation/byte_buffer.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

/// Stores elements of one format one after another in a growing block of bytes. Ids are not
/// checked.
class SHAPEKERNEL_EXPORT ArrayMem : public ArrayMemBase {
 public:
  using RawIteratorT = ElementIterator<ArrayMem, void>;
  using RawConstIteratorT = ElementIterator<ArrayMem const, void const>;

  static constexpr unsigned int m_serializeVersion = 0;

  explicit ArrayMem(ArrayMemBase const& format) : ArrayMemBase(format) {}
  ArrayMem(ComponentType type, unsigned int numComponents) : ArrayMemBase(type, numComponents) {}
  ArrayMem(unsigned int componentSize, unsigned int numComponents)
      : ArrayMemBase(componentSize, numComponents) {}
  /// Copies the elements. The copy has no spare capacity.
  ArrayMem(ArrayMem const& other);
  ArrayMem const& operator=(ArrayMem const& other);

  /// Reserves memory for exactly n elements. Never reduces the capacity.
  void reserve(unsigned int n);
  /// Reserves memory for one more element, so that adding the next one can't fail.
  void makeRoomForOne();
  /// Adds a copy of the element, which may lie in this memory.
  void pushBack(void const* element);
  void popBack() { --m_size; }
  /// Sets the size and the capacity to n. New elements are not initialized. Can't fail when n is at
  /// most the current size.
  void resize(unsigned int n);
  /// Removes all elements and keeps the capacity.
  void clear() { m_size = 0; }
  /// Copies `count` elements from index `src` on to index `dst`. The two ranges must not overlap.
  void copy(unsigned int dst, unsigned int src, unsigned int count);

  unsigned int size() const { return m_size; }
  unsigned int capacity() const {
    std::size_t const n = elementSize() ? m_buffer.size() / elementSize() : 0;
    return static_cast<unsigned int>(std::min<std::size_t>(n, NO_ID));
  }
  /// Returns the number of bytes that the elements take.
  std::size_t dataSize() const { return offset(m_size); }
  bool empty() const { return m_size == 0; }

  void* data() { return m_buffer.data(); }
  void const* data() const { return m_buffer.data(); }
  void* operator[](unsigned int i) { return m_buffer.data() + offset(i); }
  void const* operator[](unsigned int i) const { return m_buffer.data() + offset(i); }
  /// Returns the component with index k, where the components of all elements are counted one after
  /// another.
  void* component(unsigned int k) { return m_buffer.data() + std::size_t(k) * componentSize(); }
  void const* component(unsigned int k) const { return const_cast<ArrayMem*>(this)->component(k); }
  /// Returns component j of element i.
  void* component(unsigned int i, unsigned int j) {
    return m_buffer.data() + offset(i) + std::size_t(j) * componentSize();
  }
  void const* component(unsigned int i, unsigned int j) const {
    return const_cast<ArrayMem*>(this)->component(i, j);
  }

  RawIteratorT start() { return RawIteratorT(*this); }
  RawConstIteratorT start() const { return RawConstIteratorT(*this); }

  /// Returns the capacity that is written to files. Files can't express 4 GiB or more: when the
  /// capacity is that large, the size is written instead.
  unsigned int storedCapacity() const;
  /// Writes the elements. With `slots`, writes zeros in place of removed elements, but keeps the
  /// links between free slots. Returns false when the elements take 4 GiB or more, which files
  /// can't express.
  bool serialize(unsigned int& crc, std::ostream& out, Slots const* slots = nullptr) const;
  /// Reads elements. Works only if this memory has the capacity that was stored, so call reserve()
  /// first.
  bool deserialize(unsigned int& crc, std::istream& in);
  void dprint() const;

 private:
  std::size_t offset(unsigned int i) const { return std::size_t(i) * elementSize(); }

  ByteBuffer m_buffer;
  unsigned int m_size = 0;
};

}  // namespace pxg::geometry
