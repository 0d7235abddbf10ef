// Finds faces that a body contains more than once.
//
// A search tree finds faces whose outer loops have similar boxes. These few pairs are compared in
// detail, beginning with the fastest test: first the lengths and boxes of the loops, then points on
// the loops, then the surfaces.

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/sewing/face_comparison.h"
#include "shapekernel/foundation/report.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

namespace {

/// A trim segment of a face: the face on the other side of its link (or null), and its middle point
/// in space.
struct EdgeInfo {
  Face const* face;
  Vec3<double> middle;
};

/// Returns the edges of a face, sorted by the linked face, then by the x coordinate of their middle
/// points.
std::vector<EdgeInfo> edgesOf(Face const& face) {
  std::vector<EdgeInfo> edges;
  forEachSegment(face, [&](Face::TrimLoopSegment const& segment) {
    EdgeInfo edge{segment.neighbor() ? segment.neighbor()->face() : nullptr, {}};
    if (edge.face && isOnSurface(segment)) {
      Vec2<double> const range = segment.domainRange();
      Vec2<double> uv;
      segment.eval(uv, 0.5 * (range.x + range.y));
      segment.surface()->eval(edge.middle, uv);
    }
    edges.push_back(edge);
  });
  std::ranges::sort(edges, [](EdgeInfo const& a, EdgeInfo const& b) {
    return a.face != b.face ? std::less<>()(a.face, b.face) : a.middle.x < b.middle.x;
  });
  return edges;
}

/// Returns whether the middle of a face lies apart from another face with the same outline. This is
/// so for the two halves of a ball, although both lie on the same surface.
bool isOtherHalf(Face const& face, Face const& other, double tolerance) {
  Face::Surface const& surface = *other.surface();
  double const gap = lengths::CLOSED_SURFACE * unitOf(surface);
  bool const isClosed[] = {surface.isClosedU(gap), surface.isClosedV(gap)};
  if (!isClosed[0] && !isClosed[1]) return false;
  BoundingBox<Vec2<double>> const region = face.boundingBox2D(), box = other.boundingBox2D(),
                                  domain = surface.boundingBox2D();
  Vec3<double> middle;
  face.surface()->eval(middle, 0.5 * (region.min + region.max));
  Vec2<double> uv;
  if (!pointOnSurface(uv, &surface, middle, tolerance, false)) return false;
  for (int const axis : {0, 1}) {
    // Measures the distance along the closed surface in the shorter direction.
    double const turn = domain.max[axis] - domain.min[axis];
    double const distance =
        std::abs(std::remainder(uv[axis] - 0.5 * (box.min[axis] + box.max[axis]), turn));
    double const reach = 0.5 * (box.max[axis] - box.min[axis]) + 1e-6 * turn;
    if (isClosed[axis] && distance > reach) return true;
  }
  return false;
}

class DuplicateSearch {
 public:
  DuplicateSearch(Body const& body, Body::FaceSet const& faces, double tolerance)
      : m_tolerance(tolerance) {
    for (unsigned int const f : faces) {
      if (f >= static_cast<unsigned int>(body.numFaces())) break;
      Body::Face const& face = *body.face(static_cast<int>(f));
      if (face.numTrimmingLoops() == 0 || face.isDegenerated(tolerance * tolerance)) continue;
      LoopOutline const outline = measureOutline(*face.trimmingLoop(0), tolerance);
      if (!outline.box.isEmpty()) m_faces.push_back({f, &face, outline.box, {}, {}});
    }
    // Represents each box by one point for the search tree. Different faces often have a corner or
    // the centre of their boxes in common, but hardly ever this point.
    for (Candidate const& c : m_faces) m_boxPoints.push_back(0.6 * c.box.min + 0.4 * c.box.max);
    m_tree.emplace(LEAF_SIZE, &m_boxPoints, true);
  }

  /// The number of faces that are compared. The functions below number these faces from 0, by
  /// rising index in the body.
  unsigned int numFaces() const { return static_cast<unsigned int>(m_faces.size()); }
  unsigned int faceIndex(unsigned int i) const { return m_faces[i].index; }

  /// Returns the faces after face i that may be equal to it. Faces that are marked in isTaken are
  /// left out.
  std::vector<unsigned int> findCandidates(unsigned int i, std::vector<bool> const& isTaken) {
    std::vector<unsigned int> found;
    std::vector<double> distances;
    m_tree->kNearest(m_boxPoints[i], found, distances, 0xFFFFFFFF, 10 * m_tolerance);
    Candidate const& a = m_faces[i];
    std::erase_if(found, [&](unsigned int j) {
      Candidate const& b = m_faces[j];
      return j <= i || isTaken[j] || a.face->numTrimmingLoops() != b.face->numTrimmingLoops() ||
             !isWithin(a.box.min, b.box.min, 10 * m_tolerance) ||
             !isWithin(a.box.max, b.box.max, 10 * m_tolerance);
    });
    std::ranges::sort(found);
    return found;
  }

  bool areEqual(unsigned int i, unsigned int j) {
    Candidate &a = m_faces[i], &b = m_faces[j];
    if (areIdentical(*a.face, *b.face)) return true;
    measure(a);
    measure(b);
    return !areBesideEachOther(a, b) && isEqual(a.outlines[0], b.outlines[0], m_tolerance) &&
           haveEqualLoops(a, b) &&
           coversRegion(*b.face->surface(), *a.face->surface(), a.face->boundingBox2D(),
                        m_tolerance) &&
           !isOtherHalf(*a.face, *b.face, m_tolerance);
  }

 private:
  struct Candidate {
    unsigned int index;
    Body::Face const* face;
    BoundingBox<Vec3<double>> box;  // approximate box of the outer loop
    // The members below are computed when they are first needed.
    Array<LoopOutline> outlines;  // one outline for each loop of the face
    std::vector<EdgeInfo> edges;

    bool isLinkedAllAround(Candidate const& other) const {
      return !edges.empty() && edges.front().face == other.face && edges.back().face == other.face;
    }
  };

  void measure(Candidate& c) const {
    if (!c.outlines.empty()) return;
    c.edges = edgesOf(*c.face);
    for (int l = 0; l < c.face->numTrimmingLoops(); ++l) {
      c.outlines.push_back(measureOutline(*c.face->trimmingLoop(l), 0.1 * m_tolerance));
    }
  }

  /// Returns whether two faces are the two sides of a thin solid and not duplicates, although they
  /// are closer than the tolerance. The two sides of a solid are both linked to a third face, along
  /// edges that are close to each other.
  ///
  /// Links between the two faces themselves are ignored. Copies of a face lie on each other, so
  /// they may have been linked to each other by mistake.
  bool areBesideEachOther(Candidate const& a, Candidate const& b) const {
    double const reach = 2 * m_tolerance;
    auto first = b.edges.begin();  // first edge of b that may be close to the present edge of a
    return std::ranges::any_of(a.edges, [&](EdgeInfo const& edge) {
      if (!edge.face || edge.face == a.face || edge.face == b.face) return false;
      while (first != b.edges.end() &&
             (std::less<>()(first->face, edge.face) ||
              (first->face == edge.face && first->middle.x < edge.middle.x - reach))) {
        ++first;
      }
      for (auto other = first; other != b.edges.end() && other->face == edge.face &&
                               other->middle.x <= edge.middle.x + reach;
           ++other) {
        if (isWithin(other->middle, edge.middle, reach)) return true;
      }
      return false;
    });
  }

  /// Returns whether each loop of face a runs along a loop of face b. The holes may be in a
  /// different order.
  bool haveEqualLoops(Candidate const& a, Candidate const& b) const {
    if (a.isLinkedAllAround(b) && b.isLinkedAllAround(a)) return true;
    int const numLoops = a.face->numTrimmingLoops();
    for (int k = 0; k < numLoops; ++k) {
      int l = 0;
      while (l < numLoops &&
             !(isEqual(a.outlines[k], b.outlines[l], m_tolerance) &&
               runsAlong(*a.face->trimmingLoop(k), *b.face->trimmingLoop(l), m_tolerance))) {
        ++l;
      }
      if (l == numLoops) return false;
    }
    return true;
  }

  static constexpr unsigned int LEAF_SIZE = 32;

  double m_tolerance;
  std::vector<Candidate> m_faces;
  std::vector<Vec3<double>> m_boxPoints;
  std::optional<KdTreeDSAndSearcher<Vec3<double>, std::vector<Vec3<double>>>> m_tree;
};

}  // namespace

Array<Body::FaceSet> Body::duplicateFaces(double tolerance, bool includeReference,
                                          FaceSet const& faces, ProgressReporter* reporter) const {
  PreparedEvaluation const prepared(*this, ParametricBase::EVAL_BEZIER, faces);
  DuplicateSearch search(*this, faces, tolerance);
  std::vector<bool> isTaken(search.numFaces());
  unsigned int numCandidates = 0;
  for (unsigned int i = 0; i < search.numFaces(); ++i) {
    if (isTaken[i]) continue;
    for (unsigned int const j : search.findCandidates(i, isTaken)) {
      isTaken[j] = true;
      ++numCandidates;
    }
  }
  Array<FaceSet> groups;
  if (numCandidates == 0) return groups;

  Report const report(reporter, "Detecting duplicate faces");
  StageSteps steps(reporter);
  steps.begin("Detecting duplicate faces", numCandidates);
  unsigned int numFound = 0;
  isTaken.assign(search.numFaces(), false);
  for (unsigned int i = 0; i < search.numFaces(); ++i) {
    if (isTaken[i]) continue;
    std::vector<unsigned int> const candidates = search.findCandidates(i, isTaken);
    if (candidates.empty()) continue;
    steps.show(numFound + 1);
    FaceSet group;
    for (unsigned int const j : candidates) {
      if (!search.areEqual(i, j)) continue;
      isTaken[j] = true;
      group.insert(search.faceIndex(j));
    }
    if (group.empty()) continue;
    numFound += static_cast<unsigned int>(group.size());
    if (includeReference) group.insert(search.faceIndex(i));
    groups.push_back(group);
  }
  return groups;
}

Array<Body::FaceSet> Body::duplicateFaces(double tolerance, bool includeReference,
                                          ProgressReporter* reporter) const {
  FaceSet all;
  for (int i = 0; i < numFaces(); ++i) all.insert(all.end(), static_cast<unsigned int>(i));
  return duplicateFaces(tolerance, includeReference, all, reporter);
}

bool Body::deleteDuplicateFaces(double tolerance, ProgressReporter* reporter) {
  Array<FaceSet> const groups = duplicateFaces(tolerance, false, reporter);
  if (groups.empty()) return false;
  Array<unsigned int> duplicates, newIndices;
  for (FaceSet const& group : groups) {
    duplicates.insert(duplicates.end(), group.begin(), group.end());
  }
  deleteFaces(newIndices, duplicates);
  return true;
}

bool Body::checkDuplicateSurfaces(Surface const* a, Surface const* b, double tolerance,
                                  bool compareBoxes) const {
  return (!compareBoxes || haveEqualBoxes(*a, *b, tolerance)) &&
         coversRegion(*b, *a, a->trimmedDomain(), tolerance);
}

bool Body::checkDuplicateSurfaces(unsigned int i, unsigned int j, double tolerance,
                                  bool compareBoxes) const {
  return checkDuplicateSurfaces(m_faces[i]->surface(), m_faces[j]->surface(), tolerance,
                                compareBoxes);
}

}  // namespace pxg::geometry
