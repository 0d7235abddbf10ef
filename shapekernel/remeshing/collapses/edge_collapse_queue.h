#pragma once

#include <vector>

#include "shapekernel/foundation/indexed_heap.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

/// A priority queue of the short half-edges of the working mesh. Each half-edge stands for a
/// collapse that merges its start into its end. The shorter an edge is, and the better the shape of
/// the triangles after its collapse, the earlier it comes.
class EdgeCollapseQueue {
 public:
  /// The queue accepts only edges shorter than maxLength.
  EdgeCollapseQueue(WorkingMesh const& mesh, float maxLength);

  bool empty() const { return m_heap.empty(); }
  unsigned int top() const { return m_heap.top(); }
  void pop() { m_heap.remove(m_heap.top()); }
  /// Computes the priority of an edge again. Inserts the edge if it is short enough, otherwise
  /// removes it.
  void update(unsigned int edge);
  /// Deletes the stored distortion of a triangle, which tells how far its shape is from an
  /// equilateral one. Must be called when a corner of the triangle has changed, so that the
  /// distortion is computed again.
  void forget(unsigned int triangle) { m_distortions[triangle] = UNKNOWN; }

  /// Returns the largest distortion that the triangles around the edge would have if its start were
  /// merged into its end. The distortion is 1 for an equilateral triangle and larger for flatter
  /// ones. The priority of the edge is its length times this value.
  float collapseWeight(unsigned int edge);

 private:
  static constexpr float UNKNOWN = -1;

  WorkingMesh const& m_mesh;
  float m_maxLength;
  IndexedHeap m_heap;
  std::vector<float> m_distortions;  // stored distortion of each triangle, or UNKNOWN
};

}  // namespace pxg::geometry
