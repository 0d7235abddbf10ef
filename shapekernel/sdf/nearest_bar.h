// How far a place is from a solid made of round bars.
//
// A bar is a segment with a radius at each end. Between the ends the distance to a cone is the one
// to its sloping side, which shrinks with the slope: bars are searched in groups of like slope, so
// that a single steep one doesn't widen the search among all others.

#pragma once

#include <limits>
#include <span>
#include <vector>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

using math::Vec3;

class NearestBar {
 public:
  struct Bar {
    Vec3<float> start, end;
    float startRadius, endRadius;
  };

  struct Hit {
    unsigned int bar = 0xFFFFFFFF;
    /// Negative inside.
    float distance = std::numeric_limits<float>::max();
  };

  /// Without cones, every bar has the radius of its start. What is not finite is left out.
  NearestBar(std::span<Bar const> bars, bool areCones);

  /// An empty hit when there is no bar. A bar that is likely to be near makes the search short. Any
  /// thread may ask.
  Hit find(Vec3<float> const& place, unsigned int guess = 0) const;

 private:
  struct Prepared {
    Bar bar;
    Vec3<float> axis;
    float squaredLength;
    /// The cosine of the angle between the axis and the side.
    float cosSlope;
  };
  struct Group {
    std::vector<IndexedPrimitiveBVH<Vec3<float>>::BuildPrimitive> boxes;
    IndexedPrimitiveBVH<Vec3<float>> hierarchy;
    float smallestCosSlope = 1;
  };

  float signedDistance(Vec3<float> const& place, Prepared const& bar) const;

  bool m_areCones;
  std::vector<Prepared> m_bars;
  std::vector<Group> m_groups;  // the least steep first
};

}  // namespace pxg::geometry
