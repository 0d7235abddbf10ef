// Faces of voxels as a mesh.

#pragma once

#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

class RawMesh;
using math::Vec3;

/// The directions in which a voxel has faces, in the order in which a mesh gets them.
inline constexpr Vec3<int> VOXEL_FACES[6] = {{0, -1, 0}, {1, 0, 0},  {0, 1, 0},
                                             {-1, 0, 0}, {0, 0, -1}, {0, 0, 1}};

struct FacesOfVoxel {
  Vec3<int> voxel;
  unsigned char faces;  // a bit for each direction
};

/// Adds two triangles for each face, or four around a point in its middle. Points are shared by the
/// faces that hang together around a corner. All coordinates of voxels lie below the size.
void addVoxelSurface(RawMesh& mesh, std::vector<FacesOfVoxel> const& voxels, Vec3<int> const& size,
                     float voxelSize, Vec3<float> const& origin, bool split);

}  // namespace pxg::geometry
