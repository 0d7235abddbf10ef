#pragma once

#include <array>
#include <span>
#include <vector>

#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

/// Adds the box of a shape, given its triangles. What is long and thin fills little of its box,
/// which hides all that lies beside it: it gets up to so many boxes, one for each slice across its
/// longest axis. Neighbouring ones touch. Together they cover what the triangles enclose, too.
void addBoxes(std::vector<IndexedPrimitiveBVH<math::Vec3<float>>::BuildPrimitive>& boxes,
              unsigned int index, std::span<std::array<math::Vec3<float>, 3> const> triangles,
              unsigned int maxBoxes);

}  // namespace pxg::geometry
