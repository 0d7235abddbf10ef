// Finds the neighbours of edges in the texture plane.
//
// This works as for the points of the mesh, with texture coordinates in place of points. Where two
// triangles have different texture coordinates at their common edge, there is a texture seam. Such
// an edge is a boundary in the texture plane.

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

RawMesh::EdgeList RawMesh::texCoordBackRefs(unsigned int texCoord, unsigned int set) const {
  return texCoordTopology(set).edgesFrom(texCoord);
}
unsigned int RawMesh::texCoordNeighbor(unsigned int edge, unsigned int set) const {
  return m_texCoordSets[set].edgeNeighbors->components()[edge];
}
void RawMesh::setTexCoordNeighbor(unsigned int set, unsigned int edge, unsigned int neighbor) {
  m_texCoordSets[set].edgeNeighbors->components()[edge] = neighbor;
}

bool RawMesh::validTexCoordNeighborInfo(unsigned int set) const {
  return hasTexCoords(set) && (m_texCoordNeighborInfoValidMask >> set & 1);
}
void RawMesh::invalidateTexCoordNeighborInfo(unsigned int set) {
  m_texCoordNeighborInfoValidMask &= ~(1u << set % 32);
}

bool RawMesh::buildTexCoordBackRefs(unsigned int set) {
  if (!createTexCoordBackRefs(set)) return false;
  if (numTexCoords(set) == 0 || !hasTriangles()) return true;
  TexCoordSetInfo const& info = m_texCoordSets[set];
  return buildBackRefHelper(info.indices, info.backRefs, maxTexCoordId(set));
}

bool RawMesh::buildTexCoordNeighborInfo(unsigned int set, bool forceRebuild, bool keepValidLinks) {
  if (!forceRebuild && validTexCoordNeighborInfo(set) && canEditTexCoordTopology(set)) return true;
  if (!createTexCoordNeighbors(set)) return false;
  if (!hasTriangles()) return true;
  if (!createTexCoordStates(set) || !buildTexCoordBackRefs(set)) return false;
  TexCoordSetInfo const& info = m_texCoordSets[set];
  forgetNeighbors(*info.indices, *info.edgeNeighbors, keepValidLinks);
  buildNeighborInfoHelper(info.indices, info.edgeNeighbors, info.backRefs, info.states, nullptr);
  m_texCoordNeighborInfoValidMask |= 1u << set;
  return true;
}

}  // namespace pxg::geometry
