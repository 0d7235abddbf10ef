// A grid for tests, with functions to add layers of fields and blocks.

#pragma once

#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

using namespace pxg::geometry;

template <typename Field>
struct LayerFactory : SemiSparseVoxelGrid::VoxelBlockFieldFactory {
  // Filled in by addLayer after the registration, since the id is not known earlier. A field
  // created before that would go to layer 0.
  unsigned int layer = 0;

  // Keeps a field that the block already has, so repeated calls return the same object.
  VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const override {
    VoxelBlockField*& field = block.m_fields[layer];
    if (!field) field = new Field;
    return field;
  }
};

/// Makes protected functions of the grid public for tests.
struct OpenGrid : SemiSparseVoxelGrid {
  explicit OpenGrid(std::shared_ptr<ThreadPoolBase> pool = nullptr)
      : SemiSparseVoxelGrid(std::move(pool), nullptr) {}
  using SemiSparseVoxelGrid::addBlockUsage;
  using SemiSparseVoxelGrid::deserialize;
  using SemiSparseVoxelGrid::removeBlockUsage;
  using SemiSparseVoxelGrid::serialize;
  using SemiSparseVoxelGrid::shiftBlocks;
  using SemiSparseVoxelGrid::sizeInMemory;

  // Counts in blocks, not voxels: x = 1 is the block that starts at voxel 32.
  VoxelBlock& block(int x, int y, int z) {
    return *voxelBlockPtr(voxelBlockIndexOfVoxelBlockPos(x, y, z), VoxelBlock::m_voxelBlockClassId);
  }

  template <typename Field>
  unsigned int addLayer(VrnUuid const& guid) {
    auto const factory = std::make_shared<LayerFactory<Field>>();
    return factory->layer = registerFieldLayer(guid, factory);
  }
  // The cast is unchecked: Field must be the type with which the layer of this id was added.
  template <typename Field>
  Field& field(VoxelBlock& block, VrnUuid const& guid) {
    return static_cast<Field&>(*voxelBlockFieldPtr(block, guid));
  }
};
