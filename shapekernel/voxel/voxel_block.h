// A block of 32 x 32 x 32 voxels: the fields of its layers, and how many users they have.
//
// A block that has users keeps its fields plain. The first to pin it unpacks them, the last to
// leave packs them again, which is what lets large grids fit into memory.

#pragma once

#include <iosfwd>
#include <mutex>
#include <stdexcept>
#include <unordered_set>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/uuid.h"
#include "shapekernel/voxel/states_field.h"
#include "shapekernel/voxel/voxel_block_field.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

class SemiSparseVoxelGrid;

/// The few fields of a block by the ids of their layers, used like a map.
class VoxelBlockFields {
 public:
  struct Entry {
    unsigned int layer;
    VoxelBlockField* field;
  };

  Entry* begin() { return m_entries.begin(); }
  Entry* end() { return m_entries.end(); }
  Entry const* begin() const { return m_entries.begin(); }
  Entry const* end() const { return m_entries.end(); }
  std::size_t size() const { return m_entries.size(); }

  /// Null when there is none.
  VoxelBlockField* find(unsigned int layer) const {
    for (Entry const& entry : m_entries) {
      if (entry.layer == layer) return entry.field;
    }
    return nullptr;
  }
  VoxelBlockField& at(unsigned int layer) const {
    if (VoxelBlockField* const field = find(layer)) return *field;
    throw std::out_of_range("the block has no field of this layer");
  }
  /// Makes an entry without a field when there is none.
  VoxelBlockField*& operator[](unsigned int layer) {
    for (Entry& entry : m_entries) {
      if (entry.layer == layer) return entry.field;
    }
    m_entries.push_back({layer, nullptr});
    return m_entries[m_entries.size() - 1].field;
  }
  void erase(unsigned int layer) {
    for (Entry& entry : m_entries) {
      if (entry.layer == layer) {
        m_entries.erase(&entry);
        return;
      }
    }
  }

 private:
  SmallArray<Entry, 3> m_entries;
};

class SHAPEKERNEL_EXPORT VoxelBlock : public InBlockPositions {
 public:
  static constexpr VrnUuid m_voxelBlockClassId{"{D8D0F6B1-C0DD-4F12-95A7-D0B213F673E5}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// A block starts with one user.
  explicit VoxelBlock(SemiSparseVoxelGrid const& grid) : m_grid(grid) {}
  VoxelBlock(VoxelBlock const&) = delete;
  VoxelBlock& operator=(VoxelBlock const&) = delete;
  virtual ~VoxelBlock();

  virtual unsigned int currentVersion() const { return m_serializeVersion; }
  /// Stores the number of users alone; the grid stores the fields.
  virtual bool serialize(unsigned int& crc, std::ostream& out) const;
  virtual bool deserialize(unsigned int& crc, std::istream& in);
  virtual VrnUuid const& voxelBlockId() const { return voxelBlockClassId(); }
  virtual unsigned long long sizeInMemory() const;
  static VrnUuid const& voxelBlockClassId() { return m_voxelBlockClassId; }
  SemiSparseVoxelGrid const& grid() const { return m_grid; }

  // Any thread may pin and release a block, and blocks side by side. With 255 users at once, a
  // block stays in use for good.
  void addBlockUsage() const;
  /// The number of users left.
  unsigned char removeBlockUsage() const;
  unsigned char blockUsage() const;
  /// For those who can't be sure of a pin: pins the block when nobody else does, or when the
  /// layer's field is packed all the same. Tells whether it did.
  bool addBlockUsageIfNeeded(unsigned int layer) const;
  /// Marks the layer's field, which stays plain while the block is in use.
  void markFieldReadOnly(unsigned int layer, bool readOnly) const;

  /// Null when there is none.
  VoxelBlockField* fieldPtr(unsigned int layer) const { return m_fields.find(layer); }
  bool hasField(unsigned int layer) const { return fieldPtr(layer) != nullptr; }
  /// Adds the ids of the layers to the set.
  void getFieldLayers(std::unordered_set<unsigned int>& layers) const;
  /// Takes the field out of the block without deleting it.
  virtual void removeField(unsigned int layer) { m_fields.erase(layer); }

  /// The block owns its fields. Factories enter them under the ids of their layers.
  VoxelBlockFields m_fields;

 private:
  void uncompressFields() const;
  void compressFields() const;

  SemiSparseVoxelGrid const& m_grid;
  mutable std::mutex m_usageMutex;
  mutable unsigned char m_usage = 1;
};

/// A block with direct access to one field of four states.
class SHAPEKERNEL_EXPORT VoxelBlock4States : public VoxelBlock {
 public:
  static constexpr VrnUuid m_voxelBlock4statesId{"{2D791EB6-8175-4BD4-840C-E6D14CA56444}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// Takes or makes the field of the layer. With a layer above 63 there is none until it is set.
  VoxelBlock4States(SemiSparseVoxelGrid const& grid, unsigned int layer);

  VrnUuid const& voxelBlockId() const override { return m_voxelBlock4statesId; }
  unsigned long long sizeInMemory() const override { return VoxelBlock::sizeInMemory() + 8; }
  void removeField(unsigned int layer) override;

  /// Null when there is none, as after its removal; what follows needs one.
  VoxelBlock4StatesField* statesField() const { return m_statesField; }
  /// The field must be one of the block's.
  void setStatesField(VoxelBlock4StatesField* field) { m_statesField = field; }

  template <typename... Place>
  unsigned char state(Place const&... place) const {
    return m_statesField->state(place...);
  }
  /// Takes what the field's operation takes: a voxel's place or none, the state, and what to keep.
  template <typename... Arguments>
  auto setState(Arguments const&... arguments) {
    return m_statesField->setState(arguments...);
  }
  bool replaceState(short address, unsigned char from, unsigned char to) {
    return m_statesField->replaceState(address, from, to);
  }
  unsigned short numVoxelsOfState(unsigned char state) const {
    return m_statesField->numVoxelsOfState(state);
  }
  void makeHomogeneous(unsigned char state) { m_statesField->makeHomogeneous(state); }
  /// The state of all voxels, or more than 3 when they differ.
  unsigned char overallState() const { return m_statesField->fieldState(); }
  bool isCompressed() const { return m_statesField->isCompressed(); }

 private:
  VoxelBlock4StatesField* m_statesField = nullptr;
};

}  // namespace pxg::geometry
