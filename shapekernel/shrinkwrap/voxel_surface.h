// Converts faces of voxels into triangles of a mesh.

#pragma once

#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class RawMesh;
using math::Vec3;

/// The directions in which the faces of a voxel point. The triangles are added in this order.
inline constexpr Vec3<int> VOXEL_FACES[6] = {{0, -1, 0}, {1, 0, 0},  {0, 1, 0},
                                             {-1, 0, 0}, {0, 0, -1}, {0, 0, 1}};

struct FacesOfVoxel {
  Vec3<int> voxel;
  unsigned char faces;  // bit i is set for the face in direction VOXEL_FACES[i]
};

/// Adds the faces to the mesh: two triangles for each or, with `split`, four triangles around a
/// point in its middle. Faces share a point when they are connected around it through common edges.
/// `size` must be greater than all voxel coordinates.
void addVoxelSurface(RawMesh& mesh, std::vector<FacesOfVoxel> const& voxels, Vec3<int> const& size,
                     float voxelSize, Vec3<float> const& origin, bool split);

}  // namespace pxg::geometry
