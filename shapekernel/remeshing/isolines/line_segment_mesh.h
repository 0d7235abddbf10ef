// A graph of points in space and straight edges between them.
//
// The remesher collects the isolines of a field in it and repairs them there. An edge stores its
// two ends in an order, but has no direction otherwise. Only findEdge distinguishes between the
// directions.

#pragma once

#include <set>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/mesh/edge.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

using math::Vec2;
using math::Vec3;

/// A graph of points and straight edges, stored in arrays. The create functions add an array if it
/// doesn't exist yet. All other functions may be called only when the arrays that they use exist,
/// and only with ids of existing elements.
class LineSegmentMesh : public ArrayContainer {
 public:
  static ArrayID const ID_POINTS;
  static ArrayID const ID_EDGES;
  static ArrayID const ID_BACK_REFS;
  static ArrayID const ID_POINT_FEATURES;
  static ArrayID const ID_NORMALS;
  static ArrayID const ID_EDGE_NORMALS;
  static ArrayID const ID_EDGE_FEATURES;
  static ArrayID const ID_EDGE_SET_INDEX;

  using Points = DataArray<Vec3<float>>;
  using Edges = DataArray<Vec2<unsigned int>>;
  using EdgeList = MultiArrayMem::ConstLocalArray<unsigned int>;
  using PointTree = KdTreeDSAndSearcher<Vec3<float>, Points const>;

  LineSegmentMesh() = default;
  LineSegmentMesh(LineSegmentMesh const& other);
  LineSegmentMesh& operator=(LineSegmentMesh const&) = delete;

  void clear() override;
  // Graphs are never stored, so these two do nothing.
  VrnUuid serialize(serialization::OutputBuffer&, bool) const override { return {}; }
  bool deserialize(serialization::InputBuffer&, VrnUuid) override { return false; }

  bool createPoints();
  bool createEdges();
  bool createBackRefs();
  bool createPointFeatures();
  bool createEdgeNormals();
  bool createEdgeFeatures();
  bool createEdgeSetIndex();

  unsigned int addPoint(Vec3<float> const& position);
  unsigned int addEdge(Vec2<unsigned int> const& ends);
  void removeEdge(unsigned int e);
  /// Changes the ends of an edge.
  void setEdge(unsigned int e, Vec2<unsigned int> const& ends);
  /// Splits an edge at the point p. The edge keeps its first half. Returns the new edge for the
  /// second half, which gets the same normal and features.
  unsigned int splitEdge(unsigned int e, unsigned int p);

  /// Returns the edge that is stored as (p0, p1), or 0xFFFFFFFF if there is none.
  unsigned int findEdge(unsigned int p0, unsigned int p1) const;
  /// Sets `out` to all edges between two points, in either direction.
  void findAllEdges(std::set<unsigned int>& out, unsigned int p, unsigned int q) const;
  bool areJoined(unsigned int p, unsigned int q) const {
    return findEdge(p, q) != NO_ID || findEdge(q, p) != NO_ID;
  }

  /// Computes the lists of edges at all points again. Returns false when the array for these lists
  /// can't be created.
  bool buildBackRefs();
  void addEdgeToBackRefs(unsigned int e);
  void removeEdgeFromBackRefs(unsigned int e);

  /// Creates an empty search tree for points of the graph.
  PointTree createPointTree(unsigned int maxLeafSize) const {
    return {maxLeafSize, m_points, false};
  }
  /// Returns the highest id of a point in use.
  unsigned int maxPointId() const { return m_points->currentMaxId(); }
  /// Returns false when an edge has no length, when two edges join the same points, or when the
  /// lists of edges at the points are wrong. The argument is not used.
  bool checkConsistency(bool) const;

  Points::Iterator pointStart() { return m_points->start(); }
  Edges::Iterator edgeStart() { return m_edges->start(); }
  Vec3<float>& point(unsigned int p) { return (*m_points)[p]; }
  Vec3<float> const& point(unsigned int p) const { return (*m_points)[p]; }
  Vec2<unsigned int>& edge(unsigned int e) { return (*m_edges)[e]; }
  Vec2<unsigned int> const& edge(unsigned int e) const { return (*m_edges)[e]; }
  Vec3<float> edgeVector(unsigned int e) const { return point(edge(e).y) - point(edge(e).x); }
  bool edgeValid(unsigned int e) const { return m_edges->valid(e); }
  /// Returns the edges at a point in ascending order. The list is valid until an edge is added,
  /// changed or removed.
  EdgeList backRefs(unsigned int p) const { return (*m_backRefs)[p]; }
  unsigned int otherEnd(unsigned int e, unsigned int p) const {
    return edge(e).x == p ? edge(e).y : edge(e).x;
  }

  void setEdgeNormal(unsigned int e, Vec3<float> const& n) { (*m_edgeNormals)[e] = n; }
  void addPointFeature(unsigned int p, unsigned int bits) { (*m_pointFeatures)[p] |= bits; }
  void removePointFeature(unsigned int p, unsigned int bits) { (*m_pointFeatures)[p] &= ~bits; }
  void addEdgeFeature(unsigned int e, unsigned int bits) { (*m_edgeFeatures)[e] |= bits; }
  unsigned int pointFeature(unsigned int p) const { return (*m_pointFeatures)[p]; }
  // checkPointFeature and checkEdgeFeature return true when all of the given bits are set.
  bool checkPointFeature(unsigned int p, unsigned int bits) const {
    return (pointFeature(p) & bits) == bits;
  }
  bool checkEdgeFeature(unsigned int e, unsigned int bits) const {
    return ((*m_edgeFeatures)[e] & bits) == bits;
  }
  unsigned int edgeSetIndex(unsigned int e) const { return (*m_edgeSetIndex)[e]; }
  void setEdgeSetIndex(unsigned int e, unsigned int set) { (*m_edgeSetIndex)[e] = set; }

 private:
  template <typename T>
  bool create(DataArray<T>*& array, ArrayID const& id, ComponentType type,
              unsigned int numComponents, void const* defaultValue, RawDataArrayBase* follows);

  // Pointers to the arrays of the container; null if an array doesn't exist.
  Points* m_points = nullptr;
  Edges* m_edges = nullptr;
  MultiDataArray<unsigned int>* m_backRefs = nullptr;
  DataArray<unsigned int>* m_pointFeatures = nullptr;
  DataArray<Vec3<float>>* m_edgeNormals = nullptr;
  DataArray<unsigned int>* m_edgeFeatures = nullptr;
  DataArray<unsigned int>* m_edgeSetIndex = nullptr;
};

}  // namespace pxg::geometry
