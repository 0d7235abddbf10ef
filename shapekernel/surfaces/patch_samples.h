#pragma once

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
  using Points = Array<math::Vec3<double>>;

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
  Points const* find(std::size_t patch, math::Vec2<int> const& counts) const;
  /// Returns what the patch has from then on. Beyond a few densities it takes no more: these points
  /// themselves come back.
  Points const& add(std::size_t patch, math::Vec2<int> const& counts, Points& points);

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
