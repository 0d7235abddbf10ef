// The four sides of a surface's domain, and codes that tell how two adjacent surfaces lie next to
// each other.

#pragma once

#include <array>

#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry::side {

/// Describes a side of the domain by the parameter that is constant along it, and whether the side
/// is at the upper or the lower bound of that parameter.
struct Bound {
  int constant;  // the parameter that is constant along the side: 0 for u, 1 for v
  bool upper;

  constexpr int running() const { return 1 - constant; }
};

// Stored bodies contain these numbers, so they may not change.
inline constexpr unsigned int TOP = 0;
inline constexpr unsigned int BOTTOM = 1;
inline constexpr unsigned int LEFT = 2;
inline constexpr unsigned int RIGHT = 3;
inline constexpr unsigned int COUNT = 4;

inline constexpr std::array<Bound, COUNT> BOUNDS{{{1, true}, {1, false}, {0, false}, {0, true}}};

/// The order in which the sides are searched for a link. Where several sides match, the first one
/// is taken, so a different order would change results.
inline constexpr std::array<unsigned int, COUNT> SEARCH_ORDER{LEFT, RIGHT, TOP, BOTTOM};

constexpr unsigned int opposite(unsigned int side) { return side ^ 1; }

// An orientation code tells how two linked sides lie on each other. It is a combination of the two
// bits below, and 0xFFFFFFFF for no neighbour. The direction of a side is that of its rising
// parameter.
inline constexpr unsigned int REVERSED = 1;  // the sides run in opposite directions
inline constexpr unsigned int CROSSED = 2;   // one side runs along u, the other along v

constexpr bool isReversed(unsigned int orientation) { return (orientation & REVERSED) != 0; }
constexpr bool isCrossed(unsigned int orientation) { return (orientation & CROSSED) != 0; }

/// Returns one of the two sides of the neighbour to which the given side can be linked: the one
/// that lies at the same bound, upper or lower, as the given side. The other one is opposite to it.
/// The orientation code can't tell which of them is linked, because it is the same in both cases.
constexpr unsigned int atSameBound(unsigned int side, unsigned int orientation) {
  return isCrossed(orientation) ? side ^ 3 : side;
}

}  // namespace pxg::geometry::side
