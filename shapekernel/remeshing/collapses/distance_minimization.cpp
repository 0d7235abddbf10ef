// Flips edges of the nearly finished mesh when the other diagonal follows the input more closely,
// or when it is about as close and gives much better angles.
//
// The two triangles of an edge form a quad. The distance to the input is measured near the input
// points that were merged into these triangles. Each input edge around these points is clipped to
// the piece that lies over the quad. The largest distance between such a piece and the triangle
// under it counts.

#include <cmath>
#include <utility>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/edge_quad.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// The largest number of sweeps. Each sweep removes only one triangle from each end of a fan of
/// slivers, as they appear on curved surfaces, so several are needed.
constexpr int MOST_SWEEPS = 32;
constexpr double EPSILON = std::numeric_limits<float>::epsilon();

/// Cuts off the piece of the segment p-q that lies on the side to which the normal of the plane
/// points. Returns false when nothing is left.
bool clip(Plane<double> const& plane, Vec3<double>& p, Vec3<double>& q) {
  double const atP = plane.distance(p), atQ = plane.distance(q);
  if (atP > 0 && atQ > 0) return false;
  if (!(atP > 0) && !(atQ > 0)) return true;
  Vec3<double>& outside = atP > 0 ? p : q;
  Vec3<double> const& inside = atP > 0 ? q : p;
  double const out = std::max(atP, atQ), in = -std::min(atP, atQ);
  bool const isOnPlane = in == 0 || (out <= EPSILON && in <= EPSILON);
  outside = isOnPlane ? inside : outside + (inside - outside) * (out / (out + in));
  return true;
}

/// Returns the six planes that getMinDistOfQuadToInput needs: through the four sides of the quad,
/// with normals that point outwards, and through both diagonals.
std::array<Plane<float>, 6> planesOf(WorkingMesh const& mesh, EdgeQuad const& quad) {
  std::array const corners = {quad.a, quad.d, quad.b, quad.c};
  auto const unit = [](Vec3<double> const& v) { return directionOf(v); };
  Vec3<double> const adb = unit((quad.d - quad.a).cross(quad.b - quad.d));
  Vec3<double> const abc = unit((quad.c - quad.b).cross(quad.a - quad.c));
  Vec3<double> const dca = unit((quad.a - quad.c).cross(quad.d - quad.a));
  Vec3<double> const dbc = unit((quad.b - quad.d).cross(quad.c - quad.b));
  std::array<Plane<float>, 6> planes;
  auto const set = [&](int i, Vec3<double> const& normal, Vec3<double> const& point) {
    planes[i] = {Vec3<float>(normal), Vec3<float>(point)};
  };
  for (int i = 0; i < 4; ++i) {
    Vec3<double> const& own = i < 2 ? adb : abc;
    unsigned int const beside = mesh.neighbor(quad.outer[i]);
    Vec3<double> const outer = edge::isEdge(beside) ? unit(mesh.normal(beside)) : own;
    Vec3<double> const side = corners[(i + 1) % 4] - corners[i];
    set(i, unit(side.cross(unit(outer + own))), corners[i]);
  }
  set(4, unit((quad.b - quad.a).cross(unit(adb + abc))), quad.a);
  set(5, unit((quad.c - quad.d).cross(unit(dca + dbc))), quad.d);
  return planes;
}

}  // namespace

float InstantMesh::getMinDistOfQuadToInput(std::array<Plane<float>, 6> const& planes,
                                           std::array<Vec3<float>, 6> const&,
                                           std::vector<unsigned int> const& inputPoints,
                                           bool flipped) const {
  Topology const input = m_inputMesh->topology();
  std::vector<unsigned int> edges;
  for (unsigned int const p : inputPoints) {
    for (unsigned int const r : input.edgesFrom(p)) {
      if (!isWhole(mappedTriangle(edge::triangle(r)))) continue;
      for (unsigned int const h : {r, edge::next(r), edge::prev(r)}) {
        edges.push_back(std::min(h, input.neighbor(h)));
      }
    }
  }
  std::ranges::sort(edges);
  edges.erase(std::unique(edges.begin(), edges.end()), edges.end());

  std::array<Plane<double>, 6> sides;
  for (int i = 0; i < 6; ++i) {
    sides[i] = {Vec3<double>(planes[i].normal), Vec3<double>(planes[i].point)};
  }
  Vec3<double> const &a = sides[0].point, &d = sides[1].point, &b = sides[2].point,
                     &c = sides[3].point;
  std::array const first = flipped ? std::array{d, b, c} : std::array{a, d, b};
  std::array const second = flipped ? std::array{d, c, a} : std::array{a, b, c};
  Vec3<double> const &x = flipped ? d : a, &y = flipped ? c : b, along = y - x;
  Plane<double> const& diagonal = sides[flipped ? 5 : 4];
  WorkingFrame const frame = workingFrame();
  double largest = 0;
  for (unsigned int const e : edges) {
    auto const position = [&](unsigned int id) {
      return frame.toFrame(Vec3<double>(m_inputMesh->point(id)));
    };
    Vec3<double> p = position(input.start(e)), q = position(input.end(e));
    bool isOver = true;
    for (int i = 0; i < 4 && isOver; ++i) isOver = clip(sides[(i + flipped) % 4], p, q);
    if (!isOver) continue;
    auto const side = [&](Vec3<double> const& v) {
      double const distance = diagonal.distance(v);
      return (distance > 0) - (distance < 0);
    };
    if (side(p) == side(q)) {
      auto const& t = side(p) > 0 ? first : second;
      for (Vec3<double> const& v : {p, q}) {
        largest = std::max(largest, sqrDistToTriangle(v, t[0], t[1], t[2]));
      }
      continue;
    }
    double const sqrLength = along.squaredLength();
    auto const isBeyond = [&](Vec3<double> const& v) {
      double const t = (v - x).dot(along) / sqrLength;
      return t < 0 || t > 1;
    };
    if (sqrLength > EPSILON && (isBeyond(p) || isBeyond(q))) continue;
    largest = std::max(largest, math::squaredDistanceSegmentSegment(
                                    p, q - p, (q - p).squaredLength(), x, along, sqrLength)[0]);
  }
  return static_cast<float>(std::sqrt(largest));
}

void InstantMesh::minimizeDist() {
  RawMesh& mesh = *m_resultMesh;
  WorkingMesh const view(mesh);
  WorkingFrame const frame = workingFrame();
  PointLists& lists = m_associatedPoints;
  double const length = m_targetEdgeLength * frame.scale;
  auto const tolerance = static_cast<float>(length * 0.05);

  std::vector<unsigned int> inputPoints;
  auto const gather = [&](unsigned int e) {
    lists.forEach(e / 3, [&](unsigned int p) { inputPoints.push_back(p); });
  };
  /// An edge that may be flipped, and by how much the flip reduces the distance to the input. The
  /// gain can be negative if the flip improves the angles.
  struct Candidate {
    unsigned int edge;
    float gain;
  };
  std::vector<Candidate> candidates;
  auto const consider = [&](unsigned int e) {
    unsigned int const o = view.neighbor(e);
    if (!edge::isEdge(o) || e > o || view.isFeature(e)) return;
    EdgeQuad const quad(view, e);
    EdgeQuad::Angles const angles = quad.angles();
    if (!angles.isConvex) return;
    // Refuses a new diagonal that is longer than twice the target edge length, unless it is shorter
    // than the present diagonal. Along a thin rod, ever longer edges would be closer to the input
    // but make slivers.
    double const sqrFlipped = (quad.c - quad.d).squaredLength();
    if (sqrFlipped > 4 * length * length && sqrFlipped > (quad.b - quad.a).squaredLength()) return;
    inputPoints.clear();
    gather(e);
    gather(o);
    for (unsigned int const h : quad.outer) {
      if (lists.empty(e / 3) && lists.empty(o / 3) && edge::isEdge(view.neighbor(h)))
        gather(view.neighbor(h));
    }
    std::array const planes = planesOf(view, quad);
    float const before = getMinDistOfQuadToInput(planes, {}, inputPoints, false);
    bool const isMuchRounder = angles.present > EPSILON && angles.flipped / angles.present > 1.8;
    // Skips the edge when no reason for a flip remains: the input is within the tolerance, and the
    // angles would not get much better. This saves measuring the distance after the flip.
    if (!(before > tolerance) && !isMuchRounder) return;
    float const after = getMinDistOfQuadToInput(planes, {}, inputPoints, true);
    float const gain = before - after;
    bool const isMuchCloser = before > EPSILON && after / before < 0.9f && gain > tolerance;
    if (isMuchCloser || (std::abs(gain) < tolerance && isMuchRounder)) {
      candidates.push_back({e, gain});
    }
  };

  int numFlipped = 0;
  BitField isFlipped(view.numEdges), isLocked;
  // Triangles to look at in the next sweep: those near the flips of the current one.
  BitField isOpen(view.numEdges / 3);
  isOpen.setAll();
  auto const flipCandidate = [&](unsigned int e) {
    unsigned int const o = view.neighbor(e);
    if (isLocked[e] || isFlipped[e] || !edge::isEdge(o) || isLocked[o] || isFlipped[o]) return;
    EdgeQuad const quad(view, e);
    if (!flip(mesh, quad)) return;
    ++numFlipped;
    markFlipped(isFlipped, quad);
    for (unsigned int const h : {e, o}) {
      isLocked.set(h);
      isOpen.set(h / 3);
      for (unsigned int const outer : {edge::next(h), edge::prev(h)}) {
        isLocked.set(outer);
        unsigned int const beside = view.neighbor(outer);
        if (!edge::isEdge(beside)) continue;
        isLocked.set(beside);
        isOpen.set(beside / 3);
      }
    }
    inputPoints.clear();
    gather(e);
    gather(o);
    lists.clear(e / 3);
    lists.clear(o / 3);
    for (unsigned int const p : inputPoints) {
      Vec3<double> const position = frame.toFrame(Vec3<double>(m_inputMesh->point(p)));
      auto const distance = [&](unsigned int h) {
        return sqrDistToTriangle(position, view.position(view.start(h)), view.position(view.end(h)),
                                 view.position(view.start(edge::prev(h))));
      };
      lists.append((distance(e) <= distance(o) ? e : o) / 3, p);
    }
  };

  for (int sweep = 0, before = -1; sweep < MOST_SWEEPS && before != numFlipped; ++sweep) {
    before = numFlipped;
    candidates.clear();
    BitField const mayGain = std::exchange(isOpen, BitField(view.numEdges / 3));
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        unsigned int const o = view.neighbor(e);
        if (edge::isEdge(o) && (mayGain[t] || mayGain[o / 3])) consider(e);
      }
    });
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::gain);
    isLocked = BitField(view.numEdges);
    for (Candidate const& candidate : candidates) flipCandidate(candidate.edge);
  }
  tell(2, "flipped %1 edges", numFlipped);
}

}  // namespace pxg::geometry
