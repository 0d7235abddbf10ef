// Smooths the direction field and the lattice field, from the coarsest level of the hierarchy to
// the finest.
//
// A sweep replaces the value of each vertex by the mean of its neighbours' values. Of each
// neighbour it takes the rotation, or the lattice point, that agrees best. Then it moves the value
// towards the constraint of the vertex. A sweep reads only the values of the sweep before.

#include <cmath>

#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/remeshing/fields/field_symmetry.h"
#include "shapekernel/remeshing/instant_mesh.h"

namespace pxg::geometry {

namespace {

using Level = InstantMesh::HierarchyLevel;
using Neighbor = InstantMesh::WeightedNeighborVertex;
using symmetry::EPSILON;
using symmetry::ontoPlane;

Vec3<double> normalized(Vec3<double> const& v) { return v.normalized(EPSILON); }

// Returns 0 for a level without constraints, whose weights are empty. The negated comparison turns
// NaN into 0 as well.
double weightAt(std::vector<double> const& weights, std::size_t i) {
  return weights.empty() || !(std::abs(weights[i]) > EPSILON) ? 0 : weights[i];
}

/// Returns the number of vertices to smooth. A level without segments is not smoothed at all.
/// Otherwise the segments contain every vertex, and their order doesn't matter, because a sweep
/// reads only old values.
std::size_t numSwept(Level const& level) {
  return level.segments.empty() ? 0 : level.points.size();
}

template <int N>
void sweepOrientations(Level& level) {
  std::vector<Vec3<double>> const& q = level.fieldOrientations;
  std::vector<Vec3<double>> const& normals = level.normals;
  std::vector<Vec3<double>> result = q;
  for (std::size_t i = 0; i < numSwept(level); ++i) {
    Vec3<double> const& n = normals[i];
    // The old value only decides which rotation of the first neighbour is taken. As `weight` is
    // still 0, it has no share in the mean itself.
    Vec3<double> sum = q[i];
    double weight = 0;
    for (Neighbor const* j = level.neighborStarts[i]; j != level.neighborStarts[i + 1]; ++j) {
      if (j->weight == 0) continue;
      auto const [a, b] = symmetry::matchOrientations<N>(sum, n, q[j->id], normals[j->id]);
      // Skips neighbours whose directions are at right angles to all rotations of the present mean.
      if (b == Vec3<double>()) continue;
      // Keeps a running mean: after two neighbours of weight 1, the third is added as one part
      // against two. Each step returns to the tangent plane, so that the next neighbour is matched
      // against a valid direction.
      sum = normalized(ontoPlane(a * weight + b * j->weight, n));
      weight += j->weight;
    }
    if (double const c = weightAt(level.orientationConstraintWeights, i); c != 0) {
      Vec3<double> const& asked = level.orientationConstraints[i];
      auto const [a, b] = symmetry::matchOrientations<N>(sum, n, asked, n);
      // With c = 1 the constraint replaces the mean, and with c = 0.25 it gets a quarter. If no
      // rotation agrees, the constraint is taken as it is.
      sum = b == Vec3<double>() ? asked : a * (1 - c) + b * c;
      sum = normalized(ontoPlane(sum, n));
    }
    // A vertex to which no neighbour contributed keeps its old value, even if it has a constraint.
    if (weight > 0) result[i] = sum;
  }
  level.fieldOrientations = std::move(result);
}

template <int N>
void sweepPositions(Level& level, double s, double inverse) {
  using Lattice = symmetry::Lattice<N>;
  std::vector<Vec3<double>> const& o = level.fieldPositions;
  std::vector<Vec3<double>> const &points = level.points, &normals = level.normals;
  std::vector<Vec3<double>> directions(points.size()), result = o;
  for (std::size_t i = 0; i < directions.size(); ++i) {
    // Directions handed down from a coarser level are projected but not normalized, so they are
    // made unit length here for the lattices.
    directions[i] = normalized(level.fieldOrientations[i]);
  }
  for (std::size_t i = 0; i < numSwept(level); ++i) {
    Vec3<double> const &p = points[i], &n = normals[i];
    Lattice lattice(o[i], directions[i], n, s, inverse);
    // Refers to the origin of the lattice, so each change of the mean also moves the lattice that
    // the next neighbour is matched against and that is rounded at the end.
    Vec3<double>& sum = lattice.o;
    double weight = 0;
    for (Neighbor const* j = level.neighborStarts[i]; j != level.neighborStarts[i + 1]; ++j) {
      if (j->weight == 0) continue;
      Vec3<double> const& normal = normals[j->id];
      Lattice const other(o[j->id], directions[j->id], normal, s, inverse);
      auto const [a, b] = symmetry::matchPositions(p, n, lattice, points[j->id], normal, other);
      sum = a * weight + b * j->weight;
      weight += j->weight;
      if (weight > EPSILON) sum /= weight;
      sum = ontoPlane(sum, p, n);
    }
    if (double const c = weightAt(level.positionConstraintWeights, i); c != 0) {
      // Moves the lattice point onto the feature line, but not along the line.
      Vec3<double> const& line = level.orientationConstraints[i];
      // The part of e along the line can be removed this way only because `line` has unit length.
      // For line = (1, 0, 0), e = (3, 2, 0) and c = 1, the point moves by (0, 2, 0).
      Vec3<double> const e = level.positionConstraints[i] - sum;
      sum = ontoPlane(sum + (e - line * line.dot(e)) * c, p, n);
    }
    if (weight > 0) result[i] = lattice.round(p);
  }
  level.fieldPositions = std::move(result);
}

}  // namespace

// Gives all levels new start values and drops the results of the last run. The constraints are
// kept unless the edge length or the type they were computed for has changed.
void InstantMesh::resetSolution() {
  for (HierarchyLevel& level : m_hierarchy) {
    initRandomTangents(level.fieldOrientations, level.normals);
    initRandomPositions(level.fieldPositions, level.points, level.normals);
  }
  if (m_constraintEdgeLength != m_targetEdgeLength || m_constraintType != m_optimizationType) {
    propagateConstraints();
  }
  m_resultMesh.reset();
  m_cornerTexCoords.clear();
  m_splitPoints.clear();
  m_splitPointIds.clear();
  m_missedSplitPoints.clear();
  m_associatedPoints = {};
}

// Uses no random numbers: the same normals give the same directions.
void InstantMesh::initRandomTangents(std::vector<Vec3<double>>& q,
                                     std::vector<Vec3<double>> const& n) const {
  q.resize(n.size());
  for (std::size_t i = 0; i < n.size(); ++i) {
    Vec3<double> const m = normalized(n[i]);
    // Both vectors are at right angles to m. The choice avoids a zero vector: for m = (0, 1, 0)
    // the first would be (0, 0, 0), while the second is (0, 0, -1).
    Vec3<double> const t =
        std::abs(m.x) >= std::abs(m.y) ? Vec3<double>(-m.z, 0, m.x) : Vec3<double>(0, m.z, -m.y);
    q[i] = m.cross(normalized(t));
  }
}

void InstantMesh::initRandomPositions(std::vector<Vec3<double>>& o,
                                      std::vector<Vec3<double>> const& p,
                                      std::vector<Vec3<double>> const& n) const {
  // Each vertex starts as its own lattice point. There must be at least as many points as normals.
  o.assign(p.begin(), p.begin() + static_cast<std::ptrdiff_t>(n.size()));
}

void InstantMesh::optimizeOrientations() {
  std::size_t number = m_hierarchy.size();
  for (auto level = m_hierarchy.rbegin(); level != m_hierarchy.rend(); ++level, --number) {
    tell(2, "optimizing orientations of level %1", number);
    for (int i = 0; i < m_numLevelIterationsOrient; ++i) optimize_orientations(*level);
    auto const finer = std::next(level);
    // Overwrites the start values of the finer level, so its sweeps begin with the smoothed coarse
    // field.
    if (finer != m_hierarchy.rend()) propagateOrientationFieldToLowerLevel(*level, *finer);
  }
  // The coarse levels now get directions derived from the finished finest level.
  // `optimizePositions` reads them on each level it sweeps, so it must run after this.
  propagateOrientationFields();
}

void InstantMesh::optimizePositions() {
  std::size_t number = m_hierarchy.size();
  for (auto level = m_hierarchy.rbegin(); level != m_hierarchy.rend(); ++level, --number) {
    // Where the vertices are as far apart as the lattice points or farther, the level isn't swept.
    // With a target length of 2, levels of scale 0.5 and 1 are swept, those of scale 2 and 4 are
    // not. Their positions are still handed down.
    if (m_targetEdgeLength > level->scale) {
      tell(2, "optimizing positions of level %1", number);
      for (int i = 0; i < m_numLevelIterationsPos; ++i) optimize_positions(*level);
    }
    auto const finer = std::next(level);
    if (finer != m_hierarchy.rend()) propagatePositionFieldToLowerLevel(*level, *finer);
  }
  computeTexCoords();
}

void InstantMesh::optimize_orientations(HierarchyLevel& level) {
  symmetry::withOrientationSymmetry(m_optimizationType,
                                    [&](auto n) { sweepOrientations<n>(level); });
}

void InstantMesh::optimize_positions(HierarchyLevel& level) {
  symmetry::withLatticeSymmetry(m_optimizationType, [&](auto n) {
    sweepPositions<n>(level, m_targetEdgeLength, m_inverseTargetEdgeLength);
  });
}

void InstantMesh::propagateOrientationFieldToLowerLevel(HierarchyLevel const& coarse,
                                                        HierarchyLevel& fine) {
  for (std::size_t k = 0; k < coarse.fieldOrientations.size(); ++k) {
    for (unsigned int const f : {fine.mergePairs[k].x, fine.mergePairs[k].y}) {
      if (f == NO_ID) continue;
      // Both merged vertices get the same direction, each projected onto its own tangent plane.
      fine.fieldOrientations[f] = ontoPlane(coarse.fieldOrientations[k], fine.normals[f]);
    }
  }
}

void InstantMesh::propagatePositionFieldToLowerLevel(HierarchyLevel const& coarse,
                                                     HierarchyLevel& fine) {
  for (std::size_t k = 0; k < coarse.fieldPositions.size(); ++k) {
    for (unsigned int const f : {fine.mergePairs[k].x, fine.mergePairs[k].y}) {
      if (f == NO_ID) continue;
      fine.fieldPositions[f] = ontoPlane(coarse.fieldPositions[k], fine.points[f], fine.normals[f]);
    }
  }
}

// Runs from fine to coarse, the opposite way to the smoothing, and overwrites the coarse
// directions. They must already have their full size.
void InstantMesh::propagateOrientationFields() {
  if (m_hierarchy.empty()) return;
  for (auto fine = m_hierarchy.begin(), coarse = std::next(fine); coarse != m_hierarchy.end();
       fine = coarse++) {
    std::vector<Vec3<double>> const &q = fine->fieldOrientations, &normals = fine->normals;
    for (std::size_t k = 0; k < coarse->points.size(); ++k) {
      unsigned int const f0 = fine->mergePairs[k].x, f1 = fine->mergePairs[k].y;
      // A vertex that was merged with no other passes its direction on alone.
      Vec3<double> sum = q[f0];
      if (f1 != NO_ID) {
        symmetry::withOrientationSymmetry(m_optimizationType, [&](auto n) {
          auto const [a, b] =
              symmetry::matchOrientations<n>(q[f0], normals[f0], q[f1], normals[f1]);
          // The sum needs no halving, because it is normalized below.
          sum = a + b;
        });
      }
      coarse->fieldOrientations[k] = normalized(ontoPlane(sum, coarse->normals[k]));
    }
  }
}

}  // namespace pxg::geometry
