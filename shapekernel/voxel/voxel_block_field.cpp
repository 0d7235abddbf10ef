/*
 * Keeps a field's chunk address and its state in one number, which works because chunks are
 * aligned to 8 bytes and so leave the low three address bits free.
 */
#include "shapekernel/voxel/voxel_block_field.h"

#include <new>

#include "shapekernel/serialization/block_compressor.h"

namespace pxg::geometry {

constinit AlignedMemAlloc VoxelBlockField::m_alignedMalloc(CHUNK_ALIGNMENT);

void VoxelBlockField::markCompressedFieldReadOnly(bool readOnly) {
  // Without a chunk this gives 6, not 0, so the field still counts as read-only.
  m_readOnlyData = readOnly ? (m_data & ~TAG_MASK) | COMPRESSED : 0;
}

bool VoxelBlockField::serializePacked(unsigned int& crc, std::ostream& out) const {
  compressData(compression::LZMA, true);
  bool const written = serialize(crc, out);
  uncompressData();
  return written;
}

bool VoxelBlockField::uncompressStoredData() const {
  uncompressData();
  return true;
}

unsigned char* VoxelBlockField::newChunk(unsigned long long size) {
  void* const chunk = m_alignedMalloc.aquireChunk(size);
  if (!chunk) throw std::bad_alloc();
  return static_cast<unsigned char*>(chunk);
}

void VoxelBlockField::replaceChunk(unsigned char* chunk, unsigned char state) const {
  // Must come first, because the next line overwrites the address in m_data.
  m_alignedMalloc.returnChunk(0, fieldData());
  m_data = reinterpret_cast<unsigned long long>(chunk) | state;
}

}  // namespace pxg::geometry
