// Divides the edges of the graph into edge sets. A set is the line from one crossing point or
// dangling end to the next, and becomes one edge of the result.

#include <queue>

#include "shapekernel/remeshing/instant_mesh_new.h"
#include "shapekernel/remeshing/isolines/isoline_mesh.h"
#include "shapekernel/remeshing/isolines/line_segment_mesh.h"
#include "shapekernel/remeshing/isolines/mesh_edge_paths.h"

namespace pxg::geometry {

// Splits the line graph into edge sets, lists of chains of graph edges, and removes the unwanted
// ones. createEdgeSets has to run first: it stores each set in m_edgeSets and writes the index of
// that slot, the key, into the graph edges, so that a set can be found from an edge and the other
// way round. Tracing also turns the edges to point along their chain, and the end points of a
// chain are read from its first and last edge on that basis. The deleting passes remove edges from
// the graph and reset the slot instead of erasing it, so the other keys stay valid.
unsigned int InstantMeshNew::startOf(Chain const& chain) const {
  return m_lineSegmentMesh->edge(chain.front()).x;
}

// The chain must not be empty, and its edges must point along it. traceChain sets this up, and
// reverse keeps it.
unsigned int InstantMeshNew::endOf(Chain const& chain) const {
  return m_lineSegmentMesh->edge(chain.back()).y;
}

// Swaps the ends of each edge in the graph too, because the order alone is not enough: edges
// (1,2), (2,3) become (3,2), (2,1), so the chain now starts at 3 and ends at 1.
void InstantMeshNew::reverse(Chain& chain) {
  std::ranges::reverse(chain);
  for (unsigned int const e : chain) {
    Vec2<unsigned int>& ends = m_lineSegmentMesh->edge(e);
    std::swap(ends.x, ends.y);
  }
}

// Counts only the edges that this call removes: a chain of three with one edge already gone gives
// 2. The chain keeps its indices, so the caller must drop it.
unsigned int InstantMeshNew::removeEdges(Chain const& chain) {
  unsigned int count = 0;
  for (unsigned int const e : chain) {
    if (!m_lineSegmentMesh->edgeValid(e)) continue;
    m_lineSegmentMesh->removeEdge(e);
    ++count;
  }
  return count;
}

// Lines are only traced from dangling ends and crossings. The edges of a separate ring without a
// crossing therefore keep NO_ID and belong to no set.
void InstantMeshNew::createEdgeSets() {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  for (auto e = graph.edgeStart(); !e.stop(); ++e) graph.setEdgeSetIndex(e.index(), NO_ID);
  m_edgeSets.clear();
  BitField visited(graph.getArray(LineSegmentMesh::ID_EDGES).numSlots());
  for (auto p = graph.pointStart(); !p.stop(); ++p) {
    unsigned int const start = p.index();
    if (!isDangling(start) && !graph.checkPointFeature(start, CROSSING)) continue;
    for (unsigned int const e : graph.backRefs(start)) {
      // A line between two crossings is met again from its far end; this check keeps it from
      // becoming a second set.
      if (visited[e]) continue;
      // The key is the slot that the push_back below fills, so it must be taken before that.
      auto const key = static_cast<unsigned int>(m_edgeSets.size());
      m_edgeSets.push_back(traceEdgeSet(start, key, visited));
    }
  }
}

/// Follows the line from a start point. The set has a single chain, or several if the line branches
/// at a point that is not marked as a crossing.
InstantMeshNew::EdgeSet InstantMeshNew::traceEdgeSet(unsigned int start, unsigned int key,
                                                     BitField& visited) {
  EdgeSet result;
  std::vector<unsigned int> branches = {start};
  while (!branches.empty()) {
    unsigned int const p = branches.back();
    branches.pop_back();
    for (unsigned int const e : m_lineSegmentMesh->backRefs(p)) {
      if (visited[e]) continue;
      result.push_back(traceChain(p, e, key, visited, branches));
      if (!branches.empty()) break;
      // Only one line from the start point goes into this set. createEdgeSets gives the other
      // edges at that point sets of their own.
      if (p == start) return result;
    }
  }
  return result;
}

// Walks from `start` to the next crossing, dangling end or branching point, or until no unvisited
// edge is left. A branching point is handed back through `branches`.
InstantMeshNew::Chain InstantMeshNew::traceChain(unsigned int start, unsigned int firstEdge,
                                                 unsigned int key, BitField& visited,
                                                 std::vector<unsigned int>& branches) {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  Chain chain;
  unsigned int p = start;
  for (unsigned int e = firstEdge; e != NO_ID;) {
    visited.set(e);
    chain.push_back(e);
    graph.setEdgeSetIndex(e, key);
    Vec2<unsigned int>& ends = graph.edge(e);
    // Turns the edge to point away from p. With p = 4, a stored edge (7,4) becomes (4,7), and the
    // walk goes on from 7.
    if (ends.y == p) std::swap(ends.x, ends.y);
    p = ends.y;
    e = NO_ID;
    LineSegmentMesh::EdgeList const edges = graph.backRefs(p);
    // Crossings are tested before the number of edges, so a crossing with many edges ends the
    // chain and is not treated as a branch.
    if (graph.checkPointFeature(p, CROSSING) || edges.size() == 1) break;
    if (edges.size() > 2) {
      branches.push_back(p);
      break;
    }
    for (unsigned int const next : edges) {
      if (e == NO_ID && !visited[next]) e = next;
    }
  }
  return chain;
}

// Looking at chain ends is enough, because traceChain stops at every crossing. Points are added to
// `out` without clearing it.
void InstantMeshNew::getCrossPointsOfEdgeSet(std::set<unsigned int>& out, unsigned int key) const {
  EdgeSet const* const set = findEdgeSet(key);
  if (!set) return;
  for (Chain const& chain : *set) {
    if (chain.empty()) continue;
    for (unsigned int const p : {startOf(chain), endOf(chain)}) {
      if (m_lineSegmentMesh->checkPointFeature(p, CROSSING)) out.insert(p);
    }
  }
}

float InstantMeshNew::getLengthOfEdge(unsigned int e) const {
  return m_lineSegmentMesh->edgeVector(e).length();
}

// Returns -1 if the key has no set. Otherwise the length is the sum of the graph segments or,
// without alongSegments, that of a path through the isoline mesh between the two ends.
float InstantMeshNew::getLengthOfEdgeSet(unsigned int key, bool alongSegments) const {
  EdgeSet const* const set = findEdgeSet(key);
  if (!set) return -1;
  float length = 0;
  if (alongSegments) {
    for (Chain const& chain : *set) {
      for (unsigned int const e : chain) length += getLengthOfEdge(e);
    }
    return length;
  }
  if (set->empty() || set->front().empty() || set->back().empty()) return 0;
  unsigned int const start = startOf(set->front()), end = endOf(set->back());
  float const straight = (m_lineSegmentMesh->point(end) - m_lineSegmentMesh->point(start)).length();
  if (vertexAt(start) == NO_ID || vertexAt(end) == NO_ID) {
    tell(0, "hmmm");
    return straight;
  }
  std::vector<unsigned int> const path =
      MeshEdgePathFinder(m_isolineMesh)
          .path(vertexAt(start), vertexAt(end), static_cast<float>(2 * workingEdgeLength()));
  // Without this fallback to the straight distance, a missing path would give length 0.
  if (path.empty()) return straight;
  for (std::size_t i = 1; i < path.size(); ++i) {
    length += (m_isolineMesh->point(path[i]) - m_isolineMesh->point(path[i - 1])).length();
  }
  return length;
}

// Reset slots at the end are skipped: if only slots 0 and 1 of three are filled, the result is 1.
// The result is also 0 when there are no sets.
unsigned int InstantMeshNew::getMaxEdgeSetIdx() const {
  for (auto key = static_cast<unsigned int>(m_edgeSets.size()); key-- > 0;) {
    if (m_edgeSets[key]) return key;
  }
  return 0;
}

void InstantMeshNew::deleteDegenerateEdgeSets() {
  for (std::optional<EdgeSet>& set : m_edgeSets) {
    if (!set) continue;
    std::erase_if(*set, [&](Chain const& chain) {
      // The test for an empty chain must come first, since startOf reads the first edge.
      if (!chain.empty() && startOf(chain) != endOf(chain)) return false;
      removeEdges(chain);
      return true;
    });
    if (set->empty()) set.reset();
  }
}

// The key must have a set whose first chain is not empty. A key can occur repeatedly in the
// result, once for each of its edges at the searched point.
std::vector<unsigned int> InstantMeshNew::duplicatesOf(unsigned int key) const {
  LineSegmentMesh const& graph = *m_lineSegmentMesh;
  Chain const& chain = findEdgeSet(key)->front();
  unsigned int const start = startOf(chain), end = endOf(chain);
  auto const joinsTheSamePoints = [&](EdgeSet const& set) {
    bool isAtStart = false, isAtEnd = false;
    for (Chain const& other : set) {
      if (other.empty()) continue;
      for (unsigned int const p : {startOf(other), endOf(other)}) {
        if (!graph.checkPointFeature(p, CROSSING)) continue;
        // With ends 3 and 8, a set from 8 to 3 is a duplicate too, but one that touches another
        // crossing, say 9, is not.
        if (p != start && p != end) return false;
        isAtStart |= p == start;
        isAtEnd |= p == end;
      }
    }
    return isAtStart && isAtEnd;
  };
  // An edge set that joins the same two points as the chain has an edge at each of these points. So
  // it is enough to search the edges at one of them. Uses the point with fewer edges, because
  // thousands can meet at a point.
  auto const [low, high] = std::minmax(start, end);
  bool const isHighFewer = graph.backRefs(high).size() < graph.backRefs(low).size();
  std::vector<unsigned int> result;
  for (unsigned int const e : graph.backRefs(isHighFewer ? high : low)) {
    unsigned int const other = graph.edgeSetIndex(e);
    EdgeSet const* const set = other != key ? findEdgeSet(other) : nullptr;
    if (set && joinsTheSamePoints(*set)) result.push_back(other);
  }
  return result;
}

void InstantMeshNew::deleteTopologicalDuplicates() {
  BitField isSeen(m_edgeSets.size());
  // Removal waits until all sets have been compared, because duplicatesOf reads the edges at the
  // shared points.
  std::vector<unsigned int> doomed;
  forEachEdgeSet([&](unsigned int key, EdgeSet const& set) {
    if (isSeen[key] || set.empty() || set.front().empty()) return;
    if (set.size() > 1) tell(0, "hmmm");
    isSeen.set(key);
    for (unsigned int const other : duplicatesOf(key)) {
      // If sets 2, 5 and 9 join the same points and 2 is visited first, 5 and 9 are doomed and
      // later skipped as seen, so 2 survives.
      if (isSeen[other]) continue;
      isSeen.set(other);
      doomed.push_back(other);
    }
  });
  for (unsigned int const key : doomed) {
    for (Chain const& chain : *m_edgeSets[key]) removeEdges(chain);
    m_edgeSets[key].reset();
  }
}

// Removes sets with a dangling end, and then those that become dangling as a result, until none is
// left in the queue. The smallest key goes first.
void InstantMeshNew::removeLooseEdgeSets() {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  std::priority_queue<unsigned int, std::vector<unsigned int>, std::greater<>> loose;
  forEachEdgeSet([&](unsigned int key, EdgeSet& set) {
    std::erase_if(set, [](Chain const& chain) { return chain.empty(); });
    if (set.empty()) {
      m_edgeSets[key].reset();
    } else if (isDangling(startOf(set.front())) || isDangling(endOf(set.back()))) {
      loose.push(key);
    }
  });
  while (!loose.empty()) {
    unsigned int const key = loose.top();
    loose.pop();
    EdgeSet const* const set = findEdgeSet(key);
    // A key can be queued twice, for example when both ends of a removed set lead to the same
    // neighbour.
    if (!set) continue;
    // The ends are read before the edges are removed, as they are needed afterwards to find the
    // neighbours.
    unsigned int const start = startOf(set->front()), end = endOf(set->back());
    if (!isDangling(start) && !isDangling(end)) continue;
    for (Chain const& chain : *set) removeEdges(chain);
    m_edgeSets[key].reset();
    // Puts a neighbouring edge set into the queue if the removal has left it with a dangling end.
    for (unsigned int const p : {start, end}) {
      if (isDangling(p)) loose.push(graph.edgeSetIndex(graph.backRefs(p)[0]));
    }
  }
}

}  // namespace pxg::geometry
