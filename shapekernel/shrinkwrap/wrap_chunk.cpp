// Stores a shrink-wrap in a container. It is a chunk of its own, which refers to the chunk of the
// voxel grid.
//
// Lists of voxels are stored as packed layers. Reading also has to be safe for manipulated files
// whose checksums are correct. Therefore each count is compared with the number of bytes left, and
// each voxel with the domain.

#include <algorithm>
#include <cmath>
#include <set>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using Packs = std::vector<std::vector<unsigned char>>;

/// The numbers of steps in a stored shrink-wrap must be smaller than this, otherwise the file is
/// damaged. The highest number that a run can store is 2 * (2^21 - 1): the wrap moves into voids by
/// at most 2^21 - 1 steps, and then out again in up to twice as many.
constexpr int MAX_STORED_STEPS = 1 << 22;

// Stores 64 bits on every platform, so that the layout doesn't depend on the width of size_t.
void writeSize(unsigned int& crc, std::ostream& out, std::size_t size) {
  writeWithCrc(crc, out, static_cast<unsigned long long>(size));
}

/// Writes packed triangles. The checksum covers only their sizes, so reading doesn't notice all
/// damage to the triangles themselves.
void writePacks(unsigned int& crc, std::ostream& out, Packs const& packs) {
  writeSize(crc, out, packs.size());
  for (auto const& pack : packs) {
    writeSize(crc, out, pack.size());
    out.write(reinterpret_cast<char const*>(pack.data()),
              static_cast<std::streamsize>(pack.size()));
  }
}

bool readPacks(unsigned int& crc, std::istream& in, Packs& packs) {
  auto count = readValue<unsigned long long>(crc, in);
  for (; count > 0; --count) {
    auto const size = readValue<unsigned long long>(crc, in);
    // This comparison must come before the allocation, otherwise a damaged size could request a
    // huge amount of memory.
    if (size > bytesLeft(in)) return false;
    auto& pack = packs.emplace_back(size);
    in.read(reinterpret_cast<char*>(pack.data()), static_cast<std::streamsize>(size));
    // Checks the header of the pack while reading. The uncompressed size must be a multiple of the
    // size of a triangle, so that no partial triangle remains at the end.
    auto const sizes = compression::blockSizes(pack);
    if (!sizes || sizes->raw % sizeof(VoxelShrinkWrap::Triangle) != 0) return false;
  }
  return in.good();
}

}  // namespace

// Writes the grid first, because its identifier is entered as a dependency when the chunk of the
// wrap is opened. Returns a null identifier on failure.
VrnUuid VoxelShrinkWrap::serialize(serialization::OutputBuffer& out, bool compress) const {
  VrnUuid const grid = SemiSparseVoxelGrid::serialize(out, compress);
  if (grid.isNull()) return {};
  if (!out.openChunk(CHUNK_TYPE_VOXELSHRINKWRAP, m_wrapChunkId, {grid})) return {};
  unsigned int crc = 0;
  bool const isWritten = serialize(crc, out.streamBuffer());
  // closeChunk stands first in the condition, so the chunk is closed even when writing its
  // contents has failed.
  return out.closeChunk(crc, compress) && isWritten ? m_wrapChunkId : VrnUuid();
}

// Replaces the whole state of the object. If reading fails or throws, the object is left empty
// instead of half filled. A null identifier selects the first shrink-wrap chunk in the container.
bool VoxelShrinkWrap::deserialize(serialization::InputBuffer& in, VrnUuid id) {
  int const level = m_compressionLevel;
  forgetEverything();
  if (id.isNull()) id = in.firstChunkOfType(CHUNK_TYPE_VOXELSHRINKWRAP);
  auto const read = [&] {
    // The grid has to be read before the wrap, because hasSoundDomain compares the stored domain
    // with the blocks of the grid.
    for (VrnUuid const& grid : in.dependenciesOfChunk(id)) {
      if (!SemiSparseVoxelGrid::deserialize(in, grid)) return false;
    }
    unsigned int crc = 0;
    return in.openChunk(CHUNK_TYPE_VOXELSHRINKWRAP, id) && deserialize(crc, in.streamBuffer()) &&
           in.closeChunk(crc);
  };
  try {
    if (!read()) {
      forgetEverything();
      return false;
    }
  } catch (...) {
    forgetEverything();
    throw;
  }
  // Before the voxelized stage, the compression level from before the call is set again. From that
  // stage on, the level stays as it is after reading.
  if (getShrinkWrapPassState() < VOXELIZED) SemiSparseVoxelGrid::setCompressionLevel(level);
  // The identifier is taken over after success, and the next call of serialize opens its chunk
  // with it.
  m_wrapChunkId = id;
  return true;
}

// Used both before reading and after a failed attempt. The qualified call runs the clear method of
// this class even if a derived class overrides it.
void VoxelShrinkWrap::forgetEverything() {
  VoxelShrinkWrap::clear();
  m_voxelDomain = {};
  m_inputBox = {};
  m_keepAsGeometryVoxels.clear();
  m_temporaryGeometryVoxels.clear();
  m_actualVoxelSize = 1;
  m_passState = 0;
  m_hasFailed = false;
}

// Writes the contents of the chunk. The values have no tags, so the order and types here must
// match the reading method exactly. A change to either one needs the same change in the other.
bool VoxelShrinkWrap::serialize(unsigned int& crc, std::ostream& out) const {
  auto const write = [&](auto const&... values) { (writeWithCrc(crc, out, values), ...); };
  // Stores an empty domain when the object has no blocks, as after a call of clear.
  auto const domain = m_voxelBlocks.empty() ? BoundingBox<Vec3<int>>() : m_voxelDomain;
  // The version and the domain come first, because the reader checks them before it interprets
  // anything else.
  write(m_serializeVersion, domain.min, domain.max);
  auto const writeLists = [&](VoxelLists const& lists) {
    return serialize(crc, out, lists, this, false);
  };
  // Before the wrap is finished, its voxels are collected from the states of the grid. The reader
  // puts them into m_wrapVoxels in both cases.
  bool const isWritten =
      writeLists(m_passState == FINISHED ? m_wrapVoxels : voxelsOfState(WRAP)) &&
      writeLists(m_keepAsGeometryVoxels) && writeLists(m_temporaryGeometryVoxels) &&
      writeLayers(crc, out) && writeLists(m_dilationFront) &&
      std::all_of(m_globalWorkingSets.begin(), m_globalWorkingSets.end(), writeLists) &&
      writeRecords(crc, out);
  if (!isWritten) return false;

  write(m_gridOrigin, m_actualVoxelSize, m_numDilations, m_configuredNumDilations,
        m_numContractions, m_configuredNumContractions, m_penetrationDepthWithRetraction,
        m_configuredPenetrationDepthWithRetraction, m_blockingGapSizeForPenetrationWithRetraction,
        m_numProgressSteps, m_verboseLevel, m_ignoreTriangleFeatures, m_savedIgnoreTriangleFeatures,
        m_doubleFirstPassVoxelSize, m_numFirstPassSteps);
  writeSize(crc, out, m_seedPoints.size());
  for (Vec3<float> const& seed : m_seedPoints) write(seed);
  // There is one seed voxel for each seed point, because the file has a single count for both. If
  // three points have only one voxel so far, two voxels at 0 fill the gap.
  for (std::size_t i = 0; i < m_seedPoints.size(); ++i) {
    write(i < m_seedVoxels.size() ? m_seedVoxels[i] : Vec3<int>());
  }
  write(m_finalPenetrationDepth, m_configuredFinalPenetrationDepth);
  // The results of these calls needn't be tested, because a failed stream stays failed and is
  // noticed at the end.
  writeLockedVoxels(crc, out);
  writePacks(crc, out, m_primaryTrianglePacks);
  writePacks(crc, out, m_secondaryTrianglePacks);
  write(m_numPrimaryTriangles, m_numSecondaryTriangles, m_inputBox.min, m_inputBox.max,
        m_retractNonConvexRegions, m_useErosion, m_memoryBaseline, m_passState);
  return out.good();
}

// Reads the values in the order in which serialize writes them. After a failure, the members are
// partly filled, and the caller has to reset the object.
bool VoxelShrinkWrap::deserialize(unsigned int& crc, std::istream& in) {
  auto const read = [&](auto&... values) { (readWithCrc(crc, in, values), ...); };
  // Reads the flags as bytes, of which any value but 0 means true. A bool must not be read
  // directly, because other values than 0 and 1 are undefined behaviour.
  auto const readFlags = [&](auto&... flags) {
    ((flags = readValue<unsigned char>(crc, in) != 0), ...);
  };
  // The fallback is the complement of the version, so it can't be mistaken for a match.
  if (readValue(crc, in, ~m_serializeVersion) != m_serializeVersion) return false;
  read(m_voxelDomain.min, m_voxelDomain.max);
  // The domain must be checked before the lists are read, because the keys of records and locked
  // voxels are tested against it.
  if (!in.good() || !hasSoundDomain()) return false;
  auto const readLists = [&](VoxelLists& lists) { return deserialize(crc, in, lists, this); };
  // The chain stops at the first failure. Continuing would interpret the following bytes from a
  // wrong position.
  bool const isRead =
      readLists(m_wrapVoxels) && readLists(m_keepAsGeometryVoxels) &&
      readLists(m_temporaryGeometryVoxels) && readLayers(crc, in) && readLists(m_dilationFront) &&
      std::all_of(m_globalWorkingSets.begin(), m_globalWorkingSets.end(), readLists) &&
      readRecords(crc, in);
  if (!isRead) return false;

  read(m_gridOrigin, m_actualVoxelSize, m_numDilations, m_configuredNumDilations, m_numContractions,
       m_configuredNumContractions, m_penetrationDepthWithRetraction,
       m_configuredPenetrationDepthWithRetraction, m_blockingGapSizeForPenetrationWithRetraction,
       m_numProgressSteps, m_verboseLevel);
  readFlags(m_ignoreTriangleFeatures, m_savedIgnoreTriangleFeatures, m_doubleFirstPassVoxelSize);
  read(m_numFirstPassSteps);
  auto const numSeeds = readValue<unsigned long long>(crc, in);
  // A seed takes 24 bytes: three floats for the point and three integers for the voxel. With 48
  // bytes left, at most 2 seeds are accepted. The test precedes the resizing, so that a damaged
  // count can't request too much memory.
  if (numSeeds > bytesLeft(in) / 24) return false;
  m_seedPoints.resize(numSeeds);
  m_seedVoxels.resize(numSeeds);
  for (Vec3<float>& seed : m_seedPoints) read(seed);
  for (Vec3<int>& seed : m_seedVoxels) read(seed);
  read(m_finalPenetrationDepth, m_configuredFinalPenetrationDepth);
  if (!readLockedVoxels(crc, in) || !readPacks(crc, in, m_primaryTrianglePacks) ||
      !readPacks(crc, in, m_secondaryTrianglePacks)) {
    return false;
  }
  read(m_numPrimaryTriangles, m_numSecondaryTriangles, m_inputBox.min, m_inputBox.max);
  readFlags(m_retractNonConvexRegions, m_useErosion);
  read(m_memoryBaseline, m_passState);
  // Before the final pass, the seed voxels are dropped, including those that were written merely
  // to fill the gap.
  if (m_passState < FINAL_PASS) m_seedVoxels.clear();
  // The settings are checked last, because their limits depend on the domain, the number of layers
  // and the pass state.
  return in.good() && hasSoundSettings();
}

bool VoxelShrinkWrap::serialize(unsigned int& crc, std::ostream& out, LayerRecord const& record) {
  return record.serialize(crc, out);
}

bool VoxelShrinkWrap::deserialize(unsigned int& crc, std::istream& in, LayerRecord& record) {
  return record.deserialize(crc, in);
}

// Writes the number of lists that aren't empty and, unless it is 0, one layer record with all of
// them. For three lists of which two are empty, this is a 1 followed by the record.
bool VoxelShrinkWrap::serialize(unsigned int& crc, std::ostream& out, VoxelLists const& lists,
                                VoxelShrinkWrap const* owner, bool arePacked) {
  if (arePacked) {
    // Unpacks a copy, so that the lists of the caller stay packed.
    VoxelLists plain = lists;
    for (auto& [key, voxels] : plain) uncompressBlockVoxelList(voxels, 0);
    return serialize(crc, out, plain, owner, false);
  }
  auto const numLists = std::count_if(lists.begin(), lists.end(),
                                      [](auto const& entry) { return !entry.second.empty(); });
  writeSize(crc, out, static_cast<std::size_t>(numLists));
  // No record follows a count of 0. The reader relies on this and stops there too.
  if (numLists == 0) return out.good();
  LayerRecord record;
  record.pack(lists, compression::LZMA, owner->m_compressionLevel > 0, *owner->m_threadPool);
  return record.serialize(crc, out);
}

bool VoxelShrinkWrap::deserialize(unsigned int& crc, std::istream& in, VoxelLists& lists,
                                  VoxelShrinkWrap const* owner) {
  // The count only tells whether a record follows. With 0, `lists` stays unchanged.
  if (readValue<unsigned long long>(crc, in) == 0) return in.good();
  LayerRecord record;
  return record.deserialize(crc, in) && owner->uncompressLayer(lists, record);
}

/// Writes a list of addresses. Packed lists are blocks of the block compressor, padded to a
/// multiple of 16 bits.
bool VoxelShrinkWrap::serialize(unsigned int& crc, std::ostream& out,
                                std::vector<short> const& list, bool pack) {
  std::vector<short> packed;
  if (pack) {
    // Packing works in place, so it needs a copy of the constant list.
    packed = list;
    compressCombinedBlockVoxelList(&packed, compression::LZMA);
  }
  std::span<short const> const values(pack ? packed : list);
  // This is the number of 16-bit values that follow, not the number of addresses when the list is
  // packed. An empty list consists of just this 0.
  writeSize(crc, out, values.size());
  writeWithCrc(crc, out, values);
  return out.good();
}

bool VoxelShrinkWrap::deserialize(unsigned int& crc, std::istream& in, std::vector<short>& list,
                                  bool isPacked) {
  auto const size = readValue<unsigned long long>(crc, in);
  // Each value takes 2 bytes, so 10 remaining bytes allow at most 5 values. Dividing the remaining
  // bytes avoids the overflow that doubling a damaged size could cause.
  if (size > bytesLeft(in) / 2) return false;
  list.resize(size);
  readWithCrc(crc, in, std::span(list));
  if (isPacked && !list.empty()) {
    auto const* const bytes = reinterpret_cast<unsigned char const*>(list.data());
    // The headers must be checked before unpacking, because uncompress gets a pointer without a
    // length and depends on the sizes in the data.
    if (!compression::blockSizes({bytes, 2 * list.size()})) return false;
    uncompressCombinedBlockVoxelList(&list);
    // An empty list is stored with size 0, so packed data without any address can't come from
    // serialize.
    if (list.empty()) return false;
  }
  // A block has 32 * 32 * 32 = 32768 voxels, so the addresses 0 to 32767 are just the values of a
  // short that aren't negative. Damaged differences such as 32767 and 1 add up to -32768 after
  // wrapping, and are rejected here.
  return in.good() && std::none_of(list.begin(), list.end(), [](short a) { return a < 0; });
}

bool VoxelShrinkWrap::serialize(unsigned int& crc, std::ostream& out,
                                std::unordered_set<short> const& set) {
  // The order of a hash set is unspecified, so equal sets may be written in different orders. The
  // reader doesn't depend on the order.
  return serialize(crc, out, std::vector<short>(set.begin(), set.end()), false);
}

bool VoxelShrinkWrap::deserialize(unsigned int& crc, std::istream& in,
                                  std::unordered_set<short>& set) {
  std::vector<short> list;
  if (!deserialize(crc, in, list, false)) return false;
  set = {list.begin(), list.end()};
  return true;
}

// Has no count of lists, because the reader goes through the same arrays of the record. A missing
// record counts as a failure.
bool VoxelShrinkWrap::serialize(unsigned int& crc, std::ostream& out,
                                BlockThreadData const* record) {
  if (!record) return false;
  for (unsigned int i = 0; i < record->voxelLists.size(); ++i) {
    std::vector<short> list = record->voxelLists[i];
    // Lists that are packed in memory are unpacked in the copy first. Otherwise they would be
    // packed twice, and the reader would take packed bytes for addresses.
    if (record->packedLists >> i & 1) uncompressBlockVoxelList(list, 0);
    serialize(crc, out, list, true);
  }
  return std::all_of(
      record->globalWorkingSets.begin(), record->globalWorkingSets.end(),
      [&](VoxelLists const& set) { return serialize(crc, out, set, record->owner, false); });
}

// The lists are plain afterwards, whether or not they were packed in memory when they were
// written. The bits in packedLists aren't changed here.
bool VoxelShrinkWrap::deserialize(unsigned int& crc, std::istream& in, BlockThreadData* record) {
  return record &&
         std::all_of(record->voxelLists.begin(), record->voxelLists.end(),
                     [&](std::vector<short>& list) { return deserialize(crc, in, list, true); }) &&
         std::all_of(record->globalWorkingSets.begin(), record->globalWorkingSets.end(),
                     [&](VoxelLists& set) { return deserialize(crc, in, set, record->owner); });
}

/// Writes the layers of voxels by which the geometry has grown. In memory, the layers are packed by
/// a fast method. Here, they are packed again by a method that saves more space.
bool VoxelShrinkWrap::writeLayers(unsigned int& crc, std::ostream& out) const {
  writeSize(crc, out, m_compressedLayers.size());
  for (LayerRecord const& layer : m_compressedLayers) {
    // The new packing goes into a separate record, so the layer in memory keeps its own.
    LayerRecord stored;
    VoxelLists voxels;
    if (!layer.copyTo(stored) || !uncompressLayer(voxels, stored)) return false;
    stored.pack(voxels, compression::LZMA, m_compressionLevel > 0, *m_threadPool);
    if (!stored.serialize(crc, out)) return false;
  }
  return out.good();
}

bool VoxelShrinkWrap::readLayers(unsigned int& crc, std::istream& in) {
  auto count = readValue<unsigned long long>(crc, in);
  // Assumes at least 16 bytes for each layer, so 160 remaining bytes allow at most 10 layers.
  if (count > bytesLeft(in) / 16) return false;
  for (; count > 0; --count) {
    // The layer stays packed as it was stored. It is unpacked here just to check it, and the
    // voxels are discarded, so damage is noticed now and not when the layer is used.
    LayerRecord& layer = m_compressedLayers.emplace_back();
    VoxelLists voxels;
    if (!layer.deserialize(crc, in) || !uncompressLayer(voxels, layer)) return false;
  }
  return true;
}

bool VoxelShrinkWrap::writeRecords(unsigned int& crc, std::ostream& out) const {
  writeSize(crc, out, m_blockThreadData.size());
  for (auto const& [key, record] : m_blockThreadData) {
    writeWithCrc(crc, out, key);
    if (!serialize(crc, out, record.get())) return false;
  }
  return out.good();
}

// The count isn't used to reserve memory. Each round needs a valid key, so the loop ends at the
// first key outside the domain.
bool VoxelShrinkWrap::readRecords(unsigned int& crc, std::istream& in) {
  auto count = readValue<unsigned long long>(crc, in);
  for (; count > 0; --count) {
    auto const key = readValue<long long>(crc, in, -1);
    // The key must be tested first, because blockThreadData looks up the block and adds a record
    // for it.
    if (!isBlockOfDomain(key) || !deserialize(crc, in, blockThreadData(key))) return false;
  }
  return in.good();
}

bool VoxelShrinkWrap::writeLockedVoxels(unsigned int& crc, std::ostream& out) const {
  writeSize(crc, out, m_lockedWrapVoxels.size());
  for (auto const& [key, voxels] : m_lockedWrapVoxels) {
    writeWithCrc(crc, out, key);
    serialize(crc, out, voxels, false);
  }
  return out.good();
}

// The set for a key is created after the key has passed the test. If a key occurs twice, the later
// set replaces the earlier one.
bool VoxelShrinkWrap::readLockedVoxels(unsigned int& crc, std::istream& in) {
  auto count = readValue<unsigned long long>(crc, in);
  for (; count > 0; --count) {
    auto const key = readValue<long long>(crc, in, -1);
    if (!isBlockOfDomain(key) || !deserialize(crc, in, m_lockedWrapVoxels[key], false))
      return false;
  }
  return in.good();
}

/// Returns true when the domain is valid: it is either empty, or it starts at 0, consists of whole
/// blocks, and all of these blocks exist and have a field of states.
bool VoxelShrinkWrap::hasSoundDomain() const {
  // An empty domain is valid only without blocks, which is the case for which serialize stores it.
  if (m_voxelDomain.isEmpty()) return m_voxelBlocks.empty();
  if (m_voxelDomain.min != Vec3<int>()) return false;
  unsigned long long numBlocks = 1;
  for (int i = 0; i < 3; ++i) {
    int const max = m_voxelDomain.max[i];
    // A grid that isn't a real volume has a single layer of voxels, so its highest z must be 0 and
    // counts as one block.
    bool const isFlat = i == 2 && !isRealVolume();
    // The highest coordinate must be the last one of a block. For example, 63 is accepted and
    // gives 2 blocks, while 64 is rejected. Negative values fail as well, because their remainder
    // is never 31.
    if (isFlat ? max != 0 : max % 32 != 31 || max > VoxelAddressShiftMask) return false;
    numBlocks *= static_cast<unsigned long long>(max / 32 + 1);
  }
  // A domain up to (63, 31, 31) needs 2 * 1 * 1 = 2 blocks. Since the test below also requires
  // each key to lie in the domain, an equal number means that no block is absent.
  if (numBlocks != m_voxelBlocks.size()) return false;
  return std::all_of(m_voxelBlocks.begin(), m_voxelBlocks.end(), [this](auto const& entry) {
    // The cast gives null for a block of another type, which makes the domain invalid.
    auto const* const block = dynamic_cast<VoxelBlock4States const*>(entry.second);
    return isBlockOfDomain(entry.first) && block && block->statesField();
  });
}

// Checks the numbers that come from the file against the limits of the grid. It must run after the
// domain has been checked and the layers have been read.
bool VoxelShrinkWrap::hasSoundSettings() const {
  int const stage = getShrinkWrapPassState();
  constexpr int LAST_STAGE = FINAL_PASS | FINAL_VOID_CLEANED;
  // The state can combine several bits, so its highest value is the one with both final bits set.
  // FINISHED is exempt from this range. The stage is tested separately, because a value within the
  // range can still contain an invalid stage.
  if (m_passState != FINISHED && (m_passState < 0 || m_passState > LAST_STAGE)) return false;
  if (m_passState != FINISHED && stage > FINAL_VOID_CLEANED) return false;
  // Without voxels there is no extent to compare with, so the remaining numbers aren't checked.
  if (m_voxelDomain.isEmpty()) return true;
  Vec3<int> const extent = size();
  int const longest = std::max({extent.x, extent.y, extent.z});
  // Allows -1 dilations: the computation of signed distance fields stores this number, because it
  // doesn't grow the geometry.
  auto const isDilation = [&](int steps) { return -1 <= steps && steps < longest; };
  auto const areSteps = [](auto... steps) {
    return ((0 <= steps && steps < MAX_STORED_STEPS) && ...);
  };
  // A NaN as voxel size fails the first comparison, and infinity fails the second. The dilations
  // must be tested before the layers: as they are at least -1, the sum m_numDilations + 1 can't
  // become negative and turn into a huge unsigned limit. With 3 dilations, up to 4 layers are
  // allowed, and with -1 none.
  return m_actualVoxelSize > 0 && std::isfinite(m_actualVoxelSize) && isFinite(m_gridOrigin) &&
         isDilation(m_numDilations) && isDilation(m_configuredNumDilations) &&
         m_compressedLayers.size() <= static_cast<std::size_t>(m_numDilations + 1) &&
         areSteps(m_numContractions, m_configuredNumContractions, m_penetrationDepthWithRetraction,
                  m_configuredPenetrationDepthWithRetraction,
                  m_blockingGapSizeForPenetrationWithRetraction, m_numFirstPassSteps,
                  m_finalPenetrationDepth, m_configuredFinalPenetrationDepth);
}

}  // namespace pxg::geometry
