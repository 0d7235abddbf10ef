#pragma once

#include <memory>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

/// A hierarchy of bounding boxes over the triangles of a mesh. Queries return triangle ids. The
/// hierarchy shares ownership of the mesh.
///
/// It is empty before the first build. Later changes of the mesh are not noticed, except splits
/// that replaceSplitTriangle reports. When the mesh is null, no operation changes anything.
class SHAPEKERNEL_EXPORT RawMeshBVH : public IndexedPrimitiveBVH<Vec3<float>> {
 public:
  RawMeshBVH(std::shared_ptr<RawMesh> mesh) : m_mesh(std::move(mesh)) {}

  /// Builds the hierarchy from the current triangles. `method` is one of the methods of
  /// IndexedPrimitiveBVH.
  void build(int method);

  // Update the hierarchy after a triangle was split into two or three. One of these has kept the id
  // `triangle`; the other ids are new. The new triangles must lie within the old one.
  void replaceSplitTriangle(unsigned int triangle, unsigned int newTriangle);
  void replaceSplitTriangle(unsigned int triangle, unsigned int newTriangle1,
                            unsigned int newTriangle2);

 private:
  BoundingBox<Vec3<float>> boxOf(unsigned int triangle) const;

  std::shared_ptr<RawMesh> m_mesh;
};

}  // namespace pxg::geometry
