// Changes a whole attribute at once: sets all its values to zero, transforms them, or creates its
// index triples. An index triple holds the ids of the values at the three corners of a triangle.

#include "shapekernel/foundation/matrix.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

void RawMesh::promoteNormalsToIndexed() {
  if (createNormalIndices()) copyCornersTo(*m_normalIndices);
}
void RawMesh::promoteTexCoordsToIndexed(unsigned int set) {
  if (!createTexCoordIndices(set)) return;
  copyCornersTo(*m_texCoordSets[set].indices);
  invalidateTexCoordNeighborInfo(set);
}
void RawMesh::promoteColorsToIndexed(unsigned int set) {
  if (createColorIndices(set)) copyCornersTo(*m_colorSets[set].indices);
}
void RawMesh::promoteTangentSpacesToIndexed() {
  if (createTangentSpaceIndices(m_tangentSpaceTexCoordSet)) copyCornersTo(*m_tangentSpaceIndices);
}

void RawMesh::generateTexCoords(unsigned int set) {
  if (numPoints() == 0 || numTriangles() == 0 || !createTexCoords(set)) return;
  DataArray<Vec2<float>>& texCoords = *m_texCoordSets[set].texCoords;
  texCoords.forEachUsed([&](unsigned int id) { texCoords[id] = {}; });
  m_texCoordBBoxValidMask &= ~(1u << set);
}
void RawMesh::generateColors(unsigned int set) {
  if (numPoints() == 0 || numTriangles() == 0 || !createColors(set)) return;
  DataArray<Vec4<float>>& colors = *m_colorSets[set].colors;
  colors.forEachUsed([&](unsigned int id) { colors[id] = {}; });
}

void RawMesh::transform(Mat4<float> const& matrix) {
  if (m_points) {
    m_points->forEachUsed(
        [&](unsigned int p) { (*m_points)[p] = matrix.multAffineMatPoint((*m_points)[p]); });
    m_bboxValid = false;
  }
  if (!m_normals) return;

  // Multiplies each normal by the cofactor matrix, whose columns are the cross products of the
  // matrix columns. This keeps normals perpendicular to the surface even when the matrix shears it
  // or scales it unevenly.
  auto const column = [&](int c) { return Vec3<double>(matrix(0, c), matrix(1, c), matrix(2, c)); };
  Vec3<double> const x = column(0), y = column(1), z = column(2);
  bool const isFlat = x.dot(y.cross(z)) == 0;
  m_normals->forEachUsed([&](unsigned int id) {
    Vec3<float>& n = (*m_normals)[id];
    n = isFlat ? Vec3<float>()
               : Vec3<float>(directionOf(y.cross(z) * n.x + z.cross(x) * n.y + x.cross(y) * n.z));
  });
}

}  // namespace pxg::geometry
