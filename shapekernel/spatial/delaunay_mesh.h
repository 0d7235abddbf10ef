// The Delaunay triangulation of points in a plane, with segments that become edges, and holes.
//
//   DelaunayMesh mesh;
//   for (Vec2<double> const& point : points) mesh.addVertex(point);
//   mesh.addSegment(0, 1);
//   mesh.delaunay();
//   for (auto it = mesh.triangleStart(); !it.stop(); ++it) mesh.getVertices(*it, a, b, c);
//
// Triangles, segments and vertices are records that refer to each other by address. A reference to
// a triangle or segment also tells the edge, in the lowest bits of the address, which records leave
// free. Taken apart it is a handle, and a handle walks.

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

/// For one thread at a time. A mesh that is reset for each set of points soon needs no new memory.
/// Pointers into it hold until the next reset.
class SHAPEKERNEL_EXPORT DelaunayMesh {
 public:
  using MemoryPool = RecordPool;
  class Triangle;
  class Segment;
  class VertexIterator;
  class RecordIterator;
  using TriangleIterator = RecordIterator;
  using SegmentIterator = RecordIterator;

  /// The next and the previous of three corners or edges.
  static constexpr int m_plus1mod3[3] = {1, 2, 0};
  static constexpr int m_minus1mod3[3] = {2, 0, 1};

  DelaunayMesh();
  ~DelaunayMesh();
  DelaunayMesh(DelaunayMesh const&) = delete;
  DelaunayMesh& operator=(DelaunayMesh const&) = delete;

  /// Back to an empty mesh that keeps its memory.
  void reset();

  // Input. Vertices are numbered 0, 1, 2, ... as they are added.

  unsigned int addVertex(Vec2<double> const& p);
  unsigned int addVertex(double const& u, double const& v) { return addVertex(Vec2<double>(u, v)); }
  /// Leaves a vertex out, together with its segments.
  void removeVertex(unsigned int i);
  void addSegment(Vec2<unsigned int> const& ends) { m_inputSegments.push_back(ends); }
  void addSegment(unsigned int a, unsigned int b) { addSegment(Vec2<unsigned int>(a, b)); }
  /// The mesh is cleared around the point, as far as the next segments. With at least one hole it
  /// is also cleared from its outline inwards.
  void addHole(Vec2<double> const& p) { m_holes.push_back(p); }
  void addHole(double const& u, double const& v) { addHole(Vec2<double>(u, v)); }

  /// Triangulates as if the plane were stretched by the factors; coordinates stay as they are.
  ///
  /// Vertices are dropped that lie where an earlier one does, in a hole, or nowhere, being no
  /// numbers. A vertex is added where segments cross. Those that are left are then numbered anew,
  /// in the same order. Points on one line give no triangle, and nothing happens to fewer than
  /// three.
  void delaunay(double scaleX, double scaleY);
  void delaunay() { delaunay(1, 1); }

  // Result.

  unsigned int numVertices() const;
  unsigned int numTriangles() const;
  /// Edges that lie on segments.
  unsigned int numSegments() const;

  VertexIterator vertexStart();
  TriangleIterator triangleStart();
  SegmentIterator segmentStart();

  /// Its x and y. By its place among all that were added, dropped ones included; null behind them.
  double* getVertex(int i) const;
  /// Its number.
  unsigned int getVertexIdx(double const* vertex) const;
  /// The numbers of origin, destination and apex, which turn left.
  void getVertices(Triangle const& t, unsigned int& a, unsigned int& b, unsigned int& c) const;

 private:
  struct Vertex;
  struct Point;
  struct Hull;
  struct Ends;
  struct CavityEdge;
  struct Link;
  struct Workspace;
  class Turn;

  template <typename Handle, std::uintptr_t ORIENTATION_BITS>
  class Reference;

  // delaunay_mesh.cpp
  void collectPoints(Vec2<double> const& scale);
  void dropVertex(Vertex& vertex, Vertex* survivor);
  Triangle createTriangle(double* origin, double* destination, double* apex);
  void removeTriangle(double*** record);
  void removeSegment(double*** record);
  void clearSentinels();
  void finishRecords();
  void numberVertices();

  // delaunay_build.cpp
  void triangulatePoints();
  Hull triangulate(Point* points, std::size_t size, int axis, bool isDivided);
  Hull triangulateFew(Point* points, std::size_t size);
  Hull mergeHulls(Hull const& lower, Hull const& upper, int axis);
  void sewUp(Triangle base, Triangle leftRing, Triangle rightRing);
  void removeHullTriangles(Triangle const& start);

  // delaunay_segments.cpp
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

  // delaunay_holes.cpp
  void createHoles();
  bool findTriangle(double const* p, Triangle& t) const;

  MemoryPool m_vertices, m_triangles, m_segments;
  BoundingBox<Vec2<double>> m_boundingBox;
  unsigned int m_deadVertices = 0;
  std::vector<Vec2<unsigned int>> m_inputSegments;
  std::vector<Vec2<double>> m_holes;

  // What lies beyond the outline, and on edges without a segment: no reference is ever null.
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

/// What the handles of triangles and segments share: the address of a record of words and, as an
/// orientation, one of its edges. Encoded both are one word.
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

  /// Makes the two neighbours across these edges, or at these origins.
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

/// One edge of a triangle, which lies to the left of it, and the corner opposite.
///
/// Words 0 to 2 of the record refer to the neighbours, 3 to 5 to the corners, 6 to 8 to segments.
/// Beyond the outline lies a triangle without corners.
class DelaunayMesh::Triangle : public Reference<Triangle, 3> {
 public:
  Triangle() = default;
  /// What an iterator gives.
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

  // Steps to another edge, in place or in another handle.

  void nextEdge() { m_orientation = m_plus1mod3[m_orientation]; }
  void prevEdge() { m_orientation = m_minus1mod3[m_orientation]; }
  /// The same edge from the other side.
  void reverseEdge() { decode(m_record[m_orientation]); }
  /// The next edge with this origin, counterclockwise or clockwise.
  void rotateOrgCCW() { prevEdge(), reverseEdge(); }
  void rotateOrgCW() { reverseEdge(), nextEdge(); }

  void nextEdge(Triangle& t) const { (t = *this).nextEdge(); }
  void prevEdge(Triangle& t) const { (t = *this).prevEdge(); }
  void reverseEdge(Triangle& t) const { (t = *this).reverseEdge(); }
  void rotateOrgCCW(Triangle& t) const { (t = *this).rotateOrgCCW(); }
  void rotateOrgCW(Triangle& t) const { (t = *this).rotateOrgCW(); }

  void unbond(DelaunayMesh const& mesh) { m_record[m_orientation] = mesh.noTriangle(); }

  /// The segment on the edge.
  inline void pivotSegment(Segment& s) const;
  inline void bondSegment(Segment const& s) const;
  void unbondSegment(DelaunayMesh const& mesh) { m_record[6 + m_orientation] = mesh.noSegment(); }

  /// Marks a triangle of a hole. The mark goes when the first edge gets another segment.
  bool holeFlag() const { return reinterpret_cast<std::uintptr_t>(m_record[6]) & 2; }
  void setHoleFlag(bool isHole) {
    auto const bits = reinterpret_cast<std::uintptr_t>(m_record[6]) & ~std::uintptr_t{2};
    m_record[6] = reinterpret_cast<double**>(bits | (isHole ? 2 : 0));
  }
};

/// A piece of a segment that lies on one edge of the triangulation, in one of two directions.
///
/// Words 0 and 1 of the record refer to the pieces before and after, 2 and 3 to its ends, 4 and 5
/// to those of the segment that it is a piece of, 6 and 7 to the triangles on its sides. Wherever a
/// segment meets a vertex it becomes two, so that the triangulation leaves no piece with others.
class DelaunayMesh::Segment : public Reference<Segment, 1> {
 public:
  Segment() = default;
  /// What an iterator gives.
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

  // Steps, in place or in another handle.

  /// The piece before, with which it shares the origin.
  void pivot() { decode(m_record[m_orientation]); }
  /// The piece after.
  void reverse() { decode(m_record[1 - m_orientation]); }
  /// The same piece in the other direction.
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

/// Visits triangles or segments; dereferenced it converts to a handle.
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

/// Visits the vertices that are not dropped.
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
