// Which surfaces of a mesh enclose a space, and whether a place is in it.
//
// Triangles that share points are a part. Each closed part is judged by itself, so that the side of
// a place depends neither on a sheet beside it nor on a solid that is turned inside out. Open parts
// may close a space together: they are taken as one.

#pragma once

#include <optional>
#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/sdf/winding_number.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT SolidParts {
 public:
  /// The mesh must stay as it is.
  explicit SolidParts(RawMesh const& mesh);

  // Any thread may ask.

  unsigned int partOf(unsigned int triangle) const { return m_partOfTriangle[triangle]; }
  bool isSolid(unsigned int part) const { return m_parts[part].isOfSolid(); }
  /// Whether the place is behind the surface that these parts are together, which meet where it is
  /// nearest to the place. Nothing when none of them is a solid.
  std::optional<bool> isBehind(Vec3<float> const& place, std::span<unsigned int const> parts) const;

 private:
  std::vector<unsigned int> m_partOfTriangle;
  std::vector<WindingNumber> m_parts;
};

}  // namespace pxg::geometry
