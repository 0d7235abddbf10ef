// The interface of triangle meshes. RawMesh implements it; RawMeshBase forwards it to a mesh that
// it shares. Hosts keep meshes as std::shared_ptr<IRawMesh>.
//
// Elements have ids, which they keep while others come and go; 0xFFFFFFFF stands for none. Edge
// 3t + c runs from corner c of triangle t to the next corner. Ids, and numbers of attribute sets,
// are not checked, except where it is said: ask validPointId, triangleValid or edgeValid before.
// What a mesh doesn't have can't be read, set or added either: call createNormals, createTexCoords,
// createNeighbors and so on before.
//
// Threads may read a mesh at the same time. Storing, compacting and asking for a box count as
// changes, and those belong to one thread alone.
//
// Loops over whole meshes read the arrays of RawMesh instead of calling an operation per element:
// mesh.triangles()->forEachUsed passes over ids that are free. Those below numTriangles are all in
// use only after compact.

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

  /// Bits of an edge's feature word; who sets further bits names them.
  enum FeatureFlag : unsigned int {
    TEXCOORD_CUT_0 = 0x100,  ///< the surface is cut here in texture-coordinate set 0
    TEXCOORD_CUT_1 = 0x200,
    TEXCOORD_CUT_2 = 0x400,
    TEXCOORD_CUT_3 = 0x800,
  };

  /// Which triangles on three given points exist.
  enum TriangleExistanceState : unsigned int {
    NOT_EXISTING = 0,
    EXISTS_SAME_ORIENTATION = 1,
    EXISTS_OPPOSITE_ORIENTATION = 2,
    EXISTS_BOTH_ORIENTATIONS = 3,
  };

  /// Stands on an edge that starts at the point, until stop() is true.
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

  /// The mesh that a handle shares; empty for a mesh itself.
  virtual std::shared_ptr<RawMesh> rawMesh() { return {}; }
  virtual std::shared_ptr<RawMesh const> rawMesh() const { return {}; }

  // The arrays of a mesh come and go one by one. Creating an array also creates those that it rests
  // on, and changes nothing when it is there; creating and deleting answer false when they cannot.
  // A set number is below 8; deleting set 0xFFFFFFFF deletes the array of every set.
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

  // Attributes go by point id until they get an index triple for each triangle of their own. Until
  // then each point has a value, which is to be set: adding a value adds a point.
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

  // The features of an edge that its end points take over when they change.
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

  // One tangent frame for each corner, made from the texture coordinates of one set.
  virtual bool hasTangentSpaces(unsigned int texUnit) const = 0;
  virtual bool createTangentSpaces(unsigned int texUnit) = 0;
  virtual bool deleteTangentSpaces() = 0;
  virtual bool hasExplicitTangentSpaceIndices(unsigned int texUnit) const = 0;
  virtual void promoteTangentSpacesToIndexed() = 0;
  virtual bool createTangentSpaceIndices(unsigned int texUnit) = 0;
  virtual bool deleteTangentSpaceIndices() = 0;
  virtual unsigned int textureUnitForTangentSpace() const = 0;

  // Features of a triangle are bits of a word; a test for several bits is true for all of them.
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

  // Charts are the connected pieces of a texture-coordinate set; 0xFFFFFFFF is no chart.
  virtual bool createChartIdxArray(unsigned int set) = 0;
  virtual bool deleteChartIdxArray(unsigned int set) = 0;
  virtual bool hasChartIdxArray(unsigned int set) const = 0;
  virtual void setChartIdx(unsigned int triangle, unsigned int set, unsigned int chart) = 0;
  virtual unsigned int getChartIdx(unsigned int triangle, unsigned int set) const = 0;

  // Each texture-coordinate set has a neighbourhood of its own, in which seams are boundaries.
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
  /// Finds the charts anew. For texture coordinates that were merged by value see mergePoints.
  virtual bool buildTexCoordChartInfo(unsigned int set) = 0;

  /// Moves and scales the coordinates into the unit square; without useSetBox, those of triangles
  /// with three different corners decide.
  virtual void normalizeTexCoords(unsigned int set, bool useSetBox) = 0;

  virtual unsigned int getMaxChartId(unsigned int set) const = 0;
  virtual unsigned int numCharts(unsigned int set) const = 0;
  virtual unsigned int createTexCoordChart(unsigned int set) = 0;
  virtual bool deleteTexCoordChart(unsigned int chart, unsigned int set) = 0;
  virtual std::set<unsigned int> const& texCoordChart(unsigned int chart,
                                                      unsigned int set) const = 0;

  // Counts of elements, of slots in memory, and the largest ids; without elements, or without the
  // set, the largest id is 0xFFFFFFFF, so that one more is 0.
  virtual unsigned int numPoints() const = 0;
  virtual unsigned int capacityPoints() = 0;
  virtual unsigned int maxPointId() const = 0;
  virtual unsigned int numTriangles() const = 0;
  virtual unsigned int capacityTriangles() = 0;
  virtual unsigned int maxTriangleId() const = 0;

  // Triangles with given corners, whichever comes first: single-sided ones run the same way round,
  // opposite ones the other way, two-sided either. Given a triangle, another one on its corners is
  // looked for. These need the back references.
  virtual TriangleExistanceState triangleExists(Vec3<unsigned int> const& corners) const = 0;
  virtual unsigned int findTriangleSingleSided(unsigned int const& triangle) const = 0;
  virtual unsigned int findTriangleSingleSided(Vec3<unsigned int> const& corners) const = 0;
  virtual unsigned int findTriangleOpposite(unsigned int const& triangle) const = 0;
  virtual unsigned int findTriangleOpposite(Vec3<unsigned int> const& corners) const = 0;
  virtual unsigned int findTriangleTwoSided(unsigned int const& triangle) const = 0;
  virtual unsigned int findTriangleTwoSided(Vec3<unsigned int> const& corners) const = 0;

  /// Leaves only the first of triangles that have the same corners and run the same way round.
  virtual void uniqueTrianglesSingleSided() = 0;

  // The first edge from start to end, and all of them. These need the back references, too.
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

  // Boxes are kept until points or coordinates are added or set; what is written through references
  // shows after a recomputation.
  virtual BoundingBox<Vec3<float>> const& boundingBox(bool recompute = false) const = 0;
  virtual BoundingBox<Vec2<float>> const& texCoordBoundingBox(unsigned int set,
                                                              bool recompute) const = 0;

  /// Whether neighbours, back references and point states describe the triangles as they are.
  virtual bool validNeighborInfo() const = 0;

  /// Whether edits keep them so.
  virtual bool updatesNeighborInfo() const = 0;

  // Elements by id. References last until an element of the same kind is added. Where an attribute
  // has no index triples of its own, those of the triangles stand in for them, and writing them
  // changes the triangles.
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

  // The edge that runs the other way in the triangle beside, or one of the NEIGHBOR words.
  virtual unsigned int const& neighbor(unsigned int edge) const = 0;
  virtual Vec3<unsigned int> const& triangleNeighbors(unsigned int triangle) const = 0;

  /// The edges that start at the point, ascending.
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

  // Walks over the elements, in ascending order.
  virtual ConstIterator<Vec3<float>> pointStart() const = 0;
  virtual Iterator<Vec3<float>> pointStart() = 0;
  virtual ConstIterator<Vec3<unsigned int>> triangleStart() const = 0;
  virtual Iterator<Vec3<unsigned int>> triangleStart() = 0;
  virtual ConstIterator<Vec3<float>> normalStart() const = 0;
  virtual Iterator<Vec3<float>> normalStart() = 0;
  virtual ConstIterator<Vec3<unsigned int>> normalTriIndexStart() const = 0;
  virtual Iterator<Vec3<unsigned int>> normalTriIndexStart() = 0;

  /// Walks the edges that start at the point, in the order in which their triangles lie around it.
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

  // Tests of point states, edges and points.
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

  /// The normal of the triangles around the point, weighted by area.
  virtual Vec3<float> smoothedNormal(unsigned int point) const = 0;

  /// Whether the surface keeps its topology when the edge shrinks to a point.
  virtual bool isEdgeCollapseValid(unsigned int edge) const = 0;

  // New elements take the place that was freed last. What a mesh has for each point or triangle
  // grows with it. Adding the first point or triangle creates their array.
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

  // Splits need neighbours and back references. Without them they do nothing and answer 0xFFFFFFFF
  // or false.

  /// Returns the new point, where attributes take (1 - t) of the edge's start and t of its end. An
  /// edge that is not manifold stays whole, and the point unused.
  virtual unsigned int splitEdge(unsigned int edge, Vec3<float> const& position, float t) = 0;

  /// Splits at the centre and returns the point there: a new one, or the given one, which is moved.
  virtual unsigned int splitTriangle(unsigned int triangle, unsigned int point) = 0;

  /// newPoints receives the new point of each triangle.
  virtual bool splitTriangles(std::vector<unsigned int> const& triangles,
                              std::map<unsigned int, unsigned int>& newPoints) = 0;

  /// Makes room for longer back references before many edits.
  virtual void reserveBackRefs(unsigned int total, Array<int> const& capacities) = 0;

  /// Packs the back references after many edits.
  virtual void defragBackRefs(unsigned int minCapacity, unsigned int extra, bool shrink) = 0;

  /// Closes a loop of boundary edges with a fan of triangles around a new point. Appends these to
  /// newTriangles.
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

  // Removing an element leaves the triangles that use it alone. Those on a point are to be removed
  // before it: a mesh whose triangles name points that are gone can't always be stored.
  // Removing one that is gone does nothing.
  virtual void removePoint(unsigned int point) = 0;
  virtual void removeTriangle(unsigned int triangle) = 0;
  virtual void removeNormal(unsigned int normal) = 0;
  virtual void removeTexCoord(unsigned int texCoord, unsigned int set) = 0;
  virtual void removeColor(unsigned int color, unsigned int set) = 0;
  virtual void removeTangentSpace(unsigned int tangentSpace) = 0;

  /// Shrinks the edge to the point (1 - t) start + t end; the end nearer to it survives.
  virtual void edgeCollapse(unsigned int const& edge, float const& t) = 0;

  // Setting corners and indices leaves the neighbourhood as it was, unless told otherwise.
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

  /// Turns every triangle round; normals stay.
  virtual void changeOrientation() = 0;

  /// Turns normals that point away from their triangles. Triangles whose height is below 0.1, in
  /// the unit of the points, are too flat to tell.
  virtual void fixNormals() = 0;

  /// Finds the neighbours, back references and point states. Valid ones are kept unless rebuilding
  /// is forced; with keepValidLinks, edges that still run against each other stay neighbours.
  virtual bool buildNeighborInfo(bool forceRebuild, bool keepValidLinks) = 0;

  /// Switches the upkeep during edits on or off; on also builds what is not valid.
  virtual void doUpdateNeighborInfo(bool on) = 0;

  /// Joins the triangles of a soup, for instance:
  ///
  ///   mesh.mergePoints(/*distance*/ 1e-4f, /*mergeFlags*/ 1, /*compact*/ true,
  ///                    /*removeDegeneratedTriangles*/ true, /*texCoordDistance*/ 0,
  ///                    /*texCoordSet*/ 0, /*keepNonCoincidentPoints*/ false,
  ///                    /*keepUnusedPoints*/ false, /*cancel*/ {});
  ///
  /// Merges what lies closer than the distances; the bits of mergeFlags are points 1, normals 2,
  /// texture coordinates 4, colours 8, tangent frames 16, and with points 32: no triangle twice.
  /// Set 0xFFFFFFFF is every set. A true answer of cancel stops the operation.
  ///
  /// Points that no triangle uses go, unless they are kept: all of them, or those that did not lie
  /// in the same place as the point that took over. Compacting leaves only points, triangles,
  /// normals, texture coordinates, colours and edge features; a valid neighbourhood is built anew.
  ///
  /// Texture coordinates merge by value alone. Most models use parts of their texture twice, for
  /// mirrored halves say, and these then share coordinates: edges in the texture plane have four
  /// triangles and no neighbour, and charts fall apart. HealingOperator with MERGE_TOPOLOGICAL
  /// merges only what belongs together.
  virtual void mergePoints(float const& distance, unsigned int mergeFlags, bool compact,
                           bool removeDegeneratedTriangles, float texCoordDistance,
                           unsigned int texCoordSet, bool keepNonCoincidentPoints,
                           bool keepUnusedPoints, std::function<bool()> cancel) = 0;

  /// The same among the candidates alone.
  virtual void mergePointsCandidates(std::set<unsigned int> const& candidates,
                                     float const& distance, unsigned int mergeFlags, bool compact,
                                     bool removeDegeneratedTriangles, float texCoordDistance,
                                     unsigned int texCoordSet, bool keepNonCoincidentPoints,
                                     bool keepUnusedPoints, std::function<bool()> cancel) = 0;

  /// Gives points copies until every attribute goes by point id.
  virtual void unmergePoints() = 0;

  /// Smooth normals, split where triangles meet at more than angle degrees.
  virtual void generateNormals(float angle, bool mergeCoincident) = 0;

  // All zero.
  virtual void generateTexCoords(unsigned int set) = 0;
  virtual void generateColors(unsigned int set) = 0;

  virtual void clear() = 0;

  /// Points and normals; tangent frames stay.
  virtual void transform(Mat4<float> const& matrix) = 0;

  /// Appends the other mesh, with the attributes of both.
  virtual void combine(RawMesh const& other) = 0;

  /// Gives the edge to the two other corners of its triangles; false where that cannot be. The
  /// triangle of the edge keeps the corner at its start, with swapSides that at its end.
  virtual bool flipEdge(unsigned int edge, bool swapSides) = 0;

  /// Merges equal points and attribute values, as mergePoints does, and removes triangles that are
  /// there twice or face each other on the same points. No area is looked at, and the answer is
  /// always (0, 0). Reports to std::cerr.
  virtual Vec2<unsigned int> deleteZeroAreaTriangles(float const& area) = 0;

  /// False when the set has frames already and overwrite is false, or when something is missing.
  virtual bool calculateTangentSpace(unsigned int texUnit, bool overwrite) = 0;

  /// Gives copies to points where the surface is not a manifold: along edges with mode 1, between
  /// fans with 2, both with 3. Only mode 2 opens the surface, where more than two triangles meet at
  /// an edge; mode 1 stops after a thousand copies. splitPoints maps each copy to its point. The
  /// reporter isn't asked whether to stop.
  virtual void resolveNonmanifoldEdges(unsigned int mode,
                                       std::map<unsigned int, unsigned int>& splitPoints,
                                       ProgressReporter* reporter) = 0;

  // Features of edges and points are bits of a word; a test for several bits is true for any of
  // them.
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

  // Empty search trees; the caller inserts the ids that are to be found.
  virtual SearchTree<Vec3<float>> createPointTree(int maxLeafSize) const = 0;
  virtual SearchTree<Vec3<float>> createNormalTree(int maxLeafSize) const = 0;
  virtual SearchTree<Vec2<float>> createTexCoordTree(unsigned int set, int maxLeafSize) const = 0;
  virtual SearchTree<Vec4<float>> createColorTree(unsigned int set, int maxLeafSize) const = 0;

  /// Removes the triangles that name a point twice.
  virtual void removeDegenerated() = 0;

  // Large compressed meshes are stored and read with a thread pool of their own, which writes two
  // lines to the standard output and sets the calling thread to normal priority. Reading a mesh
  // with neighbours writes one line.

  /// The identifier of the stored mesh, null when storing failed.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const = 0;

  /// The first stored mesh when id is null; after a failure the mesh is empty.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id) = 0;

  virtual bool regularNeighbor(unsigned int neighbor) const = 0;
  virtual bool boundaryNeighbor(unsigned int neighbor) const = 0;
  virtual bool nonmanifoldNeighbor(unsigned int neighbor, bool degeneratedToo) const = 0;
  virtual bool degeneratedNeighbor(unsigned int neighbor) const = 0;

  virtual unsigned int prevEdge(unsigned int edge) const = 0;
  virtual unsigned int nextEdge(unsigned int edge) const = 0;
};

}  // namespace pxg::geometry
