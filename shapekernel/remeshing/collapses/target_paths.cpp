// Finds paths of up to five edges that lead from one split point to another over points that are no
// split points. Split points are the points that stay in the result.
//
// Collapsing the first edge of such a path merges its second point into the split point at its
// start. For each point that can be merged this way, the few best paths are kept.

#include <algorithm>

#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

namespace {

/// The largest number of edges of a path. A path has one point more, which is the size of
/// TargetEdgePath::pointIds.
constexpr int MOST_EDGES = 5;

/// Sorts with a top-down merge sort. std::sort can't be used: the comparisons treat lengths that
/// differ little as equal, so they are no strict weak order, and the result depends on the
/// algorithm.
template <typename T, typename Before>
void mergeSort(std::span<T> items, std::vector<T>& first, Before const& before) {
  if (items.size() < 2) return;
  std::size_t const half = items.size() / 2;
  mergeSort(items.first(half), first, before);
  mergeSort(items.subspan(half), first, before);
  first.assign(items.begin(), items.begin() + static_cast<std::ptrdiff_t>(half));
  std::size_t i = 0, j = half;
  for (T& item : items) {
    if (i == first.size()) return;
    item = j < items.size() && before(items[j], first[i]) ? items[j++] : first[i++];
  }
}

/// Finds the points on paths of up to five edges that start at a split point and contain no other
/// split point.
class Surroundings {
 public:
  explicit Surroundings(RawMesh const& mesh) : m_view(mesh), m_seenIn(mesh.maxPointId() + 1) {}

  void find(unsigned int start, std::vector<unsigned int>& seen) {
    seen.clear();
    ++m_search;
    look(start, seen);
    std::size_t next = 0;
    for (int step = 1; step < MOST_EDGES; ++step) {
      for (std::size_t const end = seen.size(); next < end; ++next) look(seen[next], seen);
    }
  }

 private:
  void look(unsigned int from, std::vector<unsigned int>& seen) {
    for (unsigned int const r : m_view.edgesFrom(from)) {
      unsigned int const q = m_view.end(r);
      if (m_view.isSplitPoint(q) || m_seenIn[q] == m_search) continue;
      m_seenIn[q] = m_search;
      seen.push_back(q);
    }
  }

  WorkingMesh m_view;
  std::vector<unsigned int> m_seenIn;  // for each point, the last search that has reached it
  unsigned int m_search = 0;
};

}  // namespace

void InstantMesh::processTargetPathRec(std::list<TargetEdgePath>& paths,
                                       PathRecursionStack<TargetEdgePath>& pathStack,
                                       PathRecursionStack<VisitedPIds>& visitedStack,
                                       unsigned int edge, float maxLength) {
  RawMesh const& mesh = *m_resultMesh;
  TargetEdgePath& path = pathStack.top();
  path.pointIds[path.numPoints++] = mesh.edgeStart(edge);
  path.length += mesh.edgeVector(edge).length();
  if (path.length > 4 * maxLength) return;

  auto const sqrDistance = [&](unsigned int a, unsigned int b) {
    return (mesh.point(a) - mesh.point(b)).squaredLength();
  };
  unsigned int const end = mesh.edgeEnd(edge);
  if (mesh.checkPointFeature(end, SPLIT_POINT)) {
    if (path.numPoints < 2) return;
    path.pointIds[path.numPoints] = end;
    path.sqrEndDistance = sqrDistance(end, path.pointIds[0]);
    if (!(std::sqrt(path.sqrEndDistance) < maxLength)) return;
    path.sqrFirstEdgeLength = sqrDistance(path.pointIds[1], path.pointIds[0]);
    paths.push_back(path);
    return;
  }
  if (path.numPoints >= MOST_EDGES) return;
  bool const mustEnd = path.numPoints + 1 == MOST_EDGES;
  for (unsigned int const r : mesh.backRefs(end)) {
    unsigned int const q = mesh.edgeEnd(r);
    if (mustEnd && !mesh.checkPointFeature(q, SPLIT_POINT)) continue;
    std::vector<unsigned int> const& visited = visitedStack.top().ids;
    if (std::ranges::find(visited, q) != visited.end()) continue;
    pathStack.push();
    visitedStack.push();
    std::vector<unsigned int>& ids = visitedStack.top().ids;
    ids.insert(std::ranges::lower_bound(ids, q), q);
    processTargetPathRec(paths, pathStack, visitedStack, r, maxLength);
    pathStack.pop();
    visitedStack.pop();
  }
}

InstantMesh::TargetPathLists InstantMesh::collectTargetPaths(float maxLength,
                                                             std::vector<KnownPaths>& known) {
  RawMesh const& mesh = *m_resultMesh;
  auto const tolerance = static_cast<float>(m_targetEdgeLength * workingFrame().scale);
  auto const byEndDistance = [&](TargetEdgePath const& a, TargetEdgePath const& b) {
    float const distanceA = std::sqrt(a.sqrEndDistance), distanceB = std::sqrt(b.sqrEndDistance);
    if (std::abs(distanceA - distanceB) > tolerance) return distanceA < distanceB;
    if (std::abs(a.length - b.length) > tolerance) return a.length < b.length;
    return a.numPoints < b.numPoints;
  };
  auto const byFirstEdge = [&](TargetEdgePath const& a, TargetEdgePath const& b) {
    if (byEndDistance(a, b)) return true;
    return !byEndDistance(b, a) && a.sqrFirstEdgeLength < b.sqrFirstEdgeLength;
  };
  auto const joinSame = [](TargetEdgePath const& a, TargetEdgePath const& b) {
    unsigned int const a0 = a.pointIds[0], a1 = a.pointIds[a.numPoints];
    unsigned int const b0 = b.pointIds[0], b1 = b.pointIds[b.numPoints];
    return (a0 == b0 && a1 == b1) || (a0 == b1 && a1 == b0);
  };

  struct Entry {
    unsigned int point;
    std::vector<TargetEdgePath> paths;
  };
  std::vector<Entry> entries;
  std::vector<unsigned int> entryOf(mesh.maxPointId() + 1, NO_ID);
  PathRecursionStack<TargetEdgePath> pathStack;
  PathRecursionStack<VisitedPIds> visitedStack;
  std::list<TargetEdgePath> found;
  std::vector<TargetEdgePath> scratch;
  Surroundings surroundings(mesh);
  // Counts the paths from the current split point by their second point. Only the first
  // m_maxPathsPerPoint of them are kept for each second point, because the result holds no more.
  std::vector<unsigned int> numThrough(mesh.maxPointId() + 1);
  auto const isTooMany = [&](TargetEdgePath const& path) {
    return ++numThrough[path.pointIds[1]] > m_maxPathsPerPoint;
  };
  auto const isGone = [&](unsigned int p) { return mesh.backRefs(p).empty(); };
  known.resize(m_splitPointIds.size());
  for (std::size_t i = 0; i < known.size(); ++i) {
    std::vector<TargetEdgePath>& paths = known[i].paths;
    if (known[i].isFound && std::ranges::none_of(known[i].seen, isGone)) continue;
    unsigned int const p = m_splitPointIds[i];
    found.clear();
    for (unsigned int const r : mesh.backRefs(p)) {
      if (mesh.checkPointFeature(mesh.edgeEnd(r), SPLIT_POINT)) continue;
      visitedStack.top().ids.assign(1, p);
      pathStack.top() = {};
      processTargetPathRec(found, pathStack, visitedStack, r, maxLength);
    }
    paths.assign(found.begin(), found.end());
    mergeSort(std::span(paths), scratch, byEndDistance);
    paths.erase(std::unique(paths.begin(), paths.end(), joinSame), paths.end());
    std::erase_if(paths, isTooMany);
    for (TargetEdgePath const& path : paths) numThrough[path.pointIds[1]] = 0;
    paths.shrink_to_fit();
    surroundings.find(p, known[i].seen);
    known[i].seen.shrink_to_fit();
    known[i].isFound = true;
  }

  for (KnownPaths const& ofPoint : known) {
    for (TargetEdgePath const& path : ofPoint.paths) {
      unsigned int& entry = entryOf[path.pointIds[1]];
      if (entry == NO_ID) {
        entry = static_cast<unsigned int>(entries.size());
        entries.push_back({path.pointIds[1], {}});
      }
      std::vector<TargetEdgePath>& paths = entries[entry].paths;
      paths.push_back(path);
      mergeSort(std::span(paths), scratch, byFirstEdge);
      if (paths.size() > m_maxPathsPerPoint) paths.resize(m_maxPathsPerPoint);
    }
  }

  std::ranges::sort(entries, {}, &Entry::point);
  std::erase_if(entries, [](Entry const& entry) { return entry.paths.empty(); });
  std::ranges::stable_sort(
      entries, {}, [](Entry const& entry) { return entry.paths.front().sqrFirstEdgeLength; });
  TargetPathLists lists;
  for (Entry& entry : entries) lists.push_back(std::move(entry.paths));
  return lists;
}

}  // namespace pxg::geometry
