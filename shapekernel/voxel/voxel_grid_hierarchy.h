// A hierarchy of coarser grids over a voxel grid, to find the relevant voxels quickly.
//
// Each level has half the resolution of the next finer one. The coarsest level is a single root
// voxel. A voxel is refined when there are relevant voxels below it; otherwise it is a leaf.
// Derived classes define which voxels are relevant, create the levels and mark the refined voxels.

#pragma once

#include <iosfwd>
#include <memory>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

/// A hierarchy of coarser grids over a voxel grid, the base grid. Level 0 is a single voxel, the
/// root. Each further level has twice the resolution of the one before. Level numLevels() is the
/// base grid.
class SHAPEKERNEL_EXPORT VoxelGridHierarchy {
 public:
  static constexpr VrnUuid CHUNK_TYPE_VOXELGRID_HIERARCHY{"{9F8B0CF1-1004-400D-AD28-C3C7F9E26A86}"};
  /// The field layer with one bit for each voxel. In the coarser grids, the bit is set for refined
  /// voxels. In the base grid, derived classes define its meaning.
  static constexpr VrnUuid m_bitFieldId{"{CA7595CE-96B9-4D49-88B7-01ECDF274D39}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// Creates the fields with one bit for each voxel. Several grids can share a factory, even when
  /// the field layer has a different id in each grid.
  class SHAPEKERNEL_EXPORT OneBitFieldFactory : public SemiSparseVoxelGrid::VoxelBlockFieldFactory {
   public:
    /// Returns the block's field with one bit for each voxel, and creates it when there is none.
    /// Returns null when the layer is not registered in the block's grid.
    VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const override;
  };

  /// Creates a hierarchy without levels. The base grid must not be null. The layer with one bit for
  /// each voxel is registered in the base grid, and stays registered.
  explicit VoxelGridHierarchy(std::shared_ptr<SemiSparseVoxelGrid> baseGrid);
  VoxelGridHierarchy(VoxelGridHierarchy const&) = delete;
  VoxelGridHierarchy& operator=(VoxelGridHierarchy const&) = delete;
  virtual ~VoxelGridHierarchy() = default;

  /// Creates the levels. Implementations do nothing when the hierarchy already exists. They also
  /// define the meaning of `option`.
  virtual void buildHierarchy(bool option) = 0;

  /// Returns the number of levels above the base grid, or 0 when the hierarchy has not been built.
  unsigned int numLevels() const { return static_cast<unsigned int>(m_levelGrids.size()); }
  Vec3<int> rootVoxelPos() const { return m_rootVoxelPos; }
  /// Returns the region of the base grid that a voxel of the given level covers. The region is
  /// empty when `level` is greater than numLevels().
  BoundingBox<Vec3<int>> embracedRegion(unsigned int level, Vec3<int> const& pos) const;
  /// Returns the size of the region that embracedRegion returns, as the difference between its last
  /// and its first voxel. A region of a single voxel therefore has size 0 along each axis.
  Vec3<int> embracedVolume(unsigned int level, Vec3<int> const& pos) const;
  /// Returns true when the voxel isn't refined. All voxels of the base grid are leaves. Returns
  /// false for positions in blocks that the level doesn't have.
  bool isLeaf(unsigned int level, Vec3<int> const& pos) const;
  /// Returns a box around all voxels of all blocks in the base grid.
  BoundingBox<Vec3<int>> computeBoundingBox() const;
  virtual unsigned long long sizeInMemory() const;

  /// Writes the hierarchy and its base grid as one chunk. Returns the identifier of the chunk, or a
  /// null identifier on failure.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const;
  /// Reads the hierarchy and replaces the blocks of the base grid. With a null identifier, reads
  /// the first hierarchy in the container. Returns false on failure; the hierarchy then has no
  /// levels.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id);
  // Write and read the data inside the chunk of a stored hierarchy. The public functions of the
  // same name open and close this chunk.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

 protected:
  /// Removes all levels, as if the hierarchy had never been built.
  virtual void clear();
  /// Removes all levels and creates `numLevels` new ones whose grids are empty.
  void createLevels(unsigned int numLevels);
  /// Marks a voxel as leaf or as refined. Returns true when this changes the voxel. Returns false
  /// for the base grid, whose voxels are always leaves.
  bool setLeaf(unsigned int level, Vec3<int> const& pos, bool leaf);

  std::shared_ptr<SemiSparseVoxelGrid> const m_baseGrid;
  /// The id that the layer with one bit for each voxel has in the base grid.
  unsigned int m_bitFieldLayer;
  Vec3<int> m_rootVoxelPos;

 private:
  using LevelGrids = std::vector<std::unique_ptr<SemiSparseVoxelGrid>>;

  std::unique_ptr<SemiSparseVoxelGrid> newLevelGrid() const;
  VoxelBlock2StatesField* findBits(unsigned int level, long long key) const;

  std::shared_ptr<OneBitFieldFactory> const m_bitFieldFactory;
  LevelGrids m_levelGrids;
  VrnUuid m_chunkId = VrnUuid::createRandom();
};

}  // namespace pxg::geometry
