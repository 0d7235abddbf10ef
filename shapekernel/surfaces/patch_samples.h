#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <memory>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// Points on the patches of a surface, from which searches for closest points start.
///
/// A patch is sampled when a search first comes near it; most never are. Threads may share the
/// samples: those of a patch appear at once, and none changes or goes before the surface does.
class PatchSamples {
 public:
  using Vec = math::Vec3<double>;

  /// Equal parts of a patch, as flat pieces around its samples.
  struct Cells {
    Array<Vec> middles;
    Array<std::array<Vec, 2>> halves;  ///< from the middle to the sides, along u and v
    double reach = 0;                  ///< from the middles to the corners
    /// Whether some lean so far that a place may be much nearer to the middle of another cell.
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
  /// As many patches, none of them sampled: a copy of a surface finds its own samples.
  PatchSamples(PatchSamples const& other) : PatchSamples(other.m_numPatches) {}
  PatchSamples(PatchSamples&& other) noexcept { swap(other); }
  PatchSamples& operator=(PatchSamples other) noexcept {
    swap(other);
    return *this;
  }
  ~PatchSamples();

  /// What a patch has for these numbers of samples along u and v; null if nothing.
  Cells const* find(std::size_t patch, math::Vec2<int> const& counts) const;
  /// Returns what the patch has from then on. Beyond a few densities it takes no more: these cells
  /// themselves come back.
  Cells const& add(std::size_t patch, math::Vec2<int> const& counts, Cells& cells);

  std::size_t sizeInMemory() const;

 private:
  struct Grid;

  void swap(PatchSamples& other) noexcept {
    std::swap(m_numPatches, other.m_numPatches);
    std::swap(m_grids, other.m_grids);
  }

  std::size_t m_numPatches = 0;
  std::unique_ptr<std::atomic<Grid*>[]> m_grids;  ///< a list for each patch
};

}  // namespace pxg::geometry
