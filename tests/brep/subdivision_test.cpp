#include <gtest/gtest.h>

#include <random>

#include "shapekernel/foundation/progress_reporter.h"
#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Loop = Face::TrimLoop;
using Vec = Vec3<double>;

/// Creates a wall of bricks that are 20 wide and 10 high. Every second row of bricks begins with
/// half a brick.
Body makeBrickWall(int numCourses, int length) {
  Body body;
  for (int course = 0; course < numCourses; ++course) {
    double const y = 10.0 * course, width = 20.0 * length;
    double x = 0;
    while (x < width) {
      double const end = std::min(x == 0 && course % 2 == 1 ? 10 : x + 20, width);
      addFace(body, makeRectangle({x, y, 0}, {end - x, 0, 0}, {0, 10, 0}));
      x = end;
    }
  }
  return body;
}

bool subdivide(Body& body, Body::FaceSet faces = {}) {
  return body.subdivideUntrimmedFaces(0.01, 0.01, faces, 0, 0, false, nullptr);
}

/// Links all edges that can be linked, and returns the number of the others.
int countFreeEdges(Body& body) {
  body.determineSegmentNeighbors(0.01, 0.01, {}, false, false);
  int count = 0;
  for (int f = 0; f < body.numFaces(); ++f) {
    forEachSegment(*body.face(f),
                   [&](Face::TrimLoopSegment& segment) { count += !segment.neighbor(); });
  }
  return count;
}

TEST(Subdivision, BricksAreCutUntilTheyMeetSideBySide) {
  Body wall = makeBrickWall(5, 4);
  EXPECT_TRUE(subdivide(wall));
  EXPECT_EQ(wall.numFaces(), 5 * 8);
  EXPECT_EQ(countFreeEdges(wall), 2 * (5 + 8));
  for (int f = 0; f < wall.numFaces(); ++f) {
    EXPECT_NEAR(wall.face(f)->surface()->surfaceArea(0.01), 100, 1e-6);
    EXPECT_TRUE(wall.face(f)->hasDefaultTrimmingLoop());
  }
  EXPECT_FALSE(subdivide(wall));
}

TEST(Subdivision, SmallPiecesStayInAnyUnit) {
  for (double const millimetre : {0.001, 1.0, 1000.0}) {
    double const side = 0.1 * millimetre;
    Body wall;
    addFace(wall, makeRectangle({}, {2 * side, 0, 0}, {0, side, 0}));
    addFace(wall, makeRectangle({0, side, 0}, {side, 0, 0}, {0, side, 0}));
    wall.setNurbsPointEpsilon(1e-4 * millimetre);
    Body::FaceSet faces;
    double const tolerance = 0.01 * millimetre;
    EXPECT_TRUE(wall.subdivideUntrimmedFaces(tolerance, tolerance, faces, 0, 0, false, nullptr));
    EXPECT_EQ(wall.numFaces(), 3) << millimetre;
  }
}

TEST(Subdivision, RandomTilingsMeetSideBySide) {
  // Creates a tiling of a square of 100 by 100 by splitting rectangles at random positions.
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    std::vector<std::pair<Vec, Vec>> tiles{{{0, 0, 0}, {100, 100, 0}}};
    for (int i = 0; i < 12; ++i) {
      auto const [low, size] = tiles[i];
      int const k = size.x < size.y ? 1 : 0;
      double const fraction = std::uniform_real_distribution(0.3, 0.7)(random);
      Vec corner = low, rest = size;
      tiles[i].second[k] = fraction * size[k];
      corner[k] += fraction * size[k];
      rest[k] -= fraction * size[k];
      tiles.push_back({corner, rest});
    }
    Body body;
    for (auto const& [low, size] : tiles) {
      Vec const x(size.x, 0, 0), y(0, size.y, 0);
      switch (random() % 4) {
        case 0:
          addFace(body, makeRectangle(low, x, y));
          break;
        case 1:
          addFace(body, makeRectangle(low, y, x));
          break;
        case 2:
          addFace(body, makeRectangle(low + x, y, -1.0 * x));
          break;
        default:
          addFace(body, makeRectangle(low + size, -1.0 * x, -1.0 * y));
      }
    }
    subdivide(body);
    double area = 0;
    for (int f = 0; f < body.numFaces(); ++f) area += body.face(f)->surface()->surfaceArea(0.01);
    EXPECT_NEAR(area, 1e4, 1e-6);
    countFreeEdges(body);
    for (int f = 0; f < body.numFaces(); ++f) {
      forEachSegment(*body.face(f), [&](Face::TrimLoopSegment& segment) {
        Vec start, end;
        segment.boundaryPoints(start, end);
        Vec const middle = 0.5 * (start + end);
        bool const isOutside =
            std::min({middle.x, middle.y, 100 - middle.x, 100 - middle.y}) < 1e-9;
        EXPECT_EQ(segment.neighbor() == nullptr, isOutside) << round << " " << f;
      });
    }
  }
}

TEST(Subdivision, SeparatePartsAreCutAsIfEachWereAlone) {
  // The wall is finished after one pass. The stair needs several, because each step can only be cut
  // after the step below it.
  auto const addStair = [](Body& body) {
    for (int i = 0; i < 4; ++i) {
      addFace(body, makeRectangle({10.0 * i, 3.0 * i - 50, 0}, {10, 0, 0}, {0, 10, 0}));
    }
  };
  Body wall = makeBrickWall(2, 2), stair, both = wall;
  addStair(stair);
  addStair(both);
  for (Body* const body : {&wall, &stair, &both}) EXPECT_TRUE(subdivide(*body));
  EXPECT_EQ(both.numFaces(), wall.numFaces() + stair.numFaces());
  EXPECT_EQ(countFreeEdges(both), countFreeEdges(wall) + countFreeEdges(stair));
}

TEST(Subdivision, CutsGoAroundACurvedRing) {
  // The ring has four rows of patches. One patch of the second row is replaced by four pieces.
  Body ring = makeRing(6, 4);
  NURBSSurface quarters[4];
  Face::Surface& patch = *ring.face(8)->surface();
  Vec2<double> const u = patch.domainRangeU(), v = patch.domainRangeV();
  patch.split(quarters[0], quarters[1], quarters[2], quarters[3], 0.7 * u.x + 0.3 * u.y,
              0.6 * v.x + 0.4 * v.y);
  ring.deleteFace(8);
  for (NURBSSurface const& quarter : quarters) addFace(ring, quarter);
  EXPECT_GT(countFreeEdges(ring), 0);
  ring.invalidateNeighborSegments();
  EXPECT_TRUE(subdivide(ring));
  EXPECT_EQ(ring.numFaces(), 7 * 5);
  EXPECT_EQ(countFreeEdges(ring), 0);
}

TEST(Subdivision, PatchesWithSmallGapsBetweenThemAreNotCut) {
  for (unsigned int seed = 0; seed < 10; ++seed) {
    Body ring = makeRing(13, 3);
    moveFaces(ring, 0.02, seed);
    Body::FaceSet all;
    ring.subdivideUntrimmedFaces(0.05, 0.05, all, 0, 0, false, nullptr);
    EXPECT_EQ(ring.numFaces(), 13 * 3) << seed;
  }
}

TEST(Subdivision, AClosedWallIsCutWhereOthersEndOnIt) {
  Body body;
  NURBSSurface const wall = makeCylinderWall(5, 10);
  addFace(body, wall);
  std::vector<Vec> corners{{5, 0, 10}};
  for (double const fraction : {0.1, 0.45, 0.8}) {
    wall.eval(corners.emplace_back(), fraction * wall.domainRangeU().y, 10);
    Vec const outwards(corners.back().x, corners.back().y, 0);
    addFace(body, makeRectangle(corners.back(), {0, 0, 5}, outwards));
  }
  EXPECT_TRUE(subdivide(body));
  ASSERT_EQ(body.numFaces(), 3 + 4);
  int const pieces[] = {0, 6, 5, 4};
  for (int i = 0; i < 4; ++i) {
    Vec start, end;
    body.face(pieces[i])->surface()->eval(start, 0, 1);
    body.face(pieces[i])->surface()->eval(end, 1, 1);
    EXPECT_LT((start - corners[i]).length(), 0.001);
    EXPECT_LT((end - corners[(i + 1) % 4]).length(), 0.001);
  }
}

TEST(Subdivision, PiecesKeepTheAttributesOfTheirFace) {
  Body wall = makeBrickWall(2, 1);
  SmartPtr<NURBSSurface::EvalTransform> const transform = NURBSSurface::createEvalTransform();
  transform->matrix() = math::Mat4<double>();
  transform->matrix()(2, 3) = 5;
  Body::Face& brick = *wall.face(0);
  for (int f = 0; f < 3; ++f) wall.face(f)->setShellId(7);
  wall.setShellEvalTransform(7, transform);
  brick.setCADIdentifier(8);
  brick.setIsASide(false);
  brick.setVisibility(false);
  EXPECT_TRUE(subdivide(wall));
  ASSERT_EQ(wall.numFaces(), 4);
  for (int const f : {0, 3}) {
    Body::Face const& piece = *wall.face(f);
    EXPECT_EQ(piece.shellId(), 7u);
    EXPECT_EQ(piece.getCADIdentifier(), 8u);
    EXPECT_FALSE(piece.isASide());
    EXPECT_FALSE(piece.isVisible());
    EXPECT_EQ(piece.surface()->shellEvalTransform(), transform);
  }
}

TEST(Subdivision, FacesThatMeetOrAreTrimmedStayAsTheyAre) {
  // The first face is a square with a hole. Two smaller faces touch its right side, and one face of
  // the same size lies below it.
  Body body;
  addFace(body, makeRectangle({}, {20, 0, 0}, {0, 20, 0}));
  addRectangle(*body.face(0), {5, 5}, {10, 10});
  addFace(body, makeRectangle({20, 0, 0}, {20, 0, 0}, {0, 10, 0}));
  addFace(body, makeRectangle({20, 10, 0}, {20, 0, 0}, {0, 10, 0}));
  addFace(body, makeRectangle({0, -20, 0}, {20, 0, 0}, {0, 20, 0}));
  linkEdges(body);
  std::vector<Loop*> loops;
  std::vector<Face::TrimLoopSegment*> neighbors;
  auto const collect = [&] {
    loops.clear();
    neighbors.clear();
    for (int f = 0; f < body.numFaces(); ++f) {
      loops.push_back(body.face(f)->trimmingLoop(0));
      for (int i = 0; i < 4; ++i) neighbors.push_back(loops.back()->segment(i)->neighbor());
    }
  };
  collect();
  std::vector<Loop*> const loopsBefore = loops;
  std::vector<Face::TrimLoopSegment*> const neighborsBefore = neighbors;
  EXPECT_FALSE(subdivide(body, {0}));
  EXPECT_EQ(body.face(0)->trimmingLoop(0)->numSegments(), 4);
  EXPECT_FALSE(subdivide(body));
  EXPECT_EQ(body.numFaces(), 4);
  collect();
  EXPECT_EQ(loops, loopsBefore);
  EXPECT_EQ(neighbors, neighborsBefore);
  EXPECT_EQ(body.face(0)->numTrimmingLoops(), 2);
}

TEST(Subdivision, FacesThatShareASurfaceAreCutApart) {
  // Creates two faces that share one surface.
  Body body;
  addFace(body, makeRectangle({}, {20, 0, 0}, {0, 10, 0}));
  addFace(body, makeRectangle({0, 10, 0}, {10, 0, 0}, {0, 10, 0}));
  Body::Face& other = *body.createFace(0xFFFFFFFF);
  other.setSurface(body.face(0)->surface());
  other.setDefaultTrimmingLoop(true);
  Body::FaceSet faces{0, 1};
  subdivide(body, faces);
  EXPECT_EQ(body.numFaces(), 4);
  EXPECT_NEAR(other.surface()->surfaceArea(0.01), 200, 1e-6);
}

TEST(Subdivision, WallsBetweenTouchingSolidsVanish) {
  Body body = makeStackedBoxes();
  Body::Face const* const lid = body.face(11);
  Body::FaceSet faces{0, 5, 10, 11};
  EXPECT_FALSE(body.subdivideUntrimmedFaces(0.01, 0.01, faces, 0, 0, false, nullptr));
  ASSERT_EQ(body.numFaces(), 10);
  EXPECT_EQ(faces, (Body::FaceSet{0, 9}));
  EXPECT_EQ(body.face(9), lid);
}

TEST(Subdivision, SolidsThatTouchInPartAreOneAfterwards) {
  // A small box stands on the corner of a large one. Along two edges, the sides of both boxes
  // continue each other.
  Body body;
  addBox(body, {}, {20, 20, 20});
  addBox(body, {0, 0, 20}, {10, 10, 10});
  EXPECT_TRUE(subdivide(body));
  // Two cuts run around the large box. They give four pieces at the top and at the bottom, and two
  // on each of the four sides. The small box has six faces. Its lower side and the piece under it
  // are equal, so both are deleted.
  EXPECT_EQ(body.numFaces(), (4 + 4 + 4 * 2 + 6) - 2);
  EXPECT_EQ(countFreeEdges(body), 0);
}

TEST(Subdivision, GrowthBoundsHowFarCutsSpread) {
  // The two faces on the left are half as high as the five tiles to their right.
  Body::FaceSet const all{0, 1, 2, 3, 4, 5, 6}, none;
  struct Case {
    int depth;
    Body::FaceSet faces;
    int numFaces;
  };
  for (Case const& c : {Case{0, none, 12}, {0, all, 12}, {1, all, 9}, {2, all, 10}, {1, none, 7}}) {
    Body body;
    for (double const y : {0, 5}) {
      addFace(body, makeRectangle({-10, y, 0}, {10, 0, 0}, {0, 5, 0}));
    }
    for (int i = 0; i < 5; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, i));
    Body::FaceSet faces = c.faces;
    EXPECT_EQ(body.subdivideUntrimmedFaces(0.01, 0.01, faces, 0, c.depth, false, nullptr),
              c.numFaces > 7);
    EXPECT_EQ(body.numFaces(), c.numFaces) << c.depth;
    EXPECT_EQ(faces, c.faces);
  }
}

TEST(Subdivision, KnotLinesCutNeighboursOnRequest) {
  for (bool const splitAtKnots : {false, true}) {
    Body body;
    for (int i = 0; i < 3; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, 0));
    body.face(1)->surface()->insertKnotV(4.0, 1);
    Body::FaceSet faces;
    EXPECT_EQ(body.subdivideUntrimmedFaces(0.01, 0.01, faces, 0, 0, splitAtKnots, nullptr),
              splitAtKnots);
    EXPECT_EQ(body.numFaces(), splitAtKnots ? 6 : 3);
  }
}

TEST(Subdivision, EachPassIsReportedAndTheUserCanCancelAfterIt) {
  struct Host : pxgVrnProgressReporter {
    void setMessage(ZYLString const& text) override { messages.push_back(text); }
    void setStep(unsigned int step) override { steps.push_back(step); }
    bool checkUserCancel() override { return isCancelled; }
    bool isCancelled = false;
    std::vector<std::string> messages;
    std::vector<unsigned int> steps;
  };
  for (bool const isCancelled : {false, true}) {
    Body wall = makeBrickWall(2, 2);
    Host host;
    host.isCancelled = isCancelled;
    Body::FaceSet faces;
    EXPECT_TRUE(wall.subdivideUntrimmedFaces(0.01, 0.01, faces, 0, 0, false, host.vrnReporter()));
    EXPECT_EQ(wall.numFaces(), 8);
    std::vector<std::string> const all{"Opt. iteration0", "Opt. iteration1"};
    EXPECT_EQ(host.messages, std::vector(all.begin(), all.end() - isCancelled));
    EXPECT_EQ(host.steps.back(), isCancelled ? 0u : 1u);
  }
}

TEST(Subdivision, ARingThatClosesWithAnOffsetIsCutIntoWindings) {
  // Four faces lie around a point. The last one ends 10 farther outside than the first one begins.
  Vec const directions[] = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {1, 0, 0}};
  Body body;
  for (int i = 0; i < 4; ++i) {
    Vec const &from = directions[i], &to = directions[i + 1];
    double const offset = i == 3 ? 10 : 0;
    Array<Vec> const corners{20 * from, 80 * from, (20 + offset) * to, (80 + offset) * to};
    addFace(body, NURBSSurface(1, 1, corners, {}, Array<double>{0, 1}, {2, 2}, Array<double>{0, 1},
                               {2, 2}, 0));
  }
  EXPECT_TRUE(subdivide(body));
  EXPECT_EQ(body.numFaces(), 4 * 6);
  // The edges at the inside, at the outside, and at the two ends of the spiral.
  EXPECT_EQ(countFreeEdges(body), 4 + 4 + 2);
}

}  // namespace
}  // namespace pxg::geometry
