#include "shapekernel/surfaces/patch_samples.h"

#include <utility>

namespace pxg::geometry {

namespace {

/// The largest number of densities for which a patch keeps its samples. Searches with different
/// tolerances need samples of different density. Beyond this number, a search computes the samples
/// anew each time.
constexpr int MOST_DENSITIES = 32;

}  // namespace

struct PatchSamples::Grid {
  math::Vec2<int> counts;
  Cells cells;
  Grid* next;
};

PatchSamples::PatchSamples(std::size_t numPatches)
    : m_numPatches(numPatches),
      m_grids(numPatches ? new std::atomic<Grid*>[numPatches]() : nullptr) {}

PatchSamples::~PatchSamples() {
  for (std::size_t i = 0; i < m_numPatches; ++i) {
    for (Grid* grid = m_grids[i]; grid;) delete std::exchange(grid, grid->next);
  }
}

PatchSamples::Cells const* PatchSamples::find(std::size_t patch,
                                              math::Vec2<int> const& counts) const {
  for (Grid const* grid = m_grids[patch].load(std::memory_order_acquire); grid; grid = grid->next) {
    if (grid->counts == counts) return &grid->cells;
  }
  return nullptr;
}

// If two threads sample a patch at the same time, both may add the same cells. Only one of the two
// copies is used afterwards.
PatchSamples::Cells const& PatchSamples::add(std::size_t patch, math::Vec2<int> const& counts,
                                             Cells& cells) {
  std::atomic<Grid*>& first = m_grids[patch];
  Grid* next = first.load(std::memory_order_acquire);
  int numDensities = 0;
  for (Grid const* grid = next; grid; grid = grid->next) ++numDensities;
  if (numDensities >= MOST_DENSITIES) return cells;
  Grid* const grid = new Grid{counts, std::move(cells), next};
  while (!first.compare_exchange_weak(grid->next, grid, std::memory_order_acq_rel)) {
  }
  return grid->cells;
}

std::size_t PatchSamples::sizeInMemory() const {
  std::size_t size = m_numPatches * sizeof(*m_grids.get());
  for (std::size_t i = 0; i < m_numPatches; ++i) {
    for (Grid const* grid = m_grids[i]; grid; grid = grid->next) {
      size += sizeof(Grid) + grid->cells.middles.capacity() * sizeof(grid->cells.middles[0]) +
              grid->cells.halves.capacity() * sizeof(grid->cells.halves[0]);
    }
  }
  return size;
}

}  // namespace pxg::geometry
