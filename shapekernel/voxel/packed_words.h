// The common base of fields that keep one number for each voxel: how these numbers are packed and
// stored.
//
// Neighbouring voxels have similar values. Therefore the field packs the differences between
// successive values, which compress better. Packing works on a copy, so the field changes only when
// its packed form is complete.

#pragma once

#include <cstdint>
#include <span>

#include "shapekernel/voxel/voxel_block_field.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

/// A field of 32,768 numbers ("words") of 16, 32 or 64 bits, one for each voxel of a block. A field
/// without a chunk of memory has no values.
template <typename Word>
class SHAPEKERNEL_EXPORT PackedWordsField : public VoxelBlockField {
 public:
  ~PackedWordsField() override { replaceChunk(nullptr, PLAIN); }

 protected:
  using Bytes = std::span<unsigned char const>;

  static constexpr unsigned char PLAIN = 0;
  static constexpr unsigned int SIZE_OF_WORDS = InBlockPositions::numVoxels() * sizeof(Word);

  bool hasPlainData() const { return hasChunk() && !isCompressed(); }
  void allocateWords() const { replaceChunk(newChunk(SIZE_OF_WORDS), PLAIN); }

  /// Returns the packed chunk, or an empty span when the field is not packed.
  Bytes packedData() const;
  /// Packs the chunk, and replaces it by its packed form when that has fewer bytes than
  /// `sizeLimit`. When the field is marked as invalid, its data is freed instead.
  void compressWords(int method, unsigned long long sizeLimit) const;
  /// Returns a new chunk with the unpacked data. The field itself doesn't change. Returns null when
  /// the packed data is damaged.
  unsigned char* uncompressedWords() const;

  // Write and read the end of a stored field: its state, then its data if there is any. The size of
  // packed data is stored as a number of `bytesOfSize` bytes.
  bool writeWords(unsigned int& crc, std::ostream& out, unsigned int bytesOfSize,
                  Bytes packed) const;
  /// Like writeWords, but writes the data in packed form, whether or not the field is packed. The
  /// field itself doesn't change.
  bool writeWordsPacked(unsigned int& crc, std::ostream& out, unsigned int bytesOfSize) const;
  bool readWords(unsigned int& crc, std::istream& in, unsigned int bytesOfSize);

 private:
  Bytes pack(int method) const;
};

extern template class PackedWordsField<std::uint16_t>;
extern template class PackedWordsField<std::uint32_t>;
extern template class PackedWordsField<std::uint64_t>;

}  // namespace pxg::geometry
