#pragma once

#include <array>
#include <span>
#include <vector>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

/// Adds the bounding box of a shape, given its triangles, to a list of boxes for a hierarchy. A
/// long and thin shape fills only a small fraction of its box, which would make searches slow. So
/// it is cut into up to maxBoxes slices across its longest axis, and each slice gets a box.
///
/// The boxes of neighbouring slices touch each other. Together, the boxes also cover the space that
/// the triangles enclose.
void addBoxes(std::vector<IndexedPrimitiveBVH<math::Vec3<float>>::BuildPrimitive>& boxes,
              unsigned int index, std::span<std::array<math::Vec3<float>, 3> const> triangles,
              unsigned int maxBoxes);

}  // namespace pxg::geometry
