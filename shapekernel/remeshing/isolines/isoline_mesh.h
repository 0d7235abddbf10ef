#pragma once

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// The input mesh of a remesher, cut so that the isolines of its fields run along edges.
class IsolineMesh : public RawMesh {
 public:
  IsolineMesh() : RawMesh(CREATE_POINTS | CREATE_TRIANGLES) {}
};

}  // namespace pxg::geometry
