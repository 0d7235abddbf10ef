// The four sides of a surface's domain, and how the sides of two surfaces lie on each other.

#pragma once

#include <array>

#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry::side {

/// Where a side lies: at the upper or lower bound of the coordinate that is constant along it.
struct Place {
  int constant;  // 0 for u, 1 for v
  bool upper;

  constexpr int running() const { return 1 - constant; }
};

// The numbers are stored with bodies.
inline constexpr unsigned int TOP = 0;
inline constexpr unsigned int BOTTOM = 1;
inline constexpr unsigned int LEFT = 2;
inline constexpr unsigned int RIGHT = 3;
inline constexpr unsigned int COUNT = 4;

inline constexpr std::array<Place, COUNT> PLACES{{{1, true}, {1, false}, {0, false}, {0, true}}};

/// The order in which sides are searched and walked from.
inline constexpr std::array<unsigned int, COUNT> SEARCH_ORDER{LEFT, RIGHT, TOP, BOTTOM};

constexpr unsigned int opposite(unsigned int side) { return side ^ 1; }

// An orientation code compares two sides that lie on each other, both read towards their higher
// parameter. 0xFFFFFFFF stands for no neighbour.
inline constexpr unsigned int REVERSED = 1;  // they run in opposite senses
inline constexpr unsigned int CROSSED = 2;   // one runs along u, the other along v

constexpr bool isReversed(unsigned int orientation) { return (orientation & REVERSED) != 0; }
constexpr bool isCrossed(unsigned int orientation) { return (orientation & CROSSED) != 0; }

/// The neighbour's side at the same bound as this one, upper or lower. Where two such sides meet,
/// the parameter that runs across them changes its sense.
constexpr unsigned int atSameBound(unsigned int side, unsigned int orientation) {
  return isCrossed(orientation) ? side ^ 3 : side;
}

}  // namespace pxg::geometry::side
