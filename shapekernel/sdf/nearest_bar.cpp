/*
 * Finds the bar nearest to a position, where a bar is a cone or cylinder with round ends. The
 * constructor of NearestBar sorts the finite bars of a BarSet into hierarchies of bounding boxes.
 * A search then measures bars in one hierarchy after the other, and each smaller distance shrinks
 * the reach within which further boxes matter.
 */
#include "shapekernel/sdf/nearest_bar.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace pxg::geometry {

namespace {

/// The projection of a position onto the axis of a bar. Its parameter t is 0 at nodeA and 1 at
/// nodeB. distance is the distance from the position to the projection or, when t is below 0 or
/// above 1, to the nearer end of the bar.
struct OnAxis {
  float t, distance;

  OnAxis(Bar const& bar, Vec3<float> const& position) {
    Vec3<float> const fromStart = position - bar.nodeA;
    t = bar.sqrLength > 0 ? fromStart.dot(bar.axis) / bar.sqrLength : 0;
    Vec3<float> const toNearest = t <= 0   ? fromStart
                                  : t >= 1 ? position - bar.nodeB
                                           : fromStart - bar.axis * t;
    distance = toNearest.length();
  }
};

}  // namespace

Bar::Bar(Vec3<float> const& a, float radiusAtA, Vec3<float> const& b, float radiusAtB)
    : nodeA(a),
      radiusA(radiusAtA),
      nodeB(b),
      radiusB(radiusAtB),
      axis(b - a),
      sqrLength(axis.squaredLength()) {
  float const growth = radiusB - radiusA;
  cosSlope = std::sqrt(sqrLength / (sqrLength + growth * growth));
  // A bar without length gives 0 / 0 or a cosSlope of 0. With these values it acts as a sphere
  // around nodeA, because t stays 0.
  if (!(cosSlope > 0)) {
    sqrLength = 0;
    cosSlope = 1;
  }
}

bool Bar::isFinite() const {
  // 0 times an infinite or undefined number is undefined, so one comparison checks all values.
  float const sum = nodeA.x + nodeA.y + nodeA.z + nodeB.x + nodeB.y + nodeB.z;
  return (sum + radiusA + radiusB) * 0 == 0;
}

float Bar::distanceToCone(Vec3<float> const& position) const {
  auto const [t, distance] = OnAxis(*this, position);
  if (t <= 0) return distance - radiusA;
  if (t >= 1) return distance - radiusB;
  // The factor turns the gap square to the axis into the distance to the slanted surface. For
  // length 4 and radii 1 and 4, cosSlope is 4 / 5; 5 away from the middle of the axis, the result
  // is (5 - 2.5) * 0.8 = 2.
  return (distance - ((1 - t) * radiusA + t * radiusB)) * cosSlope;
}

float Bar::distanceToCylinder(Vec3<float> const& position) const {
  return OnAxis(*this, position).distance - radiusA;
}

void BarSet::add(Bar const& bar) {
  bars.push_back(bar);
  // An invalid bar stays in the list, so that the indices of later bars don't shift, but it must
  // not affect the range of radii.
  if (!bar.isFinite()) return;
  minRadius = std::min({minRadius, bar.radiusA, bar.radiusB});
  maxRadius = std::max({maxRadius, bar.radiusA, bar.radiusB});
}

void BarBVH::add(Bar const& bar, unsigned int index) {
  BoundingBox<Vec3<float>> box;
  auto const extendBySphere = [&](Vec3<float> const& center, float radius) {
    Vec3<float> const reach = Vec3<float>(1, 1, 1) * std::max(radius, 0.f);
    box.extend({center - reach, center + reach});
  };
  extendBySphere(bar.nodeA, bar.radiusA);
  extendBySphere(bar.nodeB, bar.radiusB);
  m_boxes.push_back({box, index});
  m_smallestCosSlope = std::min(m_smallestCosSlope, bar.cosSlope);
  // A cylinder keeps radiusA up to nodeB, so it can stick out of a box made for a smaller radiusB.
  m_overhang = std::max(m_overhang, bar.radiusA - bar.radiusB);
}

void BarBVH::build(int method) {
  IndexedPrimitiveBVH::build(m_boxes, method);
  m_boxes = {};
}

float BarBVH::squaredReach(float distance, bool areCones) const {
  constexpr float FOR_ROUNDING = 1 + 1e-5f;
  // Inside a bar the distance is negative, and its square would wrongly grow with the depth.
  distance = std::max(distance, 0.f);
  // A cone's distance was multiplied by cosSlope, so its box can be farther away than that: with
  // 0.8, a distance of 2 needs a reach of 2.5.
  float const reach = areCones ? distance / m_smallestCosSlope : distance + m_overhang;
  return reach * reach * FOR_ROUNDING;
}

NearestBar::NearestBar(BarSet bars, float tolerance)
    : m_bars(std::move(bars)), m_areCones(m_bars.maxRadius - m_bars.minRadius > tolerance) {
  std::map<int, BarBVH> bySteepness;
  for (unsigned int i = 0; i < m_bars.bars.size(); ++i) {
    Bar const& bar = m_bars.bars[i];
    // Groups bars whose cosSlope has the same power of two, so that one steep bar doesn't widen
    // the search among all others.
    if (bar.isFinite()) bySteepness[-std::ilogb(bar.cosSlope)].add(bar, i);
  }
  for (auto& [steepness, hierarchy] : bySteepness) {
    hierarchy.build(0);
    m_hierarchies.push_back(std::move(hierarchy));
  }
}

NearestBar::Hit NearestBar::find(Vec3<float> const& position, unsigned int guess) const {
  Hit nearest;
  auto const measure = [&](unsigned int i) {
    Bar const& bar = m_bars.bars[i];
    float const distance =
        m_areCones ? bar.distanceToCone(position) : bar.distanceToCylinder(position);
    if (distance < nearest.distance) nearest = {i, distance};
  };
  // A good guess makes the reach small from the start.
  if (guess < m_bars.bars.size()) measure(guess);
  for (BarBVH const& hierarchy : m_hierarchies) {
    auto const squaredBound = [&] { return hierarchy.squaredReach(nearest.distance, m_areCones); };
    hierarchy.visitNearest(position, squaredBound(),
                           [&](unsigned int bar, unsigned int, float& bound) {
                             measure(bar);
                             bound = squaredBound();
                           });
  }
  return nearest;
}

void NearestBar::findCandidates(std::vector<unsigned int>& bars,
                                Vec3<float> const& position) const {
  bars.clear();
  Hit const hit = find(position);
  if (hit.bar >= m_bars.bars.size()) return;
  Bar const& bar = m_bars.bars[hit.bar];
  for (BarBVH const& hierarchy : m_hierarchies) {
    // Takes the larger reach, so that the candidates suit both ways of measuring, whichever one
    // find() has used.
    float const squaredReach =
        std::max(hierarchy.squaredReach(bar.distanceToCone(position), true),
                 hierarchy.squaredReach(bar.distanceToCylinder(position), false));
    hierarchy.visitNearest(position, squaredReach,
                           [&](unsigned int near, unsigned int, float&) { bars.push_back(near); });
  }
}

}  // namespace pxg::geometry
