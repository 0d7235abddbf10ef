// Cuts untrimmed faces until they meet side by side.
//
// Where a corner of one face lies inside a side of another, their edges can't be paired. So the
// other face is cut there, along an isoline, and with it all faces of the row that it stands in.
// The pieces may have new corners inside the sides of their neighbours: passes follow each other
// until none is left.

#include <algorithm>

#include "shapekernel/brep/segment_geometry.h"
#include "shapekernel/foundation/progress_reporter.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;
using Segment = Face::TrimLoopSegment;

bool isUntrimmed(Face const& face) {
  return !face.surface()->isEmpty() && face.hasDefaultTrimmingLoop() &&
         face.numTrimmingLoops() == 1;
}

/// Selects faces that are reached from a segment by crossing one face after the other, each to the
/// side opposite to the one that was entered.
class StripGrowth {
 public:
  StripGrowth(Body const& body, double tolerance, Body::FaceSet const& faces,
              Body::FaceSet& selection)
      : m_body(body), m_tolerance(tolerance), m_faces(faces), m_selection(selection) {}

  /// Begins by crossing the segment's face to a side.
  void begin(Segment& segment, unsigned int toSide) {
    m_selection.insert(m_body.faceIdx(segment.face()));
    if (m_crossed.insert({segment.trimmingLoop(), toSide}).second) {
      m_front.push_back({segment.trimmingLoop(), toSide});
    }
  }
  /// Does nothing for a segment that lies on no side.
  void begin(Segment& segment) {
    for (unsigned int const side : {side::BOTTOM, side::TOP, side::LEFT, side::RIGHT}) {
      if (isOnSide(segment, side)) return begin(segment, side::opposite(side));
    }
  }

  /// Whether the last step reached anything.
  bool grow(int numSteps) {
    for (int i = 0; i < numSteps && !m_front.empty(); ++i) {
      std::vector<Crossing> const front = std::exchange(m_front, {});
      for (auto const& [loop, toSide] : front) {
        for (int s = 0; s < loop->numSegments(); ++s) {
          Segment& segment = *loop->segment(s);
          if (!isLinked(segment) || !m_faces.contains(m_body.faceIdx(segment.neighbor()->face())) ||
              !isOnSide(segment, toSide)) {
            continue;
          }
          begin(*segment.neighbor());
        }
      }
    }
    return !m_front.empty();
  }

 private:
  using Crossing = std::pair<Face::TrimLoop*, unsigned int>;

  bool isOnSide(Segment const& segment, unsigned int side) const {
    BoundingBox<Uv> const domain = segment.surface()->boundingBox2D();
    Uv start, end;
    segment.boundaryPoints2D(start, end);
    auto const [k, upper] = side::PLACES[side];
    double const bound = upper ? domain.max[k] : domain.min[k];
    return std::abs(bound - 0.5 * (start[k] + end[k])) <=
           segment.surface()->domainEpsilon(domain, m_tolerance);
  }

  Body const& m_body;
  double m_tolerance;
  Body::FaceSet const& m_faces;
  Body::FaceSet& m_selection;
  std::set<Crossing> m_crossed;
  std::vector<Crossing> m_front;
};

/// Those of the candidates that come near to one of the faces, and some others.
Body::FaceSet findAround(Body const& body, Body::FaceSet const& faces,
                         Body::FaceSet const& candidates, double tolerance) {
  auto const boxOf = [&](unsigned int f) {
    return body.face(static_cast<int>(f))->boundingBox3D(tolerance);
  };
  std::vector<IndexedPrimitiveBVH<Vec3<double>>::BuildPrimitive> boxes;
  for (unsigned int const f : candidates) boxes.push_back({boxOf(f), f});
  IndexedPrimitiveBVH<Vec3<double>> tree;
  tree.build(boxes, 1);
  std::vector<unsigned int> found;
  for (unsigned int const f : faces) {
    BoundingBox<Vec3<double>> const box = boxOf(f);
    Vec3<double> const centre = 0.5 * (box.min + box.max);
    tree.getIntersectingLeafNodes(found, {centre, (box.max - centre).length() + 2 * tolerance});
  }
  return {found.begin(), found.end()};
}

}  // namespace

bool Body::subdivideUntrimmedFacesGrowSelection(FaceSet& selection, TrimLoopSegment* seed, int side,
                                                double tolerance, FaceSet& faces, int depth) {
  StripGrowth growth(*this, tolerance, faces, selection);
  growth.begin(*seed, static_cast<unsigned int>(side));
  return growth.grow(depth);
}

bool Body::subdivideUntrimmedFaces(double tolerance, double endPointTolerance, FaceSet& faces,
                                   double normalAngle, int growDepth, bool splitAtKnots,
                                   ProgressReporter* reporter) {
  if (reporter) reporter->setRange(10);
  auto const resetLoops = [&](FaceSet const& reset) {
    for (unsigned int const f : reset) m_faces[f]->setDefaultTrimmingLoop(false);
  };

  // The loops that faces have now come back to those that aren't cut.
  std::map<unsigned int, SmartPtr<TrimLoop>> savedLoops;
  FaceSet untrimmed;
  forEachFace(*this, faces, [&](unsigned int f) {
    if (!isUntrimmed(*m_faces[f])) return;
    savedLoops[f] = m_faces[f]->trimmingLoop(0);
    untrimmed.insert(f);
  });
  if (untrimmed.empty()) return false;
  resetLoops(untrimmed);

  FaceSet withJunctions, withKnots;
  splitBoundarySegments(&withJunctions, tolerance, endPointTolerance, untrimmed, normalAngle, false,
                        false);
  resetLoops(withJunctions);
  if (splitAtKnots) {
    splitBoundarySegments(&withKnots, tolerance, endPointTolerance, untrimmed, normalAngle, true,
                          false);
  }
  determineSegmentNeighbors(tolerance, endPointTolerance, untrimmed, true, false);

  FaceSet selection;
  if (growDepth <= 0) {
    selection = untrimmed;
  } else {
    FaceSet const none;
    StripGrowth growth(*this, tolerance, faces.empty() ? none : untrimmed, selection);
    FaceSet seeds = withJunctions;
    seeds.insert(withKnots.begin(), withKnots.end());
    for (unsigned int const f : seeds) {
      forEachSegment(*m_faces[f], [&](TrimLoopSegment& segment) {
        if (isLinked(segment)) growth.begin(segment);
      });
    }
    growth.grow(growDepth);
  }

  // Rings of patches that close with an offset would be cut for ever.
  std::size_t const mostFaces = std::max<std::size_t>(100 * m_faces.size(), 10000);
  bool changed = subdivideUntrimmedFacesIter(savedLoops, tolerance, endPointTolerance, withKnots);
  selection.insert(withKnots.begin(), withKnots.end());
  FaceSet duplicates, examined = selection;
  bool isDone = false;
  for (unsigned int n = 0; !isDone; ++n) {
    FaceSet pieces;
    if (!examined.empty()) {  // no face would stand for all
      for (FaceSet const& group : duplicateFaces(tolerance, true, examined, nullptr)) {
        duplicates.insert(group.begin(), group.end());
        for (unsigned int const f : group) {
          selection.erase(f);
          examined.erase(f);
        }
      }
    }
    if (!examined.empty()) {
      resetLoops(examined);
      pieces = cutAtCorners(savedLoops, tolerance, endPointTolerance, selection, examined);
    }
    // New corners lie on the pieces, or on what they touch.
    examined = findAround(*this, pieces, selection, tolerance);
    changed |= !pieces.empty();
    isDone = pieces.empty() || m_faces.size() > mostFaces;
    if (!reporter) continue;
    reporter->setMessage("Opt. iteration" + std::to_string(n));
    reporter->setStep(n % 10);
    if (reporter->checkUserCancel()) isDone = true;
  }

  for (auto const& [f, loop] : savedLoops) {
    if (loop) m_faces[f]->setTrimmingLoop(0, loop.get());
  }

  // Not to be read: some of them are gone afterwards.
  std::vector<Face const*> named;
  for (unsigned int const f : faces) {
    if (f < m_faces.size()) named.push_back(m_faces[f].get());
  }
  Array<unsigned int> newIndices;
  deleteFaces(newIndices, Array<unsigned int>(duplicates.begin(), duplicates.end()));
  if (changed) deleteEmptyFaces(m_nurbsEpsilon);
  faces.clear();
  for (Face const* const face : named) {
    unsigned int const f = faceIdx(face);
    if (f != 0xFFFFFFFF) faces.insert(f);
  }
  if (changed && faces.empty() == named.empty()) clearSurfaceNeighbors(faces);
  return changed;
}

}  // namespace pxg::geometry
