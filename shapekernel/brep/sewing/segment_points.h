// A search tree over points of trim segments.

#pragma once

#include <unordered_map>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

struct Body::TrimLoopSegmentPoint {
  Vec3<double> point;
  Vec3<double> normal;  // of the surface; zero when nobody asked for it
  TrimLoopSegment* segment = nullptr;
  Vec2<double> uv;
  double t = 0;
};

template <>
struct PointAccess<Body::TrimLoopSegmentPoint> {
  static Vec3<double> const& point(Body::TrimLoopSegmentPoint const& p) { return p.point; }
};

class Body::TrimLoopSegmentPointTree {
 public:
  /// Points of one segment that are closer than epsilon count as one.
  explicit TrimLoopSegmentPointTree(double const& epsilon);
  TrimLoopSegmentPointTree(TrimLoopSegmentPointTree const&) = delete;
  TrimLoopSegmentPointTree& operator=(TrimLoopSegmentPointTree const&) = delete;

  /// Returns the index of the point, or of the one that it counts as.
  unsigned int addPoint(TrimLoopSegmentPoint const& p);
  void clear(bool releaseMemory);
  unsigned int numPoints() const { return static_cast<unsigned int>(m_points.size()); }
  TrimLoopSegmentPoint& point(unsigned int const& i) { return m_points[i]; }
  TrimLoopSegmentPoint const& point(unsigned int const& i) const { return m_points[i]; }
  /// Orders the points by segment and parameter and drops repetitions. Searches then find nothing
  /// useful until the next clear.
  void sort();

  // Points within a distance, except those on the face of a segment. They return the distance of
  // the first one found, or the largest double.
  /// The farthest of them.
  double nearest(unsigned int& index, Vec3<double> const& p, double const& maxDistance,
                 TrimLoopSegment const* exclude) const;
  /// All of them, the farthest first.
  double nearest(Array<unsigned int>& indices, Vec3<double> const& p, double const& maxDistance,
                 TrimLoopSegment const* exclude) const;

 private:
  using Points = Array<TrimLoopSegmentPoint>;
  using Tree = KdTreeDSAndSearcher<TrimLoopSegmentPoint, Points>;

  /// The points of a segment: the first one, then back from the latest one through m_previous.
  struct Chain {
    unsigned int first, latest;
  };

  unsigned int findOnSegment(TrimLoopSegmentPoint const& p) const;

  double m_epsilon;
  Points m_points;
  Array<unsigned int> m_previous;
  std::unordered_map<TrimLoopSegment const*, Chain> m_chains;
  std::unique_ptr<Tree> m_tree;
};

}  // namespace pxg::geometry
