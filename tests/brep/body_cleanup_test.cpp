#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Uv = Vec2<double>;

/// Creates squares that lie side by side, with edges of the given lengths.
Body makeSquares(std::vector<double> const& sizes) {
  Body body;
  for (std::size_t i = 0; i < sizes.size(); ++i) {
    addFace(body, makeRectangle({20.0 * i, 0, 0}, {sizes[i], 0, 0}, {0, sizes[i], 0}));
  }
  return body;
}

TEST(BodyCleanup, FacesWithHardlyAnyAreaAreDeleted) {
  Body body = makeSquares({10, 0.1, 0.1, 10, 0.1});
  body.createFace(0);  // a face without a surface
  Body::Face *const first = body.face(1), *const last = body.face(4);
  EXPECT_EQ(body.deleteEmptyFaces(0.1), (Array<int>{0, 2, 3, 5}));
  ASSERT_EQ(body.numFaces(), 2);
  EXPECT_EQ(body.face(0), first);
  EXPECT_EQ(body.face(1), last);
  EXPECT_TRUE(body.deleteEmptyFaces(0.1).empty());
}

TEST(BodyCleanup, AFaceThatLosesItsOuterLoopIsDeletedOrGetsTheDefaultLoop) {
  for (bool const deleteEmptyFaces : {false, true}) {
    Body body = makeSquares({10, 10, 10, 10});
    // `lost` has a tiny outer loop, `pierced` has a tiny hole, and `bare` has no loop at all.
    Body::Face *const lost = body.face(1), *const pierced = body.face(2),
                      *const bare = body.face(3);
    lost->deleteTrimmingLoop(0);
    addRectangle(*lost, {5, 5}, {5.001, 5.001});
    addLoop(*lost, {{1, 1}, {1, 2}, {2, 1}});
    addLoop(*pierced, {{5, 5}, {5, 5.001}, {5.001, 5}});
    bare->deleteTrimmingLoop(0);

    EXPECT_TRUE(body.deleteShortSegments(0.01, deleteEmptyFaces));
    EXPECT_EQ(body.numFaces(), deleteEmptyFaces ? 3 : 4);
    EXPECT_EQ(pierced->numTrimmingLoops(), 2);
    EXPECT_EQ(pierced->trimmingLoop(1)->numSegments(), 0);
    EXPECT_NE(body.faceIdx(bare), 0xFFFFFFFF);
    EXPECT_EQ(bare->numTrimmingLoops(), !deleteEmptyFaces);
    EXPECT_TRUE(deleteEmptyFaces || lost->hasDefaultTrimmingLoop());
    EXPECT_FALSE(body.deleteShortSegments(0.01, deleteEmptyFaces));
  }
}

}  // namespace
}  // namespace pxg::geometry
