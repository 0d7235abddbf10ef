/*
 * Checks that a copied body has the same structure as its source but shares no changeable state
 * with it. The links between segments and surfaces, shared surfaces, shared sample points and
 * shell transforms must lead to objects of the copy. linksOf() expresses the links as indices, so
 * that bodies whose objects lie at different addresses can be compared.
 */
#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Segment = Face::TrimLoopSegment;

/// Returns for each segment the index of its neighbour's face, the index of the neighbour in its
/// loop, and whether the two faces agree in orientation.
std::vector<std::array<unsigned int, 3>> linksOf(Body const& body) {
  std::vector<std::array<unsigned int, 3>> links;
  for (int f = 0; f < body.numFaces(); ++f) {
    forEachSegment(static_cast<Face const&>(*body.face(f)), [&](Segment const& segment) {
      Segment const* const other = segment.neighbor();
      if (!other) {
        // An open edge still gets an entry, which keeps the positions in the list aligned with the
        // segments.
        links.push_back({0xFFFFFFFF, 0, 0});
      } else {
        links.push_back({body.faceIdx(other->face()), other->trimmingLoop()->segmentIdx(other),
                         segment.hasNeighborSameOrientation()});
      }
    });
  }
  return links;
}

TEST(BodyCopy, IsLinkedLikeItsSource) {
  Body source = makeStackedBoxes(2);
  source.face(3)->changeOrientation(true);
  linkEdges(source);
  source.setCADIdentifier(12);
  source.setNurbsEpsilon(1e-3);
  auto const links = linksOf(source);

  // The target already has 18 faces, which the assignment must replace by the 12 of the source.
  Body copy = makeStackedBoxes(3);
  // Keeps a replaced face alive, to check that it no longer points back to the body that has
  // dropped it.
  SmartPtr<Body::Face> const replaced = copy.face(17);
  copy = source;
  EXPECT_EQ(linksOf(copy), links);
  EXPECT_EQ(linksOf(source), links);
  EXPECT_EQ(copy.face2IdxMap().size(), 12u);
  EXPECT_EQ(copy.face(4)->body(), &copy);
  EXPECT_EQ(replaced->body(), nullptr);
  EXPECT_EQ(copy.getCADIdentifier(), 12u);
  EXPECT_EQ(copy.face(4)->nurbsEpsilon(), 1e-3);

  Body const& itself = copy;
  // Self-assignment must neither lose faces nor links.
  copy = itself;
  EXPECT_EQ(linksOf(Body(copy)), links);
}

TEST(BodyCopy, CopiesOfSomeFacesAreLinkedOnlyWithEachOther) {
  Body source = makeBox(), copy;
  linkEdges(source);
  Face::Surface &a = *source.face(0)->surface(), &b = *source.face(2)->surface();
  // The surfaces are linked by hand: the left side of `a` with the bottom of `b` in both
  // directions, and the top of `a` with a face that isn't copied.
  a.setNeighbor(side::LEFT, &b, side::CROSSED);
  b.setNeighbor(side::BOTTOM, &a, side::CROSSED);
  a.setNeighbor(side::TOP, source.face(4)->surface(), side::REVERSED);
  // The list sets the order in the copy: face 0 comes from face 2 of the source, and face 1 from
  // face 0.
  source.copyFaces(copy, {2, 0});

  int numLinks = 0;
  for (auto const& link : linksOf(copy)) numLinks += link[0] != 0xFFFFFFFF;
  // The two faces share one edge, which counts once from each side. Links to the other four faces
  // are dropped.
  EXPECT_EQ(numLinks, 2);
  Face::Surface const &copiedA = *copy.face(1)->surface(), &copiedB = *copy.face(0)->surface();
  EXPECT_EQ(copiedA.neighbor(side::LEFT), &copiedB);
  EXPECT_EQ(copiedB.neighbor(side::BOTTOM), &copiedA);
  EXPECT_EQ(copiedA.neighbor(side::TOP), nullptr);
  // Only the pointer to the missing neighbor is cleared, while the stored orientation stays.
  EXPECT_EQ(copiedA.neighborOrientation(side::TOP), side::REVERSED);
}

TEST(BodyCopy, SamplesAndFacesShareWhatTheirSourcesShare) {
  Body source = makeBox();
  // Face 1 owns the surface that all three faces share.
  for (int f : {0, 2, 1}) source.face(f)->setSurface(source.face(1)->surface());
  std::vector<Segment*> segments;
  for (int f : {0, 3, 5}) segments.push_back(source.face(f)->trimmingLoop(0)->segment(1));
  Face::TrimLoopSegmentSample const joint(0, {}, {1, 2, 3}), single(0, {}, {4, 5, 6});
  for (Segment* const segment : segments) {
    segment->setNumSampleSlots(2);
    // getCopy() gives each segment a point of its own, whereas `joint` refers to the same point in
    // all three segments.
    segment->sampleSlot(1) = {single.getCopy(), joint};
  }

  Body const copy(source);
  EXPECT_EQ(copy.face(0)->surface(), copy.face(1)->surface());
  EXPECT_EQ(copy.face(2)->surface(), copy.face(1)->surface());
  EXPECT_EQ(copy.face(1)->surface()->faceBackRef(), copy.face(1));
  std::set<Face::PointAkku*> joints, singles;
  for (int f : {0, 3, 5}) {
    auto const& samples = copy.face(f)->trimmingLoop(0)->segment(1)->sampleSlot(1);
    singles.insert(samples[0].pointAkku());
    joints.insert(samples[1].pointAkku());
    EXPECT_EQ(samples[1].point(), Vec3<double>(1, 2, 3));
  }
  EXPECT_EQ(singles.size(), 3u);
  // The three copied samples again share one point, but a new one, not that of the source.
  EXPECT_EQ(joints.size(), 1u);
  EXPECT_FALSE(joints.contains(joint.pointAkku()));
}

TEST(BodyCopy, ShellsKeepTheirTransformsAndShareThemWithNobody) {
  Body source = makeStackedBoxes(2), copy;
  SmartPtr<NURBSSurface::EvalTransform> const lift = NURBSSurface::createEvalTransform();
  lift->matrix().setTranslation({0, 0, 100});
  source.setShellEvalTransform(1, lift);
  // This transform belongs to the old content of the target, and the assignment must remove it.
  copy.setShellEvalTransform(0, lift);
  copy = source;
  EXPECT_FALSE(copy.shellEvalTransform(0));
  // Moving the source's transform after copying must not move the copy.
  lift->matrix().setTranslation({0, 0, 500});
  // Discards stored boxes, so that the next one is computed with the current transform. The upper
  // box ends at 60, and the copied lift of 100 makes that 160.
  copy.invalidateBoundingBox(Face::ALL_BOXES);
  EXPECT_EQ(copy.boundingBox(0.1).max.z, 160);
  EXPECT_EQ(copy.face(7)->surface()->shellEvalTransform(), copy.shellEvalTransform(1));
}

}  // namespace
}  // namespace pxg::geometry
