#include "shapekernel/brep/sewing/segment_points.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/segment_list.h"

namespace pxg::geometry {

namespace {

using Segment = Face::TrimLoopSegment;

constexpr unsigned int LEAF_SIZE = 32;
/// A search returns no more than this number of points, the nearest ones.
constexpr unsigned int MOST_FOUND = 65536;

bool isOnFaceOf(Segment const& segment, Segment const* other) {
  return other && segment.face() == other->face();
}

}  // namespace

Body::TrimLoopSegmentPointTree::TrimLoopSegmentPointTree(double const& epsilon)
    : m_epsilon(epsilon), m_tree(new Tree(LEAF_SIZE, &m_points, false)) {}

void Body::TrimLoopSegmentPointTree::clear(bool releaseMemory) {
  m_tree.reset(new Tree(LEAF_SIZE, &m_points, false));
  m_pointLists.clear();
  m_points.clear();
  m_previous.clear();
  if (!releaseMemory) return;
  m_points.fullClear();
  m_previous.fullClear();
}

/// Returns the index of a stored point that is on the same segment as p and closer to p than
/// epsilon, or NO_ID. Called when the nearest of all stored points is on another segment.
unsigned int Body::TrimLoopSegmentPointTree::findOnSegment(TrimLoopSegmentPoint const& p) const {
  auto const list = m_pointLists.find(p.segment);
  unsigned int i = list == m_pointLists.end() ? NO_ID : list->second.latest;
  while (i != NO_ID && !((m_points[i].point - p.point).squaredLength() < m_epsilon * m_epsilon)) {
    i = m_previous[i];
  }
  return i;
}

unsigned int Body::TrimLoopSegmentPointTree::addPoint(TrimLoopSegmentPoint const& p) {
  unsigned int found;
  double distance;
  m_tree->nearest(p.point, found, distance, m_epsilon);
  if (found != NO_ID && m_points[found].segment != p.segment) found = findOnSegment(p);
  if (found != NO_ID) return found;

  unsigned int const i = numPoints();
  PointList& list = m_pointLists.try_emplace(p.segment, PointList{i, NO_ID}).first->second;
  m_previous.push_back(list.latest);
  list.latest = i;
  m_points.push_back(p);
  m_tree->insert(i);
  return i;
}

// Orders the segments by their first point, not by their address in memory. So every run of a
// program splits them in the same order.
void Body::TrimLoopSegmentPointTree::sort() {
  Array<std::tuple<unsigned int, double, unsigned int>> order;
  for (unsigned int i = 0; i < numPoints(); ++i) {
    order.emplace_back(m_pointLists.find(m_points[i].segment)->second.first, m_points[i].t, i);
  }
  std::sort(order.begin(), order.end());
  Points const unsorted = m_points;
  for (unsigned int i = 0; i < numPoints(); ++i) m_points[i] = unsorted[std::get<2>(order[i])];
  auto const isRepetition = [](TrimLoopSegmentPoint const& kept, TrimLoopSegmentPoint const& p) {
    if (kept.segment != p.segment) return false;
    double const epsilon = p.segment->nurbsEpsilon();
    return isWithin(kept.point, p.point, epsilon) && std::abs(kept.t - p.t) <= epsilon;
  };
  m_points.erase(std::unique(m_points.begin(), m_points.end(), isRepetition), m_points.end());
}

double Body::TrimLoopSegmentPointTree::nearest(unsigned int& index, Vec3<double> const& p,
                                               double const& maxDistance,
                                               TrimLoopSegment const* exclude) const {
  Array<unsigned int> found;
  double const distance = nearest(found, p, maxDistance, exclude);
  index = found.empty() ? NO_ID : found.front();
  return distance;
}

double Body::TrimLoopSegmentPointTree::nearest(Array<unsigned int>& indices, Vec3<double> const& p,
                                               double const& maxDistance,
                                               TrimLoopSegment const* exclude) const {
  indices.clear();
  Array<double> distances;
  m_tree->kNearest(p, indices, distances, MOST_FOUND, maxDistance);
  double farthest = std::numeric_limits<double>::max();
  std::size_t numKept = 0;
  for (std::size_t i = 0; i < indices.size(); ++i) {
    if (isOnFaceOf(*m_points[indices[i]].segment, exclude)) continue;
    if (numKept == 0) farthest = distances[i];
    indices[numKept++] = indices[i];
  }
  indices.resize(numKept);
  return farthest;
}

namespace {

/// Calls visit(t) for each parameter t at which an inner knot line of the surface ends on a
/// segment. Only segments that run along a side of the domain have such points.
template <typename Visit>
void forKnotCrossings(Segment const& segment, double epsilon, Visit visit) {
  Face::Surface const& surface = *segment.surface();
  Vec2<double> start, end;
  segment.boundaryPoints2D(start, end);
  for (int const running : {0, 1}) {
    int const constant = 1 - running;
    std::span<double const> const across = constant == 0 ? surface.knotsU() : surface.knotsV();
    double const bound = start[constant];
    if (!(std::abs(end[constant] - bound) <= std::numeric_limits<double>::epsilon()) ||
        !(std::abs(bound - across.front()) <= epsilon ||
          std::abs(bound - across.back()) <= epsilon)) {
      continue;
    }
    std::span<double const> const knots = running == 0 ? surface.knotsU() : surface.knotsV();
    for (std::size_t k = 1; k + 1 < knots.size(); ++k) {
      Vec2<double> onKnotLine, found;
      onKnotLine[running] = knots[k];
      onKnotLine[constant] = bound;
      double t = 0;
      segment.findParameter(t, found, onKnotLine, epsilon, epsilon, false);
      visit(t);
    }
    return;
  }
}

}  // namespace

void Body::fillSegmentEndPointsTree(TrimLoopSegmentPointTree& tree, FaceSet const& faces,
                                    bool skipLinkedSegments, bool withNormals,
                                    bool boundaryKnotPoints) const {
  forEachFace(*this, faces, [&](unsigned int f) {
    Face& face = *m_faces[f];
    Surface const& surface = *face.surface();
    if (surface.isEmpty()) return;
    double const epsilon =
        surface.domainEpsilon(surface.boundingBox2D(), lengths::LOOSE_EDGE * unitOf(surface));
    forEachSegment(face, [&](TrimLoopSegment& segment) {
      if (!isOnSurface(segment) || (skipLinkedSegments && isLinked(segment))) return;
      auto const add = [&](double t) {
        TrimLoopSegmentPoint p;
        p.segment = &segment;
        p.t = t;
        segment.eval(p.uv, t);
        if (withNormals) {
          surface.evalNormal(p.point, p.normal, p.uv);
        } else {
          surface.eval(p.point, p.uv);
        }
        tree.addPoint(p);
      };
      if (boundaryKnotPoints) {
        forKnotCrossings(segment, epsilon, add);
      } else {
        Vec2<double> const range = segment.domainRange();
        add(range.x);
        add(range.y);
      }
    });
  });
}

}  // namespace pxg::geometry
