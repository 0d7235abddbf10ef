// Fields of one number for each voxel, whatever it means: how they are packed and stored.
//
// Neighbours are much alike, so what is packed are the differences of the words that follow each
// other. They are worked out beside the field, which changes only when its packed form is ready.

#pragma once

#include <cstdint>
#include <span>

#include "shapekernel/voxel/voxel_block_field.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

/// 32,768 words of 16, 32 or 64 bits. A field without a chunk has no data.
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

  /// The packed chunk, empty when there is none.
  Bytes packedData() const;
  /// Packs the plain chunk and keeps that when it takes less than the limit. Drops invalid data.
  void compressWords(int method, unsigned long long sizeLimit) const;
  /// The packed chunk made plain, as a new one; null when it is damaged.
  unsigned char* uncompressedWords() const;

  // The end of the payload: the state, and the data if there is any. The size of packed data takes
  // so many bytes.
  bool writeWords(unsigned int& crc, std::ostream& out, unsigned int bytesOfSize,
                  Bytes packed) const;
  /// The same with the data packed, though the field stays as it is.
  bool writeWordsPacked(unsigned int& crc, std::ostream& out, unsigned int bytesOfSize) const;
  bool readWords(unsigned int& crc, std::istream& in, unsigned int bytesOfSize);

 private:
  Bytes pack(int method) const;
};

extern template class PackedWordsField<std::uint16_t>;
extern template class PackedWordsField<std::uint32_t>;
extern template class PackedWordsField<std::uint64_t>;

}  // namespace pxg::geometry
