/*
 * Encodes voxel normals as 32-bit codes and refuses normals that don't survive the round trip
 * through the packer. The base class does the packing and storing; this code supplies the method,
 * size limit and version, and falls back to codes of 0 when there is nothing to unpack or
 * unpacking fails. Access by address needs the plain chunk, since codes() reinterprets the chunk's
 * bytes whatever their state.
 */
#include "shapekernel/voxel/normal_field.h"

#include <algorithm>
#include <limits>
#include <numbers>

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

constexpr unsigned int BYTES_OF_PACKED_SIZE = 4;

}  // namespace

int VoxelBlockNormalField::m_compressedSizeLimit = m_sizeOfInternalNormalData;
int VoxelBlockNormalField::m_comprMethod = compression::LZMA;

void VoxelBlockNormalField::setAllCodes0() const {
  allocateWords();
  std::fill_n(codes(), InBlockPositions::numVoxels(), 0u);
}

bool VoxelBlockNormalField::setNormal(short address, Vec3<float> const& normal) {
  constexpr double MAX_ANGLE = 0.02 * std::numbers::pi / 180;
  VertexAttributePacker::Word code;
  m_vap.encodeNormal(code, normal);
  if (!(normal == Vec3<float>())) {
    Vec3<float> decoded;
    m_vap.decodeNormal(decoded, code);
    double const angle = math::angleBetween(Vec3<double>(normal), Vec3<double>(decoded));
    // Written as a negation so that a NaN angle, for which the comparison is false, is refused
    // too.
    if (!(angle <= MAX_ANGLE)) return false;
  }
  codes()[address] = static_cast<std::uint32_t>(code);
  return true;
}

Vec3<float> VoxelBlockNormalField::getNormal(short address) const {
  Vec3<float> normal;
  m_vap.decodeNormal(normal, codes()[address]);
  return normal;
}

void VoxelBlockNormalField::compressData(int, bool force) const {
  // Forcing lifts the limit, so even a packed form larger than the 32,768 * 4 = 131,072 plain
  // bytes replaces them.
  compressWords(m_comprMethod, force ? std::numeric_limits<unsigned long long>::max()
                                     : static_cast<unsigned long long>(m_compressedSizeLimit));
}

bool VoxelBlockNormalField::uncompressStoredData() const {
  if (!isCompressed()) {
    if (!hasChunk()) setAllCodes0();
    return true;
  }
  unsigned char* const words = uncompressedWords();
  if (!words) {
    setAllCodes0();
    return false;
  }
  // uncompressedWords reads the packed chunk, so the chunk may be replaced only now.
  replaceChunk(words, PLAIN);
  return true;
}

bool VoxelBlockNormalField::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, static_cast<unsigned short>(currentVersion()));
  return writeWords(crc, out, BYTES_OF_PACKED_SIZE, packedData());
}

bool VoxelBlockNormalField::serializePacked(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, static_cast<unsigned short>(currentVersion()));
  return writeWordsPacked(crc, out, BYTES_OF_PACKED_SIZE);
}

bool VoxelBlockNormalField::deserialize(unsigned int& crc, std::istream& in) {
  // A refused version leaves the field as it was, because readWords, which frees the old chunk
  // first, isn't reached.
  if (readValue<unsigned short>(crc, in, 1) > currentVersion()) return false;
  return readWords(crc, in, BYTES_OF_PACKED_SIZE);
}

}  // namespace pxg::geometry
