#pragma once

#include <span>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/surfaces/axis.h"

namespace pxg::geometry {

/// Tells to which steps in the parameter plane a distance on a surface amounts.
///
/// Each level joins two by two blocks of the one below. Its longest intervals and highest speeds
/// give a bound, so that a search for the shortest step leaves out nearly all patches.
class StepPyramid {
 public:
  /// The lengths that steps across a patch, along u and v, may cover.
  struct Speeds {
    double along[2];
    double slowest;  ///< of the blocks' patches, each with the faster of its two directions
  };

  StepPyramid() = default;
  /// u runs fastest.
  StepPyramid(Axis const& u, Axis const& v, std::span<Speeds const> patches);

  Speeds const& patch(std::size_t i) const { return m_speeds[i]; }
  /// On one patch. One that has collapsed gets the given share of its interval.
  double stepOn(int intervalU, int intervalV, double distance, double least) const {
    return bound(m_levels[0], intervalU, intervalV, distance, least);
  }
  /// The shortest one on the patches from first to last.
  double shortestStep(math::Vec2<int> const& first, math::Vec2<int> const& last, double distance,
                      double least) const;
  std::size_t sizeInMemory() const;

 private:
  struct Lengths {
    double shortest;
    double longest;
  };
  /// Where its values begin.
  struct Level {
    int lengths[2];  ///< of the knot intervals
    int numIntervals[2];
    std::size_t speeds;  ///< of the blocks
  };
  struct Search;

  static std::size_t place(Level const& level, int i, int j) {
    return level.speeds + i + std::size_t(j) * level.numIntervals[0];
  }
  double bound(Level const& level, int i, int j, double distance, double least) const;

  // Nearly all surfaces are a single patch.
  SmallArray<Level, 1> m_levels;
  SmallArray<Speeds, 1> m_speeds;
  SmallArray<Lengths, 2> m_lengths;
  double m_ranges[2] = {};
};

}  // namespace pxg::geometry
