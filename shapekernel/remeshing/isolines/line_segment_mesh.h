// A graph of points in space and the straight segments that join them.
//
// The remesher collects the lines of a field in it and mends them there. An edge stores its ends in
// an order, but means the same either way round; only findEdge looks for one direction.

#pragma once

#include <set>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/mesh/edge.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

using math::Vec2;
using math::Vec3;

/// The create operations make their array unless it is there. All others want the arrays that they
/// name, and ids of elements that exist.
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
  // A graph is never stored.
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
  /// Gives an edge other ends.
  void setEdge(unsigned int e, Vec2<unsigned int> const& ends);
  /// Puts a point into an edge, which keeps its first half. Returns the other half, which takes
  /// over the normal and the features.
  unsigned int splitEdge(unsigned int e, unsigned int p);

  /// The edge that is stored as (p0, p1), 0xFFFFFFFF when there is none.
  unsigned int findEdge(unsigned int p0, unsigned int p1) const;
  /// All edges between two points.
  void findAllEdges(std::set<unsigned int>& out, unsigned int p, unsigned int q) const;
  bool areJoined(unsigned int p, unsigned int q) const {
    return findEdge(p, q) != NO_ID || findEdge(q, p) != NO_ID;
  }

  /// Lists the edges at each point anew.
  bool buildBackRefs();
  void addEdgeToBackRefs(unsigned int e);
  void removeEdgeFromBackRefs(unsigned int e);

  /// An empty tree for points of the graph.
  PointTree createPointTree(unsigned int maxLeafSize) const {
    return {maxLeafSize, m_points, false};
  }
  /// The highest one in use.
  unsigned int maxPointId() const { return m_points->currentMaxId(); }
  /// False when an edge has no length, stands twice in either order, or is listed wrongly.
  bool checkConsistency(bool) const;

  Points::Iterator pointStart() { return m_points->start(); }
  Edges::Iterator edgeStart() { return m_edges->start(); }
  Vec3<float>& point(unsigned int p) { return (*m_points)[p]; }
  Vec3<float> const& point(unsigned int p) const { return (*m_points)[p]; }
  Vec2<unsigned int>& edge(unsigned int e) { return (*m_edges)[e]; }
  Vec2<unsigned int> const& edge(unsigned int e) const { return (*m_edges)[e]; }
  Vec3<float> edgeVector(unsigned int e) const { return point(edge(e).y) - point(edge(e).x); }
  bool edgeValid(unsigned int e) const { return m_edges->valid(e); }
  /// The edges at a point, ascending; good until an edge is added.
  EdgeList backRefs(unsigned int p) const { return (*m_backRefs)[p]; }
  unsigned int otherEnd(unsigned int e, unsigned int p) const {
    return edge(e).x == p ? edge(e).y : edge(e).x;
  }

  void setEdgeNormal(unsigned int e, Vec3<float> const& n) { (*m_edgeNormals)[e] = n; }
  void addPointFeature(unsigned int p, unsigned int bits) { (*m_pointFeatures)[p] |= bits; }
  void removePointFeature(unsigned int p, unsigned int bits) { (*m_pointFeatures)[p] &= ~bits; }
  void addEdgeFeature(unsigned int e, unsigned int bits) { (*m_edgeFeatures)[e] |= bits; }
  unsigned int pointFeature(unsigned int p) const { return (*m_pointFeatures)[p]; }
  // Whether all the bits are set.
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

  // The container's arrays, null while they don't exist.
  Points* m_points = nullptr;
  Edges* m_edges = nullptr;
  MultiDataArray<unsigned int>* m_backRefs = nullptr;
  DataArray<unsigned int>* m_pointFeatures = nullptr;
  DataArray<Vec3<float>>* m_edgeNormals = nullptr;
  DataArray<unsigned int>* m_edgeFeatures = nullptr;
  DataArray<unsigned int>* m_edgeSetIndex = nullptr;
};

}  // namespace pxg::geometry
