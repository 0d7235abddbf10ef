#pragma once

#include <numeric>
#include <vector>

#include "shapekernel/shrinkwrap/domain_blocks.h"
#include "tests/shrinkwrap/open_wrap.h"

namespace pxg::geometry {

/// The same wrap on a plain array of bytes, voxel by voxel and without haste.
class DenseWrap {
 public:
  static constexpr int OUTER = 1, INNER = 2, GEOMETRY = 4, WRAP = 8;  // sets of states

  explicit DenseWrap(VoxelShrinkWrap const& wrap)
      : m_size(wrap.size()), m_isFlat(!wrap.isRealVolume()) {
    DomainBlocks const blocks(wrap);
    std::vector<unsigned int> all(blocks.size());
    std::iota(all.begin(), all.end(), 0);
    DomainBlocks::Pins const pins(blocks, all, false);
    forEach([&](Vec3<int> const& p) { m_states.push_back(wrap.state(p, true)); });
  }

  bool operator==(DenseWrap const& other) const { return m_states == other.m_states; }
  std::size_t numDifferences(DenseWrap const& other) const {
    std::size_t count = 0;
    for (std::size_t i = 0; i < m_states.size(); ++i) count += m_states[i] != other.m_states[i];
    return count;
  }

  template <typename Visit>
  void forEach(Visit const& visit) const {
    for (int z = 0; z < m_size.z; ++z) {
      for (int y = 0; y < m_size.y; ++y) {
        for (int x = 0; x < m_size.x; ++x) visit(Vec3<int>(x, y, z));
      }
    }
  }

  bool contains(Vec3<int> const& p) const {
    return BoundingBox<Vec3<int>>({}, m_size - Vec3<int>(1, 1, 1)).contains(p);
  }
  bool is(Vec3<int> const& p, int states) const {
    return states >> (contains(p) ? m_states[place(p)] : 0) & 1;
  }

  /// Whether a neighbour is in one of the states, behind a face or anywhere around.
  bool touches(Vec3<int> const& p, int states) const {
    return anyNeighbor(p, true, [&](Vec3<int> const& q) { return is(q, states); });
  }
  bool touchesWithin(Vec3<int> const& p, int states, bool faces) const {
    return anyNeighbor(p, faces, [&](Vec3<int> const& q) { return contains(q) && is(q, states); });
  }
  template <typename Test>
  bool anyNeighbor(Vec3<int> const& p, bool faces, Test const& test) const {
    for (Vec3<int> const& d : VoxelGridPositions::m_neighMask) {
      int const axes = std::abs(d.x) + std::abs(d.y) + std::abs(d.z);
      if ((faces && axes > 1) || (m_isFlat && d.z != 0)) continue;
      if (test(p + d)) return true;
    }
    return false;
  }

  /// All voxels that pass the test take the state, at once.
  using Voxels = std::vector<Vec3<int>>;
  template <typename Test>
  Voxels change(int state, Test const& test) {
    Voxels changed;
    forEach([&](Vec3<int> const& p) {
      if (test(p)) changed.push_back(p);
    });
    set(changed, state);
    return changed;
  }
  void set(Voxels const& voxels, int state) {
    for (auto const& p : voxels) m_states[place(p)] = static_cast<unsigned char>(state);
  }

  Voxels dilate() {
    return change(2, [&](auto const& p) { return !is(p, GEOMETRY) && touches(p, GEOMETRY); });
  }

  void makeCleanVoid(Voxels seeds) {
    change(1, [&](auto const& p) { return is(p, OUTER); });
    if (seeds.empty()) seeds.push_back({});
    while (!seeds.empty()) {
      Vec3<int> const p = seeds.back();
      seeds.pop_back();
      if (!contains(p) || !is(p, INNER)) continue;
      set({p}, 0);
      anyNeighbor(p, true, [&](auto const& q) { return seeds.push_back(q), false; });
    }
  }
  void keepOuterWrap() {
    change(1, [&](auto const& p) { return is(p, WRAP) && !touches(p, OUTER); });
  }

 private:
  std::size_t place(Vec3<int> const& p) const {
    return static_cast<std::size_t>((p.z * m_size.y + p.y) * m_size.x + p.x);
  }

  Vec3<int> m_size;
  bool m_isFlat;
  std::vector<unsigned char> m_states;
};

}  // namespace pxg::geometry
