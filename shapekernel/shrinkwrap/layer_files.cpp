// Stores the layers of voxels by which the geometry grows. The wrap needs these layers later, when
// it shrinks back. They are packed in memory or, when the application has set a temporary folder,
// in files.

#include <filesystem>
#include <iostream>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/foundation/timer.h"
#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

bool VoxelShrinkWrap::setTempDir(std::string const& folder) {
  if (folder.empty()) {
    m_tempDir.clear();
    return true;
  }
  using std::filesystem::perms;
  std::error_code ignored;
  auto const status = std::filesystem::status(folder, ignored);
  if (!std::filesystem::exists(status)) {
    log::printMsg(std::cout, ZYLString("temp. dir \"%1\" does not exist").arg(ZYLString(folder)));
    return false;
  }
  if (!std::filesystem::is_directory(status)) {
    log::printMsg(std::cout,
                  ZYLString("temp. dir \"%1\" is not a directory").arg(ZYLString(folder)));
    return false;
  }
  auto const bits = static_cast<unsigned int>(status.permissions());
  for (perms const all : {perms::owner_all, perms::group_all, perms::others_all}) {
    if ((status.permissions() & all) == all) {
      m_tempDir = folder;
      return true;
    }
  }
  std::string letters = "rwxrwxrwx";
  for (unsigned int i = 0; i < 9; ++i) {
    if (!(bits >> (8 - i) & 1)) letters[i] = '-';
  }
  log::printMsg(std::cout,
                "temp. dir \"" + folder + "\" has not the right permissions: " + letters);
  return false;
}

/// Returns the name of the temporary file for a layer. Runs with the same settings get the same
/// name. LayerRecord::moveToFile then adds a number, so that no file is overwritten.
std::string VoxelShrinkWrap::getLayerFileName(int layer) const {
  Vec3<int> const voxels = size();
  std::array<int, 5> const settings = {voxels.x, voxels.y, voxels.z, m_numDilations,
                                       m_numContractions};
  auto const checksum =
      static_cast<int>(crc32(0, reinterpret_cast<char const*>(settings.data()), sizeof(settings)));
  std::array<char, 40> name;
  std::snprintf(name.data(), name.size(), "%016llX_%d.lay",
                static_cast<unsigned long long>(static_cast<long long>(checksum)), layer);
  return name.data();
}

void VoxelShrinkWrap::compressLayer(LayerRecord& record, VoxelLists const& layer,
                                    bool arePacked) const {
  if (arePacked) {
    VoxelLists plain = layer;
    for (auto& [key, voxels] : plain) uncompressBlockVoxelList(voxels, 0);
    compressLayer(record, plain, false);
    return;
  }
  Timer const timer;
  record.pack(layer, compression::LZ4, m_compressionLevel > 0, *m_threadPool);
  if (m_verboseLevel < 2) return;
  // Estimates the size of the unpacked layer: two bytes for each voxel, and 34 bytes for each block
  // that has voxels in the layer.
  unsigned long long const plainSize = 34 * layer.size() + 2 * sizeOfLayer(layer);
  unsigned long long const size = record.sizeInMemory();
  float const percent =
      plainSize ? 100 * static_cast<float>(size) / static_cast<float>(plainSize) : 0;
  tell(2, "  compression of voxel layer: %1 Bytes -> %2 Bytes (%3% in %4 s)", plainSize, size,
       percent, timer.current());
}

bool VoxelShrinkWrap::uncompressLayer(VoxelLists& layer, LayerRecord const& record) const {
  if (!record.unpack(layer, m_compressionLevel > 0, *m_threadPool)) return false;
  return std::all_of(layer.begin(), layer.end(),
                     [this](auto const& entry) { return isBlockOfDomain(entry.first); });
}

bool VoxelShrinkWrap::storeCompressedLayer(LayerRecord& record) {
  if (m_tempDir.empty() || m_compressedLayers.empty()) return false;
  std::string const name = getLayerFileName(static_cast<int>(m_compressedLayers.size()));
  auto const result = record.moveToFile(m_tempDir, name);
  if (result == LayerRecord::DONE) return true;
  ZYLString const text(result == LayerRecord::NOT_CREATED
                           ? "Failed to create temp. layer-file %1"
                           : "Failed to serialize layer in temp. layer-file %1");
  log::printMsg(std::cout, text.arg(ZYLString((std::filesystem::path(m_tempDir) / name).string())));
  return false;
}

bool VoxelShrinkWrap::loadCompressedLayer(LayerRecord& record) {
  if (record.file().empty()) return false;
  std::string const file = record.file();
  if (record.readFile()) return true;
  log::printMsg(std::cerr, ZYLString("Failed to read temp. layer-file %1").arg(ZYLString(file)));
  return false;
}

void VoxelShrinkWrap::compactifyLayer(VoxelLists& layer) {
  std::erase_if(layer, [](auto const& entry) { return entry.second.empty(); });
}

unsigned long long VoxelShrinkWrap::sizeOfLayer(VoxelLists const& layer) {
  unsigned long long size = 0;
  for (auto const& [key, voxels] : layer) size += voxels.size();
  return size;
}

}  // namespace pxg::geometry
