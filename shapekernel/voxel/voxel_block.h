// A block of 32 x 32 x 32 voxels. It holds the fields of its layers and counts its users.
//
// The fields of a block are unpacked while the block has users. The first user who pins the block
// unpacks the fields, and the last one who releases it packs them again. This way, large grids fit
// into memory.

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

/// The fields of a block, found by the ids of their layers. It is used like a map, but stored as a
/// short list, because a block has only few fields.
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

  /// Returns the field of the layer, or null when there is none.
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
  /// Returns the field pointer of the layer. Adds an entry with a null pointer when the layer has
  /// none.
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

  /// Creates a block that is already pinned by one user.
  explicit VoxelBlock(SemiSparseVoxelGrid const& grid) : m_grid(grid) {}
  VoxelBlock(VoxelBlock const&) = delete;
  VoxelBlock& operator=(VoxelBlock const&) = delete;
  virtual ~VoxelBlock();

  virtual unsigned int currentVersion() const { return m_serializeVersion; }
  /// Write and read the number of users. The fields of the block are not included, because the grid
  /// stores them separately.
  virtual bool serialize(unsigned int& crc, std::ostream& out) const;
  virtual bool deserialize(unsigned int& crc, std::istream& in);
  virtual VrnUuid const& voxelBlockId() const { return voxelBlockClassId(); }
  virtual unsigned long long sizeInMemory() const;
  static VrnUuid const& voxelBlockClassId() { return m_voxelBlockClassId; }
  SemiSparseVoxelGrid const& grid() const { return m_grid; }

  // Pin and release the block. Any number of threads may call these functions, on the same or on
  // different blocks. At most 255 users are counted. A block that has reached this number stays
  // pinned forever.
  void addBlockUsage() const;
  /// Releases the block. Returns the number of remaining users.
  unsigned char removeBlockUsage() const;
  unsigned char blockUsage() const;
  /// Pins the block, unless it is already pinned and the layer's field is unpacked. Returns true
  /// when this call has pinned the block, so that the caller has to release it. Returns false and
  /// does nothing when the block has no field of the layer.
  bool addBlockUsageIfNeeded(unsigned int layer) const;
  /// Marks the layer's field as read-only, or removes the mark. Marking can pack the field. If the
  /// block is pinned, the function therefore unpacks the field again.
  void markFieldReadOnly(unsigned int layer, bool readOnly) const;

  /// Returns the field of the layer, or null when there is none.
  VoxelBlockField* fieldPtr(unsigned int layer) const { return m_fields.find(layer); }
  bool hasField(unsigned int layer) const { return fieldPtr(layer) != nullptr; }
  /// Adds to the set the ids of all layers of which the block has a field.
  void getFieldLayers(std::unordered_set<unsigned int>& layers) const;
  /// Removes the field from the block without deleting it.
  virtual void removeField(unsigned int layer) { m_fields.erase(layer); }

  /// The fields of the block, which owns them. The factories of the layers add their fields here.
  VoxelBlockFields m_fields;

 private:
  void uncompressFields() const;
  void compressFields() const;

  SemiSparseVoxelGrid const& m_grid;
  mutable std::mutex m_usageMutex;
  mutable unsigned char m_usage = 1;
};

/// A block whose voxels have one of four states each. It has direct access to the field that stores
/// these states, the states field.
class SHAPEKERNEL_EXPORT VoxelBlock4States : public VoxelBlock {
 public:
  static constexpr VrnUuid m_voxelBlock4statesId{"{2D791EB6-8175-4BD4-840C-E6D14CA56444}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// Creates a block with a new states field for the layer. When the layer's id is 64 or more, no
  /// field is created, and setStatesField has to be called.
  VoxelBlock4States(SemiSparseVoxelGrid const& grid, unsigned int layer);

  VrnUuid const& voxelBlockId() const override { return m_voxelBlock4statesId; }
  unsigned long long sizeInMemory() const override { return VoxelBlock::sizeInMemory() + 8; }
  void removeField(unsigned int layer) override;

  /// Returns the states field, or null when it has been removed or not yet been set. The functions
  /// of this class that access states must not be called while it is null.
  VoxelBlock4StatesField* statesField() const { return m_statesField; }
  /// Sets the field from which state() reads and to which setState() writes. It must be one of the
  /// fields in m_fields.
  void setStatesField(VoxelBlock4StatesField* field) { m_statesField = field; }

  template <typename... Position>
  unsigned char state(Position const&... position) const {
    return m_statesField->state(position...);
  }
  /// Sets the state of one voxel or of all voxels. The arguments are those of
  /// VoxelBlock4StatesField::setState.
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
  /// Returns the state of all voxels when they have the same state and the field stores only this
  /// one. Otherwise, returns a number greater than 3.
  unsigned char overallState() const { return m_statesField->fieldState(); }
  bool isCompressed() const { return m_statesField->isCompressed(); }

 private:
  VoxelBlock4StatesField* m_statesField = nullptr;
};

}  // namespace pxg::geometry
