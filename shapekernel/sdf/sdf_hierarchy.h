// A hierarchy over the voxels of a distance field that have a distance, for renderers.

#pragma once

#include "shapekernel/sdf/signed_distance_field.h"
#include "shapekernel/voxel/voxel_grid_hierarchy.h"

namespace pxg::geometry {

/// Voxels with a distance are the used leaves. The marks can be changed; the levels above don't
/// follow.
class SHAPEKERNEL_EXPORT SDFVoxelGridHierarchy : public VoxelGridHierarchy {
 public:
  static constexpr VrnUuid CHUNK_TYPE_SDF_VOXELGRID_HIERARCHY{
      "{A330A1E1-4441-41B1-9DEF-2BE25CC5CF56}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// Throws std::bad_cast unless the grid is a SignedDistanceField.
  explicit SDFVoxelGridHierarchy(std::shared_ptr<SemiSparseVoxelGrid> field);

  /// Finishes the blocks that still have a temporary layer, and releases them when asked to. Does
  /// nothing while the hierarchy stands.
  void buildHierarchy(bool releaseUsage) override;
  /// Back to a hierarchy that is not built. The marks of the field stay.
  void clear() override { VoxelGridHierarchy::clear(); }

  SignedDistanceField* signedDistanceField() { return &m_field; }
  SignedDistanceField const* signedDistanceField() const { return &m_field; }

  // How the field's distances are packed, a compression::Method.
  int compressionMethodOfScalarField() const;
  void setCompressionMethodOfScalarField(int method);

  /// The marks of a block of the field, null when it has none.
  VoxelBlock2StatesField* bitFieldOfScalarField(VoxelBlock& block);
  VoxelBlock2StatesField const* bitFieldOfScalarField(VoxelBlock const& block) const;
  /// Makes the block when there is none. Throws std::out_of_range for one without marks.
  void setUsedLeaf(Vec3<int> const& voxel, bool used);
  bool isUsedLeaf(Vec3<int> const& voxel) const;
  /// Gives all blocks marks that are not set.
  void resetUsedLeaves();
  /// Unsets the marks that there are.
  void resetBitFieldOfScalarField();

  /// Stores the field's distances too, but neither its place nor its voxel size: these are in the
  /// field's own chunk.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override;
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override;
  // The payload of the hierarchy's own chunk alone, which is its version.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

 private:
  void markUsedLeaves(VoxelBlock& block);
  void refineAbove(long long key, VoxelBlock2StatesField const& usedLeaves);

  SignedDistanceField& m_field;
  VrnUuid m_sdfHierarchyChunkId = VrnUuid::createRandom();
};

}  // namespace pxg::geometry
