// One pass of the subdivision of untrimmed faces. Where a neighbour has a corner inside a side of a
// face, the face is cut at this corner. The cut continues through all faces of the surface row.

#include <algorithm>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;
using Surface = Face::Surface;

/// The region of a domain in which cuts are allowed. Along each side lies a margin in which a cut
/// would leave too narrow a piece.
struct Interior {
  BoundingBox<Uv> domain;
  Uv margins;

  Interior(Surface const& surface, double tolerance)
      : domain(surface.boundingBox2D()), margins(domainWidths(surface, tolerance)) {}

  /// Sorts cuts in u (k = 0) or v (k = 1), and removes cuts in the margin. Also removes each cut
  /// whose distance from the cut before it is no larger than the width of the margin.
  void thinOut(int k, std::vector<double>& cuts) const {
    double const margin = margins[k];
    std::erase_if(cuts, [&](double t) {
      return !(domain.min[k] + margin < t && t < domain.max[k] - margin);
    });
    std::sort(cuts.begin(), cuts.end());
    auto const isSame = [&](double kept, double t) { return t - kept <= margin; };
    cuts.erase(std::unique(cuts.begin(), cuts.end(), isSame), cuts.end());
  }
};

/// Returns coordinate k of the corners of a loop. Leaves out corners at which no cut is allowed.
std::vector<double> cornersInside(Face::TrimLoop const& loop, int k, Interior const& interior) {
  std::vector<double> corners;
  for (int i = 0; i < loop.numSegments(); ++i) {
    Face::TrimLoopSegment const& segment = *loop.segment(i);
    for (int p = 1; p < segment.numPoints(); ++p) corners.push_back(segment.point(p)[k]);
  }
  interior.thinOut(k, corners);
  return corners;
}

/// Removes cuts that, at one of their ends, are too close in space to the cut before them. In a run
/// of close cuts, every second one is removed.
void dropCloseCuts(Surface const& surface, int k, double distance, std::vector<double>& cuts) {
  BoundingBox<Uv> const domain = surface.boundingBox2D();
  auto const areClose = [&](double a, double b) {
    return std::ranges::any_of(std::array{domain.min, domain.max}, [&](Uv const& bound) {
      Uv atA = bound, atB = bound;
      atA[k] = a;
      atB[k] = b;
      Vec3<double> endA, endB;
      surface.eval(endA, atA);
      surface.eval(endB, atB);
      return isWithin(endA, endB, distance);
    });
  };
  std::vector<double> kept;
  bool isCompared = false;
  for (double const t : cuts) {
    isCompared = !(isCompared && areClose(kept.back(), t));
    if (isCompared) kept.push_back(t);
  }
  cuts.swap(kept);
}

/// The parameters at which a face is to be cut, in u and in v.
using Cuts = std::array<std::vector<double>, 2>;

/// Removes the links of a face's surface, and the links of the segments in savedLoop. savedLoop is
/// the loop that the face had before the subdivision began, or null.
void unlink(Face& face, Face::TrimLoop* savedLoop) {
  for (int i = 0; savedLoop && i < savedLoop->numSegments(); ++i) {
    savedLoop->segment(i)->setNeighbor(nullptr);
  }
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    face.surface()->setNeighbor(side, nullptr, 0);
  }
}

/// Cuts a face in u (k = 0) or v (k = 1) at rising parameters. The face itself keeps the lowest
/// piece. The others are appended to the body and to `pieces`, the highest first.
void cutFace(Body& body, Body::Face& face, int k, std::vector<double> const& cuts,
             std::vector<Body::Face*>& pieces) {
  if (cuts.empty()) return;
  Surface& rest = *face.surface();
  k == 0 ? rest.setPeriodicU(false) : rest.setPeriodicV(false);
  for (std::size_t i = cuts.size(); i-- > 0;) {
    Body::Face& piece = *body.createFace(NO_ID);
    piece.setShellId(face.shellId());
    piece.setCADIdentifier(face.getCADIdentifier());
    piece.setIsASide(face.isASide());
    piece.setVisibility(face.isVisible());
    Surface& pieceSurface = *piece.surface();
    pieceSurface.copy(rest);
    pieceSurface.setShellEvalTransform(rest.shellEvalTransform());
    pieceSurface.trimSide(cuts[i], k == 0 ? NURBSSurface::UMin : NURBSSurface::VMin);
    rest.trimSide(cuts[i], k == 0 ? NURBSSurface::UMax : NURBSSurface::VMax);
    pieces.push_back(&piece);
  }
}

/// Cuts a face in both directions. Each piece gets the unit square as its domain, and a loop along
/// the four sides of the domain.
void cutIntoPieces(Body& body, Body::Face& face, Cuts const& cuts) {
  constexpr int FEATURES = ParametricBase::EVAL_BEZIER | ParametricBase::EVAL_FIXED_PARAMETER |
                           ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION;
  face.surface()->disableEvaluation(FEATURES);
  std::vector<Body::Face*> pieces{&face};
  cutFace(body, face, 0, cuts[0], pieces);
  for (std::size_t i = 0, count = pieces.size(); i < count; ++i) {
    cutFace(body, *pieces[i], 1, cuts[1], pieces);
  }
  for (Body::Face* const piece : pieces) {
    piece->setDefaultTrimmingLoop(false);
    piece->normalizeDomain();
    piece->enableEvaluation(FEATURES);
  }
}

}  // namespace

bool Body::subdivideUntrimmedFacesIter(std::map<unsigned int, SmartPtr<TrimLoop>>& savedLoops,
                                       double tolerance, double endPointTolerance, FaceSet& faces) {
  unshareSurfaces();
  determineSurfaceNeighbors(tolerance, faces);
  splitBoundarySegments(nullptr, tolerance, endPointTolerance, faces, 0, false, false);

  auto const numFacesBefore = static_cast<unsigned int>(m_faces.size());
  std::vector<Cuts> cuts(numFacesBefore);
  std::list<SurfaceArrayPropagateData> records;
  for (unsigned int const f : faces) {
    if (f >= numFacesBefore || m_faces[f]->numTrimmingLoops() == 0) continue;
    Surface const& surface = *m_faces[f]->surface();
    TrimLoop const& loop = *m_faces[f]->trimmingLoop(0);
    if (surface.isEmpty() || loop.numSegments() < 4) continue;
    Interior const interior(surface, tolerance);
    for (int const k : {1, 0}) {
      if (!cuts[f][k].empty()) continue;
      std::vector<double> const corners = cornersInside(loop, k, interior);
      if (corners.empty()) continue;
      propagateSplitValues(records, &surface, {corners.begin(), corners.end()}, k == 1, faces);
      // Stores the cuts of each face in the surface row. If a face already has cuts in this
      // direction from another surface row, it keeps the earlier cuts.
      for (SurfaceArrayPropagateData const& record : records) {
        int const axis = record.valuesAreV ? 1 : 0;
        std::vector<double>& reached = cuts[faceIdx(record.surface)][axis];
        if (!reached.empty()) continue;
        reached.assign(record.values.begin(), record.values.end());
        Interior(*record.surface, tolerance).thinOut(axis, reached);
        dropCloseCuts(*record.surface, axis, endPointTolerance, reached);
      }
    }
  }

  for (unsigned int f = 0; f < numFacesBefore; ++f) {
    if (cuts[f][0].empty() && cuts[f][1].empty()) continue;
    SmartPtr<TrimLoop>& savedLoop = savedLoops[f];
    unlink(*m_faces[f], savedLoop.get());
    savedLoop = nullptr;
    cutIntoPieces(*this, *m_faces[f], cuts[f]);
  }
  for (auto f = numFacesBefore; f < m_faces.size(); ++f) faces.insert(faces.end(), f);
  return m_faces.size() > numFacesBefore;
}

}  // namespace pxg::geometry
