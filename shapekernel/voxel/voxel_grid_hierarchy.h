// Coarser and coarser grids over a grid of voxels, for those who look for the part that is filled.
//
// Each level halves the resolution, up to a single root voxel. A voxel that is refined has voxels
// of interest below it; any other is a leaf. What is of interest, a derived class decides: it makes
// the levels and marks what is refined.

#pragma once

#include <iosfwd>
#include <memory>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

/// Levels are counted from 0, the root, to numLevels(), the base grid.
class SHAPEKERNEL_EXPORT VoxelGridHierarchy {
 public:
  static constexpr VrnUuid CHUNK_TYPE_VOXELGRID_HIERARCHY{"{9F8B0CF1-1004-400D-AD28-C3C7F9E26A86}"};
  /// The layer with one bit for each voxel; in the levels, it is set for those that are refined.
  static constexpr VrnUuid m_bitFieldId{"{CA7595CE-96B9-4D49-88B7-01ECDF274D39}"};
  static constexpr unsigned int m_serializeVersion = 0;

  /// Serves any grid, each under the id that the layer has there.
  class SHAPEKERNEL_EXPORT OneBitFieldFactory : public SemiSparseVoxelGrid::VoxelBlockFieldFactory {
   public:
    /// Null when the block's grid doesn't know the layer.
    VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const override;
  };

  /// The grid must be there. It learns the layer of bits, and keeps it.
  explicit VoxelGridHierarchy(std::shared_ptr<SemiSparseVoxelGrid> baseGrid);
  VoxelGridHierarchy(VoxelGridHierarchy const&) = delete;
  VoxelGridHierarchy& operator=(VoxelGridHierarchy const&) = delete;
  virtual ~VoxelGridHierarchy() = default;

  /// Does nothing while the hierarchy stands. The argument is the derived class's own.
  virtual void buildHierarchy(bool option) = 0;

  /// 0 until the hierarchy is built.
  unsigned int numLevels() const { return static_cast<unsigned int>(m_levelGrids.size()); }
  Vec3<int> rootVoxelPos() const { return m_rootVoxelPos; }
  /// The voxels of the base grid below a voxel; empty below the base grid.
  BoundingBox<Vec3<int>> embracedRegion(unsigned int level, Vec3<int> const& pos) const;
  /// From the first to the last of these voxels: 0 along each axis when it is one.
  Vec3<int> embracedVolume(unsigned int level, Vec3<int> const& pos) const;
  /// False also where a level has no voxels at all.
  bool isLeaf(unsigned int level, Vec3<int> const& pos) const;
  /// The voxels of all blocks of the base grid.
  BoundingBox<Vec3<int>> computeBoundingBox() const;
  virtual unsigned long long sizeInMemory() const;

  /// Stores the base grid too. The result is null on failure.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const;
  /// Replaces the blocks of the base grid too. After a failure the hierarchy is not built. A null
  /// identifier stands for the first hierarchy.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id);
  // The payload of the chunk alone.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

 protected:
  /// Back to a hierarchy that is not built.
  virtual void clear();
  /// Makes the grids of so many levels, without a voxel.
  void createLevels(unsigned int numLevels);
  /// True when this changes the voxel. The base grid has no leaves to set.
  bool setLeaf(unsigned int level, Vec3<int> const& pos, bool leaf);

  std::shared_ptr<SemiSparseVoxelGrid> const m_baseGrid;
  /// The id of the layer of bits in the base grid.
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
