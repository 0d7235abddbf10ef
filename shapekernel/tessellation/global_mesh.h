// What the stages that join the face meshes share: the points of the seams, and which points of the
// faces stand for a point of the global mesh.

#pragma once

#include <span>
#include <vector>

#include "shapekernel/foundation/unset_array.h"
#include "shapekernel/mesh/edge.h"
#include "shapekernel/spatial/primitive_bvh.h"
#include "shapekernel/tessellation/body_segments.h"

namespace pxg::geometry {

/// The first points of the global mesh: one for each place that trim segments have samples at.
class SeamPoints {
 public:
  SeamPoints(Body const& body, float mergeDistance, StageRunner& stage);

  std::span<Vec3<float> const> places() const { return m_places; }
  BodySegments<Body const> const& segments() const { return m_segments; }
  BodySegments<Body const> takeSegments() { return std::move(m_segments); }
  /// The place of each sample of a segment.
  std::span<unsigned int const> placesOf(std::size_t segment) const {
    std::size_t const first = m_firstSamples[segment];
    return std::span(m_samples).subspan(first, m_firstSamples[segment + 1] - first);
  }
  /// The places of all samples of a face.
  std::span<unsigned int const> placesOfFace(int face) const {
    std::size_t const first = m_firstSamples[m_segments.firstOfFace[face]];
    return std::span(m_samples).subspan(first,
                                        m_firstSamples[m_segments.firstOfFace[face + 1]] - first);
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
  static constexpr unsigned int PLACES_IN_A_RUN = 32;

  BodySegments<Body const> m_segments;
  std::vector<std::size_t> m_firstSamples;  // of each segment, and the end
  UnsetArray<unsigned int> m_samples;       // the place of each sample
  std::vector<Vec3<float>> m_places;
  /// Over runs of places, which lie side by side mostly: few are asked for.
  IndexedPrimitiveBVH<Vec3<float>> m_runs;
};

/// A number for each point or triangle of each face mesh, NO_ID until it gets one.
class IdsByFace {
 public:
  IdsByFace() = default;
  /// countOf(face) tells how many a face needs.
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
  std::vector<std::size_t> m_first;  // of each face, and the end
  std::vector<unsigned int> m_ids;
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
  GlobalPointInfo(IdsByFace const& globalPoints, unsigned int numGlobalPoints, StageRunner& stage);

 private:
  std::vector<unsigned int> m_first;  // of each global point, and the end
  UnsetArray<FacePoint> m_facePoints;
};

/// How the global mesh was put together.
struct BodyTessellator::GlobalMeshLinks {
  SeamPoints seams;
  IdsByFace points, triangles;  // those of the global mesh, by those of each face
  int numBoundaryPoints = 0;    // of all face meshes
};

}  // namespace pxg::geometry
