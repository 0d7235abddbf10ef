// Handles two kinds of input points. Points on borders and on edges between faces are stored, so
// that the result can keep them. Points that were merged into points of the result are assigned to
// triangles of the result. Near these input points, the distance between the result and the input
// is measured.

#include <algorithm>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

void InstantMesh::rememberFeaturePoints(RawMesh const& mesh) {
  m_featurePoints.clear();
  if (!mesh.hasNeighbors()) return;
  bool const hasFaces = mesh.hasTriangleFaceIdxArray();
  std::vector<unsigned int> points;
  double sum = 0;
  std::size_t numEdges = 0;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const n = mesh.neighbor(e);
      bool const isBorder = edge::isEdge(n) && hasFaces &&
                            mesh.getTriangleFaceIdx(t) != mesh.getTriangleFaceIdx(n / 3);
      if (n != NEIGHBOR_BOUNDARY && !isBorder) continue;
      if (!mesh.validPointId(mesh.edgeStart(e)) || !mesh.validPointId(mesh.edgeEnd(e))) continue;
      points.push_back(mesh.edgeStart(e));
      // Adds the length of an edge between two faces only once, although the loop visits the edge
      // from both sides.
      if (isBorder && n < e) continue;
      sum += mesh.edgeVector(e).length();
      ++numEdges;
    }
  });
  std::ranges::sort(points);
  points.erase(std::unique(points.begin(), points.end()), points.end());
  for (unsigned int const p : points) m_featurePoints.push_back(mesh.point(p));
  if (numEdges == 0 || m_keepFeaturePointsMode != ONLY_REMEMBERED || m_targetEdgeLength > 0) return;
  setTargetEdgeLength(sum / static_cast<double>(numEdges));
  tell(1, "setting target edge length to %1", m_targetEdgeLength);
}

void InstantMesh::distributeAssociatedPoints() {
  WorkingMesh const view(*m_resultMesh);
  WorkingFrame const frame = workingFrame();
  PointLists byTriangle(view.numEdges / 3, m_associatedPoints.numIds());
  for (unsigned int v = 0; v < m_associatedPoints.numOwners(); ++v) {
    m_associatedPoints.forEach(v, [&](unsigned int p) {
      if (!m_inputMesh->validPointId(p)) return;
      Vec3<double> const position = frame.toFrame(Vec3<double>(m_inputMesh->point(p)));
      double smallest = std::numeric_limits<double>::max();
      unsigned int nearest = NO_ID;
      for (unsigned int const r : view.edgesFrom(v)) {
        double const distance =
            sqrDistToTriangle(position, view.position(v), view.position(view.end(r)),
                              view.position(view.start(edge::prev(r))));
        if (!(distance < smallest)) continue;
        smallest = distance;
        nearest = r / 3;
      }
      if (nearest != NO_ID) byTriangle.append(nearest, p);
    });
  }
  m_associatedPoints = std::move(byTriangle);
}

}  // namespace pxg::geometry
