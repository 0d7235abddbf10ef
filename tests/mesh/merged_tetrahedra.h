#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::test {

/// Returns two tetrahedra whose points 0 and 1 were merged. Four triangles meet at the edge between
/// these points, but those of each tetrahedron are still neighbours there.
inline RawMesh mergedTetrahedra() {
  RawMesh mesh;
  for (unsigned int first : {0, 4}) {
    for (unsigned int p = 0; p < 4; ++p) mesh.addPoint(p == 1, p == 2, p == 3);
    for (Vec3<unsigned int> const& t :
         {Vec3(0u, 2u, 1u), Vec3(0u, 1u, 3u), Vec3(1u, 2u, 3u), Vec3(2u, 0u, 3u)}) {
      mesh.addTriangle(t + Vec3(first, first, first));
    }
  }
  mesh.buildNeighborInfo(false, false);
  for (unsigned int e = 12; e < 24; ++e) {
    if (mesh.edgeStart(e) < 6) mesh.setEdgeStart(e, mesh.edgeStart(e) - 4);
  }
  mesh.buildNeighborInfo(true, true);
  return mesh;
}

}  // namespace pxg::geometry::test
