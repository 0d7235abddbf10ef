// Collapses edges of the working mesh until only split points are left. Split points are the points
// that stay in the result.
//
//   1. Short edges are collapsed, those first that leave well-shaped triangles.
//   2. In each sweep, every split point absorbs its nearest neighbour that can be removed.
//   3. Split points absorb points on short paths to other split points.
//   4. The remaining points are merged wherever that is possible.
//
// Points on feature lines are only moved along these lines.

#include <algorithm>
#include <limits>

#include "shapekernel/remeshing/collapses/edge_collapse_queue.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

namespace {

/// Keeps the features of a border when an edge is collapsed. The collapse removes the triangle of
/// the edge. If one side of this triangle is on the border, another half-edge becomes the border,
/// and `mark` gives it the features of the old border edge.
struct NewBorder {
  unsigned int edge = NO_ID, features = 0;

  NewBorder(RawMesh const& mesh, unsigned int collapsed) {
    if (!edge::isEdge(collapsed) || !mesh.hasEdgeFeatures()) return;
    unsigned int const sides[] = {edge::next(collapsed), edge::prev(collapsed)};
    for (int i = 0; i < 2; ++i) {
      if (mesh.neighbor(sides[i]) != NEIGHBOR_BOUNDARY) continue;
      if (!edge::isEdge(mesh.neighbor(sides[1 - i]))) return;
      edge = mesh.neighbor(sides[1 - i]);
      features = mesh.edgeFeature(sides[i]);
    }
  }
  void mark(RawMesh& mesh) const {
    if (features != 0 && mesh.edgeValid(edge)) mesh.addEdgeFeature(edge, features);
  }
};

constexpr float NO_LIMIT = std::numeric_limits<float>::max();

/// The largest distance, in edge lengths, at which a collapse may make two split points neighbours.
/// Split points are the points that stay in the result. Larger distances are allowed only for
/// points that can't be removed otherwise.
constexpr float USUAL_LIMIT = 1.75f;

/// Additional conditions for removing a point by a collapse. ANY: none. TOUCH_NO_OTHER: the point
/// has no other split point as a neighbour. KEEP_LINES: a point with feature edges is only removed
/// along a feature edge.
enum Mode : int { ANY = 0, TOUCH_NO_OTHER = 1, KEEP_LINES = 2 };

}  // namespace

class InstantMesh::EdgeCollapser {
 public:
  explicit EdgeCollapser(InstantMesh& remesher)
      : m_remesher(remesher),
        m_mesh(*remesher.m_resultMesh),
        m_view(m_mesh),
        m_length(static_cast<float>(remesher.m_targetEdgeLength * remesher.workingFrame().scale)) {}

  static bool isValid(RawMesh const& mesh, WorkingMesh const& view, unsigned int edge, bool keepEnd,
                      int mode, float maxDist, bool checkNormals, float foldThreshold,
                      double leastNormalCosine);

  void collapseShortEdges();
  void absorbNeighbors();
  void followTargetPaths(float maxLength);
  void mergeRest();

 private:
  static constexpr double USUAL_NORMAL_COSINE = 0.5;

  bool isValid(unsigned int edge, bool keepEnd, int mode, float maxDist) const {
    return isValid(m_mesh, m_view, edge, keepEnd, mode, maxDist, true, m_remesher.m_foldThreshold,
                   m_leastNormalCosine) &&
           !cutsThrough(edge, keepEnd);
  }
  bool cutsThrough(unsigned int edge, bool keepEnd) const;
  /// Returns false when the point is on a feature line and the edge isn't: the point would leave
  /// its line.
  bool mayMove(unsigned int point, unsigned int edge) const {
    return !m_view.isOnLine(point) || m_view.isFeature(edge);
  }
  void collapse(unsigned int edge, bool keepStart) {
    m_remesher.doEdgeCollapse(edge, keepStart);
    ++m_numCollapsed;
  }

  /// Repeats a sweep until it collapses nothing more. m_sweepsLeft limits the total number of
  /// sweeps of all stages.
  template <typename Sweep>
  void repeat(char const* message, Sweep&& sweep) {
    for (int before = -1; before != m_numCollapsed && m_sweepsLeft-- != 0;) {
      before = m_numCollapsed;
      m_remesher.tell(2, message, m_numSweeps++);
      sweep();
    }
  }

  bool absorbNearest(unsigned int point);
  bool moveAlongBoundary(unsigned int v, int mode, float maxDist);
  bool mergeWithNeighbor(unsigned int v, int cycle, float maxDist);

  InstantMesh& m_remesher;
  RawMesh& m_mesh;
  WorkingMesh m_view;
  float m_length;
  // The smallest allowed cosine between the normals of a triangle before and after a collapse.
  // Without this limit triangles could become steeper step by step, until they cut through a tube
  // or across a rim.
  double m_leastNormalCosine = USUAL_NORMAL_COSINE;
  int m_sweepsLeft = 4096;
  int m_numSweeps = 0;
  int m_numCollapsed = 0;
};

bool InstantMesh::EdgeCollapser::isValid(RawMesh const& mesh, WorkingMesh const& view,
                                         unsigned int edge, bool keepEnd, int mode, float maxDist,
                                         bool checkNormals, float foldThreshold,
                                         double leastNormalCosine) {
  unsigned int const keep = keepEnd ? view.end(edge) : view.start(edge);
  unsigned int const removed = keepEnd ? view.start(edge) : view.end(edge);
  if (!mesh.edgeValid(edge)) return false;
  bool const isFeature = view.isFeature(edge);
  double const sqrMaxDist = double(maxDist) * maxDist;
  Vec3<double> const kept = view.position(keep);
  // Rejects triangles whose height is within the rounding error of their corners: their normal
  // would be arbitrary.
  double const largest = std::max({std::abs(kept.x), std::abs(kept.y), std::abs(kept.z)});
  constexpr double ROUNDING = 1.0 / (1 << 20);
  auto const isFolded = [](Vec3<double> const& n, Vec3<double> const& other, double least) {
    double const cosine = n.dot(other);
    if (least == 0) return !(cosine > 0);
    return !(cosine > least * std::sqrt(n.squaredLength() * other.squaredLength()));
  };
  for (unsigned int const r : view.edgesFrom(removed)) {
    unsigned int const a = view.end(r), b = view.start(edge::prev(r));
    if (mode == KEEP_LINES && !isFeature && view.isFeature(r)) return false;
    if (mode == TOUCH_NO_OTHER &&
        ((a != keep && view.isSplitPoint(a)) || (b != keep && view.isSplitPoint(b)))) {
      return false;
    }
    if (checkNormals && a != keep && b != keep) {
      Vec3<double> const ka = view.position(a) - kept, kb = view.position(b) - kept;
      Vec3<double> const after = ka.cross(kb);
      double const sqrSize = ka.squaredLength() + kb.squaredLength();
      double const flat = ROUNDING * ROUNDING * std::max(largest * largest, sqrSize);
      if (!(after.squaredLength() > flat * sqrSize)) return false;
      if (isFolded(view.normal(removed, a, b), after, leastNormalCosine)) return false;
      unsigned int const beside = view.neighbor(edge::next(r));
      if (edge::isEdge(beside) && isFolded(view.normal(beside), after, foldThreshold)) return false;
    }
    if (maxDist != NO_LIMIT && view.isSplitPoint(b) &&
        (view.position(b) - kept).squaredLength() > sqrMaxDist) {
      return false;
    }
  }
  return mesh.isEdgeCollapseValid(edge);
}

/// Returns true when the collapse would create a long edge through the inside of the body, such as
/// from one side of a tube to the other. Such an edge runs steeply inward at both ends.
bool InstantMesh::EdgeCollapser::cutsThrough(unsigned int edge, bool keepEnd) const {
  constexpr double LONG = 1.3, STEEP = 0.75;
  unsigned int const keep = keepEnd ? m_view.end(edge) : m_view.start(edge);
  unsigned int const removed = keepEnd ? m_view.start(edge) : m_view.end(edge);
  Vec3<double> const kept = m_view.position(keep);
  auto const leadsInward = [&](unsigned int p, Vec3<double> const& chord) {
    Vec3<double> normal;
    for (unsigned int const r : m_view.edgesFrom(p)) normal += m_view.normal(r);
    return chord.dot(normal) < -STEEP * chord.length() * normal.length();
  };
  return std::ranges::any_of(m_view.edgesFrom(removed), [&](unsigned int r) {
    Vec3<double> const chord = m_view.position(m_view.end(r)) - kept;
    return chord.squaredLength() > LONG * LONG * m_length * m_length && leadsInward(keep, chord) &&
           leadsInward(m_view.end(r), -chord);
  });
}

bool InstantMesh::checkForValidEdgeCollapse(unsigned int edge, bool keepEnd, int mode,
                                            float maxDist, bool checkNormals) const {
  return EdgeCollapser::isValid(*m_resultMesh, WorkingMesh(*m_resultMesh), edge, keepEnd, mode,
                                maxDist, checkNormals, m_foldThreshold, 0);
}

void InstantMesh::doEdgeCollapse(unsigned int edge, bool keepStart) {
  unsigned int const start = m_resultMesh->edgeStart(edge), end = m_resultMesh->edgeEnd(edge);
  unsigned int const kept = keepStart ? start : end, removed = keepStart ? end : start;
  NewBorder const borders[] = {{*m_resultMesh, edge},
                               {*m_resultMesh, m_resultMesh->neighbor(edge)}};
  m_resultMesh->edgeCollapse(edge, keepStart ? 0.0f : 1.0f);
  for (NewBorder const& border : borders) border.mark(*m_resultMesh);
  m_associatedPoints.take(kept, removed);
  if (removed < m_level0ToInput.size()) m_associatedPoints.append(kept, m_level0ToInput[removed]);
}

void InstantMesh::EdgeCollapser::collapseShortEdges() {
  EdgeCollapseQueue queue(m_view, m_length * 0.25f);
  m_mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (!m_view.isSplitPoint(m_view.start(e))) queue.update(e);
    }
  });
  auto const touchesOtherSplitPoint = [&](unsigned int s, unsigned int t) {
    auto const edges = m_view.edgesFrom(s);
    return std::ranges::any_of(edges, [&](unsigned int r) {
      return m_view.end(r) != t && m_view.isSplitPoint(m_view.end(r));
    });
  };
  constexpr unsigned int MANY = 64;
  std::vector<unsigned int> moved;
  while (!queue.empty()) {
    unsigned int const e = queue.top();
    queue.pop();
    if (!m_mesh.edgeValid(e)) continue;
    unsigned int const s = m_view.start(e), t = m_view.end(e);
    bool const meetsSplitPoint = m_view.isSplitPoint(t);
    if (m_view.isSplitPoint(s) || !mayMove(s, e) ||
        (meetsSplitPoint && touchesOtherSplitPoint(s, t)) || !isValid(e, true, ANY, m_length)) {
      continue;
    }
    auto const edges = m_view.edgesFrom(s);
    moved.assign(edges.begin(), edges.end());
    collapse(e, false);
    for (unsigned int const r : moved) queue.forget(r / 3);
    if (meetsSplitPoint) continue;
    // After a collapse, the edges around the remaining point get new priorities. If very many
    // triangles meet at this point, only the edges that were moved to it get new ones.
    auto const around = m_view.edgesFrom(t);
    if (around.size() <= MANY) moved.assign(around.begin(), around.end());
    for (unsigned int const r : moved) {
      if (m_mesh.edgeValid(r)) queue.update(r);
    }
  }
}

void InstantMesh::EdgeCollapser::absorbNeighbors() {
  repeat("collapsing edges (iter: %1)", [&] {
    for (unsigned int const p : m_remesher.m_splitPointIds) absorbNearest(p);
  });
}

/// Merges one neighbour into a split point, a point that stays in the result. Chooses the nearest
/// neighbour that can be removed. Returns false when there is none.
bool InstantMesh::EdgeCollapser::absorbNearest(unsigned int point) {
  unsigned int best = NO_ID;
  bool keepStart = true;
  double smallest = NO_LIMIT;
  auto const consider = [&](unsigned int e, bool startsHere) {
    double const sqrLength = m_view.vector(e).squaredLength();
    if (!(sqrLength < smallest) || !isValid(e, !startsHere, TOUCH_NO_OTHER, NO_LIMIT)) return;
    smallest = sqrLength;
    best = e;
    keepStart = startsHere;
  };
  for (unsigned int const r : m_view.edgesFrom(point)) {
    unsigned int const q = m_view.end(r), before = edge::prev(r);
    if (!m_view.isSplitPoint(q) && mayMove(q, r)) consider(r, true);
    // At the border, one neighbour is joined to the split point only by a half-edge that ends at
    // the split point. The loop over edgesFrom doesn't reach this half-edge, so it is added here.
    if (m_view.neighbor(before) == NEIGHBOR_BOUNDARY && !m_view.isSplitPoint(m_view.start(before)))
      consider(before, false);
  }
  if (best == NO_ID) return false;
  collapse(best, keepStart);
  return true;
}

void InstantMesh::EdgeCollapser::followTargetPaths(float maxLength) {
  /// Merges the second point of a path into the split point at its start. Returns true when the
  /// next path in the list should be tried.
  auto const follow = [&](TargetEdgePath const& path) {
    unsigned int const e = m_mesh.findEdge(path.pointIds[0], path.pointIds[1]);
    if (e == NO_ID) return false;
    unsigned int const q = m_view.end(e);
    if (!mayMove(q, e)) return false;
    if (m_view.isBoundary(q) && edge::isEdge(m_view.neighbor(e))) return true;
    if (isValid(e, false, ANY, maxLength)) collapse(e, true);
    return false;
  };
  std::vector<KnownPaths> known;
  repeat("collapsing edges part 2 (iter: %1)", [&] {
    for (std::vector<TargetEdgePath> const& paths :
         m_remesher.collectTargetPaths(maxLength, known)) {
      for (TargetEdgePath const& path : paths) {
        if (!follow(path)) break;
      }
    }
  });
}

void InstantMesh::EdgeCollapser::mergeRest() {
  std::vector<unsigned int> rest;
  auto const findRest = [&] {
    rest.clear();
    m_mesh.points()->forEachUsed([&](unsigned int p) {
      if (!m_view.isSplitPoint(p) && !m_view.edgesFrom(p).empty()) rest.push_back(p);
    });
  };
  findRest();
  for (int cycle = 0; cycle < 5; ++cycle) {
    // Limits the distance between split points that become neighbours. Without this limit, a long
    // row of points that are no split points would merge into a single point.
    float const maxDist = cycle < 4 ? m_length * USUAL_LIMIT : NO_LIMIT;
    if (cycle >= 2) m_remesher.m_foldThreshold = -0.707f;
    // In cycles 2 and 3 of this loop, the normals of triangles may change more than usual, because
    // small details can't be removed otherwise. The last cycle uses the usual limit for normals
    // again, because it has no limit for the distance between split points.
    m_leastNormalCosine = cycle == 2 || cycle == 3 ? 0 : USUAL_NORMAL_COSINE;
    repeat("collapsing edges part 3 (iter: %1)", [&] {
      for (unsigned int const v : rest) {
        if (m_view.edgesFrom(v).empty()) continue;
        if (m_view.isBoundary(v) && moveAlongBoundary(v, cycle >= 3 ? KEEP_LINES : ANY, maxDist)) {
          continue;
        }
        mergeWithNeighbor(v, cycle, maxDist);
      }
    });
    m_remesher.tell(2, "collapsed %1 edges", m_numCollapsed);
    findRest();
    if (rest.empty()) break;
    m_remesher.tell(3, "there are still %1 non-split-points in the mesh", rest.size());
  }
  if (rest.empty()) m_remesher.tell(3, "all non-split-points have been resolved");
}

bool InstantMesh::EdgeCollapser::moveAlongBoundary(unsigned int v, int mode, float maxDist) {
  auto const isBorder = [&](unsigned int e) { return m_view.neighbor(e) == NEIGHBOR_BOUNDARY; };
  auto const edges = m_view.edgesFrom(v);
  auto const next = std::ranges::find_if(edges, isBorder);
  if (next == edges.end()) return false;
  if (mayMove(v, *next) && isValid(*next, true, mode, maxDist)) {
    collapse(*next, false);
    return true;
  }
  for (unsigned int const r : edges) {
    unsigned int const before = edge::prev(r);
    if (!isBorder(before)) continue;
    if (!mayMove(v, before) || !isValid(before, false, mode, maxDist)) return false;
    collapse(before, true);
    return true;
  }
  return false;
}

/// Merges the nearest neighbour that is no split point into v. If that isn't possible, merges v
/// into a split point beside it.
bool InstantMesh::EdgeCollapser::mergeWithNeighbor(unsigned int v, int cycle, float maxDist) {
  unsigned int best = NO_ID;
  double smallest = NO_LIMIT;
  std::vector<std::pair<double, unsigned int>> splitPoints;
  for (unsigned int const r : m_view.edgesFrom(v)) {
    if (cycle == 0 && !m_view.isFeature(r)) continue;
    unsigned int const q = m_view.end(r);
    double const sqrLength = m_view.vector(r).squaredLength();
    if (m_view.isSplitPoint(q)) {
      if (mayMove(v, r)) splitPoints.emplace_back(sqrLength, r);
    } else if (sqrLength < smallest && mayMove(q, r)) {
      best = r;
      smallest = sqrLength;
    }
  }
  if (best != NO_ID && isValid(best, false, ANY, maxDist)) {
    collapse(best, true);
    return true;
  }
  std::ranges::stable_sort(splitPoints, {}, [](auto const& entry) { return entry.first; });
  if (cycle < 2 && splitPoints.size() > 1) splitPoints.resize(1);
  for (auto const& [sqrLength, r] : splitPoints) {
    if (!isValid(r, true, ANY, maxDist)) continue;
    collapse(r, false);
    return true;
  }
  return false;
}

void InstantMesh::collapseEdges() {
  m_foldThreshold = 0;
  tell(1, "collapsing edges");
  tell(2, "# tris before collapsing: %1", m_resultMesh->numTriangles());
  maximizeAngles();
  m_associatedPoints = PointLists(m_resultMesh->maxPointId() + 1, m_inputToLevel0.size());

  EdgeCollapser collapser(*this);
  auto const length = static_cast<float>(m_targetEdgeLength * workingFrame().scale);
  collapser.collapseShortEdges();
  collapser.absorbNeighbors();
  collapser.followTargetPaths(length * USUAL_LIMIT);
  collapser.followTargetPaths(length * 4.0f);
  collapser.mergeRest();
  distributeAssociatedPoints();
  minimizeDist();

  RawMesh const& mesh = *m_resultMesh;
  WorkingFrame const frame = workingFrame();
  auto const result = std::make_shared<RawMesh>(0);
  result->createTriangles();
  std::vector<unsigned int> newIds(mesh.maxPointId() + 1, NO_ID);
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> corners = mesh.triangle(t);
    for (int c = 0; c < 3; ++c) {
      unsigned int& id = newIds[corners[c]];
      if (id == NO_ID) id = result->addPoint(frame.fromFrame(mesh.point(corners[c])));
      corners[c] = id;
    }
    result->addTriangle(corners);
  });
  m_resultMesh = result;
  if (result->numTriangles() == 0) return;
  result->generateNormals(180, false);
  if (m_optimizationType != TRIANGLES) markQuadDiagonals();
  tell(1, "extracted mesh with %1 triangles and %2 points", result->numTriangles(),
       result->numPoints());
}

}  // namespace pxg::geometry
