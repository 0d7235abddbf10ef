#pragma once

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/reduction/associated_points.h"
#include "shapekernel/reduction/mesh_curvature.h"
#include "shapekernel/reduction/raw_star.h"

namespace pxg::geometry {

/// What a reduction notes about one of its meshes.
struct ReducedMesh {
  RawMesh* mesh = nullptr;
  unsigned int index = 0;                    // among the meshes of the reduction
  MeshCurvature const* curvature = nullptr;  // null when the curvature doesn't count

  /// The place of each point in the queue; NO_ID for those that are to stay.
  std::vector<unsigned int> entries;
  /// As it was before the first removal, by queue entry from firstEntry on.
  RawStars rawStars;
  unsigned int firstEntry = 0;
  /// The features of the points before any were looked for.
  std::vector<unsigned int> features;
  AssociatedPoints associatedPoints;

  bool isRestricted = false;
  BitField allowedTriangles;  // those that may vanish from a restricted mesh
};

}  // namespace pxg::geometry
