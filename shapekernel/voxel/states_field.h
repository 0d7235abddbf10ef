// Fields that keep one of two or one of four states for each voxel of a block.
//
// The bits of the voxels lie behind the number of voxels in each state. Counts are kept up to date,
// so a field notices when all voxels agree, and then needs no memory. Packed or not, a field knows
// its counts; the voxels can be read and written while it is not packed.

#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "shapekernel/voxel/voxel_block_field.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

/// What the fields with states of one and of two bits share.
template <unsigned int BITS>
class SHAPEKERNEL_EXPORT StatesField : public VoxelBlockField {
 public:
  static constexpr int m_numVoxelStates = 1 << BITS;
  static constexpr unsigned short m_sizeOfCounters = 2 * m_numVoxelStates;
  static constexpr unsigned short m_sizeOfStatesData = InBlockPositions::numVoxels() / 8 * BITS;
  static constexpr unsigned short m_sizeOfCombinedData = m_sizeOfCounters + m_sizeOfStatesData;
  static constexpr unsigned int m_serializeVersion = 0;
  /// For each voxel of a byte, what clears its bits.
  static constexpr auto m_unsetBitMask = [] {
    std::array<unsigned char, 8 / BITS> masks{};
    for (std::size_t i = 0; i < masks.size(); ++i) {
      masks[i] = static_cast<unsigned char>(~((m_numVoxelStates - 1) << i * BITS));
    }
    return masks;
  }();

  /// The states of all voxels, lowest address in the lowest bits. Of two bits each, a word is a row
  /// along x.
  using Words = std::array<std::uint64_t, m_sizeOfStatesData / 8>;

  explicit StatesField(unsigned char state = 0) { m_data = state; }
  ~StatesField() override { replaceChunk(nullptr, 0); }

  // All voxels take the state; the memory is freed.
  void makeHomogeneous(unsigned char state) { freeVoxelStateData(state); }
  void initialize(unsigned char state) { freeVoxelStateData(state); }
  void freeVoxelStateData(unsigned char state) const { replaceChunk(nullptr, state); }
  /// The same with memory taken, for writers that fill it themselves.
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
  /// Gives the voxel another state if it has the first one, and tells whether it had. When all
  /// voxels have it, all change.
  bool replaceState(short address, unsigned char from, unsigned char to);

  // All states at once, for algorithms that work on whole rows.
  void getStates(Words& words) const;
  void setStates(Words const& words);
  /// The bits of the voxels in the chunk, which must exist.
  unsigned char* stateData() const { return fieldData() + m_sizeOfCounters; }

  /// Bytes of the packed states, 0 when they are not packed.
  unsigned long long sizeOfCompressedData() const { return isCompressed() ? packedSize() : 0; }
  unsigned long long sizeInMemory() const override;
  unsigned int currentVersion() const override { return m_serializeVersion; }
  bool serialize(unsigned int& crc, std::ostream& out) const override;
  bool deserialize(unsigned int& crc, std::istream& in) override;

 protected:
  bool serializePacked(unsigned int& crc, std::ostream& out) const override;
  void compressData(int method, bool force) const override;
  void uncompressData() const override;

  /// False when the voxel has the state already, or one whose bit is set in keep.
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
  /// A packed form of this size or more is not worth it.
  static constexpr int m_compressedSizeLimit = m_sizeOfStatesData / 2;

  /// The tag, but for an invalidated field without values.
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

  // True when the voxel changed.
  bool setState(short address, unsigned char state) { return setVoxelState(address, state, 0); }
  bool setState(Vec3<short> const& p, unsigned char state) {
    return setState(p.x, p.y, p.z, state);
  }
  bool setState(short x, short y, short z, unsigned char state) {
    return setState(InBlockPositions::voxelAddress(x, y, z), state);
  }
  void setState(unsigned char state) { makeHomogeneous(state); }
};

/// Never packed, so that it can be read without pinning its block.
class SHAPEKERNEL_EXPORT VoxelBlock2StatesFieldNC : public VoxelBlock2StatesField {
 public:
  using VoxelBlock2StatesField::VoxelBlock2StatesField;

  /// Refuses packed states.
  bool deserialize(unsigned int& crc, std::istream& in) override;

 protected:
  bool serializePacked(unsigned int& crc, std::ostream& out) const override;
  void compressData(int, bool) const override {}
  void uncompressData() const override {}
};

class SHAPEKERNEL_EXPORT VoxelBlock4StatesField : public StatesField<2> {
 public:
  using StatesField::StatesField;

  // Voxels in a state whose bit is set in keep stay as they are. True when the voxel changed.
  bool setState(short address, unsigned char state, unsigned char keep) {
    return setVoxelState(address, state, keep);
  }
  bool setState(Vec3<short> const& p, unsigned char state, unsigned char keep) {
    return setState(p.x, p.y, p.z, state, keep);
  }
  bool setState(short x, short y, short z, unsigned char state, unsigned char keep) {
    return setState(InBlockPositions::voxelAddress(x, y, z), state, keep);
  }
  /// Sets all voxels.
  void setState(unsigned char state, unsigned char keep);
};

}  // namespace pxg::geometry
