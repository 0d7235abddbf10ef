#pragma once

#include <memory>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

class LineSegmentMesh;

/// A bounding volume hierarchy over the edges of a graph. Queries return edge ids. The graph isn't
/// copied.
///
/// The hierarchy doesn't follow changes of the graph by itself. It contains the edges of the last
/// build, and splits reported with replaceSplitEdge.
class SHAPEKERNEL_EXPORT LineSegmentMeshBVH : public IndexedPrimitiveBVH<math::Vec3<float>> {
 public:
  explicit LineSegmentMeshBVH(std::shared_ptr<LineSegmentMesh> mesh) : m_mesh(std::move(mesh)) {}

  /// Builds the hierarchy from the current edges of the graph. Method 1 splits at the centre of the
  /// box, method 2 by the surface-area heuristic, and any other method into halves with the same
  /// number of edges.
  void build(int method);
  /// Must be called after an edge was split. `e` is the half that kept the id, newEdge the other
  /// half.
  void replaceSplitEdge(unsigned int e, unsigned int newEdge);
  /// Uses another graph from the next build on.
  void reset(std::shared_ptr<LineSegmentMesh> mesh) { m_mesh = std::move(mesh); }

 private:
  std::shared_ptr<LineSegmentMesh> m_mesh;
};

}  // namespace pxg::geometry
