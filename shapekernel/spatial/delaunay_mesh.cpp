// Manages the records of a triangulation, takes the input, and calls the steps of the work in
// order.

#include "shapekernel/spatial/delaunay_mesh.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/spatial/delaunay_workspace.h"

namespace pxg::geometry {

DelaunayMesh::DelaunayMesh()
    : m_vertices(sizeof(Vertex), 4092, alignof(Vertex)),
      m_triangles(sizeof(m_invalidTriangle), 4092, alignof(double**)),
      m_segments(sizeof(m_invalidSegment), 508, alignof(double**)),
      m_work(std::make_unique<Workspace>()) {
  resetPlaceholders();
}

DelaunayMesh::~DelaunayMesh() = default;

void DelaunayMesh::reset() {
  m_vertices.reset();
  m_triangles.reset();
  m_segments.reset();
  m_boundingBox = {};
  m_deadVertices = 0;
  m_inputSegments.clear();
  m_holes.clear();
}

unsigned int DelaunayMesh::addVertex(Vec2<double> const& p) {
  unsigned int const number = numVertices();
  auto& vertex = *static_cast<Vertex*>(m_vertices.allocItem());
  vertex = {p.x, p.y, static_cast<int>(number), 0, {nullptr}};
  m_boundingBox.extend(p);
  return number;
}

void DelaunayMesh::removeVertex(unsigned int i) {
  auto* const vertex = static_cast<Vertex*>(m_vertices.item(i));
  if (vertex && !vertex->isDropped()) dropVertex(*vertex, nullptr);
}

void DelaunayMesh::dropVertex(Vertex& vertex, Vertex* survivor) {
  vertex.type = -1;
  vertex.survivor = survivor;
  ++m_deadVertices;
}

void DelaunayMesh::delaunay(double scaleX, double scaleY) {
  m_triangles.reset();
  m_segments.reset();
  collectPoints({scaleX, scaleY});
  if (numVertices() < 3) return;
  triangulatePoints();
  if (numTriangles() > 0 && !(m_inputSegments.empty() && m_holes.empty())) {
    linkPoints();
    insertInputSegments();
    if (!m_holes.empty()) createHoles();
  }
  finishRecords();
  numberVertices();
}

/// Copies the vertices into the points on which the triangulation works. Multiplies them by a power
/// of two, so that the largest coordinate is between 1 and 2, whatever the unit. Coordinates that
/// are below 2^-100 then become 0. This keeps all points within the range in which the predicates
/// are exact.
void DelaunayMesh::collectPoints(Vec2<double> const& scale) {
  std::vector<Point>& points = m_work->points;
  points.clear();
  m_work->crossings.reset();
  m_work->suspects.clear();
  double largest = 0;
  for (VertexIterator it = vertexStart(); !it.stop(); ++it) {
    auto& vertex = *reinterpret_cast<Vertex*>(*it);
    double const x = vertex.x * scale.x, y = vertex.y * scale.y;
    double const size = std::max(std::abs(x), std::abs(y));
    if (!std::isfinite(x) || !std::isfinite(y)) {
      dropVertex(vertex, nullptr);
      continue;
    }
    largest = std::max(largest, size);
    points.push_back({x, y, &vertex, nullptr});
  }
  double const factor = largest > 0 ? std::scalbn(1.0, -std::max(std::ilogb(largest), -1000)) : 1;
  m_work->scale = scale * factor;
  auto const scaled = [&](double x) { return std::abs(x * factor) < 0x1p-100 ? 0 : x * factor; };
  for (Point& point : points) {
    point.x = scaled(point.x);
    point.y = scaled(point.y);
  }
}

DelaunayMesh::Triangle DelaunayMesh::createTriangle(double* origin, double* destination,
                                                    double* apex) {
  auto* const record = static_cast<double***>(m_triangles.allocItem());
  // Stores the placeholders for missing neighbours and segments one by one. Copying
  // m_invalidTriangle would be wrong: it can refer to real triangles, because bond() also writes
  // into placeholders.
  std::fill_n(record, 3, noTriangle());
  std::fill_n(record + 6, 3, noSegment());
  Triangle t = record;
  t.setOrigin(origin);
  t.setDestination(destination);
  t.setApex(apex);
  return t;
}

void DelaunayMesh::removeTriangle(double*** record) {
  record[1] = record[3] = nullptr;
  m_triangles.freeItem(record);
}

void DelaunayMesh::removeSegment(double*** record) {
  record[1] = record[2] = nullptr;
  m_segments.freeItem(record);
}

void DelaunayMesh::resetPlaceholders() {
  std::fill_n(m_invalidTriangle, 3, noTriangle());
  std::fill_n(m_invalidTriangle + 3, 3, nullptr);
  std::fill_n(m_invalidTriangle + 6, 3, noSegment());
  std::fill_n(m_invalidSegment, 2, noSegment());
  std::fill_n(m_invalidSegment + 2, 4, nullptr);
  std::fill_n(m_invalidSegment + 6, 2, noTriangle());
}

/// Makes all triangles and segments refer to vertices. Until then they refer to points: the scaled
/// copies of the vertices on which the triangulation works. Also stores in each segment the
/// triangles beside it.
void DelaunayMesh::finishRecords() {
  resetPlaceholders();
  auto const refersToVertex = [](double**& word) {
    word = reinterpret_cast<double**>(Point::of(reinterpret_cast<double*>(word))->vertex);
  };
  for (SegmentIterator it = segmentStart(); !it.stop(); ++it) {
    std::for_each_n(*it + 2, 4, refersToVertex);
  }
  for (TriangleIterator it = triangleStart(); !it.stop(); ++it) {
    std::for_each_n(*it + 3, 3, refersToVertex);
    forEachEdge(*it, [](Triangle const& edge) {
      if (isOnSegment(edge)) edge.bondSegment(Segment(segmentWord(edge)));
    });
  }
}

void DelaunayMesh::numberVertices() {
  int number = 0;
  for (VertexIterator it = vertexStart(); !it.stop(); ++it) {
    reinterpret_cast<Vertex*>(*it)->number = number++;
  }
}

unsigned int DelaunayMesh::numVertices() const {
  return static_cast<unsigned int>(m_vertices.items()) - m_deadVertices;
}

unsigned int DelaunayMesh::numTriangles() const {
  return static_cast<unsigned int>(m_triangles.items());
}

unsigned int DelaunayMesh::numSegments() const {
  return static_cast<unsigned int>(m_segments.items());
}

DelaunayMesh::VertexIterator DelaunayMesh::vertexStart() { return VertexIterator(m_vertices); }
DelaunayMesh::TriangleIterator DelaunayMesh::triangleStart() {
  return TriangleIterator(m_triangles);
}
DelaunayMesh::SegmentIterator DelaunayMesh::segmentStart() { return SegmentIterator(m_segments); }

void DelaunayMesh::VertexIterator::skipDeadVertices() {
  while (!stop() && static_cast<Vertex*>(*m_vertex)->isDropped()) ++m_vertex;
}

double* DelaunayMesh::getVertex(int i) const {
  return static_cast<double*>(m_vertices.item(static_cast<std::size_t>(i)));
}

unsigned int DelaunayMesh::getVertexIdx(double const* vertex) const {
  return static_cast<unsigned int>(reinterpret_cast<Vertex const*>(vertex)->number);
}

void DelaunayMesh::getVertices(Triangle const& t, unsigned int& a, unsigned int& b,
                               unsigned int& c) const {
  a = getVertexIdx(t.origin());
  b = getVertexIdx(t.destination());
  c = getVertexIdx(t.apex());
}

}  // namespace pxg::geometry
