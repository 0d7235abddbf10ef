// Halves long edges, the longest first, before a mesh is remeshed.

#include <iostream>
#include <queue>

#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

namespace {

struct LongEdge {
  float sqrLength;
  unsigned int edge;

  bool operator<(LongEdge const& other) const { return sqrLength < other.sqrLength; }
};

/// About how many points it takes to cut a triangle into pieces of this length. Edges too long to
/// be measured are never split, nor is the triangle between them.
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

}  // namespace

void InstantMesh::preSubdivideInput(std::shared_ptr<RawMesh> mesh, float length) {
  if (!mesh || !mesh->hasTriangles()) return;
  mesh->buildNeighborInfo(false, false);
  float const sqrMost = length * length;
  std::priority_queue<LongEdge> edges;
  auto const sqrLengthOf = [&](unsigned int e) { return mesh->edgeVector(e).squaredLength(); };
  auto const offer = [&](unsigned int e) {
    if (mesh->nonmanifoldNeighbor(mesh->neighbor(e), true)) return;
    float const sqrLength = sqrLengthOf(e);
    if (sqrLength > sqrMost && std::isfinite(sqrLength)) edges.push({sqrLength, e});
  };
  double numPoints = 0;
  if (length > 0 && sqrMost > 0) {
    mesh->triangles()->forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> const& ids = mesh->triangle(t);
      bool const isWhole =
          mesh->validPointId(ids.x) && mesh->validPointId(ids.y) && mesh->validPointId(ids.z);
      if (!isWhole) return;
      numPoints += numPointsOn(*mesh, t, length);
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (mesh->neighbor(e) > e) offer(e);
      }
    });
  }
  if (numPoints > MOST_POINTS) edges = {};

  // A longer edge that is still there can't be split, and beside it halving would go on for ever.
  auto const isBesideLongerOne = [&](unsigned int e) {
    for (unsigned int const side : {e, mesh->neighbor(e)}) {
      if (!edge::isEdge(side)) continue;
      for (unsigned int const h : {edge::next(side), edge::prev(side)}) {
        if (sqrLengthOf(h) > sqrLengthOf(e)) return true;
      }
    }
    return false;
  };

  std::size_t numSplits = 0;
  while (!edges.empty()) {
    auto const [sqrLength, e] = edges.top();
    edges.pop();
    // Another edge by now, or split already.
    if (sqrLengthOf(e) != sqrLength || isBesideLongerOne(e)) continue;
    Vec3<float> const a = mesh->edgeStartPoint(e), b = mesh->edgeEndPoint(e);
    Vec3<float> const middle = 0.5f * (a + b);
    // Far from the origin there may be no point between the ends.
    float const mostHalf = 0.5625f * sqrLength;
    if (!((middle - a).squaredLength() <= mostHalf && (middle - b).squaredLength() <= mostHalf)) {
      continue;
    }
    unsigned int const p = mesh->splitEdge(e, middle, 0.5f);
    if (p == NO_ID) continue;
    ++numSplits;
    for (unsigned int const corner : mesh->backRefs(p)) {
      unsigned int const first = corner / 3 * 3;
      for (unsigned int h = first; h < first + 3; ++h) offer(h);
    }
  }
  log::printMsg(std::cout,
                ZYLString("# splits: %1  (%2 tris)").arg(numSplits).arg(mesh->numTriangles()));
}

}  // namespace pxg::geometry
