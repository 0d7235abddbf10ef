// What the stages that join the face meshes share: the points of the seams, and which points of the
// faces stand for a point of the global mesh.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/mesh/edge.h"
#include "shapekernel/spatial/primitive_bvh.h"
#include "shapekernel/tessellation/segment_pairs.h"

namespace pxg::geometry {

/// The first points of the global mesh: one for each place that trim segments have samples at.
class SeamPoints {
 public:
  SeamPoints(Body const& body, float mergeDistance, StageRunner& stage);

  std::span<Vec3<float> const> places() const { return m_places; }
  BodySegments const& segments() const { return m_segments; }
  /// The place of each sample of a segment.
  std::span<unsigned int const> placesOf(std::size_t segment) const {
    std::size_t const first = m_firstSamples[segment];
    return std::span(m_samples).subspan(first, m_firstSamples[segment + 1] - first);
  }
  /// The nearest place within the distance, NO_ID when there is none. Threads may ask at once.
  unsigned int nearest(Vec3<float> const& place, float distance) const;

  /// Calls visit(segment, points) for the segments of a face; there is a point for each sample.
  template <typename Visit>
  void forEachSegmentOfFace(int face, Visit visit) const {
    std::size_t s = m_segments.firstOfFace[face];
    for (Face::TrimLoopSegment const* const segment : m_segments.ofFace(face)) {
      visit(segment, placesOf(s++));
    }
  }

 private:
  BodySegments m_segments;
  std::vector<std::size_t> m_firstSamples;  // of each segment, and the end
  std::vector<unsigned int> m_samples;      // the place of each sample
  std::vector<Vec3<float>> m_places;
  IndexedPrimitiveBVH<Vec3<float>> m_bvh;
};

/// The points of the face meshes that became one point of the global mesh.
struct BodyTessellator::GlobalPointInfo {
  struct FacePoint {
    unsigned int face, point;
  };

  std::span<FacePoint const> facePoints(unsigned int globalPoint) const {
    return std::span(m_facePoints)
        .subspan(m_first[globalPoint], m_first[globalPoint + 1] - m_first[globalPoint]);
  }

  /// From the global point of each point of each face, NO_ID for those that have none.
  GlobalPointInfo(std::vector<std::vector<unsigned int>> const& globalPoints,
                  unsigned int numGlobalPoints);

 private:
  std::vector<unsigned int> m_first;
  std::vector<FacePoint> m_facePoints;
};

/// How the global mesh was put together.
struct BodyTessellator::GlobalMeshLinks {
  SeamPoints seams;
  std::vector<std::vector<unsigned int>> points;  // for each face, the global point of each point
  std::vector<std::vector<unsigned int>> triangles;  // and the global triangle of each triangle
  int numBoundaryPoints = 0;                         // of all face meshes
};

}  // namespace pxg::geometry
