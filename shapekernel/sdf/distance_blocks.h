// The loop over blocks and voxels that all computations of distance fields share.
//
// A measure tells how far places are from a shape:
//
//   static constexpr bool MEASURES_ALL   whether voxels of outer void get a distance, too
//   bool isFar(center, guess)            whether all of the block around the place can be left out,
//                                        and what is nearest to it
//   float operator()(place, state, guesses, found)
//                                        the distance, no number when nothing is near
//
// Voxels start their search from what was nearest to their neighbours.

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

  struct Row {
    std::array<unsigned int, 32> nearest;
  };
  /// Whether any voxel has a distance.
  auto const measureBlock = [&](unsigned int block, float* values) {
    Vec3<int> const offset = blocks.position(block) * 32;
    Vec3<float> first, last;
    getVoxelCenter(first, offset);
    getVoxelCenter(last, offset + Vec3<int>(31, 31, 31));
    unsigned int guess = NO_ID;
    if (measure.isFar((first + last) * 0.5f, guess)) return false;

    VoxelBlock4StatesField::Words states;
    blocks[block].statesField()->getStates(states);
    Vec3<int> begin, end;
    for (int i = 0; i < 3; ++i) {
      begin[i] = std::max(domain.min[i], offset[i]) - offset[i];
      end[i] = std::min(domain.max[i], offset[i] + 31) - offset[i] + 1;
    }
    std::fill_n(values, VoxelBlock::numVoxels(), std::numeric_limits<float>::quiet_NaN());
    // What was nearest in the layer below, row by row replaced by this layer's.
    std::array<std::array<unsigned int, 32>, 32> nearest;
    for (auto& row : nearest) row.fill(guess);
    bool hasDistances = false;
    Vec3<int> p;
    for (p.z = begin.z; p.z < end.z; ++p.z) {
      for (p.y = begin.y; p.y < end.y; ++p.y) {
        auto const row = static_cast<std::size_t>(32 * p.z + p.y);
        auto& nearestInRow = nearest[static_cast<std::size_t>(p.y)];
        auto const& nearestInLastRow = nearest[static_cast<std::size_t>(std::max(p.y - 1, 0))];
        if (!Measure::MEASURES_ALL && states[row] == 0) continue;
        for (p.x = begin.x; p.x < end.x; ++p.x) {
          auto const state = static_cast<State>(states[row] >> 2 * p.x & 3);
          if (!Measure::MEASURES_ALL && state == OUTER_VOID) continue;
          Vec3<float> place;
          if (m_sampleAtVoxelCenter) {
            getVoxelCenter(place, offset + p);
          } else {
            getVoxelMinCorner(place, offset + p);
          }
          auto const x = static_cast<std::size_t>(p.x);
          std::array<unsigned int, 3> const guesses = {guess, nearestInRow[x], nearestInLastRow[x]};
          float const distance = measure(place, state, guesses, guess);
          nearestInRow[x] = guess;
          values[32 * row + x] = distance;
          hasDistances |= distance == distance;
        }
      }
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
