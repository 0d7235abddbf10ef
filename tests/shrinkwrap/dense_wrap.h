#pragma once

#include <algorithm>
#include <numeric>
#include <vector>

#include "shapekernel/shrinkwrap/domain_blocks.h"
#include "tests/shrinkwrap/open_wrap.h"

namespace pxg::geometry {

/// An independent implementation of the shrink-wrap for comparison. It stores one byte for each
/// voxel and processes voxels one at a time, which is simple but slow.
class DenseWrap {
 public:
  // Sets of states have one bit for each state, so that several states can be combined.
  static constexpr int OUTER = 1, INNER = 2, GEOMETRY = 4, WRAP = 8;

  explicit DenseWrap(VoxelShrinkWrap const& wrap)
      : m_size(wrap.size()), m_isFlat(!wrap.isRealVolume()) {
    DomainBlocks const blocks(wrap);
    std::vector<unsigned int> all(blocks.size());
    std::iota(all.begin(), all.end(), 0);
    DomainBlocks::Pins const pins(blocks, all, false);
    Vec3<int> const padded = m_size + Vec3<int>(2, 2, 2);
    m_states.resize(static_cast<std::size_t>(padded.x * padded.y * padded.z), BEYOND);
    forEach([&](Vec3<int> const& p) { m_states[indexOf(p)] = wrap.state(p, true); });
    for (Vec3<int> const& d : VoxelGridPositions::m_neighMask) {
      if (m_isFlat && d.z != 0) continue;
      int const axes = std::abs(d.x) + std::abs(d.y) + std::abs(d.z);
      int const offset = static_cast<int>(indexOf(d)) - static_cast<int>(indexOf({}));
      m_around.push_back(offset);
      if (axes == 1) m_faces.push_back(offset);
    }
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
    return states >> (contains(p) ? m_states[indexOf(p)] : 0) & 1;
  }

  /// Returns true when the voxel shares a face with a voxel in one of the given states. Voxels
  /// outside the domain count as outer void.
  bool touches(Vec3<int> const& p, int states) const {
    return anyOf(m_faces, p, states | (states & OUTER) << BEYOND);
  }
  /// Returns true when the voxel has a neighbour in one of the given states. Ignores voxels outside
  /// the domain. When `faces` is false, neighbours across edges and corners count as well.
  bool touchesWithin(Vec3<int> const& p, int states, bool faces) const {
    return anyOf(faces ? m_faces : m_around, p, states);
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

  using Voxels = std::vector<Vec3<int>>;
  /// Finds all voxels that pass the test, then sets their state and returns them.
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
    for (auto const& p : voxels) m_states[indexOf(p)] = static_cast<unsigned char>(state);
  }

  Voxels dilate() {
    return change(2, [&](auto const& p) { return !is(p, GEOMETRY) && touches(p, GEOMETRY); });
  }

  void makeCleanVoid(Voxels seeds) {
    std::replace(m_states.begin(), m_states.end(), 0, 1);
    if (seeds.empty()) seeds.push_back({});
    std::erase_if(seeds, [&](auto const& seed) { return !contains(seed) || !is(seed, INNER); });
    while (!seeds.empty()) {
      Vec3<int> const p = seeds.back();
      seeds.pop_back();
      m_states[indexOf(p)] = 0;
      anyNeighbor(p, true, [&](auto const& q) {
        if (m_states[indexOf(q)] == 1) seeds.push_back(q);
        return false;
      });
    }
  }
  void keepOuterWrap() {
    change(1, [&](auto const& p) { return is(p, WRAP) && !touches(p, OUTER); });
  }

  struct Settings {
    int dilations, contractions, penetration, finalPenetration, gap;
    bool fillsCorners, erodes;
    Voxels seeds;
  };

  /// Computes the wrap. Before the call, the voxels that triangles touch must be marked as
  /// geometry.
  void run(Settings const& settings) {
    m_settings = settings;
    std::vector<Voxels> layers;
    for (int i = 0; i <= settings.dilations; ++i) layers.push_back(dilate());
    set(layers.back(), 3);
    layers.pop_back();
    layers.erase(layers.begin(), layers.begin() + settings.dilations - settings.contractions);
    makeCleanVoid(settings.seeds);
    keepOuterWrap();

    Voxels blocking;
    std::vector<Voxels> joined = {voxels(WRAP)};
    for (; !layers.empty(); layers.pop_back()) {
      joined.push_back(moveOnto(layers.back(), blocking));
      dilateWrap(true);
      if (settings.erodes) {
        for (Voxels& layer : joined) erode(&layer);
        erode(nullptr);
      } else {
        removeAtVoid(OUTER);
      }
      removeAtVoid(INNER);
    }
    dilateWrap(false);
    retract({});
    thinOut();
    while (settings.fillsCorners && fillCorners(blocking)) {
    }
    keepOuterWrap();
    if (settings.penetration > 0) {
      Voxels locked, gaps;
      for (int i = 0; i < settings.penetration; ++i) {
        if (settings.gap > 0) {
          auto const narrow = change(2, [&](auto const& p) { return isInGap(p); });
          gaps.insert(gaps.end(), narrow.begin(), narrow.end());
        }
        if (i == 0) locked = voxelsWhere([&](auto const& p) { return isWrapAt(p, INNER); });
        if (!penetrate()) break;
      }
      thinOut();
      for (int i = 0; i < 2 * settings.penetration && retract(locked); ++i) {
      }
      set(gaps, 1);
    }
    if (settings.finalPenetration > 0) {
      for (int i = 0; i < settings.finalPenetration && penetrate(); ++i) {
      }
      thinOut();
    }
    makeCleanVoid(settings.seeds);
    erodeOneByOne();
    removeAtVoid(INNER);
  }

  template <typename Test>
  Voxels voxelsWhere(Test const& test) const {
    Voxels found;
    forEach([&](Vec3<int> const& p) {
      if (test(p)) found.push_back(p);
    });
    return found;
  }
  Voxels voxels(int states) const {
    return voxelsWhere([&](auto const& p) { return is(p, states); });
  }

  /// Returns the number of separate regions of void around the voxel. `voids` are the states that
  /// count as void. With `twoRings`, void around the neighbouring wrap voxels counts as well.
  /// Regions are connected only within the bounding box of the void voxels found.
  ///
  /// Returns 0 when the voxel shares a face with a voxel in one of the `stopping` states, or when
  /// it doesn't share a face with outer void.
  int numVoids(Vec3<int> const& p, int voids, int stopping, bool twoRings) const {
    if (touches(p, stopping) || !touches(p, OUTER)) return 0;
    Voxels starts;
    BoundingBox<Vec3<int>> box;
    auto const start = [&](auto const& q) {
      if (is(q, voids)) {
        starts.push_back(q);
        box.extend(q);
      }
      return false;
    };
    anyNeighbor(p, true, start);
    anyNeighbor(p, true, [&](auto const& q) {
      if (twoRings && is(q, WRAP)) {
        box.extend(q);
        anyNeighbor(q, true, start);
      }
      return false;
    });
    int count = 0;
    Voxels seen;
    for (auto const& first : starts) {
      Voxels next = {first};
      bool isNew = false;
      while (!next.empty()) {
        Vec3<int> const q = next.back();
        next.pop_back();
        if (!box.contains(q) || !is(q, voids)) continue;
        if (std::find(seen.begin(), seen.end(), q) != seen.end()) continue;
        seen.push_back(q);
        isNew = true;
        anyNeighbor(q, true, [&](auto const& r) { return next.push_back(r), false; });
      }
      count += isNew;
    }
    return count;
  }

 private:
  /// The state of an additional layer of voxels around the domain. They count as outer void.
  static constexpr int BEYOND = 4;

  bool anyOf(std::vector<int> const& offsets, Vec3<int> const& p, int states) const {
    unsigned char const* const state = &m_states[indexOf(p)];
    return std::any_of(offsets.begin(), offsets.end(),
                       [&](int offset) { return states >> state[offset] & 1; });
  }

  void remove(Voxels const& voxels, Voxels& from) const {
    std::vector<bool> isRemoved(m_states.size());
    for (auto const& p : voxels) {
      if (contains(p)) isRemoved[indexOf(p)] = true;
    }
    std::erase_if(from, [&](auto const& p) { return isRemoved[indexOf(p)]; });
  }

  bool isWrapAt(Vec3<int> const& p, int states) const { return is(p, WRAP) && touches(p, states); }

  /// Moves the wrap onto a layer, which is one step of the contraction. Returns the voxels that
  /// have joined the wrap.
  Voxels moveOnto(Voxels const& layer, Voxels& blocking) {
    Voxels joining, left, givingWay;
    for (auto const& v : layer) {
      bool isReached = false;
      anyNeighbor(v, true, [&](auto const& a) {
        Vec3<int> const behind = a + a - v;
        if (is(a, WRAP) && contains(behind) && is(behind, OUTER) && !touches(behind, INNER) &&
            !touches(a, INNER)) {
          isReached = true;
          if (!m_settings.erodes) givingWay.push_back(a);
        }
        return false;
      });
      (isReached ? joining : left).push_back(v);
    }
    set(joining, 3);
    set(left, 1);
    std::erase_if(givingWay, [&](auto const& a) { return touches(a, INNER); });
    set(givingWay, 0);
    for (auto const& v : joining) {
      if (isWrapAt(v, INNER)) blocking.push_back(v);
    }
    return joining;
  }

  void dilateWrap(bool awayFromGeometry) {
    change(3, [&](auto const& p) {
      return is(p, INNER) && touchesWithin(p, WRAP, false) &&
             !(awayFromGeometry && touches(p, GEOMETRY));
    });
  }

  bool removeAtVoid(int removing) {
    int const holding = (OUTER | INNER | GEOMETRY) & ~removing;
    return !change(removing == OUTER ? 0 : 1, [&](auto const& p) {
              return is(p, WRAP) && touchesWithin(p, removing, false) &&
                     !touchesWithin(p, holding, true);
            }).empty();
  }

  void thinOut() {
    if (m_settings.erodes) {
      while (erode(nullptr)) {
      }
    } else {
      change(0, [&](auto const& p) { return is(p, WRAP) && !touches(p, INNER | GEOMETRY); });
      change(1, [&](auto const& p) {
        return is(p, WRAP) && !touchesWithin(p, OUTER | GEOMETRY, true);
      });
    }
    removeAtVoid(INNER);
  }

  bool fillCorners(Voxels const& blocking) {
    auto filled = voxelsWhere([&](auto const& p) {
      return is(p, OUTER) && touches(p, WRAP) && anyNeighbor(p, false, [&](auto const& q) {
               Vec3<int> const d = q - p;
               if (!d.x || !d.y || (!d.z && !m_isFlat) || !is(q, INNER)) return false;
               return is(p + Vec3<int>(d.x, 0, 0), WRAP) && is(p + Vec3<int>(0, d.y, 0), WRAP) &&
                      (m_isFlat || is(p + Vec3<int>(0, 0, d.z), WRAP));
             });
    });
    remove(blocking, filled);
    set(filled, 3);
    return removeAtVoid(INNER);
  }

  bool penetrate() {
    Voxels released;
    if (m_settings.erodes) {
      released = voxelsWhere([&](auto const& p) {
        int const count = is(p, WRAP) ? numVoids(p, OUTER | INNER, GEOMETRY, true) : 0;
        return (count == 1 || count == 2) && touches(p, INNER);
      });
    }
    auto const reached = change(3, [&](auto const& p) { return is(p, INNER) && touches(p, WRAP); });
    set(released, 0);
    if (m_settings.erodes) erode(nullptr);
    return !reached.empty();
  }

  bool retract(Voxels const& locked) {
    auto leaving = voxelsWhere([&](auto const& p) { return isWrapAt(p, INNER); });
    remove(locked, leaving);
    Voxels joining;
    for (auto const& p : leaving) {
      anyNeighbor(p, true, [&](auto const& q) {
        if (contains(q) && is(q, OUTER)) joining.push_back(q);
        return false;
      });
    }
    set(leaving, 1);
    set(joining, 3);
    return !leaving.empty();
  }

  /// Returns true when there is a narrow gap between this inner void voxel and a neighbouring wrap
  /// voxel. A gap is narrow when every square across it that is as wide as the gap size contains
  /// geometry.
  bool isInGap(Vec3<int> const& b) const {
    int const g = m_settings.gap;
    return is(b, INNER) && anyNeighbor(b, true, [&](auto const& a) {
             if (!is(a, WRAP)) return false;
             std::array<Vec3<int>, 2> across;
             int count = 0;
             for (int axis = 0; axis < (m_isFlat ? 2 : 3); ++axis) {
               if ((b - a)[axis] == 0) across[count++] = Vec3<int>::axis(axis + 1);
             }
             auto const isFree = [&](int i, int j) {
               Vec3<int> const q = across[0] * i + across[1] * j;
               return !is(a + q, GEOMETRY) && !is(b + q, GEOMETRY);
             };
             auto const isSquareFree = [&](int i, int j) {
               for (int k = 0; k < (m_isFlat ? g : g * g); ++k) {
                 if (!isFree(i + k % g, j + k / g)) return false;
               }
               return true;
             };
             for (int i = 1 - g; i <= 0; ++i) {
               for (int j = m_isFlat ? 0 : 1 - g; j <= 0; ++j) {
                 if (isSquareFree(i, j)) return false;
               }
             }
             return true;
           });
  }

  bool erode(Voxels* layer) {
    for (bool eroded = false;; eroded = true) {
      Voxels removable, held;
      for (auto const& v : layer ? *layer : voxels(WRAP)) {
        int const count = is(v, WRAP) ? numVoids(v, OUTER, INNER | GEOMETRY, true) : 0;
        if (count == 1) removable.push_back(v);
        if (count < 2) continue;
        anyNeighbor(v, true, [&](auto const& exposed) {
          if (!is(exposed, OUTER)) return false;
          return anyNeighbor(v, true, [&](auto const& beside) {
            if ((beside - v).dot(exposed - v) == 0) held.push_back(beside);
            return false;
          });
        });
      }
      Voxels gone = removable;
      remove(held, gone);
      set(gone, 0);
      if (layer) remove(removable, *layer);
      if (gone.empty()) return eroded;
      if (layer && gone.size() == removable.size()) return true;
    }
  }

  /// Erodes the wrap by one voxel after the other, in the order of the blocks and of the voxels in
  /// each block.
  void erodeOneByOne() {
    auto wrap = voxels(WRAP);
    std::stable_sort(wrap.begin(), wrap.end(), [](auto const& a, auto const& b) {
      return VoxelGridPositions::voxelBlockIndexOfVoxelPos(a) <
             VoxelGridPositions::voxelBlockIndexOfVoxelPos(b);
    });
    for (auto const& v : wrap) {
      if (numVoids(v, OUTER, INNER | GEOMETRY, false) == 1) set({v}, 0);
    }
  }

  std::size_t indexOf(Vec3<int> const& p) const {
    return static_cast<std::size_t>(((p.z + 1) * (m_size.y + 2) + p.y + 1) * (m_size.x + 2) + p.x +
                                    1);
  }

  Vec3<int> m_size;
  bool m_isFlat;
  // The differences between the index of a voxel and the indices of its neighbours.
  std::vector<int> m_faces, m_around;
  std::vector<unsigned char> m_states;
  Settings m_settings{};
};

/// Fills some blocks with voids of many sizes, between walls that have holes. Leaves the other
/// blocks empty.
inline void fillWithVoids(OpenWrap& wrap, unsigned int seed) {
  std::mt19937 random(seed);
  DenseWrap(wrap).forEach([&](Vec3<int> const& p) {
    if (p.x >= 64) return;
    bool const isWall = p.x % 9 == 4 || p.y % 7 == 5 || p.z % 11 == 7;
    unsigned int const dice = random() % 40;
    if (isWall && dice > 0) wrap.setState(p, dice % 2 ? 2 : 3, 0);
    if (!isWall && dice < 12) wrap.setState(p, dice % 4, 0);
  });
}

}  // namespace pxg::geometry
