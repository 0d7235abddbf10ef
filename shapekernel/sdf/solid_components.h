// Finds the solids in a mesh, and tells whether a position is inside of one.
//
// The mesh is divided into components of triangles that share edges. Each closed component is
// tested on its own. So the result isn't disturbed by an open surface nearby, by a solid that is
// reversed inside out, or by one that touches the wall of a cavity. Open components may enclose a
// space together, so all of them count as a single component.
//
// Solids may intersect each other. A position in any of them is inside, unless it is in a cavity.

#pragma once

#include <optional>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/sdf/winding_number.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

/// Divides a mesh into components and tests positions against them.
class SHAPEKERNEL_EXPORT SolidComponents {
 public:
  /// The mesh must have its neighbourhood information, and must not change as long as this object
  /// is used.
  explicit SolidComponents(RawMesh const& mesh);

  // The functions below can be called by several threads at the same time.

  /// Returns the component that contains the triangle.
  unsigned int componentOf(unsigned int triangle) const { return m_componentOfTriangle[triangle]; }
  /// Returns true when isInAny() has the same result for this position and for all others that no
  /// surface separates from it. Testing one of them is then enough. component is the component
  /// nearest to the position.
  ///
  /// Returns false near an opening, because a path through the opening leads into a solid without
  /// crossing a surface.
  bool canShareTest(Vec3<float> const& position, unsigned int component) const {
    return m_isClosedOutward[component] && !m_boxOfOpen.contains(position);
  }
  /// Returns true when the component encloses a space.
  bool isSolid(unsigned int component) const { return m_windingInside[component] != 0; }
  /// Returns true when the position is inside of a solid and not in a cavity of it.
  bool isInAny(Vec3<float> const& position) const;
  /// Returns true when the position is inside of any solid (see isInAny()), or behind the surface
  /// of the given component. When the triangles of that component face inwards, the space around it
  /// counts as behind. Returns nothing when the position is in no solid and the component encloses
  /// no space.
  std::optional<bool> isInside(Vec3<float> const& position, unsigned int component) const;

 private:
  std::vector<unsigned int> m_componentOfTriangle;
  std::vector<WindingNumber> m_components;
  /// winding number inside of each component: 1, -1 when its front faces inwards, 0 when it
  /// encloses no space
  std::vector<signed char> m_windingInside;
  /// true for components that are completely closed and face outwards
  std::vector<bool> m_isClosedOutward;
  /// box around the components that enclose a space but have openings
  BoundingBox<Vec3<float>> m_boxOfOpen;
  IndexedPrimitiveBVH<Vec3<float>> m_boxesOfSolids;
};

}  // namespace pxg::geometry
