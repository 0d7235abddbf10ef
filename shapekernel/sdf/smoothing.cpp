// Smooths a distance field. The new distance of a voxel is computed from all distances around it,
// but only replaces the old one where it is smaller.
//
// Each neighbour of the smoothed voxel has a weight w, which falls with the number of steps between
// the two. The neighbour contributes w * (distance of the smoothed voxel) + (1 - w) * (distance of
// the neighbour). The sum of all contributions is divided by the sum of the weights w. The weights
// are at most 1, so the result is usually farther from 0 than an average would be.
//
// Each block is copied together with the nearest voxels of its neighbours. So all rows of voxels
// can be processed in the same way, 32 voxels at a time. The blocks of the old field are freed as
// soon as no other block needs them.

#include <algorithm>
#include <array>
#include <iostream>
#include <limits>
#include <optional>

#include "shapekernel/foundation/timer.h"
#include "shapekernel/sdf/compute_signed_distance_field.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"

namespace pxg::geometry {

namespace {

using Values = SignedDistanceField::HalfFloatField;

constexpr int RADIUS = 3;
constexpr int WIDTH = 32 + 2 * RADIUS;
constexpr float NO_DISTANCE = std::numeric_limits<float>::quiet_NaN();

// one value for each voxel of a row
using Lanes = std::array<float, 32>;
/// Returns the weight w for a voxel that is the given number of steps away from the smoothed one.
float weightOf(int steps, int radius, int pass, int numPasses) {
  float const weight = static_cast<float>(radius - steps - pass + numPasses) /
                       static_cast<float>(radius + numPasses);
  return std::clamp(weight, 0.f, 1.f);
}

using Weights = std::array<float, RADIUS + 1>;

Weights weightsOf(int pass, int numPasses) {
  Weights weights;
  for (int steps = 0; steps <= RADIUS; ++steps) {
    weights[static_cast<std::size_t>(steps)] = weightOf(steps, RADIUS, pass, numPasses);
  }
  return weights;
}

std::size_t stepsBetween(int dx, int dy, int dz) {
  return static_cast<std::size_t>(std::max({std::abs(dx), std::abs(dy), std::abs(dz)}));
}

/// Returns the smoothed distance of a voxel, or its own distance if that is smaller.
/// distanceAt(step) returns the distance of a neighbour, or nothing for neighbours that are left
/// out.
template <typename DistanceAt>
float smoothedValue(float own, int radius, int pass, int numPasses, DistanceAt const& distanceAt) {
  float sum = 0, sumOfWeights = 0;
  Vec3<int> step;
  for (step.z = -radius; step.z <= radius; ++step.z) {
    for (step.y = -radius; step.y <= radius; ++step.y) {
      for (step.x = -radius; step.x <= radius; ++step.x) {
        std::optional<float> const distance = distanceAt(step);
        if (!distance) continue;
        int const steps = static_cast<int>(stepsBetween(step.x, step.y, step.z));
        float const weight = weightOf(steps, radius, pass, numPasses);
        sumOfWeights += weight;
        sum += (1 - weight) * *distance + weight * own;
      }
    }
  }
  float const mean = sum / sumOfWeights;
  return mean < own ? mean : own;
}

/// Holds the distances of a block and of the voxels around it. There are no voxels outside of the
/// domain.
class DistancesAround {
 public:
  DistancesAround() : m_values(WIDTH * WIDTH * WIDTH, NO_DISTANCE) {}

  /// Copies the distances of the block itself, or those of a neighbouring block that are near
  /// enough. step is the direction to the neighbour; it is zero for the block itself.
  void addBlock(Vec3<int> const& step, Values const* source) {
    Vec3<int> begin, end, p;
    for (int i = 0; i < 3; ++i) {
      begin[i] = step[i] < 0 ? 32 - RADIUS : 0;
      end[i] = step[i] > 0 ? RADIUS : 32;
      m_begin[i] = std::min(m_begin[i], step[i] * RADIUS);
      m_end[i] = std::max(m_end[i], 32 + step[i] * RADIUS);
    }
    if (!source) return;
    for (p.z = begin.z; p.z < end.z; ++p.z) {
      for (p.y = begin.y; p.y < end.y; ++p.y) {
        for (p.x = begin.x; p.x < end.x; ++p.x) {
          m_values[index(p + step * 32)] =
              source->getValue(static_cast<short>((p.z << 5 | p.y) << 5 | p.x));
        }
      }
    }
  }

  /// Writes the smoothed distances of the block.
  void smooth(float* smoothed, Weights const& weights) const {
    Lanes sumOfWeights{};
    // range of steps to the neighbours along y and z; along x, the range depends on the voxel
    Vec3<int> begin, end;
    for (int z = 0; z < 32; ++z) {
      for (int y = 0; y < 32; ++y, smoothed += 32) {
        float const* const own = &m_values[index({0, y, z})];
        std::copy_n(own, 32, smoothed);
        if (std::all_of(own, own + 32, [](float distance) { return distance != distance; })) {
          continue;
        }
        Vec3<int> const first(0, std::max(m_begin.y - y, -RADIUS),
                              std::max(m_begin.z - z, -RADIUS));
        Vec3<int> const last(0, std::min(m_end.y - y - 1, RADIUS),
                             std::min(m_end.z - z - 1, RADIUS));
        if (!(first == begin && last == end)) {
          begin = first;
          end = last;
          sumOfWeights = {};
          forEachNeighbor(begin, end, [&](int dx, int dy, int dz, int firstLane, int lastLane) {
            float const weight = weights[stepsBetween(dx, dy, dz)];
            for (int x = firstLane; x < lastLane; ++x) sumOfWeights[std::size_t(x)] += weight;
          });
        }
        Lanes const sum = sumAround(own, begin, end, weights);
        for (std::size_t x = 0; x < 32; ++x) {
          float const mean = sum[x] / sumOfWeights[x];
          if (mean < own[x]) smoothed[x] = mean;
        }
      }
    }
  }

 private:
  static std::size_t index(Vec3<int> const& p) {
    return static_cast<std::size_t>(((p.z + RADIUS) * WIDTH + p.y + RADIUS) * WIDTH + p.x + RADIUS);
  }

  /// Processes a row of voxels. Calls visit(dx, dy, dz, firstLane, lastLane) for each step to a
  /// neighbour, in the order of the neighbours' positions. Only the voxels from firstLane up to
  /// lastLane (excluded) have a neighbour at this step; for the others it would lie outside of the
  /// domain.
  template <typename Visit>
  void forEachNeighbor(Vec3<int> const& begin, Vec3<int> const& end, Visit const& visit) const {
    for (int dz = begin.z; dz <= end.z; ++dz) {
      for (int dy = begin.y; dy <= end.y; ++dy) {
        for (int dx = -RADIUS; dx <= RADIUS; ++dx) {
          visit(dx, dy, dz, std::max(m_begin.x - dx, 0), std::min(m_end.x - dx, 32));
        }
      }
    }
  }

  Lanes sumAround(float const* own, Vec3<int> const& begin, Vec3<int> const& end,
                  Weights const& weights) const {
    std::array<Lanes, RADIUS + 1> ownTerms;
    for (std::size_t steps = 0; steps <= RADIUS; ++steps) {
      for (std::size_t x = 0; x < 32; ++x) ownTerms[steps][x] = weights[steps] * own[x];
    }
    Lanes sum{};
    forEachNeighbor(begin, end, [&](int dx, int dy, int dz, int firstLane, int lastLane) {
      std::size_t const steps = stepsBetween(dx, dy, dz);
      float const fraction = 1 - weights[steps];
      float const* const ownTerm = ownTerms[steps].data();
      float const* const neighbor = own + (dz * WIDTH + dy) * WIDTH + dx;
      auto const add = [&](int from, int to) {
        for (int x = from; x < to; ++x) sum[std::size_t(x)] += fraction * neighbor[x] + ownTerm[x];
      };
      if (firstLane == 0 && lastLane == 32) {
        add(0, 32);
      } else {
        add(firstLane, lastLane);
      }
    });
    return sum;
  }

  std::vector<float> m_values;
  /// The range of existing voxels, relative to the block.
  Vec3<int> m_begin, m_end{32, 32, 32};
};

}  // namespace

ComputeSignedDistanceField::SmoothSDFThreadData::SmoothSDFThreadData(
    DomainBlocks const& blocks_, SignedDistanceField const& source, int pass_, int numPasses_)
    : blocks(blocks_),
      sources(blocks.size()),
      pass(pass_),
      numPasses(numPasses_),
      destination(std::make_shared<SignedDistanceField>(source.gridOffset(), source.voxelSize(),
                                                        source.threadPool(), nullptr)) {
  for (unsigned int i = 0; i < blocks.size(); ++i) {
    if (!source.hasVoxelBlock(blocks.key(i))) continue;
    sources[i].block = &source.voxelBlock(blocks.key(i));
    sources[i].values =
        static_cast<Values const*>(sources[i].block->fieldPtr(source.getFloatFieldLayerId()));
    if (!sources[i].values) continue;
    blocks.visitAround(i, [&](unsigned int n, Vec3<int> const&) { ++sources[n].numReaders; });
  }
}

void ComputeSignedDistanceField::smoothBlock(BlockThreadData* record, SmoothSDFThreadData* data) {
  if (!record || !data) return;
  DomainBlocks const& blocks = data->blocks;
  auto& sources = data->sources;
  unsigned int const block = blocks.find(record->key);
  if (!sources[block].values) return;

  DistancesAround distances;
  blocks.visitAround(block, [&](unsigned int n, Vec3<int> const& step) {
    // Pins the block, so that its values stay uncompressed until they are freed.
    if (sources[n].values) sources[n].block->addBlockUsage();
    distances.addBlock(step, sources[n].values);
  });
  std::vector<float> values(VoxelBlock::numVoxels());
  distances.smooth(values.data(), weightsOf(data->pass, data->numPasses));
  VoxelBlock* output = nullptr;
  {
    std::scoped_lock const lock(static_cast<ComputeSignedDistanceField*>(record->owner)->m_mutex);
    output = data->destination->voxelBlockPtr(record->key, VoxelBlock::m_voxelBlockClassId);
  }
  data->destination->makeFinalSignedDistance(*output, values.data(), false, false);
  blocks.visitAround(block, [&](unsigned int n, Vec3<int> const&) {
    if (--sources[n].numReaders == 0 && sources[n].values) sources[n].values->freeFloatData();
  });
}

int ComputeSignedDistanceField::smoothResult(int numPasses) {
  if (!m_signedDistanceField) return 0;
  DomainBlocks const blocks(*this);
  for (int pass = 0; pass < numPasses; ++pass) {
    Timer const timer;
    SignedDistanceField& source = *m_signedDistanceField;
    SmoothSDFThreadData data(blocks, source, pass, numPasses);
    std::vector<BlockThreadData*> filled;
    for (unsigned int i = 0; i < blocks.size(); ++i) {
      if (data.sources[i].values) filled.push_back(blockThreadData(blocks.key(i)));
    }
    auto const removeFreedBlocks = [&] {
      for (BlockThreadData const* const block : filled) {
        if (data.sources[blocks.find(block->key)].numReaders == 0) {
          source.removeVoxelBlock(block->key);
        }
      }
      freeBlockThreadData();
    };
    try {
      runAll(*m_threadPool, filled.size(), 1,
             [&](std::size_t i) { smoothBlock(filled[i], &data); });
    } catch (...) {
      removeFreedBlocks();
      throw;
    }
    removeFreedBlocks();
    m_signedDistanceField = data.destination;
    std::cout << "smoothing took " << timer.current() << "s" << std::endl;
  }
  return 0;
}

float ComputeSignedDistanceField::smoothedValueBlock(long long, Vec3<short> const& voxel,
                                                     int radius, int pass, int numPasses,
                                                     float const* values) const {
  short const address = VoxelBlock::voxelAddress(voxel);
  return smoothedValue(values[address], radius, pass, numPasses, [&](Vec3<int> const& step) {
    return std::optional(values[address + (step.z * 32 + step.y) * 32 + step.x]);
  });
}

float ComputeSignedDistanceField::smoothedValueGrid(Vec3<int> const& voxel, long long key,
                                                    short address, int radius, int pass,
                                                    int numPasses, SignedDistanceField* source,
                                                    float const* values,
                                                    std::thread::id const& client) const {
  return smoothedValue(
      values[address], radius, pass, numPasses, [&](Vec3<int> const& step) -> std::optional<float> {
        if (!m_voxelDomain.contains(voxel + step)) return {};
        long long keyOfNeighbor = 0;
        short const neighbor = blockVoxelAddressAndBlockIndex(keyOfNeighbor, voxel + step);
        return keyOfNeighbor == key ? values[neighbor]
                                    : source->signedDistance(voxel + step, client);
      });
}

}  // namespace pxg::geometry
