// How far a place is from a solid made of round bars.
//
// A bar is a segment with a radius at each end. Between the ends the distance to a cone is the one
// to its sloping side, which shrinks with the slope: bars are searched in groups of like slope, so
// that a single steep one doesn't widen the search among all others.

#pragma once

#include <limits>
#include <vector>

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

using math::Vec3;

struct SHAPEKERNEL_EXPORT Bar {
  Vec3<float> nodeA;
  float radiusA;
  Vec3<float> nodeB;
  float radiusB;
  /// The cosine of the angle between the axis and the side.
  float cosSlope;
  /// From one node to the other, and its squared length. A bar without length is a ball.
  Vec3<float> axis;
  float sqrLength;

  Bar(Vec3<float> const& nodeA, float radiusA, Vec3<float> const& nodeB, float radiusB);

  bool isFinite() const;
  // Negative inside. As a cylinder, a bar has the radius of its first node everywhere.
  float distanceToCone(Vec3<float> const& place) const;
  float distanceToCylinder(Vec3<float> const& place) const;
};

/// Bars and the range of their radii. What is not finite never counts.
struct SHAPEKERNEL_EXPORT BarSet {
  std::vector<Bar> bars;
  float maxRadius = -std::numeric_limits<float>::max();
  float minRadius = std::numeric_limits<float>::max();

  void add(Bar const& bar);
};

/// The boxes of bars of like slope.
class BarBVH : public IndexedPrimitiveBVH<Vec3<float>> {
 public:
  void add(Bar const& bar, unsigned int index);
  /// Over all that have been added. For the method, see IndexedPrimitiveBVH.
  void build(int method);

  /// The square of how far the box of a bar can be that is so near.
  float squaredReach(float distance, bool areCones) const;

 private:
  std::vector<BuildPrimitive> m_boxes;  // those of cones
  float m_smallestCosSlope = 1;
  /// How far a cylinder stands out of its box.
  float m_overhang = 0;
};

class SHAPEKERNEL_EXPORT NearestBar {
 public:
  struct Hit {
    unsigned int bar = NO_ID;
    /// Negative inside.
    float distance = std::numeric_limits<float>::max();
  };

  /// Bars are cones when their radii differ by more than the tolerance, and cylinders else.
  NearestBar(BarSet bars, float tolerance);

  BarSet const& barSet() const { return m_bars; }

  /// An empty hit when there is no bar. A bar that is likely to be near makes the search short. Any
  /// thread may ask.
  Hit find(Vec3<float> const& place, unsigned int guess = 0) const;
  /// The bars that can be nearest, be they cones or cylinders.
  void findCandidates(std::vector<unsigned int>& bars, Vec3<float> const& place) const;

 private:
  BarSet m_bars;
  bool m_areCones;
  std::vector<BarBVH> m_hierarchies;  // the least steep first
};

}  // namespace pxg::geometry
