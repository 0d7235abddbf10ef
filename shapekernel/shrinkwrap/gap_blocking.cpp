// Fills the entrances of narrow gaps with geometry, so that the wrap can't enter these gaps.

#include <algorithm>

#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

/// The geometry of the whole domain as one bit for each voxel, for fast access to single voxels.
class GeometryBits {
 public:
  explicit GeometryBits(DomainBlocks const& blocks) : m_blocks(blocks), m_rows(blocks.size()) {
    std::vector<unsigned int> const list = blocks.withStates(1 << VoxelShrinkWrap::GEOMETRY);
    blocks.forEach(list, [&](std::size_t i) {
      m_rows[list[i]] = std::make_unique<BlockRows>(
          rowsOfStates(*blocks[list[i]].statesField(), 1 << VoxelShrinkWrap::GEOMETRY));
    });
  }

  bool operator()(Vec3<int> const& p) const {
    unsigned int const block = m_blocks.find(Vec3<int>(p.x >> 5, p.y >> 5, p.z >> 5));
    if (block == NO_ID || !m_rows[block]) return false;
    return (*m_rows[block])[static_cast<std::size_t>((p.z & 31) << 5 | (p.y & 31))] >> (p.x & 31) &
           1;
  }

 private:
  DomainBlocks const& m_blocks;
  std::vector<std::unique_ptr<BlockRows>> m_rows;
};

}  // namespace

/// Returns the size in voxels below which gaps are blocked. It is limited to slightly more than the
/// size of the domain. There is no geometry outside the domain, so a larger value would give the
/// same result but take longer.
int VoxelShrinkWrap::largestGapSize() const {
  return std::min(m_blockingGapSizeForPenetrationWithRetraction,
                  std::max({size().x, size().y, size().z}) + 2);
}

void VoxelShrinkWrap::blockGaps() {
  DomainBlocks const blocks(*this);
  GeometryBits const isGeometry(blocks);
  int const gapSize = largestGapSize();
  std::vector<unsigned int> const visited =
      blocks.withKeys(m_retractedBlockKeys, blocks.withStates(1 << INNER_VOID, 1 << WRAP));
  VoxelRows blocked(blocks);
  changeVoxels<1>(
      blocks, visited, [&](StatesAround<1> const& states, std::size_t i, VoxelChanges& changes) {
        auto const inner = states.is(INNER_VOID), wrap = states.is(WRAP);
        Vec3<int> const offset = blocks.position(visited[i]) * 32;
        BlockRows narrow{};
        for (Vec3<int> const& step : m_faceNeighMask) {
          if (blocks.isFlat() && step.z != 0) continue;
          forEachVoxel((inner & wrap.withNeighborAt(-step)).block(), [&](Vec3<int> const& voxel) {
            if (step_rules::isNarrow(offset + voxel - step, step, gapSize, blocks.isFlat(),
                                     isGeometry)) {
              addVoxel(narrow, voxel);
            }
          });
        }
        changes.set(narrow, GEOMETRY);
        blocked.set(visited[i], narrow);
      });
  for (unsigned int const block : blocked.blocks()) {
    append(m_globalWorkingSets[BLOCKED_VOXELS][blocks.key(block)], addressesOf(*blocked.of(block)));
  }
  reportProgress(2 * blocks.size());
}

}  // namespace pxg::geometry
