#pragma once

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/zeroed_array.h"
#include "shapekernel/reduction/associated_points.h"
#include "shapekernel/reduction/mesh_curvature.h"
#include "shapekernel/reduction/raw_star.h"

namespace pxg::geometry {

/// What earlier evaluations have found out about the collapse of an edge that moves its start point
/// to its end point. The values are valid as long as the triangles around the start point don't
/// change. All bytes are 0 when nothing is known.
class CollapseCosts {
 public:
  // lower bound of the costs of the collapse
  float lowerBound = 0;
  // index of the spoke at which the surface bent most when this collapse was last refused; 0 when
  // none is known. Spokes are the edges between the triangles that the collapse would create.
  unsigned int fold = 0;

  bool isDistanceKnown() const { return std::signbit(m_negativeSqrDistance); }
  float sqrDistance() const { return -m_negativeSqrDistance; }
  void setSqrDistance(float sqrDistance) { m_negativeSqrDistance = -sqrDistance; }
  /// Forgets the costs, because the triangles around the point have changed. Keeps `fold`: if the
  /// collapse was refused because of a spoke, the surface usually still bends too sharply there.
  void forgetAllButFold() { lowerBound = m_negativeSqrDistance = 0; }

 private:
  // minus the squared distance; -0 is a known distance of 0, +0 means unknown
  float m_negativeSqrDistance = 0;
};

/// The feature bit that marks edges and points on texture seams during a reduction.
constexpr unsigned int TEXTURE_SEAM = 0x80000000;

/// The data that a reduction keeps for one of its meshes.
struct ReducedMesh {
  RawMesh* mesh = nullptr;
  unsigned int index = 0;              // index among the meshes of the reduction
  MeshCurvature* curvature = nullptr;  // null when the curvature isn't needed
  bool limitsCurvature = false;        // true when the settings limit curvature differences

  // Pointers into the arrays of the mesh, for fast access in inner loops.
  Topology topology{nullptr, nullptr};
  Vec3<float> const* points = nullptr;
  Vec3<float> const* normals = nullptr;  // null when no triangle has normals at its corners
  // for each edge, the id of the normal at the corner where the edge starts
  unsigned int const* normalIds = nullptr;
  unsigned int numNormals = 0;
  /// Returns true when the triangle has a valid normal at each corner.
  bool hasNormals(unsigned int triangle) const {
    auto const isKnown = [&](unsigned int id) { return id < numNormals; };
    return normals && std::all_of(normalIds + 3 * triangle, normalIds + 3 * triangle + 3, isKnown);
  }

  /// True when some edge of the mesh is a feature or a texture seam.
  bool hasEdgeFeatures = false;
  /// For each point, true when a texture seam ends there: attributes are equal on both sides of the
  /// seam at this point.
  std::vector<bool> isTextureSeamEnd;
  /// True when some triangles refer to points that don't exist.
  bool hasStrayCorners = false;
  bool isPoint(unsigned int id) const { return !hasStrayCorners || mesh->validPointId(id); }

  /// The queue entry of each point; NO_ID for points that must not be removed.
  std::vector<unsigned int> entries;
  /// For each point, the features that it had before the reduction. Points on a texture seam also
  /// have the bit TEXTURE_SEAM, except for those at which the seam ends.
  std::vector<unsigned int> features;
  AssociatedPoints associatedPoints;
  // for each edge, what earlier evaluations have found out about its collapse
  ZeroedArray<CollapseCosts> costs;
  /// For each point, true when the costs of its removal may have changed since it was evaluated.
  std::vector<bool> isOutdated;
  /// For each point, true when it has too many triangles to be evaluated now. It is evaluated
  /// later, when it has fewer triangles or when the queue is empty.
  std::vector<bool> isWaiting;

  bool isRestricted = false;
  BitField allowedTriangles;  // triangles that may vanish; used only when isRestricted is true

  /// Returns true when the reduction may delete the triangles on both sides of the edge. See
  /// Reducer::restrictReduction().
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
