// Data for the stages that join the face meshes: the shared points of trim segments, and the links
// between the points of the global mesh and those of the face meshes.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/foundation/unset_array.h"
#include "shapekernel/mesh/edge.h"
#include "shapekernel/spatial/primitive_bvh.h"
#include "shapekernel/tessellation/body_segments.h"

namespace pxg::geometry {

/// The shared points: one for each position where trim segments have samples. They become the first
/// points of the global mesh.
class SharedPoints {
 public:
  SharedPoints(Body const& body, float mergeDistance, StageRunner& stage);

  std::span<Vec3<float> const> points() const { return m_points; }
  BodySegments<Body const> const& segments() const { return m_segments; }
  BodySegments<Body const> takeSegments() { return std::move(m_segments); }
  /// The index of the shared point of each sample of a segment.
  std::span<unsigned int const> pointsOf(std::size_t segment) const {
    std::size_t const first = m_firstSamples[segment];
    return std::span(m_samples).subspan(first, m_firstSamples[segment + 1] - first);
  }
  /// The indices of the shared points of all samples of a face.
  std::span<unsigned int const> pointsOfFace(int face) const {
    std::size_t const first = m_firstSamples[m_segments.firstOfFace[face]];
    return std::span(m_samples).subspan(first,
                                        m_firstSamples[m_segments.firstOfFace[face + 1]] - first);
  }
  /// Returns the index of the nearest shared point within the distance, or NO_ID if there is none.
  /// Several threads may call this at the same time.
  unsigned int nearest(Vec3<float> const& query, float distance) const;

  /// Calls visit(segment, points) for each trim segment of a face. `points` holds the index of the
  /// shared point of each sample.
  template <typename Visit>
  void forEachSegmentOfFace(int face, Visit visit) const {
    std::size_t s = m_segments.firstOfFace[face];
    for (Face::TrimLoopSegment const* const segment : m_segments.ofFace(face)) {
      visit(segment, pointsOf(s++));
    }
  }

 private:
  static constexpr unsigned int POINTS_IN_A_RUN = 32;

  BodySegments<Body const> m_segments;
  // Index in m_samples of each segment's first sample, followed by the number of all samples.
  std::vector<std::size_t> m_firstSamples;
  UnsetArray<unsigned int> m_samples;  // index of the shared point of each sample
  std::vector<Vec3<float>> m_points;
  /// A box hierarchy over runs of POINTS_IN_A_RUN successive points. Successive points mostly lie
  /// close to each other, and few queries are made, so that finer boxes wouldn't pay.
  IndexedPrimitiveBVH<Vec3<float>> m_runs;
};

/// An id for each point, triangle or normal of each face mesh. All are NO_ID at first.
class IdsByFace {
 public:
  IdsByFace() = default;
  /// Creates countOf(face) ids for each face.
  template <typename CountOf>
  IdsByFace(std::size_t numFaces, CountOf countOf) : m_first(numFaces + 1) {
    for (std::size_t f = 0; f < numFaces; ++f) m_first[f + 1] = m_first[f] + countOf(f);
    m_ids.resize(m_first.back(), NO_ID);
  }

  std::size_t numFaces() const { return m_first.size() - 1; }
  std::span<unsigned int> operator[](std::size_t face) {
    return std::span(m_ids).subspan(m_first[face], m_first[face + 1] - m_first[face]);
  }
  std::span<unsigned int const> operator[](std::size_t face) const {
    return std::span(m_ids).subspan(m_first[face], m_first[face + 1] - m_first[face]);
  }

 private:
  // Index in m_ids of each face's first id, followed by the number of all ids.
  std::vector<std::size_t> m_first;
  std::vector<unsigned int> m_ids;
};

/// For each point of the global mesh, the points of the face meshes that were merged into it.
struct BodyTessellator::GlobalPointInfo {
  struct FacePoint {
    unsigned int face, point;
  };

  std::span<FacePoint const> facePoints(unsigned int globalPoint) const {
    return std::span(m_facePoints)
        .subspan(m_first[globalPoint], m_first[globalPoint + 1] - m_first[globalPoint]);
  }

  /// `globalPoints` holds, for each point of the face meshes, its id in the global mesh, or NO_ID.
  GlobalPointInfo(IdsByFace const& globalPoints, unsigned int numGlobalPoints, StageRunner& stage);

 private:
  // Index in m_facePoints of each global point's first face point, followed by the number of all
  // face points.
  std::vector<unsigned int> m_first;
  UnsetArray<FacePoint> m_facePoints;
};

/// Tells which points and triangles of the face meshes became which ones of the global mesh.
struct BodyTessellator::GlobalMeshLinks {
  SharedPoints sharedPoints;
  IdsByFace points, triangles;  // ids in the global mesh of the points and triangles of each face
  int numBoundaryPoints = 0;    // number of boundary points in all face meshes together
};

}  // namespace pxg::geometry
