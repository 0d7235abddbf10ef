// Tests the hierarchy of bounding boxes over the triangles of a mesh.

#include "shapekernel/mesh/raw_mesh_bvh.h"

#include <gtest/gtest.h>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

// Sorts the ids, since the order in which the hierarchy reports them may differ between builds,
// while the expected lists are ascending.
std::vector<unsigned int> near(RawMeshBVH const& bvh, Vec3<float> const& center, float radius) {
  std::vector<unsigned int> found;
  bvh.getIntersectingLeafNodes(found, {center, radius});
  std::ranges::sort(found);
  return found;
}

}  // namespace

TEST(RawMeshBVH, FindsTheTrianglesNearAPoint) {
  auto const mesh = std::make_shared<RawMesh>(torus(20, 20));
  // Slot 30 is refilled by a triangle with a missing corner, while 31 stays a gap, so each build
  // meets both cases.
  mesh->removeTriangle(30);
  mesh->addTriangle(1, NO_ID, 3);
  mesh->removeTriangle(31);
  RawMeshBVH bvh(mesh);
  EXPECT_TRUE(bvh.empty());
  for (int const method : {0, 1, 2}) {
    bvh.build(method);
    for (unsigned int p = 0; p < 400; p += 13) {
      Vec3<float> const center = mesh->point(p);
      std::vector<unsigned int> expected;
      for (auto t = mesh->triangleStart(); !t.stop(); ++t) {
        // The reference is the distance to the triangle's bounding box, not to the triangle
        // itself. An axis on which the center lies between low and high adds 0, and the limit 0.25
        // is the squared radius.
        float squaredDistance = 0;
        for (int k = 0; k < 3; ++k) {
          float low = 1e9f, high = -1e9f;
          for (unsigned int const q : {t->x, t->y, t->z}) {
            if (q == NO_ID) continue;
            low = std::min(low, mesh->point(q)[k]);
            high = std::max(high, mesh->point(q)[k]);
          }
          float const d = std::max({low - center[k], center[k] - high, 0.f});
          squaredDistance += d * d;
        }
        if (squaredDistance <= 0.25f) expected.push_back(t.index());
      }
      EXPECT_EQ(near(bvh, center, 0.5f), expected);
    }
  }

  // The move leaves the source empty, and neither call below may fill it again.
  RawMeshBVH const other = std::move(bvh);
  bvh.build(0);
  bvh.replaceSplitTriangle(0, 1);
  EXPECT_TRUE(bvh.empty());
  EXPECT_FALSE(other.empty());
}

TEST(RawMeshBVH, CanBeUpdatedAfterSplits) {
  // Splits a triangle again and again near its first corner, and at last splits one into three.
  auto const mesh = std::make_shared<RawMesh>(
      meshOf({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 5, 5}}, {{0, 1, 2}, {1, 2, 3}}));
  RawMeshBVH bvh(mesh);
  bvh.build(2);
  constexpr unsigned int NUM_CUTS = 2000;
  unsigned int last = 0;
  // The first pass turns triangle 0 into (4, 1, 2) and adds piece 2 as (0, 4, 2), which the second
  // pass cuts at x = 1/3. Every piece keeps point 2.
  for (unsigned int i = 1; i <= NUM_CUTS; ++i) {
    Triangle const t = mesh->triangle(last);
    unsigned int const p = mesh->addPoint(1 / (1.f + static_cast<float>(i)), 0, 0);
    mesh->setTriangle(last, {p, t.y, 2});
    unsigned int const piece = mesh->addTriangle(0, p, 2);
    bvh.replaceSplitTriangle(last, piece);
    last = piece;
  }
  // At y = 0 the ball reaches only about 0.046 to either side of x = 1, so boxes that end at x =
  // 0.5 or lower stay out.
  EXPECT_EQ(near(bvh, {1, -0.1f, 0}, 0.11f), (std::vector{0u, 1u}));
  std::vector<unsigned int> const all = near(bvh, {0, 1, 0}, 0.1f);
  EXPECT_EQ(all.size(), NUM_CUTS + 2);

  Triangle const t = mesh->triangle(0);
  unsigned int const center = mesh->addPoint(mesh->triangleCenter(0));
  unsigned int const a = mesh->addTriangle(t.y, t.z, center),
                     b = mesh->addTriangle(t.z, t.x, center);
  mesh->setTriangle(0, {t.x, t.y, center});
  bvh.replaceSplitTriangle(0, a, b);
  EXPECT_EQ(near(bvh, {1, -0.1f, 0}, 0.11f), (std::vector{0u, 1u, a}));

  // A triangle that is not in the hierarchy changes nothing.
  bvh.replaceSplitTriangle(99'999'999, a);
  // Triangle 0 no longer has point 2 as a corner, but a and b do, which gives 2002 - 1 + 2 = 2003.
  EXPECT_EQ(near(bvh, {0, 1, 0}, 0.1f).size(), NUM_CUTS + 3);
}
