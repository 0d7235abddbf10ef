// Normals of a face mesh at points where the surface has several.
//
// At a corner (a line within the surface at which its direction jumps), the surface has one normal
// on each side. Where two corners cross, there are up to four. A surface can also meet itself at an
// angle, as at the seam of a wall around a square or at the tip of a cone. A single normal at such
// a point would be wrong for most of the triangles around it.

#pragma once

#include <array>
#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

/// Finds the normals of a face that its mesh needs in addition to the one of each point, and
/// chooses the triangles that use them.
class CornerNormals {
 public:
  using Uv = Vec2<double>;
  using Vec = Vec3<double>;

  /// Starts with a new face, and reuses the memory of the face before.
  void begin(NURBSSurface const& surface);
  /// Selects the triangle for which normals are needed next, by its centre in the domain.
  void setTriangle(Uv const& center);

  /// Computes a point of the surface, and its normal on the side on which the triangle lies.
  /// Returns true if triangles on other sides can have another normal there.
  bool eval(Vec& point, Vec& normal, Uv const& uv) const;
  /// Returns true if a triangle needs the given normal because another one, which the mesh has
  /// already, differs too much.
  bool isMissing(Vec const& normal, Vec const& present) const {
    return normal.dot(present) < m_leastCosine && normal != Vec();
  }

  /// Registers a domain point at which triangles can need another normal than that of the mesh
  /// point.
  void add(unsigned int domainPoint);
  /// Returns true if some triangle can need another normal than those of its points.
  bool isNeeded() const { return m_hasCorners || !m_places.empty(); }
  /// Chooses the normal of the triangle at a domain point. `corner` is three times the index of the
  /// triangle, plus 0, 1 or 2 for its corner at this point. `ofPoint` is the normal of the mesh
  /// point.
  void choose(unsigned int corner, unsigned int domainPoint, Uv const& uv, Vec const& ofPoint);

  /// Adds the normals to the mesh, and sets them in the triangles. The mesh must have normal
  /// indices.
  void addTo(RawMesh& mesh) const;

 private:
  // Stand for the normal of the mesh point, and for a normal that hasn't been computed yet.
  static constexpr unsigned int OF_POINT = NO_ID - 1, UNKNOWN = NO_ID;

  /// The normals at a domain point, as indices into m_normals. If a corner runs through the point,
  /// a triangle lies on the side with the lower or on that with the higher parameters. Without a
  /// corner there are no sides. This gives three cases for u, and three for v.
  using Normals = std::array<unsigned int, 9>;
  struct Choice {
    unsigned int corner, normal;
  };

  Uv onSideOfTriangle(Uv const& uv) const;

  NURBSSurface const* m_surface = nullptr;
  std::array<std::span<double const>, 2> m_corners;  // parameters of the corners, for u and for v
  bool m_hasCorners = false;
  double m_leastCosine = 0;

  Uv m_center;
  // The part of the domain between the corners around the triangle.
  Uv m_low, m_high;

  std::vector<unsigned int> m_placeOf;  // for each domain point, its index in m_places, or NO_ID
  std::vector<Normals> m_places;
  std::vector<Vec3<float>> m_normals;
  std::vector<Choice> m_choices;
};

}  // namespace pxg::geometry
