// A field with one real number for each voxel of a block.
//
// The field takes and returns values of the type `Value` and stores them as `Stored`. When these
// types differ, it stores each value as its difference from an offset, which is the mean of the
// values. The differences are small numbers, so that the narrower type loses less precision. NaN
// stands for a voxel without a value.
//
// Values may be read and written only while the block is pinned.

#pragma once

#include <concepts>
#include <limits>
#include <type_traits>

#include "shapekernel/foundation/half.h"
#include "shapekernel/voxel/packed_words.h"

namespace pxg::geometry {

namespace float_field {

/// The unsigned integer type of the same size as a stored value.
template <typename Stored>
using WordOf =
    std::conditional_t<sizeof(Stored) == 2, std::uint16_t,
                       std::conditional_t<sizeof(Stored) == 4, std::uint32_t, std::uint64_t>>;

template <typename Stored>
constexpr Stored highest() {
  return std::numeric_limits<Stored>::max();
}
template <>
constexpr half_float::half highest() {
  return half_float::half::fromBits(0x7BFF);
}

template <typename Stored>
constexpr Stored notANumber() {
  return std::numeric_limits<Stored>::quiet_NaN();
}
template <>
constexpr half_float::half notANumber() {
  return half_float::half::fromBits(0x7FFF);
}

}  // namespace float_field

template <typename Value, typename Stored>
class SHAPEKERNEL_EXPORT VoxelBlockFloatBasedField
    : public PackedWordsField<float_field::WordOf<Stored>> {
  using Base = PackedWordsField<float_field::WordOf<Stored>>;
  static constexpr bool HAS_OFFSET = !std::is_same_v<Value, Stored>;
  static constexpr bool IS_HALF = std::is_same_v<Stored, half_float::half>;

 public:
  static constexpr unsigned int m_sizeOfInternalFloatData = Base::SIZE_OF_WORDS;
  static constexpr unsigned int m_serializeVersion = 0;
  /// Packed data is kept only when it has fewer bytes than this. Otherwise, the values stay
  /// unpacked.
  static int m_compressedSizeLimit;

  VoxelBlockFloatBasedField() = default;
  ~VoxelBlockFloatBasedField() override { stopBeingReadOnly(); }

  /// Copies the values of a field with 32-bit numbers, rounded to 16 bits. `source` must not be
  /// packed.
  template <std::same_as<VoxelBlockFloatBasedField<float, float>> Source>
  VoxelBlockFloatBasedField& operator=(Source const& source) requires IS_HALF {
    takeValues(source);
    return *this;
  }

  /// Allocates the data and sets all values to NaN when there is no data yet. Otherwise, changes
  /// nothing.
  void initialize() {
    if (!this->hasChunk()) reset();
  }
  /// Removes the values of all voxels: each becomes NaN. Allocates the data when there is none.
  void reset() const;
  /// Allocates memory for the values without initializing it.
  void allocateFloatData() const;
  /// Allocates memory for the values and stores `value` for each voxel. getValue adds the field's
  /// offset to each stored number, so it returns `value` plus the offset. The result of
  /// getValueRange doesn't change.
  void allocateFloatData(Stored value) const;
  void freeFloatData() const;

  Value getValue(short address) const {
    Value const value = static_cast<Value>(values()[address]);
    if constexpr (HAS_OFFSET) return value + m_offset;
    return value;
  }
  /// Stores the value of a voxel. Returns the stored number: the value minus the field's offset,
  /// rounded to the type `Stored`.
  Value setValue(short address, Value value) {
    if (this->m_readOnlyData) stopBeingReadOnly();
    return store(address, value);
  }
  void setInvalidValue(short address) { setValue(address, float_field::notANumber<Value>()); }
  bool isValidValue(short address) const {
    auto const value = static_cast<Value>(values()[address]);
    return value == value;
  }
  static constexpr Stored getNaNValue() { return float_field::notANumber<Stored>(); }

  /// Stores values[i] for each voxel i. Then replaces the numbers in `values` by those that
  /// getValue returns, which are rounded.
  ///
  /// When the field already has values, call reset first. Otherwise, getValueRange can return a
  /// wrong range.
  void setFloatData(Value* values);

  // Get and set the smallest and the largest value that have been stored since the last call of
  // reset.
  void getValueRange(Value& min, Value& max) const {
    min = static_cast<Value>(m_rangeMin) + m_offset;
    max = static_cast<Value>(m_rangeMax) + m_offset;
  }
  void setValueRange(Value min, Value max) {
    m_rangeMin = static_cast<Stored>(min - m_offset);
    m_rangeMax = static_cast<Stored>(max - m_offset);
  }
  /// Returns true while no number has been stored since the last call of reset.
  bool hasInvalidValueRange() const { return m_rangeMin > m_rangeMax; }
  /// Returns true when the value lies between the smallest and the largest value that have been
  /// stored since the last call of reset.
  bool containsValue(Value value) const {
    Value const stored = value - m_offset;
    return !hasInvalidValueRange() && m_rangeMin <= stored && stored <= m_rangeMax;
  }
  bool containsValue(Value value, Value tolerance) const {
    Value min, max;
    getValueRange(min, max);
    return !hasInvalidValueRange() && min - tolerance <= value && value <= max + tolerance;
  }

  /// Marks the field as read-only, or removes the mark. While a marked field is unpacked, its
  /// packed form stays in memory, so that the field needn't be packed again. Writing a value
  /// removes the mark.
  void markCompressedFieldReadOnly(bool readOnly) override;

  /// Returns the size of the packed values in bytes, or 0 when the field is not packed.
  unsigned long long sizeOfCompressedData() const { return this->packedData().size(); }
  unsigned long long sizeInMemory() const override;
  unsigned int currentVersion() const override { return m_serializeVersion; }
  bool serialize(unsigned int& crc, std::ostream& out) const override;
  bool deserialize(unsigned int& crc, std::istream& in) override;

 protected:
  Value getOffset() const { return m_offset; }
  void setOffset(Value offset) { m_offset = HAS_OFFSET ? offset : 0; }

  void compressData(int method, bool force) const override;
  void uncompressData() const override { uncompressStoredData(); }
  bool serializePacked(unsigned int& crc, std::ostream& out) const override;
  bool uncompressStoredData() const override;

 private:
  static constexpr Stored HIGHEST = float_field::highest<Stored>();
  static constexpr Stored LOWEST = static_cast<Stored>(-static_cast<Value>(HIGHEST));
  static constexpr unsigned int BYTES_OF_PACKED_SIZE = sizeof(Value);

  Stored* values() const { return reinterpret_cast<Stored*>(this->fieldData()); }

  /// Converts a value into the number that is stored for it.
  Stored storedForm(Value value) const {
    if (value != value) return getNaNValue();
    if constexpr (!HAS_OFFSET) return value;
    auto const stored = static_cast<Stored>(value - m_offset);
    if constexpr (IS_HALF) {
      // Stores the next higher or lower number when rounding to 16 bits has changed the sign of the
      // value. This way, the value keeps its sign.
      if ((m_offset + stored) * value < 0) return nextToward(stored, value);
    }
    return stored;
  }
  static half_float::half nextToward(half_float::half h, float sign);

  Value store(short address, Value value) {
    Stored const stored = values()[address] = storedForm(value);
    if (stored < m_rangeMin) m_rangeMin = stored;
    if (stored > m_rangeMax) m_rangeMax = stored;
    return static_cast<Value>(stored);
  }
  template <typename ValueAt>
  void storeAll(ValueAt valueAt);

  void takeValues(VoxelBlockFloatBasedField<float, float> const& source);

  void stopBeingReadOnly() const;
  void writeHead(unsigned int& crc, std::ostream& out) const;

  Value m_offset = 0;
  mutable Stored m_rangeMin = HIGHEST;
  mutable Stored m_rangeMax = LOWEST;
};

extern template class VoxelBlockFloatBasedField<float, float>;
extern template class VoxelBlockFloatBasedField<float, half_float::half>;
extern template class VoxelBlockFloatBasedField<double, float>;
extern template class VoxelBlockFloatBasedField<double, double>;

}  // namespace pxg::geometry
