#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

IRawMesh::SearchTree<Vec3<float>> RawMesh::createPointTree(int maxLeafSize) const {
  return {static_cast<unsigned int>(maxLeafSize), m_points, false};
}

IRawMesh::SearchTree<Vec3<float>> RawMesh::createNormalTree(int maxLeafSize) const {
  return {static_cast<unsigned int>(maxLeafSize), m_normals, false};
}

IRawMesh::SearchTree<Vec2<float>> RawMesh::createTexCoordTree(unsigned int set,
                                                              int maxLeafSize) const {
  return {static_cast<unsigned int>(maxLeafSize), m_texCoordSets[set].texCoords, false};
}

IRawMesh::SearchTree<Vec4<float>> RawMesh::createColorTree(unsigned int set,
                                                           int maxLeafSize) const {
  return {static_cast<unsigned int>(maxLeafSize), m_colorSets[set].colors, false};
}

}  // namespace pxg::geometry
