#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Points = std::vector<Vec2<double>>;

/// Returns the points at which the segments of the outer loop begin. Also checks that each segment
/// begins where the one before it ends.
Points cornersOfLoop(Face& face) {
  Points corners;
  Vec2<double> start, end;
  face.trimmingLoop(0)
      ->segment(face.trimmingLoop(0)->numSegments() - 1)
      ->boundaryPoints2D(start, end);
  forEachSegment(face, [&](Face::TrimLoopSegment const& segment) {
    Vec2<double> const previousEnd = end;
    segment.boundaryPoints2D(start, end);
    EXPECT_EQ(start, previousEnd);
    corners.push_back(start);
  });
  return corners;
}

TEST(SideMerging, PiecesOfASideAreMergedOnBothFacesAndUnlinked) {
  Body body = makeBox(), whole = makeBox();
  for (int f = 0; f < body.numFaces(); ++f) {
    Body::Face& face = *body.face(f);
    Points const corners = cornersOfLoop(face);
    Points pieces;
    // Divides each side into four pieces, which end where those of the neighbour end.
    for (int i = 0; i < 16; ++i) {
      double const along = i % 4 / 4.0;
      pieces.push_back((1 - along) * corners[i / 4] + along * corners[(i / 4 + 1) % 4]);
    }
    // Makes the loop begin inside a side.
    std::rotate(pieces.begin(), pieces.begin() + f, pieces.end());
    face.deleteTrimmingLoop(0);
    addLoop(face, pieces);
  }
  linkEdges(body);
  ASSERT_TRUE(body.isClosed());

  EXPECT_TRUE(body.mergeSegmentsOnDomainBoundaries({}));
  for (int f = 0; f < body.numFaces(); ++f) {
    Points corners = cornersOfLoop(*body.face(f));
    std::rotate(corners.begin(), std::ranges::find(corners, Vec2<double>()), corners.end());
    EXPECT_EQ(corners, cornersOfLoop(*whole.face(f)));
    forEachSegment(*body.face(f), [](Face::TrimLoopSegment const& segment) {
      EXPECT_EQ(segment.neighbor(), nullptr);
      EXPECT_EQ(segment.domainRange(), Vec2<double>(0, 1));
    });
  }

  linkEdges(body);
  EXPECT_TRUE(body.isClosed());
  EXPECT_FALSE(body.mergeSegmentsOnDomainBoundaries({}));
  EXPECT_TRUE(body.isClosed());
}

TEST(SideMerging, PiecesThatRunBesideASideAreNotMergedInAnyUnit) {
  for (double const millimetre : {0.001, 1.0}) {
    Body body;
    Body::Face& face = *body.createFace(0);
    face.surface()->copy(
        NURBSSurface::createPlane({}, {millimetre, 0, 0}, {0, millimetre, 0}, 0, 1, 0, 1));
    double const beside = 3e-6;
    addLoop(face, {{0, beside}, {0.5, beside}, {1, beside}, {1, 1}, {0, 1}});
    body.setNurbsPointEpsilon(1e-4 * millimetre);
    EXPECT_FALSE(body.mergeSegmentsOnDomainBoundaries({})) << millimetre;
  }
}

TEST(SideMerging, OnlyWhatLiesOnTheSameSideIsJoined) {
  struct Case {
    Points before, after;
  };
  Case const cases[] = {
      // The fourth corner lies 1 above the lower side, so the segment that leads there isn't
      // joined.
      {{{0, 0}, {3, 0}, {6, 0}, {10, 1}, {10, 10}, {0, 10}},
       {{0, 0}, {6, 0}, {10, 1}, {10, 10}, {0, 10}}},
      // The bottom of the notch lies on no side of the domain, so its pieces aren't joined.
      {{{0, 0}, {4, 0}, {4, 2}, {5, 2}, {6, 2}, {6, 0}, {8, 0}, {10, 0}, {10, 10}, {0, 10}},
       {{0, 0}, {4, 0}, {4, 2}, {5, 2}, {6, 2}, {6, 0}, {10, 0}, {10, 10}, {0, 10}}},
  };
  for (Case const& c : cases) {
    Body body;
    Body::Face& face = addFace(body, makeRectangle({}, {10, 0, 0}, {0, 10, 0}));
    face.deleteTrimmingLoop(0);
    addLoop(face, c.before);
    addLoop(face, {{0, 0}, {0, 1}, {0, 2}, {1, 0}});
    EXPECT_TRUE(body.mergeSegmentsOnDomainBoundaries({0}));
    EXPECT_EQ(face.trimmingLoop(1)->numSegments(), 4);
    face.deleteTrimmingLoop(1);
    EXPECT_EQ(cornersOfLoop(face), c.after);
  }
}

TEST(SideMerging, ARunEndsWhereAnotherNeighbourBegins) {
  // The upper side of the first face touches two other faces, each along two segments.
  Body body;
  addFace(body, makeRectangle({}, {20, 0, 0}, {0, 10, 0})).deleteTrimmingLoop(0);
  addLoop(*body.face(0), {{0, 0}, {20, 0}, {20, 10}, {15, 10}, {10, 10}, {5, 10}, {0, 10}});
  for (int i = 0; i < 2; ++i) {
    Body::Face& face = addFace(body, makeRectangle({10.0 * i, 10, 0}, {10, 0, 0}, {0, 10, 0}));
    face.deleteTrimmingLoop(0);
    addLoop(face, {{0, 0}, {5, 0}, {10, 0}, {10, 10}, {0, 10}});
  }
  linkEdges(body);
  Face::TrimLoopSegment const* const wall = body.face(1)->trimmingLoop(0)->segment(2);
  ASSERT_NE(wall->neighbor(), nullptr);

  EXPECT_TRUE(body.mergeSegmentsOnDomainBoundaries({0}));
  EXPECT_EQ(cornersOfLoop(*body.face(0)), (Points{{0, 0}, {20, 0}, {20, 10}, {10, 10}, {0, 10}}));
  for (int f : {1, 2}) {
    EXPECT_EQ(cornersOfLoop(*body.face(f)), (Points{{0, 0}, {10, 0}, {10, 10}, {0, 10}}));
  }
  EXPECT_NE(wall->neighbor(), nullptr);
}

TEST(SideMerging, ASeamStaysOneSegmentOnEachSide) {
  // The seam of the wall is the left and the right side of its domain. Both belong to the same
  // loop.
  Body body;
  Body::Face& face = addFace(body, makeCylinderWall(5, 10));
  double const period = face.surface()->domainRangeU().y;
  face.deleteTrimmingLoop(0);
  addLoop(face,
          {{0, 0}, {period, 0}, {period, 4}, {period, 7}, {period, 10}, {0, 10}, {0, 7}, {0, 4}});
  linkEdges(body);
  ASSERT_NE(face.trimmingLoop(0)->segment(1)->neighbor(), nullptr);
  EXPECT_TRUE(body.mergeSegmentsOnDomainBoundaries({}));
  EXPECT_EQ(cornersOfLoop(face), (Points{{0, 0}, {period, 0}, {period, 10}, {0, 10}}));
}

}  // namespace
}  // namespace pxg::geometry
