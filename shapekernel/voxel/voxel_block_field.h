// What a block keeps for each of its voxels: one layer of values.
//
// A field has its values in one chunk of memory, plain or packed, and keeps the chunk's address and
// its condition in one word. While a block is in use its fields are plain; the block packs them
// when nobody uses it any more.

#pragma once

#include <iosfwd>

#include "shapekernel/foundation/aligned_memory.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT VoxelBlockField {
 public:
  VoxelBlockField() = default;
  VoxelBlockField(VoxelBlockField const&) = delete;
  VoxelBlockField& operator=(VoxelBlockField const&) = delete;
  virtual ~VoxelBlockField() = default;

  /// A field that is only read can keep its packed form beside the plain one, for the types that
  /// honour the mark. Blocks in use are marked by VoxelBlock::markFieldReadOnly.
  virtual void markCompressedFieldReadOnly(bool readOnly);

  virtual unsigned int currentVersion() const = 0;
  virtual bool serialize(unsigned int& crc, std::ostream& out) const = 0;
  /// Safe on any bytes. On false the field can still be used, but what it holds is open.
  virtual bool deserialize(unsigned int& crc, std::istream& in) = 0;
  virtual unsigned long long sizeInMemory() const { return 8; }

  /// The chunk, null when there is none.
  unsigned char* fieldData() const { return reinterpret_cast<unsigned char*>(m_data & ~TAG_MASK); }
  /// The condition: COMPRESSED, INVALIDATED, or a number of the type's own.
  unsigned char fieldState() const { return static_cast<unsigned char>(m_data & TAG_MASK); }
  void setFieldState(unsigned char state) const {
    m_data = (m_data & ~TAG_MASK) | (state & TAG_MASK);
  }
  void setCompressedState() const { setFieldState(COMPRESSED); }
  void invalidateData() const { setFieldState(INVALIDATED); }
  bool isCompressed() const { return fieldState() == COMPRESSED; }
  bool isInvalidated() const { return fieldState() == INVALIDATED; }
  bool isCompressedFieldMarkedReadOnly() const { return m_readOnlyData != 0; }

  /// Where all chunks come from; works before any code runs.
  static AlignedMemAlloc m_alignedMalloc;

 protected:
  friend class VoxelBlock;
  friend class SemiSparseVoxelGrid;

  enum State : unsigned char { COMPRESSED = 6, INVALIDATED = 7 };
  static constexpr unsigned long long CHUNK_ALIGNMENT = 8;
  static constexpr unsigned long long TAG_MASK = CHUNK_ALIGNMENT - 1;

  /// Packs the plain chunk by a method of the block compressor, and keeps the packed form when it
  /// is small enough for the type or forced.
  virtual void compressData(int method, bool force) const = 0;
  /// Makes a packed chunk plain.
  virtual void uncompressData() const = 0;
  /// Like serialize, but packed whatever the size. The field stays as it is.
  virtual bool serializePacked(unsigned int& crc, std::ostream& out) const;
  /// Makes what was read plain; false when the packed bytes are damaged.
  virtual bool uncompressStoredData() const;

  bool hasChunk() const { return m_data > TAG_MASK; }
  /// Throws when there is no memory.
  static unsigned char* newChunk(unsigned long long size);
  /// Frees the chunk for another, or for none.
  void replaceChunk(unsigned char* chunk, unsigned char state) const;

  mutable unsigned long long m_data = 0;
  /// The retained packed chunk of a field marked as read-only, in the same form, or 0.
  mutable unsigned long long m_readOnlyData = 0;
};

}  // namespace pxg::geometry
