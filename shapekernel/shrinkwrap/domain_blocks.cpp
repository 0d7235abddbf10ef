/*
 * Lays the blocks out in one array and answers queries by index arithmetic on it. The searches set
 * a flag for each wanted block or filter an ascending list, so their results stay ascending and
 * free of duplicates. An index is valid only for its own table, since a table around one key
 * starts counting at m_first. Pins keeps a usage count on the blocks that a range of jobs works
 * with.
 */
#include "shapekernel/shrinkwrap/domain_blocks.h"

#include <algorithm>

namespace pxg::geometry {

namespace {

Vec3<int> numBlocks(VoxelShrinkWrap const& wrap) {
  return wrap.numVoxelBlocks() > 0 ? wrap.voxelBlockSize() : Vec3<int>();
}

/// Returns the position of the block with this key, moved by `distance` blocks along each axis and
/// limited to the domain.
Vec3<int> moved(VoxelShrinkWrap const& wrap, long long key, int distance) {
  Vec3<int> position = VoxelGridPositions::voxelBlockPos(key);
  for (int i = 0; i < 3; ++i) {
    // The upper limit is the number of blocks, not the last position, because the result also
    // serves as an end that is excluded. With 10 blocks along an axis, position 9 and distance 1,
    // the range starts at 8 and its end is 11 limited to 10, which leaves blocks 8 and 9.
    position[i] = std::clamp(position[i] + distance, 0, numBlocks(wrap)[i]);
  }
  return position;
}

}  // namespace

DomainBlocks::DomainBlocks(VoxelShrinkWrap const& wrap) : DomainBlocks(wrap, {}, numBlocks(wrap)) {}

DomainBlocks::DomainBlocks(VoxelShrinkWrap const& wrap, long long key, int distance)
    : DomainBlocks(wrap, moved(wrap, key, -distance), moved(wrap, key, distance + 1)) {}

DomainBlocks::DomainBlocks(VoxelShrinkWrap const& wrap, Vec3<int> const& first,
                           Vec3<int> const& end)
    : m_pool(*wrap.threadPool()),
      m_isFlat(!wrap.isRealVolume()),
      m_packsBlocks(wrap.getCompressionLevel() > 1),
      m_first(first),
      m_size(end - first) {
  m_blocks.reserve(static_cast<std::size_t>(m_size.x) * m_size.y * m_size.z);
  Vec3<int> p;
  // x must run fastest and z slowest, because find() and position() compute with this order.
  for (p.z = first.z; p.z < end.z; ++p.z) {
    for (p.y = first.y; p.y < end.y; ++p.y) {
      for (p.x = first.x; p.x < end.x; ++p.x) {
        auto const& block = wrap.voxelBlock(VoxelGridPositions::voxelAddress(p));
        // The cast doesn't check the type, so each block must be a VoxelBlock4States. The const is
        // removed because callers change voxels through operator[].
        m_blocks.push_back(
            const_cast<VoxelBlock4States*>(static_cast<VoxelBlock4States const*>(&block)));
      }
    }
  }
}

bool DomainBlocks::hasStates(unsigned int block, unsigned int states) const {
  for (unsigned char state = 0; state < 4; ++state) {
    // For example, `states` = 5 tests states 0 and 2.
    if (states >> state & 1 && m_blocks[block]->numVoxelsOfState(state) > 0) return true;
  }
  return false;
}

std::vector<unsigned int> DomainBlocks::withStates(unsigned int states) const {
  std::vector<unsigned int> found;
  for (unsigned int block = 0; block < size(); ++block) {
    if (hasStates(block, states)) found.push_back(block);
  }
  return found;
}

std::vector<unsigned int> DomainBlocks::withStates(unsigned int states, unsigned int near) const {
  std::vector<unsigned int> found = withNeighbors(withStates(near));
  std::erase_if(found, [&](unsigned int block) { return !hasStates(block, states); });
  return found;
}

std::vector<unsigned int> DomainBlocks::withKeys(std::span<long long const> keys,
                                                 std::vector<unsigned int> blocks) const {
  if (keys.empty()) return blocks;
  std::vector<char> isWanted(size());
  for (long long const key : keys) {
    unsigned int const block = find(key);
    // Keys outside the table are skipped, and a repeated key just sets the same flag again.
    // retractNonConvexWrap can pass repeated keys, as it appends to its list.
    if (block != NO_ID) isWanted[block] = true;
  }
  std::erase_if(blocks, [&](unsigned int block) { return !isWanted[block]; });
  return blocks;
}

SmartAllocVector<long long> DomainBlocks::keys(std::vector<unsigned int> const& blocks) const {
  SmartAllocVector<long long> keys(blocks.size());
  std::transform(blocks.begin(), blocks.end(), keys.begin(),
                 [this](unsigned int block) { return key(block); });
  return keys;
}

std::vector<unsigned int> DomainBlocks::withNeighbors(
    std::vector<unsigned int> const& blocks) const {
  std::vector<char> isNear(size());
  for (unsigned int const block : blocks) {
    // A block can be reached from up to 27 blocks, itself included. The flags merge these visits.
    visitAround(block, [&](unsigned int neighbor, Vec3<int> const&) { isNear[neighbor] = true; });
  }
  std::vector<unsigned int> found;
  for (unsigned int block = 0; block < size(); ++block) {
    if (isNear[block]) found.push_back(block);
  }
  return found;
}

DomainBlocks::Pins::Pins(DomainBlocks const& blocks, std::span<unsigned int const> list,
                         bool withNeighbors)
    : m_blocks(blocks) {
  if (!blocks.m_packsBlocks) return;
  std::vector<unsigned int> wanted(list.begin(), list.end());
  if (withNeighbors) {
    for (unsigned int const block : list) {
      blocks.visitAround(
          block, [&](unsigned int neighbor, Vec3<int> const&) { wanted.push_back(neighbor); });
    }
    // Overlapping surroundings list a block several times. Two blocks side by side, away from the
    // border, give 2 + 2 * 27 = 56 entries but only 4 * 3 * 3 = 36 blocks.
    std::sort(wanted.begin(), wanted.end());
    wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
  }
  // With the memory reserved, push_back can't fail after addBlockUsage, which would leave a usage
  // that nobody removes.
  m_pinned.reserve(wanted.size());
  try {
    for (unsigned int const block : wanted) {
      blocks[block].addBlockUsage();
      m_pinned.push_back(block);
    }
  } catch (...) {
    // The destructor doesn't run when the constructor throws, so the usages added so far are
    // removed here. The block that failed isn't in m_pinned yet.
    for (unsigned int const block : m_pinned) blocks[block].removeBlockUsage();
    throw;
  }
}

DomainBlocks::Pins::~Pins() {
  for (unsigned int const block : m_pinned) m_blocks[block].removeBlockUsage();
}

}  // namespace pxg::geometry
