// Narrow openings, which the wrap must not enter, are blocked by geometry.
//
// An opening is looked at in the plane across the wrap's way, where a place is free when neither
// the voxel before nor the one behind the step is geometry. It is wide enough when a free square of
// the gap size holds the step itself.

#include <algorithm>

#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

/// The geometry of the whole domain as bits.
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
    if (block == DomainBlocks::NONE || !m_rows[block]) return false;
    return (*m_rows[block])[static_cast<std::size_t>((p.z & 31) << 5 | (p.y & 31))] >> (p.x & 31) &
           1;
  }

 private:
  DomainBlocks const& m_blocks;
  std::vector<std::unique_ptr<BlockRows>> m_rows;
};

/// Free places on both sides of one.
struct Span {
  int first = 0, last = 0;
  int size() const { return last - first + 1; }
};

/// Whether a step from a wrap voxel leads into an opening that is narrower than the gap size.
template <typename IsGeometry>
bool isNarrow(Vec3<int> const& from, Vec3<int> const& step, int gapSize, bool isFlat,
              IsGeometry const& isGeometry) {
  auto const isFree = [&](Vec3<int> const& place) {
    return !isGeometry(place) && !isGeometry(place + step);
  };
  /// As far as there could be a square that holds the step.
  auto const freeSpan = [&](Vec3<int> const& direction) {
    Span span;
    while (span.last + 1 < gapSize && isFree(from + direction * (span.last + 1))) ++span.last;
    while (1 - span.first < gapSize && isFree(from + direction * (span.first - 1))) --span.first;
    return span;
  };
  int const across = step.x ? 0 : step.y ? 1 : 2;
  Vec3<int> const first = Vec3<int>::axis(across == 0 ? 2 : 1);
  Span const along = freeSpan(first);
  if (along.size() < gapSize) return true;
  if (isFlat) return false;
  Vec3<int> const second = Vec3<int>::axis(across == 2 ? 2 : 3);
  Span const aside = freeSpan(second);
  if (aside.size() < gapSize) return true;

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
      if (sides[place] >= gapSize) return false;
      before = above;
    }
  }
  return true;
}

}  // namespace

/// No geometry lies beyond the domain, so that larger gaps than it are all alike.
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
          forEachVoxel((inner & wrap.behind(-step)).block(), [&](Vec3<int> const& voxel) {
            if (isNarrow(offset + voxel - step, step, gapSize, blocks.isFlat(), isGeometry)) {
              addVoxel(narrow, voxel);
            }
          });
        }
        changes.set(narrow, GEOMETRY);
        blocked.set(visited[i], narrow);
      });
  for (unsigned int const block : blocked.blocks()) {
    append(m_globalWorkingSets[2][blocks.key(block)], addressesOf(*blocked.of(block)));
  }
  reportProgress(2 * blocks.size());
}

void VoxelShrinkWrap::prepareBlockGaps(BlockThreadData* record, std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  VoxelLists beyond;
  std::vector<short> found;
  std::set<long long> pinned;
  std::array<long long, 6> neighbors;
  for (short const address : *wrap) {
    Vec3<int> voxel = voxelBlockOffset(record->key);
    addBlockVoxel(voxel, address);
    // In a flat grid, nothing lies before and behind.
    owner.getFaceNeighbors(neighbors, voxel);
    collectGapVoxels(&owner, neighbors, voxel, record->key, beyond, found, pinned);
  }
  for (long long const key : pinned) owner.removeBlockUsage(key, 0);
  record->result = !wrap->empty();
  record->globalWorkingSets[0] = std::move(beyond);
  putList(*record, 0, std::move(found));
}

int VoxelShrinkWrap::collectGapVoxels(VoxelShrinkWrap const* wrap,
                                      std::span<long long const> neighbors, Vec3<int> const& voxel,
                                      long long key, VoxelLists& beyond, std::vector<short>& found,
                                      std::set<long long>& pinned) {
  for (long long const neighbor : neighbors) {
    if (neighbor < 0) continue;
    long long block = 0;
    short const address = blockVoxelAddressAndBlockIndex(block, neighbor);
    wrap->pinOnce(block, pinned);
    if (wrap->state(neighbor) != INNER_VOID) continue;
    if (!wrap->voxelPlaneCollidesWithGeometry(voxel, voxelBlockPos(neighbor), pinned)) continue;
    (block == key ? found : beyond[block]).push_back(address);
  }
  return 1;
}

void VoxelShrinkWrap::pinOnce(long long key, std::set<long long>& pinned) const {
  if (pinned.insert(key).second) addBlockUsage(key, 0);
}

bool VoxelShrinkWrap::voxelPlaneCollidesWithGeometry(Vec3<int> const& from, Vec3<int> const& to,
                                                     std::set<long long>& pinned) const {
  auto const isGeometry = [&](Vec3<int> const& p) {
    if (!contains(p)) return false;
    pinOnce(voxelBlockIndexOfVoxelPos(p), pinned);
    return state(p, true) == GEOMETRY;
  };
  return isNarrow(from, to - from, largestGapSize(), !isRealVolume(), isGeometry);
}

}  // namespace pxg::geometry
