#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <queue>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Finds the shortest ways along the edges of a mesh that it shares.
class MeshEdgePathFinder {
 public:
  explicit MeshEdgePathFinder(std::shared_ptr<RawMesh> mesh) : m_mesh(std::move(mesh)) {}

  /// Searches from a point as far as ways are shorter than the distance, or until the target is
  /// reached.
  void compute(unsigned int start, float maxDistance, unsigned int target = NO_ID);
  /// The points on the way from the start of the last search to the target, both included; none
  /// when it wasn't reached. Of equally long ways the one found first.
  std::vector<unsigned int> path(unsigned int target) const;

  std::vector<unsigned int> path(unsigned int start, unsigned int target, float maxDistance) {
    compute(start, maxDistance, target);
    return path(target);
  }

 private:
  /// What is known of a point; true only for the search that it names.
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
