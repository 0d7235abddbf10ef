// The loop over the voxels of a block that all computations of distance fields use.
//
// It is a template. Its parameter Measure is a class that computes distances to a shape and has
// these members:
//
//   MEASURES_ALL   a constant: true when voxels of the outer void get a distance, too
//   Neighborhood   remembers results from one position to the next. Its member nearest is the id
//                  of the triangle or bar found last.
//   bool begin(neighborhood, center)
//                  is called first for a block. Returns false when no voxel in the block is near
//                  enough to the shape.
//   void prepare(neighborhood, box, guesses)
//                  is called before a few positions inside the box are measured. guesses are the
//                  ids found for positions around the box.
//   float operator()(position, state, neighborhood, voxel)
//                  returns the distance, or NaN when nothing is near enough. state is the state of
//                  the voxel (see VoxelShrinkWrap::State), and voxel its address in the block.
//   void finish(values, positionOf, neighborhood)
//                  is called last, when all distances of the block are known. values holds these
//                  distances, and positionOf(voxel) returns the position of a voxel.

#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <memory>

#include "shapekernel/sdf/compute_signed_distance_field.h"

namespace pxg::geometry {

template <typename Measure>
void ComputeSignedDistanceField::computeBlock(BlockThreadData& record,
                                              BoundingBox<Vec3<int>> const& domain,
                                              Measure const& measure) {
  Vec3<int> const offset = voxelBlockOffset(record.key);
  VoxelBlock4StatesField& statesField = stateField(*record.block);
  auto const positionOf = [&](Vec3<int> const& voxel) {
    Vec3<float> position;
    if (m_sampleAtVoxelCenter) {
      getVoxelCenter(position, voxel);
    } else {
      getVoxelMinCorner(position, voxel);
    }
    return position;
  };
  /// Measures all voxels of the block. Returns true when at least one has a distance.
  auto const measureAll = [&](float* values) {
    Vec3<float> first, last;
    getVoxelCenter(first, offset);
    getVoxelCenter(last, offset + Vec3<int>(31, 31, 31));
    typename Measure::Neighborhood neighborhood;
    if (!measure.begin(neighborhood, (first + last) * 0.5f)) return false;

    VoxelBlock4StatesField::Words states;
    statesField.getStates(states);
    std::fill_n(values, VoxelBlock::numVoxels(), std::numeric_limits<float>::quiet_NaN());
    bool hasDistances = false;
    // The block is divided into cells of 2 x 2 x 2 voxels, which are measured together. For each
    // column of cells, nearest holds what was found for the last cell. It serves as a guess for the
    // cell above.
    std::array<unsigned int, 256> nearest;
    nearest.fill(neighborhood.nearest);
    for (int cell = 0; cell < 4096; ++cell) {
      Vec3<int> const corner(cell % 16 * 2, cell / 16 % 16 * 2, cell / 256 * 2);
      auto const column = static_cast<std::size_t>(cell % 256);
      bool isPrepared = false;
      for (int i = 0; i < 8; ++i) {
        Vec3<int> const p = corner + Vec3<int>(i & 1, i >> 1 & 1, i >> 2);
        auto const row = static_cast<std::size_t>(32 * p.z + p.y);
        auto const state = static_cast<State>(states[row] >> 2 * p.x & 3);
        if (!Measure::MEASURES_ALL && state == OUTER_VOID) continue;
        if (!domain.contains(offset + p)) continue;
        if (!isPrepared) {
          std::array<unsigned int, 3> const guesses = {neighborhood.nearest, nearest[column],
                                                       nearest[column < 16 ? column : column - 16]};
          measure.prepare(
              neighborhood,
              {positionOf(offset + corner), positionOf(offset + corner + Vec3<int>(1, 1, 1))},
              guesses);
          isPrepared = true;
        }
        short const voxel = VoxelBlock::voxelAddress(Vec3<short>(p));
        float const distance = measure(positionOf(offset + p), state, neighborhood, voxel);
        values[voxel] = distance;
        hasDistances |= distance == distance;
      }
      if (isPrepared) nearest[column] = neighborhood.nearest;
    }
    measure.finish(
        values,
        [&](short voxel) {
          Vec3<int> p = offset;
          VoxelGridPositions::addBlockVoxel(p, voxel);
          return positionOf(p);
        },
        neighborhood);
    return hasDistances;
  };

  record.block->addBlockUsage();
  struct Release {
    void operator()(VoxelBlock const* block) const { block->removeBlockUsage(); }
  };
  std::unique_ptr<VoxelBlock const, Release> const pin(record.block);
  auto const values = std::make_unique_for_overwrite<float[]>(VoxelBlock::numVoxels());
  bool const hasDistances = measureAll(values.get());
  statesField.makeHomogeneous(OUTER_VOID);
  storeBlock(record.key, hasDistances ? values.get() : nullptr);
}

}  // namespace pxg::geometry
