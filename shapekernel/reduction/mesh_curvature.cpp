// Computes curvatures from the change of the normal along the edges around each point.
//
// For each point, a linear map in the tangent plane is computed. Applied to an edge, it gives the
// change of the normal along that edge, as closely as a single map can do this for all edges of the
// point. The eigenvalues of the map are the curvatures, and its eigenvectors are the directions in
// which the surface has these curvatures.

#include "shapekernel/reduction/mesh_curvature.h"

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

namespace {

using Vec = Vec3<double>;

/// A result that is smaller than this fraction of the values it was computed from is regarded as a
/// rounding error, and as 0.
constexpr double NOISE = std::numeric_limits<float>::epsilon();

/// Calls f with each triangle whose three corners are valid points.
template <typename F>
void forEachTriangle(RawMesh const& mesh, F f) {
  if (!mesh.hasTriangles()) return;
  auto const& points = *mesh.points();
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const corners = (*mesh.triangles())[t];
    if (points.valid(corners.x) && points.valid(corners.y) && points.valid(corners.z)) {
      f(t, corners);
    }
  });
}

/// Returns a unit normal for each point. It is zero where the point has no triangle, or where the
/// normals of its triangles cancel each other out.
std::vector<Vec> normalsOf(RawMesh const& mesh, bool useMeshNormals) {
  std::vector<Vec> sums(mesh.points()->numSlots());
  std::vector<double> sizes(sums.size());
  auto const add = [&](unsigned int point, Vec const& normal) {
    sums[point] += normal;
    sizes[point] += normal.length();
  };
  if (useMeshNormals && mesh.hasNormals()) {
    mesh.forEachAttribute([&]<typename T>(CornerAttribute<T> const& normals) {
      if constexpr (std::is_same_v<T, Vec3<float>>) {
        if (normals.kind() != MeshArray::NORMALS) return;
        forEachTriangle(mesh, [&](unsigned int t, Vec3<unsigned int> const& corners) {
          for (int c = 0; c < 3; ++c) {
            unsigned int const id = normals.id(3 * t + c);
            if (normals.values().valid(id)) add(corners[c], Vec(normals.values()[id]));
          }
        });
      }
    });
  } else {
    forEachTriangle(mesh, [&](unsigned int, Vec3<unsigned int> const& corners) {
      auto const& points = *mesh.points();
      Vec const a(points[corners.x]);
      Vec const normal = (Vec(points[corners.y]) - a).cross(Vec(points[corners.z]) - a);
      for (int c = 0; c < 3; ++c) add(corners[c], normal);
    });
  }
  for (std::size_t i = 0; i < sums.size(); ++i) sums[i] = directionOf(sums[i], NOISE * sizes[i]);
  return sums;
}

/// Two unit vectors at right angles to a normal and to each other: the axes of the tangent plane.
struct Frame {
  Vec t, b;

  explicit Frame(Vec const& n)
      : t(std::abs(n.x) >= std::abs(n.y) ? Vec(-n.z, 0, n.x) : Vec(0, n.z, -n.y)) {
    t = directionOf(t);
    b = n.cross(t);
  }
  Vec2<double> project(Vec const& v) const { return {v.dot(t), v.dot(b)}; }
};

/// Finds the linear map that, applied to each edge of a point, gives the change of the normal along
/// that edge as closely as possible. All vectors lie in the tangent plane.
class Fit {
 public:
  void add(Vec2<double> const& edge, Vec2<double> const& change) {
    m_edges[0] += edge.x * edge.x;
    m_edges[1] += edge.x * edge.y;
    m_edges[2] += edge.y * edge.y;
    m_changes[0] += edge.x * change.x;
    m_changes[1] += edge.x * change.y;
    m_changes[2] += edge.y * change.x;
    m_changes[3] += edge.y * change.y;
  }

  /// Returns the linear map as a symmetric 2 x 2 matrix, given by its elements xx, xy and yy. All
  /// three are zero where the surface is flat, or where the edges run in too few directions to
  /// determine the map.
  Vec solve() const {
    double const size = m_edges[0] + m_edges[2];
    double const determinant = m_edges[0] * m_edges[2] - m_edges[1] * m_edges[1];
    auto const isNoise = [&](double x) { return std::abs(x) <= NOISE * std::sqrt(size); };
    if (determinant <= NOISE * size * size || std::ranges::all_of(m_changes, isNoise)) return {};
    double const xx = m_edges[2] * m_changes[0] - m_edges[1] * m_changes[2];
    double const xy = m_edges[2] * m_changes[1] - m_edges[1] * m_changes[3];
    double const yx = m_edges[0] * m_changes[2] - m_edges[1] * m_changes[0];
    double const yy = m_edges[0] * m_changes[3] - m_edges[1] * m_changes[1];
    return Vec(xx, (xy + yx) / 2, yy) / determinant;
  }

 private:
  double m_edges[3] = {};  // sums of x * x, x * y and y * y over all edges
  // sums of edge components times components of the normal's change: xx, xy, yx, yy
  double m_changes[4] = {};
};

/// Returns the direction in space in which the surface has a given curvature. The curvature is an
/// eigenvalue of the map, a symmetric 2 x 2 matrix with the elements xx, xy and yy.
Vec3<float> directionFor(double eigenvalue, Vec const& map, Frame const& frame) {
  Vec2<double> const u(eigenvalue - map.z, map.y), v(map.y, eigenvalue - map.x);
  Vec2<double> const longer = u.squaredLength() > v.squaredLength() ? u : v;
  Vec2<double> const d = longer.normalized(NOISE * std::abs(eigenvalue));
  return Vec3<float>(frame.t * d.x + frame.b * d.y);
}

}  // namespace

void MeshCurvature::compute(bool useMeshNormals, bool computeDirections, bool force) {
  bool const knowsAllPoints =
      m_mesh->numPoints() > 0 && m_minCurvature.size() >= m_mesh->points()->numSlots();
  if ((m_computed && knowsAllPoints && !force) || m_mesh->numPoints() < 3) return;
  std::vector<Vec> const normals = normalsOf(*m_mesh, useMeshNormals);

  std::vector<Fit> fits(normals.size());
  forEachTriangle(*m_mesh, [&](unsigned int, Vec3<unsigned int> const& corners) {
    for (int c = 0; c < 3; ++c) {
      unsigned int const p = corners[c];
      Frame const frame(normals[p]);
      for (unsigned int const q : {corners[(c + 1) % 3], corners[(c + 2) % 3]}) {
        Vec const edge = Vec(m_mesh->point(q)) - Vec(m_mesh->point(p));
        fits[p].add(frame.project(edge), frame.project(normals[q] - normals[p]));
      }
    }
  });

  std::size_t const numDirections = computeDirections ? fits.size() : 0;
  m_minCurvature.resize(fits.size());
  m_maxCurvature.resize(fits.size());
  m_minDirections.resize(numDirections);
  m_maxDirections.resize(numDirections);
  for (std::size_t p = 0; p < fits.size(); ++p) {
    if (normals[p] == Vec()) continue;
    Vec const map = fits[p].solve();
    double const sum = map.x + map.z;
    double const spread = std::sqrt(std::abs(sum * sum - 4 * (map.x * map.z - map.y * map.y)));
    double const least = (sum - spread) / 2, most = (sum + spread) / 2;
    m_minCurvature[p] = static_cast<float>(least);
    m_maxCurvature[p] = static_cast<float>(most);
    if (!computeDirections) continue;
    Frame const frame(normals[p]);
    bool const isFlat = map == Vec();
    m_minDirections[p] = isFlat ? Vec3<float>(frame.t) : directionFor(least, map, frame);
    m_maxDirections[p] = isFlat ? Vec3<float>(frame.b) : directionFor(most, map, frame);
  }
  m_computed = true;
}

float MeshCurvature::gaussian(unsigned int const& point, Vec3<float>& minDirection,
                              Vec3<float>& maxDirection) const {
  minDirection = m_minDirections[point];
  maxDirection = m_maxDirections[point];
  return gaussian(point);
}

float MeshCurvature::mean(unsigned int const& point, Vec3<float>& minDirection,
                          Vec3<float>& maxDirection) const {
  minDirection = m_minDirections[point];
  maxDirection = m_maxDirections[point];
  return mean(point);
}

}  // namespace pxg::geometry
