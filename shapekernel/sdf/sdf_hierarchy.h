// A hierarchy of voxels over a distance field, for renderers. It leads quickly to the voxels that
// have a distance.

#pragma once

#include "shapekernel/sdf/signed_distance_field.h"
#include "shapekernel/voxel/voxel_grid_hierarchy.h"

namespace pxg::geometry {

/// A hierarchy of coarser grids above a distance field. buildHierarchy() marks the voxels that have
/// a distance as used leaves. When these marks are changed afterwards, the coarser grids stay as
/// they are.
class SHAPEKERNEL_EXPORT SDFVoxelGridHierarchy : public VoxelGridHierarchy {
 public:
  static constexpr VrnUuid CHUNK_TYPE_SDF_VOXELGRID_HIERARCHY{
      "{A330A1E1-4441-41B1-9DEF-2BE25CC5CF56}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// Takes the distance field. Throws std::bad_cast when the grid is not a SignedDistanceField.
  explicit SDFVoxelGridHierarchy(std::shared_ptr<SemiSparseVoxelGrid> field);

  /// Builds the levels, and marks the voxels that have a distance as used leaves. Does nothing when
  /// the hierarchy is already built. Distances that are still in the temporary layer of the field
  /// are moved to its final layer first; with releaseUsage, their blocks are then unpinned.
  void buildHierarchy(bool releaseUsage) override;
  /// Removes all levels, so that the hierarchy can be built again. The marks in the field remain.
  void clear() override { VoxelGridHierarchy::clear(); }

  SignedDistanceField* signedDistanceField() { return &m_field; }
  SignedDistanceField const* signedDistanceField() const { return &m_field; }

  // The method by which the distances of the field are packed, a compression::Method.
  int compressionMethodOfScalarField() const;
  void setCompressionMethodOfScalarField(int method);

  /// Returns the layer that marks the used leaves in a block of the field, or null when the block
  /// has no such layer. Used leaves are voxels that have a distance.
  VoxelBlock2StatesField* bitFieldOfScalarField(VoxelBlock& block);
  VoxelBlock2StatesField const* bitFieldOfScalarField(VoxelBlock const& block) const;
  /// Marks a voxel as a used leaf, or removes this mark. Creates the block when it doesn't exist.
  /// Throws std::out_of_range when the block exists but has no layer for these marks.
  void setUsedLeaf(Vec3<int> const& voxel, bool used);
  bool isUsedLeaf(Vec3<int> const& voxel) const;
  /// Removes the used-leaf marks from all voxels. Blocks without a layer for these marks get one.
  void resetUsedLeaves();
  /// Removes the used-leaf marks from all voxels. Skips blocks without a layer for these marks.
  void resetBitFieldOfScalarField();

  /// Stores the hierarchy and the distances of the field. The position and the voxel size of the
  /// field are not stored: they are in the chunk that the field itself writes.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override;
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override;
  // Write and read the content of the hierarchy's own chunk, which is only a version number.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

 private:
  void markUsedLeaves(VoxelBlock& block);
  void refineAbove(long long key, VoxelBlock2StatesField const& usedLeaves);

  SignedDistanceField& m_field;
  VrnUuid m_sdfHierarchyChunkId = VrnUuid::createRandom();
};

}  // namespace pxg::geometry
