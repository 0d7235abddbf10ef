// The rules of a shrink-wrap: which voxels each step changes, depending on the states around them.
//
// A run applies these rules to all blocks at once. The functions in block_steps.cpp apply them to
// one block at a time. The rules are in the order in which a run needs them.

#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/void_regions.h"

namespace pxg::geometry::step_rules {

/// Returns the voxels into which the geometry grows from the voxels in `front`.
template <int RIM>
VoxelBits<RIM> reachedByGeometry(StatesAround<RIM> const& states, VoxelBits<RIM> const& front) {
  return front.touching() & ~states.is(VoxelShrinkWrap::GEOMETRY);
}

/// Returns the inner void into which the wrap grows from the voxels in `wrap`. With
/// `faceTestGeometry`, leaves out voxels that share a face with geometry.
template <int RIM>
VoxelBits<RIM> reachedByWrap(StatesAround<RIM> const& states, VoxelBits<RIM> const& wrap,
                             bool faceTestGeometry) {
  auto reached = states.is(VoxelShrinkWrap::INNER_VOID) & wrap.widened();
  if (faceTestGeometry) reached &= ~states.is(VoxelShrinkWrap::GEOMETRY).touching();
  return reached;
}

/// A move of the wrap inward onto a layer that the dilation has added before: the voxels of the
/// layer that join the wrap, and the wrap voxels that can become outer void in exchange.
struct Move {
  VoxelBits<3> joining, givingWay;
};

/// The value of the argument `faces` of moveOnto that selects all six directions.
constexpr int ALL_FACES = 63;

/// Finds the voxels that change when the wrap moves inward onto a layer. A wrap voxel can move when
/// outer void lies on one side and a voxel of the layer on the opposite side. Neither the wrap
/// voxel nor the outer void voxel may share a face with inner void. `faces` has a bit for each of
/// the directions in m_faceNeighMask; only directions whose bit is set are considered.
inline Move moveOnto(VoxelBits<3> const& layer, StatesAround<3> const& states, bool isFlat,
                     int faces) {
  auto const awayFromInnerVoid = ~states.is(VoxelShrinkWrap::INNER_VOID).touching();
  auto const movable = states.is(VoxelShrinkWrap::WRAP) & awayFromInnerVoid;
  auto const open =
      states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain() & awayFromInnerVoid;
  Move move{VoxelBits<3>(isFlat), VoxelBits<3>(isFlat)};
  for (std::size_t face = 0; face < VoxelGridPositions::m_faceNeighMask.size(); ++face) {
    Vec3<int> const& outward = VoxelGridPositions::m_faceNeighMask[face];
    if ((isFlat && outward.z != 0) || !(faces >> face & 1)) continue;
    auto const exposed = movable & open.withNeighborAt(outward);
    move.joining |= exposed.withNeighborAt(outward);
    move.givingWay |= exposed & layer.withNeighborAt(-outward);
  }
  move.joining &= layer;
  return move;
}

/// Returns the wrap voxels that share a face with inner void.
template <int RIM>
VoxelBits<RIM> wrapAtInnerVoid(StatesAround<RIM> const& states) {
  return states.is(VoxelShrinkWrap::WRAP) & states.is(VoxelShrinkWrap::INNER_VOID).touching();
}

/// Returns the wrap voxels that can become void: outer void when `atOuterVoid` is true, otherwise
/// inner void. Such a voxel touches this void, at least at a corner, and shares no face with
/// geometry or with the other void. Voxels outside the domain are ignored.
inline VoxelBits<1> removable(StatesAround<1> const& states, bool atOuterVoid) {
  auto const outer = states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain();
  auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
  auto const held =
      ((atOuterVoid ? inner : outer) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
  return states.is(VoxelShrinkWrap::WRAP) & (atOuterVoid ? outer : inner).widened() & ~held;
}

// Return the voxels that share a face with geometry or with one of the voids: inner void for
// heldFromWithin, outer void for heldFromOutside. Wrap voxels among them must stay in the wrap.

inline VoxelBits<1> heldFromWithin(StatesAround<1> const& states) {
  return (states.is(VoxelShrinkWrap::INNER_VOID) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
}

inline VoxelBits<1> heldFromOutside(StatesAround<1> const& states) {
  auto const outer = states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain();
  return (outer | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
}

/// The wrap voxels of a block that share a face with outer void, but not with inner void or
/// geometry. Those in `splitting` separate two regions of outer void, which their removal would
/// join. Those in `removable` can be removed.
struct ExposedWrap {
  BlockRows removable{}, splitting{};
};

/// Finds the wrap voxels that share a face with outer void, but not with inner void or geometry.
/// When `among` is not null, considers only the voxels in `among`.
inline ExposedWrap exposedWrap(StatesAround<2> const& states, bool isFlat, BlockRows const* among) {
  VoxelBits<2> const outer = states.is(VoxelShrinkWrap::OUTER_VOID),
                     wrap = states.is(VoxelShrinkWrap::WRAP);
  VoxelBits<2> const held =
      (states.is(VoxelShrinkWrap::INNER_VOID) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
  BlockRows tested = (wrap & outer.touching() & ~held).block();
  if (among) tested = common(tested, *among);
  ExposedWrap exposed;
  forEachVoxel(tested, [&](Vec3<int> const& voxel) {
    bool const splitsVoid = numVoidRegionsInTwoRings(cubeAround(outer, voxel, isFlat),
                                                     cubeAround(wrap, voxel, isFlat)) > 1;
    addVoxel(splitsVoid ? exposed.splitting : exposed.removable, voxel);
  });
  return exposed;
}

/// Returns the outer void voxels in concave corners of the wrap. Such a voxel has wrap beside it
/// along each axis, and inner void diagonally across the corner.
template <int RIM>
VoxelBits<RIM> voidInCorners(StatesAround<RIM> const& states, bool isFlat) {
  auto const wrap = states.is(VoxelShrinkWrap::WRAP);
  auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
  VoxelBits<RIM> inCorner(isFlat);
  for (Vec3<int> const& corner : VoxelGridPositions::m_neighMask) {
    if (!corner.x || !corner.y || (corner.z == 0) != isFlat) continue;
    auto filled = inner.withNeighborAt(corner) & wrap.withNeighborAt({corner.x, 0, 0}) &
                  wrap.withNeighborAt({0, corner.y, 0});
    if (corner.z) filled &= wrap.withNeighborAt({0, 0, corner.z});
    inCorner |= filled;
  }
  return inCorner & states.is(VoxelShrinkWrap::OUTER_VOID);
}

/// A range of positions on a line, relative to a start position. The start is position 0 and always
/// belongs to the range.
struct Span {
  int first = 0, last = 0;
  int size() const { return last - first + 1; }
};

/// Returns true when the step from the wrap voxel `from` to its neighbour leads into an opening
/// that is narrower than `gapSize`.
///
/// The opening is measured in the plane perpendicular to the step. A position in this plane is free
/// when neither the voxel there nor its neighbour in the direction of the step is geometry. The
/// opening is wide enough when a square of free positions contains `from` and has a side of
/// `gapSize`.
template <typename IsGeometry>
bool isNarrow(Vec3<int> const& from, Vec3<int> const& step, int gapSize, bool isFlat,
              IsGeometry const& isGeometry) {
  auto const isFree = [&](Vec3<int> const& position) {
    return !isGeometry(position) && !isGeometry(position + step);
  };
  /// Returns the range of free positions on the line through `from` in this direction. The search
  /// ends after `gapSize` - 1 positions on each side, because a square that contains `from` and has
  /// a side of `gapSize` can't reach farther.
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

  // For each position of the current row, the side length of a square: the largest one that
  // consists of free positions and has its corner with the highest coordinates at this position.
  std::vector<int> sides(static_cast<std::size_t>(along.size()) + 1);
  for (int j = aside.first; j <= aside.last; ++j) {
    int before = 0;  // side length of the square at the previous position in the previous row
    for (int i = along.first; i <= along.last; ++i) {
      auto const index = static_cast<std::size_t>(i - along.first + 1);
      int const above = sides[index];
      sides[index] = isFree(from + first * i + second * j)
                         ? std::min({above, before, sides[index - 1]}) + 1
                         : 0;
      if (sides[index] >= gapSize) return false;
      before = above;
    }
  }
  return true;
}

/// Returns the inner void voxels that join the wrap when it moves inward from the voxels in `wrap`.
inline VoxelBits<2> joiningInside(StatesAround<2> const& states, VoxelBits<2> const& wrap) {
  return states.is(VoxelShrinkWrap::INNER_VOID) & wrap.touching();
}

/// Returns the wrap voxels that become outer void when the wrap moves inward. These voxels share
/// faces with both outer and inner void, but not with geometry. A voxel stays in the wrap when more
/// than two separate regions of void meet around it.
inline BlockRows leftBehind(StatesAround<2> const& states, bool isFlat) {
  VoxelBits<2> const inner = states.is(VoxelShrinkWrap::INNER_VOID),
                     outer = states.is(VoxelShrinkWrap::OUTER_VOID);
  VoxelBits<2> const wrap = states.is(VoxelShrinkWrap::WRAP), anyVoid = inner | outer;
  BlockRows left{};
  forEachVoxel((wrap & inner.touching() & outer.touching() &
                ~states.is(VoxelShrinkWrap::GEOMETRY).touching())
                   .block(),
               [&](Vec3<int> const& voxel) {
                 int const numRegions = numVoidRegionsInTwoRings(cubeAround(anyVoid, voxel, isFlat),
                                                                 cubeAround(wrap, voxel, isFlat));
                 if (numRegions <= 2) addVoxel(left, voxel);
               });
  return left;
}

/// Returns the wrap voxels that become inner void when the wrap moves back out of an inner void by
/// one voxel. Locked voxels stay in the wrap.
inline VoxelBits<2> leaving(StatesAround<2> const& states, VoxelBits<2> const& locked) {
  return states.is(VoxelShrinkWrap::WRAP) & states.is(VoxelShrinkWrap::INNER_VOID).touching() &
         ~locked;
}

/// Returns the outer void voxels that join the wrap when the voxels in `leaving` leave it.
inline VoxelBits<2> joiningOutside(StatesAround<2> const& states, VoxelBits<2> const& leaving) {
  return states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain() & leaving.touching();
}

}  // namespace pxg::geometry::step_rules
