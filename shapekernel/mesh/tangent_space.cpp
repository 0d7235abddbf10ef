// A tangent frame for each corner: the tangent runs where the texture coordinate v stays the same,
// the binormal across, both at right angles to the corner's normal.
//
// A triangle has one frame in its own plane. Each corner gets it turned from the triangle's normal
// onto that of the corner.

#include <limits>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

namespace {

constexpr double EPS = std::numeric_limits<float>::epsilon();

/// The shortest turn of one unit vector onto another; none when these are parallel or opposite.
class Turn {
 public:
  Turn(Vec3<double> const& from, Vec3<double> const& to)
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
  // Frames go by corner even where all other attributes go by point.
  if (!createTangentSpaceIndices(texUnit)) return false;
  reserveTangentSpaces(numTangentSpaces() + 3 * numTriangles());

  DataArray<Vec3<float>> const &points = *m_points, &normals = *m_normals;
  DataArray<Vec2<float>> const& texCoords = *m_texCoordSets[texUnit].texCoords;
  unsigned int zeroFrame = NO_ID;  // shared by all triangles in which v has no direction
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
      Turn const turn(normal, directionOf(Vec3<double>(normals[n[c]])));
      frames[c] = addTangentSpace(turn(tangent), turn(binormal));
    }
    setTangentSpaceIndices(t, frames);
  });
  return true;
}

}  // namespace pxg::geometry
