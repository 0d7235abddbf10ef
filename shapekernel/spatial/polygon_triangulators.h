// Triangulates closed poly lines with the tessellator of the GL utility library (GLU).
//
// A region is filled when the contours wind around it a positive number of times. The tessellator
// finds the plane of the contours itself. It chooses the direction of the plane's normal so that
// the contours enclose a positive total area. Therefore, a single contour is filled whether it runs
// clockwise or counterclockwise.

#pragma once

#include <deque>

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/spatial/indexed_poly_line.h"

class GLUtesselator;

namespace pxg::geometry {

/// The base class of the two triangulators below. They pass the contours to the tessellator in
/// their constructors and receive the triangles during startTessellation.
class SHAPEKERNEL_EXPORT GluTriangulator {
 public:
  using Point = math::Vec3<double>;
  using PolyLine = IndexedPolyLine<Array<Point>>;

  // Objects can't be copied, because the tessellator keeps their addresses.
  GluTriangulator(GluTriangulator const&) = delete;
  GluTriangulator& operator=(GluTriangulator const&) = delete;
  virtual ~GluTriangulator();

  /// Computes the triangles. Must be called only once. When the tessellator fails, triangles are
  /// missing; there is no error message.
  void startTessellation();

 protected:
  GluTriangulator();

  /// Adds a closed line as a contour. Leaves out the last point, which repeats the first one. Also
  /// leaves out points with an infinite or NaN coordinate, because they would make the tessellator
  /// crash.
  void addContour(PolyLine const& line);

  virtual void addTriangle(Point (&corners)[3]) = 0;

  /// The box of all points of the contours.
  BoundingBox<Point> m_box;

 private:
  static void vertexCallback(void* vertexData, void* polygonData);
  static void combineCallback(double* coordinates, void** vertexData, float* weights, void** out,
                              void* polygonData);
  static void errorCallback(unsigned int) {}
  static void edgeFlagCallback(unsigned char) {}

  GLUtesselator* m_tessellator;
  // m_vertices holds the points of the contours and the points that the tessellator has added. It
  // is a deque, because the tessellator keeps the addresses of the points.
  std::deque<Point> m_vertices;
  Point m_corners[3];
  unsigned int m_numVertices = 0;
};

/// Computes the area inside a poly line, as the sum of the areas of its triangles. The z
/// coordinates of the corners count as 0.
class SHAPEKERNEL_EXPORT PolygonTessellator : public GluTriangulator {
 public:
  explicit PolygonTessellator(PolyLine const& polyLine) { addContour(polyLine); }

  double area() const { return m_area; }

 protected:
  void addTriangle(Point (&corners)[3]) override;

 private:
  /// Moves a corner (x, y, 0) before the area of its triangle is computed. Derived classes can map
  /// it from a domain to the surface on which they want to measure.
  virtual void mapVertex(Point&) {}

  double m_area = 0;
};

/// Collects the triangles inside several poly lines, which can be outer boundaries and holes.
class SHAPEKERNEL_EXPORT Polygon3DTessellator : public GluTriangulator {
 public:
  explicit Polygon3DTessellator(Array<PolyLine*> const& polyLines) {
    for (PolyLine const* line : polyLines) addContour(*line);
  }

  /// Returns three points for each triangle.
  Array<Point> const& meshPoints() const { return m_meshPoints; }

 private:
  void addTriangle(Point (&corners)[3]) override;

  Array<Point> m_meshPoints;
};

}  // namespace pxg::geometry
