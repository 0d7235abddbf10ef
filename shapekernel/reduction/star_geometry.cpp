// Measures the triangles around a point, and those that would remain after moving the point into
// one of its neighbours.

#include "shapekernel/reduction/star_geometry.h"

#include "shapekernel/mesh/fan_iterator.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

using math::NumberPair;
using VecPair = VectorArray::VecPair;

// Walks the triangle fan once to list the neighbours, copies that list behind itself, then
// measures in steps that stop at the first failure. After a false result the members are only
// partly filled for this point, so no target may be set and no collapse measured from them.
bool StarGeometry::gatherRing(unsigned int point) {
  m_mesh = m_reducer->m_current;
  m_point = point;
  // setTarget() skips measuring when covers(index) holds, and an index says nothing about the
  // point it belongs to. Without this call, stars left from the previous point could be taken for
  // those of this one.
  m_reducedStars.clear();
  Topology const& topology = m_mesh->topology;

  // edgesFrom() counts all triangles of the point, but the walk below only visits one fan. When the
  // two numbers differ, the point is non-manifold and the function returns false.
  unsigned int const numTriangles = topology.edgesFrom(point).size();
  // A closed fan has as many neighbours as triangles, an open one has one more. With 4 triangles
  // that gives 4 neighbours inside the mesh and 5 at a border.
  m_ringSize = numTriangles + m_isBoundary;
  m_shape.resize(m_ringSize);
  // These lists only grow, so they can be longer than the current ring and hold old entries at the
  // end. Loops must be bounded by m_ringSize, not by size().
  if (m_neighbors.size() < 2 * m_ringSize) {
    m_neighbors.resize(2 * m_ringSize);
    m_apexes.resize(2 * m_ringSize);
  }
  unsigned int numMet = 0;
  FanWalk walk(topology, point);
  for (; !walk.stop(); walk.next()) {
    m_neighbors[numMet].edge = walk.edge();
    __builtin_prefetch(&m_mesh->costs[walk.edge()]);
    m_mesh->associatedPoints.prefetch(edge::triangle(walk.edge()));
    m_neighbors[numMet++].id = topology.end(walk.edge());
  }
  // The test for zero also protects the border case below, which reads entry numMet - 1.
  if (numMet == 0 || numMet != numTriangles) return false;
  if (m_isBoundary) {
    // No edge leaves the point towards the last neighbour of an open fan. The edge that arrives
    // from there closes the last triangle, so it is stored instead, and its start is the
    // neighbour.
    unsigned int const arriving = edge::prev(m_neighbors[numMet - 1].edge);
    m_neighbors[numMet].edge = arriving;
    m_neighbors[numMet].id = topology.start(arriving);
  } else if (walk.edge() != m_neighbors[0].edge) {
    // Inside the mesh the walk must come back to the edge it began with. Otherwise the fan is open
    // and the ring size computed above would be wrong.
    return false;
  }

  // The second copy lets a reader start at any target and go on without wrapping the index. In a
  // ring of 5 with target 3, entries 3 to 7 are the neighbours 3, 4, 0, 1, 2.
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    if (!m_mesh->isPoint(m_neighbors[i].id)) return false;
    m_neighbors[m_ringSize + i] = m_neighbors[i];
  }
  // Reads both copies of the ring, so it has to follow the loop above.
  if (m_mesh->normals || m_mesh->limitsCurvature) getAttributes();
  // The order matters: measureTriangles() needs the apexes from findApexes() and the scaled
  // positions, origin and scale from measureRing().
  return findApexes(numTriangles) && measureRing() && measureTriangles();
}

void StarGeometry::getAttributes() {
  m_attributes.resize(2 * m_ringSize);
  for (unsigned int i = 0; i < 2 * m_ringSize; ++i) {
    Attributes& attributes = m_attributes[i];
    unsigned int const edge = m_neighbors[i].edge, next = edge::next(edge);
    if (m_mesh->limitsCurvature) attributes.meanCurvature = meanCurvature(m_neighbors[i].id);
    if (!m_mesh->normals) continue;
    // A normal index belongs to the corner where its edge starts. For an edge that leaves the
    // point, the neighbour's corner is therefore that of the next edge. For the arriving edge of
    // the last border neighbour the two corners swap.
    bool const leaves = m_mesh->topology.start(edge) == m_point;
    attributes.normal = m_mesh->normals[m_mesh->normalIds[leaves ? next : edge]];
    attributes.pointNormal = m_mesh->normals[m_mesh->normalIds[leaves ? edge : next]];
  }
}

bool StarGeometry::measureRing() {
  Vec const origin(m_mesh->points[m_point]);
  VectorArray& positions = m_shape.positions;
  auto const positionAt = [&](unsigned int i) { return Vec(m_mesh->points[m_neighbors[i].id]); };
  NumberPair longest = 0;
  // With an odd ring the last pair reads one entry too far, which is the copy of the first
  // neighbour. It can't change the longest length.
  for (unsigned int i = 0; i < m_ringSize; i += 2) {
    VecPair const position =
        VectorArray::pairOf(positionAt(i), positionAt(i + 1)) - VecPair(origin);
    NumberPair const length = sqrt(position.squaredLength());
    positions.setPair(i, position);
    length.store(&m_shape.lengths[i]);
    longest = max(longest, length);
  }
  double const unit = std::max(longest[0], longest[1]);
  if (!std::isfinite(unit)) return false;
  m_origin = origin;
  // If all neighbours lie exactly at the point, a scale of 1 avoids dividing by zero. Otherwise a
  // longest edge of 4 gives the scale 0.25, and an edge of length 2 is stored as 0.5.
  m_scale = unit > 0 ? 1 / unit : 1;
  for (unsigned int i = 0; i < m_ringSize; i += 2) {
    positions.setPair(i, positions.pair(i) * m_scale);
    (NumberPair(&m_shape.lengths[i]) * m_scale).store(&m_shape.lengths[i]);
  }
  return true;
}

bool StarGeometry::findApexes(unsigned int numTriangles) {
  Topology const& topology = m_mesh->topology;
  m_shape.numOuter = 0;
  for (unsigned int i = 0; i < m_ringSize; ++i) {
    // The edge after the one to the neighbour lies opposite to the point, and its counterpart
    // belongs to the outer triangle. The last neighbour of a border point starts no triangle, so
    // it is treated as having nothing beyond.
    unsigned int const outer =
        i < numTriangles ? topology.neighbor(edge::next(m_neighbors[i].edge)) : NEIGHBOR_BOUNDARY;
    m_apexes[i] = m_neighbors[i].id;
    if (edge::isEdge(outer)) {
      m_apexes[i] = topology.start(edge::prev(outer));
      if (!m_mesh->isPoint(m_apexes[i])) return false;
      ++m_shape.numOuter;
    }
  }
  // Points are read in pairs. With an odd number of them, the last pair continues with the first
  // point.
  m_apexes[m_ringSize] = m_apexes[0];
  return true;
}

// Handles two triangles per step, each spanned by a neighbour and the one after it. At a border
// the last entry spans the gap between the last and the first neighbour. It is no real triangle,
// so methods that sum over the star must stop before it.
bool StarGeometry::measureTriangles() {
  auto const apexAt = [&](unsigned int i) { return Vec(m_mesh->points[m_apexes[i]]); };
  auto const hasApex = [&](unsigned int i) { return m_apexes[i] != m_neighbors[i].id ? 1. : 0.; };
  VecPair const first = m_shape.positions.pair(0);
  VecPair position = first;
  NumberPair numKnown = 0;
  for (unsigned int i = 0; i < m_ringSize; i += 2) {
    VecPair const next = i + 2 < m_ringSize ? m_shape.positions.pair(i + 2) : first;
    // The second corners are the first corners shifted by one: for the pair (0, 1) these are the
    // neighbours 1 and 2. In the last pair of an odd ring, `position` already ends with neighbour
    // 0, so `next` itself is the shifted pair.
    VecPair const beside = i + 1 < m_ringSize ? VectorArray::between(position, next) : next;
    VecPair const link = beside - position, inner = position.cross(beside);
    NumberPair const area = sqrt(inner.squaredLength());
    VecPair const side =
        (VectorArray::pairOf(apexAt(i), apexAt(i + 1)) - VecPair(m_origin)) * m_scale - position;
    NumberPair const linkLength = sqrt(link.squaredLength());
    // The operand order gives the outer normal the same orientation as the inner one. With
    // neighbours (1, 0) and (0, 1) and apex (1, 1), both cross products have z = 1, so a flat
    // surface yields a cosine of 1.
    VecPair const cross = side.cross(link);
    NumberPair const size = sqrt(cross.squaredLength());
    // Both sides of the comparison are products of two lengths, so the test depends on the shape
    // of the triangle and not on its size.
    NumberPair const least = FLAT * max(linkLength * linkLength, side.squaredLength());
    NumberPair const isKnown =
        ifLess(least, size, ifLess(size, std::numeric_limits<double>::infinity(), 1, 0), 0);
    NumberPair const hasOuter(hasApex(i), hasApex(i + 1));
    numKnown = numKnown + isKnown * hasOuter;

    // A triangle without area gets a zero normal instead of a division by zero. Readers must check
    // the area before they use an angle from it.
    VecPair const normal = inner * ifLess(0, area, 1 / area, 0);
    VecPair const outerNormal = cross * ifLess(0, isKnown, 1 / size, 0);
    NumberPair const length(&m_shape.lengths[i]);
    for (unsigned int const j : {i, m_ringSize + i}) {
      m_shape.positions.setPair(j, position);
      length.store(&m_shape.lengths[j]);
      m_shape.normals.setPair(j, normal);
      area.store(&m_shape.areas[j]);
      linkLength.store(&m_shape.linkLengths[j]);
      m_shape.outerNormals.setPair(j, outerNormal);
      hasOuter.store(&m_shape.hasOuter[j]);
    }
    position = next;
  }
  // Returns false when a triangle beyond the neighbours has no usable normal, because the angles
  // between it and the new triangles would be unknown.
  //
  // Triangles were counted in pairs. With an odd number of them, the last pair contains the first
  // triangle again, so that it was counted twice.
  double const numTwice = m_ringSize % 2 == 1 ? hasApex(0) : 0;
  return numKnown[0] + numKnown[1] == m_shape.numOuter + numTwice;
}

void StarGeometry::setTargetOf(unsigned int edge) {
  // Most calls ask for the current target again, so that one is tested first.
  if (m_target < m_ringSize && m_neighbors[m_target].edge == edge) return setTarget(m_target);
  unsigned int index = 0;
  while (m_neighbors[index].edge != edge) ++index;
  setTarget(index);
}

// Reads the entries after the target without wrapping, so m_target + numPoints must stay below
// twice the ring size.
bool StarGeometry::normalsFit(unsigned int numPoints) const {
  if (!m_mesh->normals) return true;
  ReduceData const& data = *m_reducer->m_data;
  Attributes const* const ring = &m_attributes[m_target];
  Vec const target(ring->normal), point(ring->pointNormal);
  for (unsigned int i = 1; i <= numPoints; ++i) {
    Vec const normal(ring[i].normal);
    // Rounding can push a dot product slightly above 1. The root below could then be NaN, and
    // comparisons with NaN would let the collapse pass.
    double const after = std::clamp(target.dot(normal), -1.0, 1.0);
    double const before = std::clamp(point.dot(normal), -1.0, 1.0);
    // The cosine of the difference between the angles before and after the collapse.
    double const change = after * before + std::sqrt((1 - after * after) * (1 - before * before));
    // The limits are cosines, so a smaller value means a larger angle. With 30 degrees before and
    // 75 after, `change` is the cosine of 45 degrees, about 0.707.
    if (static_cast<float>(change) < data.getMaxNormalDeviationDiffCos() ||
        static_cast<float>(after) < data.getMaxNormalDeviationCos()) {
      return false;
    }
  }
  return true;
}

bool StarGeometry::curvaturesFit(unsigned int numPoints) const {
  if (!m_mesh->limitsCurvature) return true;
  Attributes const* const ring = &m_attributes[m_target];
  float const most = m_reducer->m_data->getMaxCurvatureDiff();
  for (unsigned int i = 1; i <= numPoints; ++i) {
    // Written as a negated comparison so that NaN is rejected too. A difference equal to the limit
    // also fails.
    if (!(std::abs(ring->meanCurvature - ring[i].meanCurvature) < most)) return false;
  }
  return true;
}

float StarGeometry::curvatureDifference() const {
  if (!m_mesh->limitsCurvature) return 0;
  return std::abs(meanCurvature(m_point) - m_attributes[m_target].meanCurvature);
}

bool StarGeometry::computeReducedCommonStuff() {
  ReduceData const& data = *m_reducer->m_data;
  double const distortion = m_reducedStars.distortion(m_target);
  // This has to be tested separately, because the roundness test below is skipped when neither
  // weight costs nor a roundness limit are in use.
  if (distortion == std::numeric_limits<double>::infinity()) return false;
  m_maxDistortion = 1;
  if (data.areWeightCostsAllowed() ||
      data.getMaxRoundnessDistortion() < std::numeric_limits<float>::max()) {
    m_maxDistortion = static_cast<float>(distortion);
    if (!(m_maxDistortion < data.getMaxRoundnessDistortion())) return false;
  }
  return m_reducedStars.innerCosine(m_target) > m_reducer->m_minDihedralCos;
}

bool StarGeometry::checkDihedralAngles() {
  // On failure m_averageDihedralAngle keeps its earlier value, so it may only be read after a true
  // result.
  if (!(m_reducedStars.outerCosine(m_target) > m_reducer->m_minDihedralCos)) return false;
  m_averageDihedralAngle = static_cast<float>(m_reducedStar.averageAngle());
  return true;
}

// Averages the angles at the outer edges and between successive triangles. It needs gatherRing()
// but no target. With all outer triangles present and no flat ones, a closed fan of 6 gives 12
// angles, a border fan of 3 gives 3 + 2 = 5.
float StarGeometry::computeAverageDihedralAngle() const {
  unsigned int const numTriangles = m_isBoundary ? m_ringSize - 1 : m_ringSize;
  double sum = 0, count = 0;
  for (unsigned int i = 0; i < numTriangles; i += 2) {
    VecPair const normal = m_shape.normals.pair(i), next = m_shape.normals.pair(i + 1);
    // Leaves out the angles at triangles without area, because these have no normal.
    NumberPair const counts = ifLess(0, NumberPair(&m_shape.areas[i]), 1, 0);
    NumberPair const outerCounts = counts * NumberPair(&m_shape.hasOuter[i]);
    NumberPair const nextCounts = ifLess(0, NumberPair(&m_shape.areas[i + 1]), counts, 0);
    NumberPair const outerAngles =
        dihedralAngle(normal.dot(m_shape.outerNormals.pair(i))) * outerCounts;
    NumberPair const nextAngles = dihedralAngle(normal.dot(next)) * nextCounts;
    for (unsigned int j = 0; j < 2 && i + j < numTriangles; ++j) {
      sum += outerAngles[j];
      count += outerCounts[j];
      // The last triangle at a border has no successor. In a closed fan, its successor is the
      // first triangle, read from the second copy.
      if (m_isBoundary && i + j + 1 == numTriangles) break;
      sum += nextAngles[j];
      count += nextCounts[j];
    }
  }
  return static_cast<float>(count == 0 ? std::numbers::pi : sum / count);
}

float StarGeometry::computeMaxDistortion() const {
  unsigned int const numTriangles = m_isBoundary ? m_ringSize - 1 : m_ringSize;
  // Starting at 1 makes 1 the smallest possible result.
  NumberPair most = 1;
  for (unsigned int i = 0; i < numTriangles; i += 2) {
    NumberPair const a(&m_shape.lengths[i]), b(&m_shape.lengths[i + 1]), c(&m_shape.linkLengths[i]);
    NumberPair const area(&m_shape.areas[i]);
    NumberPair const distortion = distortionOf(max(max(a, b), c), a + b + c, area, 1 / area);
    // Triangles are measured in pairs. With an odd number of them, the second value of the last
    // pair is ignored.
    most = max(most, i + 1 < numTriangles ? distortion : NumberPair(distortion[0]));
  }
  return static_cast<float>(std::max(most[0], most[1]));
}

float StarGeometry::meanCurvature(unsigned int const& point) const {
  return m_reducer->meanCurvature(point);
}

}  // namespace pxg::geometry
