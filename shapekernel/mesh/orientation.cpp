// Computes normals of points, and reverses normals or triangles.

#include <utility>

#include "shapekernel/mesh/corner_attribute.h"

namespace pxg::geometry {

namespace {

/// Exchanges the components i and j of each triple.
void swapComponents(DataArray<Vec3<unsigned int>>* triples, int i, int j) {
  if (!triples) return;
  triples->forEachUsed([&](unsigned int t) { std::swap((*triples)[t][i], (*triples)[t][j]); });
}

}  // namespace

Vec3<float> RawMesh::smoothedNormal(unsigned int point) const {
  Vec3<double> sum;
  for (unsigned int const e : backRefs(point)) {
    // Skips edges that start at another point now, because back references can be out of date.
    if (edgeStart(e) != point || !validPointId(edgeEnd(e)) ||
        !validPointId(edgeStart(edge::prev(e)))) {
      continue;
    }
    Vec3<double> const arriving(edgeVector(edge::prev(e))), leaving(edgeVector(e));
    sum += arriving.cross(leaving);
  }
  double const length = sum.length();
  return Vec3<float>(length > 0 ? sum / length : sum);
}

void RawMesh::flipAllNormals() {
  if (!m_normals) return;
  m_normals->forEachUsed([&](unsigned int n) { (*m_normals)[n] = -(*m_normals)[n]; });
}

void RawMesh::changeOrientation() {
  // Exchanging corners 1 and 2 reverses the orientation of a triangle. The attribute ids at these
  // corners are exchanged with them. This also exchanges edges 0 and 2, so their features must be
  // exchanged, too.
  swapComponents(m_triangles, 1, 2);
  forEachAttribute([](auto& attribute) {
    if (attribute.isIndexed()) swapComponents(&attribute.indices(), 1, 2);
  });
  swapComponents(m_edgeFeatures, 0, 2);

  buildNeighborInfo(true, false);
  for (unsigned int set = 0; set < m_texCoordSets.size(); ++set) {
    if (hasTexCoordNeighbors(set)) {
      buildTexCoordNeighborInfo(set, true, false);
    } else if (hasTexCoordBackRefs(set)) {
      buildTexCoordBackRefs(set);
    }
  }
}

}  // namespace pxg::geometry
