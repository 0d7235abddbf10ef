#pragma once

#include <memory>
#include <vector>

#include "shapekernel/arrays/element_format.h"
#include "shapekernel/arrays/element_iterator.h"

namespace pxg::geometry {

/// Stores elements of one format in blocks of equal size. Elements never move when others are
/// added. Ids are not checked.
class SHAPEKERNEL_EXPORT BlockArrayMem : public ArrayMemBase {
 public:
  using RawIteratorT = ElementIterator<BlockArrayMem, void>;
  using RawConstIteratorT = ElementIterator<BlockArrayMem const, void const>;

  BlockArrayMem(ArrayMemBase const& format, unsigned int blockSize)
      : ArrayMemBase(format), m_blockSize(blockSize) {}
  BlockArrayMem(ComponentType type, unsigned int numComponents, unsigned int blockSize)
      : BlockArrayMem(ArrayMemBase(type, numComponents), blockSize) {}
  BlockArrayMem(unsigned int componentSize, unsigned int numComponents, unsigned int blockSize)
      : BlockArrayMem(ArrayMemBase(componentSize, numComponents), blockSize) {}
  BlockArrayMem(BlockArrayMem const& other);
  BlockArrayMem& operator=(BlockArrayMem const& other);

  void pushBack(void const* element);
  void popBack();
  /// Changes the number of elements. New elements are not initialized.
  void resize(unsigned int n);
  void clear() { resize(0); }
  /// Copies `count` elements from index `src` on to index `dst`. The two ranges must not overlap.
  void copy(unsigned int dst, unsigned int src, unsigned int count);

  unsigned int size() const { return m_size; }
  unsigned int capacity() const { return numBlocks() * m_blockSize; }
  bool empty() const { return m_size == 0; }
  unsigned int numBlocks() const { return static_cast<unsigned int>(m_blocks.size()); }
  unsigned int blockSize() const { return m_blockSize; }
  /// Sets the number of elements in a block. Allowed only while the memory is empty.
  void setBlockSize(unsigned int blockSize) { m_blockSize = blockSize; }

  void* operator[](unsigned int i) {
    return m_blocks[i / m_blockSize].get() + std::size_t(i % m_blockSize) * elementSize();
  }
  void const* operator[](unsigned int i) const { return const_cast<BlockArrayMem&>(*this)[i]; }
  /// Returns the component with index k, where the components of all elements are counted one after
  /// another.
  void* component(unsigned int k) { return component(k / numComponents(), k % numComponents()); }
  void const* component(unsigned int k) const {
    return const_cast<BlockArrayMem*>(this)->component(k);
  }
  /// Returns component j of element i.
  void* component(unsigned int i, unsigned int j) {
    return static_cast<std::byte*>((*this)[i]) + std::size_t(j) * componentSize();
  }
  void const* component(unsigned int i, unsigned int j) const {
    return const_cast<BlockArrayMem*>(this)->component(i, j);
  }

  RawIteratorT start() { return RawIteratorT(*this); }
  RawConstIteratorT start() const { return RawConstIteratorT(*this); }

  void dprint() const;

 private:
  std::vector<std::unique_ptr<std::byte[]>> m_blocks;
  unsigned int m_size = 0;
  unsigned int m_blockSize;
};

}  // namespace pxg::geometry
