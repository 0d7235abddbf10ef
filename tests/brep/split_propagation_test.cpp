#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Records = std::list<Body::SurfaceArrayPropagateData>;
using Vec = Vec3<double>;

/// Gives access to a protected step of the subdivision.
struct CuttingBody : Body {
  /// Continues the cuts of one face in the others. An empty set stands for all faces.
  Records propagate(int source, std::list<double> const& values, bool valuesAreV,
                    FaceSet faces = {}) const {
    if (faces.empty()) {
      for (int f = 0; f < numFaces(); ++f) faces.insert(f);
    }
    Records records;
    propagateSplitValues(records, face(source)->surface(), values, valuesAreV, faces);
    return records;
  }
};

/// Returns a point on a cut. `fraction` is its position along the cut, from 0 to 1.
Vec pointOnCut(Body::SurfaceArrayPropagateData const& record, int cut, double fraction) {
  double const along = record.rangeLow + fraction * (record.rangeHigh - record.rangeLow);
  double const across = record.values[cut];
  Vec point;
  record.valuesAreV ? record.surface->eval(point, along, across)
                    : record.surface->eval(point, across, along);
  return point;
}

TEST(SplitPropagation, CutsRunStraightThroughARowHoweverItsPatchesAreTurned) {
  int const directions[] = {3, 5, 0, 6, 1, 2, 7, 4};
  double const heights[] = {2.5, 9, 4};
  for (int const source : {0, 3, 7}) {
    CuttingBody body;
    for (int i = 0; i < 8; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, directions[i]));
    body.determineSurfaceNeighbors(0.01, {});
    // k is the parameter of the source that runs along y (0 for u, 1 for v). isDown tells whether
    // it runs in the negative direction.
    int const k = directions[source] & 1 ? 0 : 1;
    bool const isDown = directions[source] >> (k + 1) & 1;
    std::list<double> values;
    for (double const height : heights) values.push_back(isDown ? 10 - height : height);
    Records const records = body.propagate(source, values, k == 1);
    ASSERT_EQ(records.size(), 8u);
    for (auto const& record : records) {
      ASSERT_EQ(record.values.size(), 3u);
      for (int cut = 0; cut < 3; ++cut) {
        EXPECT_NEAR(pointOnCut(record, cut, 0).y, heights[cut], 1e-12);
        EXPECT_NEAR(pointOnCut(record, cut, 1).y, heights[cut], 1e-12);
      }
    }
  }
}

TEST(SplitPropagation, CutsMeetOnCurvedPatches) {
  CuttingBody body;
  static_cast<Body&>(body) = makeRing(40, 4);
  body.determineSurfaceNeighbors(0.01, {});
  Vec2<double> const v = body.face(0)->surface()->domainRangeV();
  Records const records = body.propagate(7, {0.3 * v.x + 0.7 * v.y, 0.9 * v.x + 0.1 * v.y}, true);
  ASSERT_EQ(records.size(), 40u);
  for (auto a = records.begin(), b = std::next(a); b != records.end(); a = b++) {
    for (int cut = 0; cut < 2; ++cut) {
      double const gap = std::min((pointOnCut(*a, cut, 1) - pointOnCut(*b, cut, 0)).length(),
                                  (pointOnCut(*a, cut, 0) - pointOnCut(*b, cut, 1)).length());
      EXPECT_LT(gap, 0.001);
    }
  }
}

TEST(SplitPropagation, CutsStopAtAFaceThatIsNotInTheSet) {
  CuttingBody body;
  for (int i = 0; i < 6; ++i) addFace(body, makeTile({10.0 * i, 0, 0}, 0));
  body.determineSurfaceNeighbors(0.01, {});
  Records const records = body.propagate(2, {4}, true, {0, 2, 3, 5});
  ASSERT_EQ(records.size(), 2u);
  EXPECT_EQ(records.front().surface, body.face(2)->surface());
  EXPECT_EQ(records.back().surface, body.face(3)->surface());
  EXPECT_TRUE(body.propagate(1, {4}, true, {0, 2}).empty());
}

}  // namespace
}  // namespace pxg::geometry
