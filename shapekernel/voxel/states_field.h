// Fields that store one of two, or one of four, states for each voxel of a block.
//
// The memory chunk of a field starts with the number of voxels in each state, followed by the
// states of all voxels. The counts are updated with every change. When all voxels have the same
// state, the field is homogeneous: it frees its chunk and stores only that state.
//
// The counts can be read at any time, the states of the voxels only while the field is not packed.

#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "shapekernel/voxel/voxel_block_field.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

/// The common base of the fields with two states (one bit for each voxel) and with four states (two
/// bits for each voxel).
template <unsigned int BITS>
class SHAPEKERNEL_EXPORT StatesField : public VoxelBlockField {
 public:
  static constexpr int m_numVoxelStates = 1 << BITS;
  static constexpr unsigned short m_sizeOfCounters = 2 * m_numVoxelStates;
  static constexpr unsigned short m_sizeOfStatesData = InBlockPositions::numVoxels() / 8 * BITS;
  static constexpr unsigned short m_sizeOfCombinedData = m_sizeOfCounters + m_sizeOfStatesData;
  static constexpr unsigned int m_serializeVersion = 0;
  /// Bit masks that clear one voxel in a byte of states. The index is the position of the voxel in
  /// the byte.
  static constexpr auto m_unsetBitMask = [] {
    std::array<unsigned char, 8 / BITS> masks{};
    for (std::size_t i = 0; i < masks.size(); ++i) {
      masks[i] = static_cast<unsigned char>(~((m_numVoxelStates - 1) << i * BITS));
    }
    return masks;
  }();

  /// The states of all voxels of a block. The voxel with the lowest address is in the lowest bits
  /// of the first word. With two bits for each voxel, one word holds a row of 32 voxels along x.
  using Words = std::array<std::uint64_t, m_sizeOfStatesData / 8>;

  explicit StatesField(unsigned char state = 0) { m_data = state; }
  ~StatesField() override { replaceChunk(nullptr, 0); }

  // Set all voxels to one state and free the memory chunk.
  void makeHomogeneous(unsigned char state) { freeVoxelStateData(state); }
  void initialize(unsigned char state) { freeVoxelStateData(state); }
  void freeVoxelStateData(unsigned char state) const { replaceChunk(nullptr, state); }
  /// Sets all voxels to one state, but allocates the memory chunk nevertheless, for callers that
  /// then write into it directly.
  void allocateVoxelStateData(unsigned char state) const;

  bool isHomogeneous() const { return !hasChunk(); }
  unsigned short numVoxelsOfState(unsigned char state) const {
    if (hasChunk()) return counts()[state];
    return homogeneousState() == state ? InBlockPositions::numVoxels() : 0;
  }

  unsigned char state(short address) const {
    return hasChunk() ? stateInChunk(address) : homogeneousState();
  }
  unsigned char state(Vec3<short> const& p) const { return state(p.x, p.y, p.z); }
  unsigned char state(short x, short y, short z) const {
    return state(InBlockPositions::voxelAddress(x, y, z));
  }
  /// Changes the state of a voxel from `from` to `to`. Returns false when the voxel has another
  /// state than `from`. In a homogeneous field, this changes all voxels, not only the one at
  /// `address`.
  bool replaceState(short address, unsigned char from, unsigned char to);

  // Read and write the states of all voxels at once, for algorithms that process whole rows of
  // voxels.
  void getStates(Words& words) const;
  void setStates(Words const& words);
  /// Returns the start of the voxel states in the memory chunk. The field must not be homogeneous.
  unsigned char* stateData() const { return fieldData() + m_sizeOfCounters; }

  /// Returns the size of the packed states in bytes, or 0 when the field is not packed.
  unsigned long long sizeOfCompressedData() const { return isCompressed() ? packedSize() : 0; }
  unsigned long long sizeInMemory() const override;
  unsigned int currentVersion() const override { return m_serializeVersion; }
  bool serialize(unsigned int& crc, std::ostream& out) const override;
  bool deserialize(unsigned int& crc, std::istream& in) override;

 protected:
  bool serializePacked(unsigned int& crc, std::ostream& out) const override;
  void compressData(int method, bool force) const override;
  void uncompressData() const override;

  /// Sets the state of a voxel. Returns false and changes nothing when the voxel already has this
  /// state, or when the bit of its current state is set in `keep`.
  bool setVoxelState(short address, unsigned char state, unsigned int keep) {
    if (!hasChunk()) {
      unsigned char const all = homogeneousState();
      if (all == state || keep >> all & 1) return false;
      allocateVoxelStateData(all);
    }
    unsigned char const old = stateInChunk(address);
    if (old == state || keep >> old & 1) return false;
    changeState(address, old, state);
    return true;
  }

 private:
  static constexpr unsigned char PLAIN = m_numVoxelStates;
  static constexpr int VOXELS_PER_BYTE = 8 / BITS;
  /// Packed data is kept only when it has fewer bytes than this. Otherwise, the field stays
  /// unpacked.
  static constexpr int m_compressedSizeLimit = m_sizeOfStatesData / 2;

  /// Returns the state of all voxels of a field without a memory chunk. The state is stored in
  /// m_data. A field that is marked as invalid counts as state 0.
  unsigned char homogeneousState() const {
    return m_data < m_numVoxelStates ? static_cast<unsigned char>(m_data) : 0;
  }
  unsigned short* counts() const { return reinterpret_cast<unsigned short*>(fieldData()); }
  unsigned int packedSize() const { return counts()[m_numVoxelStates]; }

  static int shiftOf(short address) { return address % VOXELS_PER_BYTE * static_cast<int>(BITS); }
  unsigned char stateInChunk(short address) const {
    return stateData()[address / VOXELS_PER_BYTE] >> shiftOf(address) & (m_numVoxelStates - 1);
  }
  void changeState(short address, unsigned char from, unsigned char to) {
    --counts()[from];
    if (++counts()[to] == InBlockPositions::numVoxels()) {
      makeHomogeneous(to);
      return;
    }
    unsigned char& byte = stateData()[address / VOXELS_PER_BYTE];
    int const cleared = byte & m_unsetBitMask[address % VOXELS_PER_BYTE];
    byte = static_cast<unsigned char>(cleared | to << shiftOf(address));
    setFieldState(PLAIN);
  }

  std::span<unsigned char const> packedStates() const;
  void keepPacked(std::span<unsigned char const> packed) const;
  void writePacked(unsigned int& crc, std::ostream& out,
                   std::span<unsigned char const> packed) const;
};

extern template class StatesField<1>;
extern template class StatesField<2>;

class SHAPEKERNEL_EXPORT VoxelBlock2StatesField : public StatesField<1> {
 public:
  using StatesField::StatesField;

  // Set the state of a voxel. The result is true when the state has changed.
  bool setState(short address, unsigned char state) { return setVoxelState(address, state, 0); }
  bool setState(Vec3<short> const& p, unsigned char state) {
    return setState(p.x, p.y, p.z, state);
  }
  bool setState(short x, short y, short z, unsigned char state) {
    return setState(InBlockPositions::voxelAddress(x, y, z), state);
  }
  void setState(unsigned char state) { makeHomogeneous(state); }
};

/// A field of two states that is never packed, so that it can be read without pinning its block.
class SHAPEKERNEL_EXPORT VoxelBlock2StatesFieldNC : public VoxelBlock2StatesField {
 public:
  using VoxelBlock2StatesField::VoxelBlock2StatesField;

  /// Reads a stored field. Returns false when the data is damaged. Packed data counts as damaged,
  /// because fields of this class are never packed.
  bool deserialize(unsigned int& crc, std::istream& in) override;

 protected:
  bool serializePacked(unsigned int& crc, std::ostream& out) const override;
  void compressData(int, bool) const override {}
  void uncompressData() const override {}
};

class SHAPEKERNEL_EXPORT VoxelBlock4StatesField : public StatesField<2> {
 public:
  using StatesField::StatesField;

  // Set the state of a voxel, unless the bit of its current state is set in `keep`. The result is
  // true when the state has changed.
  bool setState(short address, unsigned char state, unsigned char keep) {
    return setVoxelState(address, state, keep);
  }
  bool setState(Vec3<short> const& p, unsigned char state, unsigned char keep) {
    return setState(p.x, p.y, p.z, state, keep);
  }
  bool setState(short x, short y, short z, unsigned char state, unsigned char keep) {
    return setState(InBlockPositions::voxelAddress(x, y, z), state, keep);
  }
  /// Sets the state of all voxels, except those whose current state has its bit set in `keep`.
  void setState(unsigned char state, unsigned char keep);
};

}  // namespace pxg::geometry
