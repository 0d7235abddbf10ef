// Computes lattice coordinates for the corners of each input triangle, so that all three corners
// refer to the same lattice.

#include <limits>

#include "shapekernel/mesh/raw_mesh_bvh.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/remeshing/fields/field_symmetry.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// Rotates vectors from the tangent plane of a vertex into the plane of a triangle, by the smallest
/// angle. If the two normals face opposite ways, the normal of the vertex is reversed first. This
/// is possible because the lattice is the same on both sides of the surface.
class RotationIntoFace {
 public:
  RotationIntoFace(Vec3<double> const& normal, Vec3<double> const& face) {
    double const c = normal.dot(face);
    m_cosine = std::abs(c);
    m_axis = (c < 0 ? -normal : normal).cross(face);
    double const sqrSine = m_axis.squaredLength();
    m_isRotating = m_cosine < 0.9999998807907104 && sqrSine > 0;
    m_factor = (1 - m_cosine) / sqrSine;
  }

  Vec3<double> operator()(Vec3<double> const& x) const {
    return m_isRotating ? x * m_cosine + m_axis.cross(x) + m_axis * (m_axis.dot(x) * m_factor) : x;
  }

 private:
  Vec3<double> m_axis;
  double m_cosine, m_factor;
  bool m_isRotating;
};

}  // namespace

void InstantMesh::computeTexCoords() {
  HierarchyLevel const& level = finestLevel();
  m_cornerTexCoords.clear();
  m_cornerTexCoords.reserve(3 * m_keptTriangles.size());
  for (unsigned int const t : m_keptTriangles) {
    Vec3<unsigned int> const ids = mappedTriangle(t);
    Vec3<double> p[3], q[3], o[3];
    for (int k = 0; k < 3; ++k) p[k] = level.points[ids[k]];
    Vec3<double> const face = directionOf((p[1] - p[0]).cross(p[2] - p[0]));
    for (int k = 0; k < 3; ++k) {
      RotationIntoFace const rotate(level.normals[ids[k]], face);
      q[k] = rotate(level.fieldOrientations[ids[k]]);
      o[k] = p[k] + rotate(level.fieldPositions[ids[k]] - p[k]);
    }
    symmetry::withOrientationSymmetry(m_optimizationType, [&](auto n) {
      // In the optimization type LINES, a direction normally has two rotations. Here it gets four,
      // like a square lattice: at borders and corners, lines of different directions can meet, and
      // their square lattices still agree.
      constexpr int N = n == 2 ? 4 : n;
      for (int k = 1; k < 3; ++k) q[k] = symmetry::matchOrientation<N>(q[k], q[0], face);
    });
    for (int k = 0; k < 3; ++k) {
      Vec3<double> const across = face.cross(q[k]);
      symmetry::withLatticeSymmetry(m_optimizationType, [&](auto n) {
        o[k] = symmetry::Lattice<n>(o[k], q[k], face, m_targetEdgeLength, m_inverseTargetEdgeLength)
                   .round(o[0]);
      });
      Vec3<double> const e = p[k] - o[k];
      m_cornerTexCoords.emplace_back(e.dot(q[k]) * m_inverseTargetEdgeLength,
                                     e.dot(across) * m_inverseTargetEdgeLength);
    }
  }
}

void InstantMesh::projectPositionsOntoInputMesh(HierarchyLevel& level) {
  if (!m_inputMesh) return;
  if (!m_inputBVH) {
    m_inputBVH = std::make_shared<RawMeshBVH>(m_inputMesh);
    m_inputBVH->build(0);
  }
  auto const radius = static_cast<float>(m_targetEdgeLength * 0.25);
  for (Vec3<double>& position : level.fieldPositions) {
    Vec3<double> const p = position;
    double smallest = std::numeric_limits<double>::max();
    m_inputBVH->visitNearest(
        Vec3<float>(p), radius * radius, [&](unsigned int t, unsigned int, float& squaredBound) {
          Vec3<unsigned int> const& ids = m_inputMesh->triangle(t);
          Vec3<double> const a(m_inputMesh->point(ids.x)), b(m_inputMesh->point(ids.y)),
              c(m_inputMesh->point(ids.z));
          Vec3<double> const e1 = a - c, e2 = b - c;
          Vec3<double> weights;
          double const distance = sqrDistToTriangle(p, a, b, c, e1, e2, e1.cross(e2), weights);
          if (!(distance < smallest)) return;
          smallest = distance;
          squaredBound = std::min(squaredBound, static_cast<float>(distance));
          position = a * weights.x + b * weights.y + c * weights.z;
        });
  }
}

}  // namespace pxg::geometry
