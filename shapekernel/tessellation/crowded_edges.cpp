// Repairs edges of the global mesh that have four triangles.
//
// Two neighbouring faces are triangulated separately, each in its own domain, so their shared edge
// has a slightly different shape in each. Therefore both faces can contain the same thin triangle
// (sliver) beside this edge. The inner side of the sliver then has four triangles, two from each
// face. An edge can also get four triangles where a round face touches a flat one from inside.
//
// If both faces have the same triangle, back to back, both triangles are removed. Otherwise the
// edge is flipped in one of the faces, so that it connects other points there. Where that would
// change the shape, as at an edge at which two corners of a body touch, the edge keeps all four.

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>

#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/tessellation/global_mesh.h"

namespace pxg::geometry {

namespace {

using Point = Vec3<double>;

/// Returns the normal of a triangle, with twice its area as length.
Point areaOf(RawMesh const& mesh, unsigned int a, unsigned int b, unsigned int c) {
  Point const p(mesh.point(a));
  return (Point(mesh.point(b)) - p).cross(Point(mesh.point(c)) - p);
}

/// True when a triangle faces the other way than the normals at its corners, or sideways. Slivers
/// along a seam face sideways: their corners lie on a line, apart from rounding errors.
bool facesBackward(RawMesh const& mesh, unsigned int t) {
  Vec3<unsigned int> const& corners = mesh.triangle(t);
  Vec3<unsigned int> const& n = mesh.triangleNormalIndices(t);
  Point const normal(mesh.normal(n.x) + mesh.normal(n.y) + mesh.normal(n.z));
  constexpr double SIDEWAYS = 0.1;  // cosine of the angle between the two directions
  Point const area = areaOf(mesh, corners.x, corners.y, corners.z);
  return area.dot(normal) <= SIDEWAYS * area.length() * normal.length();
}

/// Returns the corner opposite to an edge in its triangle.
unsigned int apexOf(RawMesh const& mesh, unsigned int e) { return mesh.edgeEnd(edge::next(e)); }

/// True when a triangle and one of its neighbours have the same three corners, and one of these two
/// triangles faces the other way than its normals.
bool isFolded(RawMesh const& mesh, unsigned int t) {
  for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
    unsigned int const n = mesh.neighbor(e);
    if (!edge::isEdge(n) || apexOf(mesh, n) != apexOf(mesh, e)) continue;
    return facesBackward(mesh, t) || facesBackward(mesh, edge::triangle(n));
  }
  return false;
}

/// True when the edge between two triangles can be flipped, so that it connects their other two
/// corners. These corners must not be connected yet. After the flip, the triangles must not fold
/// over each other, or at least less than before.
bool canFlip(RawMesh const& mesh, unsigned int e, unsigned int back) {
  unsigned int const a = mesh.edgeStart(e), b = mesh.edgeEnd(e);
  unsigned int const left = apexOf(mesh, e), right = apexOf(mesh, back);
  if (left == right || mesh.findEdge(left, right) != NO_ID) return false;
  if (mesh.findEdge(right, left) != NO_ID) return false;
  Point const atLeft = areaOf(mesh, a, b, left), atRight = areaOf(mesh, b, a, right);
  Point const whole = atLeft + atRight;
  double const before = std::min(atLeft.dot(whole), atRight.dot(whole));
  double const after =
      std::min(areaOf(mesh, a, right, left).dot(whole), areaOf(mesh, right, b, left).dot(whole));
  return after > 0 || after > before;
}

/// Returns the distance between the old and the new edge of a flip: how far the flip changes the
/// shape.
double gapOfFlip(RawMesh const& mesh, unsigned int e, unsigned int back) {
  Point const start(mesh.edgeStartPoint(e)), left(mesh.point(apexOf(mesh, e)));
  Point const across = Point(mesh.point(apexOf(mesh, back))) - left;
  Point const normal = (Point(mesh.edgeEndPoint(e)) - start).cross(across);
  double const length = normal.length();
  return length > 0 ? std::abs((left - start).dot(normal)) / length : 0;
}

/// Returns all edges that have more than two triangles.
std::vector<unsigned int> findCrowdedEdges(RawMesh const& mesh) {
  std::vector<unsigned int> edges;
  Topology const topology = mesh.topology();
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (topology.neighbor(e) == NEIGHBOR_NONMANIFOLD) edges.push_back(e);
    }
  });
  return edges;
}

/// Tells whether two faces share a trim segment, and remembers the answers.
class FaceLinks {
 public:
  explicit FaceLinks(Body const& body) : m_body(body) {}

  bool areLinked(unsigned int face, unsigned int other) {
    auto const [known, isNew] = m_known.try_emplace({face, other}, false);
    bool& isLinked = known->second;
    if (isNew) {
      forEachSegment(*m_body.face(static_cast<int>(face)), [&](Face::TrimLoopSegment const& s) {
        isLinked |= s.neighbor() && m_body.faceIdx(s.neighbor()->face()) == other;
      });
    }
    return isLinked;
  }

 private:
  Body const& m_body;
  std::map<std::pair<unsigned int, unsigned int>, bool> m_known;
};

}  // namespace

void BodyTessellator::repairCrowdedEdges(GlobalMeshLinks const& links, StageRunner& stage) const {
  // One round is mostly enough. Each round changes a triangle only once, so neighbouring edges can
  // need several rounds.
  constexpr int MOST_ROUNDS = 16;
  for (int round = 0; round < MOST_ROUNDS; ++round) {
    std::vector<unsigned int> const edges = findCrowdedEdges(*m_globalMesh);
    if (edges.empty() || !(removeFolds(edges, links) || flipEdges(edges, links))) return;
    m_globalMesh->buildNeighborInfo(stage.pool());
  }
}

bool BodyTessellator::removeFolds(std::vector<unsigned int> const& crowded,
                                  GlobalMeshLinks const& links) const {
  RawMesh& mesh = *m_globalMesh;
  std::set<unsigned int> folded, faces;
  for (unsigned int const e : crowded) {
    unsigned int const t = edge::triangle(e);
    if (!isFolded(mesh, t)) continue;
    folded.insert(t);
    faces.insert(mesh.getTriangleFaceIdx(t));
  }
  for (unsigned int const f : faces) {
    std::span<unsigned int const> const globalTriangles = links.triangles[f];
    for (unsigned int t = 0; t < globalTriangles.size(); ++t) {
      if (folded.contains(globalTriangles[t])) m_faceMeshes[f]->removeTriangle(t);
    }
    m_faceMeshes[f]->buildNeighborInfo(false, false);
  }
  for (unsigned int const t : folded) mesh.removeTriangle(t);
  return !folded.empty();
}

bool BodyTessellator::flipEdges(std::vector<unsigned int> const& crowded,
                                GlobalMeshLinks const& links) const {
  RawMesh& mesh = *m_globalMesh;
  std::map<std::pair<unsigned int, unsigned int>, std::vector<unsigned int>> edgesByEnds;
  for (unsigned int const e : crowded) {
    edgesByEnds[std::minmax(mesh.edgeStart(e), mesh.edgeEnd(e))].push_back(e);
  }
  auto const faceOf = [&](unsigned int e) { return mesh.getTriangleFaceIdx(edge::triangle(e)); };
  std::set<unsigned int> changed;
  // Flips an edge inside a face, in the face mesh and in the global mesh.
  auto const flip = [&](unsigned int e, unsigned int back) {
    std::array const pair = {edge::triangle(e), edge::triangle(back)};
    if (changed.contains(pair[0]) || changed.contains(pair[1]) || !canFlip(mesh, e, back)) {
      return false;
    }
    unsigned int const f = faceOf(e);
    RawMesh& faceMesh = *m_faceMeshes[f];
    std::array<unsigned int, 2> ofFace;
    for (int i : {0, 1}) {
      auto const found = std::ranges::find(links.triangles[f], pair[i]);
      ofFace[i] = static_cast<unsigned int>(found - links.triangles[f].begin());
    }
    faceMesh.doUpdateNeighborInfo(true);
    bool const isDone = faceMesh.flipEdge(3 * ofFace[0] + e % 3, false);
    faceMesh.doUpdateNeighborInfo(false);
    if (!isDone) return false;

    std::map<unsigned int, unsigned int> normals;
    for (unsigned int const t : pair) {
      for (int k = 0; k < 3; ++k) normals[mesh.triangle(t)[k]] = mesh.triangleNormalIndices(t)[k];
    }
    for (int i : {0, 1}) {
      Vec3<unsigned int> corners, normalIds;
      for (unsigned int k = 0; k < 3; ++k) {
        corners[k] = links.points[f][faceMesh.triangle(ofFace[i])[k]];
        normalIds[k] = normals[corners[k]];
        mesh.setEdgeFeature(3 * pair[i] + k, faceMesh.boundaryEdge(3 * ofFace[i] + k));
      }
      mesh.setTriangle(pair[i], corners);
      mesh.setNormalIndices(pair[i], normalIds);
      changed.insert(pair[i]);
    }
    return true;
  };
  FaceLinks faceLinks(*m_body);
  for (auto& byEnds : edgesByEnds) {
    std::vector<unsigned int>& edges = byEnds.second;
    if (edges.size() != 4) continue;
    std::ranges::stable_sort(edges, {}, faceOf);
    // `edges` holds the same mesh edge four times, once for each of its triangles. Lists the pairs
    // of triangles that belong to the same face: only between these can the edge be flipped. Begins
    // with the flip that changes the shape least.
    std::vector<std::pair<double, std::size_t>> inside;
    for (std::size_t i = 0; i < 3; ++i) {
      if (faceOf(edges[i]) != faceOf(edges[i + 1])) continue;
      std::array const apexes = {apexOf(mesh, edges[i]), apexOf(mesh, edges[i + 1])};
      // If two faces have the same triangle but aren't linked, they are separate walls that lie on
      // each other. Their common triangles are kept.
      bool const isCommon = std::ranges::any_of(edges, [&](unsigned int e) {
        return faceOf(e) != faceOf(edges[i]) && std::ranges::count(apexes, apexOf(mesh, e)) > 0 &&
               !faceLinks.areLinked(faceOf(edges[i]), faceOf(e));
      });
      double const gap = gapOfFlip(mesh, edges[i], edges[i + 1]);
      if (!isCommon && gap <= m_faceConfigs[faceOf(edges[i])].maxDist()) inside.push_back({gap, i});
    }
    std::ranges::sort(inside);
    for (auto const& [gap, i] : inside) {
      if (flip(edges[i], edges[i + 1])) break;
    }
  }
  return !changed.empty();
}

}  // namespace pxg::geometry
