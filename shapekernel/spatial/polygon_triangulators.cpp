/*
 * Feeds closed lines to the GLU tessellator and turns the vertices it reports into triangles. The
 * base constructor opens a GLU polygon, the derived constructors add contours to it, and
 * startTessellation closes it, which makes GLU run the callbacks. These reach the object through
 * the polygon data pointer and hand each group of three vertices to addTriangle, which sums areas
 * or stores corners.
 */
#include "shapekernel/spatial/polygon_triangulators.h"

#include <GL/glu.h>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

GluTriangulator::GluTriangulator() : m_tessellator(gluNewTess()) {
  if (!m_tessellator) throw std::bad_alloc();
  auto const setCallback = [this](GLenum which, auto* callback) {
    gluTessCallback(m_tessellator, which, reinterpret_cast<_GLUfuncptr>(callback));
  };
  setCallback(GLU_TESS_VERTEX_DATA, &vertexCallback);
  setCallback(GLU_TESS_COMBINE_DATA, &combineCallback);
  setCallback(GLU_TESS_ERROR, &errorCallback);
  // When this callback is set, the tessellator gives single triangles, never fans or strips.
  setCallback(GLU_TESS_EDGE_FLAG, &edgeFlagCallback);
  // An outer line that winds once and a hole in the opposite direction give 1 - 1 = 0, so the hole
  // stays empty. In the same direction they give 2, and the hole is filled.
  gluTessProperty(m_tessellator, GLU_TESS_WINDING_RULE, GLU_TESS_WINDING_POSITIVE);
  gluTessBeginPolygon(m_tessellator, this);
}

GluTriangulator::~GluTriangulator() { gluDeleteTess(m_tessellator); }

void GluTriangulator::addContour(PolyLine const& line) {
  gluTessBeginContour(m_tessellator);
  // Written as i + 1 < size, because size() - 1 would wrap around for an empty line.
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    Point const& p = line[i];
    if (!isFinite(p)) continue;
    double* const vertex = &m_vertices.emplace_back(p).x;
    gluTessVertex(m_tessellator, vertex, vertex);
    m_box.extend(p);
  }
  gluTessEndContour(m_tessellator);
}

void GluTriangulator::startTessellation() { gluTessEndPolygon(m_tessellator); }

void GluTriangulator::vertexCallback(void* vertexData, void* polygonData) {
  auto& self = *static_cast<GluTriangulator*>(polygonData);
  double const* const coordinates = static_cast<double const*>(vertexData);
  // The fourth vertex has index 3 % 3 = 0, so it starts the next triangle by overwriting the first
  // corner.
  self.m_corners[self.m_numVertices % 3] = {coordinates[0], coordinates[1], coordinates[2]};
  if (++self.m_numVertices % 3 == 0) self.addTriangle(self.m_corners);
}

void GluTriangulator::combineCallback(double* coordinates, void**, float*, void** out,
                                      void* polygonData) {
  // The new point must outlive this call, because GLU passes its address to vertexCallback later.
  auto& vertices = static_cast<GluTriangulator*>(polygonData)->m_vertices;
  *out = &vertices.emplace_back(coordinates[0], coordinates[1], coordinates[2]).x;
}

void PolygonTessellator::addTriangle(Point (&corners)[3]) {
  for (Point& corner : corners) {
    if (!isFinite(corner)) return;
    corner.z = 0;
    mapVertex(corner);
  }
  double const area = math::triangleArea(corners[0], corners[1], corners[2]);
  if (std::isfinite(area)) m_area += area;
}

void Polygon3DTessellator::addTriangle(Point (&corners)[3]) {
  // Ignores triangles with a corner outside of the contours' box. Such corners come only from the
  // tessellator, which has added them at a wrong position.
  for (Point const& corner : corners) {
    if (!isFinite(corner) || !m_box.contains(corner)) return;
  }
  for (Point const& corner : corners) m_meshPoints.pushBack(corner);
}

}  // namespace pxg::geometry
