#pragma once

#include <map>
#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/raw_mesh.h"

/// Rotates the charts of a texture-coordinate set so that a direction on the surface runs parallel
/// to u or v, and the chart is at least as high as it is wide. Charts without a given direction use
/// their principal direction, in which their triangles extend furthest.
///
/// With `global`, all charts use the principal direction of the whole mesh, and the caller must not
/// give any direction. The charts are computed when the set has none. A direction shorter than
/// 0.0003 counts as not given. Texture coordinates that other charts use as well stay where they
/// are, and the rotated chart gets copies of them.
namespace pxg::geometry::UVChartAlignmentOperator {

/// Aligns all charts except those whose bit in skipCharts is set. `directions` holds given
/// directions by chart id. The charts are aligned in the order of their ids. Returns false at the
/// first chart that can't be aligned, because its triangles face along the direction or have no
/// area.
SHAPEKERNEL_EXPORT bool alignUVChartsToPrincipleDirections(
    RawMesh& mesh, std::map<unsigned int, Vec3<float>>& directions, BitField skipCharts,
    unsigned int texCoordSet, bool global);

/// Aligns the given triangles as if they were one chart.
SHAPEKERNEL_EXPORT bool alignUVChartsToPrincipleDirections(RawMesh& mesh,
                                                           std::vector<unsigned int>& triangles,
                                                           Vec3<float> direction,
                                                           unsigned int texCoordSet, bool global);

/// Computes the principal direction of each chart whose bit in skipCharts is not set, and stores it
/// under the chart id. With `global`, stores only the principal direction of the whole mesh, under
/// the id 0.
SHAPEKERNEL_EXPORT bool computeChartPrincipleDirection(
    RawMesh& mesh, std::map<unsigned int, Vec3<float>>& directions, BitField skipCharts,
    unsigned int texCoordSet, bool global);

/// Computes the principal direction of the given triangles, unless `direction` contains a direction
/// already. With `global`, computes the principal direction of the whole mesh instead, and fails
/// when a direction is given. On failure, returns false and sets `direction` to zero.
SHAPEKERNEL_EXPORT bool computeChartPrincipleDirection(RawMesh& mesh,
                                                       std::vector<unsigned int>& triangles,
                                                       Vec3<float>& direction,
                                                       unsigned int texCoordSet, bool global);

}  // namespace pxg::geometry::UVChartAlignmentOperator
