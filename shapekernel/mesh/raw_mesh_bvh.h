#pragma once

#include <memory>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

/// A hierarchy over the triangles of a mesh that it shares. Queries give triangle ids.
///
/// It shows the mesh as it was at the last build, and the splits that it has been told of. It is
/// empty until it is built; without a mesh it stays as it is.
class SHAPEKERNEL_EXPORT RawMeshBVH : public IndexedPrimitiveBVH<Vec3<float>> {
 public:
  RawMeshBVH(std::shared_ptr<RawMesh> mesh) : m_mesh(std::move(mesh)) {}

  /// The methods are those of IndexedPrimitiveBVH.
  void build(int method);

  // After a triangle has been cut in two or three, with what the mesh then calls the pieces: the
  // first has the id of the old triangle. The pieces must lie within it.
  void replaceSplitTriangle(unsigned int triangle, unsigned int newTriangle);
  void replaceSplitTriangle(unsigned int triangle, unsigned int newTriangle1,
                            unsigned int newTriangle2);

 private:
  BoundingBox<Vec3<float>> boxOf(unsigned int triangle) const;

  std::shared_ptr<RawMesh> m_mesh;
};

}  // namespace pxg::geometry
