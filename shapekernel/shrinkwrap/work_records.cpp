// The working data of jobs on single blocks, and the packing of voxel lists.
//
// The addresses of neighbouring voxels are close to each other. Therefore a sorted list is packed
// as the differences between successive addresses, which are small numbers and compress well.

#include <algorithm>
#include <numeric>

#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

/// The lowest compression level at which the voxel lists in BlockThreadData are packed.
constexpr int PACKING_LEVEL = 3;

/// Resizes a vector of 16-bit numbers so that it holds `size` bytes. When `size` is odd, the last
/// byte is 0.
void* resizeShorts(void* vector, unsigned long long size) {
  // Serves as the allocation callback of compress and uncompress, which pass the vector as a void
  // pointer. A size of 5 bytes gives 3 numbers, or 6 bytes. The last number is cleared because
  // resize keeps old values in a vector that is used again.
  auto& list = *static_cast<std::vector<short>*>(vector);
  list.resize((size + 1) / 2);
  if (list.empty()) return nullptr;
  list.back() = 0;
  return list.data();
}

// Turns 5, 6, 7, 40 into 5, 1, 1, 33. The first address stays, so toSums can restore the list. An
// unsorted list also survives, because both casts wrap modulo 2^16.
void toDifferences(std::vector<short>& list) {
  std::adjacent_difference(list.begin(), list.end(), list.begin(),
                           [](short a, short b) { return static_cast<short>(a - b); });
}

void toSums(std::vector<short>& list) {
  std::partial_sum(list.begin(), list.end(), list.begin(),
                   [](short a, short b) { return static_cast<short>(a + b); });
}

/// Packs a list by a compression::Method. With an unknown method, the list is stored uncompressed.
std::vector<short> packed(std::vector<short> const& list, int method) {
  if (method < 0 || method > compression::LZMA) method = compression::STORED;
  std::vector<short> result;
  compression::compress(method, &result, resizeShorts, list.data(), 2 * list.size(), nullptr,
                        nullptr, compression::IN_ONE_CHUNK);
  return result;
}

}  // namespace

// Returns true if the list is now packed. The caller must remember this, because the numbers
// themselves don't show it. After false, the list holds plain addresses, but in sorted order.
bool VoxelShrinkWrap::compressBlockVoxelList(std::vector<short>& list, bool force) {
  if (list.empty()) return false;
  std::sort(list.begin(), list.end());
  toDifferences(list);
  std::vector<short> smaller = packed(list, compression::LZ4);
  // Both sizes count 16-bit numbers. With `force`, a result that saves no space is accepted too,
  // but an empty one isn't.
  if (smaller.empty() || (smaller.size() >= list.size() && !force)) {
    toSums(list);
    return false;
  }
  list.swap(smaller);
  return true;
}

// The list must be packed or empty, which isn't checked here. `expectedCount` merely reserves
// memory, and 0 means that the count is unknown.
void VoxelShrinkWrap::uncompressBlockVoxelList(std::vector<short>& list, long long expectedCount) {
  std::vector<short> plain;
  if (expectedCount > 0) plain.reserve(static_cast<std::size_t>(expectedCount));
  if (!list.empty()) compression::uncompress(&plain, resizeShorts, list.data());
  toSums(plain);
  list.swap(plain);
}

// Keeps the order of the list and doesn't compare sizes, unlike compressBlockVoxelList. A list
// that isn't empty is therefore replaced by its packed form in any case.
void VoxelShrinkWrap::compressCombinedBlockVoxelList(std::vector<short>* list, int method) {
  if (!list || list->empty()) return;
  toDifferences(*list);
  *list = packed(*list, method);
}

void VoxelShrinkWrap::uncompressCombinedBlockVoxelList(std::vector<short>* list) {
  if (list && !list->empty()) uncompressBlockVoxelList(*list, 0);
}

VoxelShrinkWrap::BlockThreadData* VoxelShrinkWrap::blockThreadData(long long key) {
  // The lookup inserts an empty pointer for a new key. If creating the record fails, the entry
  // must go again, since other code dereferences the records it finds.
  std::unique_ptr<BlockThreadData>& record = m_blockThreadData[key];
  if (!record) {
    try {
      record.reset(new BlockThreadData{this, &voxelBlock(key), key, {}, {}});
    } catch (...) {
      m_blockThreadData.erase(key);
      throw;
    }
  }
  return record.get();
}

// Destroys the records of blocks without voxels in `used`. Pointers that blockThreadData returned
// for them become invalid.
void VoxelShrinkWrap::freeUnusedBlockThreadData(VoxelLists const& used) const {
  std::erase_if(m_blockThreadData, [&](auto const& entry) {
    auto const voxels = used.find(entry.first);
    return voxels == used.end() || voxels->second.empty();
  });
}

// Appends without removing duplicates. It changes the shared sets without a lock, so calls for
// different records must not overlap.
void VoxelShrinkWrap::transferGlobalWorkingSets(BlockThreadData* record) {
  for (std::size_t i = 0; i < record->globalWorkingSets.size(); ++i) {
    for (auto const& [key, voxels] : record->globalWorkingSets[i]) {
      std::vector<short>& all = m_globalWorkingSets[i][key];
      all.insert(all.end(), voxels.begin(), voxels.end());
    }
    record->globalWorkingSets[i].clear();
  }
}

// `voxels` must hold plain addresses, because the list is marked as not packed.
void VoxelShrinkWrap::putList(BlockThreadData& record, unsigned int list,
                              std::vector<short> voxels) {
  record.voxelLists[list] = std::move(voxels);
  record.packedLists = static_cast<unsigned char>(record.packedLists & ~(1u << list));
}

// Unpacks the list first, so that the caller gets plain addresses, and leaves an empty list in the
// record.
std::vector<short> VoxelShrinkWrap::takeList(BlockThreadData& record, unsigned int list) {
  unpackBlockVoxelLists(&record, 1u << list);
  return std::exchange(record.voxelLists[list], {});
}

void VoxelShrinkWrap::countJob() const {
  if (m_progressReporter) m_threadPool->increaseProgressBar();
}

void VoxelShrinkWrap::packBlockVoxelLists(BlockThreadData* record, unsigned int mask) {
  if (record->owner->m_compressionLevel < PACKING_LEVEL) return;
  for (unsigned int i = 0; i < record->voxelLists.size(); ++i) {
    unsigned int const bit = 1u << i;
    // A list that is already packed must be skipped, as sorting it would destroy the packed bytes.
    if (!(mask & bit) || record->packedLists & bit) continue;
    if (compressBlockVoxelList(record->voxelLists[i], false)) {
      record->packedLists = static_cast<unsigned char>(record->packedLists | bit);
    }
  }
}

void VoxelShrinkWrap::unpackBlockVoxelLists(BlockThreadData* record, unsigned int mask) {
  if (record->owner->m_compressionLevel < PACKING_LEVEL) return;
  for (unsigned int i = 0; i < record->voxelLists.size(); ++i) {
    unsigned int const bit = 1u << i;
    if (!(mask & bit & record->packedLists) || record->voxelLists[i].empty()) continue;
    uncompressBlockVoxelList(record->voxelLists[i], 0);
    record->packedLists = static_cast<unsigned char>(record->packedLists & ~bit);
  }
}

}  // namespace pxg::geometry
