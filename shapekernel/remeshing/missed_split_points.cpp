// Cuts split points that were not found where they belong into whatever lies nearest to them.

#include <sstream>

#include "shapekernel/mesh/raw_mesh_bvh.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

// Holds the nearest triangle and the nearest point on it. `triangle` stays NO_ID when the search
// visits nothing, and then `place` has no meaning.
struct Nearest {
  unsigned int triangle = NO_ID;
  Vec3<double> place;
};

/// Of equally near triangles the first.
Nearest nearestTriangle(RawMesh const& mesh, RawMeshBVH const& bvh, Vec3<float> const& place,
                        float radius) {
  Nearest best;
  Vec3<double> const p(place);
  double smallest = std::numeric_limits<double>::max();
  bvh.visitNearest(place, radius * radius, [&](unsigned int t, unsigned int, float& squaredBound) {
    Vec3<unsigned int> const& ids = mesh.triangle(t);
    Vec3<double> const a(mesh.point(ids.x)), b(mesh.point(ids.y)), c(mesh.point(ids.z));
    Vec3<double> const e1 = a - c, e2 = b - c;
    Vec3<double> weights;
    double const distance = sqrDistToTriangle(p, a, b, c, e1, e2, e1.cross(e2), weights);
    if (!(distance < smallest || (distance == smallest && t < best.triangle))) return;
    smallest = distance;
    best = {t, a * weights.x + b * weights.y + c * weights.z};
    // The minimum keeps the bound from growing when the accepted triangle lies beyond it.
    squaredBound = std::min(squaredBound, static_cast<float>(distance));
  });
  return best;
}

}  // namespace

// Tries a corner, then an edge, then the inside of the triangle nearest to each point. All
// positions and both snap tolerances are in units of the working frame.
void InstantMesh::insertMissedSplitPoints() {
  if (m_missedSplitPoints.empty()) return;
  RawMesh& mesh = *m_resultMesh;
  RawMeshBVH bvh(m_resultMesh);
  bvh.build(0);
  WorkingFrame const frame = workingFrame();
  auto const radius = static_cast<float>(m_targetEdgeLength * frame.scale);
  double const sqrCorner = double(m_pointSnapTolerance) * m_pointSnapTolerance;

  std::vector<Vec3<float>> stillMissed;
  for (Vec3<float> const& p : m_missedSplitPoints) {
    Nearest const nearest = nearestTriangle(mesh, bvh, p, radius);
    if (nearest.triangle == NO_ID) {
      stillMissed.push_back(p);
      continue;
    }
    Vec3<unsigned int> const ids = mesh.triangle(nearest.triangle);
    Vec3<double> const from(p);
    auto const isThere = [&](unsigned int id) {
      return (Vec3<double>(mesh.point(id)) - from).squaredLength() <= sqrCorner;
    };
    unsigned int point = NO_ID;
    for (int c = 0; c < 3 && point == NO_ID; ++c) {
      if (isThere(ids[c])) point = ids[c];
    }
    // A cut this close to a corner would leave a tiny edge, so the corner becomes the split point.
    // Its id is appended even if the list already has it.
    if (point != NO_ID) {
      mesh.addPointFeature(point, SPLIT_POINT);
      m_splitPointIds.push_back(point);
      continue;
    }

    Vec4<unsigned int> pieces(NO_ID, NO_ID, NO_ID, NO_ID);
    Vec3<double> to = nearest.place;
    bool isOnEdge = false;
    // Takes the first edge within the tolerance, even if a later one is nearer. A cut inside the
    // triangle would leave a sliver along that edge.
    for (unsigned int c = 0; c < 3 && !isOnEdge; ++c) {
      Vec3<double> const a(mesh.point(ids[c])), b(mesh.point(ids[(c + 1) % 3]));
      double place, weight;
      isOnEdge = std::sqrt(sqrDistToSegment(from, a, b, place, weight)) < m_edgeSnapTolerance;
      if (!isOnEdge) continue;
      // `weight` belongs to a: with 0.25, the point lies three quarters of the way from a to b.
      to = a * weight + b * (1 - weight);
      point = mesh.splitEdge(3 * nearest.triangle + c, Vec3<float>(to), 0.5f, pieces);
    }
    if (!isOnEdge) {
      point = mesh.splitTriangle(nearest.triangle, NO_ID, pieces);
      // The point goes to the nearest place on the triangle, not to p, so the surface keeps its
      // shape.
      if (point != NO_ID) mesh.setPoint(point, Vec3<float>(to));
    }
    if (pieces.x == NO_ID) {
      // More than two triangles meet at the edge: it can't be split.
      stillMissed.push_back(p);
      continue;
    }
    mesh.addPointFeature(point, SPLIT_POINT);
    m_splitPointIds.push_back(point);
    if (m_verboseLevel >= 3) {
      std::ostringstream text;
      text << "split point " << frame.fromFrame(p)
           << ":  nearest point: " << frame.fromFrame(mesh.point(point))
           << "  dist: " << static_cast<float>((to - from).length() / frame.scale);
      say(3, ZYLString(text.str()));
    }
    // Keeps the tree in step with the mesh, so that later points find the new pieces. A border
    // edge gives only x and y. An inner edge also gives z and w, the halves of the neighbour. A
    // cut inside a triangle gives x, y and z.
    if (pieces.z == NO_ID) {
      bvh.replaceSplitTriangle(pieces.x, pieces.y);
    } else if (pieces.w != NO_ID) {
      bvh.replaceSplitTriangle(pieces.x, pieces.y);
      bvh.replaceSplitTriangle(pieces.z, pieces.w);
    } else {
      bvh.replaceSplitTriangle(pieces.x, pieces.y, pieces.z);
    }
  }
  m_missedSplitPoints = std::move(stillMissed);
  if (!m_missedSplitPoints.empty()) {
    say(2, ZYLString("got %1 missed split points").arg(m_missedSplitPoints.size()));
  }
}

}  // namespace pxg::geometry
