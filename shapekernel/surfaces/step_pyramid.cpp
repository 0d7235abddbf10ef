/*
 * Turns distances on a surface into steps in its domain and finds the shortest step over a
 * rectangle of patches. The constructor copies the patch lengths into level 0 and joins them
 * upwards until one block is left, keeping minima and maxima so that each block stays on the
 * cautious side of its patches. A query runs the other way: it starts at the top block, computes
 * bounds from these joined values and descends into the most promising blocks first. The queries
 * need a pyramid made by the constructor with the two axes.
 */
#include "shapekernel/surfaces/step_pyramid.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace pxg::geometry {

StepPyramid::StepPyramid(Axis const& u, Axis const& v, std::span<Lengths const> patches)
    : m_lengths(patches.data(), patches.data() + patches.size()) {
  // The interval lengths of v follow those of u in one array, and the patch lengths already fill
  // m_lengths from index 0. `patches` must therefore have an entry for each pair of intervals.
  Level level = {{0, u.numIntervals()}, {u.numIntervals(), v.numIntervals()}, 0};
  for (int axis : {0, 1}) {
    Axis const& along = axis == 0 ? u : v;
    m_ranges[axis] = along.range();
    for (int i = 0; i < along.numIntervals(); ++i) {
      double const length = along.knots[i + 1] - along.knots[i];
      m_intervalLengths.push_back({length, length});
    }
  }
  m_levels.push_back(level);

  // Halving rounds up, so an odd last interval gets a block of its own: 5 by 1 patches give levels
  // of 5, 3, 2 and 1 blocks. An axis that is down to one interval stays at one while the other
  // shrinks.
  while (level.numIntervals[0] > 1 || level.numIntervals[1] > 1) {
    Level const below = level;
    for (int axis : {0, 1}) {
      level.intervalLengths[axis] = int(m_intervalLengths.size());
      level.numIntervals[axis] = (below.numIntervals[axis] + 1) / 2;
      // The initial values are neutral for min and max, so the first interval joined replaces
      // them. The references below are taken after resizing, which may move the array.
      m_intervalLengths.resize(m_intervalLengths.size() + level.numIntervals[axis],
                               {std::numeric_limits<double>::max(), 0});
      for (int i = 0; i < below.numIntervals[axis]; ++i) {
        IntervalLengths const& interval = m_intervalLengths[below.intervalLengths[axis] + i];
        IntervalLengths& joined = m_intervalLengths[level.intervalLengths[axis] + i / 2];
        joined.shortest = std::min(joined.shortest, interval.shortest);
        joined.longest = std::max(joined.longest, interval.longest);
      }
    }
    level.lengths = m_lengths.size();
    m_lengths.resize(level.lengths + std::size_t(level.numIntervals[0]) * level.numIntervals[1],
                     {{0, 0}, std::numeric_limits<double>::max()});
    for (int j = 0; j < below.numIntervals[1]; ++j) {
      for (int i = 0; i < below.numIntervals[0]; ++i) {
        Lengths const& lengths = m_lengths[indexOf(below, i, j)];
        Lengths& joined = m_lengths[indexOf(level, i / 2, j / 2)];
        for (int axis : {0, 1}) {
          joined.along[axis] = std::max(joined.along[axis], lengths.along[axis]);
        }
        joined.shortest = std::min(joined.shortest, lengths.shortest);
      }
    }
    m_levels.push_back(level);
  }
}

// Returns a lower bound for the length in the domain that corresponds to `distance` on any patch of
// a block. For a block of one patch, returns this length itself.
//
// All blocks use the same formula, with the operands in the same order. Otherwise rounding errors
// could make the length for a patch smaller than the bound of its block.
double StepPyramid::bound(Level const& level, int i, int j, double distance, double least) const {
  Lengths const& lengths = m_lengths[indexOf(level, i, j)];
  IntervalLengths const intervals[2] = {m_intervalLengths[level.intervalLengths[0] + i],
                                        m_intervalLengths[level.intervalLengths[1] + j]};
  double count = 0;
  for (int axis : {0, 1}) {
    // For a patch whose u interval is 0.25 of a range of 1, with length 8 along u and distance
    // 0.5, the count is 0.25 / 0.5 * 8 = 4. If v needs no more, the fraction is 0.5 / 4 = 0.125
    // and the step 0.25 * 0.125 = 0.03125.
    double const fraction = intervals[axis].longest / m_ranges[axis];
    count = std::max(count, std::ceil(fraction / distance * lengths.along[axis]));
  }
  double fraction = count > 0 ? 0.5 / count : least;
  // A block can mix collapsed patches with others that give a positive count. The step of a
  // collapsed patch uses `least`, so the bound must not exceed that.
  if (lengths.shortest == 0) fraction = std::min(fraction, least);
  return std::max(intervals[0].shortest, intervals[1].shortest) * fraction;
}

struct StepPyramid::Search {
  StepPyramid const& pyramid;
  math::Vec2<int> first, last;
  double distance, least;
  double best = std::numeric_limits<double>::max();

  /// Searches the blocks of the next lower level that make up the block (i, j). Begins with the one
  /// that has the smallest bound.
  void descend(int level, int i, int j) {
    struct Block {
      double bound;
      int i, j;
    };
    Block blocks[4];
    int count = 0;
    --level;
    // Shifting a patch index right by the level gives its block: patch 5 lies in block 2 of level
    // 1, which holds patches 4 and 5. This clips the children to the requested range.
    for (int v = std::max(2 * j, first.y >> level); v <= std::min(2 * j + 1, last.y >> level);
         ++v) {
      for (int u = std::max(2 * i, first.x >> level); u <= std::min(2 * i + 1, last.x >> level);
           ++u) {
        double const bound = pyramid.bound(pyramid.m_levels[level], u, v, distance, least);
        int k = count++;
        for (; k > 0 && bound < blocks[k - 1].bound; --k) blocks[k] = blocks[k - 1];
        blocks[k] = {bound, u, v};
      }
    }
    // The blocks are sorted by bound, so once one can't beat `best`, neither can those after it.
    for (int k = 0; k < count && blocks[k].bound < best; ++k) {
      if (level == 0) {
        best = blocks[k].bound;
      } else {
        descend(level, blocks[k].i, blocks[k].j);
      }
    }
  }
};

double StepPyramid::shortestStep(math::Vec2<int> const& first, math::Vec2<int> const& last,
                                 double distance, double least) const {
  int const top = int(m_levels.size()) - 1;
  // The search starts one level below the block it is given, so a single patch has to be handled
  // here.
  if (top == 0) return stepOn(0, 0, distance, least);
  Search search{*this, first, last, distance, least};
  search.descend(top, 0, 0);
  return search.best;
}

std::size_t StepPyramid::sizeInMemory() const {
  return m_levels.allocatedBytes() + m_lengths.allocatedBytes() +
         m_intervalLengths.allocatedBytes();
}

}  // namespace pxg::geometry
