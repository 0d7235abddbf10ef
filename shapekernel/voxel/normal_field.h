#pragma once

#include "shapekernel/mesh/vertex_attribute_packer.h"
#include "shapekernel/voxel/packed_words.h"

namespace pxg::geometry {

/// A field with one unit normal for each voxel of a block, each encoded in 32 bits. Normals may be
/// read and written only while the block is pinned.
class SHAPEKERNEL_EXPORT VoxelBlockNormalField : public PackedWordsField<std::uint32_t> {
 public:
  static constexpr VertexAttributePacker m_vap{63, 32, 32, 48};
  static constexpr unsigned int m_sizeOfInternalNormalData = SIZE_OF_WORDS;
  static constexpr unsigned int m_serializeVersion = 0;
  /// Packed data is kept only when it has fewer bytes than this. Otherwise, the normals stay
  /// unpacked.
  static int m_compressedSizeLimit;

  /// Sets the codes of all normals to 0. getNormal then returns (0, 0, -1) for each voxel.
  void initialize() { setAllCodes0(); }
  /// Allocates memory for the normals without initializing it.
  void allocateNormalData() const { allocateWords(); }
  void freeNormalData() const { replaceChunk(nullptr, PLAIN); }

  /// Stores the normal of a voxel. A vector that isn't of unit length is stored by its direction.
  /// Returns false and stores nothing when the decoded normal would deviate by more than 0.02
  /// degrees. This can happen when a component isn't between -1 and 1, or when the vector is
  /// shorter than 1e-15.
  ///
  /// The zero vector can be stored, too. Its code is 0, for which getNormal returns (0, 0, -1).
  bool setNormal(short address, Vec3<float> const& normal);
  Vec3<float> getNormal(short address) const;

  // The compression::Method by which the normal fields of all grids are packed. The method that a
  // grid has set for the layer is ignored.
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
