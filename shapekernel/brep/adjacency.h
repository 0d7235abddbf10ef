// Names for the results of Face::checkAdjacency and Face::checkEquality, which return them as int.

#pragma once

namespace pxg::geometry::adjacency {

enum Result : int {
  DIFFERENT = 0,       // the curves aren't the same edge
  OPPOSITE = 1,        // the curves are the same edge and run in opposite directions
  SAME_DIRECTION = 2,  // the curves are the same edge and run in the same direction
};

/// The usual value of the argument numSamples: both ends of each curve and three points between
/// them are compared.
inline constexpr int NUM_SAMPLES = 5;

}  // namespace pxg::geometry::adjacency
