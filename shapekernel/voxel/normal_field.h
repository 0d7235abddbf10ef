#pragma once

#include "shapekernel/mesh/vertex_attribute_packer.h"
#include "shapekernel/voxel/packed_words.h"

namespace pxg::geometry {

/// A field with one unit normal for each voxel of a block, kept as a code of 32 bits. Normals are
/// read and written while the block is in use.
class SHAPEKERNEL_EXPORT VoxelBlockNormalField : public PackedWordsField<std::uint32_t> {
 public:
  static constexpr VertexAttributePacker m_vap{63, 32, 32, 48};
  static constexpr unsigned int m_sizeOfInternalNormalData = SIZE_OF_WORDS;
  static constexpr unsigned int m_serializeVersion = 0;
  /// A packed form of this size or more is not worth it.
  static int m_compressedSizeLimit;

  /// All normals get the code 0.
  void initialize() { setAllCodes0(); }
  /// Takes memory for normals that are not yet set.
  void allocateNormalData() const { allocateWords(); }
  void freeNormalData() const { replaceChunk(nullptr, PLAIN); }

  /// False, and nothing is stored, when the code would be more than 0.02 degrees off, as for a
  /// vector that is no unit normal. The zero vector has the code 0.
  bool setNormal(short address, Vec3<float> const& normal);
  Vec3<float> getNormal(short address) const;

  // How all normal fields are packed, a compression::Method, whatever their layer says.
  static int getCompressionMethod() { return m_comprMethod; }
  static void setCompressionMethod(int method) { m_comprMethod = method; }

  unsigned int currentVersion() const override { return m_serializeVersion; }
  bool serialize(unsigned int& crc, std::ostream& out) const override;
  bool deserialize(unsigned int& crc, std::istream& in) override;

 protected:
  unsigned long long sizeOfCompressedData() const { return packedData().size(); }
  void compressData(int method, bool force) const override;
  void uncompressData() const override { uncompressStoredData(); }
  bool serializePacked(unsigned int& crc, std::ostream& out) const override;
  bool uncompressStoredData() const override;

 private:
  std::uint32_t* codes() const { return reinterpret_cast<std::uint32_t*>(fieldData()); }
  void setAllCodes0() const;

  static int m_comprMethod;
};

}  // namespace pxg::geometry
