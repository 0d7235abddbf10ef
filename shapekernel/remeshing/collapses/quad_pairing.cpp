// Pairs triangles of the result to quads, the best-shaped pairs first.

#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/edge_quad.h"
#include "shapekernel/remeshing/instant_mesh.h"

namespace pxg::geometry {

namespace {

double cosineBetween(Vec3<double> const& n, Vec3<double> const& other) {
  return directionOf(n).dot(directionOf(other));
}

float quadQuality(WorkingMesh const& mesh, unsigned int edge) {
  unsigned int const o = mesh.neighbor(edge);
  if (mesh.isFeature(edge) || !edge::isEdge(o) || edge > o) return 0;
  double const cosine = cosineBetween(mesh.normal(edge), mesh.normal(o));
  if (cosine < 0) return 0;
  EdgeQuad const q(mesh, edge);
  Vec3<double> const adc = (q.d - q.a).cross(q.c - q.a), dbc = (q.b - q.d).cross(q.c - q.d);
  if (adc.dot(dbc) < 0) return 0;

  std::array sides = {q.d - q.a, q.b - q.d, q.c - q.b, q.a - q.c};
  std::array<double, 4> lengths, angles;
  for (int i = 0; i < 4; ++i) lengths[i] = sides[i].normalize(0);
  for (int i = 0; i < 4; ++i) angles[i] = sides[i].angle(-sides[(i + 3) % 4], true);
  auto const [smallest, largest] = std::ranges::minmax(angles);
  auto const [shortest, longest] = std::ranges::minmax(lengths);
  constexpr double MOST = 2.96705961;  // 170 degrees in radians
  if (!(largest <= MOST) || !(shortest > 0)) return 0;
  return static_cast<float>(smallest / largest * (shortest / longest) * cosine);
}

}  // namespace

float quadQualityOfDiagonal(RawMesh const& mesh, unsigned int edge) {
  return quadQuality(WorkingMesh(mesh), edge);
}

void InstantMesh::markQuadDiagonals() {
  if (!m_resultMesh || !m_resultMesh->hasTriangles()) return;
  RawMesh& mesh = *m_resultMesh;
  mesh.buildNeighborInfo(false, false);
  mesh.createEdgeFeatures();
  WorkingMesh const view(mesh);

  struct Diagonal {
    float quality;
    unsigned int edge;
  };
  std::vector<Diagonal> diagonals;
  diagonals.reserve(3 * std::size_t(mesh.numTriangles()));
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      diagonals.push_back({quadQuality(view, e), e});
      if (view.features[e] & QUAD_DIAGONAL) mesh.removeEdgeFeature(e, QUAD_DIAGONAL);
    }
  });
  std::ranges::stable_sort(diagonals, std::greater(), &Diagonal::quality);

  BitField isDecided(view.numEdges / 3);
  for (Diagonal const& diagonal : diagonals) {
    unsigned int const e = diagonal.edge, o = view.neighbor(e);
    if (!edge::isEdge(o) || isDecided[e / 3]) continue;
    // If the best partner of a triangle was already paired or left single, the triangle stays
    // single, too.
    bool const isFree = !isDecided[o / 3];
    isDecided.set(e / 3);
    isDecided.set(o / 3);
    constexpr double COSINE = 0.7071067811865476;  // cosine of 45 degrees
    if (!isFree || cosineBetween(view.normal(e), view.normal(o)) < COSINE - 1e-7) continue;
    mesh.addEdgeFeature(e, QUAD_DIAGONAL);
    mesh.addEdgeFeature(o, QUAD_DIAGONAL);
  }
}

}  // namespace pxg::geometry
