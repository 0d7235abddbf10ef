/*
 * Checks the comparison of bodies by the shape of their faces within a tolerance, and the text
 * that a body prints. Bodies are compared as a whole or through two lists of face indices, whose
 * entries are matched by position. translate() makes the small differences by moving the control
 * points of every surface.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Vec = Vec3<double>;

constexpr double TOLERANCE = 0.01;

void translate(Body& body, Vec const& by) {
  for (int f = 0; f < body.numFaces(); ++f) {
    NURBSSurface& surface = *body.face(f)->surface();
    surface.beginEdit();
    for (int j = 0; j < surface.numPointsV(); ++j) {
      for (int i = 0; i < surface.numPointsU(); ++i) {
        // The weights are kept, because changing them would bend rational surfaces instead of just
        // moving them.
        surface.setPoint(i, j, surface.point(i, j) + by, surface.pointWeight(i, j));
      }
    }
    surface.endEdit();
    // A box computed before the move would describe the old position.
    body.face(f)->invalidateBoundingBox(Face::ALL_BOXES);
  }
}

TEST(BodyEquality, ComparesTheShapesOfFacesWhateverTheirOrientation) {
  for (Body const& body : {makeBox(), makeCylinder(), makeBall()}) {
    EXPECT_TRUE(body.isEqual(body, 1e-15));
    Body other = body;
    EXPECT_TRUE(body.isEqual(other, 1e-9));
    for (int f = 0; f < other.numFaces(); ++f) other.face(f)->changeOrientation(true);
    EXPECT_TRUE(body.isEqual(other, TOLERANCE));
    translate(other, {TOLERANCE / 2, 0, 0});
    EXPECT_TRUE(body.isEqual(other, TOLERANCE));
    // The shifts add up: 0.005 from before and 0.02 now make 0.025, which is beyond the tolerance
    // of 0.01.
    translate(other, {2 * TOLERANCE, 0, 0});
    EXPECT_FALSE(body.isEqual(other, TOLERANCE));
  }
}

TEST(BodyEquality, DoesntDependOnBoxesComputedBefore) {
  Body const body = makeCylinder(), other = makeCylinder();
  // Leaves coarse boxes in one body only. The comparison needs a finer tolerance and must give the
  // same answer in both directions.
  body.boundingBox(1);
  for (int f = 0; f < body.numFaces(); ++f) body.face(f)->trimmingLoop(0)->boundingBox3D(1);
  EXPECT_TRUE(body.isEqual(other, 0.001));
  EXPECT_TRUE(other.isEqual(body, 0.001));
}

TEST(BodyEquality, ComparesTheFacesPairByPair) {
  Body const box = makeBox(), boxes = makeStackedBoxes(2);
  EXPECT_TRUE(Body().isEqual(Body(), TOLERANCE));
  EXPECT_FALSE(box.isEqual(boxes, TOLERANCE));
  // Faces may occur repeatedly. Face 10 is the bottom of the second box, which coincides with the
  // top of the first one, face 5, but faces the other way.
  EXPECT_TRUE(box.isEqual(boxes, TOLERANCE, {0, 5, 5}, {0, 5, 10}));
  // The same faces in another order don't match, nor do lists of different lengths or an index
  // past the last face, as in the next two checks.
  EXPECT_FALSE(box.isEqual(boxes, TOLERANCE, {0, 5}, {5, 0}));
  EXPECT_FALSE(box.isEqual(boxes, TOLERANCE, {0, 5}, {0, 5, 5}));
  EXPECT_FALSE(box.isEqual(boxes, TOLERANCE, {6}, {6}));
  // Empty lists select no faces, so there is nothing that could differ, although the bodies do.
  EXPECT_TRUE(box.isEqual(boxes, TOLERANCE, {}, {}));
}

TEST(BodyEquality, OfFacesWithoutLoopsComparesTheWholeSurfaces) {
  Body small, large, empty;
  addFace(small, makeRectangle({}, {10, 0, 0}, {0, 10, 0})).deleteTrimmingLoop(0);
  addFace(large, makeRectangle({}, {20, 0, 0}, {0, 20, 0})).deleteTrimmingLoop(0);
  empty.createFace(0);
  EXPECT_TRUE(small.isEqual(Body(small), TOLERANCE));
  // The small square lies within the large one, so a check in one direction only could miss the
  // difference.
  EXPECT_FALSE(small.isEqual(large, TOLERANCE));
  EXPECT_FALSE(large.isEqual(small, TOLERANCE));
  EXPECT_FALSE(small.isEqual(empty, TOLERANCE));
  EXPECT_TRUE(empty.isEqual(Body(empty), TOLERANCE));
}

TEST(BodyText, ListsTheFaces) {
  auto const print = [](auto const& object) {
    std::ostringstream text;
    text << object;
    return text.str();
  };
  auto const frame = [&](Body const& body, std::string const& text) {
    // The heading contains the address of the body, so the expected text must be built from the
    // very object that is printed.
    return "==================== Body " + print(static_cast<void const*>(&body)) +
           " ====================\n" + text + std::string(56, '=') + "\n";
  };
  Body const empty, ball = makeBall();
  Face const& face = *ball.face(0);
  EXPECT_EQ(print(empty), frame(empty, "<empty body>\n"));
  EXPECT_EQ(print(ball), frame(ball, "1 Faces\nFace 0\n" + print(face)));
}

}  // namespace
}  // namespace pxg::geometry
