#include "shapekernel/sdf/nearest_bar.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace pxg::geometry {

namespace {

constexpr float SLACK = 1 + 1e-5f;

bool isFinite(NearestBar::Bar const& bar) {
  // Zero times what is not finite is no number.
  float const sum = bar.start.x + bar.start.y + bar.start.z + bar.end.x + bar.end.y + bar.end.z;
  return (sum + bar.startRadius + bar.endRadius) * 0 == 0;
}

BoundingBox<Vec3<float>> boxOf(NearestBar::Bar const& bar) {
  BoundingBox<Vec3<float>> box;
  auto const extendBySphere = [&](Vec3<float> const& center, float radius) {
    Vec3<float> const reach = Vec3<float>(1, 1, 1) * std::max(radius, 0.f);
    box.extend({center - reach, center + reach});
  };
  extendBySphere(bar.start, bar.startRadius);
  extendBySphere(bar.end, bar.endRadius);
  return box;
}

}  // namespace

NearestBar::NearestBar(std::span<Bar const> bars, bool areCones) : m_areCones(areCones) {
  std::map<int, Group> bySteepness;
  for (Bar bar : bars) {
    if (!isFinite(bar)) continue;
    if (!areCones) bar.endRadius = bar.startRadius;
    Vec3<float> const axis = bar.end - bar.start;
    float const growth = bar.endRadius - bar.startRadius;
    float squaredLength = axis.squaredLength();
    float cosSlope = std::sqrt(squaredLength / (squaredLength + growth * growth));
    if (!(cosSlope > 0)) {
      // A bar without length is a ball, and has no side.
      squaredLength = 0;
      cosSlope = 1;
    }
    Group& group = bySteepness[-std::ilogb(cosSlope)];
    group.boxes.push_back({boxOf(bar), static_cast<unsigned int>(m_bars.size())});
    group.smallestCosSlope = std::min(group.smallestCosSlope, cosSlope);
    m_bars.push_back({bar, axis, squaredLength, cosSlope});
  }
  for (auto& [steepness, group] : bySteepness) {
    group.hierarchy.build(group.boxes, 0);
    group.boxes = {};
    m_groups.push_back(std::move(group));
  }
}

float NearestBar::signedDistance(Vec3<float> const& place, Prepared const& prepared) const {
  auto const& [bar, axis, squaredLength, cosSlope] = prepared;
  Vec3<float> const fromStart = place - bar.start;
  float const t = squaredLength > 0 ? fromStart.dot(axis) / squaredLength : 0;
  if (t <= 0) return fromStart.length() - bar.startRadius;
  if (t >= 1) return (place - bar.end).length() - bar.endRadius;
  float const toAxis = (fromStart - axis * t).length();
  if (!m_areCones) return toAxis - bar.startRadius;
  return (toAxis - ((1 - t) * bar.startRadius + t * bar.endRadius)) * cosSlope;
}

NearestBar::Hit NearestBar::find(Vec3<float> const& place, unsigned int guess) const {
  Hit nearest;
  auto const measure = [&](unsigned int bar) {
    float const distance = signedDistance(place, m_bars[bar]);
    if (distance < nearest.distance) nearest = {bar, distance};
  };
  if (guess < m_bars.size()) measure(guess);
  for (Group const& group : m_groups) {
    // Nothing of a bar is nearer than its box, but for the slope.
    auto const squaredBound = [&] {
      float const bound = std::max(nearest.distance, 0.f) / group.smallestCosSlope;
      return bound * bound * SLACK;
    };
    group.hierarchy.visitNearest(place, squaredBound(),
                                 [&](unsigned int bar, unsigned int, float& bound) {
                                   measure(bar);
                                   bound = squaredBound();
                                 });
  }
  return nearest;
}

}  // namespace pxg::geometry
