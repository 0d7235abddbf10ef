// Measures the distance between two meshes, independently of the reduction.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

#include "shapekernel/mesh/raw_mesh_bvh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry::test {

/// Measures distances from positions to the surface of a mesh.
class Surface {
 public:
  explicit Surface(RawMesh const& mesh) : m_mesh(std::make_shared<RawMesh>(mesh)), m_bvh(m_mesh) {
    m_bvh.build(0);
    BoundingBox<Vec3<float>> const box = m_bvh.boundingBox();
    m_size = (box.max - box.min).length();
  }

  double distanceTo(Vec3<float> const& position) {
    // Searches in a sphere that grows until it contains the nearest triangle.
    for (double radius = 1e-3;; radius *= 3) {
      m_bvh.getIntersectingLeafNodes(m_near, {position, static_cast<float>(radius * m_size)});
      double nearest = std::numeric_limits<double>::max();
      for (unsigned int const t : m_near) {
        // Makes the position the origin and the size of the mesh 1, so that no triangle counts as
        // flat.
        auto const corner = [&](int c) {
          return (Vec3<double>(m_mesh->point(m_mesh->triangle(t)[c])) - Vec3<double>(position)) /
                 m_size;
        };
        nearest =
            std::min(nearest, sqrDistToTriangle(Vec3<double>(), corner(0), corner(1), corner(2)));
      }
      if (nearest <= radius * radius || radius > 10) return std::sqrt(nearest) * m_size;
    }
  }

 private:
  std::shared_ptr<RawMesh> m_mesh;
  RawMeshBVH m_bvh;
  double m_size = 0;  // diagonal of the bounding box
  std::vector<unsigned int> m_near;
};

struct Distance {
  double largest = 0;
  double mean = 0;
};

/// Measures the distances from the triangles of each mesh to the other mesh, at one corner and at
/// the centre of each triangle. If `numTriangles` is given, only about that many triangles of each
/// mesh are used.
inline Distance distanceBetween(RawMesh const& a, RawMesh const& b,
                                unsigned int numTriangles = NO_ID) {
  Distance result;
  unsigned int count = 0;
  auto const measure = [&](RawMesh const& from, RawMesh const& to) {
    Surface surface(to);
    unsigned int const step = std::max(1u, from.numTriangles() / numTriangles);
    unsigned int left = 0;
    from.triangles()->forEachUsed([&](unsigned int t) {
      if (left-- > 0) return;
      left = step - 1;
      Vec3<unsigned int> const& ids = from.triangle(t);
      Vec3<float> const center =
          (from.point(ids.x) + from.point(ids.y) + from.point(ids.z)) * (1.f / 3);
      for (Vec3<float> const& position : {from.point(ids.x), center}) {
        double const distance = surface.distanceTo(position);
        result.largest = std::max(result.largest, distance);
        result.mean += distance;
        ++count;
      }
    });
  };
  measure(a, b);
  measure(b, a);
  result.mean /= std::max(count, 1u);
  return result;
}

}  // namespace pxg::geometry::test
