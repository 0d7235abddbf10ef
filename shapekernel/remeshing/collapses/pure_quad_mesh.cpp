// Divides each quad of the result into four quads and each single triangle into three, so that all
// faces are quads.

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

namespace {

/// Builds the refined mesh. It has a point for each point of the coarse mesh, one for the middle of
/// each edge, and one for the centre of each single triangle.
class QuadRefinement {
 public:
  explicit QuadRefinement(RawMesh const& coarse) : m_coarse(coarse), m_fine(*m_result) {
    m_fine.createTriangles();
    m_fine.createNormals();
    m_fine.createEdgeFeatures();
    m_fine.reservePoints(coarse.numPoints() + 2 * coarse.numTriangles());
    m_points.assign(coarse.maxPointId() + 1, NO_ID);
    coarse.points()->forEachUsed(
        [&](unsigned int p) { m_points[p] = add(coarse.point(p), coarse.normal(p)); });
    m_middles.assign(coarse.maxEdgeId() + 1, NO_ID);
    coarse.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int h = 3 * t; h < 3 * t + 3; ++h) {
        unsigned int const n = coarse.neighbor(h);
        if (h > n) continue;
        m_middles[h] = add(coarse.edgeMidPoint(h),
                           (coarse.edgeStartNormal(h) + coarse.edgeEndNormal(h)).normalized(0));
        if (edge::isEdge(n)) m_middles[n] = m_middles[h];
      }
    });
  }

  /// Divides the quad whose diagonal is the edge e from a to b. The other corners are d and c; z is
  /// the middle of the diagonal.
  ///
  ///     d - db - b
  ///     |   |    |
  ///     ad - z - bc
  ///     |   |    |
  ///     a - ca - c
  ///
  /// The small quads at a and b are cut along the old diagonal, those at d and c across it.
  void addQuad(unsigned int e) {
    unsigned int const o = m_coarse.neighbor(e);
    unsigned int const toD = edge::next(o), fromD = edge::prev(o), toC = edge::next(e),
                       fromC = edge::prev(e);
    unsigned int const a = start(e), b = start(toC), c = start(fromC), d = start(fromD);
    unsigned int const ad = m_middles[toD], db = m_middles[fromD], bc = m_middles[toC],
                       ca = m_middles[fromC], z = m_middles[e];
    unsigned int const atE = featuresOf(e), atO = featuresOf(o), atAD = featuresOf(toD),
                       atDB = featuresOf(fromD), atBC = featuresOf(toC), atCA = featuresOf(fromC);
    addTriangle({a, z, ca}, {atE, 0, atCA});
    addTriangle({z, a, ad}, {atO, atAD, 0});
    addTriangle({ad, db, z}, {QUAD_DIAGONAL, 0, 0});
    addTriangle({db, ad, d}, {QUAD_DIAGONAL, atAD, atDB});
    addTriangle({ca, bc, c}, {QUAD_DIAGONAL, atBC, atCA});
    addTriangle({bc, ca, z}, {QUAD_DIAGONAL, 0, 0});
    addTriangle({z, b, bc}, {atE, atBC, 0});
    addTriangle({b, z, db}, {atO, 0, atDB});
  }

  void addSingle(unsigned int t) {
    unsigned int const z = add(m_coarse.triangleCenter(t), m_coarse.triangleNormal(t, true));
    for (unsigned int k = 0; k < 3; ++k) {
      unsigned int const next = 3 * t + k, before = edge::prev(next), p = start(next);
      addTriangle({p, z, m_middles[before]}, {QUAD_DIAGONAL, 0, featuresOf(before)});
      addTriangle({z, p, m_middles[next]}, {QUAD_DIAGONAL, featuresOf(next), 0});
    }
  }

  std::shared_ptr<RawMesh> finish() {
    m_fine.buildNeighborInfo(false, false);
    return m_result;
  }

 private:
  unsigned int start(unsigned int e) const { return m_points[m_coarse.edgeStart(e)]; }
  unsigned int featuresOf(unsigned int e) const { return m_coarse.edgeFeature(e); }
  unsigned int add(Vec3<float> const& position, Vec3<float> const& normal) {
    unsigned int const p = m_fine.addPoint(position);
    m_fine.setNormal(p, normal);
    return p;
  }
  void addTriangle(Vec3<unsigned int> const& corners, Vec3<unsigned int> const& features) {
    unsigned int const t = m_fine.addTriangle(corners);
    for (unsigned int c = 0; c < 3; ++c) {
      if (features[c] != 0) m_fine.setEdgeFeature(3 * t + c, features[c]);
    }
  }

  RawMesh const& m_coarse;
  std::shared_ptr<RawMesh> m_result = std::make_shared<RawMesh>(0);
  RawMesh& m_fine;
  std::vector<unsigned int> m_points;
  std::vector<unsigned int> m_middles;  // for each half-edge, the new point in its middle
};

}  // namespace

void InstantMesh::makePureQuadMesh() {
  if (!m_resultMesh || !m_resultMesh->hasTriangles() || m_resultMesh->numTriangles() == 0) return;
  RawMesh& mesh = *m_resultMesh;
  mesh.buildNeighborInfo(false, false);
  mesh.createEdgeFeatures();
  if (!mesh.hasNormals()) mesh.generateNormals(180, false);

  WorkingMesh const view(mesh);
  BitField isTaken(view.numEdges / 3);
  std::vector<unsigned int> diagonals, singles;
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    if (isTaken[t]) return;
    isTaken.set(t);
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const o = view.neighbor(e);
      if (!(view.features[e] & QUAD_DIAGONAL) || !edge::isEdge(o) || isTaken[o / 3]) continue;
      isTaken.set(o / 3);
      diagonals.push_back(e);
      return;
    }
    singles.push_back(t);
  });
  if (singles.empty()) return;

  QuadRefinement refinement(mesh);
  for (unsigned int const e : diagonals) refinement.addQuad(e);
  for (unsigned int const t : singles) refinement.addSingle(t);
  m_resultMesh = refinement.finish();
}

}  // namespace pxg::geometry
