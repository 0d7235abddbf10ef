// A handle to a mesh that can be passed around by value: copies of the handle share the mesh.

#pragma once

#include <utility>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

/// Forwards every operation to the RawMesh that it shares. A handle that was made from a null
/// pointer can only be copied, assigned and destroyed.
class SHAPEKERNEL_EXPORT RawMeshBase : public virtual IRawMesh {
 public:
  /// Creates a new mesh. The flags are those of RawMesh::CreateFlags.
  explicit RawMeshBase(int createFlags = 0) : m_mesh(std::make_shared<RawMesh>(createFlags)) {}
  // The parameter is taken by value and moved into the member, so a caller who passes a temporary
  // pays no extra reference count change. The constructor is not explicit: a function that takes a
  // RawMeshBase also accepts a shared_ptr<RawMesh>, and the new handle joins the existing owners
  // instead of copying the mesh. A null pointer is stored without a check. RawMeshBase(0) does not
  // come here, because the literal 0 matches the int constructor exactly and makes a new mesh with
  // flags 0.
  RawMeshBase(std::shared_ptr<RawMesh> mesh) : m_mesh(std::move(mesh)) {}
  // There is no move constructor, so a handle that is moved from keeps its mesh.
  RawMeshBase(RawMeshBase const&) = default;
  // Assignment changes which mesh this handle refers to; it does not write into the mesh that it
  // held before. Other copies of this handle keep the old mesh, and if there is no other owner the
  // old mesh is destroyed here, along with whatever references into it were still held. To add the
  // content of one mesh to another, use combine().
  RawMeshBase& operator=(RawMeshBase const&) = default;
  // Destroying a handle gives up one share. The mesh itself ends with its last owner, which may be
  // another handle or a shared_ptr obtained from rawMesh().
  ~RawMeshBase() override = default;

  // Returns another owner, so the mesh outlives this handle for as long as the result is kept. The
  // pointer is not dereferenced here, so a handle made from a null pointer gives back null, which
  // the caller can test before using the forwarding methods.
  std::shared_ptr<RawMesh> rawMesh() override { return m_mesh; }
  // The conversion to a pointer to const shares the same ownership count. It limits only what can
  // be done through this result: a const handle can still be copied into a non-const one, and that
  // copy can edit the same mesh.
  std::shared_ptr<RawMesh const> rawMesh() const override { return m_mesh; }

  // From here on each method makes one call on m_mesh with its arguments in the order the callee
  // expects, and tests neither the pointer nor the ids. When a virtual method is added to
  // IRawMesh, add its forwarder here too: a pure one left out makes this class abstract, and one
  // with a body would run on the handle instead of on the shared mesh.
  bool hasPoints() const override { return m_mesh->hasPoints(); }
  // The handle keeps no record of which arrays exist. After "b = a; a.createPoints();",
  // b.hasPoints() asks the same RawMesh and therefore sees the result of the call made through a.
  // The same holds for the other groups of has, create and delete methods.
  bool createPoints() override { return m_mesh->createPoints(); }
  bool deletePoints() override { return m_mesh->deletePoints(); }
  bool hasTriangles() const override { return m_mesh->hasTriangles(); }
  bool createTriangles() override { return m_mesh->createTriangles(); }
  bool deleteTriangles() override { return m_mesh->deleteTriangles(); }
  bool hasEdges() const override { return m_mesh->hasEdges(); }
  bool createEdges() override { return m_mesh->createEdges(); }
  bool hasNormals() const override { return m_mesh->hasNormals(); }
  bool createNormals() override { return m_mesh->createNormals(); }
  bool deleteNormals() override { return m_mesh->deleteNormals(); }
  bool hasExplicitNormalIndices() const override { return m_mesh->hasExplicitNormalIndices(); }
  // Returning the call is legal in a void method only while the callee returns void too. If the
  // RawMesh method gains a result, this line stops compiling, so the result can't be dropped
  // unnoticed.
  void promoteNormalsToIndexed() override { return m_mesh->promoteNormalsToIndexed(); }
  bool createNormalIndices() override { return m_mesh->createNormalIndices(); }
  bool deleteNormalIndices() override { return m_mesh->deleteNormalIndices(); }
  bool hasNeighbors() const override { return m_mesh->hasNeighbors(); }
  bool createNeighbors() override { return m_mesh->createNeighbors(); }
  bool deleteNeighbors() override { return m_mesh->deleteNeighbors(); }
  bool hasBackRefs() const override { return m_mesh->hasBackRefs(); }
  bool hasPointStates() const override { return m_mesh->hasPointStates(); }
  bool createBackRefs() override { return m_mesh->createBackRefs(); }
  bool deleteBackRefs() override { return m_mesh->deleteBackRefs(); }
  bool createPointStates() override { return m_mesh->createPointStates(); }
  bool deletePointStateFeatures() override { return m_mesh->deletePointStateFeatures(); }
  bool hasEdgeFeatures() const override { return m_mesh->hasEdgeFeatures(); }
  bool hasPointFeatures() const override { return m_mesh->hasPointFeatures(); }
  bool createEdgeFeatures() override { return m_mesh->createEdgeFeatures(); }
  bool deleteEdgeFeatures() override { return m_mesh->deleteEdgeFeatures(); }
  // The mask is passed to the shared mesh and is not a setting of this handle, so a change reaches
  // the users of the other copies as well. Code that needs another mask for a short time should
  // read the current one with getUpdatePointStateFeatureMask() first and put it back afterwards.
  void setUpdatePointStateFeatureMask(unsigned int mask) override {
    return m_mesh->setUpdatePointStateFeatureMask(mask);
  }
  // This getter and the check below are not const, so they can't be called through a const handle
  // or a const IRawMesh reference, although their names suggest plain queries.
  unsigned int getUpdatePointStateFeatureMask() override {
    return m_mesh->getUpdatePointStateFeatureMask();
  }
  bool checkUpdatePointStateForEdgeFeature(unsigned int flags) override {
    return m_mesh->checkUpdatePointStateForEdgeFeature(flags);
  }
  bool createPointFeatures() override { return m_mesh->createPointFeatures(); }
  // The set number is passed on as given, with no range check in this class. Here the set is the
  // sole argument; where a method takes more arguments, its position varies, so look at the
  // signature before writing a call.
  bool hasTexCoords(unsigned int set) const override { return m_mesh->hasTexCoords(set); }
  bool createTexCoords(unsigned int set) override { return m_mesh->createTexCoords(set); }
  bool deleteTexCoords(unsigned int set) override { return m_mesh->deleteTexCoords(set); }
  bool hasExplicitTexCoordIndices(unsigned int set) const override {
    return m_mesh->hasExplicitTexCoordIndices(set);
  }
  void promoteTexCoordsToIndexed(unsigned int set) override {
    return m_mesh->promoteTexCoordsToIndexed(set);
  }
  bool createTexCoordIndices(unsigned int set) override {
    return m_mesh->createTexCoordIndices(set);
  }
  bool deleteTexCoordIndices(unsigned int set) override {
    return m_mesh->deleteTexCoordIndices(set);
  }
  bool hasColors(unsigned int set) const override { return m_mesh->hasColors(set); }
  bool createColors(unsigned int set) override { return m_mesh->createColors(set); }
  bool deleteColors(unsigned int set) override { return m_mesh->deleteColors(set); }
  bool hasExplicitColorIndices(unsigned int set) const override {
    return m_mesh->hasExplicitColorIndices(set);
  }
  void promoteColorsToIndexed(unsigned int set) override {
    return m_mesh->promoteColorsToIndexed(set);
  }
  bool createColorIndices(unsigned int set) override { return m_mesh->createColorIndices(set); }
  bool deleteColorIndices(unsigned int set) override { return m_mesh->deleteColorIndices(set); }
  // The count comes before the set. Both are unsigned int, so a swapped call compiles:
  // setNumColorComponents(3, 0) passes count 3 for set 0, while setNumColorComponents(0, 3) passes
  // count 0 for set 3.
  void setNumColorComponents(unsigned int count, unsigned int set) override {
    return m_mesh->setNumColorComponents(count, set);
  }
  bool hasTangentSpaces(unsigned int texUnit) const override {
    return m_mesh->hasTangentSpaces(texUnit);
  }
  bool createTangentSpaces(unsigned int texUnit) override {
    return m_mesh->createTangentSpaces(texUnit);
  }
  // Unlike hasTangentSpaces() and createTangentSpaces(), this takes no texture unit, so a caller
  // can't limit the deletion to one unit. deleteTangentSpaceIndices() has the same form.
  // textureUnitForTangentSpace() reports a single unit number for the mesh.
  bool deleteTangentSpaces() override { return m_mesh->deleteTangentSpaces(); }
  bool hasExplicitTangentSpaceIndices(unsigned int texUnit) const override {
    return m_mesh->hasExplicitTangentSpaceIndices(texUnit);
  }
  void promoteTangentSpacesToIndexed() override { return m_mesh->promoteTangentSpacesToIndexed(); }
  bool createTangentSpaceIndices(unsigned int texUnit) override {
    return m_mesh->createTangentSpaceIndices(texUnit);
  }
  bool deleteTangentSpaceIndices() override { return m_mesh->deleteTangentSpaceIndices(); }
  unsigned int textureUnitForTangentSpace() const override {
    return m_mesh->textureUnitForTangentSpace();
  }
  bool createTriangleFeatureArray() override { return m_mesh->createTriangleFeatureArray(); }
  bool deleteTriangleFeatureArray() override { return m_mesh->deleteTriangleFeatureArray(); }
  bool hasTriangleFeatureArray() const override { return m_mesh->hasTriangleFeatureArray(); }
  unsigned int getTriangleFeature(unsigned int triangle) const override {
    return m_mesh->getTriangleFeature(triangle);
  }
  // The triangle comes first and the flags second in the add, remove and check methods. Both are
  // unsigned int, so the compiler does not notice if they are exchanged.
  void addTriangleFeature(unsigned int triangle, unsigned int flags) override {
    return m_mesh->addTriangleFeature(triangle, flags);
  }
  void removeTriangleFeature(unsigned int triangle, unsigned int flags) override {
    return m_mesh->removeTriangleFeature(triangle, flags);
  }
  bool checkTriangleFeature(unsigned int triangle, unsigned int flags) const override {
    return m_mesh->checkTriangleFeature(triangle, flags);
  }
  bool createTriangleFaceIdxArray() override { return m_mesh->createTriangleFaceIdxArray(); }
  bool deleteTriangleFaceIdxArray() override { return m_mesh->deleteTriangleFaceIdxArray(); }
  bool hasTriangleFaceIdxArray() const override { return m_mesh->hasTriangleFaceIdxArray(); }
  void setTriangleFaceIdx(unsigned int triangle, unsigned int face) override {
    return m_mesh->setTriangleFaceIdx(triangle, face);
  }
  unsigned int getTriangleFaceIdx(unsigned int triangle) const override {
    return m_mesh->getTriangleFaceIdx(triangle);
  }
  unsigned int getMaxTriangleFaceIdx() const override { return m_mesh->getMaxTriangleFaceIdx(); }
  bool createTriangleGroupIdArray() override { return m_mesh->createTriangleGroupIdArray(); }
  bool deleteTriangleGroupIdArray() override { return m_mesh->deleteTriangleGroupIdArray(); }
  bool hasTriangleGroupIdArray() const override { return m_mesh->hasTriangleGroupIdArray(); }
  void setTriangleGroupId(unsigned int triangle, unsigned int group) override {
    return m_mesh->setTriangleGroupId(triangle, group);
  }
  unsigned int getTriangleGroupId(unsigned int triangle) const override {
    return m_mesh->getTriangleGroupId(triangle);
  }
  unsigned int maxTriangleGroupId() const override { return m_mesh->maxTriangleGroupId(); }
  bool createChartIdxArray(unsigned int set) override { return m_mesh->createChartIdxArray(set); }
  bool deleteChartIdxArray(unsigned int set) override { return m_mesh->deleteChartIdxArray(set); }
  bool hasChartIdxArray(unsigned int set) const override { return m_mesh->hasChartIdxArray(set); }
  // The set stands between the triangle and the chart. setChartIdx(5, 0, 2) passes triangle 5, set
  // 0 and chart 2, and getChartIdx(5, 0) asks for the value again. Moving the set to the end, as
  // in most of the neighbouring signatures, would still compile and would address another set.
  void setChartIdx(unsigned int triangle, unsigned int set, unsigned int chart) override {
    return m_mesh->setChartIdx(triangle, set, chart);
  }
  unsigned int getChartIdx(unsigned int triangle, unsigned int set) const override {
    return m_mesh->getChartIdx(triangle, set);
  }
  bool hasTexCoordBackRefs(unsigned int set) const override {
    return m_mesh->hasTexCoordBackRefs(set);
  }
  // The create and build steps for these back references are separate calls on the mesh. This
  // class does not run one from the other and does not check their order.
  bool createTexCoordBackRefs(unsigned int set) override {
    return m_mesh->createTexCoordBackRefs(set);
  }
  bool deleteTexCoordBackRefs(unsigned int set) override {
    return m_mesh->deleteTexCoordBackRefs(set);
  }
  EdgeList texCoordBackRefs(unsigned int texCoord, unsigned int set) const override {
    return m_mesh->texCoordBackRefs(texCoord, set);
  }
  bool hasTexCoordStates(unsigned int set) const override { return m_mesh->hasTexCoordStates(set); }
  bool createTexCoordStates(unsigned int set) override { return m_mesh->createTexCoordStates(set); }
  bool deleteTexCoordStates(unsigned int set) override { return m_mesh->deleteTexCoordStates(set); }
  // This query is const, whereas pointState(), its counterpart for points, is not. Code that has
  // just a const handle can therefore ask for the state of a texture coordinate but not for that
  // of a point.
  PointState texCoordState(unsigned int texCoord, unsigned int set) const override {
    return m_mesh->texCoordState(texCoord, set);
  }
  bool unusedTexCoord(unsigned int texCoord, unsigned int set) const override {
    return m_mesh->unusedTexCoord(texCoord, set);
  }
  bool hasTexCoordNeighbors(unsigned int set) const override {
    return m_mesh->hasTexCoordNeighbors(set);
  }
  bool createTexCoordNeighbors(unsigned int set) override {
    return m_mesh->createTexCoordNeighbors(set);
  }
  bool deleteTexCoordNeighbors(unsigned int set) override {
    return m_mesh->deleteTexCoordNeighbors(set);
  }
  bool buildTexCoordBackRefs(unsigned int set) override {
    return m_mesh->buildTexCoordBackRefs(set);
  }
  bool validTexCoordNeighborInfo(unsigned int set) const override {
    return m_mesh->validTexCoordNeighborInfo(set);
  }
  // The invalidation acts on the shared mesh, so validTexCoordNeighborInfo() must be asked again
  // by code that tested it earlier through another copy of the handle.
  void invalidateTexCoordNeighborInfo(unsigned int set) override {
    return m_mesh->invalidateTexCoordNeighborInfo(set);
  }
  // The two switches are adjacent bools, which the compiler can't tell apart if they are
  // exchanged. An override does not inherit default arguments, so a call through RawMeshBase must
  // spell out all three values even if the interface declares defaults for them.
  bool buildTexCoordNeighborInfo(unsigned int set, bool forceRebuild,
                                 bool keepValidLinks) override {
    return m_mesh->buildTexCoordNeighborInfo(set, forceRebuild, keepValidLinks);
  }
  unsigned int texCoordNeighbor(unsigned int edge, unsigned int set) const override {
    return m_mesh->texCoordNeighbor(edge, set);
  }
  // The set comes first here but last in texCoordNeighbor(). setTexCoordNeighbor(0, 7, 12) passes
  // set 0, edge 7 and neighbor 12, and the matching read is texCoordNeighbor(7, 0). All of these
  // are unsigned int, so the wrong order compiles.
  void setTexCoordNeighbor(unsigned int set, unsigned int edge, unsigned int neighbor) override {
    return m_mesh->setTexCoordNeighbor(set, edge, neighbor);
  }
  bool buildTexCoordChartInfo(unsigned int set) override {
    return m_mesh->buildTexCoordChartInfo(set);
  }
  void normalizeTexCoords(unsigned int set, bool useSetBox) override {
    return m_mesh->normalizeTexCoords(set, useSetBox);
  }
  unsigned int getMaxChartId(unsigned int set) const override { return m_mesh->getMaxChartId(set); }
  unsigned int numCharts(unsigned int set) const override { return m_mesh->numCharts(set); }
  unsigned int createTexCoordChart(unsigned int set) override {
    return m_mesh->createTexCoordChart(set);
  }
  // The chart comes first and the set second, as in texCoordChart(). createTexCoordChart() takes
  // the set alone and returns an unsigned int from the mesh.
  bool deleteTexCoordChart(unsigned int chart, unsigned int set) override {
    return m_mesh->deleteTexCoordChart(chart, set);
  }
  // Returns a reference to the set of ids, not a copy. Copy it before a loop that edits the charts
  // or their triangles, since such an edit may change the container that is being walked. The
  // reference is also of no use once the last owner of the mesh is gone.
  std::set<unsigned int> const& texCoordChart(unsigned int chart, unsigned int set) const override {
    return m_mesh->texCoordChart(chart, set);
  }
  unsigned int numPoints() const override { return m_mesh->numPoints(); }
  // The capacity queries are not const, in contrast to the num and max queries around them, so
  // they need a non-const handle.
  unsigned int capacityPoints() override { return m_mesh->capacityPoints(); }
  unsigned int maxPointId() const override { return m_mesh->maxPointId(); }
  unsigned int numTriangles() const override { return m_mesh->numTriangles(); }
  unsigned int capacityTriangles() override { return m_mesh->capacityTriangles(); }
  unsigned int maxTriangleId() const override { return m_mesh->maxTriangleId(); }
  TriangleExistanceState triangleExists(Vec3<unsigned int> const& corners) const override {
    return m_mesh->triangleExists(corners);
  }
  // The argument types choose the overload: an unsigned int is taken as the id of a triangle, a
  // Vec3<unsigned int> as its three corners. The corner form lets a caller search for a triangle
  // without having an id for it. The opposite and two-sided searches below come in the same two
  // forms.
  unsigned int findTriangleSingleSided(unsigned int const& triangle) const override {
    return m_mesh->findTriangleSingleSided(triangle);
  }
  unsigned int findTriangleSingleSided(Vec3<unsigned int> const& corners) const override {
    return m_mesh->findTriangleSingleSided(corners);
  }
  unsigned int findTriangleOpposite(unsigned int const& triangle) const override {
    return m_mesh->findTriangleOpposite(triangle);
  }
  unsigned int findTriangleOpposite(Vec3<unsigned int> const& corners) const override {
    return m_mesh->findTriangleOpposite(corners);
  }
  unsigned int findTriangleTwoSided(unsigned int const& triangle) const override {
    return m_mesh->findTriangleTwoSided(triangle);
  }
  unsigned int findTriangleTwoSided(Vec3<unsigned int> const& corners) const override {
    return m_mesh->findTriangleTwoSided(corners);
  }
  void uniqueTrianglesSingleSided() override { return m_mesh->uniqueTrianglesSingleSided(); }
  // The two points are given as start and then end. findEdge() returns one id, while findEdges()
  // hands over an array, so use the latter where more than one edge may join the same points.
  unsigned int findEdge(unsigned int const& start, unsigned int const& end) const override {
    return m_mesh->findEdge(start, end);
  }
  // The output array is the first argument, ahead of the two points. It is passed to the mesh as
  // it is; this method does not empty it first.
  void findEdges(Array<unsigned int>& edges, unsigned int const& start,
                 unsigned int const& end) const override {
    return m_mesh->findEdges(edges, start, end);
  }
  unsigned int numEdges() const override { return m_mesh->numEdges(); }
  unsigned int maxEdgeId() const override { return m_mesh->maxEdgeId(); }
  unsigned int numNormals() const override { return m_mesh->numNormals(); }
  unsigned int capacityNormals() override { return m_mesh->capacityNormals(); }
  unsigned int maxNormalId() const override { return m_mesh->maxNormalId(); }
  unsigned int numNormalIndices() const override { return m_mesh->numNormalIndices(); }
  unsigned int maxNormalIndexId() const override { return m_mesh->maxNormalIndexId(); }
  unsigned int numTexCoordSets() const override { return m_mesh->numTexCoordSets(); }
  unsigned int numTexCoords(unsigned int set) const override { return m_mesh->numTexCoords(set); }
  unsigned int capacityTexCoords(unsigned int set) override {
    return m_mesh->capacityTexCoords(set);
  }
  unsigned int maxTexCoordId(unsigned int set) const override { return m_mesh->maxTexCoordId(set); }
  unsigned int numTexCoordIndices(unsigned int set) const override {
    return m_mesh->numTexCoordIndices(set);
  }
  unsigned int maxTexCoordIndexId(unsigned int set) const override {
    return m_mesh->maxTexCoordIndexId(set);
  }
  unsigned int numColorSets() const override { return m_mesh->numColorSets(); }
  unsigned int numColors(unsigned int set) const override { return m_mesh->numColors(set); }
  unsigned int capacityColors(unsigned int set) override { return m_mesh->capacityColors(set); }
  unsigned int maxColorId(unsigned int set) const override { return m_mesh->maxColorId(set); }
  unsigned int numColorIndices(unsigned int set) const override {
    return m_mesh->numColorIndices(set);
  }
  unsigned int maxColorIndexId(unsigned int set) const override {
    return m_mesh->maxColorIndexId(set);
  }
  unsigned int numColorComponents(unsigned int set) const override {
    return m_mesh->numColorComponents(set);
  }
  unsigned int numTangentSpaces() const override { return m_mesh->numTangentSpaces(); }
  unsigned int capacityTangentSpaces() override { return m_mesh->capacityTangentSpaces(); }
  unsigned int maxTangentSpaceId() const override { return m_mesh->maxTangentSpaceId(); }
  unsigned int numTangentSpaceIndices() const override { return m_mesh->numTangentSpaceIndices(); }
  unsigned int maxTangentSpaceIndexId() const override { return m_mesh->maxTangentSpaceIndexId(); }
  // Returns a reference to a box held by the mesh, so copy the box if the old extent is needed
  // after an edit. The default for recompute is taken from the static type of the call:
  // handle.boundingBox() passes false because of this declaration, whereas a call through IRawMesh
  // uses the default declared there, so the two should agree.
  BoundingBox<Vec3<float>> const& boundingBox(bool recompute = false) const override {
    return m_mesh->boundingBox(recompute);
  }
  // Unlike boundingBox(), this has no default for recompute in this class, so a call through a
  // RawMeshBase must state it.
  BoundingBox<Vec2<float>> const& texCoordBoundingBox(unsigned int set,
                                                      bool recompute) const override {
    return m_mesh->texCoordBoundingBox(set, recompute);
  }
  bool validNeighborInfo() const override { return m_mesh->validNeighborInfo(); }
  bool updatesNeighborInfo() const override { return m_mesh->updatesNeighborInfo(); }
  // Gives write access to the point itself. An assignment through the reference does not go
  // through setPoint(), so whatever setPoint() does besides storing the value is not done. The
  // parameter hides the method of the same name inside the body; the call works because the name
  // after m_mesh-> is looked up in RawMesh.
  Vec3<float>& point(unsigned int point) override { return m_mesh->point(point); }
  // m_mesh points to a non-const RawMesh even inside a const method, because the constness of a
  // shared_ptr does not carry over to its target. Overload resolution therefore considers the
  // non-const overload first, and its result is then bound to a const reference. That suffices
  // here, because a reference to T converts to a reference to const T without creating a new
  // object.
  Vec3<float> const& point(unsigned int point) const override { return m_mesh->point(point); }
  bool validPointId(unsigned int point) const override { return m_mesh->validPointId(point); }
  // The id is returned by reference, so the callee must return a reference as well. If it returned
  // a value, the reference handed out here would refer to a temporary that ends with the return
  // statement. Callers that go on to edit the mesh should store the id in a plain unsigned int,
  // because a reference may show the new value after the edit.
  unsigned int const& edgeStart(unsigned int edge) const override {
    return m_mesh->edgeStart(edge);
  }
  unsigned int const& edgeEnd(unsigned int edge) const override { return m_mesh->edgeEnd(edge); }
  Vec3<float> const& edgeStartPoint(unsigned int edge) const override {
    return m_mesh->edgeStartPoint(edge);
  }
  Vec3<float> const& edgeEndPoint(unsigned int edge) const override {
    return m_mesh->edgeEndPoint(edge);
  }
  unsigned int const& edgeStartNormalId(unsigned int edge) const override {
    return m_mesh->edgeStartNormalId(edge);
  }
  unsigned int const& edgeEndNormalId(unsigned int edge) const override {
    return m_mesh->edgeEndNormalId(edge);
  }
  Vec3<float> const& edgeStartNormal(unsigned int edge) const override {
    return m_mesh->edgeStartNormal(edge);
  }
  Vec3<float> const& edgeEndNormal(unsigned int edge) const override {
    return m_mesh->edgeEndNormal(edge);
  }
  // The edge comes first and the set second. The same order is used by the other edge queries for
  // texture coordinates and colors.
  unsigned int const& edgeStartTexCoordId(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeStartTexCoordId(edge, set);
  }
  unsigned int const& edgeEndTexCoordId(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeEndTexCoordId(edge, set);
  }
  Vec2<float> const& edgeStartTexCoord(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeStartTexCoord(edge, set);
  }
  Vec2<float> const& edgeEndTexCoord(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeEndTexCoord(edge, set);
  }
  unsigned int const& edgeStartColorId(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeStartColorId(edge, set);
  }
  unsigned int const& edgeEndColorId(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeEndColorId(edge, set);
  }
  Vec4<float> const& edgeStartColor(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeStartColor(edge, set);
  }
  Vec4<float> const& edgeEndColor(unsigned int edge, unsigned int set) const override {
    return m_mesh->edgeEndColor(edge, set);
  }
  unsigned int const& edgeStartTangentSpaceId(unsigned int edge) const override {
    return m_mesh->edgeStartTangentSpaceId(edge);
  }
  unsigned int const& edgeEndTangentSpaceId(unsigned int edge) const override {
    return m_mesh->edgeEndTangentSpaceId(edge);
  }
  Vec3<float> const& edgeStartTangent(unsigned int edge) const override {
    return m_mesh->edgeStartTangent(edge);
  }
  Vec3<float> const& edgeEndTangent(unsigned int edge) const override {
    return m_mesh->edgeEndTangent(edge);
  }
  Vec3<float> const& edgeStartBinormal(unsigned int edge) const override {
    return m_mesh->edgeStartBinormal(edge);
  }
  Vec3<float> const& edgeEndBinormal(unsigned int edge) const override {
    return m_mesh->edgeEndBinormal(edge);
  }
  // The two points are written to variables of the caller, so unlike the results of
  // edgeStartPoint() and edgeEndPoint() they stay as they are when the mesh changes later.
  void edgePoints(unsigned int edge, Vec3<float>& start, Vec3<float>& end) const override {
    return m_mesh->edgePoints(edge, start, end);
  }
  // The vector is returned by value, so it does not depend on the life of the mesh.
  // reverseEdgeVector() is forwarded as a call of its own and is not computed here by negating
  // this result.
  Vec3<float> edgeVector(unsigned int const& edge) const override {
    return m_mesh->edgeVector(edge);
  }
  Vec3<float> reverseEdgeVector(unsigned int const& edge) const override {
    return m_mesh->reverseEdgeVector(edge);
  }
  // Refers to the corner ids inside the mesh. Copy the Vec3 before a call such as setTriangle() or
  // changeOrientation() if the old corners are still needed.
  Vec3<unsigned int> const& triangle(unsigned int triangle) const override {
    return m_mesh->triangle(triangle);
  }
  void trianglePoints(unsigned int triangle, Vec3<float>& point0, Vec3<float>& point1,
                      Vec3<float>& point2) const override {
    return m_mesh->trianglePoints(triangle, point0, point1, point2);
  }
  Vec3<unsigned int> const& triangleNormalIndices(unsigned int triangle) const override {
    return m_mesh->triangleNormalIndices(triangle);
  }
  void triangleNormals(unsigned int triangle, Vec3<float>& normal0, Vec3<float>& normal1,
                       Vec3<float>& normal2) const override {
    return m_mesh->triangleNormals(triangle, normal0, normal1, normal2);
  }
  Vec3<unsigned int> const& triangleTexCoordIndices(unsigned int triangle,
                                                    unsigned int set) const override {
    return m_mesh->triangleTexCoordIndices(triangle, set);
  }
  // The set comes after the three outputs, whereas triangleTexCoordIndices() has it right after
  // the triangle. triangleColors() follows the same pattern as this method.
  void triangleTexCoords(unsigned int triangle, Vec2<float>& uv0, Vec2<float>& uv1,
                         Vec2<float>& uv2, unsigned int set) const override {
    return m_mesh->triangleTexCoords(triangle, uv0, uv1, uv2, set);
  }
  Vec3<unsigned int> const& triangleColorIndices(unsigned int triangle,
                                                 unsigned int set) const override {
    return m_mesh->triangleColorIndices(triangle, set);
  }
  void triangleColors(unsigned int triangle, Vec4<float>& c0, Vec4<float>& c1, Vec4<float>& c2,
                      unsigned int set) const override {
    return m_mesh->triangleColors(triangle, c0, c1, c2, set);
  }
  Vec3<unsigned int> const& triangleTangentSpaceIndices(unsigned int triangle) const override {
    return m_mesh->triangleTangentSpaceIndices(triangle);
  }
  // The six outputs share one type, so the compiler can't detect a wrong order. They go on as
  // declared: t0, t1 and t2 first, then b0, b1 and b2, not in pairs for each corner.
  void triangleTangentSpaces(unsigned int triangle, Vec3<float>& t0, Vec3<float>& t1,
                             Vec3<float>& t2, Vec3<float>& b0, Vec3<float>& b1,
                             Vec3<float>& b2) const override {
    return m_mesh->triangleTangentSpaces(triangle, t0, t1, t2, b0, b1, b2);
  }
  void triangleEdgeIDs(unsigned int triangle, unsigned int& e0, unsigned int& e1,
                       unsigned int& e2) const override {
    return m_mesh->triangleEdgeIDs(triangle, e0, e1, e2);
  }
  // Returns a reference to the stored entry, in contrast to texCoordNeighbor(), which returns a
  // value. When walking from edge to edge while the mesh is edited, copy the id at each step.
  unsigned int const& neighbor(unsigned int edge) const override { return m_mesh->neighbor(edge); }
  Vec3<unsigned int> const& triangleNeighbors(unsigned int triangle) const override {
    return m_mesh->triangleNeighbors(triangle);
  }
  // The list comes back by value, but whether its elements are independent of the mesh depends on
  // EdgeList. Don't assume that it is a snapshot when editing the mesh during a walk over it.
  EdgeList backRefs(unsigned int point) const override { return m_mesh->backRefs(point); }
  Vec3<float>& normal(unsigned int normal) override { return m_mesh->normal(normal); }
  Vec3<float> const& normal(unsigned int normal) const override { return m_mesh->normal(normal); }
  // This overload is chosen on a non-const handle even if the caller only reads. It allows the
  // indices to be overwritten without setNormalIndices(); use a const handle or a const reference
  // to get the read-only overload below.
  Vec3<unsigned int>& normalTriIndices(unsigned int triangle) override {
    return m_mesh->normalTriIndices(triangle);
  }
  Vec3<unsigned int> const& normalTriIndices(unsigned int triangle) const override {
    return m_mesh->normalTriIndices(triangle);
  }
  PointState pointState(unsigned int point) override { return m_mesh->pointState(point); }
  Vec2<float>& texCoord(unsigned int texCoord, unsigned int set) override {
    return m_mesh->texCoord(texCoord, set);
  }
  Vec2<float> const& texCoord(unsigned int texCoord, unsigned int set) const override {
    return m_mesh->texCoord(texCoord, set);
  }
  Vec3<unsigned int>& texCoordTriIndices(unsigned int triangle, unsigned int set) override {
    return m_mesh->texCoordTriIndices(triangle, set);
  }
  Vec3<unsigned int> const& texCoordTriIndices(unsigned int triangle,
                                               unsigned int set) const override {
    return m_mesh->texCoordTriIndices(triangle, set);
  }
  Vec4<float>& color(unsigned int color, unsigned int set) override {
    return m_mesh->color(color, set);
  }
  Vec4<float> const& color(unsigned int color, unsigned int set) const override {
    return m_mesh->color(color, set);
  }
  Vec3<unsigned int>& colorTriIndices(unsigned int triangle, unsigned int set) override {
    return m_mesh->colorTriIndices(triangle, set);
  }
  Vec3<unsigned int> const& colorTriIndices(unsigned int triangle,
                                            unsigned int set) const override {
    return m_mesh->colorTriIndices(triangle, set);
  }
  Vec3<float>& tangent(unsigned int tangent) override { return m_mesh->tangent(tangent); }
  Vec3<float> const& tangent(unsigned int tangent) const override {
    return m_mesh->tangent(tangent);
  }
  Vec3<unsigned int>& tangentSpaceTriIndices(unsigned int triangle) override {
    return m_mesh->tangentSpaceTriIndices(triangle);
  }
  Vec3<unsigned int> const& tangentSpaceTriIndices(unsigned int triangle) const override {
    return m_mesh->tangentSpaceTriIndices(triangle);
  }
  Vec3<float>& binormal(unsigned int binormal) override { return m_mesh->binormal(binormal); }
  Vec3<float> const& binormal(unsigned int binormal) const override {
    return m_mesh->binormal(binormal);
  }
  ConstIterator<Vec3<float>> pointStart() const override {
    // The cast is needed because m_mesh points to a non-const RawMesh. Without it the call would
    // select the non-const pointStart(), whose result is an Iterator and not the ConstIterator
    // promised here. The const methods that return references can do without the cast, but an
    // iterator of another class type is not such a simple conversion. The other const methods that
    // return a ConstIterator do the same.
    return std::as_const(*m_mesh).pointStart();
  }
  Iterator<Vec3<float>> pointStart() override { return m_mesh->pointStart(); }
  ConstIterator<Vec3<unsigned int>> triangleStart() const override {
    return std::as_const(*m_mesh).triangleStart();
  }
  Iterator<Vec3<unsigned int>> triangleStart() override { return m_mesh->triangleStart(); }
  ConstIterator<Vec3<float>> normalStart() const override {
    return std::as_const(*m_mesh).normalStart();
  }
  Iterator<Vec3<float>> normalStart() override { return m_mesh->normalStart(); }
  ConstIterator<Vec3<unsigned int>> normalTriIndexStart() const override {
    return std::as_const(*m_mesh).normalTriIndexStart();
  }
  Iterator<Vec3<unsigned int>> normalTriIndexStart() override {
    return m_mesh->normalTriIndexStart();
  }
  // There is one fanStart() in this class, a const one, so no cast is needed to pick an overload.
  // The iterator is an object held by a shared_ptr, and copies of that pointer advance the same
  // iterator: give each independent walk its own call.
  std::shared_ptr<IFanIterator> fanStart(unsigned int const& point) const override {
    return m_mesh->fanStart(point);
  }
  ConstIterator<Vec2<float>> texCoordStart(unsigned int set) const override {
    return std::as_const(*m_mesh).texCoordStart(set);
  }
  Iterator<Vec2<float>> texCoordStart(unsigned int set) override {
    return m_mesh->texCoordStart(set);
  }
  ConstIterator<Vec3<unsigned int>> texCoordTriIndexStart(unsigned int set) const override {
    return std::as_const(*m_mesh).texCoordTriIndexStart(set);
  }
  Iterator<Vec3<unsigned int>> texCoordTriIndexStart(unsigned int set) override {
    return m_mesh->texCoordTriIndexStart(set);
  }
  ConstIterator<Vec4<float>> colorStart(unsigned int set) const override {
    return std::as_const(*m_mesh).colorStart(set);
  }
  // A non-const handle gets the writable iterator even for a loop that only reads. Call this
  // through a const reference to the handle to obtain the ConstIterator version.
  Iterator<Vec4<float>> colorStart(unsigned int set) override { return m_mesh->colorStart(set); }
  ConstIterator<Vec3<unsigned int>> colorTriIndexStart(unsigned int set) const override {
    return std::as_const(*m_mesh).colorTriIndexStart(set);
  }
  Iterator<Vec3<unsigned int>> colorTriIndexStart(unsigned int set) override {
    return m_mesh->colorTriIndexStart(set);
  }
  ConstIterator<Vec3<float>> tangentStart() const override {
    return std::as_const(*m_mesh).tangentStart();
  }
  Iterator<Vec3<float>> tangentStart() override { return m_mesh->tangentStart(); }
  ConstIterator<Vec3<unsigned int>> tangentSpaceTriIndexStart() const override {
    return std::as_const(*m_mesh).tangentSpaceTriIndexStart();
  }
  Iterator<Vec3<unsigned int>> tangentSpaceTriIndexStart() override {
    return m_mesh->tangentSpaceTriIndexStart();
  }
  ConstIterator<Vec3<float>> binormalStart() const override {
    return std::as_const(*m_mesh).binormalStart();
  }
  Iterator<Vec3<float>> binormalStart() override { return m_mesh->binormalStart(); }
  // The argument is named as a back reference value, while regularPoint() and unusedPoint() take a
  // point. All are unsigned int, so passing a point here by mistake would compile and ask a
  // different question.
  bool regularBackRef(unsigned int value) const override { return m_mesh->regularBackRef(value); }
  bool boundaryBackRef(unsigned int value) const override { return m_mesh->boundaryBackRef(value); }
  bool nonmanifoldBackRef(unsigned int value) const override {
    return m_mesh->nonmanifoldBackRef(value);
  }
  bool regularEdge(unsigned int edge) const override { return m_mesh->regularEdge(edge); }
  bool boundaryEdge(unsigned int edge) const override { return m_mesh->boundaryEdge(edge); }
  // Here degeneratedToo has to be given by the caller in a call through this class, and
  // nonmanifoldNeighbor() has the same extra argument. The tests for regular, boundary and
  // degenerated edges take the edge alone.
  bool nonmanifoldEdge(unsigned int edge, bool degeneratedToo) const override {
    return m_mesh->nonmanifoldEdge(edge, degeneratedToo);
  }
  bool degeneratedEdge(unsigned int edge) const override { return m_mesh->degeneratedEdge(edge); }
  bool regularPoint(unsigned int point) const override { return m_mesh->regularPoint(point); }
  bool boundaryPoint(unsigned int point) const override { return m_mesh->boundaryPoint(point); }
  bool nonmanifoldPoint(unsigned int point) const override {
    return m_mesh->nonmanifoldPoint(point);
  }
  bool unusedPoint(unsigned int point) const override { return m_mesh->unusedPoint(point); }
  bool edgeValid(unsigned int const& edge) const override { return m_mesh->edgeValid(edge); }
  bool triangleValid(unsigned int const& triangle) const override {
    return m_mesh->triangleValid(triangle);
  }
  Vec3<float> edgeMidPoint(unsigned int edge) const override { return m_mesh->edgeMidPoint(edge); }
  unsigned int triangleFromEdge(unsigned int edge) const override {
    return m_mesh->triangleFromEdge(edge);
  }
  // The corner overload can be asked about three points that don't form a triangle of the mesh
  // yet, for example before an addTriangle() or setTriangle() call. The overload below takes the
  // id of a triangle.
  Vec3<float> triangleNormal(Vec3<unsigned int> const& corners, bool normalize) const override {
    return m_mesh->triangleNormal(corners, normalize);
  }
  Vec3<float> triangleNormal(unsigned int triangle, bool normalize) const override {
    return m_mesh->triangleNormal(triangle, normalize);
  }
  Vec3<float> triangleCenter(Vec3<unsigned int> const& corners) const override {
    return m_mesh->triangleCenter(corners);
  }
  Vec3<float> triangleCenter(unsigned int triangle) const override {
    return m_mesh->triangleCenter(triangle);
  }
  Vec3<float> smoothedNormal(unsigned int point) const override {
    return m_mesh->smoothedNormal(point);
  }
  // A query that leaves the decision to the caller: edgeCollapse() below forwards without asking
  // this first. Code that depends on the answer must call it before each collapse, as an earlier
  // collapse may have changed the surroundings.
  bool isEdgeCollapseValid(unsigned int edge) const override {
    return m_mesh->isEdgeCollapseValid(edge);
  }
  // The position goes on by reference and is not copied here. In addPoint(point(3)) the mesh thus
  // receives a reference into its own data; take a local copy first if that matters. The returned
  // id is the way to name the new point in addTriangle().
  unsigned int addPoint(Vec3<float> const& position) override { return m_mesh->addPoint(position); }
  unsigned int addPoint(float const& x, float const& y, float const& z) override {
    return m_mesh->addPoint(x, y, z);
  }
  unsigned int duplicatePoint(unsigned int point) override { return m_mesh->duplicatePoint(point); }
  void reservePoints(unsigned int count) override { return m_mesh->reservePoints(count); }
  unsigned int addTriangle(Vec3<unsigned int> const& corners) override {
    return m_mesh->addTriangle(corners);
  }
  // Passes the three ids in the order given. The order of the corners sets the direction of the
  // edges, so addTriangle(0, 1, 2) and addTriangle(0, 2, 1) describe opposite orientations.
  unsigned int addTriangle(unsigned int a, unsigned int b, unsigned int c) override {
    return m_mesh->addTriangle(a, b, c);
  }
  void reserveTriangles(unsigned int count) override { return m_mesh->reserveTriangles(count); }
  unsigned int addNormal(Vec3<float> const& normal) override { return m_mesh->addNormal(normal); }
  unsigned int addNormal(float const& x, float const& y, float const& z) override {
    return m_mesh->addNormal(x, y, z);
  }
  void reserveNormals(unsigned int count) override { return m_mesh->reserveNormals(count); }
  unsigned int splitEdge(unsigned int edge, Vec3<float> const& position, float t) override {
    return m_mesh->splitEdge(edge, position, t);
  }
  unsigned int splitTriangle(unsigned int triangle, unsigned int point) override {
    return m_mesh->splitTriangle(triangle, point);
  }
  // The map belongs to the caller and is handed over as it is, including the entries it already
  // holds. The vector of triangles is read-only for the callee.
  bool splitTriangles(std::vector<unsigned int> const& triangles,
                      std::map<unsigned int, unsigned int>& newPoints) override {
    return m_mesh->splitTriangles(triangles, newPoints);
  }
  void reserveBackRefs(unsigned int total, Array<int> const& capacities) override {
    return m_mesh->reserveBackRefs(total, capacities);
  }
  void defragBackRefs(unsigned int minCapacity, unsigned int extra, bool shrink) override {
    return m_mesh->defragBackRefs(minCapacity, extra, shrink);
  }
  // Both outputs belong to the caller and are not reset here. The method returns nothing, so the
  // result has to be read from newTriangles and newPoint after the call.
  void fillSmallHole(std::vector<unsigned int> const& holeEdges,
                     std::vector<unsigned int>& newTriangles, unsigned int& newPoint) override {
    return m_mesh->fillSmallHole(holeEdges, newTriangles, newPoint);
  }
  unsigned int addTexCoord(Vec2<float> const& uv, unsigned int set) override {
    return m_mesh->addTexCoord(uv, set);
  }
  unsigned int addTexCoord(float const& u, float const& v, unsigned int set) override {
    return m_mesh->addTexCoord(u, v, set);
  }
  void reserveTexCoords(unsigned int count, unsigned int set) override {
    return m_mesh->reserveTexCoords(count, set);
  }
  unsigned int addColor(Vec4<float> const& color, unsigned int set) override {
    return m_mesh->addColor(color, set);
  }
  // The set is the last of five arguments, after the four floats. An integer converts to float
  // without an error, so a set number put first would compile as a color component and the last
  // component would be converted to the set.
  unsigned int addColor(float const& r, float const& g, float const& b, float const& a,
                        unsigned int set) override {
    return m_mesh->addColor(r, g, b, a, set);
  }
  void reserveColors(unsigned int count, unsigned int set) override {
    return m_mesh->reserveColors(count, set);
  }
  unsigned int addTangentSpace(Vec3<float> const& tangent, Vec3<float> const& binormal) override {
    return m_mesh->addTangentSpace(tangent, binormal);
  }
  void reserveTangentSpaces(unsigned int count) override {
    return m_mesh->reserveTangentSpaces(count);
  }
  void removePoint(unsigned int point) override { return m_mesh->removePoint(point); }
  // Removal affects the mesh for all handles that share it, so ids that other code has kept may no
  // longer name what they did. The valid tests, such as triangleValid() and validPointId(), are
  // there to check an id before it is used again.
  void removeTriangle(unsigned int triangle) override { return m_mesh->removeTriangle(triangle); }
  void removeNormal(unsigned int normal) override { return m_mesh->removeNormal(normal); }
  void removeTexCoord(unsigned int texCoord, unsigned int set) override {
    return m_mesh->removeTexCoord(texCoord, set);
  }
  void removeColor(unsigned int color, unsigned int set) override {
    return m_mesh->removeColor(color, set);
  }
  void removeTangentSpace(unsigned int tangentSpace) override {
    return m_mesh->removeTangentSpace(tangentSpace);
  }
  // The edge is a reference that is passed through without a copy. If a caller passes the result
  // of neighbor() directly, the argument refers to data of the mesh that is being changed. Storing
  // the id in a local variable first keeps it fixed during the collapse.
  void edgeCollapse(unsigned int const& edge, float const& t) override {
    return m_mesh->edgeCollapse(edge, t);
  }
  void setPoint(unsigned int point, Vec3<float> const& position) override {
    return m_mesh->setPoint(point, position);
  }
  // The corners are also passed on by reference. To reorder a triangle from its own corners, build
  // a new Vec3 from the result of triangle() and pass that.
  void setTriangle(unsigned int triangle, Vec3<unsigned int> const& corners) override {
    return m_mesh->setTriangle(triangle, corners);
  }
  void setEdgeStart(unsigned int edge, unsigned int point) override {
    return m_mesh->setEdgeStart(edge, point);
  }
  void setEdgeEnd(unsigned int edge, unsigned int point) override {
    return m_mesh->setEdgeEnd(edge, point);
  }
  void setNormal(unsigned int normal, Vec3<float> const& value) override {
    return m_mesh->setNormal(normal, value);
  }
  void setNormalIndices(unsigned int triangle, Vec3<unsigned int> const& indices) override {
    return m_mesh->setNormalIndices(triangle, indices);
  }
  void setNormalIndices(unsigned int triangle, unsigned int i0, unsigned int i1,
                        unsigned int i2) override {
    return m_mesh->setNormalIndices(triangle, i0, i1, i2);
  }
  void setTexCoord(unsigned int texCoord, Vec2<float> const& value, unsigned int set) override {
    return m_mesh->setTexCoord(texCoord, value, set);
  }
  // The set is followed by a bool, and the two convert into each other silently. If set 2 and
  // updateNeighbors false are exchanged, false becomes set 0 and 2 becomes true, so the call
  // addresses set 0 and asks for a neighbor update.
  void setTexCoordIndices(unsigned int triangle, Vec3<unsigned int> const& indices,
                          unsigned int set, bool updateNeighbors) override {
    return m_mesh->setTexCoordIndices(triangle, indices, set, updateNeighbors);
  }
  void setTexCoordIndices(unsigned int triangle, unsigned int i0, unsigned int i1, unsigned int i2,
                          unsigned int set, bool updateNeighbors) override {
    return m_mesh->setTexCoordIndices(triangle, i0, i1, i2, set, updateNeighbors);
  }
  void setEdgeStartTexCoordId(unsigned int edge, unsigned int texCoord, unsigned int set) override {
    return m_mesh->setEdgeStartTexCoordId(edge, texCoord, set);
  }
  void setEdgeEndTexCoordId(unsigned int edge, unsigned int texCoord, unsigned int set) override {
    return m_mesh->setEdgeEndTexCoordId(edge, texCoord, set);
  }
  void setColor(unsigned int color, Vec4<float> const& value, unsigned int set) override {
    return m_mesh->setColor(color, value, set);
  }
  void setColorIndices(unsigned int triangle, Vec3<unsigned int> const& indices,
                       unsigned int set) override {
    return m_mesh->setColorIndices(triangle, indices, set);
  }
  void setColorIndices(unsigned int triangle, unsigned int i0, unsigned int i1, unsigned int i2,
                       unsigned int set) override {
    return m_mesh->setColorIndices(triangle, i0, i1, i2, set);
  }
  void setTangent(unsigned int tangent, Vec3<float> const& value) override {
    return m_mesh->setTangent(tangent, value);
  }
  void setTangentSpaceIndices(unsigned int triangle, Vec3<unsigned int> const& indices) override {
    return m_mesh->setTangentSpaceIndices(triangle, indices);
  }
  void setTangentSpaceIndices(unsigned int triangle, unsigned int i0, unsigned int i1,
                              unsigned int i2) override {
    return m_mesh->setTangentSpaceIndices(triangle, i0, i1, i2);
  }
  void setBinormal(unsigned int binormal, Vec3<float> const& value) override {
    return m_mesh->setBinormal(binormal, value);
  }
  void flipAllNormals() override { return m_mesh->flipAllNormals(); }
  void changeOrientation() override { return m_mesh->changeOrientation(); }
  void fixNormals() override { return m_mesh->fixNormals(); }
  // Returns a bool that the caller should look at before relying on neighbor(). As with the
  // texture coordinate version, the two switches are adjacent bools without defaults in this
  // class.
  bool buildNeighborInfo(bool forceRebuild, bool keepValidLinks) override {
    return m_mesh->buildNeighborInfo(forceRebuild, keepValidLinks);
  }
  // The switch is sent to the shared mesh and so applies to edits made through all copies of the
  // handle. Code that turns it off for a batch of edits should remember updatesNeighborInfo()
  // first and restore that value, rather than simply turning it on.
  void doUpdateNeighborInfo(bool on) override { return m_mesh->doUpdateNeighborInfo(on); }
  // The arguments mix bools, floats and unsigned ints that convert into each other, so a missing
  // or displaced one may go unnoticed as long as the number of arguments fits. Check a call
  // against this list position by position.
  void mergePoints(float const& distance, unsigned int mergeFlags, bool compact,
                   bool removeDegeneratedTriangles, float texCoordDistance,
                   unsigned int texCoordSet, bool keepNonCoincidentPoints, bool keepUnusedPoints,
                   std::function<bool()> cancel) override {
    // The callback is a named parameter here and is passed on as an lvalue, so it may be copied
    // once more on the way. A counter captured by value would be counted in the copy; capture it
    // by reference or through a shared pointer. An empty function is passed on without a test.
    return m_mesh->mergePoints(distance, mergeFlags, compact, removeDegeneratedTriangles,
                               texCoordDistance, texCoordSet, keepNonCoincidentPoints,
                               keepUnusedPoints, cancel);
  }
  // Takes the same arguments as mergePoints() in the same order, with the candidates placed in
  // front. A change to the signature of one should be repeated in the other, and in both
  // forwarding calls.
  void mergePointsCandidates(std::set<unsigned int> const& candidates, float const& distance,
                             unsigned int mergeFlags, bool compact, bool removeDegeneratedTriangles,
                             float texCoordDistance, unsigned int texCoordSet,
                             bool keepNonCoincidentPoints, bool keepUnusedPoints,
                             std::function<bool()> cancel) override {
    return m_mesh->mergePointsCandidates(candidates, distance, mergeFlags, compact,
                                         removeDegeneratedTriangles, texCoordDistance, texCoordSet,
                                         keepNonCoincidentPoints, keepUnusedPoints, cancel);
  }
  void unmergePoints() override { return m_mesh->unmergePoints(); }
  void generateNormals(float angle, bool mergeCoincident) override {
    return m_mesh->generateNormals(angle, mergeCoincident);
  }
  void generateTexCoords(unsigned int set) override { return m_mesh->generateTexCoords(set); }
  void generateColors(unsigned int set) override { return m_mesh->generateColors(set); }
  // Clears the mesh for everyone who shares it. To start a fresh mesh for one handle alone, assign
  // a new RawMeshBase to it, which leaves the other copies with the old content.
  void clear() override { return m_mesh->clear(); }
  // As the points are shared, one call through any copy is enough. Calling it through two copies
  // of the same handle applies the matrix twice: a shift by 1 would end as a shift by 2.
  void transform(Mat4<float> const& matrix) override { return m_mesh->transform(matrix); }
  // Takes a RawMesh and not a handle, so the caller writes combine(*other.rawMesh()) and must make
  // sure that the pointer is not null. If other is a copy of this handle, the source and the
  // target are the same object; nothing here tests for that.
  void combine(RawMesh const& other) override { return m_mesh->combine(other); }
  bool flipEdge(unsigned int edge, bool swapSides) override {
    return m_mesh->flipEdge(edge, swapSides);
  }
  Vec2<unsigned int> deleteZeroAreaTriangles(float const& area) override {
    return m_mesh->deleteZeroAreaTriangles(area);
  }
  bool calculateTangentSpace(unsigned int texUnit, bool overwrite) override {
    return m_mesh->calculateTangentSpace(texUnit, overwrite);
  }
  // The map is handed over with whatever it already holds, and the reporter is passed as a plain
  // pointer without a null test. This class does not take ownership of the reporter.
  void resolveNonmanifoldEdges(unsigned int mode, std::map<unsigned int, unsigned int>& splitPoints,
                               ProgressReporter* reporter) override {
    return m_mesh->resolveNonmanifoldEdges(mode, splitPoints, reporter);
  }
  unsigned int edgeFeature(unsigned int edge) const override { return m_mesh->edgeFeature(edge); }
  // Takes a FeatureFlag, while addEdgeFeature(), removeEdgeFeature() and checkPointFeature() take
  // an unsigned int. A combined word from edgeFeature() may therefore need a conversion here that
  // it does not need there.
  bool checkEdgeFeature(unsigned int edge, FeatureFlag flag) const override {
    return m_mesh->checkEdgeFeature(edge, flag);
  }
  // Takes the number of a bit and not a mask. The argument is an unsigned char, so with 8-bit
  // chars a larger value is reduced modulo 256: passing 256 asks about number 0, and 257 about
  // number 1. checkPointFeatureNumber() has the same limit.
  bool checkEdgeFeatureNumber(unsigned int edge, unsigned char bit) const override {
    return m_mesh->checkEdgeFeatureNumber(edge, bit);
  }
  void setEdgeFeature(unsigned int edge, unsigned int word) override {
    return m_mesh->setEdgeFeature(edge, word);
  }
  void addEdgeFeature(unsigned int edge, unsigned int flags) override {
    return m_mesh->addEdgeFeature(edge, flags);
  }
  void removeEdgeFeature(unsigned int edge, unsigned int flags) override {
    return m_mesh->removeEdgeFeature(edge, flags);
  }
  unsigned int pointFeature(unsigned int point) const override {
    return m_mesh->pointFeature(point);
  }
  bool checkPointFeature(unsigned int point, unsigned int flags) const override {
    return m_mesh->checkPointFeature(point, flags);
  }
  bool checkPointFeatureNumber(unsigned int point, unsigned char bit) const override {
    return m_mesh->checkPointFeatureNumber(point, bit);
  }
  // The set method takes a whole word, while the add and remove methods take flags. To change one
  // flag and leave the others to the mesh, use the latter two rather than reading the word,
  // editing it and setting it again.
  void setPointFeature(unsigned int point, unsigned int word) override {
    return m_mesh->setPointFeature(point, word);
  }
  void addPointFeature(unsigned int point, unsigned int flags) override {
    return m_mesh->addPointFeature(point, flags);
  }
  void removePointFeature(unsigned int point, unsigned int flags) override {
    return m_mesh->removePointFeature(point, flags);
  }
  void setPointPinned(unsigned int point, bool pinned) override {
    return m_mesh->setPointPinned(point, pinned);
  }
  bool pointPinned(unsigned int point) const override { return m_mesh->pointPinned(point); }
  void dump(std::ostream& out) const override { return m_mesh->dump(out); }
  // The tree is returned by value, but this says nothing about later edits of the mesh. Build a
  // new tree after points were moved, added or removed, instead of relying on an older one to
  // follow.
  SearchTree<Vec3<float>> createPointTree(int maxLeafSize) const override {
    return m_mesh->createPointTree(maxLeafSize);
  }
  SearchTree<Vec3<float>> createNormalTree(int maxLeafSize) const override {
    return m_mesh->createNormalTree(maxLeafSize);
  }
  SearchTree<Vec2<float>> createTexCoordTree(unsigned int set, int maxLeafSize) const override {
    return m_mesh->createTexCoordTree(set, maxLeafSize);
  }
  SearchTree<Vec4<float>> createColorTree(unsigned int set, int maxLeafSize) const override {
    return m_mesh->createColorTree(set, maxLeafSize);
  }
  void removeDegenerated() override { return m_mesh->removeDegenerated(); }
  // The returned id is what deserialize() expects as its second argument, so the caller has to
  // keep it together with the buffer.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override {
    return m_mesh->serialize(out, compress);
  }
  // Reads into the mesh that is already shared, so the other handles see the outcome too. Check
  // the returned bool before using the mesh.
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override {
    return m_mesh->deserialize(in, id);
  }
  // Takes a neighbor value, such as one read with neighbor(), whereas regularEdge() takes an edge.
  // This suits callers that already hold the value and want to classify it. Since both are
  // unsigned int, an edge passed here by mistake compiles.
  bool regularNeighbor(unsigned int neighbor) const override {
    return m_mesh->regularNeighbor(neighbor);
  }
  bool boundaryNeighbor(unsigned int neighbor) const override {
    return m_mesh->boundaryNeighbor(neighbor);
  }
  bool nonmanifoldNeighbor(unsigned int neighbor, bool degeneratedToo) const override {
    return m_mesh->nonmanifoldNeighbor(neighbor, degeneratedToo);
  }
  bool degeneratedNeighbor(unsigned int neighbor) const override {
    return m_mesh->degeneratedNeighbor(neighbor);
  }
  unsigned int prevEdge(unsigned int edge) const override { return m_mesh->prevEdge(edge); }
  unsigned int nextEdge(unsigned int edge) const override { return m_mesh->nextEdge(edge); }

 private:
  // The sole state of a handle. The reference count of a shared_ptr may be changed from several
  // threads through different copies, but that does not cover the mesh: this class adds no lock,
  // so threads that edit one mesh through separate handles must coordinate themselves. The target
  // type is non-const because the editing methods need it, which is also why the const iterator
  // methods add constness by hand.
  std::shared_ptr<RawMesh> m_mesh;
};

}  // namespace pxg::geometry
