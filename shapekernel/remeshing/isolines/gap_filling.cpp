// Closes small gaps between the isolines in the graph, and marks the points where isolines cross.

#include <array>
#include <numbers>
#include <unordered_map>

#include "shapekernel/remeshing/instant_mesh_new.h"
#include "shapekernel/remeshing/isolines/isoline_mesh.h"
#include "shapekernel/remeshing/isolines/line_segment_bvh.h"
#include "shapekernel/remeshing/isolines/line_segment_mesh.h"
#include "shapekernel/remeshing/isolines/mesh_edge_paths.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// A search tree over some of the points of a graph.
class PointIndex {
 public:
  explicit PointIndex(LineSegmentMesh const& graph)
      : m_graph(graph), m_tree(graph.createPointTree(32)) {}

  void insert(unsigned int p) { m_tree.insert(p); }

  /// Returns the points of the tree within the radius around the point p, the nearest first.
  /// Includes p itself if it is in the tree.
  std::vector<unsigned int> near(unsigned int p, float radius) {
    std::vector<std::uint32_t> result;
    m_distances.clear();
    m_tree.kNearest(m_graph.point(p), result, m_distances, 0xFFFFFFFF, radius);
    std::ranges::reverse(result);
    return result;
  }
  /// Returns the nearest point within the radius, other than p, that has only one edge. Returns
  /// NO_ID if there is none.
  ///
  /// Results are stored and remain valid until the point found gets a second edge. So all calls
  /// must use the same radius, and between calls edges may only be added to the graph.
  unsigned int nearestDangling(unsigned int p, float radius) {
    auto const isDangling = [&](unsigned int q) { return m_graph.backRefs(q).size() == 1; };
    auto const [known, isNew] = m_nearestDangling.try_emplace(p, NO_ID);
    unsigned int& nearest = known->second;
    if (!isNew && (nearest == NO_ID || isDangling(nearest))) return nearest;
    std::vector<unsigned int> const others = near(p, radius);
    auto const found =
        std::ranges::find_if(others, [&](unsigned int q) { return q != p && isDangling(q); });
    return nearest = found == others.end() ? NO_ID : *found;
  }

 private:
  LineSegmentMesh const& m_graph;
  LineSegmentMesh::PointTree m_tree;
  std::vector<float> m_distances;
  std::unordered_map<unsigned int, unsigned int> m_nearestDangling;
};

}  // namespace

void InstantMeshNew::fillGapBetweenLooseIsolineSegments(LineSegmentMeshBVH& bvh, float radius) {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  MeshEdgePathFinder finder(m_isolineMesh);
  PointIndex index(graph);
  std::vector<unsigned int> const ends = danglingPoints();
  for (unsigned int const p : ends) index.insert(p);
  bool isChanged = false;
  std::set<unsigned int> joined;
  JoinedSets groups;
  for (unsigned int const p : ends) {
    if (joined.contains(p)) continue;
    unsigned int const key = graph.edgeSetIndex(graph.backRefs(p)[0]);
    std::set<unsigned int>& group = groups[key];
    group.insert(key);
    for (unsigned int const q : index.near(p, radius)) {
      if (q == p || touchesSets(q, group) || !(isDangling(q) || joined.contains(q))) continue;
      if (index.nearestDangling(q, radius) != p) continue;
      if (graph.areJoined(p, q)) break;
      uniteSets(groups, key, graph.edgeSetIndex(graph.backRefs(q)[0]));
      joined.insert({p, q});
      for (unsigned int const e : join(finder, p, q, 2 * radius)) {
        isChanged = true;
        for (unsigned int const end : {graph.edge(e).x, graph.edge(e).y}) {
          if (graph.backRefs(end).size() > 2) graph.addPointFeature(end, CROSSING);
        }
      }
      break;
    }
  }
  if (isChanged) bvh.build(0);
}

void InstantMeshNew::fillGapBetweenCrossPointsAndCloseIsolineSegments(LineSegmentMeshBVH& bvh,
                                                                      float radius) {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  MeshEdgePathFinder finder(m_isolineMesh);
  PointIndex index(graph);
  std::vector<unsigned int> crossings;
  for (auto p = graph.pointStart(); !p.stop(); ++p) {
    if (graph.checkPointFeature(p.index(), CROSSING)) {
      crossings.push_back(p.index());
    } else if (!graph.backRefs(p.index()).empty()) {
      index.insert(p.index());
    }
  }
  bool isChanged = false;
  for (unsigned int const p : crossings) {
    std::set<unsigned int> sets;
    for (unsigned int const e : graph.backRefs(p)) sets.insert(graph.edgeSetIndex(e));
    for (unsigned int const q : index.near(p, radius)) {
      if (touchesSets(q, sets)) continue;
      if (!graph.areJoined(p, q)) isChanged |= !join(finder, p, q, 2 * radius).empty();
      break;
    }
  }
  if (isChanged) bvh.build(0);
}

void InstantMeshNew::fillGapBetweenLooseIsolineSegmentsAndCrossPoints(LineSegmentMeshBVH& bvh,
                                                                      float radius) {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  MeshEdgePathFinder finder(m_isolineMesh);
  PointIndex index(graph);
  std::vector<unsigned int> const ends = danglingPoints();
  for (unsigned int const p : ends) index.insert(p);
  bool isChanged = false;
  std::set<unsigned int> joined;
  for (unsigned int const p : ends) {
    if (joined.contains(p)) continue;
    std::set<unsigned int> const own = {graph.edgeSetIndex(graph.backRefs(p)[0])};
    for (unsigned int const q : index.near(p, radius)) {
      if (q == p || joined.contains(q) || touchesSets(q, own)) continue;
      if (!graph.checkPointFeature(q, CROSSING) || index.nearestDangling(q, radius) != p) continue;
      if (graph.areJoined(p, q)) break;
      joined.insert(p);
      isChanged |= !join(finder, p, q, 2 * radius).empty();
      break;
    }
  }
  if (isChanged) bvh.build(0);
}

void InstantMeshNew::completeCrossingPoints() {
  LineSegmentMesh& graph = *m_lineSegmentMesh;
  for (auto p = graph.pointStart(); !p.stop(); ++p) {
    unsigned int const valence = graph.backRefs(p.index()).size();
    if (valence <= 2 || graph.checkPointFeature(p.index(), CROSSING)) continue;
    if (valence == 3 && isWeakCrossing(p.index())) graph.addPointFeature(p.index(), WEAK_CROSSING);
    graph.addPointFeature(p.index(), CROSSING);
  }
}

/// Returns true when the three lines at a point don't form a clear T. In a clear T, two lines
/// continue each other, and the third one meets them at more than 30 degrees. Other crossings are
/// called weak, and are later merged into a neighbouring crossing.
bool InstantMeshNew::isWeakCrossing(unsigned int p) const {
  LineSegmentMesh const& graph = *m_lineSegmentMesh;
  std::set<unsigned int> ends;
  for (unsigned int const e : graph.backRefs(p)) {
    getCrossPointsOfEdgeSet(ends, graph.edgeSetIndex(e));
  }
  if (ends.size() != 3) return true;
  std::array<Vec3<float>, 3> positions;
  std::ranges::transform(ends, positions.begin(), [&](unsigned int c) { return graph.point(c); });

  float const epsilon = std::numeric_limits<float>::epsilon();
  float nearest = std::numeric_limits<float>::max(), cosine = 1;
  for (int k = 0; k < 3; ++k) {
    Vec3<float> const &a = positions[k], &b = positions[(k + 1) % 3],
                      &stem = positions[(k + 2) % 3];
    float t;
    float const distance = math::distancePointSegment(graph.point(p), a, b, t);
    if (!(t > 0 && t < 1 && distance < nearest)) continue;
    nearest = distance;
    Vec3<float> const foot = a * (1 - t) + b * t;
    cosine = std::abs((stem - foot).normalized(epsilon).dot((b - a).normalized(epsilon)));
  }
  return cosine >= std::cos(std::numbers::pi_v<float> / 6);
}

}  // namespace pxg::geometry
