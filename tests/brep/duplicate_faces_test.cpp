#include <gtest/gtest.h>

#include "shapekernel/brep/sewing/face_comparison.h"
#include "shapekernel/foundation/progress_reporter.h"
#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Uv = Vec2<double>;
using Vec = Vec3<double>;
using Groups = std::vector<Body::FaceSet>;

constexpr double TOLERANCE = 0.01;

Groups findGroups(Body const& body, bool includeReference = true) {
  Array<Body::FaceSet> const groups = body.duplicateFaces(TOLERANCE, includeReference, nullptr);
  return {groups.begin(), groups.end()};
}

Body::Face& addSquare(Body& body, double z = 0) {
  return addFace(body, makeRectangle({0, 0, z}, {10, 0, 0}, {0, 10, 0}));
}

/// Appends a square face with holes, whose loops are given clockwise.
Body::Face& addPlate(Body& body, std::vector<std::vector<Uv>> const& holes) {
  Body::Face& face = addSquare(body);
  for (std::vector<Uv> const& hole : holes) addLoop(face, hole);
  return face;
}

TEST(DuplicateFaces, AreGroupedBehindTheFirst) {
  Body body;
  addSquare(body, 5);
  for (int const z : {0, 1, 2, 0, 0, 1}) addSquare(body, z);
  EXPECT_EQ(findGroups(body), Groups({{1, 4, 5}, {2, 6}}));
  EXPECT_EQ(findGroups(body, false), Groups({{4, 5}, {6}}));
  Array<Body::FaceSet> const some = body.duplicateFaces(TOLERANCE, true, {0, 2, 4, 5, 99}, nullptr);
  EXPECT_EQ(Groups(some.begin(), some.end()), Groups({{4, 5}}));
  EXPECT_TRUE(body.duplicateFaces(TOLERANCE, true, {}, nullptr).empty());

  Body::Face* const last = body.face(3);
  EXPECT_TRUE(body.deleteDuplicateFaces(TOLERANCE, nullptr));
  EXPECT_EQ(body.numFaces(), 4);
  EXPECT_EQ(body.face(3), last);
  EXPECT_FALSE(body.deleteDuplicateFaces(TOLERANCE, nullptr));
}

TEST(DuplicateFaces, AreTheWallsBetweenTouchingSolids) {
  // In the second case, the boxes are so thin that the search compares their upper and lower lids
  // as well. All faces are rotated, so that no wall is parallel to an axis. The two faces of each
  // wall between boxes run in opposite directions.
  for (double const thickness : {20.0, 10 * TOLERANCE}) {
    Body body = makeStackedBoxes(5, {10, 20, thickness});
    SmartPtr<NURBSSurface::EvalTransform> const rotation = NURBSSurface::createEvalTransform();
    for (int k = 0; k < 3; ++k) {
      Vec const rows[] = {{0.36, 0.48, -0.8}, {-0.8, 0.6, 0}, {0.48, 0.64, 0.6}};
      for (int j = 0; j < 3; ++j) rotation->matrix()(k, j) = rows[k][j];
    }
    for (int f = 0; f < body.numFaces(); ++f) body.face(f)->surface()->setEvalTransform(rotation);
    Groups const walls{{5, 10}, {11, 16}, {17, 22}, {23, 28}};
    EXPECT_EQ(findGroups(body), walls) << thickness;
    linkEdges(body);
    EXPECT_EQ(findGroups(body), walls) << thickness;
  }
}

TEST(DuplicateFaces, AreFoundThoughSomeOfTheirEdgesAreLinkedToEachOther) {
  Body body = makeStackedBoxes(2);
  linkEdges(body);
  for (int const side : {0, 1}) {  // links two edges of the lids between the boxes
    body.face(5)->trimmingLoop(0)->segment(side)->setNeighbor(
        body.face(10)->trimmingLoop(0)->segment(1 - side), false);
  }
  EXPECT_EQ(findGroups(body), Groups({{5, 10}}));
}

TEST(DuplicateFaces, ArentTheSidesOfAThinSolid) {
  Body const solids[] = {
      makeBox({10, 10, 0.008}),
      makeBox({10, 0.02, 0.008}),
      makePrism({{0, 0}, {9, 0}, {9, 4}, {5, 4}, {5, 4.004}, {4.996, 4.004}, {0, 4.004}}, 5),
  };
  for (Body const& solid : solids) {
    Body body = solid;
    linkEdges(body);
    EXPECT_EQ(findGroups(body), Groups{}) << &solid - solids;

    // Adds the same solid again, moved by less than the tolerance.
    Body other = body;
    SmartPtr<NURBSSurface::EvalTransform> const shift = NURBSSurface::createEvalTransform();
    shift->matrix().setTranslation({0.0005, 0, 0});
    for (int f = 0; f < other.numFaces(); ++f) other.face(f)->surface()->setEvalTransform(shift);
    body.appendBody(other, 1);
    std::size_t numDuplicates = 0;
    for (Body::FaceSet const& group : findGroups(body, false)) numDuplicates += group.size();
    EXPECT_EQ(numDuplicates, std::size_t(solid.numFaces())) << &solid - solids;
  }
}

TEST(DuplicateFaces, MayDivideTheirEdgesAtOtherPositions) {
  Body body;
  unsigned int numPatches = 0;
  for (double const radius : {20, 50, 90}) {
    for (double const start : {0.3, 1.7, 4.1, 5.5}) {
      for (double const length : {0.5, 1.2, 1.9, 2.6}) {
        ++numPatches;
        for (bool const isDivided : {false, true}) {
          Body::Face& face = *body.createFace(0xFFFFFFFF);
          face.surface()->copy(makeCylinderWall(radius, 100));
          Face::TrimLoop& loop = addRectangle(face, {start, 20}, {start + length, 70});
          for (int s = 3; isDivided && s >= 0; --s) {
            loop.splitSegment(s, s + 0.7);
            loop.splitSegment(s, s + 0.3);
          }
        }
      }
    }
  }
  EXPECT_EQ(findGroups(body).size(), numPatches);
}

TEST(DuplicateFaces, HaveTheSameLoops) {
  std::vector<Uv> const low{{1, 1}, {1, 3}, {3, 3}, {3, 1}}, high{{6, 6}, {6, 8}, {8, 8}, {8, 6}};
  std::vector<Uv> const highBegunElsewhere{{8, 8}, {8, 6}, {6, 6}, {6, 8}};
  // This hole has all corners of the hole `low`, and a notch.
  std::vector<Uv> const notched{{1, 1},   {1, 3},     {3, 3},   {3, 1},
                                {2.1, 1}, {2.1, 2.5}, {2, 2.5}, {2, 1}};
  struct Case {
    std::vector<std::vector<Uv>> holes, otherHoles;
    bool areEqual;
  };
  Case const cases[] = {
      {{low, high}, {highBegunElsewhere, low}, true},
      {{low}, {high}, false},
      {{low}, {low, high}, false},
      {{low}, {notched}, false},
      {{notched}, {low}, false},
  };
  for (Case const& c : cases) {
    Body body;
    addPlate(body, c.holes);
    addPlate(body, c.otherHoles);
    EXPECT_EQ(findGroups(body).size(), c.areEqual) << &c - cases;
  }
}

TEST(DuplicateFaces, ArentTheHalvesOfARectangle) {
  Body body;
  for (std::vector<Uv> const& half :
       {std::vector<Uv>{{0, 0}, {10, 0}, {10, 10}}, {{0, 0}, {10, 10}, {0, 10}}}) {
    Body::Face& face = *body.createFace(0xFFFFFFFF);
    face.surface()->copy(makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
    addLoop(face, half);
  }
  EXPECT_EQ(findGroups(body), Groups{});
  linkEdges(body);
  ASSERT_TRUE(body.face(0)->trimmingLoop(0)->segment(2)->neighbor());
  EXPECT_EQ(findGroups(body), Groups{});
}

TEST(DuplicateFaces, ArentTheHalvesOfALens) {
  Array<Vec> points;
  for (int j = 0; j < 3; ++j) {
    for (int i = 0; i < 3; ++i) points.emplace_back(5 * i, 5 * j, i == 1 && j == 1 ? 8 : 0);
  }
  NURBSSurface const cap(2, 2, points, {}, {0, 1}, {3, 3}, {0, 1}, {3, 3}, 0);
  Body body;
  for (int i = 0; i < 2; ++i) addFace(body, cap);
  linkEdges(body);
  EXPECT_EQ(findGroups(body), Groups({{0, 1}}));
  body.face(1)->surface()->setEvalTransform(NURBSSurface::createEvalTransform());
  body.face(1)->surface()->evalTransform()->matrix()(2, 2) = -1;
  EXPECT_EQ(findGroups(body), Groups{});
}

TEST(DuplicateFaces, ArentTheHalvesOfABall) {
  Body body;
  for (double const start : {0.5, 0.5, 2.5}) {
    Body::Face& half = *body.createFace(0xFFFFFFFF);
    half.surface()->copy(*makeBall(50).face(0)->surface());
    half.surface()->reparametrize(0, 4, 0, 1);
    half.surface()->setPeriodicU(true);
    addRectangle(half, {start, 0}, {start + 2, 1});
  }
  EXPECT_EQ(findGroups(body), Groups({{0, 1}}));
}

TEST(DuplicateFaces, ArentPiecesWithoutShape) {
  Body body;
  for (int i = 0; i < 2; ++i) {
    body.createFace(0xFFFFFFFF);
    body.createFace(0xFFFFFFFF)->createTrimmingLoop();
    addSquare(body).deleteTrimmingLoop(0);
    Face& unbounded = addSquare(body);
    unbounded.deleteTrimmingLoop(0);
    unbounded.createTrimmingLoop()->createSegment();
    addFace(body, makeRectangle({}, {TOLERANCE, 0, 0}, {0, TOLERANCE / 2, 0}));
  }
  EXPECT_EQ(findGroups(body), Groups{});
  addSquare(body);
  addSquare(body).trimmingLoop(0)->createSegment();
  EXPECT_EQ(findGroups(body), Groups({{10, 11}}));
}

struct Log final : pxgVrnProgressReporter {
  std::string text;

  void beginReport(ZYLString const&) override { text += "begin "; }
  void endReport() override { text += "end"; }
  void setMessage(ZYLString const&) override { text += "message "; }
  void setRange(unsigned int n) override { text += "of " + std::to_string(n) + " "; }
  void setStep(unsigned int n) override { text += std::to_string(n) + " "; }
};

TEST(DuplicateFaces, TheSearchReportsItsProgress) {
  Body body;
  for (int const z : {0, 1}) addSquare(body, z);
  Log log;
  body.duplicateFaces(TOLERANCE, false, log.vrnReporter());
  EXPECT_EQ(log.text, "");
  for (int const z : {1, 1, 0}) addSquare(body, z);
  body.duplicateFaces(TOLERANCE, false, log.vrnReporter());
  EXPECT_EQ(log.text, "begin message of 3 1 2 end");
}

TEST(FaceComparison, FindsTheDistanceToALoop) {
  Body body;
  Body::Face& face = addPlate(body, {{{2, 2}, {2, 4}, {4, 4}, {4, 2}}, {}});
  auto const distanceTo = [&](Vec const& p, int loop) {
    return sqrDistToTrimLoop(p, face.surface(), face.trimmingLoop(loop), TOLERANCE, TOLERANCE);
  };
  EXPECT_NEAR(distanceTo({5, 3, 2}, 1), 5, 1e-12);
  EXPECT_NEAR(distanceTo({5, 1, 0}, 0), 1, 1e-12);
  EXPECT_EQ(distanceTo({5, 1, 0}, 2), std::numeric_limits<double>::max());
}

TEST(FaceComparison, FindsAPointOnASurfaceFromAWrongStart) {
  Body const body = makeBall(50);
  Face::Surface const& surface = *body.face(0)->surface();
  Uv const range(surface.domainRangeU().y, surface.domainRangeV().y);
  Vec p;
  surface.eval(p, 0.1 * range);
  Uv uv = 0.6 * range;
  EXPECT_TRUE(pointOnSurface(uv, &surface, p, TOLERANCE, true));
  Vec found;
  surface.eval(found, uv);
  EXPECT_LT((found - p).length(), TOLERANCE);
  EXPECT_FALSE(pointOnSurface(uv, &surface, p * 1.001, TOLERANCE, true));
}

}  // namespace
}  // namespace pxg::geometry
