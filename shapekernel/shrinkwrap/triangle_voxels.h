// Finds the voxels that a triangle touches.

#pragma once

#include <array>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec3;

/// Appends to `voxels` the voxels of the domain that the triangle touches. The corners of the
/// triangle are in units of a voxel and must be finite. A corner on the boundary between two voxels
/// touches both.
void collectTouchedVoxels(std::array<Vec3<float>, 3> const& triangle,
                          BoundingBox<Vec3<int>> const& domain, std::vector<Vec3<int>>& voxels);

}  // namespace pxg::geometry
