#include <gtest/gtest.h>

#include <memory>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Segment = Face::TrimLoopSegment;

std::vector<Body::Face const*> facesOf(Body const& body) {
  std::vector<Body::Face const*> faces;
  for (int i = 0; i < body.numFaces(); ++i) faces.push_back(body.face(i));
  return faces;
}

void setLift(Body& body, unsigned int shell, double z) {
  SmartPtr<NURBSSurface::EvalTransform> const lift = NURBSSurface::createEvalTransform();
  lift->matrix().setTranslation({0, 0, z});
  body.setShellEvalTransform(shell, lift);
}

/// Returns the connected components of a body as bodies of their own.
std::vector<std::unique_ptr<Body>> separate(Body const& body, bool takeOverLinks) {
  std::vector<std::unique_ptr<Body>> components;
  for (Body* const component : body.separateFaceSets(takeOverLinks))
    components.emplace_back(component);
  return components;
}

TEST(FaceSets, CutFacesReturnToTheirFormerIndices) {
  for (Array<unsigned int> const& indices : {Array<unsigned int>{1, 3}, {3, 1}}) {
    Body body = makeBox(), cut = makeBox();
    linkEdges(body);
    setLift(body, 0, 5);
    auto const faces = facesOf(body);
    for (int f = 0; f < 6; ++f) {
      forEachSegment(*body.face(f), [](Segment& s) { s.sampleSlot(0).resize(2); });
    }

    Array<unsigned int> newIndices;
    body.cutFaces(cut, newIndices, indices, true);
    EXPECT_EQ(newIndices, (Array<unsigned int>{0, NO_ID, 1, NO_ID, 2, 3}));
    EXPECT_EQ(facesOf(body), (std::vector{faces[0], faces[2], faces[4], faces[5]}));
    EXPECT_EQ(facesOf(cut), (std::vector{faces[indices[0]], faces[indices[1]]}));
    EXPECT_EQ(cut.face(0)->body(), &cut);
    EXPECT_EQ(cut.face(0)->surface()->shellEvalTransform(), cut.shellEvalTransform(0));
    // Faces 1 and 3 share one edge. Each of them loses its links along the other three edges.
    int numLinked = 0, numSampled = 0;
    for (Body::Face const* const face : faces) {
      forEachSegment(static_cast<Face const&>(*face), [&](Segment const& s) {
        numLinked += s.neighbor() != nullptr;
        numSampled += !s.sampleSlot(0).empty();
      });
    }
    EXPECT_EQ(numLinked, 24 - 12);
    EXPECT_EQ(numSampled, 24 - 12);

    body.restoreBody(cut, indices);
    EXPECT_EQ(facesOf(body), faces);
    EXPECT_EQ(body.faceIdx(faces[3]), 3u);
    EXPECT_EQ(body.face(3)->body(), &body);
    EXPECT_EQ(body.face(3)->surface()->shellEvalTransform(), body.shellEvalTransform(0));
    EXPECT_EQ(cut.numFaces(), 0);
  }
}

TEST(FaceSets, AnEmptyCutMayKeepTheLinksToOtherBodies) {
  Body body = makeBox(), other = makeBox(), cut = makeBox();
  Segment& segment = *body.face(0)->trimmingLoop(0)->segment(0);
  segment.setNeighbor(other.face(0)->trimmingLoop(0)->segment(0));
  Array<unsigned int> newIndices;
  body.cutFaces(cut, newIndices, {}, true);
  EXPECT_EQ(newIndices, (Array<unsigned int>{0, 1, 2, 3, 4, 5}));
  EXPECT_EQ(cut.numFaces(), 0);
  EXPECT_NE(segment.neighbor(), nullptr);
  body.cutFaces(cut, newIndices, {}, false);
  EXPECT_EQ(body.numFaces(), 6);
  EXPECT_EQ(segment.neighbor(), nullptr);
}

TEST(FaceSets, ConnectedFacesBecomeABodyOfTheirOwn) {
  Body body;
  addFace(body, makeRectangle({0, 0, -1}, {1, 0, 0}, {0, 1, 0}));
  addBox(body, {}, {10, 20, 30}, 1);
  addBox(body, {0, 0, 50}, {10, 20, 30}, 2);
  linkEdges(body);
  setLift(body, 2, 100);
  body.reorderFaces({1, 7, 2, 8, 3, 9, 4, 10, 5, 11, 6, 12, 0});

  auto const components = separate(body, false);
  ASSERT_EQ(components.size(), 3u);
  EXPECT_EQ(components[2]->numFaces(), 1);
  for (int i : {0, 1}) {
    Body& component = *components[i];
    EXPECT_EQ(component.numFaces(), 6);
    EXPECT_TRUE(component.isClosed());
    EXPECT_EQ(component.shellIds(), Array<unsigned int>{i + 1u});
    EXPECT_EQ(component.faceIdx(component.face(4)), 4u);
    EXPECT_EQ(component.face(4)->body(), &component);
    component.invalidateBoundingBox(Face::ALL_BOXES);
    EXPECT_EQ(component.boundingBox(0.1).max.z, i == 0 ? 30 : 180);
  }
  EXPECT_EQ(components[1]->face(0)->surface()->shellEvalTransform(),
            components[1]->shellEvalTransform(2));
  EXPECT_EQ(body.numFaces(), 13);
}

TEST(FaceSets, ComponentsCanTakeOverTheLinksToOtherBodies) {
  auto body = std::make_unique<Body>(makeBox());
  Body other = makeBox();
  linkEdges(*body);
  Segment &segment = *body->face(2)->trimmingLoop(0)->segment(1),
          &neighbor = *other.face(4)->trimmingLoop(0)->segment(0);
  segment.setNeighbor(&neighbor, false);
  Face::TrimLoopSegmentSample const joint(0, {}, {1, 2, 3});
  segment.sampleSlot(0) = neighbor.sampleSlot(0) = {joint};

  separate(*body, false);
  EXPECT_EQ(neighbor.neighbor(), &segment);
  auto const components = separate(*body, true);
  body = nullptr;
  ASSERT_EQ(components.size(), 1u);
  Segment* const copy = neighbor.neighbor();
  ASSERT_NE(copy, nullptr);
  EXPECT_NE(components[0]->faceIdx(copy->face()), NO_ID);
  EXPECT_EQ(copy->neighbor(), &neighbor);
  EXPECT_FALSE(copy->hasNeighborSameOrientation());
  EXPECT_EQ(copy->sampleSlot(0)[0].pointAkku(), joint.pointAkku());
  EXPECT_EQ(joint.point(), Vec3<double>(1, 2, 3));
}

}  // namespace
}  // namespace pxg::geometry
