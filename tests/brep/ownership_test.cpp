#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

using Segment = Face::TrimLoopSegment;

Segment& segmentOf(Body& body, int face, int segment) {
  return *body.face(face)->trimmingLoop(0)->segment(segment);
}

TEST(Ownership, ADefaultLoopRunsCounterClockwiseAlongTheDomain) {
  Body body;
  Body::Face& face = addFace(body, makeRectangle({}, {4, 0, 0}, {0, 2, 0}));
  face.createTrimmingLoop()->createSegment();
  Face::TrimLoop const* const hole = face.trimmingLoop(1);
  face.setNurbsEpsilon(1e-5);
  face.setDefaultTrimmingLoop(false);
  ASSERT_EQ(face.numTrimmingLoops(), 2);
  EXPECT_EQ(face.trimmingLoop(1), hole);

  Vec2<double> const corners[] = {{0, 0}, {4, 0}, {4, 2}, {0, 2}, {0, 0}};
  for (int i = 0; i < 4; ++i) {
    Segment const& segment = segmentOf(body, 0, i);
    Vec2<double> start, end;
    segment.boundaryPoints2D(start, end);
    EXPECT_EQ(start, corners[i]);
    EXPECT_EQ(end, corners[i + 1]);
    EXPECT_EQ(segment.domainRange(), Vec2<double>(i, i + 1));
    EXPECT_EQ(segment.nurbsEpsilon(), 1e-5);
    EXPECT_EQ(segment.nextSegment(), &segmentOf(body, 0, (i + 1) % 4));
    EXPECT_EQ(segment.prevSegment(), &segmentOf(body, 0, (i + 3) % 4));
  }
  face.setDefaultTrimmingLoop(true);
  EXPECT_EQ(face.numTrimmingLoops(), 1);
}

TEST(Ownership, ACopiedFaceIsIsolated) {
  Body body = makeBox();
  linkEdges(body);
  EXPECT_TRUE(body.isClosed());
  Body::Face& source = *body.face(0);
  source.surface()->setNeighbor(side::LEFT, body.face(1)->surface(),
                                side::CROSSED | side::REVERSED);
  Segment& segment = segmentOf(body, 0, 0);
  segment.sampleSlot(0).emplace_back(0.5, Vec2<double>(), Vec3<double>(1, 2, 3));
  segment.sampleSlot(0).push_back(segment.sampleSlot(0)[0]);
  segment.setCurve3D(Face::createCurve3D().get());

  Face const copy = static_cast<Face const&>(source).getCopy();
  EXPECT_EQ(copy.surface()->faceBackRef(), &copy);
  EXPECT_EQ(copy.surface()->neighbor(side::LEFT), nullptr);
  EXPECT_EQ(copy.surface()->neighborOrientation(side::LEFT), 0u);
  EXPECT_FALSE(copy.surface()->changeOrientOfSamplesV());
  ASSERT_EQ(copy.numTrimmingLoops(), 1);
  Segment const& copied = *copy.trimmingLoop(0)->segment(0);
  EXPECT_EQ(copied.face(), &copy);
  EXPECT_EQ(copied.neighbor(), nullptr);
  EXPECT_NE(copied.curve3D(), segment.curve3D());
  auto const& samples = copied.sampleSlot(0);
  ASSERT_EQ(samples.size(), 2u);
  EXPECT_EQ(samples[1].point(), Vec3<double>(1, 2, 3));
  EXPECT_NE(samples[0].pointAkku(), samples[1].pointAkku());
  EXPECT_NE(samples[0].pointAkku(), segment.sampleSlot(0)[0].pointAkku());
}

TEST(Ownership, ASharedSurfaceRefersToItsOwnerUntilTheOwnerIsDestroyed) {
  Face other;
  auto owner = std::make_unique<Face>();
  SmartPtr<Face::Surface> const replaced = other.surface(), shared = owner->surface();
  other.setSurface(shared);
  EXPECT_EQ(replaced->faceBackRef(), nullptr);
  owner->setSurface(shared);
  EXPECT_EQ(shared->faceBackRef(), owner.get());

  other.unshareSurface();
  EXPECT_NE(other.surface(), shared.get());
  EXPECT_EQ(shared->faceBackRef(), owner.get());

  other.setSurface(shared);
  owner.reset();
  EXPECT_EQ(shared->faceBackRef(), &other);
}

TEST(Ownership, ADestroyedFaceIsUnlinkedFromItsNeighbours) {
  Body body = makeBox();
  linkEdges(body);
  Face::Surface& surface = *body.face(1)->surface();
  auto face = std::make_unique<Face>(*body.face(0));
  SmartPtr<Face::Surface> const dying = face->surface();
  dying->setNeighbor(side::TOP, &surface, 0);
  surface.setNeighbor(side::BOTTOM, dying.get(), 0);
  Segment& neighbor = segmentOf(body, 1, 0);
  face->trimmingLoop(0)->segment(0)->setNeighbor(&neighbor);
  EXPECT_FALSE(body.isClosed());

  SmartPtr<Face::TrimLoop> const loop = face->trimmingLoop(0);
  face.reset();
  EXPECT_EQ(surface.neighbor(side::BOTTOM), nullptr);
  EXPECT_EQ(dying->neighborOrientation(side::TOP), NO_ID);
  EXPECT_EQ(dying->faceBackRef(), nullptr);
  EXPECT_EQ(dying->trimmedDomain(), dying->boundingBox2D());
  EXPECT_EQ(neighbor.neighbor(), nullptr);
  EXPECT_EQ(loop->segment(0)->surface(), nullptr);
}

TEST(Ownership, RemovedLoopsAndSegmentsNoLongerReferToTheirOwners) {
  Body body = makeBox();
  linkEdges(body);
  Segment& neighbor = *segmentOf(body, 0, 0).neighbor();
  SmartPtr<Segment> const former = &segmentOf(body, 0, 0);
  Face::TrimLoop& loop = *body.face(0)->trimmingLoop(0);
  loop = *addFace(body, makeRectangle({}, {1, 0, 0}, {0, 1, 0})).trimmingLoop(0);
  EXPECT_EQ(loop.face(), body.face(0));
  EXPECT_EQ(former->trimmingLoop(), nullptr);
  EXPECT_EQ(neighbor.neighbor(), nullptr);

  SmartPtr<Face::TrimLoop> const deleted = body.face(1)->trimmingLoop(0);
  body.face(1)->deleteTrimmingLoop(0);
  EXPECT_EQ(deleted->face(), nullptr);
}

TEST(Ownership, ABodyAndItsFacesReferToEachOther) {
  SmartPtr<Body::Face> survivor;
  {
    Body body = makeStackedBoxes(2);
    survivor = body.face(2);
    EXPECT_EQ(survivor->body(), &body);
    EXPECT_EQ(body.shellIds(), (Array<unsigned int>{0, 1}));
    EXPECT_EQ(body.facesOfShell(1), (Array<unsigned int>{6, 7, 8, 9, 10, 11}));
    Body::Face* const inserted = body.createFace(1);
    EXPECT_EQ(body.faceIdx(inserted), 1u);
    EXPECT_EQ(body.faceIdx(survivor->surface()), 3u);
    EXPECT_EQ(body.faceIdx(static_cast<Face::Surface*>(nullptr)), 0xFFFFFFFF);

    body.setNurbsEpsilon(1e-3);
    EXPECT_EQ(segmentOf(body, 0, 2).nurbsEpsilon(), 1e-3);
    EXPECT_EQ(body.createFace(99)->nurbsEpsilon(), 1e-3);

    SmartPtr<NURBSSurface::EvalTransform> const lift = NURBSSurface::createEvalTransform();
    lift->matrix().setTranslation({0, 0, 100});
    body.setShellEvalTransform(1, lift);
    EXPECT_EQ(body.face(12)->surface()->shellEvalTransform(), lift);
    body.invalidateBoundingBox(Face::ALL_BOXES);
    EXPECT_EQ(body.boundingBox(0.1),
              BoundingBox<Vec3<double>>(Vec3<double>(), Vec3<double>(10, 20, 160)));
  }
  EXPECT_EQ(survivor->body(), nullptr);
}

TEST(Ownership, SamplesCanShareAPointInTheMiddleOfTheirPositions) {
  using Sample = Face::TrimLoopSegmentSample;
  Vec3<double> const p(2, 0, 0), q(0, 4, 0);
  Sample a(0.25, {}, p), b(0.5, {}, q);
  Sample const joint, empty;
  a.setPointAkku(joint.pointAkku());
  b.setPointAkku(joint.pointAkku());
  EXPECT_EQ(a.point(), 0.5 * (p + q));
  Sample c = empty;
  c.setPointAkku(joint.pointAkku());
  EXPECT_EQ(joint.pointAkku()->numAkkumulatedPoints(), 2);
  EXPECT_EQ(empty.getCopy().pointAkku()->numAkkumulatedPoints(), 0);

  c.setFromNeighbor(true);
  c.setMandatory(true);
  c.setSample(0.75, {1, 1}, q, false);
  EXPECT_EQ(a.point(), q);
  EXPECT_EQ(c.flags(), 0x12u);
  EXPECT_TRUE(b < c);
  EXPECT_EQ(sizeof(Sample), 40u);
}

}  // namespace
}  // namespace pxg::geometry
