#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Surface = Face::Surface;

/// Returns the two ends of a side in space, in the direction of the rising parameter.
std::array<Vec3<double>, 2> endsOf(Surface const& surface, unsigned int side) {
  Vec2<double> const ranges[] = {surface.domainRangeU(), surface.domainRangeV()};
  auto const [k, isUpper] = side::BOUNDS[side];
  std::array<Vec3<double>, 2> ends;
  for (int i = 0; i < 2; ++i) {
    Vec2<double> uv;
    uv[k] = isUpper ? ranges[k].y : ranges[k].x;
    uv[1 - k] = i == 0 ? ranges[1 - k].x : ranges[1 - k].y;
    surface.eval(ends[i], uv);
  }
  return ends;
}

/// Checks the links between two tiles: sides have to be linked exactly where their ends coincide.
void expectLinksWhereSidesMeet(Surface const& a, Surface const& b) {
  for (unsigned int s = 0; s < side::COUNT; ++s) {
    unsigned int expected = NO_ID, back = NO_ID;
    auto const ends = endsOf(a, s);
    for (unsigned int t = 0; t < side::COUNT; ++t) {
      auto const others = endsOf(b, t);
      bool const isSame = ends == others, isReversed = ends[0] == others[1] && ends[1] == others[0];
      if (!isSame && !isReversed) continue;
      expected = (isReversed ? side::REVERSED : 0) + ((s < 2) != (t < 2) ? side::CROSSED : 0);
      back = t;
    }
    ASSERT_EQ(a.neighbor(s), back == NO_ID ? nullptr : &b);
    if (back == NO_ID) continue;
    EXPECT_EQ(a.neighborOrientation(s), expected);
    EXPECT_EQ(a.neighborSide(s), back);
  }
}

TEST(PatchNeighbors, SidesAreLinkedHoweverThePatchesAreTurned) {
  // The second position is 10 km from the origin. There, neighbouring floats differ by more than
  // the tolerance.
  for (Vec3<double> const& low : {Vec3<double>(), Vec3<double>(1e7, 1e7, 1e7)}) {
    for (int directions = 0; directions < 64; ++directions) {
      Body body;
      addFace(body, makeTile(low, directions % 8));
      addFace(body, makeTile(low + Vec3<double>(10, 0, 0), directions / 8));
      EXPECT_TRUE(body.determineSurfaceNeighbors(0.01, {}));
      expectLinksWhereSidesMeet(*body.face(0)->surface(), *body.face(1)->surface());
      expectLinksWhereSidesMeet(*body.face(1)->surface(), *body.face(0)->surface());
      EXPECT_FALSE(body.determineSurfaceNeighbors(0.01, {}));
    }
  }
}

TEST(PatchNeighbors, SurfacesWithoutAWholeCommonSideAreNotLinked) {
  NURBSSurface const tile = makeTile({}, 0);
  auto const strip = [](double x, double y, double length) {
    return makeRectangle({x, y, 0}, {length, 0, 0}, {0, 0.4, 0});
  };
  std::vector<std::vector<NURBSSurface>> const cases = {
      {tile, tile},                         // duplicate surfaces aren't neighbours
      {tile, makeTile({10, 5, 0}, 0)},      // touch along half a side only
      {strip(0, 0, 10), strip(10, 0, 10)},  // the common side is too short
      // A cylinder wall is closed, so its four corners are only two different points. Such surfaces
      // get no neighbours.
      {makeCylinderWall(5, 10), makeCylinderWall(5, -10)},
      {tile, NURBSSurface()},
  };
  for (std::size_t i = 0; i < cases.size(); ++i) {
    Body body;
    for (NURBSSurface const& surface : cases[i])
      body.createFace(0xFFFFFFFF)->surface()->copy(surface);
    EXPECT_FALSE(body.determineSurfaceNeighbors(0.01, {})) << i;
    for (unsigned int side = 0; side < side::COUNT; ++side) {
      EXPECT_EQ(body.face(0)->surface()->neighbor(side), nullptr) << i;
    }
  }
}

TEST(PatchNeighbors, TheClosestSideWinsUnlessThereIsALink) {
  for (bool const isLinked : {false, true}) {
    Body body;
    addFace(body, makeTile({}, 0));
    addFace(body, makeTile({10, 0, 0.05}, 0));
    addFace(body, makeTile({10, 0, 0.02}, 0));
    Surface &tile = *body.face(0)->surface(), &far = *body.face(1)->surface(),
            &near = *body.face(2)->surface();
    if (isLinked) {
      tile.setNeighbor(side::RIGHT, &far, 0);
      far.setNeighbor(side::LEFT, &tile, 0);
    }
    body.determineSurfaceNeighbors(0.1, {0, 1, 2});
    EXPECT_EQ(tile.neighbor(side::RIGHT), isLinked ? &far : &near);
    EXPECT_EQ(far.neighbor(side::LEFT), isLinked ? &tile : nullptr);
    EXPECT_EQ(near.neighbor(side::LEFT), isLinked ? nullptr : &tile);
  }
}

TEST(PatchNeighbors, TheClosestSideWinsInAnyUnit) {
  for (double const millimetre : {0.001, 1.0, 1000.0}) {
    Body body;
    Vec3<double> const x(10 * millimetre, 0, 0), y(0, 10 * millimetre, 0);
    for (Vec3<double> const& corner :
         {Vec3<double>(), x + Vec3<double>(0, 0, 5e-5 * millimetre), x}) {
      addFace(body, makeRectangle(corner, x, y));
    }
    body.setNurbsPointEpsilon(1e-4 * millimetre);
    body.determineSurfaceNeighbors(0.01 * millimetre, {});
    EXPECT_EQ(body.face(0)->surface()->neighbor(side::RIGHT), body.face(2)->surface())
        << millimetre;
  }
}

// Four sides meet in each shared edge of the two boxes. Their distances are only rounding errors,
// so they can't decide which sides are linked.
TEST(PatchNeighbors, NoSideOfTouchingSolidsIsLeftOver) {
  Body body;
  addBox(body, {123.4, -777.7, 3.3}, {10.1, 20.3, 30.7});
  addBox(body, {123.4, -777.7, 34}, {10.1, 20.3, 30.7});
  EXPECT_TRUE(body.determineSurfaceNeighbors(0.01, {}));
  for (int f = 0; f < body.numFaces(); ++f) {
    for (unsigned int side = 0; side < side::COUNT; ++side) {
      EXPECT_LT(body.face(f)->surface()->neighborSide(side), side::COUNT) << f << " " << side;
    }
  }
  EXPECT_FALSE(body.determineSurfaceNeighbors(0.01, {}));
}

TEST(PatchNeighbors, ARowTellsHowEachPatchIsTurned) {
  int const directions[] = {3, 5, 0, 6, 1, 2, 7, 4};
  for (int const start : {0, 2, 7}) {
    Body body;
    for (int i = 0; i < 8; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, directions[i]));
    body.determineSurfaceNeighbors(0.01, {});
    /// Returns which parameter of tile i (0 for u, 1 for v) runs along the row (axis 0) or across
    /// it (axis 1), and whether it runs in the negative direction.
    auto const parameterAlong = [&](int i, int axis) {
      int const k = directions[i] & 1 ? 1 - axis : axis;
      return std::pair(k, (directions[i] >> (k + 1) & 1) != 0);
    };
    std::list<Body::SurfaceOrientTupel> row;
    auto const [startAlong, isStartDown] = parameterAlong(start, 0);
    body.neighboredSurfaces(row, body.face(start)->surface(), startAlong == 0, nullptr);
    ASSERT_EQ(row.size(), 8u);
    if (row.front().surface != body.face(0)->surface()) row.reverse();
    int i = 0;
    for (Body::SurfaceOrientTupel const& reached : row) {
      EXPECT_EQ(reached.surface, body.face(i)->surface());
      auto const [along, isDown] = parameterAlong(i, 0);
      EXPECT_EQ(reached.swapOtherParameter, isDown != isStartDown);
      EXPECT_EQ(side::isCrossed(reached.orientation), along != startAlong);
      EXPECT_EQ(side::isReversed(reached.orientation),
                parameterAlong(i, 1).second != parameterAlong(start, 1).second);
      ++i;
    }
    body.neighboredSurfaces(row, body.face(start)->surface(), startAlong != 0, nullptr);
    EXPECT_EQ(row.size(), 1u);
  }
}

TEST(PatchNeighbors, ARowEndsWhereItClosesAndAtOtherGroups) {
  Body body = makeRing(6, 4);
  body.determineSurfaceNeighbors(0.01, {});
  std::list<Body::SurfaceOrientTupel> row;
  auto const facesInRow = [&](int start, std::map<Surface const*, unsigned int> const* groups) {
    body.neighboredSurfaces(row, body.face(start)->surface(), true, groups);
    std::vector<unsigned int> faces;
    for (Body::SurfaceOrientTupel const& reached : row)
      faces.push_back(body.faceIdx(reached.surface));
    return faces;
  };
  EXPECT_EQ(facesInRow(7, nullptr), (std::vector<unsigned int>{8, 9, 10, 11, 6, 7}));
  std::map<Surface const*, unsigned int> groups;
  for (int f = 0; f < body.numFaces(); ++f) groups[body.face(f)->surface()] = f == 9 ? 1 : 0;
  EXPECT_EQ(facesInRow(7, &groups), (std::vector<unsigned int>{10, 11, 6, 7, 8}));
  EXPECT_EQ(facesInRow(9, &groups), (std::vector<unsigned int>{9}));
  groups.erase(body.face(11)->surface());
  EXPECT_EQ(facesInRow(7, &groups), (std::vector<unsigned int>{6, 7, 8}));
  EXPECT_EQ(facesInRow(11, &groups), (std::vector<unsigned int>{11}));
}

TEST(PatchNeighbors, ClearingAFaceClearsBothRowsThroughIt) {
  Body body = makeRing(6, 4);
  body.determineSurfaceNeighbors(0.01, {});
  body.clearSurfaceNeighbors({7});
  auto const isInRow = [](int face) { return face / 6 == 1 || face % 6 == 1; };
  for (int f = 0; f < body.numFaces(); ++f) {
    int const x = f % 6, y = f / 6;
    int const neighbors[] = {x + (y + 1) % 4 * 6, x + (y + 3) % 4 * 6, (x + 5) % 6 + y * 6,
                             (x + 1) % 6 + y * 6};
    for (unsigned int side = 0; side < side::COUNT; ++side) {
      bool const isLinked = !isInRow(f) && !isInRow(neighbors[side]);
      EXPECT_EQ(body.face(f)->surface()->neighbor(side),
                isLinked ? body.face(neighbors[side])->surface() : nullptr);
    }
  }
}

TEST(PatchNeighbors, SamplesAreClearedInWholeRows) {
  Body body, other;
  for (int i = 0; i < 3; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, 0));
  body.determineSurfaceNeighbors(0.01, {});
  Array<unsigned int> newIndices;
  body.cutFaces(other, newIndices, {2}, true);
  auto const lastOf = [](Body& b) { return b.face(b.numFaces() - 1); };
  for (Body* const b : {&body, &other}) {
    lastOf(*b)->surface()->sampleSlotU(0) = {0, 1};
    lastOf(*b)->trimmingLoop(0)->segment(0)->sampleSlot(0).resize(2);
  }
  body.clearSamples(Face::SURFACE_SAMPLES);
  for (Body* const b : {&body, &other}) {
    EXPECT_TRUE(lastOf(*b)->surface()->sampleSlotU(0).empty());
    EXPECT_EQ(lastOf(*b)->trimmingLoop(0)->segment(0)->sampleSlot(0).size(), 2u);
  }
  body.clearSamples(Face::SEGMENT_SAMPLES);
  EXPECT_TRUE(lastOf(body)->trimmingLoop(0)->segment(0)->sampleSlot(0).empty());
}

TEST(PatchNeighbors, ContradictoryLinksEndTheWalkAndAreRemoved) {
  Body body;
  for (int i = 0; i < 3; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, 0));
  Surface &a = *body.face(0)->surface(), &b = *body.face(1)->surface(),
          &c = *body.face(2)->surface();
  auto const join = [](Surface& s, unsigned int side, Surface& t, unsigned int other) {
    s.setNeighbor(side, &t, 0);
    t.setNeighbor(other, &s, 0);
  };
  // These links would make a surface row that begins at c run through a and b for ever.
  join(c, side::RIGHT, a, side::LEFT);
  join(a, side::RIGHT, b, side::LEFT);
  join(a, side::TOP, b, side::TOP);
  join(a, side::BOTTOM, b, side::RIGHT);
  std::list<Body::SurfaceOrientTupel> row;
  body.neighboredSurfaces(row, &c, true, nullptr);
  EXPECT_LE(row.size(), 9u);

  c.setNeighbor(side::TOP, &c, 0);
  EXPECT_TRUE(body.checkAndFixConsistencyOfSurfaceNeighbors());
  EXPECT_FALSE(body.checkAndFixConsistencyOfSurfaceNeighbors());
  EXPECT_EQ(c.neighbor(side::TOP), nullptr);
  EXPECT_EQ(c.neighbor(side::RIGHT), &a);
  for (unsigned int side = 0; side < side::COUNT; ++side) EXPECT_NE(a.neighbor(side), &b);
}

}  // namespace
}  // namespace pxg::geometry
