// Tests runs on several threads.

#include <gtest/gtest.h>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

TEST(BodyTessellator, AnyNumberOfThreadsGivesTheSameMesh) {
  struct {
    char const* name;
    Body body;
  } cases[] = {{"plate", makePlateWithHoles(3, 10)},
               {"ring in patches", makeRing(4, 3)},
               {"potato", makePotato(50)},
               {"drilled cylinder", makeDrilledCylinder()}};
  for (auto& [name, body] : cases) {
    SCOPED_TRACE(name);
    linkAll(body);
    // Adds two faces that have the same surfaces as the first two faces. This tests that threads
    // don't disturb each other when faces share a surface.
    for (int const copy : {0, 1}) {
      Body::Face& face = *body.createFace(0xFFFFFFFF);
      face.setSurface(body.face(copy)->surface());
      face.setDefaultTrimmingLoop(true);
    }
    TessellatorConfig config;
    config.setMaxDist(0.6);
    config.setMaxNormalAngle(15);
    std::string expected;
    for (int const numThreads : {1, 2, 7}) {
      body.clearSamples(3);
      std::string const found = fingerprint(tessellate(body, config, numThreads, true));
      if (expected.empty()) expected = found;
      EXPECT_EQ(found, expected) << numThreads << " threads";
    }
  }
}

TEST(BodyTessellator, SegmentsLinkedAfterARunGiveTheSameMeshOnAnyNumberOfThreads) {
  constexpr int N = 30;
  std::string expected;
  for (int const numThreads : {1, 8, 8, 8, 8}) {
    Body body;
    for (int i = 0; i < N * N; ++i) {
      addFace(body, makeTile({100.0 + 10 * (i % N), 100.0 + 10 * (i / N), 0}, 0));
    }
    tessellate(body, {}, numThreads);
    auto const side = [&](int face, int s) { return body.face(face)->trimmingLoop(0)->segment(s); };
    for (int i = 0; i < N * N; ++i) {
      if (i % N + 1 < N) side(i, 1)->setNeighbor(side(i + 1, 3), true);
      if (i / N + 1 < N) side(i, 2)->setNeighbor(side(i + N, 0), true);
    }
    std::string const found = fingerprint(tessellate(body, {}, numThreads));
    if (expected.empty()) expected = found;
    EXPECT_EQ(found, expected) << numThreads << " threads";
  }
}

}  // namespace
}  // namespace pxg::geometry
