#include "shapekernel/remeshing/isolines/line_segment_bvh.h"

#include "shapekernel/remeshing/isolines/line_segment_mesh.h"

namespace pxg::geometry {

namespace {

BoundingBox<Vec3<float>> boxOf(LineSegmentMesh const& mesh, unsigned int e) {
  BoundingBox<Vec3<float>> box;
  box.extend(mesh.point(mesh.edge(e).x));
  box.extend(mesh.point(mesh.edge(e).y));
  return box;
}

}  // namespace

void LineSegmentMeshBVH::build(int method) {
  if (!m_mesh) return;
  std::vector<BuildPrimitive> edges;
  if (m_mesh->createEdges()) {
    for (auto e = m_mesh->edgeStart(); !e.stop(); ++e) {
      edges.push_back({boxOf(*m_mesh, e.index()), e.index()});
    }
  }
  IndexedPrimitiveBVH::build(edges, method);
}

void LineSegmentMeshBVH::replaceSplitEdge(unsigned int e, unsigned int newEdge) {
  if (m_mesh) splitLeaf({boxOf(*m_mesh, e), e}, {boxOf(*m_mesh, newEdge), newEdge});
}

}  // namespace pxg::geometry
