/*
 * Grows and shrinks the memory by whole blocks. resize alone decides how many blocks exist:
 * pushing, popping, clearing and copy construction all go through it, and assignment swaps in the
 * blocks of a finished copy.
 */
#include "shapekernel/arrays/block_array_mem.h"

#include <algorithm>
#include <cstring>
#include <iostream>

namespace pxg::geometry {

BlockArrayMem::BlockArrayMem(BlockArrayMem const& other)
    : ArrayMemBase(other), m_blockSize(other.m_blockSize) {
  resize(other.m_size);
  std::size_t const blockBytes = std::size_t(m_blockSize) * elementSize();
  for (std::size_t i = 0; i < m_blocks.size(); ++i) {
    std::memcpy(m_blocks[i].get(), other.m_blocks[i].get(), blockBytes);
  }
}

BlockArrayMem& BlockArrayMem::operator=(BlockArrayMem const& other) {
  // Copies before changing anything, so that a failed allocation leaves this array as it was.
  BlockArrayMem copy(other);
  ArrayMemBase::operator=(other);
  m_blocks.swap(copy.m_blocks);
  m_size = copy.m_size;
  m_blockSize = copy.m_blockSize;
  return *this;
}

void BlockArrayMem::pushBack(void const* element) {
  resize(m_size + 1);
  std::memcpy((*this)[m_size - 1], element, elementSize());
}

void BlockArrayMem::popBack() { resize(m_size - 1); }

void BlockArrayMem::resize(unsigned int n) {
  // Rounds up without computing n + m_blockSize - 1, which could overflow: 9 elements in blocks of
  // 4 need 2 + 1 = 3 blocks.
  std::size_t const numBlocks = n / m_blockSize + (n % m_blockSize != 0);
  std::size_t const blockBytes = std::size_t(m_blockSize) * elementSize();
  if (numBlocks < m_blocks.size()) m_blocks.resize(numBlocks);
  while (m_blocks.size() < numBlocks) {
    m_blocks.push_back(std::make_unique_for_overwrite<std::byte[]>(blockBytes));
  }
  m_size = n;
}

void BlockArrayMem::copy(unsigned int dst, unsigned int src, unsigned int count) {
  while (count) {
    // A piece ends where either range reaches the end of a block. With blocks of 4, copying 5
    // elements from index 2 to index 7 takes pieces of 1, 1 and 3.
    unsigned int const piece =
        std::min({count, m_blockSize - src % m_blockSize, m_blockSize - dst % m_blockSize});
    std::memcpy((*this)[dst], (*this)[src], std::size_t(piece) * elementSize());
    dst += piece;
    src += piece;
    count -= piece;
  }
}

void BlockArrayMem::dprint() const {
  printComponentType();
  std::cerr << "  size(" << m_size << ")  blockSize(" << m_blockSize << ")  numBlocks("
            << numBlocks() << ")" << std::endl;
  printElements(m_size, [&](unsigned int i) { return (*this)[i]; });
}

}  // namespace pxg::geometry
