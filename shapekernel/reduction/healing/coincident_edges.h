#pragma once

#include <span>
#include <vector>

#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// Groups the edges of triangles by the two positions that they connect. Positions are given as
/// indices.
///
/// Edges that run in the same direction between the same positions form a run. Runs come in pairs,
/// such as 0 and 1, or 2 and 3: one run for each direction between the same positions. One of the
/// two can be empty.
class CoincidentEdges {
 public:
  /// Takes the position index of each corner, three for each triangle. A triangle is ignored when
  /// one of its corners has no position (NO_ID), or when two of them have the same position.
  explicit CoincidentEdges(std::span<unsigned int const> positions);

  /// Returns all edges that run in the same direction between the same positions as this edge,
  /// including the edge itself. The result is empty when the triangle of the edge was ignored.
  std::span<unsigned int const> along(unsigned int edge) const { return run(m_runs[edge]); }
  /// Returns all edges that run in the opposite direction to this edge, between the same two
  /// positions.
  std::span<unsigned int const> against(unsigned int edge) const {
    return run(m_runs[edge] == NO_ID ? NO_ID : m_runs[edge] ^ 1);
  }

  unsigned int numRuns() const { return static_cast<unsigned int>(m_starts.size()) - 1; }
  /// Returns the edges of a run in ascending order: all edges with the same direction and
  /// positions.
  std::span<unsigned int const> run(unsigned int run) const {
    if (run == NO_ID) return {};
    return std::span(m_edges).subspan(m_starts[run], m_starts[run + 1] - m_starts[run]);
  }
  /// Returns the index of the run that contains the edge, or NO_ID when the triangle of the edge
  /// was ignored.
  unsigned int runOf(unsigned int edge) const { return m_runs[edge]; }

 private:
  std::vector<unsigned int> m_edges;  // all edges, sorted by run, ascending in each run
  // index in m_edges at which each run begins; the last entry is the end of the last run
  std::vector<unsigned int> m_starts;
  // index of the run that contains each edge; NO_ID for edges of ignored triangles
  std::vector<unsigned int> m_runs;
};

}  // namespace pxg::geometry
