#include "shapekernel/surfaces/step_pyramid.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace pxg::geometry {

StepPyramid::StepPyramid(Axis const& u, Axis const& v, Array<Speeds> patches) {
  Level level;
  level.speeds = std::move(patches);
  for (int axis : {0, 1}) {
    Axis const& along = axis == 0 ? u : v;
    m_ranges[axis] = along.range();
    for (int i = 0; i < along.numIntervals(); ++i) {
      double const length = along.knots[i + 1] - along.knots[i];
      level.lengths[axis].push_back({length, length});
    }
  }
  m_levels.push_back(std::move(level));

  while (m_levels.back().speeds.size() > 1) {
    Level const& below = m_levels.back();
    Level next;
    for (int axis : {0, 1}) {
      Array<Lengths> const& lengths = below.lengths[axis];
      next.lengths[axis].resize((lengths.size() + 1) / 2, {std::numeric_limits<double>::max(), 0});
      for (std::size_t i = 0; i < lengths.size(); ++i) {
        Lengths& joined = next.lengths[axis][i / 2];
        joined.shortest = std::min(joined.shortest, lengths[i].shortest);
        joined.longest = std::max(joined.longest, lengths[i].longest);
      }
    }
    std::size_t const rowLength = below.lengths[0].size(), nextLength = next.lengths[0].size();
    next.speeds.resize(nextLength * next.lengths[1].size(),
                       {{0, 0}, std::numeric_limits<double>::max()});
    for (std::size_t k = 0; k < below.speeds.size(); ++k) {
      Speeds const& speeds = below.speeds[k];
      Speeds& joined = next.speeds[k % rowLength / 2 + k / rowLength / 2 * nextLength];
      for (int axis : {0, 1}) joined.along[axis] = std::max(joined.along[axis], speeds.along[axis]);
      joined.slowest = std::min(joined.slowest, speeds.slowest);
    }
    m_levels.push_back(std::move(next));
  }
}

// Every operation keeps the order of its operands, so rounding lets no patch fall below the bound
// of its block.
double StepPyramid::bound(Level const& level, int i, int j, double distance, double least) const {
  Speeds const& speeds = level.speeds[i + j * level.lengths[0].size()];
  Lengths const lengths[2] = {level.lengths[0][i], level.lengths[1][j]};
  double count = 0;
  for (int axis : {0, 1}) {
    double const share = lengths[axis].longest / m_ranges[axis];
    count = std::max(count, std::ceil(share / distance * speeds.along[axis]));
  }
  double share = count > 0 ? 0.5 / count : least;
  if (speeds.slowest == 0) share = std::min(share, least);
  return std::max(lengths[0].shortest, lengths[1].shortest) * share;
}

struct StepPyramid::Search {
  StepPyramid const& pyramid;
  math::Vec2<int> first, last;
  double distance, least;
  double best = std::numeric_limits<double>::max();

  /// Visits the blocks below a block, the most promising one first.
  void descend(int level, int i, int j) {
    struct Block {
      double bound;
      int i, j;
    };
    Block blocks[4];
    int count = 0;
    --level;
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
  if (top == 0) return stepOn(0, 0, distance, least);
  Search search{*this, first, last, distance, least};
  search.descend(top, 0, 0);
  return search.best;
}

std::size_t StepPyramid::sizeInMemory() const {
  std::size_t size = m_levels.capacity() * sizeof(Level);
  for (Level const& level : m_levels) {
    size += level.speeds.capacity() * sizeof(Speeds) +
            (level.lengths[0].capacity() + level.lengths[1].capacity()) * sizeof(Lengths);
  }
  return size;
}

}  // namespace pxg::geometry
