// Turns normals that point to the back of a triangle that shows them. Triangles stay as they are.

#include <algorithm>
#include <cmath>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

/// Where the front of a triangle faces; zero for one that is too flat to tell. Its height over the
/// longest edge decides, in units of the mesh.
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
      // Triangles that share a normal through their triples may disagree about it.
      if (m_hasNormalIndices) {
        id = m_normals->add(-normal);
      } else {
        (*m_normals)[id] = -normal;
      }
    }
  });
}

}  // namespace pxg::geometry
