#pragma once

#include <span>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/surfaces/axis.h"

namespace pxg::geometry {

/// Converts distances on a surface to distances in its domain, which are called steps.
///
/// The data is a pyramid. Level 0 has one entry for each patch, and each block of a higher level
/// combines two by two blocks of the level below. A block stores enough to compute a lower bound
/// for the steps of all its patches. So the search for the shortest step can skip nearly all
/// patches.
class StepPyramid {
 public:
  /// Upper bounds for the lengths of a patch in space, or of all patches of a block.
  struct Lengths {
    /// The length along u and the length along v: those of the patch, or the largest ones of all
    /// patches in the block.
    double along[2];
    /// The length of the shortest patch, where the length of a patch is the larger one of its
    /// lengths along u and along v.
    double shortest;
  };

  StepPyramid() = default;
  /// Builds the pyramid. `patches` is listed row by row; u changes fastest.
  StepPyramid(Axis const& u, Axis const& v, std::span<Lengths const> patches);

  Lengths const& patch(std::size_t i) const { return m_lengths[i]; }
  /// Returns the step in the domain that corresponds to a distance on one patch. If the patch has
  /// collapsed to a point, returns the fraction `least` of its interval.
  double stepOn(int intervalU, int intervalV, double distance, double least) const {
    return bound(m_levels[0], intervalU, intervalV, distance, least);
  }
  /// Returns the shortest step in the domain that corresponds to a distance on any of the patches
  /// whose intervals lie between `first` and `last`. On a patch that has collapsed to a point, the
  /// step is the fraction `least` of its interval.
  double shortestStep(math::Vec2<int> const& first, math::Vec2<int> const& last, double distance,
                      double least) const;

  std::size_t sizeInMemory() const;

 private:
  struct IntervalLengths {
    double shortest;
    double longest;
  };
  /// One level of the pyramid. `intervalLengths` and `lengths` are the indices at which its values
  /// begin in m_intervalLengths and m_lengths.
  struct Level {
    /// Where the intervals of u, and those of v, begin in m_intervalLengths.
    int intervalLengths[2];
    int numIntervals[2];
    std::size_t lengths;  ///< where the values of this level begin in m_lengths
  };
  struct Search;

  static std::size_t indexOf(Level const& level, int i, int j) {
    return level.lengths + i + std::size_t(j) * level.numIntervals[0];
  }
  double bound(Level const& level, int i, int j, double distance, double least) const;

  // Room for the values of a single patch without allocation, because nearly all surfaces have only
  // one.
  SmallArray<Level, 1> m_levels;
  SmallArray<Lengths, 1> m_lengths;
  SmallArray<IntervalLengths, 2> m_intervalLengths;
  double m_ranges[2] = {};
};

}  // namespace pxg::geometry
