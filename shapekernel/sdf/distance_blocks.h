// The loop over blocks and voxels that all computations of distance fields share.
//
// A measure tells how far places are from a shape:
//
//   static constexpr bool MEASURES_ALL   whether voxels of outer void get a distance, too
//   Neighborhood                         what it remembers from one place to the next; its member
//                                        nearest stands for the part of the shape found last
//   bool begin(neighborhood, center)     for a block; false when all of it can be left out
//   void prepare(neighborhood, box, guesses)
//                                        for a few places in the box; guesses are what has been
//                                        nearest around it
//   float operator()(place, state, neighborhood, voxel)
//                                        the distance, no number when nothing is near; the voxel is
//                                        its address in the block
//   void finish(values, placeOf, neighborhood)
//                                        for a block whose distances are all there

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
  auto const placeOf = [&](Vec3<int> const& voxel) {
    Vec3<float> place;
    if (m_sampleAtVoxelCenter) {
      getVoxelCenter(place, voxel);
    } else {
      getVoxelMinCorner(place, voxel);
    }
    return place;
  };
  /// Whether any voxel has a distance.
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
    // Cells of eight voxels, of which some are wanted. What was nearest to the cells below is
    // replaced row by row.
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
          measure.prepare(neighborhood,
                          {placeOf(offset + corner), placeOf(offset + corner + Vec3<int>(1, 1, 1))},
                          guesses);
          isPrepared = true;
        }
        short const voxel = VoxelBlock::voxelAddress(Vec3<short>(p));
        float const distance = measure(placeOf(offset + p), state, neighborhood, voxel);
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
          return placeOf(p);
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
