// What the algorithms on trim segments share: their numbering and their samples on the surface.

#pragma once

#include <set>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

/// Calls visit(index) for the listed faces of a body, or for all when none is listed. Numbers that
/// name no face are passed over.
template <typename Visit>
void forEachFace(Body const& body, std::set<unsigned int> const& faces, Visit visit) {
  if (faces.empty()) {
    for (int i = 0; i < body.numFaces(); ++i) visit(static_cast<unsigned int>(i));
  } else {
    for (unsigned int const i : faces) {
      if (i < static_cast<unsigned int>(body.numFaces())) visit(i);
    }
  }
}

/// Whether a segment has a neighbour that lies on a face: what a copy points to may be gone.
inline bool isLinked(Face::TrimLoopSegment const& segment) {
  return segment.neighbor() && segment.neighbor()->face();
}

/// Whether a segment has a curve on a surface: the others take no part in anything. A loop that
/// several faces hold may name one that is gone.
inline bool isOnSurface(Face::TrimLoopSegment const& segment) {
  Face::Surface const* const surface = segment.surface();
  return surface && !surface->isEmpty() && !segment.isEmpty();
}

/// Calls visit(segment, copied) for the segments of a face and those at the same places in its
/// copy.
template <typename FaceT, typename Visit>
void forEachSegmentPair(FaceT& face, Face& copy, Visit visit) {
  for (int l = 0; l < face.numTrimmingLoops(); ++l) {
    auto& loop = *face.trimmingLoop(l);
    for (int i = 0; i < loop.numSegments(); ++i) {
      visit(*loop.segment(i), *copy.trimmingLoop(l)->segment(i));
    }
  }
}

/// The segments of a loop that have a curve: the others take no part in anything.
inline Array<Face::TrimLoopSegment*> segmentsWithCurve(Face::TrimLoop& loop) {
  Array<Face::TrimLoopSegment*> segments;
  for (int i = 0; i < loop.numSegments(); ++i) {
    if (!loop.segment(i)->isEmpty()) segments.push_back(loop.segment(i));
  }
  return segments;
}

/// The features of a curve, or those of a surface that curves have too, as enableEvaluation takes
/// them.
template <typename Parametric>
int enabledFeatures(Parametric const& p) {
  return (p.isNurbsEvalEnabled() ? ParametricBase::EVAL_NURBS : 0) |
         (p.isBezierEvalEnabled() ? ParametricBase::EVAL_BEZIER : 0) |
         (p.isNumSamplesEstimationEnabled() ? ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION : 0);
}

/// Keeps the surfaces and segments of faces prepared for many evaluations. It may not outlive them.
class PreparedEvaluation {
 public:
  /// No faces stand for all.
  explicit PreparedEvaluation(Body const& body, std::set<unsigned int> const& faces = {});
  ~PreparedEvaluation();
  PreparedEvaluation(PreparedEvaluation const&) = delete;
  PreparedEvaluation& operator=(PreparedEvaluation const&) = delete;

 private:
  std::vector<ParametricBase const*> m_prepared;
};

/// The trim segments of faces, numbered by face, loop and place in the loop: an order that is the
/// same on every run. The loops may not change meanwhile.
class SegmentList {
 public:
  static constexpr unsigned int NONE = 0xFFFFFFFF;

  /// No faces stand for all.
  explicit SegmentList(Body& body, std::set<unsigned int> const& faces = {});

  unsigned int size() const { return static_cast<unsigned int>(m_segments.size()); }
  Face::TrimLoopSegment* operator[](unsigned int i) const { return m_segments[i]; }
  /// The index of the segment's face in the body.
  unsigned int face(unsigned int i) const { return m_faces[i]; }
  /// The number of a segment, NONE when it isn't listed. Takes any address.
  unsigned int find(Face::TrimLoopSegment const* segment) const;

 private:
  std::vector<Face::TrimLoopSegment*> m_segments;
  std::vector<unsigned int> m_faces;
  std::vector<std::pair<Face::TrimLoopSegment const*, unsigned int>> m_byAddress;  // sorted
};

/// Drops every second parameter, but not the last, until there are few enough.
void thinOut(Array<double>& parameters, std::size_t most);

/// The parameters, in u and in v, of a grid over a part of the plane. The tolerance decides how
/// dense it is, unless that takes too many points: a loop may stray far from its surface.
void sampleRegion(Array<double> (&parameters)[2], Face::Surface const& surface,
                  BoundingBox<Vec2<double>> const& region, double tolerance,
                  std::size_t mostPoints);

/// The image of a domain curve on its surface: samples from its start to its end.
struct CurveSamples {
  Array<double> parameters;
  Array<Vec3<double>> points;
  double length = 0;
  double longestChord = 0;
};

/// Empty when the segment has no curve or no surface.
CurveSamples sampleSegment(Face::TrimLoopSegment const& segment, double tolerance);

/// A place on the polyline of a curve's samples.
struct PlaceOnSamples {
  double parameter = 0;
  double sqrDist = std::numeric_limits<double>::max();
};

/// The place nearest to a point.
PlaceOnSamples findOnSamples(std::span<Vec3<double> const> points,
                             std::span<double const> parameters, Vec3<double> const& target);

/// How densely edges are sampled to be compared within a tolerance.
double samplingTolerance(double tolerance);

/// Whether two points are no farther apart than the tolerance.
template <typename Point>
bool isWithin(Point const& a, Point const& b, double tolerance) {
  return (a - b).squaredLength() <= tolerance * tolerance;
}

}  // namespace pxg::geometry
