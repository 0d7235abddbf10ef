#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <queue>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Finds the shortest paths along the edges of a mesh. The mesh isn't copied, and may change
/// between two searches.
class MeshEdgePathFinder {
 public:
  explicit MeshEdgePathFinder(std::shared_ptr<RawMesh> mesh) : m_mesh(std::move(mesh)) {}

  /// Searches paths from a point. The search ends when all points nearer than maxDistance along the
  /// edges have been found, or when it reaches the point `end`.
  void compute(unsigned int start, float maxDistance, unsigned int end = NO_ID);
  /// Returns the points on the shortest path from the start of the last search to `end`,
  /// including both. Returns an empty list when the search hasn't reached `end`. Of equally long
  /// paths it returns the one found first.
  std::vector<unsigned int> path(unsigned int end) const;

  std::vector<unsigned int> path(unsigned int start, unsigned int end, float maxDistance) {
    compute(start, maxDistance, end);
    return path(end);
  }

 private:
  /// The path found to a point. It is valid only if `search` is the number of the current search.
  struct Record {
    float distance = 0;
    unsigned int previous = NO_ID;
    std::uint32_t search = 0;
  };
  using Waiting = std::pair<float, unsigned int>;

  std::shared_ptr<RawMesh> m_mesh;
  std::vector<Record> m_records;
  std::uint32_t m_search = 0;
  std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> m_queue;
};

}  // namespace pxg::geometry
