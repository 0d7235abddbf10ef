// Which voxels a triangle touches.

#pragma once

#include <array>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec3;

/// Appends the voxels of the domain that the triangle touches; the unit of its corners is a voxel.
/// A corner on the border of two voxels touches both. Corners must be finite.
void collectTouchedVoxels(std::array<Vec3<float>, 3> const& triangle,
                          BoundingBox<Vec3<int>> const& domain, std::vector<Vec3<int>>& voxels);

}  // namespace pxg::geometry
