#pragma once

#include <vector>

#include "shapekernel/foundation/indexed_heap.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

/// Short half-edges of the working mesh. Those come first whose start can move to their end without
/// leaving slivers there.
class EdgeCollapseQueue {
 public:
  /// Edges of this length or more never enter.
  EdgeCollapseQueue(WorkingMesh const& mesh, float maxLength);

  bool empty() const { return m_heap.empty(); }
  unsigned int top() const { return m_heap.top(); }
  void pop() { m_heap.remove(m_heap.top()); }
  /// Weighs the edge as it is now, and takes it in or out.
  void update(unsigned int edge);
  /// The corners of the triangle have changed.
  void forget(unsigned int triangle) { m_distortions[triangle] = UNKNOWN; }

  /// The largest distortion of a triangle around the point that the collapse leaves.
  float collapseWeight(unsigned int edge);

 private:
  static constexpr float UNKNOWN = -1;

  WorkingMesh const& m_mesh;
  float m_maxLength;
  IndexedHeap m_heap;
  std::vector<float> m_distortions;  // by triangle
};

}  // namespace pxg::geometry
