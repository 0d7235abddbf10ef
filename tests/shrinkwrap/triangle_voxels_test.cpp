/*
 * Checks which voxels triangles mark as geometry, first for one triangle and then for whole
 * inputs. clipsToSomething tells by plain clipping whether a triangle reaches a voxel, and the
 * result of collectTouchedVoxels, gathered by touched, must agree with it. Some tests of whole
 * inputs in turn take touched or a second wrap as their reference. Where a wrap is voxelized, the
 * order is fixed: addSTLTriangles settles m_inputBox, initialize sets up the grid for that box,
 * and only then are triangles marked.
 */
#include "shapekernel/shrinkwrap/triangle_voxels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>

#include "tests/shrinkwrap/dense_wrap.h"

namespace pxg::geometry {
namespace {

using VoxelBox = BoundingBox<Vec3<int>>;

/// Clips the triangle to the box of the voxel. Returns true when something is left.
bool clipsToSomething(VoxelShrinkWrap::Triangle const& triangle, Vec3<int> const& voxel) {
  std::vector<Vec3<double>> polygon;
  for (auto const& corner : triangle) polygon.emplace_back(corner);
  for (int side = 0; side < 6 && !polygon.empty(); ++side) {
    int const axis = side / 2;
    double const sign = side % 2 ? 1 : -1, border = voxel[axis] + side % 2;
    // The value is at least 0 inside, with 1e-9 to spare, so a triangle that merely touches the
    // voxel counts. For a voxel at x = 4, side 0 keeps x >= 4 and side 1 keeps x <= 5, give or
    // take the tolerance.
    auto const inside = [&](Vec3<double> const& p) { return 1e-9 - sign * (p[axis] - border); };
    std::vector<Vec3<double>> kept;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
      Vec3<double> const &p = polygon[i], &q = polygon[(i + 1) % polygon.size()];
      double const a = inside(p), b = inside(q);
      if (a >= 0) kept.push_back(p);
      // Just one end is inside here, so a - b can't be 0. With a = 1 and b = -3 the new corner
      // lies a quarter of the way from p to q.
      if ((a >= 0) != (b >= 0)) kept.push_back(p + (q - p) * (a / (a - b)));
    }
    polygon = kept;
  }
  return !polygon.empty();
}

// Returns a set, so the order in which voxels are found doesn't matter. A voxel that is found
// twice fails the test at the insertion, as the set alone would hide it.
std::set<std::array<int, 3>> touched(VoxelShrinkWrap::Triangle const& triangle,
                                     VoxelBox const& domain) {
  std::vector<Vec3<int>> voxels;
  collectTouchedVoxels(triangle, domain, voxels);
  std::set<std::array<int, 3>> result;
  for (auto const& v : voxels) {
    EXPECT_TRUE(result.insert({v.x, v.y, v.z}).second) << "a voxel is listed twice";
  }
  return result;
}

TEST(TriangleVoxels, AreThoseInWhichClippingLeavesSomething) {
  // Both corners belong to the domain, which makes 16 voxels along each axis, as many as the loops
  // below visit.
  VoxelBox const domain({0, 0, 0}, {15, 15, 15});
  for (float const size : {0.5f, 3.f, 30.f}) {
    for (auto triangle : randomSoup(7, 60, 14, size)) {
      for (auto& corner : triangle) corner -= Vec3<float>(size / 3, size / 3, size / 3);
      std::set<std::array<int, 3>> expected;
      for (int z = 0; z < 16; ++z) {
        for (int y = 0; y < 16; ++y) {
          for (int x = 0; x < 16; ++x) {
            if (clipsToSomething(triangle, {x, y, z})) expected.insert({x, y, z});
          }
        }
      }
      EXPECT_EQ(touched(triangle, domain), expected);
    }
  }
}

TEST(TriangleVoxels, LieOnBothSidesOfABorderThatIsTouched) {
  VoxelBox const domain({0, 0, 0}, {63, 63, 63});
  Vec3<float> const inside(5.5f, 5.5f, 5.5f), onFace(40, 5.5f, 5.5f), onCorner(40, 41, 42);
  EXPECT_EQ(touched({inside, inside, inside}, domain).size(), 1u);
  // A coordinate of exactly 40 belongs to voxels 39 and 40. One such coordinate gives 2 voxels,
  // three give 2 * 2 * 2 = 8.
  EXPECT_EQ(touched({onFace, onFace, onFace}, domain).size(), 2u);
  EXPECT_EQ(touched({onCorner, onCorner, onCorner}, domain).size(), 8u);
  // The triangle lies in the plane z = 20 and touches layers 19 and 20. In each of them the
  // columns x = 9 to 12 hold 4, 4, 3 and 2 voxels, together 13.
  EXPECT_EQ(touched({Vec3<float>(10, 10, 20), {12, 10, 20}, {10, 12, 20}}, domain).size(), 26u);
}

TEST(TriangleVoxels, OfFarTrianglesAreFoundWithinTheDomain) {
  VoxelBox const domain({0, 0, 0}, {31, 31, 31});
  Vec3<float> const far(1e30f, 0, 0);
  EXPECT_TRUE(touched({far, far + far, far}, domain).empty());
  // This triangle reaches far beyond the domain on all sides and cuts through the middle of layer
  // 3, so it fills that layer: 32 * 32 = 1024.
  EXPECT_EQ(touched({Vec3<float>(-1e6f, -1e6f, 3.5f), {3e6f, -1e6f, 3.5f}, {0, 3e6f, 3.5f}}, domain)
                .size(),
            1024u);
}

TEST(InputTriangles, AreMarkedInEveryBlockTheyTouch) {
  for (int const level : {1, 3}) {
    OpenWrap wrap(4, nullptr);
    wrap.setCompressionLevel(level);
    Soup soup = randomSoup(3, 9000, 60, 4);
    soup.push_back({Vec3<float>(std::nanf(""), 0, 0), {1, 0, 0}, {1e38f, 1e38f, 0}});
    soup.pop_back();
    wrap.addSTLTriangles(soup, true, 1);
    // This box is added with false and isn't entered in expected, so it must not add to the voxels
    // that voxelizeGeometry counts.
    wrap.addSTLTriangles(boxSoup({10, 10, 10}, {20, 20, 20}), false, 3);
    ASSERT_TRUE(wrap.initialize(wrap.m_inputBox, {}, false));

    std::set<std::array<int, 3>> expected;
    for (auto triangle : soup) {
      for (auto& corner : triangle) corner -= wrap.m_gridOrigin;
      // merge drops the voxels that an earlier triangle has touched as well, since
      // voxelizeGeometry has to count each voxel once.
      expected.merge(touched(triangle, wrap.voxelDomain()));
    }
    EXPECT_EQ(wrap.voxelizeGeometry(), expected.size());
    std::size_t found = 0;
    for (auto const& [x, y, z] : expected) found += wrap.state(Vec3<int>(x, y, z), true) == 2;
    EXPECT_EQ(found, expected.size());
  }
}

TEST(InputTriangles, LeaveOutCornersThatAreNoNumbers) {
  OpenWrap wrap(1, nullptr);
  float const nan = std::nanf(""), infinity = std::numeric_limits<float>::infinity();
  wrap.addSTLTriangles({{Vec3<float>(1, 2, 3), {2, 2, 3}, {1, 3, 3}},
                        {Vec3<float>(nan, 0, 0), {2, 2, 3}, {infinity, 3, 3}}},
                       true, 7);
  // The finite corner of the second triangle lies in the box of the first, so the box is the same
  // whether or not that corner is counted.
  EXPECT_EQ(wrap.m_inputBox.min, Vec3<float>(1, 2, 3));
  EXPECT_EQ(wrap.m_inputBox.max, Vec3<float>(2, 3, 3));
  ASSERT_TRUE(wrap.initialize(wrap.m_inputBox, {}, false));
  EXPECT_GT(wrap.voxelizeGeometry(), 0u);
}

TEST(InputTriangles, LeaveOutTheFewWithACornerFarBeyondAllOthers) {
  Soup const soup = randomSoup(9, 300, 60, 5);
  OpenWrap expected(1, nullptr);
  expected.addSTLTriangles({soup.begin() + 2, soup.end()}, true, 0);
  for (float const far : {1e12f, -1e30f}) {
    Soup spoiled = soup;
    // Two of 300 triangles get one far corner each. Both must be left out as a whole, so the box
    // has to equal that of the other 298.
    spoiled[0][1].z = spoiled[1][2].x = far;
    OpenWrap wrap(1, nullptr);
    wrap.addSTLTriangles(spoiled, true, 0);
    EXPECT_EQ(wrap.m_inputBox, expected.m_inputBox);
    ASSERT_TRUE(wrap.initialize(wrap.m_inputBox, {}, false));
    EXPECT_GT(wrap.voxelizeGeometry(), 1000u);
  }
  // These triangles must be kept, although they lie far apart: a single large ground plane, corners
  // that are far away in a third of all triangles, and a triangle beside many others that are a
  // single point.
  Soup ground = soup, far = soup, points(300, VoxelShrinkWrap::Triangle());
  ground.push_back({{{-1e7f, -1e7f, 0}, {1e7f, -1e7f, 0}, {0, 1e7f, 0}}});
  // These corners are as far away as the ones left out above, but a third of the triangles is too
  // many to be dropped.
  for (std::size_t i = 0; i < 100; ++i) far[i][0].x = 1e12f;
  points.push_back({{{0, 0, 0}, {5, 0, 0}, {0, 5, 0}}});
  for (Soup const& whole : {ground, far, points}) {
    OpenWrap wrap(1, nullptr);
    wrap.addSTLTriangles(whole, true, 0);
    BoundingBox<Vec3<float>> box;
    for (auto const& triangle : whole) {
      for (auto const& corner : triangle) box.extend(corner);
    }
    EXPECT_EQ(wrap.m_inputBox, box);
  }
}

TEST(Triangles, CanBeMarkedByManyThreadsWithAMutexForEachBlock) {
  OpenWrap whole(1, nullptr), singly(4, nullptr);
  Soup const soup = randomSoup(8, 300, 60, 25);
  for (OpenWrap* const wrap : {&whole, &singly}) {
    wrap->addSTLTriangles(soup, true, 0);
    ASSERT_TRUE(wrap->initialize(wrap->m_inputBox, {}, false));
  }
  whole.voxelizeGeometry();

  // A mutex can't be moved, and a std::map leaves its elements in place as it grows, so the
  // pointers taken below stay valid. Every block has its mutex before the first task is scheduled.
  std::map<long long, std::mutex> mutexes;
  std::unordered_map<long long, std::mutex*> blockMutexes;
  for (auto it = singly.voxelBlockStart(); it != singly.voxelBlockEnd(); ++it) {
    blockMutexes[it->first] = &mutexes[it->first];
  }
  for (auto const& triangle : soup) {
    singly.threadPool()->schedule([&] { singly.voxelizeTriangle(triangle, &blockMutexes); });
  }
  // The tasks refer to soup and blockMutexes, and the comparison reads the voxels they write, so
  // all of them must have ended here.
  singly.threadPool()->wait();
  EXPECT_EQ(DenseWrap(whole).numDifferences(DenseWrap(singly)), 0u);
}

}  // namespace
}  // namespace pxg::geometry
