// Reverses normals that point to the back of a triangle that uses them. The triangles don't change.

#include <algorithm>
#include <cmath>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

/// Returns the direction in which the front of a triangle faces. Returns zero when the triangle is
/// too flat to tell: when its height over the longest edge is below 0.1, in the unit of the mesh.
Vec3<float> frontOf(Vec3<float> const& a, Vec3<float> const& b, Vec3<float> const& c) {
  Vec3<float> const normal = (b - a).cross(c - a);
  float const longest = std::max({(b - a).length(), (c - b).length(), (a - c).length()});
  return normal.length() / longest >= 0.1f ? normal : Vec3<float>();
}

}  // namespace

void RawMesh::fixNormals() {
  if (!m_normals || !m_triangles || !m_points) return;
  m_triangles->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& p = (*m_triangles)[t];
    if (!m_points->valid(p.x) || !m_points->valid(p.y) || !m_points->valid(p.z)) return;
    Vec3<float> const front = frontOf((*m_points)[p.x], (*m_points)[p.y], (*m_points)[p.z]);
    for (int c = 0; c < 3; ++c) {
      unsigned int& id = (*m_normalIndices)[t][c];
      if (!m_normals->valid(id)) continue;
      Vec3<float> const normal = (*m_normals)[id];
      if (!(front.dot(normal) < 0)) continue;
      // With index triples, adds the reversed normal as a new value. The old value stays, because
      // other triangles can use it as well.
      if (m_hasNormalIndices) {
        id = m_normals->add(-normal);
      } else {
        (*m_normals)[id] = -normal;
      }
    }
  });
}

}  // namespace pxg::geometry
