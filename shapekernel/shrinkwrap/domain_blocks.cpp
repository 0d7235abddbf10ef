#include "shapekernel/shrinkwrap/domain_blocks.h"

#include <algorithm>

namespace pxg::geometry {

DomainBlocks::DomainBlocks(VoxelShrinkWrap const& wrap)
    : m_pool(*wrap.threadPool()),
      m_isFlat(!wrap.isRealVolume()),
      m_packsBlocks(wrap.getCompressionLevel() > 1) {
  BoundingBox<Vec3<int>> const& domain = wrap.voxelDomain();
  if (domain.isEmpty() || wrap.numVoxelBlocks() == 0) return;
  m_size = wrap.voxelBlockSize();
  m_blocks.reserve(static_cast<std::size_t>(m_size.x) * m_size.y * m_size.z);
  Vec3<int> p;
  for (p.z = 0; p.z < m_size.z; ++p.z) {
    for (p.y = 0; p.y < m_size.y; ++p.y) {
      for (p.x = 0; p.x < m_size.x; ++p.x) {
        auto const& block = wrap.voxelBlock(SemiSparseVoxelGrid::voxelAddress(p));
        m_blocks.push_back(
            const_cast<VoxelBlock4States*>(static_cast<VoxelBlock4States const*>(&block)));
      }
    }
  }
}

bool DomainBlocks::hasStates(unsigned int block, unsigned int states) const {
  for (unsigned char state = 0; state < 4; ++state) {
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

std::vector<unsigned int> DomainBlocks::withNeighbors(
    std::vector<unsigned int> const& blocks) const {
  std::vector<char> isNear(size());
  for (unsigned int const block : blocks) {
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
    std::sort(wanted.begin(), wanted.end());
    wanted.erase(std::unique(wanted.begin(), wanted.end()), wanted.end());
  }
  m_pinned.reserve(wanted.size());
  try {
    for (unsigned int const block : wanted) {
      blocks[block].addBlockUsage();
      m_pinned.push_back(block);
    }
  } catch (...) {
    for (unsigned int const block : m_pinned) blocks[block].removeBlockUsage();
    throw;
  }
}

DomainBlocks::Pins::~Pins() {
  for (unsigned int const block : m_pinned) m_blocks[block].removeBlockUsage();
}

}  // namespace pxg::geometry
