// Which surfaces of a mesh enclose a space, and whether a place is in it.
//
// Triangles that share edges are a part. Each closed part is judged by itself, so that the side of
// a place depends neither on a sheet beside it nor on a solid that is turned inside out, nor on one
// that touches the wall of a cavity. Open parts that share points are one, and the others may close
// a space together: they are taken as one, too.
//
// Solids can run through each other: what lies in one of them is inside, unless a cavity has taken
// it out.

#pragma once

#include <optional>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/sdf/winding_number.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT SolidParts {
 public:
  /// The mesh must know its neighbours, and stay as it is.
  explicit SolidParts(RawMesh const& mesh);

  // Any thread may ask.

  unsigned int partOf(unsigned int triangle) const { return m_partOfTriangle[triangle]; }
  /// Whether the place, to which the part is nearest, is in the same solids as all others that no
  /// surface parts from it. Not so near an opening, through which one gets into a solid.
  bool isAmongTight(Vec3<float> const& place, unsigned int part) const {
    return m_isTight[part] && !m_boxOfOpen.contains(place);
  }
  bool isSolid(unsigned int part) const { return m_numbersInside[part] != 0; }
  /// Whether the place is in a solid, and not in a cavity there.
  bool isInAny(Vec3<float> const& place) const;
  /// The same, or whether it is behind the surface of the part, which may be turned inside out.
  /// Nothing when that is no solid, either.
  std::optional<bool> isInside(Vec3<float> const& place, unsigned int part) const;

 private:
  std::vector<unsigned int> m_partOfTriangle;
  std::vector<WindingNumber> m_parts;
  std::vector<signed char> m_numbersInside;  ///< -1 when the front is inside, 0 without an inside
  std::vector<bool> m_isTight;               ///< solids that are closed all over and face outward
  BoundingBox<Vec3<float>> m_boxOfOpen;      ///< around all other solids that aren't closed
  IndexedPrimitiveBVH<Vec3<float>> m_boxesOfSolids;
};

}  // namespace pxg::geometry
