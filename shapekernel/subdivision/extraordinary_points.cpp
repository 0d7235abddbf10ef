// Computes the split points around extraordinary vertices. A split point is the point at which the
// next refinement splits a triangle. An extraordinary vertex is a point inside the surface at which
// other than six triangles meet.
//
// Each such vertex has a sequence of rings. The first ring contains its neighbours. Each further
// ring contains the split points of the triangles between the vertex and the ring before. These
// rings come closer to the vertex with each step. The first two rings are created at the start and
// always stay. Each further one is created when the first triangle needs a point of it, and removed
// when no triangle needs it any more.

#include <cmath>
#include <numbers>

#include "shapekernel/subdivision/sqrt3_mesh.h"

namespace pxg::geometry {

namespace {

/// The largest valence for which new points are computed with a table of weights. For larger ones,
/// sums over the whole ring are faster.
constexpr unsigned int MAX_TABLE_VALENCE = 64;

double shrinkage(unsigned int valence) { return 2 * std::cos(std::numbers::pi / valence) / 3; }

/// Each point of the next ring is a weighted sum of the vertex and all points of the ring before.
/// Returns the weight of point i of the ring before, for the new point that lies between the points
/// 0 and 1.
double ringWeight(unsigned int valence, unsigned int i) {
  // The general formula doesn't hold for only three points.
  if (valence == 3) return i == 2 ? -5.0 / 27 : 4.0 / 27;
  double const a = shrinkage(valence);
  double const angle = (2.0 * i - 1) * std::numbers::pi / valence;
  return (2 * a * std::cos(angle) + a * a + 2 * a * a * std::cos(2 * angle)) / valence;
}

double centerWeight(unsigned int valence) { return 1 - shrinkage(valence) * shrinkage(valence); }

}  // namespace

void Sqrt3Mesh::computeExtraOrdinaryWeights(int n) {
  int const end = std::min(n, static_cast<int>(MAX_TABLE_VALENCE)) + 1;
  int const begin = std::max(static_cast<int>(m_weights.size()), 3);
  if (end <= begin) return;
  m_weights.resize(end);
  for (int valence = begin; valence < end; ++valence) {
    std::vector<float>& row = m_weights[valence];
    for (int i = 0; i < valence; ++i) row.push_back(static_cast<float>(ringWeight(valence, i)));
    row.push_back(static_cast<float>(centerWeight(valence)));
  }
}

Vec3<float> Sqrt3Mesh::computeExtraStencilPoint(unsigned int v, unsigned int group, unsigned int c,
                                                unsigned int h) {
  ExtraStencil const& ring = m_ringGroups[group][h];
  return computeRing(v, ring)[ring.offset(c) % ring.size()];
}

/// Computes the positions of the next ring around the vertex v from the ring `before`. Point i of
/// the next ring lies between the points i and i + 1 of `before`.
std::vector<Vec3<float>> Sqrt3Mesh::computeRing(unsigned int v, ExtraStencil const& before) const {
  unsigned int const n = before.size();
  Vec3<float> const center = (*m_positions)[v];
  std::vector<Vec3<float>> points(n);
  if (n <= MAX_TABLE_VALENCE) {
    std::vector<float> const& weights = m_weights[n];
    for (unsigned int i = 0; i < n; ++i) {
      Vec3<float> sum = center * weights[n];
      for (unsigned int k = 0; k < n; ++k) sum += (*m_positions)[before(i, k)] * weights[k];
      points[i] = sum;
    }
    return points;
  }

  // The weights are a constant plus two cosine terms. So each new point can be computed from five
  // sums over the ring.
  double const step = 2 * std::numbers::pi / n;
  Vec3<double> sum, cos1, sin1, cos2, sin2;
  for (unsigned int i = 0; i < n; ++i) {
    Vec3<double> const p((*m_positions)[before[i]]);
    sum += p;
    cos1 += p * std::cos(i * step);
    sin1 += p * std::sin(i * step);
    cos2 += p * std::cos(2 * i * step);
    sin2 += p * std::sin(2 * i * step);
  }
  double const a = shrinkage(n);
  for (unsigned int i = 0; i < n; ++i) {
    double const angle = (i + 0.5) * step;
    Vec3<double> const ringPart =
        sum * (a * a) + (cos1 * std::cos(angle) + sin1 * std::sin(angle)) * (2 * a) +
        (cos2 * std::cos(2 * angle) + sin2 * std::sin(2 * angle)) * (2 * a * a);
    points[i] = Vec3<float>(Vec3<double>(center) * centerWeight(n) + ringPart / double(n));
  }
  return points;
}

/// Calls f with each point of the ring `before` that lists point i of the next ring in its
/// stencilBackRefs().
///
/// Normally all points of the ring `before` list point i, because it is computed from all of them.
/// In a ring of more than MAX_TABLE_VALENCE points, only the two points nearest to point i list it.
/// Otherwise the memory for the lists would grow with the square of the ring's size.
template <typename F>
void Sqrt3Mesh::forEachListOfRingPoint(ExtraStencil const& before, unsigned int i, F f) const {
  unsigned int const count = before.size() > MAX_TABLE_VALENCE ? 2 : before.size();
  for (unsigned int k = 0; k < count; ++k) f(before(i, k));
}

void Sqrt3Mesh::createExtraStencil(unsigned int v, unsigned int group, unsigned int h) {
  ExtraStencil const& before = m_ringGroups[group][h - 1];
  ExtraStencil& ring = m_ringGroups[group][h];
  std::vector<Vec3<float>> const points = computeRing(v, before);
  ring.init(before.size());
  for (unsigned int i = 0; i < ring.size(); ++i) {
    ring[i] = addPoint(points[i]);
    forEachListOfRingPoint(before, i,
                           [&](unsigned int p) { addPointToStencilBackRefs(p, ring[i]); });
  }
  ring.sortPlaces();
}

unsigned int Sqrt3Mesh::updateExtraStencil(unsigned int v, unsigned int group, unsigned int h) {
  ExtraStencil const& ring = m_ringGroups[group][h];
  std::vector<Vec3<float>> const points = computeRing(v, m_ringGroups[group][h - 1]);
  unsigned int count = 0;
  for (unsigned int i = 0; i < ring.size(); ++i) {
    if (!edgesFrom(ring[i]).empty()) continue;
    setPoint(ring[i], points[i]);
    ++count;
  }
  return count;
}

/// Finds the extraordinary vertices and creates the first two rings around each of them: its
/// neighbours, and the split points of its triangles.
void Sqrt3Mesh::createFirstRings() {
  unsigned int highestValence = 0;
  m_edgeLists->forEachUsed([&](unsigned int p) {
    unsigned int const valence = m_edgeLists->size(p);
    if (valence < 3 || valence == 6 || !regularPoint(p)) return;
    highestValence = std::max(highestValence, valence);
    setStencilSize(p, EXTRAORDINARY);
    stencilPoint(p, 1) = static_cast<unsigned int>(m_ringCenters.size());
    m_ringCenters.push_back(p);
  });
  computeExtraOrdinaryWeights(static_cast<int>(highestValence));

  m_ringGroups.resize(m_ringCenters.size());
  for (unsigned int g = 0; g < m_ringGroups.size(); ++g) {
    unsigned int const v = m_ringCenters[g];
    ExtraStencil neighbors;
    neighbors.init(m_edgeLists->size(v));
    unsigned int e = edgesFrom(v)[0];
    for (unsigned int i = 0; i < neighbors.size(); ++i) {
      neighbors[i] = end(e);
      e = across(edge::prev(e));
    }
    neighbors.sortPlaces();
    ExtraStencil ring;
    ring.init(neighbors.size());
    std::vector<Vec3<float>> const points = computeRing(v, neighbors);
    for (unsigned int i = 0; i < ring.size(); ++i) ring[i] = addPoint(points[i]);
    m_ringGroups[g].push_back(std::move(neighbors));
    m_ringGroups[g].push_back(std::move(ring));
  }
  mergeSharedRingPoints();
  for (std::vector<ExtraStencil>& rings : m_ringGroups) rings[1].sortPlaces();
}

/// Finds the split point of an original triangle. Each extraordinary corner of the triangle has a
/// ring of split points around it. Returns the position of the triangle's split point in each of
/// these rings.
Sqrt3Mesh::SharedPositions Sqrt3Mesh::findSharedPositions(Vec3<unsigned int> const& corners) const {
  SharedPositions positions;
  for (unsigned int k = 0; k < 3; ++k) {
    unsigned int const group = extraStencilIndex(corners[k]);
    if (group == NO_ID) continue;
    positions.push_back({group, m_ringGroups[group][0].offset(corners[(k + 1) % 3])});
  }
  return positions;
}

/// Gives each triangle with several extraordinary corners a single split point. The ring around
/// each of these corners has a split point of its own for the triangle. All of them are replaced by
/// the point in their middle.
void Sqrt3Mesh::mergeSharedRingPoints() {
  if (m_ringGroups.empty()) return;
  m_corners->forEachUsed([&](unsigned int t) {
    SharedPositions const positions = findSharedPositions((*m_corners)[t]);
    if (positions.size() < 2) return;
    Vec3<float> sum;
    for (auto const& [group, index] : positions) {
      unsigned int const p = std::as_const(m_ringGroups)[group][1][index];
      sum += (*m_positions)[p];
      removePoint(p);
    }
    unsigned int const shared = addPoint(sum / static_cast<float>(positions.size()));
    for (auto const& [group, index] : positions) m_ringGroups[group][1][index] = shared;
  });
}

/// Finds the split point of a triangle in the rings around an extraordinary corner. The triangle
/// must have an even level. If the split point is in no ring, the `group` of the result is NO_ID.
Sqrt3Mesh::RingPosition Sqrt3Mesh::findRingPosition(unsigned int t) const {
  if (m_ringGroups.empty()) return {};
  Vec3<unsigned int> const& corners = (*m_corners)[t];
  for (unsigned int k = 0; k < 3; ++k) {
    // Skips corners with a higher id than the last extraordinary vertex, because they can't be
    // extraordinary. This quick test avoids reading the records of most points.
    if (corners[k] > m_ringCenters.back()) continue;
    unsigned int const group = extraStencilIndex(corners[k]);
    if (group == NO_ID) continue;
    unsigned int const before = triangleLevel(t) / 2;
    if (before >= m_ringGroups[group].size()) return {};
    unsigned int const index = m_ringGroups[group][before].offset(corners[(k + 1) % 3]);
    if (index == NO_ID) return {};
    return {corners[k], group, before + 1, index};
  }
  return {};
}

unsigned int Sqrt3Mesh::takeRingPoint(RingPosition const& at) {
  std::vector<ExtraStencil>& rings = m_ringGroups[at.group];
  if (rings.size() == at.ring) {
    rings.emplace_back();
    createExtraStencil(at.vertex, at.group, at.ring);
  }
  rings[at.ring].addRef();
  unsigned int const p = std::as_const(rings)[at.ring][at.index];
  if (stencilSize(p) != NO_STENCIL) return p;

  ExtraStencil const& before = rings[at.ring - 1];
  unsigned int const record[] = {at.vertex, before(at.index, 0), before(at.index, 1)};
  setStencilSize(p, RING);
  for (unsigned int i = 0; i < RING; ++i) {
    stencilPoint(p, i) = record[i];
    addPointToStencilBackRefs(record[i], p);
  }
  return p;
}

/// Ends the use of `point` as the split point of a triangle. The point lies in a ring around an
/// extraordinary vertex, at which other than six triangles meet. If no triangle uses the last ring
/// around this vertex any more, deletes that ring, then the one before it if that isn't used
/// either, and so on. The first two rings always stay.
void Sqrt3Mesh::leaveRing(unsigned int t, unsigned int point) {
  removePointFromStencilBackRefs(point);
  setStencilSize(point, NO_STENCIL);
  RingPosition const at = findRingPosition(t);
  if (at.group == NO_ID || at.ring >= m_ringGroups[at.group].size()) return;
  std::vector<ExtraStencil>& rings = m_ringGroups[at.group];
  rings[at.ring].removeRef();
  while (rings.size() > 2 && !rings.back().isUsed()) {
    ExtraStencil const& ring = rings.back();
    for (unsigned int i = ring.size(); i-- > 0;) {
      forEachListOfRingPoint(rings[rings.size() - 2], i,
                             [&](unsigned int p) { leaveStencilList(p, ring[i]); });
      dropSplitPoint(ring[i]);
    }
    rings.pop_back();
  }
}

unsigned int Sqrt3Mesh::recomputeIrregularSplitPoints() {
  std::vector<std::vector<Vec3<float>>> points(m_ringGroups.size());
  for (unsigned int g = 0; g < m_ringGroups.size(); ++g) {
    points[g] = computeRing(m_ringCenters[g], m_ringGroups[g][0]);
  }
  for (unsigned int g = 0; g < m_ringGroups.size(); ++g) {
    ExtraStencil const& neighbors = m_ringGroups[g][0];
    for (unsigned int i = 0; i < neighbors.size(); ++i) {
      SharedPositions const positions =
          findSharedPositions({m_ringCenters[g], neighbors(i, 0), neighbors(i, 1)});
      if (positions.size() < 2) continue;
      Vec3<float> sum;
      for (auto const& [group, index] : positions) sum += points[group][index];
      sum /= static_cast<float>(positions.size());
      for (auto const& [group, index] : positions) points[group][index] = sum;
    }
  }

  unsigned int count = 0;
  for (unsigned int g = 0; g < m_ringGroups.size(); ++g) {
    ExtraStencil const& ring = m_ringGroups[g][1];
    for (unsigned int i = 0; i < ring.size(); ++i) {
      if (!edgesFrom(ring[i]).empty()) continue;
      setPoint(ring[i], points[g][i]);
      ++count;
    }
    for (unsigned int h = 2; h < m_ringGroups[g].size(); ++h) {
      count += updateExtraStencil(m_ringCenters[g], g, h);
    }
  }
  return count;
}

}  // namespace pxg::geometry
