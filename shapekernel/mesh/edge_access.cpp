// Access to the points, attributes and neighbour of an edge, and to the corners of a triangle.
//
// These operations are made for callers that look at single elements. Many of them call each other,
// so that a derived class that overrides one of them changes the others, too.

#include <limits>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

namespace {

constexpr double EPS = std::numeric_limits<float>::epsilon();

}  // namespace

unsigned int RawMesh::nextEdge(unsigned int edge) const { return edge::next(edge); }
unsigned int RawMesh::prevEdge(unsigned int edge) const { return edge::prev(edge); }
unsigned int RawMesh::triangleFromEdge(unsigned int edge) const { return edge::triangle(edge); }
void RawMesh::triangleEdgeIDs(unsigned int triangle, unsigned int& e0, unsigned int& e1,
                              unsigned int& e2) const {
  e0 = 3 * triangle;
  e1 = e0 + 1;
  e2 = e0 + 2;
}

unsigned int const& RawMesh::edgeStart(unsigned int edge) const {
  return m_triangles->components()[edge];
}
unsigned int const& RawMesh::edgeEnd(unsigned int edge) const { return edgeStart(nextEdge(edge)); }
void RawMesh::setEdgeStart(unsigned int edge, unsigned int point) {
  m_triangles->components()[edge] = point;
}
void RawMesh::setEdgeEnd(unsigned int edge, unsigned int point) {
  setEdgeStart(nextEdge(edge), point);
}

Vec3<float> const& RawMesh::edgeStartPoint(unsigned int edge) const {
  return point(edgeStart(edge));
}
Vec3<float> const& RawMesh::edgeEndPoint(unsigned int edge) const { return point(edgeEnd(edge)); }
void RawMesh::edgePoints(unsigned int edge, Vec3<float>& start, Vec3<float>& end) const {
  start = edgeStartPoint(edge);
  end = edgeEndPoint(edge);
}
Vec3<float> RawMesh::edgeVector(unsigned int const& edge) const {
  return edgeEndPoint(edge) - edgeStartPoint(edge);
}
Vec3<float> RawMesh::reverseEdgeVector(unsigned int const& edge) const {
  return edgeStartPoint(edge) - edgeEndPoint(edge);
}
Vec3<float> RawMesh::edgeMidPoint(unsigned int edge) const {
  return (edgeStartPoint(edge) + edgeEndPoint(edge)) * 0.5f;
}

unsigned int const& RawMesh::edgeStartNormalId(unsigned int edge) const {
  return m_normalIndices->components()[edge];
}
unsigned int const& RawMesh::edgeEndNormalId(unsigned int edge) const {
  return edgeStartNormalId(nextEdge(edge));
}
Vec3<float> const& RawMesh::edgeStartNormal(unsigned int edge) const {
  return normal(edgeStartNormalId(edge));
}
Vec3<float> const& RawMesh::edgeEndNormal(unsigned int edge) const {
  return normal(edgeEndNormalId(edge));
}

unsigned int const& RawMesh::edgeStartTexCoordId(unsigned int edge, unsigned int set) const {
  return m_texCoordSets[set].indices->components()[edge];
}
unsigned int const& RawMesh::edgeEndTexCoordId(unsigned int edge, unsigned int set) const {
  return edgeStartTexCoordId(nextEdge(edge), set);
}
void RawMesh::setEdgeStartTexCoordId(unsigned int edge, unsigned int texCoord, unsigned int set) {
  m_texCoordSets[set].indices->components()[edge] = texCoord;
}
void RawMesh::setEdgeEndTexCoordId(unsigned int edge, unsigned int texCoord, unsigned int set) {
  setEdgeStartTexCoordId(nextEdge(edge), texCoord, set);
}
Vec2<float> const& RawMesh::edgeStartTexCoord(unsigned int edge, unsigned int set) const {
  return texCoord(edgeStartTexCoordId(edge, set), set);
}
Vec2<float> const& RawMesh::edgeEndTexCoord(unsigned int edge, unsigned int set) const {
  return texCoord(edgeEndTexCoordId(edge, set), set);
}

unsigned int const& RawMesh::edgeStartColorId(unsigned int edge, unsigned int set) const {
  return m_colorSets[set].indices->components()[edge];
}
unsigned int const& RawMesh::edgeEndColorId(unsigned int edge, unsigned int set) const {
  return edgeStartColorId(nextEdge(edge), set);
}
Vec4<float> const& RawMesh::edgeStartColor(unsigned int edge, unsigned int set) const {
  return color(edgeStartColorId(edge, set), set);
}
Vec4<float> const& RawMesh::edgeEndColor(unsigned int edge, unsigned int set) const {
  return color(edgeEndColorId(edge, set), set);
}

unsigned int const& RawMesh::edgeStartTangentSpaceId(unsigned int edge) const {
  return m_tangentSpaceIndices->components()[edge];
}
unsigned int const& RawMesh::edgeEndTangentSpaceId(unsigned int edge) const {
  return edgeStartTangentSpaceId(nextEdge(edge));
}
Vec3<float> const& RawMesh::edgeStartTangent(unsigned int edge) const {
  return tangent(edgeStartTangentSpaceId(edge));
}
Vec3<float> const& RawMesh::edgeEndTangent(unsigned int edge) const {
  return tangent(edgeEndTangentSpaceId(edge));
}
Vec3<float> const& RawMesh::edgeStartBinormal(unsigned int edge) const {
  return binormal(edgeStartTangentSpaceId(edge));
}
Vec3<float> const& RawMesh::edgeEndBinormal(unsigned int edge) const {
  return binormal(edgeEndTangentSpaceId(edge));
}

Vec3<unsigned int> const& RawMesh::triangleNormalIndices(unsigned int triangle) const {
  return hasExplicitNormalIndices() ? normalTriIndices(triangle) : this->triangle(triangle);
}
Vec3<unsigned int> const& RawMesh::triangleTexCoordIndices(unsigned int triangle,
                                                           unsigned int set) const {
  return hasExplicitTexCoordIndices(set) ? texCoordTriIndices(triangle, set)
                                         : this->triangle(triangle);
}
Vec3<unsigned int> const& RawMesh::triangleColorIndices(unsigned int triangle,
                                                        unsigned int set) const {
  return hasExplicitColorIndices(set) ? colorTriIndices(triangle, set) : this->triangle(triangle);
}
Vec3<unsigned int> const& RawMesh::triangleTangentSpaceIndices(unsigned int triangle) const {
  return hasExplicitTangentSpaceIndices(m_tangentSpaceTexCoordSet)
             ? tangentSpaceTriIndices(triangle)
             : this->triangle(triangle);
}

void RawMesh::trianglePoints(unsigned int triangle, Vec3<float>& point0, Vec3<float>& point1,
                             Vec3<float>& point2) const {
  Vec3<unsigned int> const& ids = this->triangle(triangle);
  point0 = point(ids.x);
  point1 = point(ids.y);
  point2 = point(ids.z);
}
void RawMesh::triangleNormals(unsigned int triangle, Vec3<float>& normal0, Vec3<float>& normal1,
                              Vec3<float>& normal2) const {
  Vec3<unsigned int> const& ids = triangleNormalIndices(triangle);
  normal0 = normal(ids.x);
  normal1 = normal(ids.y);
  normal2 = normal(ids.z);
}
void RawMesh::triangleTexCoords(unsigned int triangle, Vec2<float>& uv0, Vec2<float>& uv1,
                                Vec2<float>& uv2, unsigned int set) const {
  Vec3<unsigned int> const& ids = triangleTexCoordIndices(triangle, set);
  uv0 = texCoord(ids.x, set);
  uv1 = texCoord(ids.y, set);
  uv2 = texCoord(ids.z, set);
}
void RawMesh::triangleColors(unsigned int triangle, Vec4<float>& c0, Vec4<float>& c1,
                             Vec4<float>& c2, unsigned int set) const {
  Vec3<unsigned int> const& ids = triangleColorIndices(triangle, set);
  c0 = color(ids.x, set);
  c1 = color(ids.y, set);
  c2 = color(ids.z, set);
}
void RawMesh::triangleTangentSpaces(unsigned int triangle, Vec3<float>& t0, Vec3<float>& t1,
                                    Vec3<float>& t2, Vec3<float>& b0, Vec3<float>& b1,
                                    Vec3<float>& b2) const {
  Vec3<unsigned int> const& ids = triangleTangentSpaceIndices(triangle);
  t0 = tangent(ids.x);
  t1 = tangent(ids.y);
  t2 = tangent(ids.z);
  b0 = binormal(ids.x);
  b1 = binormal(ids.y);
  b2 = binormal(ids.z);
}

Vec3<float> RawMesh::triangleCenter(Vec3<unsigned int> const& corners) const {
  return (point(corners.y) + point(corners.x) + point(corners.z)) / 3;
}
Vec3<float> RawMesh::triangleCenter(unsigned int triangle) const {
  return triangleCenter(this->triangle(triangle));
}
Vec3<float> RawMesh::triangleNormal(Vec3<unsigned int> const& corners, bool normalize) const {
  Vec3<float> const &a = point(corners.x), &b = point(corners.y), &c = point(corners.z);
  return normalize ? Vec3<float>(unitNormal(a, b, c, EPS)) : (b - a).cross(c - a);
}
Vec3<float> RawMesh::triangleNormal(unsigned int triangle, bool normalize) const {
  return triangleNormal(this->triangle(triangle), normalize);
}
bool RawMesh::degeneratedTriangle(unsigned int triangle) const {
  return degeneratedTriangle(this->triangle(triangle));
}
bool RawMesh::singularityTriangle(unsigned int triangle) const {
  return singularityTriangle(this->triangle(triangle));
}

unsigned int const& RawMesh::neighbor(unsigned int edge) const {
  return m_edgeNeighbors->components()[edge];
}
void RawMesh::setEdgeNeighbor(unsigned int edge, unsigned int neighbor, Triples* neighbors) {
  neighbors->components()[edge] = neighbor;
}
bool RawMesh::regularNeighbor(unsigned int neighbor) const { return isRegularNeighbor(neighbor); }
bool RawMesh::boundaryNeighbor(unsigned int neighbor) const { return isBoundaryNeighbor(neighbor); }
bool RawMesh::nonmanifoldNeighbor(unsigned int neighbor, bool degeneratedToo) const {
  return isNonmanifoldNeighbor(neighbor, degeneratedToo);
}
bool RawMesh::degeneratedNeighbor(unsigned int neighbor) const {
  return isDegeneratedNeighbor(neighbor);
}
bool RawMesh::regularEdge(unsigned int edge) const { return isRegularNeighbor(neighbor(edge)); }
bool RawMesh::boundaryEdge(unsigned int edge) const { return isBoundaryNeighbor(neighbor(edge)); }
bool RawMesh::nonmanifoldEdge(unsigned int edge, bool degeneratedToo) const {
  return isNonmanifoldNeighbor(neighbor(edge), degeneratedToo);
}
bool RawMesh::degeneratedEdge(unsigned int edge) const {
  return isDegeneratedNeighbor(neighbor(edge));
}

unsigned int RawMesh::findEdge(unsigned int const& start, unsigned int const& end) const {
  unsigned int found = NO_ID;
  topology().anyEdgeBetween(start, end, [&](unsigned int e) {
    found = e;
    return true;
  });
  return found;
}

void RawMesh::findEdges(Array<unsigned int>& edges, unsigned int const& start,
                        unsigned int const& end) const {
  findEdges(edges, start, end, m_triangles, m_backRefs);
}

void RawMesh::findEdges(Array<unsigned int>& edges, unsigned int const& start,
                        unsigned int const& end, Triples const* triangles,
                        EdgeLists const* backRefs) {
  edges.clear();
  Topology(triangles, backRefs).anyEdgeBetween(start, end, [&](unsigned int e) {
    edges.push_back(e);
    return false;
  });
}

}  // namespace pxg::geometry
