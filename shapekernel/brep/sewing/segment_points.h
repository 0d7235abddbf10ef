// A search tree that contains points of trim segments, such as their ends.

#pragma once

#include <unordered_map>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

struct Body::TrimLoopSegmentPoint {
  Vec3<double> point;
  Vec3<double> normal;  // surface normal, or zero if normals weren't requested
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
  /// Points of the same segment that are closer to each other than epsilon are stored only once.
  explicit TrimLoopSegmentPointTree(double const& epsilon);
  TrimLoopSegmentPointTree(TrimLoopSegmentPointTree const&) = delete;
  TrimLoopSegmentPointTree& operator=(TrimLoopSegmentPointTree const&) = delete;

  /// Adds a point and returns its index. If the segment already has a point within epsilon, nothing
  /// is added and the index of that point is returned.
  unsigned int addPoint(TrimLoopSegmentPoint const& p);
  void clear(bool releaseMemory);
  unsigned int numPoints() const { return static_cast<unsigned int>(m_points.size()); }
  TrimLoopSegmentPoint& point(unsigned int const& i) { return m_points[i]; }
  TrimLoopSegmentPoint const& point(unsigned int const& i) const { return m_points[i]; }
  /// Sorts the points by segment and parameter, and removes repeated ones. Afterwards nearest()
  /// gives no useful results until the next clear().
  void sort();

  // The functions below search for points within maxDistance of p. Points on the face of the
  // segment `exclude` are ignored. In spite of their name, the functions return the distance of the
  // farthest point that they find, or the largest double when they find none.
  /// Finds the farthest point within maxDistance. `index` becomes NO_ID when there is none.
  double nearest(unsigned int& index, Vec3<double> const& p, double const& maxDistance,
                 TrimLoopSegment const* exclude) const;
  /// Finds all points within maxDistance, except points on the face of the segment `exclude`. The
  /// farthest point comes first in `indices`.
  double nearest(Array<unsigned int>& indices, Vec3<double> const& p, double const& maxDistance,
                 TrimLoopSegment const* exclude) const;

 private:
  using Points = Array<TrimLoopSegmentPoint>;
  using Tree = KdTreeDSAndSearcher<TrimLoopSegmentPoint, Points>;

  /// The points of one segment as a linked list: `latest` is the point that was added last, and
  /// m_previous leads from each point to the one that was added before it, back to `first`.
  struct PointList {
    unsigned int first, latest;
  };

  unsigned int findOnSegment(TrimLoopSegmentPoint const& p) const;

  double m_epsilon;
  Points m_points;
  Array<unsigned int> m_previous;
  std::unordered_map<TrimLoopSegment const*, PointList> m_pointLists;
  std::unique_ptr<Tree> m_tree;
};

}  // namespace pxg::geometry
