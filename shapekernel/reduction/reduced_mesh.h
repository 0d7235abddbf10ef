#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/zeroed_array.h"
#include "shapekernel/reduction/associated_points.h"
#include "shapekernel/reduction/mesh_curvature.h"
#include "shapekernel/reduction/raw_star.h"

namespace pxg::geometry {

/// What is known of a collapse that removes the point where an edge starts, as long as the
/// triangles around the point stay as they are. Zero bytes when that is nothing.
class CollapseCosts {
 public:
  float least = 0;
  unsigned int fold = 0;  // the spoke at which the reduced star was too sharp, or near it

  bool isDistanceKnown() const { return std::signbit(m_negativeSqrDistance); }
  float sqrDistance() const { return -m_negativeSqrDistance; }
  void setSqrDistance(float sqrDistance) { m_negativeSqrDistance = -sqrDistance; }
  /// A reduced star that was too sharp mostly stays so.
  void forgetAllButFold() { least = m_negativeSqrDistance = 0; }

 private:
  float m_negativeSqrDistance = 0;  // -0 is known, 0 is not
};

/// The feature of edges and points on seams, as long as a reduction lasts.
constexpr unsigned int SEAM = 0x80000000;

/// What a reduction notes about one of its meshes.
struct ReducedMesh {
  RawMesh* mesh = nullptr;
  unsigned int index = 0;              // among the meshes of the reduction
  MeshCurvature* curvature = nullptr;  // null when there is none
  bool limitsCurvature = false;        // it may not differ by any amount

  // The arrays of the mesh, for inner loops.
  Topology topology{nullptr, nullptr};
  Vec3<float> const* points = nullptr;
  Vec3<float> const* normals = nullptr;     // null unless triangles have normals of their own
  unsigned int const* normalIds = nullptr;  // of the corner where each edge starts
  unsigned int numNormals = 0;
  /// Whether the triangle has a normal of its own at each corner.
  bool hasNormals(unsigned int triangle) const {
    auto const isKnown = [&](unsigned int id) { return id < numNormals; };
    return normals && std::all_of(normalIds + 3 * triangle, normalIds + 3 * triangle + 3, isKnown);
  }

  bool hasEdgeFeatures = false;
  /// The points at which a seam ends: they show the same on both of its sides.
  std::vector<bool> isSeamEnd;
  /// Some triangles name points that don't exist.
  bool hasStrayCorners = false;
  bool isPoint(unsigned int id) const { return !hasStrayCorners || mesh->validPointId(id); }

  /// The place of each point in the queue; NO_ID for those that are to stay.
  std::vector<unsigned int> entries;
  /// The features of the points before any were looked for.
  std::vector<unsigned int> features;
  AssociatedPoints associatedPoints;
  ZeroedArray<CollapseCosts> costs;  // of each edge
  /// The points whose costs can have changed since they were evaluated.
  std::vector<bool> isOutdated;
  /// Those with too many triangles to be evaluated yet.
  std::vector<bool> isWaiting;

  bool isRestricted = false;
  BitField allowedTriangles;  // those that may vanish from a restricted mesh

  /// Whether the triangles along the edge may.
  bool mayVanish(unsigned int edge) const {
    if (!isRestricted) return true;
    auto const isAllowed = [&](unsigned int e) {
      unsigned int const t = edge::triangle(e);
      return t < allowedTriangles.size() && allowedTriangles[t];
    };
    unsigned int const opposite = topology.neighbor(edge);
    return isAllowed(edge) && (!edge::isEdge(opposite) || isAllowed(opposite));
  }
};

}  // namespace pxg::geometry
