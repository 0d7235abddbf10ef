/*
 * Supplies a shared table of inputs and settings, together with the function that carries one out.
 * Tests loop over the table to compare complete runs, both in space and flat, with runs done in
 * another way.
 */
#pragma once

#include <vector>

#include "tests/shrinkwrap/open_wrap.h"

namespace pxg::geometry {

struct RunCase {
  char const* name;
  Soup soup;
  VoxelShrinkWrapConfig config;
  bool isFlat = false;
};

inline Soup joined(Soup a, Soup const& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

/// A box that is open at the top, with a smaller closed box inside.
inline Soup openBox() {
  Soup soup = boxSoup({}, {24, 20, 18});
  // Triangles 2 and 3 of boxSoup() form the face at the highest z, here z = 18.
  soup.erase(soup.begin() + 2, soup.begin() + 4);
  return joined(soup, boxSoup({8, 7, 6}, {14, 12, 11}));
}

inline Soup flattened(Soup soup) {
  for (auto& triangle : soup) {
    // One common height gives the soup no extent in z, as a flat grid needs.
    for (auto& corner : triangle) corner.z = 0.3f;
  }
  return soup;
}

inline std::vector<RunCase> runCases() {
  Soup const scattered = randomSoup(3, 40, 20, 8);
  Soup const filledBox = joined(openBox(), randomSoup(5, 60, 18, 6));
  return {
      {"an open box", openBox(), {.holeSize = 4}},
      {"scattered triangles with an offset", scattered, {.holeSize = 6, .offset = 3}},
      {"corners that stay", scattered, {.holeSize = 5, .retractNonConvexRegions = 0}},
      {"inner voids", filledBox, {.holeSize = 9, .penetrationDepth = 6}},
      {"gaps", filledBox, {.holeSize = 9, .blockingGapSize = 3, .penetrationDepth = 6}},
      {"voids that stay open", filledBox, {.holeSize = 7, .finalPenetrationDepth = 5}},
      {"erosion",
       filledBox,
       {.holeSize = 7, .penetrationDepth = 5, .finalPenetrationDepth = 2, .useErosion = 1}},
      {"a flat grid",
       flattened(filledBox),
       {.holeSize = 4, .blockingGapSize = 3, .penetrationDepth = 4},
       true},
      {"erosion of a flat grid", flattened(scattered), {.holeSize = 5, .useErosion = 1}, true},
  };
}

// Adds the triangles before it starts, so it is meant for one call per wrap. The tests expect 0
// for a finished run, 1 for a cancelled one and -1 for a failure.
inline int run(OpenWrap& wrap, RunCase const& c) {
  wrap.addSTLTriangles(c.soup, true, 1);
  return c.isFlat ? wrap.run2D(c.config) : wrap.run(c.config);
}

}  // namespace pxg::geometry
