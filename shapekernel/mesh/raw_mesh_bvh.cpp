#include "shapekernel/mesh/raw_mesh_bvh.h"

namespace pxg::geometry {

namespace {

using Box = BoundingBox<Vec3<float>>;

Box unionOf(Box box, Box const& other) {
  box.extend(other);
  return box;
}

}  // namespace

void RawMeshBVH::build(int method) {
  if (!m_mesh) return;
  std::vector<BuildPrimitive> triangles;
  triangles.reserve(m_mesh->numTriangles());
  if (m_mesh->hasTriangles()) {
    m_mesh->triangles()->forEachUsed([&](unsigned int t) { triangles.push_back({boxOf(t), t}); });
  }
  IndexedPrimitiveBVH::build(triangles, method);
}

void RawMeshBVH::replaceSplitTriangle(unsigned int triangle, unsigned int newTriangle) {
  if (m_mesh) splitLeaf({boxOf(triangle), triangle}, {boxOf(newTriangle), newTriangle});
}

void RawMeshBVH::replaceSplitTriangle(unsigned int triangle, unsigned int newTriangle1,
                                      unsigned int newTriangle2) {
  if (!m_mesh) return;
  Box const box1 = boxOf(triangle), box2 = boxOf(newTriangle1), box3 = boxOf(newTriangle2);
  Box const firstTwo = unionOf(box1, box2), all = unionOf(firstTwo, box3);
  unsigned int const leaf = findLeaf(triangle, all);
  if (leaf == NO_ID) return;
  auto const n = static_cast<unsigned int>(nodes.size());
  nodes.push_back({firstTwo, n + 1, n + 2});
  nodes.push_back({box1, triangle});
  nodes.push_back({box2, newTriangle1});
  nodes.push_back({box3, newTriangle2});
  nodes[leaf] = {all, n, n + 3};
}

/// The bounding box of a triangle. Leaves out corners that are not valid points.
Box RawMeshBVH::boxOf(unsigned int triangle) const {
  Box box;
  if (!m_mesh->triangleValid(triangle)) return box;
  Vec3<unsigned int> const& corners = (*m_mesh->triangles())[triangle];
  for (unsigned int const p : {corners.x, corners.y, corners.z}) {
    if (m_mesh->validPointId(p)) box.extend((*m_mesh->points())[p]);
  }
  return box;
}

}  // namespace pxg::geometry
