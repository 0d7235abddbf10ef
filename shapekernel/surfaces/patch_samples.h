#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <memory>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// Sample points on the Bezier patches of a surface, from which searches for closest points start.
///
/// A patch is sampled when a search first comes near it, because most patches are never needed.
/// Threads may share this object: samples of a patch become visible all at once, and stay unchanged
/// until the surface changes.
class PatchSamples {
 public:
  using Vec = math::Vec3<double>;

  /// A patch divided into equal cells. Each cell is approximated by a flat parallelogram around a
  /// sample point.
  struct Cells {
    Array<Vec> middles;
    /// Vectors from the middle of each cell to its sides, along u and v.
    Array<std::array<Vec, 2>> halves;
    double reach = 0;  ///< greatest distance from the middle of a cell to one of its corners
    /// True if some cells are so skewed that the cell with the nearest middle may not be the
    /// nearest cell.
    bool areLeaning = false;

    Cells() = default;
    explicit Cells(std::size_t count) : middles(count), halves(count) {}
    void set(std::size_t i, Vec const& middle, Vec const& halfU, Vec const& halfV) {
      middles[i] = middle;
      halves[i] = {halfU, halfV};
      reach = std::max({reach, (halfU + halfV).length(), (halfU - halfV).length()});
      areLeaning |=
          2 * std::abs(halfU.dot(halfV)) > std::min(halfU.squaredLength(), halfV.squaredLength());
    }
  };

  PatchSamples() = default;
  explicit PatchSamples(std::size_t numPatches);
  /// Creates an object for the same number of patches, but copies no samples. The copy of a surface
  /// computes its own.
  PatchSamples(PatchSamples const& other) : PatchSamples(other.m_numPatches) {}
  PatchSamples(PatchSamples&& other) noexcept { swap(other); }
  PatchSamples& operator=(PatchSamples other) noexcept {
    swap(other);
    return *this;
  }
  ~PatchSamples();

  /// Returns the cells of a patch for the given numbers of samples along u and v, or null if there
  /// are none yet.
  Cells const* find(std::size_t patch, math::Vec2<int> const& counts) const;
  /// Stores cells for a patch and returns a reference to the stored ones. If the patch already has
  /// cells for many different densities, stores nothing and returns `cells` itself.
  Cells const& add(std::size_t patch, math::Vec2<int> const& counts, Cells& cells);

  std::size_t sizeInMemory() const;

 private:
  struct Grid;

  void swap(PatchSamples& other) noexcept {
    std::swap(m_numPatches, other.m_numPatches);
    std::swap(m_grids, other.m_grids);
  }

  std::size_t m_numPatches = 0;
  std::unique_ptr<std::atomic<Grid*>[]> m_grids;  ///< for each patch, a linked list of its cells
};

}  // namespace pxg::geometry
