// The Delaunay triangulation of points in a plane. Segments can be given that must become edges,
// and points that mark holes.
//
//   DelaunayMesh mesh;
//   for (Vec2<double> const& point : points) mesh.addVertex(point);
//   mesh.addSegment(0, 1);
//   mesh.delaunay();
//   for (auto it = mesh.triangleStart(); !it.stop(); ++it) mesh.getVertices(*it, a, b, c);
//
// Triangles, segments and vertices are records that refer to each other by address. A reference to
// a triangle or segment also tells which of its edges is meant. This information is in the lowest
// two bits of the address, which are always 0 in the address of a record. The classes Triangle and
// Segment hold a reference with address and edge separated, and have functions that step to
// neighbouring edges. They are called handles.

#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/spatial/record_pool.h"

namespace pxg::geometry {

using math::Vec2;

/// A triangulation with its input. Only one thread may use it at a time. To triangulate many sets
/// of points, reset and reuse one mesh: this soon needs no new memory. Pointers to vertices are
/// valid until the next reset, those to triangles and segments only until the next call of
/// delaunay().
class SHAPEKERNEL_EXPORT DelaunayMesh {
 public:
  using MemoryPool = RecordPool;
  class Triangle;
  class Segment;
  class VertexIterator;
  class RecordIterator;
  using TriangleIterator = RecordIterator;
  using SegmentIterator = RecordIterator;

  /// The next and the previous of three corners or edges: (i + 1) % 3 and (i + 2) % 3.
  static constexpr int m_plus1mod3[3] = {1, 2, 0};
  static constexpr int m_minus1mod3[3] = {2, 0, 1};

  DelaunayMesh();
  ~DelaunayMesh();
  DelaunayMesh(DelaunayMesh const&) = delete;
  DelaunayMesh& operator=(DelaunayMesh const&) = delete;

  /// Removes all input and results. Keeps the memory.
  void reset();

  // Functions for the input. Vertices are numbered 0, 1, 2, ... in the order in which they are
  // added.

  unsigned int addVertex(Vec2<double> const& p);
  unsigned int addVertex(double const& u, double const& v) { return addVertex(Vec2<double>(u, v)); }
  /// Leaves the vertex i out of the triangulation, together with all segments that end at it.
  void removeVertex(unsigned int i);
  void addSegment(Vec2<unsigned int> const& ends) { m_inputSegments.push_back(ends); }
  void addSegment(unsigned int a, unsigned int b) { addSegment(Vec2<unsigned int>(a, b)); }
  /// Marks a hole that contains the point p. delaunay() removes the triangles around p, up to the
  /// nearest segments. If there is at least one hole, delaunay() also removes triangles from the
  /// outline of the triangulation inwards, up to the nearest segments.
  void addHole(Vec2<double> const& p) { m_holes.push_back(p); }
  void addHole(double const& u, double const& v) { addHole(Vec2<double>(u, v)); }

  /// Computes the triangulation as if the plane were stretched by the two factors. The coordinates
  /// of the vertices stay as they are. Points on one line give no triangles.
  ///
  /// With fewer than three vertices that have finite coordinates, nothing is triangulated, and all
  /// vertices keep their numbers. Otherwise, a vertex is dropped when an earlier one has the same
  /// position, when a coordinate is infinite or NaN, or when all triangles around it have been
  /// removed because of holes. A vertex is added wherever two segments cross. Afterwards, the
  /// remaining vertices are numbered 0, 1, 2, ... again, in the same order as before.
  void delaunay(double scaleX, double scaleY);
  void delaunay() { delaunay(1, 1); }

  // Functions for the result.

  unsigned int numVertices() const;
  unsigned int numTriangles() const;
  /// Returns the number of edges that lie on segments.
  unsigned int numSegments() const;

  VertexIterator vertexStart();
  TriangleIterator triangleStart();
  SegmentIterator segmentStart();

  /// Returns the address of a vertex, where its x and y are stored. Returns null when i is too
  /// large. The index i counts all vertices that were added, including dropped ones. So it can be
  /// higher than the number that getVertexIdx returns.
  double* getVertex(int i) const;
  /// Returns the number of a vertex. After delaunay(), the numbers don't count dropped vertices.
  unsigned int getVertexIdx(double const* vertex) const;
  /// Returns the numbers of a triangle's origin, destination and apex, which run counterclockwise.
  void getVertices(Triangle const& t, unsigned int& a, unsigned int& b, unsigned int& c) const;

 private:
  struct Vertex;
  struct Point;
  struct Hull;
  struct Ends;
  struct CavityEdge;
  struct Link;
  struct Workspace;
  class DirectionSearch;

  template <typename Handle, std::uintptr_t ORIENTATION_BITS>
  class Reference;

  // Defined in delaunay_mesh.cpp:
  void collectPoints(Vec2<double> const& scale);
  void dropVertex(Vertex& vertex, Vertex* survivor);
  Triangle createTriangle(double* origin, double* destination, double* apex);
  void removeTriangle(double*** record);
  void removeSegment(double*** record);
  void resetPlaceholders();
  void finishRecords();
  void numberVertices();

  // Defined in delaunay_build.cpp:
  void triangulatePoints();
  Hull triangulate(Point* points, std::size_t size, int axis, bool isSorted);
  Hull triangulateFew(Point* points, std::size_t size);
  Hull mergeHulls(Hull const& lower, Hull const& upper, int axis);
  void fillGap(Triangle base, Triangle leftRing, Triangle rightRing);
  void removeHullTriangles(Triangle const& start);

  // Defined in delaunay_segments.cpp:
  void linkCorners(Triangle const& t);
  void linkPoints();
  void insertInputSegments();
  void insertInputSegment(double* a, double* b);
  double* connect(double* from, double* to);
  double* digCavity(Triangle t, double* from, double* to);
  void findTwins(std::vector<CavityEdge>& border);
  Triangle fillCavity(double* start, std::vector<CavityEdge>& border);
  double* intersectSegments(Triangle const& edge, double const* from, double const* to);
  void splitEdge(Triangle const& edge, double* vertex);
  void insertSegment(Triangle const& edge);
  void restoreDelaunay();

  // Defined in delaunay_holes.cpp:
  void createHoles();
  bool findTriangle(double const* p, Triangle& t) const;

  MemoryPool m_vertices, m_triangles, m_segments;
  BoundingBox<Vec2<double>> m_boundingBox;
  unsigned int m_deadVertices = 0;
  std::vector<Vec2<unsigned int>> m_inputSegments;
  std::vector<Vec2<double>> m_holes;

  // Placeholders that stand for a missing triangle or segment, so that references between records
  // are never null. An edge of the outline refers to m_invalidTriangle as its neighbour. An edge
  // that lies on no segment refers to m_invalidSegment.
  double** m_invalidTriangle[9];
  double** m_invalidSegment[8];
  double** noTriangle() const {
    return reinterpret_cast<double**>(const_cast<double***>(m_invalidTriangle));
  }
  double** noSegment() const {
    return reinterpret_cast<double**>(const_cast<double***>(m_invalidSegment));
  }

  std::unique_ptr<Workspace> m_work;
};

/// The common part of the handles Triangle and Segment: the address of a record, and the edge or
/// direction that is meant (orientation). encode() packs both into one word.
template <typename Handle, std::uintptr_t ORIENTATION_BITS>
class DelaunayMesh::Reference {
 public:
  int orientation() const { return m_orientation; }
  void setOrientation(int orientation) { m_orientation = orientation; }

  double** encode() const {
    return reinterpret_cast<double**>(reinterpret_cast<std::uintptr_t>(m_record) |
                                      static_cast<std::uintptr_t>(m_orientation));
  }
  void decode(double** encoded) {
    auto const bits = reinterpret_cast<std::uintptr_t>(encoded);
    m_record = reinterpret_cast<double***>(bits & ~std::uintptr_t{3});
    m_orientation = static_cast<int>(bits & ORIENTATION_BITS);
  }

  /// Makes two records neighbours of each other. Triangles are joined across the edges that their
  /// handles name, segments at the origins of their handles.
  void bond(Handle const& other) const {
    m_record[m_orientation] = other.encode();
    other.m_record[other.m_orientation] = encode();
  }

  bool operator==(Reference const&) const = default;

 protected:
  explicit Reference(double*** record = nullptr) : m_record(record) {}

  double* vertex(int word) const { return reinterpret_cast<double*>(m_record[word]); }
  void setVertex(int word, double* vertex) { m_record[word] = reinterpret_cast<double**>(vertex); }

  double*** m_record;
  int m_orientation = 0;
};

/// A triangle and one of its edges. The edge leads from the origin to the destination with the
/// triangle on its left. The apex is the corner opposite to the edge.
///
/// Words 0 to 2 of the record refer to the neighbours, 3 to 5 to the corners, 6 to 8 to the
/// segments on the edges. Where the finished triangulation has no neighbour, the record refers to a
/// placeholder: a triangle whose corners are null.
class DelaunayMesh::Triangle : public Reference<Triangle, 3> {
 public:
  Triangle() = default;
  /// Makes a handle from the record that an iterator gives.
  Triangle(double*** record) : Reference(record) {}
  explicit Triangle(double** encoded) { decode(encoded); }
  Triangle& operator=(double** encoded) { return decode(encoded), *this; }

  double*** trianglePtr() const { return m_record; }
  void setTrianglePtr(double*** record) { m_record = record; }

  double* origin() const { return vertex(3 + m_plus1mod3[m_orientation]); }
  double* destination() const { return vertex(3 + m_minus1mod3[m_orientation]); }
  double* apex() const { return vertex(3 + m_orientation); }
  void setOrigin(double* vertex) { setVertex(3 + m_plus1mod3[m_orientation], vertex); }
  void setDestination(double* vertex) { setVertex(3 + m_minus1mod3[m_orientation], vertex); }
  void setApex(double* vertex) { setVertex(3 + m_orientation, vertex); }

  // Functions that step to another edge. Without a parameter they change this handle; with a
  // parameter they store the result there.

  void nextEdge() { m_orientation = m_plus1mod3[m_orientation]; }
  void prevEdge() { m_orientation = m_minus1mod3[m_orientation]; }
  /// Steps to the same edge in the triangle on its other side.
  void reverseEdge() { decode(m_record[m_orientation]); }
  /// Both functions step to the next edge with the same origin, counterclockwise or clockwise.
  void rotateOrgCCW() { prevEdge(), reverseEdge(); }
  void rotateOrgCW() { reverseEdge(), nextEdge(); }

  void nextEdge(Triangle& t) const { (t = *this).nextEdge(); }
  void prevEdge(Triangle& t) const { (t = *this).prevEdge(); }
  void reverseEdge(Triangle& t) const { (t = *this).reverseEdge(); }
  void rotateOrgCCW(Triangle& t) const { (t = *this).rotateOrgCCW(); }
  void rotateOrgCW(Triangle& t) const { (t = *this).rotateOrgCW(); }

  void unbond(DelaunayMesh const& mesh) { m_record[m_orientation] = mesh.noTriangle(); }

  /// pivotSegment sets s to the segment on this edge. bondSegment puts the segment s on this edge.
  /// unbondSegment removes the triangle's reference to the segment on this edge.
  inline void pivotSegment(Segment& s) const;
  inline void bondSegment(Segment const& s) const;
  void unbondSegment(DelaunayMesh const& mesh) { m_record[6 + m_orientation] = mesh.noSegment(); }

  /// Tells whether the triangle is marked as part of a hole. The mark is lost when the triangle's
  /// first edge gets another segment, because both are stored in the same word.
  bool holeFlag() const { return reinterpret_cast<std::uintptr_t>(m_record[6]) & 2; }
  void setHoleFlag(bool isHole) {
    auto const bits = reinterpret_cast<std::uintptr_t>(m_record[6]) & ~std::uintptr_t{2};
    m_record[6] = reinterpret_cast<double**>(bits | (isHole ? 2 : 0));
  }
};

/// A piece of an input segment: the part that lies on one edge of the triangulation. The handle
/// also tells in which of the two directions the piece is meant.
///
/// Words 2 and 3 of the record refer to the ends of the piece, words 6 and 7 to the triangles on
/// its sides. The other words are meant for the whole input segment, but the triangulation stores
/// each piece as if it were a whole input segment. So words 0 and 1, for the pieces before and
/// after this one, always mean "none". Words 4 and 5, for the ends of the input segment, refer to
/// the ends of the piece.
class DelaunayMesh::Segment : public Reference<Segment, 1> {
 public:
  Segment() = default;
  /// Makes a handle from the record that an iterator gives.
  Segment(double*** record) : Reference(record) {}
  explicit Segment(double** encoded) { decode(encoded); }
  Segment& operator=(double** encoded) { return decode(encoded), *this; }

  double*** segmentPtr() const { return m_record; }
  void setSegmentPtr(double*** record) { m_record = record; }

  double* origin() const { return vertex(2 + m_orientation); }
  double* destination() const { return vertex(3 - m_orientation); }
  double* parentOrigin() const { return vertex(4 + m_orientation); }
  double* parentDestination() const { return vertex(5 - m_orientation); }
  void setOrigin(double* vertex) { setVertex(2 + m_orientation, vertex); }
  void setDestination(double* vertex) { setVertex(3 - m_orientation, vertex); }
  void setParentOrigin(double* vertex) { setVertex(4 + m_orientation, vertex); }
  void setParentDestination(double* vertex) { setVertex(5 - m_orientation, vertex); }

  void points(double*& a, double*& b) const { a = origin(), b = destination(); }
  void parentPoints(double*& a, double*& b) const { a = parentOrigin(), b = parentDestination(); }
  void setPoints(double* a, double* b) { setOrigin(a), setDestination(b); }
  void setParentPoints(double* a, double* b) { setParentOrigin(a), setParentDestination(b); }

  // Functions that step to another piece of the same input segment, or reverse the direction.
  // Without a parameter they change this handle; with a parameter they store the result there.

  /// Steps to the piece of the input segment that continues this one beyond its origin.
  void pivot() { decode(m_record[m_orientation]); }
  /// Steps to the piece of the input segment that continues this one beyond its destination.
  void reverse() { decode(m_record[1 - m_orientation]); }
  /// Reverses the direction: origin and destination are exchanged.
  void reverseEdge() { m_orientation = 1 - m_orientation; }

  void pivot(Segment& s) const { (s = *this).pivot(); }
  void reverse(Segment& s) const { (s = *this).reverse(); }
  void reverseEdge(Segment& s) const { (s = *this).reverseEdge(); }

  void unbond(DelaunayMesh const& mesh) { m_record[m_orientation] = mesh.noSegment(); }
  void unbondTriangle(DelaunayMesh const& mesh) { m_record[6 + m_orientation] = mesh.noTriangle(); }
};

inline void DelaunayMesh::Triangle::pivotSegment(Segment& s) const {
  s.decode(m_record[6 + m_orientation]);
}

inline void DelaunayMesh::Triangle::bondSegment(Segment const& s) const {
  m_record[6 + m_orientation] = s.encode();
  s.segmentPtr()[6 + s.orientation()] = encode();
}

/// Iterates over all triangles or all segments. It gives records, which convert to Triangle or
/// Segment.
class DelaunayMesh::RecordIterator {
 public:
  double*** operator*() const { return static_cast<double***>(*m_record); }
  RecordIterator& operator++() {
    ++m_record;
    skipDeadRecords();
    return *this;
  }
  bool stop() const { return m_record.stop(); }

 private:
  friend class DelaunayMesh;
  explicit RecordIterator(MemoryPool const& pool) : m_record(pool) { skipDeadRecords(); }
  void skipDeadRecords() {
    while (!stop() && !(**this)[1]) ++m_record;
  }

  MemoryPool::Iterator m_record;
};

/// Iterates over all vertices that have not been dropped.
class SHAPEKERNEL_EXPORT DelaunayMesh::VertexIterator {
 public:
  double* operator*() const { return static_cast<double*>(*m_vertex); }
  VertexIterator& operator++() {
    ++m_vertex;
    skipDeadVertices();
    return *this;
  }
  bool stop() const { return m_vertex.stop(); }

 private:
  friend class DelaunayMesh;
  explicit VertexIterator(MemoryPool const& pool) : m_vertex(pool) { skipDeadVertices(); }
  void skipDeadVertices();

  MemoryPool::Iterator m_vertex;
};

}  // namespace pxg::geometry
