#pragma once

#include <memory>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

class LineSegmentMesh;

/// A hierarchy over the edges of a graph that it shares. Queries give edge ids.
///
/// It shows the graph as it was at the last build, and the splits that it has been told of.
class SHAPEKERNEL_EXPORT LineSegmentMeshBVH : public IndexedPrimitiveBVH<math::Vec3<float>> {
 public:
  explicit LineSegmentMeshBVH(std::shared_ptr<LineSegmentMesh> mesh) : m_mesh(std::move(mesh)) {}

  /// The methods are those of IndexedPrimitiveBVH.
  void build(int method);
  /// After an edge has been split: what has its id now, and the other half.
  void replaceSplitEdge(unsigned int e, unsigned int newEdge);
  /// Shares another graph from the next build on.
  void reset(std::shared_ptr<LineSegmentMesh> mesh) { m_mesh = std::move(mesh); }

 private:
  std::shared_ptr<LineSegmentMesh> m_mesh;
};

}  // namespace pxg::geometry
