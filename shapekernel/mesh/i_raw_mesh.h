// The interface of triangle meshes. RawMesh implements it. RawMeshBase is a handle that shares a
// RawMesh and forwards every call to it. Applications keep meshes as std::shared_ptr<IRawMesh>.
//
// Points, triangles and attribute values are elements with ids. An element keeps its id while
// others are added and removed. The id 0xFFFFFFFF stands for no element. Triangle t has the edges
// 3t, 3t + 1 and 3t + 2: edge 3t + c runs from corner c of the triangle to the next corner.
//
// A mesh can store which edges are neighbours, and which edges start at each point. The edges that
// start at a point are called its back references. Many operations need them, because they lead
// from a point to its triangles.
//
// Operations don't check the ids and set numbers that they get, except where a comment says so:
// call validPointId, triangleValid or edgeValid first. An array must exist before its elements can
// be read, set or added: call createNormals, createTexCoords, createNeighbors and so on first.
//
// Several threads may read a mesh at the same time. Storing a mesh, compacting it and asking for a
// bounding box count as changes. While one thread changes a mesh, no other thread may use it.
//
// Loops over a whole mesh are faster on the arrays of RawMesh than with one call for each element.
// For example, mesh.triangles()->forEachUsed visits the ids of all triangles and skips free ids.
// Only after compact() are all ids below numTriangles() in use.

#pragma once

#include <functional>
#include <iosfwd>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/uuid.h"
#include "shapekernel/foundation/vector.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::math {
template <typename T>
class Mat4;
}

namespace pxg::geometry {

using math::Mat4;
using math::Vec2;
using math::Vec3;
using math::Vec4;

class ProgressReporter;
class RawMesh;
template <typename T, typename DataArrayT>
class KdTreeDSAndSearcher;

class SHAPEKERNEL_EXPORT IRawMesh {
 public:
  using PointState = geometry::PointState;
  using enum geometry::PointState;

  static constexpr unsigned int NEIGHBOR_NONMANIFOLD = geometry::NEIGHBOR_NONMANIFOLD;
  static constexpr unsigned int NEIGHBOR_DEGENERATED = geometry::NEIGHBOR_DEGENERATED;
  static constexpr unsigned int NEIGHBOR_BOUNDARY = geometry::NEIGHBOR_BOUNDARY;
  static constexpr unsigned int NEIGHBOR_NONE = geometry::NEIGHBOR_NONE;

  /// Bits in the feature word of an edge. Applications, and operations such as remeshing, use the
  /// other bits of the word for features of their own. But bits 24 to 29 must never be set: points
  /// take over the features of their edges, and in points these bits are the state, such as
  /// POINT_BOUNDARY.
  enum FeatureFlag : unsigned int {
    TEXCOORD_CUT_0 = 0x100,  ///< the edge is a texture seam of texture-coordinate set 0
    TEXCOORD_CUT_1 = 0x200,
    TEXCOORD_CUT_2 = 0x400,
    TEXCOORD_CUT_3 = 0x800,
  };

  /// Tells whether triangles with three given corners exist, and with which orientation.
  enum TriangleExistanceState : unsigned int {
    NOT_EXISTING = 0,
    EXISTS_SAME_ORIENTATION = 1,
    EXISTS_OPPOSITE_ORIENTATION = 2,
    EXISTS_BOTH_ORIENTATIONS = 3,
  };

  /// Iterates over the edges that start at a point. operator* gives the id of the current edge;
  /// stop() returns true when the iteration has ended.
  class IFanIterator {
   public:
    virtual unsigned int const& operator*() const = 0;
    virtual std::shared_ptr<IFanIterator> operator++() = 0;
    virtual bool stop() const = 0;

   protected:
    ~IFanIterator() = default;
  };

  template <typename T>
  using Iterator = SparseArrayMem<ArrayMem>::Iterator<T>;
  template <typename T>
  using ConstIterator = SparseArrayMem<ArrayMem>::ConstIterator<T>;
  using EdgeList = MultiArrayMem::ConstLocalArray<unsigned int>;
  template <typename T>
  using SearchTree = KdTreeDSAndSearcher<T, ArrayContainer::DataArray<T> const>;

  virtual ~IRawMesh() = default;

  /// The mesh that a RawMeshBase handle shares; null when this object is itself a RawMesh.
  virtual std::shared_ptr<RawMesh> rawMesh() { return {}; }
  virtual std::shared_ptr<RawMesh const> rawMesh() const { return {}; }

  // The arrays of a mesh can be created and deleted one by one. Creating an array also creates the
  // arrays that it depends on; an array that exists already stays as it is. The operations return
  // false when they fail. A set number must be below 8. Deleting with set 0xFFFFFFFF deletes the
  // array of every set.
  virtual bool hasPoints() const = 0;
  virtual bool createPoints() = 0;
  virtual bool deletePoints() = 0;
  virtual bool hasTriangles() const = 0;
  virtual bool createTriangles() = 0;
  virtual bool deleteTriangles() = 0;
  virtual bool hasEdges() const = 0;
  virtual bool createEdges() = 0;
  virtual bool hasNormals() const = 0;
  virtual bool createNormals() = 0;
  virtual bool deleteNormals() = 0;

  // An attribute, such as the normals, has one value for each point at first, under the id of the
  // point. Set these values instead of adding any: adding a value would add a point.
  //
  // Later, an attribute can have index triples: for each triangle, the ids of the values at its
  // three corners. So a point can have different values in different triangles. createNormalIndices
  // creates the index triples, and does nothing if there are any. Each corner keeps its value.
  // promoteNormalsToIndexed also changes existing index triples: each corner gets the value that
  // has the same id as its point. The operations for the other attributes work likewise.
  //
  // Index triples can name values that don't exist, and reading such a value is an error. This can
  // happen in three cases:
  //   - in a new triangle, until its indices are set
  //   - after createNormalIndices, if the mesh had no normals before
  //   - after promoteNormalsToIndexed, if there were index triples, and fewer normals than points
  virtual bool hasExplicitNormalIndices() const = 0;
  virtual void promoteNormalsToIndexed() = 0;
  virtual bool createNormalIndices() = 0;
  virtual bool deleteNormalIndices() = 0;

  virtual bool hasNeighbors() const = 0;
  virtual bool createNeighbors() = 0;
  virtual bool deleteNeighbors() = 0;
  virtual bool hasBackRefs() const = 0;
  virtual bool hasPointStates() const = 0;
  virtual bool createBackRefs() = 0;
  virtual bool deleteBackRefs() = 0;
  virtual bool createPointStates() = 0;
  virtual bool deletePointStateFeatures() = 0;
  virtual bool hasEdgeFeatures() const = 0;
  virtual bool hasPointFeatures() const = 0;
  virtual bool createEdgeFeatures() = 0;
  virtual bool deleteEdgeFeatures() = 0;

  // These set and read a mask of edge features. When an edge gets a feature in this mask, its two
  // points get the feature as well. They keep it when the edge loses it. buildNeighborInfo gives
  // points all features of their edges, whatever the mask. The check returns true when the mask
  // contains any of the given flags.
  virtual void setUpdatePointStateFeatureMask(unsigned int mask) = 0;
  virtual unsigned int getUpdatePointStateFeatureMask() = 0;
  virtual bool checkUpdatePointStateForEdgeFeature(unsigned int flags) = 0;

  virtual bool createPointFeatures() = 0;

  virtual bool hasTexCoords(unsigned int set) const = 0;
  virtual bool createTexCoords(unsigned int set) = 0;
  virtual bool deleteTexCoords(unsigned int set) = 0;
  virtual bool hasExplicitTexCoordIndices(unsigned int set) const = 0;
  virtual void promoteTexCoordsToIndexed(unsigned int set) = 0;
  virtual bool createTexCoordIndices(unsigned int set) = 0;
  virtual bool deleteTexCoordIndices(unsigned int set) = 0;

  virtual bool hasColors(unsigned int set) const = 0;
  virtual bool createColors(unsigned int set) = 0;
  virtual bool deleteColors(unsigned int set) = 0;
  virtual bool hasExplicitColorIndices(unsigned int set) const = 0;
  virtual void promoteColorsToIndexed(unsigned int set) = 0;
  virtual bool createColorIndices(unsigned int set) = 0;
  virtual bool deleteColorIndices(unsigned int set) = 0;
  virtual void setNumColorComponents(unsigned int count, unsigned int set) = 0;

  // Tangent frames: a tangent and a binormal for each corner of each triangle, computed from the
  // texture coordinates of the set texUnit. A mesh has tangent frames for one set at a time.
  //
  // The create operations only create the arrays; calculateTangentSpace computes the frames. New
  // triangles, including those from splits, have no frames until it is called again with
  // `overwrite` set.
  virtual bool hasTangentSpaces(unsigned int texUnit) const = 0;
  virtual bool createTangentSpaces(unsigned int texUnit) = 0;
  virtual bool deleteTangentSpaces() = 0;
  virtual bool hasExplicitTangentSpaceIndices(unsigned int texUnit) const = 0;
  virtual void promoteTangentSpacesToIndexed() = 0;
  virtual bool createTangentSpaceIndices(unsigned int texUnit) = 0;
  virtual bool deleteTangentSpaceIndices() = 0;
  virtual unsigned int textureUnitForTangentSpace() const = 0;

  // Each triangle has a word of 32 feature bits. checkTriangleFeature returns true when all of the
  // given bits are set.
  virtual bool createTriangleFeatureArray() = 0;
  virtual bool deleteTriangleFeatureArray() = 0;
  virtual bool hasTriangleFeatureArray() const = 0;
  virtual unsigned int getTriangleFeature(unsigned int triangle) const = 0;
  virtual void addTriangleFeature(unsigned int triangle, unsigned int flags) = 0;
  virtual void removeTriangleFeature(unsigned int triangle, unsigned int flags) = 0;
  virtual bool checkTriangleFeature(unsigned int triangle, unsigned int flags) const = 0;

  virtual bool createTriangleFaceIdxArray() = 0;
  virtual bool deleteTriangleFaceIdxArray() = 0;
  virtual bool hasTriangleFaceIdxArray() const = 0;
  virtual void setTriangleFaceIdx(unsigned int triangle, unsigned int face) = 0;
  virtual unsigned int getTriangleFaceIdx(unsigned int triangle) const = 0;
  virtual unsigned int getMaxTriangleFaceIdx() const = 0;

  virtual bool createTriangleGroupIdArray() = 0;
  virtual bool deleteTriangleGroupIdArray() = 0;
  virtual bool hasTriangleGroupIdArray() const = 0;
  virtual void setTriangleGroupId(unsigned int triangle, unsigned int group) = 0;
  virtual unsigned int getTriangleGroupId(unsigned int triangle) const = 0;
  virtual unsigned int maxTriangleGroupId() const = 0;

  // A chart is a group of triangles that are connected in the texture plane. The chart index
  // 0xFFFFFFFF means that a triangle has no chart.
  virtual bool createChartIdxArray(unsigned int set) = 0;
  virtual bool deleteChartIdxArray(unsigned int set) = 0;
  virtual bool hasChartIdxArray(unsigned int set) const = 0;
  virtual void setChartIdx(unsigned int triangle, unsigned int set, unsigned int chart) = 0;
  virtual unsigned int getChartIdx(unsigned int triangle, unsigned int set) const = 0;

  // Each texture-coordinate set can have neighbours, back references and states of its own. They
  // describe how triangles are connected in the texture plane: texture coordinates take the place
  // of points, and a texture seam is a boundary.
  virtual bool hasTexCoordBackRefs(unsigned int set) const = 0;
  virtual bool createTexCoordBackRefs(unsigned int set) = 0;
  virtual bool deleteTexCoordBackRefs(unsigned int set) = 0;
  virtual EdgeList texCoordBackRefs(unsigned int texCoord, unsigned int set) const = 0;
  virtual bool hasTexCoordStates(unsigned int set) const = 0;
  virtual bool createTexCoordStates(unsigned int set) = 0;
  virtual bool deleteTexCoordStates(unsigned int set) = 0;
  virtual PointState texCoordState(unsigned int texCoord, unsigned int set) const = 0;
  virtual bool unusedTexCoord(unsigned int texCoord, unsigned int set) const = 0;
  virtual bool hasTexCoordNeighbors(unsigned int set) const = 0;
  virtual bool createTexCoordNeighbors(unsigned int set) = 0;
  virtual bool deleteTexCoordNeighbors(unsigned int set) = 0;
  virtual bool buildTexCoordBackRefs(unsigned int set) = 0;
  virtual bool validTexCoordNeighborInfo(unsigned int set) const = 0;
  virtual void invalidateTexCoordNeighborInfo(unsigned int set) = 0;
  virtual bool buildTexCoordNeighborInfo(unsigned int set, bool forceRebuild,
                                         bool keepValidLinks) = 0;
  virtual unsigned int texCoordNeighbor(unsigned int edge, unsigned int set) const = 0;
  virtual void setTexCoordNeighbor(unsigned int set, unsigned int edge, unsigned int neighbor) = 0;
  /// Finds the charts of a set anew. Returns false when the arrays for this can't be created. A
  /// chart can fall apart into several ones after mergePoints has merged texture coordinates by
  /// value.
  virtual bool buildTexCoordChartInfo(unsigned int set) = 0;

  /// Moves the texture coordinates of a set and scales them evenly, so that their bounding box fits
  /// into the unit square. With useSetBox, the box contains all coordinates of the set; otherwise
  /// only those of triangles with three different texture coordinates.
  virtual void normalizeTexCoords(unsigned int set, bool useSetBox) = 0;

  virtual unsigned int getMaxChartId(unsigned int set) const = 0;
  virtual unsigned int numCharts(unsigned int set) const = 0;
  virtual unsigned int createTexCoordChart(unsigned int set) = 0;
  virtual bool deleteTexCoordChart(unsigned int chart, unsigned int set) = 0;
  virtual std::set<unsigned int> const& texCoordChart(unsigned int chart,
                                                      unsigned int set) const = 0;

  // These return, for each kind of element, the number of elements, the number of slots in memory,
  // and the largest id in use. Without elements, or when the set doesn't exist, the largest id is
  // 0xFFFFFFFF, so that the largest id plus one is 0.
  virtual unsigned int numPoints() const = 0;
  virtual unsigned int capacityPoints() = 0;
  virtual unsigned int maxPointId() const = 0;
  virtual unsigned int numTriangles() const = 0;
  virtual unsigned int capacityTriangles() = 0;
  virtual unsigned int maxTriangleId() const = 0;

  // These search for a triangle with the given corners, whichever of them comes first. SingleSided
  // finds triangles with the same orientation, Opposite those with the reverse orientation,
  // TwoSided both. When a triangle id is given, they search for another triangle with the same
  // corners. They return 0xFFFFFFFF when there is none. They need the back references: the edges
  // that start at each point.
  virtual TriangleExistanceState triangleExists(Vec3<unsigned int> const& corners) const = 0;
  virtual unsigned int findTriangleSingleSided(unsigned int const& triangle) const = 0;
  virtual unsigned int findTriangleSingleSided(Vec3<unsigned int> const& corners) const = 0;
  virtual unsigned int findTriangleOpposite(unsigned int const& triangle) const = 0;
  virtual unsigned int findTriangleOpposite(Vec3<unsigned int> const& corners) const = 0;
  virtual unsigned int findTriangleTwoSided(unsigned int const& triangle) const = 0;
  virtual unsigned int findTriangleTwoSided(Vec3<unsigned int> const& corners) const = 0;

  /// Removes repeated triangles: of triangles with the same corners and the same orientation, only
  /// the one with the lowest id stays.
  virtual void uniqueTrianglesSingleSided() = 0;

  // findEdge returns the first edge that runs from start to end, or 0xFFFFFFFF. findEdges replaces
  // the content of `edges` with all such edges. Both need the back references: the edges that start
  // at each point.
  virtual unsigned int findEdge(unsigned int const& start, unsigned int const& end) const = 0;
  virtual void findEdges(Array<unsigned int>& edges, unsigned int const& start,
                         unsigned int const& end) const = 0;

  virtual unsigned int numEdges() const = 0;
  virtual unsigned int maxEdgeId() const = 0;

  virtual unsigned int numNormals() const = 0;
  virtual unsigned int capacityNormals() = 0;
  virtual unsigned int maxNormalId() const = 0;
  virtual unsigned int numNormalIndices() const = 0;
  virtual unsigned int maxNormalIndexId() const = 0;

  virtual unsigned int numTexCoordSets() const = 0;
  virtual unsigned int numTexCoords(unsigned int set) const = 0;
  virtual unsigned int capacityTexCoords(unsigned int set) = 0;
  virtual unsigned int maxTexCoordId(unsigned int set) const = 0;
  virtual unsigned int numTexCoordIndices(unsigned int set) const = 0;
  virtual unsigned int maxTexCoordIndexId(unsigned int set) const = 0;

  virtual unsigned int numColorSets() const = 0;
  virtual unsigned int numColors(unsigned int set) const = 0;
  virtual unsigned int capacityColors(unsigned int set) = 0;
  virtual unsigned int maxColorId(unsigned int set) const = 0;
  virtual unsigned int numColorIndices(unsigned int set) const = 0;
  virtual unsigned int maxColorIndexId(unsigned int set) const = 0;
  virtual unsigned int numColorComponents(unsigned int set) const = 0;

  virtual unsigned int numTangentSpaces() const = 0;
  virtual unsigned int capacityTangentSpaces() = 0;
  virtual unsigned int maxTangentSpaceId() const = 0;
  virtual unsigned int numTangentSpaceIndices() const = 0;
  virtual unsigned int maxTangentSpaceIndexId() const = 0;

  // The bounding boxes of the points and of the texture coordinates. A mesh keeps a box until
  // points or coordinates are added or set. It doesn't notice when points or coordinates are
  // removed, or changed through references: pass recompute = true after that.
  virtual BoundingBox<Vec3<float>> const& boundingBox(bool recompute = false) const = 0;
  virtual BoundingBox<Vec2<float>> const& texCoordBoundingBox(unsigned int set,
                                                              bool recompute) const = 0;

  /// Returns true when buildNeighborInfo has found neighbours, back references and point states,
  /// and no operation has marked them as out of date since.
  ///
  /// The result can be wrongly true: after setEdgeStart or setEdgeEnd, because these don't update
  /// the neighbours, and after back references or point states were deleted. In the first case,
  /// buildNeighborInfo only helps with forceRebuild. In the second case, it creates the deleted
  /// arrays again.
  virtual bool validNeighborInfo() const = 0;

  /// Returns true when edits keep neighbours, back references and point states up to date.
  virtual bool updatesNeighborInfo() const = 0;

  // Access to elements by id. Adding any element can make a reference invalid, because arrays with
  // a value for each point or triangle grow together. While an attribute has no index triples of
  // its own, operations such as normalTriIndices return the corners of the triangles instead:
  // writing to these changes the triangles.
  virtual Vec3<float>& point(unsigned int point) = 0;
  virtual Vec3<float> const& point(unsigned int point) const = 0;
  virtual bool validPointId(unsigned int point) const = 0;

  virtual unsigned int const& edgeStart(unsigned int edge) const = 0;
  virtual unsigned int const& edgeEnd(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeStartPoint(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeEndPoint(unsigned int edge) const = 0;
  virtual unsigned int const& edgeStartNormalId(unsigned int edge) const = 0;
  virtual unsigned int const& edgeEndNormalId(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeStartNormal(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeEndNormal(unsigned int edge) const = 0;
  virtual unsigned int const& edgeStartTexCoordId(unsigned int edge, unsigned int set) const = 0;
  virtual unsigned int const& edgeEndTexCoordId(unsigned int edge, unsigned int set) const = 0;
  virtual Vec2<float> const& edgeStartTexCoord(unsigned int edge, unsigned int set) const = 0;
  virtual Vec2<float> const& edgeEndTexCoord(unsigned int edge, unsigned int set) const = 0;
  virtual unsigned int const& edgeStartColorId(unsigned int edge, unsigned int set) const = 0;
  virtual unsigned int const& edgeEndColorId(unsigned int edge, unsigned int set) const = 0;
  virtual Vec4<float> const& edgeStartColor(unsigned int edge, unsigned int set) const = 0;
  virtual Vec4<float> const& edgeEndColor(unsigned int edge, unsigned int set) const = 0;
  virtual unsigned int const& edgeStartTangentSpaceId(unsigned int edge) const = 0;
  virtual unsigned int const& edgeEndTangentSpaceId(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeStartTangent(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeEndTangent(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeStartBinormal(unsigned int edge) const = 0;
  virtual Vec3<float> const& edgeEndBinormal(unsigned int edge) const = 0;

  virtual void edgePoints(unsigned int edge, Vec3<float>& start, Vec3<float>& end) const = 0;
  virtual Vec3<float> edgeVector(unsigned int const& edge) const = 0;
  virtual Vec3<float> reverseEdgeVector(unsigned int const& edge) const = 0;

  virtual Vec3<unsigned int> const& triangle(unsigned int triangle) const = 0;
  virtual void trianglePoints(unsigned int triangle, Vec3<float>& point0, Vec3<float>& point1,
                              Vec3<float>& point2) const = 0;
  virtual Vec3<unsigned int> const& triangleNormalIndices(unsigned int triangle) const = 0;
  virtual void triangleNormals(unsigned int triangle, Vec3<float>& normal0, Vec3<float>& normal1,
                               Vec3<float>& normal2) const = 0;
  virtual Vec3<unsigned int> const& triangleTexCoordIndices(unsigned int triangle,
                                                            unsigned int set) const = 0;
  virtual void triangleTexCoords(unsigned int triangle, Vec2<float>& uv0, Vec2<float>& uv1,
                                 Vec2<float>& uv2, unsigned int set) const = 0;
  virtual Vec3<unsigned int> const& triangleColorIndices(unsigned int triangle,
                                                         unsigned int set) const = 0;
  virtual void triangleColors(unsigned int triangle, Vec4<float>& c0, Vec4<float>& c1,
                              Vec4<float>& c2, unsigned int set) const = 0;
  virtual Vec3<unsigned int> const& triangleTangentSpaceIndices(unsigned int triangle) const = 0;
  virtual void triangleTangentSpaces(unsigned int triangle, Vec3<float>& t0, Vec3<float>& t1,
                                     Vec3<float>& t2, Vec3<float>& b0, Vec3<float>& b1,
                                     Vec3<float>& b2) const = 0;

  virtual void triangleEdgeIDs(unsigned int triangle, unsigned int& e0, unsigned int& e1,
                               unsigned int& e2) const = 0;

  // The neighbour of an edge is the edge that joins the same two points in the opposite direction,
  // in the adjacent triangle. Edges without a neighbour have one of the NEIGHBOR constants instead.
  virtual unsigned int const& neighbor(unsigned int edge) const = 0;
  virtual Vec3<unsigned int> const& triangleNeighbors(unsigned int triangle) const = 0;

  /// The ids of the edges that start at the point, in ascending order.
  virtual EdgeList backRefs(unsigned int point) const = 0;

  virtual Vec3<float>& normal(unsigned int normal) = 0;
  virtual Vec3<float> const& normal(unsigned int normal) const = 0;
  virtual Vec3<unsigned int>& normalTriIndices(unsigned int triangle) = 0;
  virtual Vec3<unsigned int> const& normalTriIndices(unsigned int triangle) const = 0;
  virtual PointState pointState(unsigned int point) = 0;
  virtual Vec2<float>& texCoord(unsigned int texCoord, unsigned int set) = 0;
  virtual Vec2<float> const& texCoord(unsigned int texCoord, unsigned int set) const = 0;
  virtual Vec3<unsigned int>& texCoordTriIndices(unsigned int triangle, unsigned int set) = 0;
  virtual Vec3<unsigned int> const& texCoordTriIndices(unsigned int triangle,
                                                       unsigned int set) const = 0;
  virtual Vec4<float>& color(unsigned int color, unsigned int set) = 0;
  virtual Vec4<float> const& color(unsigned int color, unsigned int set) const = 0;
  virtual Vec3<unsigned int>& colorTriIndices(unsigned int triangle, unsigned int set) = 0;
  virtual Vec3<unsigned int> const& colorTriIndices(unsigned int triangle,
                                                    unsigned int set) const = 0;
  virtual Vec3<float>& tangent(unsigned int tangent) = 0;
  virtual Vec3<float> const& tangent(unsigned int tangent) const = 0;
  virtual Vec3<unsigned int>& tangentSpaceTriIndices(unsigned int triangle) = 0;
  virtual Vec3<unsigned int> const& tangentSpaceTriIndices(unsigned int triangle) const = 0;
  virtual Vec3<float>& binormal(unsigned int binormal) = 0;
  virtual Vec3<float> const& binormal(unsigned int binormal) const = 0;

  // Iterators over the elements in use, in ascending order of their ids.
  virtual ConstIterator<Vec3<float>> pointStart() const = 0;
  virtual Iterator<Vec3<float>> pointStart() = 0;
  virtual ConstIterator<Vec3<unsigned int>> triangleStart() const = 0;
  virtual Iterator<Vec3<unsigned int>> triangleStart() = 0;
  virtual ConstIterator<Vec3<float>> normalStart() const = 0;
  virtual Iterator<Vec3<float>> normalStart() = 0;
  virtual ConstIterator<Vec3<unsigned int>> normalTriIndexStart() const = 0;
  virtual Iterator<Vec3<unsigned int>> normalTriIndexStart() = 0;

  /// Returns an iterator over the edges that start at the point, in the order in which their
  /// triangles lie around the point.
  virtual std::shared_ptr<IFanIterator> fanStart(unsigned int const& point) const = 0;

  virtual ConstIterator<Vec2<float>> texCoordStart(unsigned int set) const = 0;
  virtual Iterator<Vec2<float>> texCoordStart(unsigned int set) = 0;
  virtual ConstIterator<Vec3<unsigned int>> texCoordTriIndexStart(unsigned int set) const = 0;
  virtual Iterator<Vec3<unsigned int>> texCoordTriIndexStart(unsigned int set) = 0;
  virtual ConstIterator<Vec4<float>> colorStart(unsigned int set) const = 0;
  virtual Iterator<Vec4<float>> colorStart(unsigned int set) = 0;
  virtual ConstIterator<Vec3<unsigned int>> colorTriIndexStart(unsigned int set) const = 0;
  virtual Iterator<Vec3<unsigned int>> colorTriIndexStart(unsigned int set) = 0;
  virtual ConstIterator<Vec3<float>> tangentStart() const = 0;
  virtual Iterator<Vec3<float>> tangentStart() = 0;
  virtual ConstIterator<Vec3<unsigned int>> tangentSpaceTriIndexStart() const = 0;
  virtual Iterator<Vec3<unsigned int>> tangentSpaceTriIndexStart() = 0;
  virtual ConstIterator<Vec3<float>> binormalStart() const = 0;
  virtual Iterator<Vec3<float>> binormalStart() = 0;

  // These test what kind of point, edge or triangle an id belongs to. Only the three BackRef
  // operations take the state of a point instead of an id; regularBackRef also returns true for
  // boundary points and unused points. edgeValid and triangleValid return true when the id is in
  // use.
  virtual bool regularBackRef(unsigned int value) const = 0;
  virtual bool boundaryBackRef(unsigned int value) const = 0;
  virtual bool nonmanifoldBackRef(unsigned int value) const = 0;
  virtual bool regularEdge(unsigned int edge) const = 0;
  virtual bool boundaryEdge(unsigned int edge) const = 0;
  virtual bool nonmanifoldEdge(unsigned int edge, bool degeneratedToo) const = 0;
  virtual bool degeneratedEdge(unsigned int edge) const = 0;
  virtual bool regularPoint(unsigned int point) const = 0;
  virtual bool boundaryPoint(unsigned int point) const = 0;
  virtual bool nonmanifoldPoint(unsigned int point) const = 0;
  virtual bool unusedPoint(unsigned int point) const = 0;
  virtual bool edgeValid(unsigned int const& edge) const = 0;
  virtual bool triangleValid(unsigned int const& triangle) const = 0;

  virtual Vec3<float> edgeMidPoint(unsigned int edge) const = 0;
  virtual unsigned int triangleFromEdge(unsigned int edge) const = 0;
  virtual Vec3<float> triangleNormal(Vec3<unsigned int> const& corners, bool normalize) const = 0;
  virtual Vec3<float> triangleNormal(unsigned int triangle, bool normalize) const = 0;
  virtual Vec3<float> triangleCenter(Vec3<unsigned int> const& corners) const = 0;
  virtual Vec3<float> triangleCenter(unsigned int triangle) const = 0;

  /// The unit normal at a point: the average of the normals of the triangles around it, weighted by
  /// their areas. Zero when these cancel each other out. Needs the back references: the edges that
  /// start at each point.
  virtual Vec3<float> smoothedNormal(unsigned int point) const = 0;

  /// Returns true when the edge can be collapsed without creating an edge at which more than two
  /// triangles meet. A point can still become non-manifold: this happens when an inner edge joins
  /// two boundary points. Returns false also when the end of the edge or a corner opposite to the
  /// edge is non-manifold, and when the mesh has no neighbours or back references.
  virtual bool isEdgeCollapseValid(unsigned int edge) const = 0;

  // A new element gets the id that was freed last, or else a new one. Arrays with a value for each
  // point or triangle grow together with the points or triangles. Adding the first point or
  // triangle creates the array.
  virtual unsigned int addPoint(Vec3<float> const& position) = 0;
  virtual unsigned int addPoint(float const& x, float const& y, float const& z) = 0;
  virtual unsigned int duplicatePoint(unsigned int point) = 0;
  virtual void reservePoints(unsigned int count) = 0;
  virtual unsigned int addTriangle(Vec3<unsigned int> const& corners) = 0;
  virtual unsigned int addTriangle(unsigned int a, unsigned int b, unsigned int c) = 0;
  virtual void reserveTriangles(unsigned int count) = 0;
  virtual unsigned int addNormal(Vec3<float> const& normal) = 0;
  virtual unsigned int addNormal(float const& x, float const& y, float const& z) = 0;
  virtual void reserveNormals(unsigned int count) = 0;

  // The split operations need neighbours and back references. Without them they change nothing and
  // return 0xFFFFFFFF or false.

  /// Splits an edge at a new point and returns the id of that point. Its attribute values are
  /// interpolated: (1 - t) times the value at the start of the edge plus t times the value at its
  /// end. Normals are then scaled to length 1. A non-manifold edge is not split; the new point then
  /// stays unused.
  virtual unsigned int splitEdge(unsigned int edge, Vec3<float> const& position, float t) = 0;

  /// Splits a triangle into three at its centre and returns the id of the point there. `point` is
  /// moved to the centre; with 0xFFFFFFFF a new point is added instead.
  virtual unsigned int splitTriangle(unsigned int triangle, unsigned int point) = 0;

  /// Splits each of the triangles at its centre. newPoints must be empty. It receives the new point
  /// of each split triangle, with the id of the triangle as the key.
  virtual bool splitTriangles(std::vector<unsigned int> const& triangles,
                              std::map<unsigned int, unsigned int>& newPoints) = 0;

  /// Reserves memory for the back references, the lists of edges that start at each point, before
  /// many edits. `total` is the number of edges in all lists together. capacities[p] is the number
  /// of edges for which the list of point p gets room.
  ///
  /// Does nothing unless `total` is greater than the number of lists for which there is memory. So
  /// the call can have no effect although there is too little room for the edges.
  virtual void reserveBackRefs(unsigned int total, Array<int> const& capacities) = 0;

  /// Packs the back references (the lists of edges that start at each point) closely again. Many
  /// edits leave gaps between these lists in memory. Each list gets room for at least minCapacity
  /// edges. Behind the last list, room for `extra` further edges stays free.
  ///
  /// The memory gets a new size: the smallest power of two, in bytes, that is greater than needed.
  /// This can be less or more than before. But if `shrink` is false, memory that is already large
  /// enough doesn't grow.
  virtual void defragBackRefs(unsigned int minCapacity, unsigned int extra, bool shrink) = 0;

  /// Closes a hole with a fan of triangles around a new point in its middle. holeEdges are the
  /// boundary edges around the hole. Appends the new triangles to newTriangles. newPoint receives
  /// the id of the new point, or 0xFFFFFFFF when holeEdges contains no valid edge.
  virtual void fillSmallHole(std::vector<unsigned int> const& holeEdges,
                             std::vector<unsigned int>& newTriangles, unsigned int& newPoint) = 0;

  virtual unsigned int addTexCoord(Vec2<float> const& uv, unsigned int set) = 0;
  virtual unsigned int addTexCoord(float const& u, float const& v, unsigned int set) = 0;
  virtual void reserveTexCoords(unsigned int count, unsigned int set) = 0;
  virtual unsigned int addColor(Vec4<float> const& color, unsigned int set) = 0;
  virtual unsigned int addColor(float const& r, float const& g, float const& b, float const& a,
                                unsigned int set) = 0;
  virtual void reserveColors(unsigned int count, unsigned int set) = 0;
  virtual unsigned int addTangentSpace(Vec3<float> const& tangent, Vec3<float> const& binormal) = 0;
  virtual void reserveTangentSpaces(unsigned int count) = 0;

  // Removing an element doesn't change the triangles that name it. Remove the triangles at a point
  // before the point itself: a mesh whose triangles name removed points can't always be stored.
  // Removing an element a second time has no effect.
  virtual void removePoint(unsigned int point) = 0;
  virtual void removeTriangle(unsigned int triangle) = 0;
  virtual void removeNormal(unsigned int normal) = 0;
  virtual void removeTexCoord(unsigned int texCoord, unsigned int set) = 0;
  virtual void removeColor(unsigned int color, unsigned int set) = 0;
  virtual void removeTangentSpace(unsigned int tangentSpace) = 0;

  /// Collapses an edge into the point (1 - t) * start + t * end. The end of the edge that is nearer
  /// to this point moves there and takes over the triangles of the other end, which stays in the
  /// mesh as an unused point. Does nothing when the mesh has no neighbours or back references.
  virtual void edgeCollapse(unsigned int const& edge, float const& t) = 0;

  // Setting the corners or indices of a triangle doesn't update its neighbours, except in
  // setTexCoordIndices with updateNeighbors. The operations that set a whole triangle mark the
  // neighbours as out of date. Those that set one end of an edge don't: call buildNeighborInfo or
  // buildTexCoordNeighborInfo with forceRebuild after them.
  virtual void setPoint(unsigned int point, Vec3<float> const& position) = 0;
  virtual void setTriangle(unsigned int triangle, Vec3<unsigned int> const& corners) = 0;
  virtual void setEdgeStart(unsigned int edge, unsigned int point) = 0;
  virtual void setEdgeEnd(unsigned int edge, unsigned int point) = 0;
  virtual void setNormal(unsigned int normal, Vec3<float> const& value) = 0;
  virtual void setNormalIndices(unsigned int triangle, Vec3<unsigned int> const& indices) = 0;
  virtual void setNormalIndices(unsigned int triangle, unsigned int i0, unsigned int i1,
                                unsigned int i2) = 0;
  virtual void setTexCoord(unsigned int texCoord, Vec2<float> const& value, unsigned int set) = 0;
  virtual void setTexCoordIndices(unsigned int triangle, Vec3<unsigned int> const& indices,
                                  unsigned int set, bool updateNeighbors) = 0;
  virtual void setTexCoordIndices(unsigned int triangle, unsigned int i0, unsigned int i1,
                                  unsigned int i2, unsigned int set, bool updateNeighbors) = 0;
  virtual void setEdgeStartTexCoordId(unsigned int edge, unsigned int texCoord,
                                      unsigned int set) = 0;
  virtual void setEdgeEndTexCoordId(unsigned int edge, unsigned int texCoord, unsigned int set) = 0;
  virtual void setColor(unsigned int color, Vec4<float> const& value, unsigned int set) = 0;
  virtual void setColorIndices(unsigned int triangle, Vec3<unsigned int> const& indices,
                               unsigned int set) = 0;
  virtual void setColorIndices(unsigned int triangle, unsigned int i0, unsigned int i1,
                               unsigned int i2, unsigned int set) = 0;
  virtual void setTangent(unsigned int tangent, Vec3<float> const& value) = 0;
  virtual void setTangentSpaceIndices(unsigned int triangle, Vec3<unsigned int> const& indices) = 0;
  virtual void setTangentSpaceIndices(unsigned int triangle, unsigned int i0, unsigned int i1,
                                      unsigned int i2) = 0;
  virtual void setBinormal(unsigned int binormal, Vec3<float> const& value) = 0;

  virtual void flipAllNormals() = 0;

  /// Reverses the orientation of every triangle. The normals don't change.
  virtual void changeOrientation() = 0;

  /// Reverses normals that point to the back of their triangle. Skips triangles with a height below
  /// 0.1, in the unit of the points: they are too flat to have a reliable front.
  virtual void fixNormals() = 0;

  /// Finds the neighbours of all edges, the back references and the point states. Does nothing when
  /// these are valid, unless forceRebuild is set. With keepValidLinks, edges that are neighbours
  /// stay neighbours if they still join the same two points in opposite directions. Returns false
  /// when the arrays can't be created.
  virtual bool buildNeighborInfo(bool forceRebuild, bool keepValidLinks) = 0;

  /// Sets whether edits keep neighbours, back references and point states up to date. Switching
  /// this on also builds them if they are not valid.
  virtual void doUpdateNeighborInfo(bool on) = 0;

  /// Merges points, and equal attribute values, that lie close together. This call joins the
  /// triangles of a triangle soup, for instance:
  ///
  ///   mesh.mergePoints(/*distance*/ 1e-4f, /*mergeFlags*/ 1, /*compact*/ true,
  ///                    /*removeDegeneratedTriangles*/ true, /*texCoordDistance*/ 0,
  ///                    /*texCoordSet*/ 0, /*keepNonCoincidentPoints*/ false,
  ///                    /*keepUnusedPoints*/ false, /*cancel*/ {});
  ///
  /// The bits of mergeFlags choose what is merged: 1 points that are closer together than
  /// `distance`, 2 normals, 4 texture coordinates that are closer together than texCoordDistance, 8
  /// colours, 16 tangent frames. With a distance of 0, not even equal points or coordinates are
  /// merged. With bit 32, points stay separate where two triangles would get the same corners.
  /// texCoordSet 0xFFFFFFFF stands for every set. `cancel` is called now and then; the operation
  /// stops when it returns true.
  ///
  /// When points are merged, those that no triangle uses are removed. keepUnusedPoints keeps all of
  /// them. keepNonCoincidentPoints keeps only those that were merged into a point at another
  /// position. With `compact`, the mesh is rebuilt without free ids and keeps only points,
  /// triangles, normals, texture coordinates, colours and edge features. If the neighbours of edges
  /// were up to date before, they are found anew at the end.
  ///
  /// Texture coordinates are merged by value alone. Most models use the same region of their
  /// texture twice, for mirrored halves say. These halves then share texture coordinates, so that
  /// up to four triangles meet at an edge in the texture plane. Such edges have no neighbour, and
  /// charts fall apart. HealingOperator with MERGE_TOPOLOGICAL merges only texture coordinates that
  /// belong together.
  virtual void mergePoints(float const& distance, unsigned int mergeFlags, bool compact,
                           bool removeDegeneratedTriangles, float texCoordDistance,
                           unsigned int texCoordSet, bool keepNonCoincidentPoints,
                           bool keepUnusedPoints, std::function<bool()> cancel) = 0;

  /// Does the same as mergePoints, with two differences. Two points are merged only if the ids of
  /// both are among the candidates. Texture coordinates are merged only if triangles that use them
  /// have a point in common, so that charts stay separate where they overlap in the texture plane.
  /// In such places, even equal coordinates of one chart can stay separate, because each coordinate
  /// is only compared with the nearest one.
  virtual void mergePointsCandidates(std::set<unsigned int> const& candidates,
                                     float const& distance, unsigned int mergeFlags, bool compact,
                                     bool removeDegeneratedTriangles, float texCoordDistance,
                                     unsigned int texCoordSet, bool keepNonCoincidentPoints,
                                     bool keepUnusedPoints, std::function<bool()> cancel) = 0;

  /// Duplicates points until every attribute except the tangent frames has exactly one value for
  /// each point, and needs no index triples. Computes missing normals, and calls fixNormals at the
  /// end. Does nothing when neither normals, texture coordinates nor colours have index triples.
  virtual void unmergePoints() = 0;

  /// Computes normals from the triangles. From an `angle` of 180 degrees on, each point gets one
  /// smooth normal. With mergeCoincident, points at the same position count as one.
  ///
  /// Below 180 degrees, each corner of a triangle gets a normal of its own. This normal is smoothed
  /// only over those triangles at the point whose normals differ from the normal of the corner's
  /// triangle by less than `angle`. So a crease stays visible where triangles meet at a larger
  /// angle.
  virtual void generateNormals(float angle, bool mergeCoincident) = 0;

  // Set all texture coordinates or colours of a set to zero. Create the set when it doesn't exist.
  // Do nothing when the mesh has no triangles.
  virtual void generateTexCoords(unsigned int set) = 0;
  virtual void generateColors(unsigned int set) = 0;

  virtual void clear() = 0;

  /// Transforms points and normals by an affine matrix. Tangent frames don't change.
  virtual void transform(Mat4<float> const& matrix) = 0;

  /// Appends a copy of the points, triangles, normals, texture coordinates and colours of the other
  /// mesh. Where one mesh lacks an attribute, its values are zero; missing normals are computed.
  /// Tangent frames, features, face indices and group ids are not copied. Calls compact() first, so
  /// ids in this mesh can change.
  virtual void combine(RawMesh const& other) = 0;

  /// Flips an edge: it then joins the corners that were opposite to it in its two triangles.
  /// Returns false when this is impossible, for instance at a boundary or a texture seam. The
  /// triangles keep their ids. Without swapSides, the triangle of `edge` keeps the corner at the
  /// start of the edge; with swapSides, the corner at its end.
  ///
  /// The outer edges of the two triangles get other ids. Edge features stay at the old ids. So an
  /// outer edge can have the features of another edge afterwards.
  virtual bool flipEdge(unsigned int edge, bool swapSides) = 0;

  /// Merges equal points and attribute values, as mergePoints does. Then removes repeated
  /// triangles, and pairs of triangles that have the same corners and face opposite directions. One
  /// triangle of such a pair is kept if none of its edges runs in the same direction as an edge of
  /// another triangle.
  ///
  /// `area` is ignored, and the result is always (0, 0). Writes a report to std::cerr. Afterwards,
  /// edits keep the neighbours up to date, as after doUpdateNeighborInfo(true).
  virtual Vec2<unsigned int> deleteZeroAreaTriangles(float const& area) = 0;

  /// Computes a tangent frame for each corner from the texture coordinates of the set texUnit.
  /// Returns false when the set has frames already and overwrite is false, or when points,
  /// triangles, normals or texture coordinates are missing.
  virtual bool calculateTangentSpace(unsigned int texUnit, bool overwrite) = 0;

  /// Separates triangles where the surface is non-manifold: gives some of them copies of their
  /// points, so that they are no longer connected with the others there. An edge is non-manifold if
  /// more than two triangles meet at it, or two that face opposite sides.
  ///
  /// Mode 1 separates the triangles at non-manifold edges into pairs, so that a closed surface
  /// stays closed. A triangle without a partner gets a boundary edge. After a thousand copies, the
  /// remaining edges stay non-manifold. Mode 2 separates parts of the surface that have only a
  /// point in common. It also separates all triangles at non-manifold edges, which opens the
  /// surface there. Mode 3 does the same as mode 1, and then separates parts that have only a point
  /// in common.
  ///
  /// splitPoints receives an entry for each copy: the id of the copy as the key, and the point from
  /// which it was made, which can be a copy itself. `reporter` shows progress and may be null; it
  /// can't stop the operation.
  virtual void resolveNonmanifoldEdges(unsigned int mode,
                                       std::map<unsigned int, unsigned int>& splitPoints,
                                       ProgressReporter* reporter) = 0;

  // Features of edges and points are bits of a word, of which bits 24 to 29 must never be set (see
  // FeatureFlag). A check for several bits returns true when any of them is set.
  virtual unsigned int edgeFeature(unsigned int edge) const = 0;
  virtual bool checkEdgeFeature(unsigned int edge, FeatureFlag flag) const = 0;
  virtual bool checkEdgeFeatureNumber(unsigned int edge, unsigned char bit) const = 0;
  virtual void setEdgeFeature(unsigned int edge, unsigned int word) = 0;
  virtual void addEdgeFeature(unsigned int edge, unsigned int flags) = 0;
  virtual void removeEdgeFeature(unsigned int edge, unsigned int flags) = 0;

  virtual unsigned int pointFeature(unsigned int point) const = 0;
  virtual bool checkPointFeature(unsigned int point, unsigned int flags) const = 0;
  virtual bool checkPointFeatureNumber(unsigned int point, unsigned char bit) const = 0;
  virtual void setPointFeature(unsigned int point, unsigned int word) = 0;
  virtual void addPointFeature(unsigned int point, unsigned int flags) = 0;
  virtual void removePointFeature(unsigned int point, unsigned int flags) = 0;
  virtual void setPointPinned(unsigned int point, bool pinned) = 0;
  virtual bool pointPinned(unsigned int point) const = 0;

  virtual void dump(std::ostream& out) const = 0;

  // Return empty search trees. The caller inserts the ids that searches are to find.
  virtual SearchTree<Vec3<float>> createPointTree(int maxLeafSize) const = 0;
  virtual SearchTree<Vec3<float>> createNormalTree(int maxLeafSize) const = 0;
  virtual SearchTree<Vec2<float>> createTexCoordTree(unsigned int set, int maxLeafSize) const = 0;
  virtual SearchTree<Vec4<float>> createColorTree(unsigned int set, int maxLeafSize) const = 0;

  /// Removes triangles that have the same point at two or three corners.
  virtual void removeDegenerated() = 0;

  // Large meshes are compressed and decompressed on a thread pool that exists only for this call.
  // Starting it prints two lines to the standard output and sets the calling thread to normal
  // priority. Reading a mesh prints one line for each array of back references, those of
  // texture-coordinate sets included.

  /// Stores the mesh. Returns the identifier under which it can be read, or a null identifier when
  /// storing failed.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const = 0;

  /// Reads the mesh with the given identifier; the first stored mesh when `id` is null. Returns
  /// false on failure; the mesh is empty then.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id) = 0;

  virtual bool regularNeighbor(unsigned int neighbor) const = 0;
  virtual bool boundaryNeighbor(unsigned int neighbor) const = 0;
  virtual bool nonmanifoldNeighbor(unsigned int neighbor, bool degeneratedToo) const = 0;
  virtual bool degeneratedNeighbor(unsigned int neighbor) const = 0;

  virtual unsigned int prevEdge(unsigned int edge) const = 0;
  virtual unsigned int nextEdge(unsigned int edge) const = 0;
};

}  // namespace pxg::geometry
