#pragma once

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/matrix.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class NURBSSurface;

/// Samples of a surface from which searches for closest points start.
///
/// They depend on the surface and the tolerance alone, so they are kept. A patch is sampled when a
/// search first comes near it; most never are. A copy of a surface finds its own.
class StartSamples {
 public:
  using Uv = math::Vec2<double>;
  using Vec = math::Vec3<double>;

  /// What the samples were made for.
  struct Key {
    double tolerance = 0;
    math::Mat4<double> transforms[2];

    bool operator==(Key const&) const = default;
  };

  StartSamples() = default;
  /// No sample of a patch lies outside of its box; u runs fastest.
  StartSamples(Key const& key, double density, Array<BoundingBox<Vec>> boxes, int numIntervalsU);
  StartSamples(StartSamples const&) noexcept {}
  StartSamples(StartSamples&&) noexcept = default;
  StartSamples& operator=(StartSamples const&) noexcept { return *this = StartSamples(); }
  StartSamples& operator=(StartSamples&&) noexcept = default;

  bool fit(Key const& key) const { return !m_boxes.empty() && key == m_key; }
  std::size_t sizeInMemory() const;

  /// Moves uv to the nearest sample within a part of the domain, or to the first one that is closer
  /// than the tolerance.
  void find(NURBSSurface const& surface, Uv& uv, Vec const& target, BoundingBox<Uv> const& within);
  /// The same in growing rings around uv, until one is clearly worse than those before.
  void findAround(NURBSSurface const& surface, Uv& uv, Vec const& target,
                  BoundingBox<Uv> const& within);

 private:
  struct Best;
  struct Search;

  BoundingBox<Vec> const& box(int i, int j) const {
    return m_boxes[i + std::size_t(j) * m_rowLength];
  }

  Key m_key;
  double m_density = 0;  ///< the tolerance that sets the number of samples
  int m_rowLength = 0;
  Array<BoundingBox<Vec>> m_boxes;
  Array<BoundingBox<Vec>> m_rowBoxes;
  Array<Array<Vec>> m_points;  ///< of each patch
};

}  // namespace pxg::geometry
