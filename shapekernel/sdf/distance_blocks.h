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
//   float operator()(place, state, neighborhood)
//                                        the distance, no number when nothing is near

#pragma once

#include <array>
#include <atomic>
#include <iostream>
#include <limits>
#include <memory>

#include "shapekernel/sdf/compute_signed_distance_field.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

template <typename... Values>
void ComputeSignedDistanceField::tell(Values const&... values) const {
  if (m_verboseLevel >= 2) (std::cout << ... << values) << std::endl;
}

template <typename Measure>
void ComputeSignedDistanceField::computeBlocks(BoundingBox<Vec3<int>> const& domain,
                                               Measure const& measure) {
  SignedDistanceField& output = *m_signedDistanceField;
  bool const packs = output.compressionMethodOfField(output.getFloatFieldLayerId()) != 0 &&
                     output.getCompressionLevel() >= 2;
  DomainBlocks const blocks(*this);
  std::vector<unsigned int> const visited =
      blocks.withStates(1 << INNER_VOID | 1 << GEOMETRY | 1 << WRAP);
  tell("# blocks to visit: ", visited.size());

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
  auto const measureBlock = [&](unsigned int block, float* values) {
    Vec3<int> const offset = blocks.position(block) * 32;
    Vec3<float> first, last;
    getVoxelCenter(first, offset);
    getVoxelCenter(last, offset + Vec3<int>(31, 31, 31));
    typename Measure::Neighborhood neighborhood;
    if (!measure.begin(neighborhood, (first + last) * 0.5f)) return false;

    VoxelBlock4StatesField::Words states;
    blocks[block].statesField()->getStates(states);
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
        float const distance = measure(placeOf(offset + p), state, neighborhood);
        values[32 * row + static_cast<std::size_t>(p.x)] = distance;
        hasDistances |= distance == distance;
      }
      if (isPrepared) nearest[column] = neighborhood.nearest;
    }
    return hasDistances;
  };

  std::atomic<unsigned int> numVisited = 0;
  runAll(*m_threadPool, visited.size(), 1, [&](std::size_t i) {
    unsigned int const number = numVisited++;
    if (m_verboseLevel >= 2 && number % 100 == 0) {
      std::scoped_lock const lock(m_mutex);
      std::cout << "\rblock " << number << "          " << std::flush;
    }
    unsigned int const block = visited[i];
    DomainBlocks::Pins const pin(blocks, {&block, 1}, false);
    auto const values = std::make_unique_for_overwrite<float[]>(VoxelBlock::numVoxels());
    bool const hasDistances = measureBlock(block, values.get());
    blocks[block].makeHomogeneous(OUTER_VOID);

    long long const key = blocks.key(block);
    VoxelBlock* target = nullptr;
    {
      std::scoped_lock const lock(m_mutex);
      if (hasDistances) {
        target = output.voxelBlockPtr(key, VoxelBlock::m_voxelBlockClassId);
      } else if (output.hasVoxelBlock(key)) {
        target = &output.voxelBlock(key);
      }
    }
    if (hasDistances) {
      output.makeFinalSignedDistance(*target, values.get(), packs, packs);
    } else if (target && packs) {
      while (target->removeBlockUsage() % 255 != 0) {
      }
    }
  });
}

}  // namespace pxg::geometry
