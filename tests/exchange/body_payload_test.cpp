#include <gtest/gtest.h>

#include "shapekernel/exchange/body_chunk.h"
#include "tests/brep/shapes.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

Bytes encoded(Body const& body, bool multiChunk = false) {
  BodyChunk chunk;
  chunk.encodeBody(body, multiChunk);
  unsigned char const* const block = chunk.compressedBody(multiChunk);
  return payloadOf(block, multiChunk);
}

bool decode(Bytes const& payload, Body& body) {
  BodyChunk chunk;
  Bytes const block = plainBlock(payload);
  chunk.setCompressedBody(block.data(), static_cast<int>(block.size()), false);
  return chunk.decodeBody(body);
}

Body decoded(Bytes const& payload) {
  Body body;
  EXPECT_TRUE(decode(payload, body));
  return body;
}

/// Creates a body of two adjacent squares that uses everything a payload can store.
Body makeRichBody() {
  Body body;
  addFace(body, makeRectangle({0, 0, 0}, {10, 0, 0}, {0, 10, 0}), 7);
  addFace(body, makeRectangle({10, 0, 0}, {0, 10, 0}, {10, 0, 0}), 3);
  Body::Face &first = *body.face(0), &second = *body.face(1);
  addRectangle(first, {2, 2}, {4, 4});
  linkEdges(body);
  body.determineSurfaceNeighbors(0.01, {});

  second.surface()->setEvalTransform(NURBSSurface::createEvalTransform());
  second.surface()->evalTransform()->matrix().setTranslation({0, 0, 1e-3});
  first.setIsASide(false);
  second.setVisibility(false);
  first.setCADIdentifier(77);
  body.setCADIdentifier(78);
  Body::TrimLoopSegment& segment = *first.trimmingLoop(0)->segment(1);
  segment.setCADIdentifier(79);
  SmartPtr<Face::TrimLoopSegment3D> const curve = Face::createCurve3D();
  curve->copy(NURBSCurve<Vec4<double>>::createCircle({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, 0, 1));
  curve->resetClosed();
  segment.setCurve3D(curve.get());
  first.createUvCutSegment(Face::DomainCurve::createLine({1, 1}, {9, 9}, 0, 1), 0.1, 0.7, 2);
  for (unsigned int shell : {7, 3}) {
    body.setShellEvalTransform(shell, NURBSSurface::createEvalTransform());
    body.shellEvalTransform(shell)->matrix().setTranslation({1e300, -0.0, double(shell)});
  }
  return body;
}

TEST(BodyPayload, BringsBodiesBackAsTheyWere) {
  Body ring = makeRing(20, 15);
  linkEdges(ring);
  ring.determineSurfaceNeighbors(0.01, {});
  Body bodies[] = {Body(), makeBox(), makeCylinder(), makeBall(), makeRichBody(), ring};
  for (Body& body : bodies) {
    // The flag isClosed isn't restored, so it is reset before the comparison.
    for (int f = 0; f < body.numFaces(); ++f) {
      forEachSegment(*body.face(f), [](Body::TrimLoopSegment& s) { s.resetClosed(); });
    }
    for (bool multiChunk : {false, true}) {
      BodyChunk chunk;
      chunk.encodeBody(body, multiChunk);
      Body read = makeBox();
      ASSERT_TRUE(chunk.decodeBody(read));
      EXPECT_TRUE(read.isEqual(body, 0));
      EXPECT_EQ(encoded(read), encoded(body));
      EXPECT_EQ(read.isClosed(), body.isClosed());
    }
  }
}

TEST(BodyPayload, KeepsTheAttributesOfFacesAndSegments) {
  Body const source = makeRichBody(), body = decoded(encoded(source));
  Body::Face const &first = *body.face(0), &second = *body.face(1);
  EXPECT_EQ(body.getCADIdentifier(), 78u);
  EXPECT_EQ(first.getCADIdentifier(), 77u);
  EXPECT_TRUE(!first.isASide() && first.isVisible() && second.isASide() && !second.isVisible());
  EXPECT_TRUE(first.shellId() == 7 && second.shellId() == 3);
  EXPECT_EQ(first.uvCutSegmentInterval(0).x, double(0.1f));
  EXPECT_EQ(first.uvCutSegmentUvSetIndex(0), 2u);
  EXPECT_EQ(first.surface()->shellEvalTransform()->matrix(),
            source.shellEvalTransform(7)->matrix());
  EXPECT_EQ(second.surface()->evalTransform()->matrix()[14], 1e-3);

  Body::TrimLoopSegment const& segment = *first.trimmingLoop(0)->segment(1);
  EXPECT_EQ(segment.getCADIdentifier(), 79u);
  EXPECT_TRUE(segment.curve3D()->isRational());
  ASSERT_NE(segment.neighbor(), nullptr);
  EXPECT_EQ(segment.neighbor()->face(), &second);
  EXPECT_EQ(first.surface()->neighbor(side::RIGHT), second.surface());
}

TEST(BodyPayload, LeavesASlitSleeveOpenInAnyUnit) {
  for (double const millimetre : {0.001, 1.0}) {
    Body body;
    NURBSSurface sleeve = makeCylinderWall(10 * millimetre, 20 * millimetre);
    Vec2<double> const turn = sleeve.domainRangeU();
    sleeve.trimRangeU(turn.x, turn.y - 0.005);
    addFace(body, sleeve);
    body.setNurbsPointEpsilon(1e-4 * millimetre);
    encoded(body);
    EXPECT_FALSE(body.face(0)->surface()->isClosedU(1e-4 * millimetre)) << millimetre;
  }
}

TEST(BodyPayload, StoresASharedSurfaceOnce) {
  Body body = makeBox();
  body.face(3)->setSurface(body.face(1)->surface());
  Body const read = decoded(encoded(body));
  EXPECT_EQ(read.face(3)->surface(), read.face(1)->surface());
  EXPECT_EQ(read.face(3)->surface()->faceBackRef(), read.face(3));
  EXPECT_EQ(encoded(body)[8], 5);
}

/// Two segments share a curve in space, and a segment of a UV cut has one, too.
TEST(BodyPayload, GivesEachSegmentItsOwnCurveInSpace) {
  Body body = makeBox();
  auto const line = [](double x) {
    SmartPtr<Face::TrimLoopSegment3D> const curve = Face::createCurve3D();
    curve->copy(NURBSCurve<Vec4<double>>::createLine({x, 0, 0}, {x, 1, 0}, 0, 1));
    return curve;
  };
  SmartPtr<Face::TrimLoopSegment3D> const shared = line(1), other = line(2), ofCut = line(3);
  Body::TrimLoop& loop = *body.face(0)->trimmingLoop(0);
  loop.segment(0)->setCurve3D(shared.get());
  loop.segment(1)->setCurve3D(shared.get());
  body.face(0)
      ->createUvCutSegment(Face::DomainCurve::createLine({1, 1}, {2, 2}, 0, 1), 0)
      ->setCurve3D(ofCut.get());
  body.face(1)->trimmingLoop(0)->segment(2)->setCurve3D(other.get());

  Body const read = decoded(encoded(body));
  for (int i : {0, 1}) {
    EXPECT_EQ(read.face(0)->trimmingLoop(0)->segment(i)->curve3D()->point(0).x, 1);
  }
  EXPECT_EQ(read.face(0)->uvCutSegments()->segment(0)->curve3D(), nullptr);
  EXPECT_EQ(read.face(1)->trimmingLoop(0)->segment(2)->curve3D()->point(0).x, 2);
}

TEST(BodyPayload, KeepsACurveOnceForAllSegmentsThatNameIt) {
  Body body;
  addFace(body, makeRectangle({}, {1, 0, 0}, {0, 1, 0}));
  Body::TrimLoop& loop = *body.face(0)->trimmingLoop(0);
  for (int i = 0; i < 4; ++i) {
    SmartPtr<Face::TrimLoopSegment3D> const curve = Face::createCurve3D();
    curve->copy(NURBSCurve<Vec4<double>>::createLine({double(i), 0, 0}, {0, 1, 0}, 0, 1));
    loop.segment(i)->setCurve3D(curve.get());
  }
  // The fields of the segments end with the indices of their curves in space.
  Bytes payload = encoded(body);
  Bytes const numPointsAndKnots(8, 2), numbers = {0, 1, 2, 3};
  Bytes heads = numPointsAndKnots;
  heads.insert(heads.end(), numbers.begin(), numbers.end());
  auto const found = std::search(payload.begin(), payload.end(), heads.begin(), heads.end());
  ASSERT_NE(found, payload.end());
  std::fill_n(found + 8, 4, static_cast<unsigned char>(2));

  Body const read = decoded(payload);
  Body::TrimLoop const& readLoop = *read.face(0)->trimmingLoop(0);
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(readLoop.segment(i)->curve3D(), readLoop.segment(0)->curve3D());
  }
  EXPECT_EQ(readLoop.segment(0)->curve3D()->point(0).x, 2);
}

TEST(BodyPayload, KeepsMultiplicitiesBeyondThoseOfBezierSplines) {
  Array<Vec3<double>> const points = {{0, 0, 1}, {1, 0, 1}, {1, 1, 1},
                                      {2, 2, 1}, {3, 2, 1}, {3, 3, 1}};
  Body body = makeBox();
  Body::TrimLoopSegment& segment = *body.face(0)->trimmingLoop(0)->segment(0);
  segment.setCurve(2, points, {0, 0.5, 1}, {3, 3, 3});
  ASSERT_EQ(segment.numPoints(), 6);
  Body const read = decoded(encoded(body));
  EXPECT_TRUE(read.face(0)->trimmingLoop(0)->segment(0)->isEqual(segment, 0));
  EXPECT_EQ(read.face(0)->trimmingLoop(0)->segment(0)->knotMultiplicity(1), 3);
}

/// Writes the payload of an older version by hand. It contains a single face without loops over the
/// square from 0 to 1.
Bytes oldPayload(int version, bool hasSparePoints) {
  PayloadWriter out;
  for (int n : {version, 1, 1, 1, 0, 0, 0, 0}) out.value(n);
  if (version == 1) {
    for (int width : {1, 1, 1, 1}) out.value(width);
  } else {
    for (int i = 0; i < 16; ++i) out.integer(1, 1);
  }
  int const countWidth = version == 1 ? 2 : 1, numU = hasSparePoints ? 3 : 2;
  out.value(4711);  // shell id
  // Index of the shell, surface, flags, number of loops.
  for (int n : {0, 0, 3, 0}) out.integer(n, 1);
  if (version >= 3) out.integer(0, 1);           // number of UV cuts
  if (version >= 5) out.value(12);               // CAD identifier
  for (int n : {1, 1, 0x40}) out.integer(n, 1);  // degrees, and the flag of a Bezier spline
  for (int n : {numU, 2, 2, 2}) out.integer(n, countWidth);
  auto const run = [&](std::vector<double> const& values) {
    out.run<double>(values.size(), [&](std::size_t i) { return values[i]; });
  };
  for (int c : {0, 1, 2}) {
    for (double v : {0, 1}) {
      std::vector<double> row = {c == 0 ? 0 : c == 1 ? v : 5, c == 0 ? 1 : c == 1 ? v : 5};
      if (hasSparePoints) row.push_back(99);
      run(row);
    }
  }
  run({0, 1});
  run({0, 1});
  if (version >= 5) out.value(13);
  return out.array();
}

TEST(BodyPayload, ReadsAllVersions) {
  for (int version = 1; version <= 5; ++version) {
    for (bool hasSparePoints : {false, true}) {
      Body body;
      body.setCADIdentifier(1);
      ASSERT_TRUE(decode(oldPayload(version, hasSparePoints), body)) << version;
      ASSERT_EQ(body.numFaces(), 1);
      EXPECT_EQ(body.face(0)->shellId(), 4711u);
      EXPECT_EQ(body.face(0)->getCADIdentifier(), version == 5 ? 12u : 0u);
      EXPECT_EQ(body.getCADIdentifier(), version == 5 ? 13u : 1u);
      Vec3<double> point;
      body.face(0)->surface()->eval(point, 0.25, 0.5);
      EXPECT_EQ(point, Vec3<double>(0.25, 0.5, 5));
    }
  }
  Body box = makeBox();
  for (int version : {0, 6, -1}) EXPECT_FALSE(decode(oldPayload(version, false), box));
  EXPECT_EQ(box.numFaces(), 0);
}

TEST(BodyPayload, NeverGivesPartOfABodyWhenDamaged) {
  Body ring = makeRing(3, 3);
  linkEdges(ring);
  ring.determineSurfaceNeighbors(0.01, {});
  for (Body const& source : {makeRichBody(), makeCylinder(), ring}) {
    int numRead = 0;
    feedDamaged(encoded(source), 2000, [&](Bytes const& payload) {
      Body body;
      bool const isRead = decode(payload, body);
      numRead += isRead;
      if (!isRead) {
        ASSERT_EQ(body.numFaces(), 0);
        return;
      }
      encoded(Body(body));
    });
    EXPECT_GT(numRead, 0);
    EXPECT_LT(numRead, 2000);
  }
}

}  // namespace
}  // namespace pxg::geometry
