// What a step of the shrink-wrap does to a voxel, told from the states around it.
//
// A run follows these rules in all blocks at once, and hosts that take a step block by block follow
// them in one; see block_steps.cpp. They stand in the order in which a run needs them.

#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/void_regions.h"

namespace pxg::geometry::step_rules {

/// What the geometry grows into from some of its voxels.
template <int RIM>
VoxelBits<RIM> reachedByGeometry(StatesAround<RIM> const& states, VoxelBits<RIM> const& front) {
  return front.touching() & ~states.is(VoxelShrinkWrap::GEOMETRY);
}

/// What the wrap grows into from some of its voxels.
template <int RIM>
VoxelBits<RIM> reachedByWrap(StatesAround<RIM> const& states, VoxelBits<RIM> const& wrap,
                             bool faceTestGeometry) {
  auto reached = states.is(VoxelShrinkWrap::INNER_VOID) & wrap.widened();
  if (faceTestGeometry) reached &= ~states.is(VoxelShrinkWrap::GEOMETRY).touching();
  return reached;
}

/// The voxels of a layer that join the wrap, and the wrap that gives way to them.
struct Move {
  VoxelBits<3> joining, givingWay;
};

constexpr int ALL_FACES = 63;

/// Only through the faces that have a bit in the mask, in the order of all lists.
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
    auto const exposed = movable & open.behind(outward);
    move.joining |= exposed.behind(outward);
    move.givingWay |= exposed & layer.behind(-outward);
  }
  move.joining &= layer;
  return move;
}

template <int RIM>
VoxelBits<RIM> wrapAtInnerVoid(StatesAround<RIM> const& states) {
  return states.is(VoxelShrinkWrap::WRAP) & states.is(VoxelShrinkWrap::INNER_VOID).touching();
}

/// The wrap to be removed at one of the voids. What lies beyond the domain neither holds nor
/// removes.
inline VoxelBits<1> removable(StatesAround<1> const& states, bool atOuterVoid) {
  auto const outer = states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain();
  auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
  auto const held =
      ((atOuterVoid ? inner : outer) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
  return states.is(VoxelShrinkWrap::WRAP) & (atOuterVoid ? outer : inner).widened() & ~held;
}

// What geometry holds, or one of the voids.

inline VoxelBits<1> heldFromWithin(StatesAround<1> const& states) {
  return (states.is(VoxelShrinkWrap::INNER_VOID) | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
}

inline VoxelBits<1> heldFromOutside(StatesAround<1> const& states) {
  auto const outer = states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain();
  return (outer | states.is(VoxelShrinkWrap::GEOMETRY)).touching();
}

/// The wrap of a block that has nothing but outer void before it: what can go, and what would join
/// or split voids.
struct ExposedWrap {
  BlockRows removable{}, splitting{};
};

/// Among these voxels, when they are given.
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

/// The outer void that is filled, with inner void across the corner.
template <int RIM>
VoxelBits<RIM> voidInCorners(StatesAround<RIM> const& states, bool isFlat) {
  auto const wrap = states.is(VoxelShrinkWrap::WRAP);
  auto const inner = states.is(VoxelShrinkWrap::INNER_VOID);
  VoxelBits<RIM> inCorner(isFlat);
  for (Vec3<int> const& corner : VoxelGridPositions::m_neighMask) {
    if (!corner.x || !corner.y || (corner.z == 0) != isFlat) continue;
    auto filled =
        inner.behind(corner) & wrap.behind({corner.x, 0, 0}) & wrap.behind({0, corner.y, 0});
    if (corner.z) filled &= wrap.behind({0, 0, corner.z});
    inCorner |= filled;
  }
  return inCorner & states.is(VoxelShrinkWrap::OUTER_VOID);
}

/// Free places on both sides of one.
struct Span {
  int first = 0, last = 0;
  int size() const { return last - first + 1; }
};

/// Whether a step from a wrap voxel leads into an opening that is narrower than the gap size.
///
/// An opening is looked at in the plane across the wrap's way, where a place is free when neither
/// the voxel before nor the one behind the step is geometry. It is wide enough when a free square
/// of the gap size holds the step itself.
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

/// The inner void that joins the wrap from some of its voxels.
inline VoxelBits<2> joiningInside(StatesAround<2> const& states, VoxelBits<2> const& wrap) {
  return states.is(VoxelShrinkWrap::INNER_VOID) & wrap.touching();
}

/// The wrap that can be left behind, where the voids around it hang together.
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

/// The wrap that is taken back.
inline VoxelBits<2> leaving(StatesAround<2> const& states, VoxelBits<2> const& locked) {
  return states.is(VoxelShrinkWrap::WRAP) & states.is(VoxelShrinkWrap::INNER_VOID).touching() &
         ~locked;
}

/// The outer void that takes the place of wrap that leaves.
inline VoxelBits<2> joiningOutside(StatesAround<2> const& states, VoxelBits<2> const& leaving) {
  return states.is(VoxelShrinkWrap::OUTER_VOID) & states.isInDomain() & leaving.touching();
}

}  // namespace pxg::geometry::step_rules
