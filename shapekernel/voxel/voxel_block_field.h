// The base class of fields. A field holds the values of one layer for all voxels of a block.
//
// The values are in one chunk of memory, which is either packed or not. The address of the chunk
// and the state of the field share one 64-bit number. While a block is pinned, its fields are
// unpacked. The block packs them when its last user releases it.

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

  /// Marks the field as read-only, or removes the mark. Some field types then keep the packed data
  /// in memory while the field is unpacked, so that they needn't pack it again. For a field of a
  /// pinned block, call VoxelBlock::markFieldReadOnly instead.
  virtual void markCompressedFieldReadOnly(bool readOnly);

  virtual unsigned int currentVersion() const = 0;
  virtual bool serialize(unsigned int& crc, std::ostream& out) const = 0;
  /// Reads a stored field. Safe for any input. When the function returns false, the field is still
  /// usable, but its values are unspecified.
  virtual bool deserialize(unsigned int& crc, std::istream& in) = 0;
  virtual unsigned long long sizeInMemory() const { return 8; }

  /// Returns the memory chunk of the field, or null when it has none.
  unsigned char* fieldData() const { return reinterpret_cast<unsigned char*>(m_data & ~TAG_MASK); }
  /// Returns the state of the field: COMPRESSED when its memory chunk is packed, INVALIDATED when
  /// its values aren't valid any more, or a number that the field type defines.
  unsigned char fieldState() const { return static_cast<unsigned char>(m_data & TAG_MASK); }
  void setFieldState(unsigned char state) const {
    m_data = (m_data & ~TAG_MASK) | (state & TAG_MASK);
  }
  void setCompressedState() const { setFieldState(COMPRESSED); }
  void invalidateData() const { setFieldState(INVALIDATED); }
  bool isCompressed() const { return fieldState() == COMPRESSED; }
  bool isInvalidated() const { return fieldState() == INVALIDATED; }
  bool isCompressedFieldMarkedReadOnly() const { return m_readOnlyData != 0; }

  /// The allocator for the memory chunks of all fields. It is initialized at compile time, so
  /// static objects can use it in their constructors.
  static AlignedMemAlloc m_alignedMalloc;

 protected:
  friend class VoxelBlock;
  friend class SemiSparseVoxelGrid;

  enum State : unsigned char { COMPRESSED = 6, INVALIDATED = 7 };
  static constexpr unsigned long long CHUNK_ALIGNMENT = 8;
  static constexpr unsigned long long TAG_MASK = CHUNK_ALIGNMENT - 1;

  /// Packs the memory chunk with a compression::Method. The packed form is kept when it is smaller
  /// than the limit of the field type, or when `force` is true.
  virtual void compressData(int method, bool force) const = 0;
  /// Unpacks the memory chunk if it is packed.
  virtual void uncompressData() const = 0;
  /// Like serialize, but writes the data in packed form, even where packing saves little. This
  /// default implementation packs the field for this, and unpacks it afterwards. The field types of
  /// this library pack a copy instead, so that the field itself doesn't change.
  virtual bool serializePacked(unsigned int& crc, std::ostream& out) const;
  /// Unpacks the data after it has been read by deserialize. Returns false when the packed data is
  /// damaged.
  virtual bool uncompressStoredData() const;

  bool hasChunk() const { return m_data > TAG_MASK; }
  /// Allocates a memory chunk. Throws std::bad_alloc when there is no memory.
  static unsigned char* newChunk(unsigned long long size);
  /// Frees the current memory chunk and replaces it by `chunk`, which may be null. Sets the state
  /// of the field to `state`.
  void replaceChunk(unsigned char* chunk, unsigned char state) const;

  mutable unsigned long long m_data = 0;
  /// The address and state of the packed chunk that a read-only field keeps, in the same format as
  /// m_data; 0 when the field is not marked as read-only.
  mutable unsigned long long m_readOnlyData = 0;
};

}  // namespace pxg::geometry
