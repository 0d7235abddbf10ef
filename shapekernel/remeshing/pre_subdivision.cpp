// Halves long edges, the longest first, to prepare a mesh for remeshing.
//
// Halving alone would cut narrow strips of triangles into ever thinner needles: each long diagonal
// of a strip would get a point of its own, and these points would form another row between the
// sides. So the sides of a strip are halved first. After that the diagonals can be flipped, which
// makes them short.
//
// STL files contain many flat triangles, whose third corner lies on their longest edge. Halving
// this edge could put a second point next to the corner, with a crack between the two points. So
// the longest edge of a flat triangle is flipped instead, which splits the triangle beside it at
// the corner.

#include <algorithm>
#include <iostream>
#include <numeric>
#include <queue>

#include "shapekernel/remeshing/edge_quad.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

namespace {

/// Estimates how many points are needed to cut a triangle into pieces with edges of the given
/// length. Ignores edges whose length overflows, because they are never split. If a triangle has
/// such an edge, its area is ignored, too.
double numPointsOn(RawMesh const& mesh, unsigned int t, double length) {
  double result = 0;
  bool isMeasured = true;
  for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
    double const sqrLength = mesh.edgeVector(e).squaredLength();
    if (std::isfinite(sqrLength)) {
      result += std::sqrt(sqrLength) / length;
    } else {
      isMeasured = false;
    }
  }
  if (!isMeasured) return result;
  Vec3<double> const a(mesh.edgeVector(3 * t)), b(mesh.edgeVector(3 * t + 1));
  return result + 0.5 * a.cross(b).length() / (length * length);
}

/// Removes triangles that refer to missing points. Otherwise they would attach themselves to new
/// points that get the same ids. If any are removed, the back references are deleted, so that
/// buildNeighborInfo computes them again.
void removeBrokenTriangles(RawMesh& mesh) {
  std::vector<unsigned int> broken;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& ids = mesh.triangle(t);
    bool const isWhole =
        mesh.validPointId(ids.x) && mesh.validPointId(ids.y) && mesh.validPointId(ids.z);
    if (!isWhole) broken.push_back(t);
  });
  if (!broken.empty()) mesh.deleteBackRefs();
  for (unsigned int const t : broken) mesh.removeTriangle(t);
}

class Subdivision {
 public:
  Subdivision(RawMesh& mesh, float length)
      : m_mesh(mesh),
        m_sqrMost(length * length),
        m_sqrNarrow(0.25 * m_sqrMost),
        m_inputTriangles(mesh.triangles()->numSlots()) {
    std::iota(m_inputTriangles.begin(), m_inputTriangles.end(), 0u);
    if (!(length > 0 && m_sqrMost > 0)) return;
    double numPoints = 0;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      numPoints += numPointsOn(mesh, t, length);
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (mesh.neighbor(e) > e) enqueue(e);
      }
    });
    if (numPoints > MOST_POINTS) m_edges = {};
  }

  /// Halves edges until none is too long. Returns the number of halved edges.
  std::size_t run() {
    while (!m_edges.empty()) {
      auto const [sqrLength, e] = m_edges.top();
      m_edges.pop();
      // Skips edges that have been flipped or split since they were put into the queue, and edges
      // beside a longer one that can't be split.
      if (sqrLengthOf(e) != sqrLength || isBesideLongerOne(e)) continue;
      if (!flipFlatTriangle(e) && !resolveStripDiagonal(e)) halve(e);
    }
    return m_numSplits;
  }

 private:
  struct LongEdge {
    float sqrLength;
    unsigned int edge;

    bool operator<(LongEdge const& other) const { return sqrLength < other.sqrLength; }
  };

  float sqrLengthOf(unsigned int e) const { return m_mesh.edgeVector(e).squaredLength(); }

  void enqueue(unsigned int e) {
    if (m_mesh.nonmanifoldNeighbor(m_mesh.neighbor(e), true)) return;
    float const sqrLength = sqrLengthOf(e);
    if (sqrLength > m_sqrMost && std::isfinite(sqrLength)) m_edges.push({sqrLength, e});
  }

  /// Returns true when a triangle at e has an edge that is longer than e. Then e must not be
  /// halved. The longest edges are tried first, so the longer edge has turned out to be impossible
  /// to split. Halving e would create ever more triangles beside it, without end.
  bool isBesideLongerOne(unsigned int e) const {
    for (unsigned int const side : {e, m_mesh.neighbor(e)}) {
      if (!edge::isEdge(side)) continue;
      for (unsigned int const h : {edge::next(side), edge::prev(side)}) {
        if (sqrLengthOf(h) > sqrLengthOf(e)) return true;
      }
    }
    return false;
  }

  bool halve(unsigned int e) {
    if (isClosedPair(m_mesh.topology(), e / 3)) return false;
    Vec3<float> const a = m_mesh.edgeStartPoint(e), b = m_mesh.edgeEndPoint(e);
    Vec3<float> const middle = 0.5f * (a + b);
    // Far from the origin, rounding can put the middle of an edge almost at one of its ends. Such
    // an edge is not split.
    float const mostHalf = 0.5625f * sqrLengthOf(e);
    if (!((middle - a).squaredLength() <= mostHalf && (middle - b).squaredLength() <= mostHalf)) {
      return false;
    }
    Vec4<unsigned int> pieces;
    unsigned int const p = m_mesh.splitEdge(e, middle, 0.5f, pieces);
    if (pieces.x == NO_ID) return false;
    ++m_numSplits;
    m_inputTriangles.resize(m_mesh.triangles()->numSlots());
    m_inputTriangles[pieces.y] = m_inputTriangles[pieces.x];
    if (pieces.w != NO_ID) m_inputTriangles[pieces.w] = m_inputTriangles[pieces.z];
    for (unsigned int const corner : m_mesh.backRefs(p)) {
      unsigned int const first = corner / 3 * 3;
      for (unsigned int h = first; h < first + 3; ++h) enqueue(h);
    }
    return true;
  }

  void enqueueAfterFlip(EdgeQuad const& quad) {
    enqueue(quad.e);
    for (unsigned int const h : quad.outerAfterFlip()) enqueue(h);
  }

  /// Flips e if it is the longest edge of a flat triangle, one whose third corner lies on that
  /// edge. The flip divides the triangle on the other side of e at this corner. Returns false when
  /// e was not flipped.
  bool flipFlatTriangle(unsigned int e) {
    unsigned int const o = m_mesh.neighbor(e);
    if (!edge::isEdge(o)) return false;
    EdgeQuad const quad(WorkingMesh(m_mesh), e);
    Vec3<double> const ab = quad.b - quad.a;
    double const sqrLength = ab.squaredLength();
    auto const isOnEdge = [&](Vec3<double> const& corner) {
      constexpr double FLAT = 1e-6;
      Vec3<double> const toCorner = corner - quad.a;
      double const along = ab.dot(toCorner);
      return 0 < along && along < sqrLength &&
             ab.cross(toCorner).squaredLength() <= FLAT * FLAT * sqrLength * sqrLength;
    };
    bool const isFlat = isOnEdge(quad.c), isOtherFlat = isOnEdge(quad.d);
    // Only flips that make the edge shorter are done, so the loop ends.
    if (!isFlat && !isOtherFlat) return false;
    if (!((quad.d - quad.c).squaredLength() < sqrLength) || !flip(m_mesh, quad)) return false;
    if (isFlat != isOtherFlat) {
      std::array const outer = quad.outerAfterFlip();
      if (isFlat) {
        transferAttributes(e, o, {outer[2], outer[3]});
      } else {
        transferAttributes(o, e, {outer[0], outer[1]});
      }
    }
    enqueueAfterFlip(quad);
    return true;
  }

  /// Repairs the attributes after the longest edge of a flat triangle was flipped. `flat` and
  /// `other` are the half-edges of the flipped edge. `sides` are the two short sides of the flat
  /// triangle. They now lie where the flipped edge was, so they get its features. The flat triangle
  /// now covers a part of the other triangle, so it gets the input triangle and the face index of
  /// the other one.
  void transferAttributes(unsigned int flat, unsigned int other,
                          std::array<unsigned int, 2> const& sides) {
    m_inputTriangles[flat / 3] = m_inputTriangles[other / 3];
    if (m_mesh.hasTriangleFaceIdxArray()) {
      m_mesh.setTriangleFaceIdx(flat / 3, m_mesh.getTriangleFaceIdx(other / 3));
    }
    if (!m_mesh.hasEdgeFeatures()) return;
    unsigned int const features = m_mesh.edgeFeature(flat) | m_mesh.edgeFeature(other);
    m_mesh.setEdgeFeature(flat, 0);
    m_mesh.setEdgeFeature(other, 0);
    for (unsigned int const side : sides) {
      m_mesh.addEdgeFeature(side, features);
      if (edge::isEdge(m_mesh.neighbor(side)))
        m_mesh.addEdgeFeature(m_mesh.neighbor(side), features);
    }
  }

  /// Shortens the diagonal e of a narrow quad. Only a quad inside a single input triangle is
  /// changed. Flips e if that makes it shorter; otherwise halves the longest side of the quad and
  /// puts e back into the queue. Returns false when nothing was changed.
  bool resolveStripDiagonal(unsigned int e) {
    unsigned int const o = m_mesh.neighbor(e);
    if (!edge::isEdge(o) || m_inputTriangles[e / 3] != m_inputTriangles[o / 3]) return false;
    EdgeQuad const quad(WorkingMesh(m_mesh), e);
    Vec3<double> const ab = quad.b - quad.a;
    double const sqrLength = ab.squaredLength();
    auto const isNear = [&](Vec3<double> const& corner) {
      return ab.cross(corner - quad.a).squaredLength() < m_sqrNarrow * sqrLength;
    };
    if (!isNear(quad.c) || !isNear(quad.d)) return false;
    // Flips e only if the new diagonal is at least 1 percent shorter, because a smaller gain can be
    // a rounding error. The quad is always convex, because no edge of the two triangles is longer
    // than e.
    constexpr double SHORTER = 0.98;
    if ((quad.d - quad.c).squaredLength() < SHORTER * sqrLength && flip(m_mesh, quad)) {
      enqueueAfterFlip(quad);
      return true;
    }
    unsigned int const side =
        *std::ranges::max_element(quad.outer, {}, [&](unsigned int h) { return sqrLengthOf(h); });
    return sqrLengthOf(side) > m_sqrMost && halve(side);
  }

  RawMesh& m_mesh;
  float m_sqrMost;
  double m_sqrNarrow;  // square of half the largest allowed edge length
  std::priority_queue<LongEdge> m_edges;
  // For each triangle, the input triangle in which it lies.
  std::vector<unsigned int> m_inputTriangles;
  std::size_t m_numSplits = 0;
};

}  // namespace

void InstantMesh::preSubdivideInput(std::shared_ptr<RawMesh> mesh, float length) {
  if (!mesh || !mesh->hasTriangles()) return;
  removeBrokenTriangles(*mesh);
  mesh->buildNeighborInfo(false, false);
  std::size_t const numSplits = Subdivision(*mesh, length).run();
  log::printMsg(std::cout,
                ZYLString("# splits: %1  (%2 tris)").arg(numSplits).arg(mesh->numTriangles()));
}

}  // namespace pxg::geometry
