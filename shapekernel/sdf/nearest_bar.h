// Finds the distance from a position to a solid made of round bars.
//
// A bar is a line segment with a radius at each end. Bars with different radii are cones. A
// position close to the side of a steep cone can be far away from its axis, so a search for steep
// cones must reach farther. To keep this from slowing down the search for all other bars, bars are
// grouped by steepness, and each group is searched on its own.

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
  /// cosine of the angle between the axis and the side of the cone
  float cosSlope;
  /// The vector from nodeA to nodeB, and its squared length. A bar without length is a ball.
  Vec3<float> axis;
  float sqrLength;

  Bar(Vec3<float> const& nodeA, float radiusA, Vec3<float> const& nodeB, float radiusB);

  bool isFinite() const;
  // Return the distance from the position to the surface of the bar, negative inside. As a
  // cylinder, the bar has the radius of nodeA everywhere.
  float distanceToCone(Vec3<float> const& position) const;
  float distanceToCylinder(Vec3<float> const& position) const;
};

/// A list of bars and the range of their radii. Bars with infinite or undefined coordinates are
/// stored, but never found and not counted in the range.
struct SHAPEKERNEL_EXPORT BarSet {
  std::vector<Bar> bars;
  float maxRadius = -std::numeric_limits<float>::max();
  float minRadius = std::numeric_limits<float>::max();

  void add(Bar const& bar);
};

/// A box hierarchy of bars with similar steepness.
class BarBVH : public IndexedPrimitiveBVH<Vec3<float>> {
 public:
  void add(Bar const& bar, unsigned int index);
  /// Builds the hierarchy from all bars that were added. For the method, see IndexedPrimitiveBVH.
  void build(int method);

  /// Returns how far a search must reach to find all bars whose surface is at most the given
  /// distance away. The result is a squared distance to the boxes of the bars.
  float squaredReach(float distance, bool areCones) const;

 private:
  // boxes around the balls at both ends of each bar; empty after build()
  std::vector<BuildPrimitive> m_boxes;
  float m_smallestCosSlope = 1;
  /// The largest distance by which a bar reaches out of its box when it is treated as a cylinder.
  float m_overhang = 0;
};

/// Finds the nearest of many bars.
class SHAPEKERNEL_EXPORT NearestBar {
 public:
  struct Hit {
    unsigned int bar = NO_ID;
    /// distance to the surface of the bar, negative inside
    float distance = std::numeric_limits<float>::max();
  };

  /// Treats the bars as cones when their radii differ by more than the tolerance, otherwise as
  /// cylinders.
  NearestBar(BarSet bars, float tolerance);

  BarSet const& barSet() const { return m_bars; }

  /// Finds the nearest bar. Returns an empty hit when there is none. The search is faster when
  /// guess is the index of a bar near the position. Several threads can search at the same time.
  Hit find(Vec3<float> const& position, unsigned int guess = 0) const;
  /// Finds all bars that can be nearest to the position, whether bars are treated as cones or as
  /// cylinders.
  void findCandidates(std::vector<unsigned int>& bars, Vec3<float> const& position) const;

 private:
  BarSet m_bars;
  bool m_areCones;
  // one hierarchy for each group of similarly steep bars, the least steep group first
  std::vector<BarBVH> m_hierarchies;
};

}  // namespace pxg::geometry
