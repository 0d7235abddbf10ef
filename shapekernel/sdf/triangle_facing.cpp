// Makes all triangles of a surface face the same way.
//
// Two neighbouring triangles face the same way when they use their common edge in opposite
// directions. The search starts from any triangle of a surface, and finds out for each other
// triangle whether it faces like the first one.
//
// This divides the triangles into two groups that face opposite ways. The group with the smaller
// area is reversed. When both groups have similar areas and the surface is closed, the group whose
// front sides face inwards is reversed instead.

#include "shapekernel/sdf/triangle_facing.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

namespace {

enum Facing : unsigned char { LIKE_FIRST, AGAINST_FIRST, UNKNOWN };

/// The surfaces of a mesh, and which way their triangles face.
class Surfaces {
 public:
  explicit Surfaces(RawMesh const& mesh)
      : m_mesh(mesh),
        m_topology(mesh.topology()),
        m_facings(mesh.triangles()->numSlots(), UNKNOWN) {}

  /// Returns the triangles that must be reversed.
  std::vector<unsigned int> trianglesToReverse() {
    std::vector<unsigned int> result;
    m_mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (m_facings[t] == UNKNOWN && edgeOfOppositeNeighbor(e) != NO_ID) addReversed(t, result);
      }
    });
    return result;
  }

 private:
  /// Finds the triangle that shares the edge e but faces the other way, and returns the edge there.
  /// Returns NO_ID when there is no such triangle, or when more than two triangles share the edge.
  unsigned int edgeOfOppositeNeighbor(unsigned int e) const {
    if (m_topology.neighbor(e) != NEIGHBOR_NONMANIFOLD) return NO_ID;
    unsigned int from = m_topology.start(e), to = m_topology.end(e);
    // Searches from the end of the edge that has fewer triangles, which is faster.
    bool const isForth = m_topology.edgesFrom(from).size() <= m_topology.edgesFrom(to).size();
    if (!isForth) std::swap(from, to);
    unsigned int found = NO_ID;
    for (unsigned int const leaving : m_topology.edgesFrom(from)) {
      unsigned int const arriving = edge::prev(leaving);
      bool const leaves = m_topology.end(leaving) == to;
      unsigned int const other = leaves ? leaving : arriving;
      if (other == e || (!leaves && m_topology.start(arriving) != to)) continue;
      if (found != NO_ID || leaves != isForth) return NO_ID;
      found = other;
    }
    // A triangle that lies on this one and faces the same way is a duplicate, not a neighbour.
    constexpr double UPON = 0.999;
    if (found == NO_ID || normalOf(e).dot(normalOf(found)) > UPON) return NO_ID;
    return found;
  }

  Vec3<double> normalOf(unsigned int e) const {
    Vec3<unsigned int> const& ids = m_mesh.triangle(edge::triangle(e));
    return unitNormal(m_mesh.point(ids.x), m_mesh.point(ids.y), m_mesh.point(ids.z));
  }

  /// Finds the triangles that must be reversed in one surface, and adds them to the list reversed.
  /// The surface is the one that contains the triangle first.
  void addReversed(unsigned int first, std::vector<unsigned int>& reversed) {
    std::vector<unsigned int> surface = {first};
    m_facings[first] = LIKE_FIRST;
    bool isClosed = true, hasSides = true;
    for (std::size_t i = 0; i < surface.size(); ++i) {
      Facing const facing = m_facings[surface[i]];
      for (unsigned int e = 3 * surface[i]; e < 3 * surface[i] + 3; ++e) {
        unsigned int const neighbor = m_topology.neighbor(e);
        bool const isAlike = edge::isEdge(neighbor);
        unsigned int const other = isAlike ? neighbor : edgeOfOppositeNeighbor(e);
        if (other == NO_ID) {
          isClosed = false;
          continue;
        }
        Facing const expected = isAlike == (facing == LIKE_FIRST) ? LIKE_FIRST : AGAINST_FIRST;
        Facing& found = m_facings[edge::triangle(other)];
        if (found == UNKNOWN) {
          found = expected;
          surface.push_back(edge::triangle(other));
        }
        hasSides &= found == expected;
      }
    }
    if (!hasSides) return;
    Facing const wrong = wrongFacing(surface, isClosed);
    std::copy_if(surface.begin(), surface.end(), std::back_inserter(reversed),
                 [&](unsigned int t) { return m_facings[t] == wrong; });
  }

  /// Returns which triangles of the surface must be reversed: those that face like the first one,
  /// or the others.
  Facing wrongFacing(std::vector<unsigned int> const& surface, bool isClosed) const {
    Vec3<double> const origin(m_mesh.point(m_mesh.triangle(surface[0]).x));
    // volume that the surface would enclose if all triangles faced like the first
    double areas[2] = {0, 0}, volume = 0;
    for (unsigned int const t : surface) {
      Vec3<unsigned int> const& ids = m_mesh.triangle(t);
      Vec3<double> const a = Vec3<double>(m_mesh.point(ids.x)) - origin,
                         b = Vec3<double>(m_mesh.point(ids.y)) - origin,
                         c = Vec3<double>(m_mesh.point(ids.z)) - origin;
      areas[m_facings[t]] += (b - a).cross(c - a).length();
      volume += a.dot(b.cross(c)) * (m_facings[t] == LIKE_FIRST ? 1 : -1);
    }
    bool const isClose = 3 * std::min(areas[0], areas[1]) > areas[0] + areas[1];
    bool const isFirstWrong = isClosed && isClose ? volume < 0 : areas[0] < areas[1];
    return isFirstWrong ? LIKE_FIRST : AGAINST_FIRST;
  }

  RawMesh const& m_mesh;
  Topology m_topology;
  std::vector<Facing> m_facings;
};

}  // namespace

void faceAlike(RawMesh& mesh) {
  std::vector<unsigned int> const triangles = Surfaces(mesh).trianglesToReverse();
  if (triangles.empty()) return;
  for (unsigned int const t : triangles) {
    Vec3<unsigned int> const ids = mesh.triangle(t);
    mesh.setTriangle(t, {ids.x, ids.z, ids.y});
  }
  mesh.buildNeighborInfo(true, false);
}

}  // namespace pxg::geometry
