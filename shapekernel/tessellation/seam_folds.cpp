// Faces see their common edge a little differently, each in its own domain. A corner that sticks
// out a little can so belong to both: each has a triangle there, back to back with that of the
// other, and the edge behind the corner has four triangles. Such pairs go, from the faces too.

#include <algorithm>
#include <set>

#include "shapekernel/tessellation/global_mesh.h"

namespace pxg::geometry {

namespace {

/// Whether a triangle lies back to back with its neighbour, and others meet them at an edge.
/// Without these, the two are all that is left of a thin shell.
bool isFolded(RawMesh const& mesh, unsigned int triangle) {
  bool meetsOthers = false, isDouble = false;
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
    unsigned int const n = mesh.neighbor(e);
    meetsOthers |= n == NEIGHBOR_NONMANIFOLD;
    isDouble |= edge::isEdge(n) && mesh.edgeEnd(edge::next(n)) == mesh.edgeEnd(edge::next(e));
  }
  return meetsOthers && isDouble;
}

}  // namespace

void BodyTessellator::removeFolds(GlobalMeshLinks const& links) const {
  std::set<unsigned int> folded, faces;
  m_globalMesh->triangles()->forEachUsed([&](unsigned int t) {
    if (!isFolded(*m_globalMesh, t)) return;
    folded.insert(t);
    faces.insert(m_globalMesh->getTriangleFaceIdx(t));
  });
  if (folded.empty()) return;
  for (unsigned int const f : faces) {
    std::vector<unsigned int> const& globalTriangles = links.triangles[f];
    for (unsigned int t = 0; t < globalTriangles.size(); ++t) {
      if (folded.contains(globalTriangles[t])) m_faceMeshes[f]->removeTriangle(t);
    }
    m_faceMeshes[f]->buildNeighborInfo(false, false);
  }
  for (unsigned int const t : folded) m_globalMesh->removeTriangle(t);
  m_globalMesh->buildNeighborInfo(false, false);
}

}  // namespace pxg::geometry
