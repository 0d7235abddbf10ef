// Narrow openings, which the wrap must not enter, are blocked by geometry.
//
// An opening is looked at in the plane across the wrap's way, where a place is free when neither
// the voxel before nor the one behind the step is geometry. It is wide enough when a free square of
// the gap size holds the step itself.

#include <algorithm>

#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

class Openings {
 public:
  /// No geometry lies beyond the domain, so that larger gaps than it are all alike.
  Openings(DomainBlocks const& blocks, Vec3<int> const& size, int gapSize)
      : m_blocks(blocks), m_gapSize(std::min(gapSize, std::max({size.x, size.y, size.z}) + 2)) {
    std::vector<unsigned int> const list = blocks.withStates(1 << VoxelShrinkWrap::GEOMETRY);
    m_geometry.resize(blocks.size());
    blocks.forEach(list, [&](std::size_t i) {
      m_geometry[list[i]] = std::make_unique<BlockRows>(
          rowsOfStates(*blocks[list[i]].statesField(), 1 << VoxelShrinkWrap::GEOMETRY));
    });
  }

  /// Whether a step from a wrap voxel leads into an opening that is narrower than the gap size.
  bool isNarrow(Vec3<int> const& from, Vec3<int> const& step) const {
    int const across = step.x ? 0 : step.y ? 1 : 2;
    Vec3<int> const first = Vec3<int>::axis(across == 0 ? 2 : 1);
    auto const isFree = [&](Vec3<int> const& place) {
      return !isGeometry(place) && !isGeometry(place + step);
    };
    Span const along = freeSpan(from, first, isFree);
    if (along.size() < m_gapSize) return true;
    if (m_blocks.isFlat()) return false;
    Vec3<int> const second = Vec3<int>::axis(across == 2 ? 2 : 3);
    Span const aside = freeSpan(from, second, isFree);
    if (aside.size() < m_gapSize) return true;

    // The side of the largest free square that ends at each place of a row.
    std::vector<int> sides(static_cast<std::size_t>(along.size()) + 1);
    for (int j = aside.first; j <= aside.last; ++j) {
      int before = 0;  // of the last row, one place earlier
      for (int i = along.first; i <= along.last; ++i) {
        auto const place = static_cast<std::size_t>(i - along.first + 1);
        int const above = sides[place];
        sides[place] = isFree(from + first * i + second * j)
                           ? std::min({above, before, sides[place - 1]}) + 1
                           : 0;
        if (sides[place] >= m_gapSize) return false;
        before = above;
      }
    }
    return true;
  }

 private:
  struct Span {
    int first, last;
    int size() const { return last - first + 1; }
  };

  /// As far as there could be a square that holds the place.
  template <typename IsFree>
  Span freeSpan(Vec3<int> const& place, Vec3<int> const& direction, IsFree const& isFree) const {
    Span span{0, 0};
    while (span.last + 1 < m_gapSize && isFree(place + direction * (span.last + 1))) ++span.last;
    while (1 - span.first < m_gapSize && isFree(place + direction * (span.first - 1))) --span.first;
    return span;
  }

  bool isGeometry(Vec3<int> const& p) const {
    unsigned int const block = m_blocks.find(Vec3<int>(p.x >> 5, p.y >> 5, p.z >> 5));
    if (block == DomainBlocks::NONE || !m_geometry[block]) return false;
    return (*m_geometry[block])[static_cast<std::size_t>((p.z & 31) << 5 | (p.y & 31))] >>
               (p.x & 31) &
           1;
  }

  DomainBlocks const& m_blocks;
  int const m_gapSize;
  std::vector<std::unique_ptr<BlockRows>> m_geometry;
};

}  // namespace

void VoxelShrinkWrap::blockGaps() {
  DomainBlocks const blocks(*this);
  Openings const openings(blocks, size(), m_blockingGapSizeForPenetrationWithRetraction);
  std::vector<unsigned int> const visited = blocks.withStates(1 << INNER_VOID, 1 << WRAP);
  VoxelRows blocked(blocks);
  changeVoxels<1>(
      blocks, visited, [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        auto const inner = states.is(INNER_VOID), wrap = states.is(WRAP);
        Vec3<int> const offset = blocks.position(visited[i]) * 32;
        BlockRows narrow{};
        for (Vec3<int> const& step : m_faceNeighMask) {
          if (blocks.isFlat() && step.z != 0) continue;
          forEachVoxel((inner & wrap.behind(-step)).block(), [&](Vec3<int> const& voxel) {
            if (openings.isNarrow(offset + voxel - step, step)) addVoxel(narrow, voxel);
          });
        }
        changes.set(narrow, GEOMETRY);
        blocked.set(visited[i], narrow);
      });
  for (unsigned int const block : blocked.blocks()) {
    std::vector<short> const voxels = addressesOf(*blocked.of(block));
    std::vector<short>& all = m_globalWorkingSets[2][blocks.key(block)];
    all.insert(all.end(), voxels.begin(), voxels.end());
  }
  reportProgress(2 * blocks.size());
}

}  // namespace pxg::geometry
