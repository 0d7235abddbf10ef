/*
 * Counts the users of a block and unpacks or packs its fields when the count leaves or reaches
 * zero. One mutex guards both the count and these transitions, so a thread that has pinned the
 * block finds the fields unpacked. The count itself is stored with the block.
 */
#include "shapekernel/voxel/voxel_block.h"

#include <limits>
#include <new>

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

namespace {

/// The highest number of users that the counter can hold. A block that reaches it stays pinned
/// forever, because further users can't be counted.
constexpr unsigned char PINNED_FOREVER = std::numeric_limits<unsigned char>::max();

}  // namespace

VoxelBlock::~VoxelBlock() {
  for (auto const& [layer, field] : m_fields) delete field;
}

void VoxelBlock::addBlockUsage() const {
  std::scoped_lock const lock(m_usageMutex);
  // Unpacking comes before counting, so an exception leaves the count at 0 and the next user tries
  // again.
  if (m_usage == 0) uncompressFields();
  if (m_usage != PINNED_FOREVER) ++m_usage;
}

unsigned char VoxelBlock::removeBlockUsage() const {
  std::scoped_lock const lock(m_usageMutex);
  // Without the test for 0, a surplus release would wrap the count to 255 and pin the block
  // forever.
  if (m_usage == 0 || m_usage == PINNED_FOREVER) return m_usage;
  if (--m_usage == 0) compressFields();
  return m_usage;
}

unsigned char VoxelBlock::blockUsage() const {
  std::scoped_lock const lock(m_usageMutex);
  return m_usage;
}

bool VoxelBlock::addBlockUsageIfNeeded(unsigned int layer) const {
  std::scoped_lock const lock(m_usageMutex);
  VoxelBlockField const* const field = fieldPtr(layer);
  // An unpacked field isn't enough while there are no users, since the next release by another
  // user could pack it.
  if (!field || (m_usage > 0 && !field->isCompressed())) return false;
  uncompressFields();
  if (m_usage != PINNED_FOREVER) ++m_usage;
  return true;
}

void VoxelBlock::markFieldReadOnly(unsigned int layer, bool readOnly) const {
  std::scoped_lock const lock(m_usageMutex);
  VoxelBlockField* const field = fieldPtr(layer);
  if (!field) return;
  field->markCompressedFieldReadOnly(readOnly);
  if (m_usage > 0) field->uncompressData();
}

void VoxelBlock::uncompressFields() const {
  for (auto const& [layer, field] : m_fields) field->uncompressData();
}

// The caller must hold m_usageMutex. A failure is caught for each field, so the others are still
// packed.
void VoxelBlock::compressFields() const {
  for (auto const& [layer, field] : m_fields) {
    try {
      field->compressData(m_grid.compressionMethodOfField(layer), false);
    } catch (std::bad_alloc const&) {
      // There is not enough memory to pack the field, so it stays unpacked.
    }
  }
}

void VoxelBlock::getFieldLayers(std::unordered_set<unsigned int>& layers) const {
  for (auto const& [layer, field] : m_fields) layers.insert(layer);
}

unsigned long long VoxelBlock::sizeInMemory() const {
  // A block with one homogeneous field gives 65 + 16 + 8 = 89.
  unsigned long long size = 65;
  for (auto const& [layer, field] : m_fields) size += 16 + field->sizeInMemory();
  return size;
}

bool VoxelBlock::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, blockUsage());
  return out.good();
}

bool VoxelBlock::deserialize(unsigned int& crc, std::istream& in) {
  readWithCrc(crc, in, m_usage);
  return in.good();
}

VoxelBlock4States::VoxelBlock4States(SemiSparseVoxelGrid const& grid, unsigned int layer)
    : VoxelBlock(grid) {
  if (layer >= SemiSparseVoxelGrid::MAX_FIELD_LAYERS) return;
  // The entry holds null until the field exists. If `new` throws, the base destructor deletes only
  // that null.
  VoxelBlockField*& field = m_fields[layer];
  field = m_statesField = new VoxelBlock4StatesField;
}

void VoxelBlock4States::removeField(unsigned int layer) {
  // The lookup must precede the removal, after which the layer is no longer found.
  if (fieldPtr(layer) == m_statesField) m_statesField = nullptr;
  VoxelBlock::removeField(layer);
}

}  // namespace pxg::geometry
