// Finds the edges that the result must follow, boundaries and creases, and joins them to chains
// that run from corner to corner.
//
// The chains constrain the fields: directions near a chain are drawn to its direction, and lattice
// points are drawn onto it. The constraints are also computed for the coarser levels of the
// hierarchy.

#include <array>
#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/remeshing/fields/field_symmetry.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

double radians(float degrees) { return degrees * 3.1415927f / 180; }

/// Returns the unit normals of the triangles by id. When a triangle is so flat that rounding
/// determines its normal, it gets the mean normal of its neighbours instead.
std::vector<Vec3<double>> creaseNormals(RawMesh const& mesh,
                                        std::vector<unsigned int> const& kept) {
  constexpr double FLAT = 1.0 / (1 << 20);
  std::vector<Vec3<double>> normals(mesh.triangles()->numSlots());
  std::vector<unsigned int> flat;
  for (unsigned int const t : kept) {
    Vec3<unsigned int> const& corners = mesh.triangle(t);
    Vec3<double> const p[] = {Vec3<double>(mesh.point(corners.x)),
                              Vec3<double>(mesh.point(corners.y)),
                              Vec3<double>(mesh.point(corners.z))};
    double size = 0, sqrLongest = 0;
    for (int c = 0; c < 3; ++c) {
      for (int k = 0; k < 3; ++k) size = std::max(size, std::abs(p[c][k]));
      sqrLongest = std::max(sqrLongest, (p[(c + 1) % 3] - p[c]).squaredLength());
    }
    Vec3<double> const normal = (p[1] - p[0]).cross(p[2] - p[0]);
    // The rounding error of the cross product grows with the size of the coordinates and the
    // length of the edges, so the threshold does too. For a triangle about 1000 from the origin
    // whose longest edge is 1, a cross product of length 0.00095 or less counts as flat. A
    // triangle shrunk to one point gives 0 on both sides and is flat as well.
    if (normal.length() <= FLAT * size * std::sqrt(sqrLongest)) {
      flat.push_back(t);
    } else {
      normals[t] = directionOf(normal);
    }
  }
  Topology const topology = mesh.topology();
  std::vector<Vec3<double>> means;
  for (unsigned int const t : flat) {
    Vec3<double> sum;
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      if (edge::isEdge(topology.neighbor(e))) sum += normals[topology.neighbor(e) / 3];
    }
    means.push_back(directionOf(sum));
  }
  // The means are stored only after all of them are computed. While they are summed, a flat
  // neighbour still has a zero normal and adds nothing, so the result doesn't depend on the order
  // of the flat triangles.
  for (std::size_t i = 0; i < flat.size(); ++i) normals[flat[i]] = means[i];
  return normals;
}

/// The feature edges as a graph of lines between vertices. A line consists of a half-edge and its
/// opposite if both have the feature bit. If only one of them has it, the line can be followed in
/// that direction only.
class FeatureLines {
 public:
  // Collects the feature half-edges of the kept triangles, then counts at each vertex the lines
  // that meet there. The vertices and positions are held by reference, so both vectors must
  // outlive this object.
  FeatureLines(RawMesh const& mesh, std::vector<unsigned int> const& kept,
               std::vector<unsigned int> const& vertices,
               std::vector<Vec3<double>> const& positions, double largestBend)
      : m_topology(mesh.topology()),
        m_vertices(vertices),
        m_positions(positions),
        m_largestBend(largestBend),
        m_isFeature(m_topology.numEdges),
        m_isVisited(m_topology.numEdges) {
    for (unsigned int const t : kept) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (!(m_topology.features[e] & FEATURE)) continue;
        m_edges.push_back(e);
        m_isFeature.set(e);
        // Counts a line with two half-edges once, at the one with the smaller id.
        m_numFirst += e < m_topology.neighbor(e);
      }
    }
    if (m_edges.empty()) return;
    m_lineEnds.resize(positions.size());
    for (unsigned int const e : m_edges) {
      LineEnds& atStart = m_lineEnds[start(e)];
      // Stores at most two leaving half-edges, but `count` goes on past two. That is enough,
      // because a vertex with more than two lines is a corner whatever they are.
      if (atStart.numLeaving < 2) atStart.leaving[atStart.numLeaving++] = e;
      ++atStart.count;
      // A line with two half-edges is counted at its other end when the loop reaches the twin. A
      // one-way line has no twin, so both of its ends are handled here.
      if (twin(e) != NO_ID) continue;
      LineEnds& atEnd = m_lineEnds[end(e)];
      atEnd.arriving = e;
      ++atEnd.count;
      ++atEnd.numOneWay;
      ++atStart.numOneWay;
    }
  }

  std::size_t numEdges() const { return m_edges.size(); }
  std::size_t numFirst() const { return m_numFirst; }

  /// Calls f with each chain of edges: first the chains that start at a corner, then closed chains.
  template <typename F, typename Progress>
  void forEachChain(F&& f, Progress&& progress) {
    // The first pass uses up each chain that has a corner. What is still unvisited then lies on
    // closed chains without corners, which may start at any of their edges. With the passes
    // swapped, a walk could begin in the middle of an open chain and split it.
    for (bool const fromCorners : {true, false}) {
      for (unsigned int const e : m_edges) {
        if (m_isVisited[e] || (fromCorners && !isCorner(start(e)))) continue;
        f(walk(e, progress));
      }
    }
  }

 private:
  struct LineEnds {
    std::array<unsigned int, 2> leaving = {NO_ID, NO_ID};
    unsigned int numLeaving = 0;
    // A feature half-edge that ends at this vertex and has no opposite half-edge.
    unsigned int arriving = NO_ID;
    // Number of lines that meet here, a line with two half-edges counting once.
    unsigned int count = 0;
    unsigned int numOneWay = 0;
  };

  // Ends are vertices of the finest level, not input points. Input points that map to the same
  // vertex therefore connect their lines.
  unsigned int start(unsigned int e) const { return m_vertices[m_topology.start(e)]; }
  unsigned int end(unsigned int e) const { return m_vertices[m_topology.end(e)]; }
  unsigned int twin(unsigned int e) const {
    unsigned int const n = m_topology.neighbor(e);
    return edge::isEdge(n) && m_isFeature[n] ? n : NO_ID;
  }

  // A chain passes through a vertex only if exactly two lines meet there, they can be followed one
  // after the other, and the bend between them is small enough. Three lines, a loose end, or a
  // one-way line that meets a two-way line make a corner. Two one-way lines must be one arriving
  // and one leaving.
  bool isCorner(unsigned int v) const {
    LineEnds const& s = m_lineEnds[v];
    if (s.count != 2 || s.numOneWay == 1) return true;
    if (s.numOneWay == 2 && (s.numLeaving != 1 || s.arriving == NO_ID)) return true;
    // With two one-way lines, the point before is the start of the arriving one. With two-way
    // lines both half-edges leave, so the second is read backwards. The angle is 0 where the line
    // runs straight on and 90 degrees at a right-angled turn.
    unsigned int const before = s.numOneWay == 2 ? start(s.arriving) : end(s.leaving[1]);
    return math::angleBetween(m_positions[v] - m_positions[before],
                              m_positions[end(s.leaving[0])] - m_positions[v]) > m_largestBend;
  }

  // Follows the line from e up to the next corner, or round a closed chain until it is back at a
  // visited edge. Marking the twin as visited too keeps the chain from being found again from its
  // other end.
  template <typename Progress>
  std::vector<unsigned int> walk(unsigned int e, Progress&& progress) {
    std::vector<unsigned int> chain;
    while (!m_isVisited[e]) {
      chain.push_back(e);
      unsigned int const back = twin(e);
      m_isVisited.set(e);
      if (back != NO_ID) m_isVisited.set(back);
      m_numVisited += back == NO_ID ? 1 : 2;
      if (m_numVisited % 1000 == 0) progress(m_numVisited);
      unsigned int const v = end(e);
      if (isCorner(v)) break;
      LineEnds const& s = m_lineEnds[v];
      // Goes on along the half-edge that doesn't lead back. After a one-way edge `back` is NO_ID,
      // which differs from leaving[0], so the only leaving half-edge is taken.
      e = s.leaving[s.leaving[0] == back ? 1 : 0];
    }
    return chain;
  }

  // Must stay declared before the bit fields, whose initializers read its number of edges.
  Topology m_topology;
  std::vector<unsigned int> const& m_vertices;
  std::vector<Vec3<double>> const& m_positions;
  double m_largestBend;
  std::vector<unsigned int> m_edges;  // half-edges on feature lines, in ascending order
  std::size_t m_numFirst = 0;
  std::vector<LineEnds> m_lineEnds;
  BitField m_isFeature;
  BitField m_isVisited;
  std::size_t m_numVisited = 0;
};

/// The constraint of a vertex on a coarse level, combined from the constraints of the one or two
/// finer vertices that were merged into it. A weight of 0 means that there is no constraint.
struct Constraint {
  Vec3<double> value;
  double weight = 0;
};

}  // namespace

void InstantMesh::markFeatureEdges() {
  RawMesh& mesh = *m_inputMesh;
  bool const hasFaces = mesh.hasTriangleFaceIdxArray();
  if (!mesh.createEdgeFeatures()) return;
  std::vector<Vec3<double>> normals;
  // The cosine falls only up to 180 degrees. Without the limit, a crease angle of 360 would give a
  // cosine of 1, and the shortcut in `isCrease` would skip hardly any pair.
  double const limit = radians(m_creaseAngle), cosine = std::cos(std::min(limit, 3.1415927));
  // With a negative crease angle the normals stay empty, which turns off the crease test below.
  if (m_creaseAngle >= 0) normals = creaseNormals(mesh, m_keptTriangles);
  auto const isCrease = [&](unsigned int t, unsigned int other) {
    Vec3<double> const &a = normals[t], &b = normals[other];
    // Computes the angle itself, which is expensive, only where it may be large enough.
    if (a.dot(b) > cosine + 1e-6 || a == Vec3<double>() || b == Vec3<double>()) return false;
    // For a limit of 30 degrees the cosine is about 0.866. Normals with a dot product of 0.9 are
    // about 26 degrees apart and have returned above; at 0.8 they are about 37 degrees apart and
    // the edge is a crease.
    return math::angleBetween(a, b, true) > limit;
  };
  for (unsigned int const t : m_keptTriangles) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const n = mesh.neighbor(e);
      if (n == NEIGHBOR_BOUNDARY && m_followBoundaries) mesh.addEdgeFeature(e, FEATURE);
      if (!edge::isEdge(n)) continue;
      unsigned int const other = n / 3;
      bool const isBorder =
          hasFaces && t < other && mesh.getTriangleFaceIdx(t) != mesh.getTriangleFaceIdx(other);
      if (!isBorder && (normals.empty() || !isCrease(t, other))) continue;
      // Both half-edges get the bit, so that the line can be followed in either direction.
      mesh.addEdgeFeature(e, FEATURE);
      mesh.addEdgeFeature(n, FEATURE);
    }
  }
}

// Stores the chains as half-edges of the input mesh. The old chains go first, so a mesh without
// edge features ends up with none.
void InstantMesh::findConstraintChains() {
  m_constraintChains.clear();
  std::size_t numEdges = 0, numFirst = 0;
  if (m_inputMesh->hasEdgeFeatures()) {
    // A chain breaks at bends of more than 45 degrees, or of more than the crease angle if that is
    // smaller.
    float const largestBend = m_creaseAngle >= 0 ? std::min(m_creaseAngle, 45.0f) : 45.0f;
    FeatureLines lines(*m_inputMesh, m_keptTriangles, m_inputToLevel0, points(),
                       radians(largestBend));
    numEdges = lines.numEdges();
    numFirst = lines.numFirst();
    lines.forEachChain(
        [&](std::vector<unsigned int> chain) { m_constraintChains.push_back(std::move(chain)); },
        [&](std::size_t count) { tell(1, "# processed edges: %1", count); });
  }
  tell(1, "# edgeConstrains: %1 %2 / %3", numEdges, numFirst, numEdges);
}

void InstantMesh::constrainToChains() {
  if (m_constraintChains.empty()) return;
  HierarchyLevel& level = m_hierarchy.front();
  std::size_t const n = level.points.size();
  // Filling these arrays also signals that there are constraints: `propagateConstraints` stops
  // when the finest level has none, and the sweeps read empty weights as 0.
  level.orientationConstraints.assign(n, {});
  level.orientationConstraintWeights.assign(n, 0);
  level.positionConstraints.assign(n, {});
  level.positionConstraintWeights.assign(n, 0);
  for (std::vector<unsigned int> const& chain : m_constraintChains) {
    for (unsigned int const e : chain) {
      unsigned int const ends[] = {m_inputToLevel0[m_inputMesh->edgeStart(e)],
                                   m_inputToLevel0[m_inputMesh->edgeEnd(e)]};
      Vec3<double> const direction = directionOf(level.points[ends[1]] - level.points[ends[0]]);
      // Both ends can map to the same vertex or place. Such an edge has no direction to follow.
      if (direction == Vec3<double>()) continue;
      for (unsigned int const v : ends) {
        // A vertex between two edges keeps the direction of the edge handled last. In a chain
        // through vertices 0, 1 and 2, vertex 1 gets the direction from 1 to 2.
        level.orientationConstraints[v] = direction;
        level.positionConstraints[v] = level.points[v];
        level.orientationConstraintWeights[v] = level.positionConstraintWeights[v] = 1;
      }
    }
  }
}

void InstantMesh::propagateConstraints() {
  // Matching depends on the edge length and the type, so both are recorded for `resetSolution`,
  // which calls this again when either has changed. They are set before the early return, so that
  // a mesh without constraints counts as up to date too.
  m_constraintEdgeLength = m_targetEdgeLength;
  m_constraintType = m_optimizationType;
  if (m_hierarchy.empty() || m_hierarchy.front().orientationConstraints.empty()) return;

  auto const counts = [](std::vector<double> const& weights, unsigned int v) {
    return v != NO_ID && std::abs(weights[v]) > symmetry::EPSILON;
  };
  auto const orientation = [&](HierarchyLevel const& f, unsigned int a, unsigned int b) {
    auto const& q = f.orientationConstraints;
    auto const& w = f.orientationConstraintWeights;
    Constraint result;
    if (!counts(w, a) && !counts(w, b)) return result;
    if (!counts(w, a)) return Constraint{q[b], w[b]};
    result = {q[a], w[a]};
    if (!counts(w, b)) return result;
    symmetry::withOrientationSymmetry(m_optimizationType, [&](auto n) {
      auto const [qa, qb] = symmetry::matchOrientations<n>(q[a], f.normals[a], q[b], f.normals[b]);
      if (qb == Vec3<double>()) return;
      // The halved sum needn't have unit length, because the caller normalizes it. Averaging the
      // weights, not adding them, keeps two weights of 1 at 1.
      result = {(qa * w[a] + qb * w[b]) * 0.5, (w[a] + w[b]) * 0.5};
    });
    return result;
  };
  auto const position = [&](HierarchyLevel const& f, unsigned int a, unsigned int b) {
    auto const& o = f.positionConstraints;
    auto const& w = f.positionConstraintWeights;
    Constraint result;
    if (!counts(w, a) && !counts(w, b)) return result;
    if (!counts(w, a) || !counts(w, b)) {
      unsigned int const only = counts(w, a) ? a : b;
      return Constraint{o[only], w[only]};
    }
    // Two lattice positions can differ by whole steps and still describe the same lattice, so
    // matching points are chosen before averaging. The lattices are aligned to the constraint
    // directions, which must therefore be complete on the finer level.
    symmetry::withLatticeSymmetry(m_optimizationType, [&](auto n) {
      auto const lattice = [&](unsigned int v) {
        return symmetry::Lattice<n>(o[v], f.orientationConstraints[v], f.normals[v],
                                    m_targetEdgeLength, m_inverseTargetEdgeLength);
      };
      auto const [oa, ob] = symmetry::matchPositions(f.points[a], f.normals[a], lattice(a),
                                                     f.points[b], f.normals[b], lattice(b));
      result = {(oa * w[a] + ob * w[b]) / (w[a] + w[b]), (w[a] + w[b]) * 0.5};
    });
    return result;
  };

  // Goes from fine to coarse, since each level is computed from the finished constraints of the
  // level before.
  for (auto fine = m_hierarchy.begin(), coarse = std::next(fine); coarse != m_hierarchy.end();
       fine = coarse++) {
    std::size_t const n = coarse->points.size();
    coarse->orientationConstraints.resize(n);
    coarse->orientationConstraintWeights.resize(n);
    coarse->positionConstraints.resize(n);
    coarse->positionConstraintWeights.resize(n);
    for (std::size_t k = 0; k < n; ++k) {
      auto const [a, b] = std::pair(fine->mergePairs[k].x, fine->mergePairs[k].y);
      Vec3<double> const& normal = coarse->normals[k];
      auto const [q, qWeight] = orientation(*fine, a, b);
      // The merged normal differs from those of the finer vertices, so the direction is turned
      // into the new tangent plane and made unit length again. `sweepPositions` relies on that
      // length.
      coarse->orientationConstraints[k] = directionOf(symmetry::ontoPlane(q, normal));
      coarse->orientationConstraintWeights[k] = qWeight;
      auto const [o, oWeight] = position(*fine, a, b);
      // Without a constraint the value stays zero and isn't moved onto the plane.
      coarse->positionConstraints[k] =
          oWeight == 0 ? o : symmetry::ontoPlane(o, coarse->points[k], normal);
      coarse->positionConstraintWeights[k] = oWeight;
    }
  }
}

}  // namespace pxg::geometry
