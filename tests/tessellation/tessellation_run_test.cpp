// Whole runs: from a body to its meshes.

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

using std::numbers::pi;

TEST(BodyTessellator, ClosedBodiesBecomeClosedMeshesWithinTheDistance) {
  auto const toBall = [](Vec3<double> const& p) { return p.length() - 5; };
  auto const toRing = [](Vec3<double> const& p) {
    return std::hypot(std::hypot(p.x, p.y) - 100, p.z) - 30;
  };
  auto const toNothing = [](Vec3<double> const&) { return 0.0; };
  struct {
    char const* name;
    Body body;
    double volume;
    std::function<double(Vec3<double> const&)> distance;
  } cases[] = {
      {"box", makeBox(), 6000, toNothing},
      {"ball", makeBall(), 4.0 / 3 * pi * 125, toBall},
      {"ring in one piece", makeRing(1, 1), 2 * pi * pi * 100 * 900, toRing},
      {"ring in pieces", makeRing(5, 3), 2 * pi * pi * 100 * 900, toRing},
      {"cylinder", makeCylinder(), pi * 25 * 10, toNothing},
      {"plate with holes", makePlateWithHoles(4, 8), 1e5 - 16 * pi * 64 * 10, toNothing},
  };
  for (auto& [name, body, volume, distance] : cases) {
    SCOPED_TRACE(name);
    linkAll(body);
    TessellatorConfig config;
    config.setMaxDist(0.05);
    auto const mesh = tessellate(body, config).global;
    ASSERT_TRUE(mesh);
    MeshFacts const facts(*mesh);
    EXPECT_EQ(facts.numOpenEdges, 0u);
    EXPECT_NEAR(facts.volume / volume, 1, 0.02);
    EXPECT_LE(largestDistance(*mesh, distance), 1.1 * 0.05);
  }
}

}  // namespace
}  // namespace pxg::geometry
