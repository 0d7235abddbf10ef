// Triangulation of closed poly lines by the tessellator of the GL utility library.
//
// Regions around which the contours wind a positive number of times are inside. The plane is found
// by the tessellator, with the direction in which the contours enclose a positive area in sum, so
// that a single contour is filled whichever way it runs.

#pragma once

#include <deque>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/spatial/indexed_poly_line.h"

class GLUtesselator;

namespace pxg::geometry {

/// What both triangulators share: they feed contours when constructed and receive triangles during
/// startTessellation.
class SHAPEKERNEL_EXPORT GluTriangulator {
 public:
  using Point = math::Vec3<double>;
  using PolyLine = IndexedPolyLine<Array<Point>>;

  // The tessellator keeps the address of the object.
  GluTriangulator(GluTriangulator const&) = delete;
  GluTriangulator& operator=(GluTriangulator const&) = delete;
  virtual ~GluTriangulator();

  /// Call it once. Nothing is reported when the tessellator gives up: triangles are missing then.
  void startTessellation();

 protected:
  GluTriangulator();

  /// Leaves out the last point of the line, which repeats the first, and all points with a
  /// coordinate that is not finite, on which the tessellator would crash.
  void addContour(PolyLine const& line);

  virtual void addTriangle(Point (&corners)[3]) = 0;

  /// The box of all points fed.
  BoundingBox<Point> m_box;

 private:
  static void vertexCallback(void* vertexData, void* polygonData);
  static void combineCallback(double* coordinates, void** vertexData, float* weights, void** out,
                              void* polygonData);
  static void errorCallback(unsigned int) {}
  static void edgeFlagCallback(unsigned char) {}

  GLUtesselator* m_tessellator;
  std::deque<Point> m_vertices;  // those fed and those made; the tessellator keeps their addresses
  Point m_corners[3];
  unsigned int m_numVertices = 0;
};

/// Sums the areas of the triangles of one poly line.
class SHAPEKERNEL_EXPORT PolygonTessellator : public GluTriangulator {
 public:
  explicit PolygonTessellator(PolyLine const& polyLine) { addContour(polyLine); }

  double area() const { return m_area; }

 private:
  /// Moves a corner (x, y, 0) to where the area is to be measured.
  virtual void mapVertex(Point&) {}

  void addTriangle(Point (&corners)[3]) override;

  double m_area = 0;
};

/// Collects the triangles of several poly lines, outer boundaries and holes.
class SHAPEKERNEL_EXPORT Polygon3DTessellator : public GluTriangulator {
 public:
  explicit Polygon3DTessellator(Array<PolyLine*> const& polyLines) {
    for (PolyLine const* line : polyLines) addContour(*line);
  }

  /// Three corners for each triangle.
  Array<Point> const& meshPoints() const { return m_meshPoints; }

 private:
  void addTriangle(Point (&corners)[3]) override;

  Array<Point> m_meshPoints;
};

}  // namespace pxg::geometry
