// Sorts the triangles around a point into fans.
//
// A fan begins with one triangle and continues across its edges at the point: first in one
// direction until the fan closes or ends, then in the other direction. Where several triangles lie
// beyond an edge, the fan continues with the one at the smallest angle. The others become the
// beginnings of further fans.

#include <algorithm>
#include <limits>
#include <numbers>

#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry::RawMeshUtils {

namespace {

constexpr float NO_ANGLE = std::numeric_limits<float>::max();

/// The unit normal of a triangle; zero when it has none.
Vec3<double> normalOf(RawMesh const& mesh, unsigned int triangle) {
  Vec3<unsigned int> const& p = mesh.triangle(triangle);
  if (!mesh.validPointId(p.x) || !mesh.validPointId(p.y) || !mesh.validPointId(p.z)) return {};
  return unitNormal(mesh.point(p.x), mesh.point(p.y), mesh.point(p.z));
}

/// Finds the fans around one point.
class FanFinder {
 public:
  FanFinder(RawMesh const& mesh, unsigned int point)
      : m_mesh(mesh),
        m_point(point),
        m_topology(mesh.topology()),
        m_edges(m_topology.edgesFrom(point)),
        m_isInFan(m_edges.size()) {
    for (unsigned int const e : m_edges) {
      unsigned int const before = edge::prev(e);
      m_leaving.push_back({m_topology.end(e), e, e});
      m_arriving.push_back({m_topology.start(before), before, e});
    }
    std::ranges::sort(m_leaving);
    std::ranges::sort(m_arriving);
  }

  void find(std::list<TriangleFan>& fans) {
    if (m_edges.empty()) return;
    for (unsigned int start = firstStart(); start != NO_ID; start = nextStart()) {
      fans.emplace_back(fanAt(start), m_mesh);
    }
  }

 private:
  /// An edge between the point whose fans are searched and a neighbour `other` of this point.
  /// `start` is the edge of the same triangle that starts at the point.
  struct Spoke {
    unsigned int other;
    unsigned int edge;
    unsigned int start;

    auto operator<=>(Spoke const&) const = default;
  };
  using Fan = std::vector<unsigned int>;

  static std::span<Spoke const> spokesTo(unsigned int other, std::vector<Spoke> const& spokes) {
    return {std::ranges::lower_bound(spokes, other, {}, &Spoke::other),
            std::ranges::upper_bound(spokes, other, {}, &Spoke::other)};
  }

  std::size_t indexOf(unsigned int edge) const {
    return std::ranges::lower_bound(m_edges, edge) - m_edges.begin();
  }
  bool isInFan(unsigned int edge) const { return m_isInFan[indexOf(edge)]; }
  void markInFan(unsigned int edge) { m_isInFan.set(indexOf(edge)); }

  /// Returns the edge with which the first fan begins. At a non-manifold point this is a
  /// non-manifold edge if possible. The fan is closed as soon as it comes back to this edge, so it
  /// can't continue there with triangles of another fan.
  unsigned int firstStart() const {
    unsigned int const first = m_edges[0];
    if (!m_topology.states || !m_topology.neighbors) return first;
    if (!(m_topology.states[m_point] & POINT_NONMANIFOLD)) return first;
    auto const found = std::ranges::find_if(m_edges, [&](unsigned int e) {
      return RawMesh::isNonmanifoldNeighbor(m_topology.neighbor(e), true);
    });
    return found == m_edges.end() ? first : *found;
  }

  /// Returns the edge with which the next fan begins, or NO_ID when all triangles are in fans.
  /// Where a fan could continue with several triangles, it took one of them. The others are the
  /// first to begin new fans.
  unsigned int nextStart() {
    while (!m_leftOut.empty()) {
      unsigned int const start = *m_leftOut.begin();
      m_leftOut.erase(m_leftOut.begin());
      if (!isInFan(start)) return start;
    }
    // Skips edges that are in a fan already. This also skips repeated edges, which back references
    // can contain when they are out of date.
    while (m_numChecked < m_edges.size() && isInFan(m_edges[m_numChecked])) ++m_numChecked;
    return m_numChecked < m_edges.size() ? m_edges[m_numChecked] : NO_ID;
  }

  Fan fanAt(unsigned int start) {
    Fan fan;
    if (grow(fan, start, true)) return fan;
    std::ranges::reverse(fan);
    fan.push_back(start);
    markInFan(start);
    grow(fan, start, false);
    std::ranges::reverse(fan);
    return fan;
  }

  /// Extends a fan by one triangle after the other. Returns true when this leads back to the start,
  /// so that the fan is closed.
  bool grow(Fan& fan, unsigned int start, bool backward) {
    for (unsigned int current = start;;) {
      unsigned int const crossed = backward ? edge::prev(current) : current;
      unsigned int const other = backward ? m_topology.start(crossed) : m_topology.end(crossed);
      std::span<Spoke const> const beyond = spokesTo(other, backward ? m_leaving : m_arriving);
      current = choose(beyond, crossed, start);
      if (current == NO_ID) return false;
      markInFan(current);
      bool const isClosed = current == start;
      fan.insert(isClosed && beyond.size() > 1 ? fan.begin() : fan.end(), current);
      if (isClosed) return true;
    }
  }

  /// Chooses the triangle beyond an edge with which the fan continues. Returns the edge that starts
  /// at the point in that triangle, or NO_ID when none is left.
  unsigned int choose(std::span<Spoke const> beyond, unsigned int crossed, unsigned int start) {
    if (beyond.size() == 1) return isInFan(beyond[0].start) ? NO_ID : beyond[0].start;
    unsigned int chosen = NO_ID;
    float smallest = NO_ANGLE;
    for (Spoke const& s : beyond) {
      if (isInFan(s.start)) continue;
      if (s.start == start) {
        chosen = start;
        break;
      }
      float angle;
      if (dihedralAngle(angle, m_mesh, crossed, s.edge, 0, true) && angle < smallest) {
        smallest = angle;
        chosen = s.start;
      }
    }
    for (Spoke const& s : beyond) {
      if (s.start != chosen && !isInFan(s.start)) m_leftOut.insert(s.start);
    }
    return chosen;
  }

  RawMesh const& m_mesh;
  unsigned int m_point;
  Topology m_topology;
  RawMesh::EdgeList m_edges;  // edges that start at the point
  BitField m_isInFan;         // one bit for each element of m_edges
  std::vector<Spoke> m_leaving;
  std::vector<Spoke> m_arriving;
  // Edges of triangles that a fan passed over, because it continued with another triangle.
  std::set<unsigned int> m_leftOut;
  unsigned int m_numChecked = 0;
};

}  // namespace

TriangleFan::TriangleFan(std::vector<unsigned int> const& edges, RawMesh const& mesh)
    : m_edges(edges) {
  determineFanType(mesh);
}

void TriangleFan::determineFanType(RawMesh const& mesh) {
  m_type = NEITHER;
  if (m_edges.size() < 2) return;
  bool hasConvexEdge = false, hasConcaveEdge = false;
  for (std::size_t i = 0; i < m_edges.size(); ++i) {
    unsigned int const next = m_edges[(i + 1) % m_edges.size()];
    float angle;
    if (!dihedralAngle(angle, mesh, next, edge::prev(m_edges[i]), 0, true)) continue;
    if (!(angle > std::numeric_limits<float>::epsilon())) continue;
    hasConvexEdge |= angle > std::numbers::pi;
    hasConcaveEdge |= angle < std::numbers::pi;
  }
  if (hasConvexEdge != hasConcaveEdge) m_type = hasConvexEdge ? CONVEX : CONCAVE;
}

bool dihedralAngle(float& angle, RawMesh const& mesh, unsigned int edge1, unsigned int edge2,
                   float maxDist, bool signedAngle) {
  angle = NO_ANGLE;
  if (!mesh.edgeValid(edge1) || !mesh.edgeValid(edge2)) return false;
  Vec3<double> const normal1 = normalOf(mesh, edge::triangle(edge1));
  Vec3<double> const normal2 = normalOf(mesh, edge::triangle(edge2));
  if (normal1 == Vec3<double>() || normal2 == Vec3<double>()) return false;
  auto const areApart = [&](unsigned int p, unsigned int q) {
    return p != q && (mesh.point(p) - mesh.point(q)).squaredLength() > maxDist * maxDist;
  };
  unsigned int const start = mesh.edgeStart(edge1);
  if (areApart(start, mesh.edgeEnd(edge2)) ||
      areApart(mesh.edgeEnd(edge1), mesh.edgeStart(edge2))) {
    return false;
  }

  angle = static_cast<float>(math::angleBetween(normal1, normal2, true));
  if (signedAngle) {
    Vec3<double> const other(mesh.edgeStartPoint(edge::prev(edge2)));
    if ((other - Vec3<double>(mesh.point(start))).dot(normal1) < 0) {
      angle += std::numbers::pi_v<float>;
    }
  }
  return true;
}

void getTriangleFans(std::list<TriangleFan>& fans, RawMesh const& mesh, unsigned int point) {
  fans.clear();
  FanFinder(mesh, point).find(fans);
}

}  // namespace pxg::geometry::RawMeshUtils
