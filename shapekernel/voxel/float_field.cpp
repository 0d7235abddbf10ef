/*
 * Moves the numbers of a block between plain memory, a packed form and a stream. Two pointers
 * carry the state: m_data is the present data, and m_readOnlyData, when it isn't 0, is a packed
 * form that still matches the values. Both can name the same chunk, so the code compares them
 * before it frees or replaces a retained chunk.
 */
#include "shapekernel/voxel/float_field.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/block_compressor.h"

namespace pxg::geometry {

template <typename Value, typename Stored>
int VoxelBlockFloatBasedField<Value, Stored>::m_compressedSizeLimit = m_sizeOfInternalFloatData;

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::allocateFloatData() const {
  // Must come before the new allocation: stopBeingReadOnly spares a chunk that m_data still uses,
  // and it can recognize that chunk only while m_data holds the old pointer.
  stopBeingReadOnly();
  this->allocateWords();
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::allocateFloatData(Stored value) const {
  allocateFloatData();
  std::fill_n(values(), InBlockPositions::numVoxels(), value);
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::freeFloatData() const {
  stopBeingReadOnly();
  this->replaceChunk(nullptr, Base::PLAIN);
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::reset() const {
  if (!this->hasPlainData() || this->m_readOnlyData) allocateFloatData();
  this->setFieldState(Base::PLAIN);
  std::fill_n(values(), InBlockPositions::numVoxels(), getNaNValue());
  // An empty range is inverted, so that the first number stored sets both ends. For 16-bit
  // numbers, it runs from 65504 to -65504. The offset stays as it is.
  m_rangeMin = HIGHEST;
  m_rangeMax = LOWEST;
}

/// Returns the next half-precision number, upward when `sign` is positive, otherwise downward. The
/// format consists of a sign and a magnitude, so adding 1 to the bits gives the next number away
/// from 0.
template <typename Value, typename Stored>
half_float::half VoxelBlockFloatBasedField<Value, Stored>::nextToward(half_float::half h,
                                                                      float sign) {
  unsigned int const bits = h.bits();
  bool const up = sign > 0, isNegative = bits & 0x8000;
  // Both zeros are handled apart, because subtracting 1 from 0x0000 would wrap around to a NaN.
  if ((bits & 0x7FFF) == 0) return half_float::half::fromBits(up ? 0x0001 : 0x8001);
  // Upward from 1.0 (0x3C00) gives 0x3C01, but upward from -1.0 (0xBC00) gives 0xBBFF, which is
  // nearer to 0.
  return half_float::half::fromBits(
      static_cast<std::uint16_t>(up == isNegative ? bits - 1 : bits + 1));
}

/// Stores valueAt(i) for each voxel i. When `Value` and `Stored` are different types, stores the
/// difference from the mean of all finite values instead.
template <typename Value, typename Stored>
template <typename ValueAt>
void VoxelBlockFloatBasedField<Value, Stored>::storeAll(ValueAt valueAt) {
  if (!this->hasPlainData() || this->m_readOnlyData) allocateFloatData();
  this->setFieldState(Base::PLAIN);
  if constexpr (HAS_OFFSET) {
    double sum = 0;
    int count = 0;
    for (int i = 0; i < InBlockPositions::numVoxels(); ++i) {
      auto const value = static_cast<float>(valueAt(i));
      if (!std::isfinite(value)) continue;
      sum += value;
      ++count;
    }
    // storedForm subtracts the offset, so it must be final before the loop below. The values 10,
    // 12 and NaN give the offset 11 and the stored numbers -1, 1 and NaN.
    m_offset = count ? static_cast<float>(sum / count) : 0;
  }
  Stored* const stored = values();
  auto min = static_cast<Value>(m_rangeMin), max = static_cast<Value>(m_rangeMax);
  for (int i = 0; i < InBlockPositions::numVoxels(); ++i) {
    stored[i] = storedForm(valueAt(i));
    auto const value = static_cast<Value>(stored[i]);
    // The range covers the rounded numbers, not the input. NaN fails both comparisons and leaves
    // it unchanged.
    if (value < min) min = value;
    if (value > max) max = value;
  }
  m_rangeMin = static_cast<Stored>(min);
  m_rangeMax = static_cast<Stored>(max);
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::setFloatData(Value* values) {
  storeAll([&](int i) { return values[i]; });
  // Must wait for storeAll, which reads the array twice when there is an offset: for the mean,
  // then for the differences.
  for (int i = 0; i < InBlockPositions::numVoxels(); ++i) {
    values[i] = getValue(static_cast<short>(i));
  }
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::takeValues(
    VoxelBlockFloatBasedField<float, float> const& source) {
  if (source.fieldData()) {
    storeAll([&](int i) { return static_cast<Value>(source.getValue(static_cast<short>(i))); });
  } else {
    reset();
  }
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::markCompressedFieldReadOnly(bool readOnly) {
  if (!readOnly) {
    stopBeingReadOnly();
    return;
  }
  // Forced, so that the packed form is kept even when it isn't smaller than the plain one.
  compressData(compression::STORED, true);
  if (this->isCompressed()) this->m_readOnlyData = this->m_data;
}

/// Removes the read-only mark. When the field is unpacked, also frees its packed data, which stayed
/// in memory because of the mark.
template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::stopBeingReadOnly() const {
  auto* const retained = reinterpret_cast<unsigned char*>(this->m_readOnlyData & ~this->TAG_MASK);
  // While the field is packed, both pointers name one chunk, which remains the field's data and
  // must not be freed here.
  if (retained != this->fieldData()) this->m_alignedMalloc.returnChunk(0, retained);
  this->m_readOnlyData = 0;
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::compressData(int method, bool force) const {
  if (this->m_readOnlyData) {
    auto* const retained = reinterpret_cast<unsigned char*>(this->m_readOnlyData & ~this->TAG_MASK);
    // Writing a value would have removed the mark, so the retained form still matches and needn't
    // be packed again.
    if (retained != this->fieldData()) this->replaceChunk(retained, Base::COMPRESSED);
    return;
  }
  this->compressWords(method, force ? std::numeric_limits<unsigned long long>::max()
                                    : static_cast<unsigned long long>(m_compressedSizeLimit));
}

template <typename Value, typename Stored>
bool VoxelBlockFloatBasedField<Value, Stored>::uncompressStoredData() const {
  if (this->hasChunk() && !this->isCompressed()) return true;
  unsigned char* const words = this->isCompressed() ? this->uncompressedWords() : nullptr;
  if (!words) {
    // Read before reset, which makes the field plain. A field without data also becomes all NaN,
    // but that counts as success.
    bool const isDamaged = this->isCompressed();
    reset();
    return !isDamaged;
  }
  if (this->m_readOnlyData) {
    // Overwrites the pointer directly, because the packed chunk must survive: m_readOnlyData still
    // refers to it.
    this->m_data = reinterpret_cast<unsigned long long>(words);
  } else {
    this->replaceChunk(words, Base::PLAIN);
  }
  return true;
}

template <typename Value, typename Stored>
unsigned long long VoxelBlockFloatBasedField<Value, Stored>::sizeInMemory() const {
  return 8 + 2 * sizeof(Stored) +
         (this->isCompressed() ? sizeOfCompressedData() : m_sizeOfInternalFloatData);
}

template <typename Value, typename Stored>
void VoxelBlockFloatBasedField<Value, Stored>::writeHead(unsigned int& crc,
                                                         std::ostream& out) const {
  // deserialize reads these four in the same order and with the same types.
  writeWithCrc(crc, out, static_cast<unsigned short>(currentVersion()));
  writeWithCrc(crc, out, m_offset);
  writeWithCrc(crc, out, m_rangeMin);
  writeWithCrc(crc, out, m_rangeMax);
}

template <typename Value, typename Stored>
bool VoxelBlockFloatBasedField<Value, Stored>::serialize(unsigned int& crc,
                                                         std::ostream& out) const {
  writeHead(crc, out);
  return this->writeWords(crc, out, BYTES_OF_PACKED_SIZE, this->packedData());
}

template <typename Value, typename Stored>
bool VoxelBlockFloatBasedField<Value, Stored>::serializePacked(unsigned int& crc,
                                                               std::ostream& out) const {
  writeHead(crc, out);
  return this->writeWordsPacked(crc, out, BYTES_OF_PACKED_SIZE);
}

template <typename Value, typename Stored>
bool VoxelBlockFloatBasedField<Value, Stored>::deserialize(unsigned int& crc, std::istream& in) {
  // The 1 stands in for a version that can't be read. It exceeds the current version 0, so a
  // failed read is rejected before the old data is freed.
  if (readValue<unsigned short>(crc, in, 1) > currentVersion()) return false;
  freeFloatData();
  // When both types are the same, setOffset keeps 0 whatever was read. getValue would ignore
  // another offset, but getValueRange would add it.
  setOffset(readValue<Value>(crc, in));
  readWithCrc(crc, in, m_rangeMin);
  readWithCrc(crc, in, m_rangeMax);
  return this->readWords(crc, in, BYTES_OF_PACKED_SIZE);
}

// The header declares these instantiations extern, so another pair of types needs a line in both
// places.
template class VoxelBlockFloatBasedField<float, float>;
template class VoxelBlockFloatBasedField<float, half_float::half>;
template class VoxelBlockFloatBasedField<double, float>;
template class VoxelBlockFloatBasedField<double, double>;

}  // namespace pxg::geometry
