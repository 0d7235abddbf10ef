#pragma once

#include <span>
#include <vector>

#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// The edges of triangles, gathered by the two places that they join.
class CoincidentEdges {
 public:
  /// Takes a place for each corner, three for each triangle. A triangle has no edges here when a
  /// corner of it has no place, NO_ID, or when two of them have the same.
  explicit CoincidentEdges(std::span<unsigned int const> places);

  /// The edges that run the same way as this one, itself among them; none for one that is not here.
  std::span<unsigned int const> along(unsigned int edge) const { return run(m_runs[edge]); }
  /// The edges that run the other way.
  std::span<unsigned int const> against(unsigned int edge) const {
    return run(m_runs[edge] == NO_ID ? NO_ID : m_runs[edge] ^ 1);
  }

  /// Edges that run the same way between the same places make a run. Runs 2i and 2i + 1 are the two
  /// ways between two places; one of them can be empty.
  unsigned int numRuns() const { return static_cast<unsigned int>(m_starts.size()) - 1; }
  std::span<unsigned int const> run(unsigned int run) const {
    if (run == NO_ID) return {};
    return std::span(m_edges).subspan(m_starts[run], m_starts[run + 1] - m_starts[run]);
  }
  /// NO_ID for an edge that is not here.
  unsigned int runOf(unsigned int edge) const { return m_runs[edge]; }

 private:
  std::vector<unsigned int> m_edges;   // run by run, ascending in each
  std::vector<unsigned int> m_starts;  // where each run begins, and the end of the last
  std::vector<unsigned int> m_runs;    // the run of each edge
};

}  // namespace pxg::geometry
