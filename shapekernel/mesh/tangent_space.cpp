// Computes a tangent frame for each corner of each triangle. The tangent points in the direction in
// which the texture coordinate v is constant. The binormal is perpendicular to it, and both are
// perpendicular to the normal at the corner.
//
// First each triangle gets a frame in its own plane. For each corner, this frame is rotated by the
// rotation that takes the normal of the triangle to the normal at the corner.

#include <limits>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

namespace {

constexpr double EPS = std::numeric_limits<float>::epsilon();

/// The shortest rotation from one unit vector to another. When the vectors are parallel or
/// opposite, it changes nothing.
class Rotation {
 public:
  Rotation(Vec3<double> const& from, Vec3<double> const& to)
      : m_axis(directionOf(from.cross(to), EPS)) {
    if (m_axis == Vec3<double>()) return;
    m_cosine = std::clamp(from.dot(to), -1.0, 1.0);
    m_sine = std::sqrt(1 - m_cosine * m_cosine);
  }
  Vec3<float> operator()(Vec3<double> const& v) const {
    return Vec3<float>(v * m_cosine + m_axis.cross(v) * m_sine +
                       m_axis * (m_axis.dot(v) * (1 - m_cosine)));
  }

 private:
  Vec3<double> m_axis;
  double m_cosine = 1;
  double m_sine = 0;
};

template <typename T>
bool areValid(Vec3<unsigned int> const& ids, DataArray<T> const& values) {
  return values.valid(ids.x) && values.valid(ids.y) && values.valid(ids.z);
}

}  // namespace

bool RawMesh::calculateTangentSpace(unsigned int texUnit, bool overwrite) {
  if (!hasTriangles() || !hasPoints() || !hasNormals() || !hasTexCoords(texUnit)) return false;
  if (!overwrite && hasTangentSpaces(texUnit)) return false;
  // Creates index triples for the tangent frames, because each triangle corner gets a frame of its
  // own.
  if (!createTangentSpaceIndices(texUnit)) return false;
  reserveTangentSpaces(numTangentSpaces() + 3 * numTriangles());

  DataArray<Vec3<float>> const &points = *m_points, &normals = *m_normals;
  DataArray<Vec2<float>> const& texCoords = *m_texCoordSets[texUnit].texCoords;
  // The id of a frame of zeros. All triangles for which no tangent can be computed share this
  // frame.
  unsigned int zeroFrame = NO_ID;
  m_triangles->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& p = triangle(t);
    Vec3<unsigned int> const& n = triangleNormalIndices(t);
    Vec3<unsigned int> const& uv = triangleTexCoordIndices(t, texUnit);
    Vec3<double> normal, tangent;
    if (areValid(p, points) && areValid(n, normals) && areValid(uv, texCoords)) {
      normal = unitNormal(points[p.x], points[p.y], points[p.z], EPS);
      Vec3<double> const origin(points[p.x]);
      double const v = texCoords[uv.x].y;
      tangent = directionOf((Vec3<double>(points[p.y]) - origin) * (texCoords[uv.z].y - v) -
                            (Vec3<double>(points[p.z]) - origin) * (texCoords[uv.y].y - v));
    }
    if (normal == Vec3<double>() || tangent == Vec3<double>()) {
      if (zeroFrame == NO_ID) zeroFrame = addTangentSpace({}, {});
      setTangentSpaceIndices(t, zeroFrame, zeroFrame, zeroFrame);
      return;
    }

    Vec3<double> const binormal = normal.cross(tangent);
    Vec3<unsigned int> frames;
    for (int c = 0; c < 3; ++c) {
      Rotation const rotation(normal, directionOf(Vec3<double>(normals[n[c]])));
      frames[c] = addTangentSpace(rotation(tangent), rotation(binormal));
    }
    setTangentSpaceIndices(t, frames);
  });
  return true;
}

}  // namespace pxg::geometry
