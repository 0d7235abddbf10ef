#include "shapekernel/sdf/signed_distance_field.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/container.h"

namespace pxg::geometry {

template <typename Field>
VoxelBlockField* SignedDistanceField::LayerFactory<Field>::createVoxelBlockField(
    VoxelBlock& block) const {
  constexpr bool IS_TEMPORARY = std::is_same_v<Field, FloatField>;
  unsigned int const layer = IS_TEMPORARY ? m_signedDistanceField->m_tempFloatFieldLayerId
                                          : m_signedDistanceField->m_floatFieldLayerId;
  if (layer >= MAX_FIELD_LAYERS) return nullptr;
  VoxelBlockField*& field = block.m_fields[layer];
  if (!field) field = new Field;
  static_cast<Field*>(field)->reset();
  return field;
}

SignedDistanceField::SignedDistanceField(Vec3<float> const& gridOffset, float voxelSize,
                                         int threads, ProgressReporter* reporter)
    : SemiSparseVoxelGrid(threads, reporter), m_gridOffset(gridOffset), m_voxelSize(voxelSize) {
  registerFactories();
}

SignedDistanceField::SignedDistanceField(Vec3<float> const& gridOffset, float voxelSize,
                                         std::shared_ptr<ThreadPoolBase> pool,
                                         ProgressReporter* reporter)
    : SemiSparseVoxelGrid(std::move(pool), reporter),
      m_gridOffset(gridOffset),
      m_voxelSize(voxelSize) {
  registerFactories();
}

void SignedDistanceField::registerFactories() {
  m_tempFloatFieldLayerId = registerFieldLayer(
      m_signedDistanceFloatFieldId, std::make_shared<SignedDistanceFloatFieldFactory>(*this));
  m_floatFieldLayerId = registerFieldLayer(
      m_signedDistanceHalfFloatField, std::make_shared<SignedDistanceHalfFloatFieldFactory>(*this));
  registerMultithreadedClient(this);
  for (unsigned int i = 0; i < m_threadPool->numThreads(); ++i) {
    registerMultithreadedClient(m_threadPool->getThreadId(i));
  }
}

void SignedDistanceField::getVoxelMinCorner(Vec3<float>& corner, Vec3<int> const& voxel) const {
  corner = Vec3<float>(voxel) * m_voxelSize + m_gridOffset;
}

void SignedDistanceField::getVoxelCorner(Vec3<float>& position, Vec3<int> const& voxel,
                                         unsigned int corner) const {
  position = Vec3<float>(voxel) * m_voxelSize;
  for (unsigned int i = 0; i < 3; ++i) {
    if (corner >> i & 1) position[i] += m_voxelSize;
  }
  position += m_gridOffset;
}

void SignedDistanceField::getVoxelCenter(Vec3<float>& center, Vec3<int> const& voxel) const {
  float const half = 0.5f * m_voxelSize;
  center = Vec3<float>(half, half, half) + m_gridOffset + Vec3<float>(voxel) * m_voxelSize;
}

void SignedDistanceField::getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const {
  Vec3<float> const inVoxels = (position - m_gridOffset) / m_voxelSize;
  for (int i = 0; i < 3; ++i) {
    // A limit far outside of any grid, but small enough for the bits that a block key has for each
    // axis.
    float const limit = 1 << 25;
    voxel[i] =
        std::isnan(inVoxels[i]) ? -1 : static_cast<int>(std::clamp(inVoxels[i], -limit, limit));
  }
}

float SignedDistanceField::signedDistance(Vec3<int> const& voxel,
                                          BlocksToCompressKey const& client) const {
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  return signedDistance(key, address, client);
}

float SignedDistanceField::signedDistance(long long key, short address,
                                          BlocksToCompressKey const& client) const {
  auto const block = m_voxelBlocks.find(key);
  if (block == m_voxelBlocks.end()) return std::numeric_limits<float>::quiet_NaN();
  return use(key, *block->second, client).getValue(address);
}

float SignedDistanceField::setSignedDistance(Vec3<int> const& voxel, float value,
                                             BlocksToCompressKey const& client) {
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  auto const block = m_voxelBlocks.find(key);
  if (block == m_voxelBlocks.end()) return std::numeric_limits<float>::quiet_NaN();
  return use(key, *block->second, client).setValue(address, value);
}

void SignedDistanceField::setTempSignedDistance(Vec3<int> const& voxel, float value) {
  if (!isValidVoxel(voxel)) return;
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  if (!hasVoxelBlock(key)) {
    VoxelBlock* const block = voxelBlockPtr(key, VoxelBlock::m_voxelBlockClassId);
    voxelBlockFieldPtr(*block, m_signedDistanceFloatFieldId);
  }
  plainField<FloatField>(key, voxelBlock(key), m_tempFloatFieldLayerId, this)
      .setValue(address, value);
}

bool SignedDistanceField::makeFinalSignedDistance(long long key, bool releaseUsage) {
  auto const known = m_voxelBlocks.find(key);
  if (known == m_voxelBlocks.end()) return false;
  VoxelBlock& block = *known->second;
  if (!block.hasField(m_tempFloatFieldLayerId)) return true;
  auto const& values = plainField<FloatField>(key, block, m_tempFloatFieldLayerId, this);
  auto* const final =
      static_cast<HalfFloatField*>(voxelBlockFieldPtr(block, m_signedDistanceHalfFloatField));
  if (final) *final = values;
  removeVoxelBlockField(block, m_signedDistanceFloatFieldId);
  if (releaseUsage) {
    m_pinState = newPinState();
    block.removeBlockUsage();
  }
  return true;
}

bool SignedDistanceField::makeFinalSignedDistance(long long key, float* values, bool releaseUsage,
                                                  bool markReadOnly) {
  VoxelBlock* const block = voxelBlockPtr(key, VoxelBlock::m_voxelBlockClassId);
  return block && makeFinalSignedDistance(*block, values, releaseUsage, markReadOnly);
}

bool SignedDistanceField::makeFinalSignedDistance(VoxelBlock& block, float* values,
                                                  bool releaseUsage, bool markReadOnly) {
  auto* const final =
      static_cast<HalfFloatField*>(voxelBlockFieldPtr(block, m_signedDistanceHalfFloatField));
  if (!final) return false;
  final->setFloatData(values);
  if (releaseUsage) {
    m_pinState = newPinState();
    block.removeBlockUsage();
    if (markReadOnly) block.markFieldReadOnly(m_floatFieldLayerId, true);
  }
  return true;
}

float SignedDistanceField::maxDistance(long long key, BlocksToCompressKey const& client) const {
  auto const block = m_voxelBlocks.find(key);
  if (block == m_voxelBlocks.end()) return std::numeric_limits<float>::quiet_NaN();
  HalfFloatField const& values = use(key, *block->second, client);
  float largest = 0;
  for (int i = 0; i < VoxelBlock::numVoxels(); ++i) {
    float const distance = std::abs(values.getValue(static_cast<short>(i)));
    if (distance > largest) largest = distance;
  }
  return largest;
}

float SignedDistanceField::maxDistance() const {
  std::vector<long long> keys;
  keys.reserve(m_voxelBlocks.size());
  for (auto const& [key, block] : m_voxelBlocks) keys.push_back(key);
  std::vector<float> largest(keys.size());
  runAll(*m_threadPool, keys.size(), 1, [&](std::size_t i) {
    std::thread::id const thread = std::this_thread::get_id();
    largest[i] = maxDistance(keys[i], thread);
    updateCompression(thread);
  });
  updateCompression();
  return largest.empty() ? 0 : *std::max_element(largest.begin(), largest.end());
}

void SignedDistanceField::recenterBlocks() {
  if (m_voxelBlocks.empty()) return;
  BoundingBox<Vec3<int>> blocks;
  for (auto const& [key, block] : m_voxelBlocks) blocks.extend(voxelBlockPos(key));
  Vec3<int> const size = blocks.max - blocks.min + Vec3<int>(1, 1, 1);
  int cube = 1;
  while (cube < std::max({size.x, size.y, size.z})) cube *= 2;
  Vec3<int> shift;
  for (int i = 0; i < 3; ++i) {
    shift[i] = std::min((cube - size[i]) / 2, VoxelBlockOrdMax - blocks.max[i]);
  }
  releaseAllBlocks();  // pins are stored by block key, and shiftBlocks() changes the keys
  m_gridOffset -= Vec3<float>(shift * 32) * m_voxelSize;
  shiftBlocks(shift);
}

void SignedDistanceField::clear() {
  SemiSparseVoxelGrid::clear();
  m_gridOffset = {};
  m_voxelSize = 0;
}

unsigned long long SignedDistanceField::sizeInMemory() const {
  return SemiSparseVoxelGrid::sizeInMemory() + 40;
}

VrnUuid SignedDistanceField::serialize(serialization::OutputBuffer& out, bool compress) const {
  VrnUuid const grid = SemiSparseVoxelGrid::serialize(out, compress);
  if (grid.isNull() || !out.openChunk(CHUNK_TYPE_SIGNED_DISTANCE_FIELD, m_sdfChunkId, {grid})) {
    return {};
  }
  unsigned int crc = 0;
  bool const written = serialize(crc, out.streamBuffer());
  return out.closeChunk(crc, compress) && written ? m_sdfChunkId : VrnUuid();
}

bool SignedDistanceField::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, m_gridOffset);
  writeWithCrc(crc, out, m_voxelSize);
  return out.good();
}

bool SignedDistanceField::deserialize(serialization::InputBuffer& in, VrnUuid id) {
  if (id.isNull()) id = in.firstChunkOfType(CHUNK_TYPE_SIGNED_DISTANCE_FIELD);
  std::set<VrnUuid> const grids = in.dependenciesOfChunk(id);
  if (grids.empty()) return false;
  for (VrnUuid const& grid : grids) {
    if (!SemiSparseVoxelGrid::deserialize(in, grid)) return false;
  }
  unsigned int crc = 0;
  if (!in.openChunk(CHUNK_TYPE_SIGNED_DISTANCE_FIELD, id) || !deserialize(crc, in.streamBuffer()) ||
      !in.closeChunk(crc)) {
    return false;
  }
  m_sdfChunkId = id;
  return true;
}

bool SignedDistanceField::deserialize(unsigned int& crc, std::istream& in) {
  if (readValue(crc, in, ~m_serializeVersion) != m_serializeVersion) return false;
  auto const offset = readValue<Vec3<float>>(crc, in);
  auto const voxelSize = readValue<float>(crc, in);
  if (!in.good()) return false;
  m_gridOffset = offset;
  m_voxelSize = voxelSize;
  return true;
}

SignedDistanceField::ValidVoxelIteratorConst SignedDistanceField::validVoxelStart() const {
  return ValidVoxelIteratorConst(*this);
}

SignedDistanceField::ValidVoxelIteratorConst::ValidVoxelIteratorConst(
    SignedDistanceField const& field)
    : m_field(&field), m_block(field.m_voxelBlocks.begin()) {
  m_field->registerMultithreadedClient(this);
  updateCurVoxelPos();
  if (!stop() && !hasDistance()) iterToNextValidVoxel();
}

SignedDistanceField::ValidVoxelIteratorConst::~ValidVoxelIteratorConst() {
  m_field->updateCompression(this);
  m_field->unregisterMultithreadedClient(this);
}

void SignedDistanceField::ValidVoxelIteratorConst::iterToNextVoxel() {
  if (++m_voxelIndex == VoxelBlock::numVoxels()) {
    m_voxelIndex = 0;
    m_values = nullptr;
    m_field->updateCompression(this);
    ++m_block;
  }
  updateCurVoxelPos();
}

void SignedDistanceField::ValidVoxelIteratorConst::iterToNextValidVoxel() {
  do {
    iterToNextVoxel();
  } while (!stop() && !hasDistance());
}

void SignedDistanceField::ValidVoxelIteratorConst::updateCurVoxelPos() {
  if (stop()) return;
  m_curVoxelPos = voxelBlockOffset(m_block->first);
  addBlockVoxel(m_curVoxelPos, static_cast<short>(m_voxelIndex));
}

bool SignedDistanceField::ValidVoxelIteratorConst::hasDistance() {
  // The block can have been packed since the last call, when someone has unpinned the blocks of all
  // clients.
  if (!m_values || m_values->isCompressed()) {
    m_values = &m_field->use(m_block->first, *m_block->second, this);
  }
  return m_values->isValidValue(static_cast<short>(m_voxelIndex));
}

}  // namespace pxg::geometry
