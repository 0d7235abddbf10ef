// A triangle mesh that refines itself where it is asked to, and can take every step back.
//
//   Sqrt3Mesh mesh;
//   for (Vec3<float> const& p : points) mesh.addPoint(p);
//   for (Vec3<unsigned int> const& t : triangles) mesh.addTriangle(t);
//   mesh.initSubdivision();
//   mesh.subdivide();                                                  // three times the triangles
//   while (mesh.hasSqrt3SubdivisionRollbackData()) mesh.rollbackSqrt3Subdivision();  // as it was
//
// A step splits a triangle into three around a new point, and then flips each old edge once both
// triangles beside it have been split. Levels count these half steps: a triangle of an odd level
// waits for its flip. Every triangle of an even level knows the point that will split it.
//
// Points stay where they are, and the surface bends through them. Beside long triangles at sharp
// edges it bulges out: InstantMesh makes even ones of them before.
//
// What will split a triangle is a point of the mesh already, without triangles. For others, copy
// the mesh without these:
//
//   RawMesh result(mesh);
//   result.points()->forEachUsed([&](unsigned int point) {
//     if (result.unusedPoint(point)) result.removePoint(point);
//   });
//   result.compact();
//
// Points, triangles and their neighbours are those of the base. What the refinement knows of them
// lies in further arrays of the mesh. Whoever merges, removes, adds or compacts elements afterwards
// must call initSubdivision again. So must whoever goes on after memory has run out.
//
// The parts of a triangle take over its features, its face and its group, and where normals,
// colours or texture coordinates have ids of their own, those of its corners. New values are not
// computed, and those that go by point are 0 at new points; undoing brings back what was there.
// Edge features stay where they are while other edges take these places, so they count at the start
// only.

#pragma once

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/subdivision/level_lists.h"
#include "shapekernel/subdivision/refinement_log.h"
#include "shapekernel/subdivision/stencils.h"
#include "shapekernel/subdivision/triangle_hierarchy.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Sqrt3Mesh : public RawMesh {
 public:
  using Stencil = geometry::Stencil;
  using RegularStencil = geometry::RegularStencil;
  using ExtraStencil = geometry::ExtraStencil;
  using TriangleHierarchyKey = geometry::TriangleHierarchyKey;
  using TriangleHierarchyItem = geometry::TriangleHierarchyItem;
  using Sqrt3RollbackData = geometry::Sqrt3RollbackData;

  static ArrayID const ID_VERTEX_LEVELS;
  static ArrayID const ID_VERTEX_STENCILS;
  static ArrayID const ID_STENCIL_BACKREFS;
  static ArrayID const ID_SPLITVERTEX_BACKREFS;
  static ArrayID const ID_TRI_LEVELS;
  static ArrayID const ID_TRI_SPLITVERTICES;
  static ArrayID const ID_TRI_LINKS;
  static ArrayID const ID_VERTEX_LINKS;
  // Set aside; no array has them.
  static ArrayID const ID_TRI_CHILDREN;
  static ArrayID const ID_TRI_PARENT;

  // sqrt3_mesh.cpp
  /// Points, triangles and their neighbours are there whatever the flags of RawMesh say.
  explicit Sqrt3Mesh(int flags = 0);
  Sqrt3Mesh(Sqrt3Mesh const& other);
  Sqrt3Mesh& operator=(Sqrt3Mesh const& other);
  void clear() override;

  // False when an array of another kind has the identifier.
  bool createVertexLevels();
  bool createVertexStencils();
  bool createStencilBackRefs();
  bool createSplitVertexBackRefs();
  bool createTriLevels();
  bool createTriSplitVertices();
  bool createTriangleLinks();
  bool createVertexLinks();
  bool hasVertexLevels() const { return m_vertices.levels; }
  bool hasTriSplitVertices() const { return m_splitVertices; }
  bool hasTriangleLinks() const { return m_triangleLists.links; }
  bool hasVertexLinks() const { return m_vertices.links; }
  bool hasStencilBackRefs() const { return m_stencilBackRefs; }
  bool hasSplitVertexBackRefs() const { return m_splitVertexBackRefs; }

  // Ids are not checked from here on, except by what refines.
  unsigned int numTriangleLevels() const { return m_triangleLists.numLevels(); }
  unsigned int numVertexLevels() const { return m_vertices.numLevels(); }
  unsigned int triangleLevel(unsigned int const& t) const { return (*m_triangleLists.levels)[t]; }
  /// 0xFFFFFFFF for a point that will split a triangle but hasn't yet.
  unsigned int vertexLevel(unsigned int v) const { return (*m_vertices.levels)[v]; }
  /// Leaves the list in which the vertex stands.
  void setVertexLevel(unsigned int v, unsigned int level) { (*m_vertices.levels)[v] = level; }
  unsigned int& triangleLinkPrev(unsigned int t) { return (*m_triangleLists.links)[t].x; }
  unsigned int& triangleLinkNext(unsigned int t) { return (*m_triangleLists.links)[t].y; }
  unsigned int& vertexLinkPrev(unsigned int v) { return (*m_vertices.links)[v].x; }
  unsigned int& vertexLinkNext(unsigned int v) { return (*m_vertices.links)[v].y; }
  unsigned int const& triangleLinkPrev(unsigned int const& t) const {
    return (*m_triangleLists.links)[t].x;
  }
  unsigned int const& triangleLinkNext(unsigned int const& t) const {
    return (*m_triangleLists.links)[t].y;
  }
  unsigned int const& vertexLinkPrev(unsigned int const& v) const {
    return (*m_vertices.links)[v].x;
  }
  unsigned int const& vertexLinkNext(unsigned int const& v) const {
    return (*m_vertices.links)[v].y;
  }
  /// The point that will split the triangle, 0xFFFFFFFF when there is none.
  unsigned int triSplitVertex(unsigned int const& t) const { return (*m_splitVertices)[t].x; }
  /// The second of the two points that will split the boundary edge of a triangle.
  unsigned int triSplit2ndVertex(unsigned int const& t) const { return (*m_splitVertices)[t].y; }
  void setTriSplitVertex(unsigned int t, unsigned int v) { putSplitVertex(t, 0, v); }
  void setTriSplit2ndVertex(unsigned int t, unsigned int v) { putSplitVertex(t, 1, v); }
  /// A number that the mesh keeps for its host. It limits nothing.
  int maxLevel() const { return m_maxLevel; }
  void setMaxLevel(int level) { m_maxLevel = level; }

  // split_points.cpp
  /// Makes what is there the start of a refinement. Points without triangles are removed. A mesh
  /// whose triangles name points that don't exist can't be refined.
  void initSubdivision();
  /// Makes the point if need be. A triangle that waits for its flip has none, unless it lies at the
  /// boundary.
  unsigned int splitPoint(unsigned int t);
  // These are for a host that has moved points: they move those that are computed from them and are
  // no corner of a triangle yet.
  /// False when the point is one that recomputeIrregularSplitPoints moves, or a corner.
  bool recomputeSplitPoint(unsigned int t);
  /// Returns the number of points moved.
  unsigned int recomputeSplitPoints();

  // extraordinary_points.cpp
  unsigned int recomputeIrregularSplitPoints();

  // stencil_gathering.cpp
  /// The points that were computed from this one.
  EdgeList stencilBackRefs(unsigned int p) const { return std::as_const(*m_stencilBackRefs)[p]; }
  /// A point beyond the boundary is made up from the corners.
  Vec3<float> stencilPointCopy(Stencil const& s, int i) const;
  Vec3<float> const& stencilPointRef(Stencil const& s, int i) const {
    return (*m_positions)[s[static_cast<unsigned int>(i)]];
  }

  // adaptive_subdivision.cpp
  /// Refines every triangle. When that fails everything is taken back that can be, earlier
  /// refinements included, and the result is false: at an edge where more than two triangles meet,
  /// or two that are not turned alike. Also false for triangles that were never set up.
  bool subdivide();
  /// Refines a triangle, and first the coarser ones beside it. When that fails, what was refined
  /// until then can be taken back.
  bool subdivide(unsigned int t);

  // rollback.cpp
  bool hasSqrt3SubdivisionRollbackData() const { return !m_log.empty(); }
  /// Refining a triangle leaves a record, refining the mesh one for each triangle. Empty without
  /// any.
  Sqrt3RollbackData lastSqrt3SubdivisionRollbackData() const { return m_log.last(); }
  /// What has been refined stays so.
  void clearSqrt3SubdivisionRollbackData() { m_log.clear(); }
  /// Undoes what the last record tells and removes it. False when there is none, or when something
  /// had to stay because later refinements rest on it.
  bool rollbackSqrt3Subdivision();

  // subdivision_checks.cpp
  /// Normals by point.
  void computeVertexNormals();
  /// False for a point without triangles.
  bool vertexNormal(unsigned int p, Vec3<float>& n) const;
  /// Triangles that come from the same one so many levels ago.
  std::vector<std::vector<unsigned int>> generateSubmeshes(unsigned int depth) const;
  /// Points that nothing refers to.
  unsigned int numOrphanedPoints() const;
  /// Whether levels and the points to come fit together; what doesn't is told on the standard error
  /// stream. Also false where levels around a point differ by more than two, as they can beside
  /// single refinements where eight triangles or more meet.
  bool consistencyCheck() const;
  void dump(std::ostream& out) const override;

  // Those of the base stand beside the protected ones below.
  using RawMesh::flipEdge;
  using RawMesh::splitTriangle;

 protected:
  // sqrt3_mesh.cpp
  using RawMesh::copyMembers;
  virtual void copyMembers(Sqrt3Mesh const& other);
  void updateInternalArrayPointers() override;

  void addTriangleToLinkLevel(unsigned int t, unsigned int level) {
    m_triangleLists.append(t, level);
  }
  void addTrianglesToLinkLevel(unsigned int t1, unsigned int t2, unsigned int level) {
    addTriangleToLinkLevel(t1, level);
    addTriangleToLinkLevel(t2, level);
  }
  void removeTriangleFromLinkLevel(unsigned int t) {
    if (t == m_cursor) m_cursor = triangleLinkNext(t);
    m_triangleLists.remove(t);
  }
  void removeTrianglesFromLinkLevel(unsigned int t1, unsigned int t2) {
    removeTriangleFromLinkLevel(t1);
    removeTriangleFromLinkLevel(t2);
  }
  void changeTriangleLinkLevel(unsigned int t, unsigned int level) {
    removeTriangleFromLinkLevel(t);
    addTriangleToLinkLevel(t, level);
  }
  void changeTrianglesLinkLevel(unsigned int t1, unsigned int t2, unsigned int level) {
    removeTrianglesFromLinkLevel(t1, t2);
    addTrianglesToLinkLevel(t1, t2, level);
  }
  void addVertexToLinkLevel(unsigned int v, unsigned int level) { m_vertices.append(v, level); }
  void addVerticesToLinkLevel(unsigned int a, unsigned int b, unsigned int level) {
    addVertexToLinkLevel(a, level);
    addVertexToLinkLevel(b, level);
  }
  void removeVertexFromLinkLevel(unsigned int v) {
    m_vertices.remove(v);
    setVertexLevel(v, NO_ID);
  }
  void removeVerticesFromLinkLevel(unsigned int a, unsigned int b) {
    removeVertexFromLinkLevel(a);
    removeVertexFromLinkLevel(b);
  }
  void changeVertexLinkLevel(unsigned int v, unsigned int level) {
    removeVertexFromLinkLevel(v);
    addVertexToLinkLevel(v, level);
  }
  void changeVerticesLinkLevel(unsigned int a, unsigned int b, unsigned int level) {
    removeVerticesFromLinkLevel(a, b);
    addVerticesToLinkLevel(a, b, level);
  }

  // split_points.cpp
  Vec3<float> computeRegularSplitPoint(unsigned int t, RegularStencil& s);
  /// Adds the points that split a boundary edge into three to p1 and p2. d receives four points of
  /// the boundary, the edge in their midst.
  void computeSplitPointsForBoundaryEdge(Vec3<float>& p1, Vec3<float>& p2, unsigned int const& e,
                                         unsigned int* d) const;
  void removeSplitPoint(unsigned int t);

  // extraordinary_points.cpp
  void computeExtraOrdinaryWeights(int n);
  Vec3<float> computeExtraStencilPoint(unsigned int v, unsigned int group, unsigned int c,
                                       unsigned int h);
  void createExtraStencil(unsigned int v, unsigned int group, unsigned int h);
  unsigned int updateExtraStencil(unsigned int v, unsigned int group, unsigned int h);
  bool extraOrdinaryVertex(unsigned int const& v) const {
    return stencilSize(v) == EXTRAORDINARY && stencilPoint(v, 1) != NO_ID;
  }
  /// The group of rings around the vertex, 0xFFFFFFFF when there is none.
  unsigned int extraStencilIndex(unsigned int const& v) const {
    return stencilSize(v) == EXTRAORDINARY ? stencilPoint(v, 1) : NO_ID;
  }

  // stencil_gathering.cpp
  /// True when points are missing.
  bool computeRegularStencil(unsigned int t, RegularStencil& s);
  // The points beyond edge e, whose neighbour is n, when the triangle there is finer or coarser
  // than level: o2 alone unless all are asked for.
  void computeStencilSub(unsigned int e, unsigned int n, unsigned int level, bool full,
                         unsigned int& o1, unsigned int& o2, unsigned int& o3);
  void computeStencilRec(unsigned int e, unsigned int n, bool full, unsigned int level,
                         unsigned int& o1, unsigned int& o2, unsigned int& o3);

  // The record of what a point was computed from: twelve slots and a StencilKind.
  unsigned int stencilSize(unsigned int const& v) const { return stencilPoint(v, KIND_SLOT); }
  void setStencilSize(unsigned int v, unsigned int n) { stencilPoint(v, KIND_SLOT) = n; }
  unsigned int& stencilPoint(unsigned int v, unsigned int i) {
    return static_cast<unsigned int*>(m_vertexStencils->data())[std::size_t(v) * NUM_SLOTS + i];
  }
  unsigned int const& stencilPoint(unsigned int const& v, unsigned int i) const {
    return const_cast<Sqrt3Mesh*>(this)->stencilPoint(v, i);
  }
  unsigned int regStencilOffset(unsigned int const& v, unsigned int const& p) const;
  unsigned int& regStencilPoint(unsigned int v, unsigned int i, unsigned int j) {
    return stencilPoint(v, (i + j) % RegularStencil::SIZE);
  }
  unsigned int const& regStencilPoint(unsigned int const& v, unsigned int i, unsigned int j) const {
    return stencilPoint(v, (i + j) % RegularStencil::SIZE);
  }
  void regStencilSet(unsigned int v, RegularStencil const& s);
  bool regStencilValid(unsigned int const& v) const;
  void addPointToStencilBackRefs(unsigned int p, unsigned int v);
  void removePointFromStencilBackRefs(unsigned int v);

  // adaptive_subdivision.cpp
  /// False when the triangle has another level.
  bool subdivide(unsigned int t, unsigned int level);
  /// Splits the triangle of a boundary edge that waits for it; if checked, first the other ones
  /// that came from the same triangle.
  bool subdivideBoundary(unsigned int e, int check);
  void splitTriangle(unsigned int t, unsigned int v, unsigned int level);
  void splitBoundaryTriangle(unsigned int e, unsigned int s1, unsigned int s2, unsigned int level);
  /// Returns the edge that came after e.
  unsigned int flipEdge(unsigned int e, unsigned int level, bool undo);
  void subdivideFlipEdge(unsigned int e);

  // rollback.cpp
  bool unsubdivide(Vec2<unsigned int> const& inserted);
  bool unsubdivideBoundary(Vec2<unsigned int> const& inserted);
  void restoreTriangle(Vec2<unsigned int> const& inserted);
  void restoreBoundaryTriangle(unsigned int e, unsigned int level);
  void subdivideUnflipEdge(unsigned int e);

  // subdivision_checks.cpp
  bool consistencyCheckTri(unsigned int t) const;

 private:
  using Links = LevelLists::Links;

  /// What the slots of a record hold.
  enum StencilKind : unsigned int {
    NO_STENCIL = 0,
    EXTRAORDINARY =
        2,         // of an extraordinary vertex: nothing, then the number of its group of rings
    RING = 3,      // of a ring point: the extraordinary vertex, two points of the ring before
    BOUNDARY = 5,  // the split point of the triangle, four points of the boundary
    REGULAR = RegularStencil::SIZE,
  };
  static constexpr unsigned int KIND_SLOT = RegularStencil::SIZE;
  static constexpr unsigned int NUM_SLOTS = KIND_SLOT + 1;

  /// A place in a ring.
  struct RingPlace {
    unsigned int vertex = NO_ID;  // the extraordinary one
    unsigned int group = NO_ID;
    unsigned int ring = 0;
    unsigned int position = 0;
  };
  struct GroupPlace {
    unsigned int group;
    unsigned int position;
  };
  using SharedPlaces = SmallArray<GroupPlace, 3>;

  // sqrt3_mesh.cpp
  struct OwnArray;
  static std::array<OwnArray, 8> const& ownArrays();
  RawDataArrayBase* findOwnArray(OwnArray const& row);
  RawDataArrayBase* acceptOwnArray(OwnArray const& row);
  bool createOwnArray(ArrayID const& id);
  /// Also in place of what others have put under the identifiers.
  bool createAllArrays();
  void forgetRefinement();
  /// Calls what changes the mesh. Should memory run out half-way, what is known of the triangles
  /// can't be relied on; without the lists of edges initSubdivision finds all neighbours anew.
  template <typename F>
  auto forgetOnFailure(F change) {
    try {
      return change();
    } catch (...) {
      forgetRefinement();
      deleteBackRefs();
      throw;
    }
  }
  void putSplitVertex(unsigned int t, unsigned int which, unsigned int v) {
    unsigned int& word = (*m_splitVertices)[t][which];
    if (v == NO_ID && m_splitVertexBackRefs->valid(word)) (*m_splitVertexBackRefs)[word] = NO_ID;
    word = v;
    if (v != NO_ID) (*m_splitVertexBackRefs)[v] = t;
  }
  void clearSplitVertices(unsigned int t) {
    setTriSplitVertex(t, NO_ID);
    setTriSplit2ndVertex(t, NO_ID);
  }

  // The neighbourhood, without the calls of the base. An edge is 3 x triangle + corner.
  unsigned int start(unsigned int e) const { return m_corners->components()[e]; }
  unsigned int end(unsigned int e) const { return start(edge::next(e)); }
  /// The corner opposite to the edge.
  unsigned int apex(unsigned int e) const { return start(edge::prev(e)); }
  unsigned int across(unsigned int e) const { return m_neighborWords->components()[e]; }
  unsigned int levelAt(unsigned int e) const { return triangleLevel(edge::triangle(e)); }
  bool isBoundary(unsigned int e) const { return across(e) == NEIGHBOR_BOUNDARY; }
  EdgeList edgesFrom(unsigned int p) const { return std::as_const(*m_edgeLists)[p]; }
  /// Makes e and a neighbour word know each other.
  void link(unsigned int e, unsigned int word) {
    std::span<unsigned int> const words = m_neighborWords->components();
    words[e] = word;
    if (edge::isEdge(word)) words[word] = e;
  }
  /// Gives an edge another start.
  void moveEdge(unsigned int e, unsigned int point) {
    removeEdgeFromBackRefs(e);
    m_corners->components()[e] = point;
    addEdgeToBackRefs(e);
  }
  /// A part of a triangle. It has no neighbours yet.
  unsigned int appendTriangle(Vec3<unsigned int> const& corners, unsigned int whole);
  void dropTriangle(unsigned int t);

  // split_points.cpp
  void setUpStart();
  bool hasAllCorners() const;
  void removeUnusedPoints();
  unsigned int boundaryEdgeAt(unsigned int p, bool leaves) const;
  unsigned int pointAlongBoundary(unsigned int e, bool ahead) const;
  void dropSplitPoint(unsigned int p);

  // extraordinary_points.cpp
  void createFirstRings();
  void mergeSharedRingPoints();
  std::vector<Vec3<float>> computeRing(unsigned int v, ExtraStencil const& before) const;
  RingPlace findRingPlace(unsigned int t) const;
  unsigned int takeRingPoint(RingPlace const& place);
  void leaveRing(unsigned int t, unsigned int point);
  template <typename F>
  void forEachListOfRingPoint(ExtraStencil const& before, unsigned int i, F f) const;
  SharedPlaces findSharedPlaces(Vec3<unsigned int> const& corners) const;

  // stencil_gathering.cpp
  void leaveStencilList(unsigned int p, unsigned int v);
  unsigned int findOuterPoint(unsigned int e, unsigned int corner, unsigned int level);

  // adaptive_subdivision.cpp
  void reserveForStep();
  bool splitInThree(unsigned int t, unsigned int level);
  bool flipOuterEdge(unsigned int t, unsigned int level);
  void makeBoundarySplitPoints(unsigned int e, unsigned int center);
  void makeSplitPointsAround(unsigned int p);

  // rollback.cpp
  bool undoLastRecord();
  void unflipAround(unsigned int p, unsigned int level, unsigned int except);

  DataArray<Vec3<float>>* m_positions = nullptr;
  Triples* m_corners = nullptr;
  Triples* m_neighborWords = nullptr;
  EdgeLists* m_edgeLists = nullptr;
  std::array<Words*, 3> m_triangleWords = {};  // features, faces and groups, null without any
  std::vector<Triples*> m_attributeIds;        // of normals and the like that have ids of their own

  LevelLists m_triangleLists;
  LevelLists m_vertices;
  RawDataArray* m_vertexStencils = nullptr;
  EdgeLists* m_stencilBackRefs = nullptr;
  Links* m_splitVertices = nullptr;
  Words* m_splitVertexBackRefs = nullptr;

  std::vector<std::vector<ExtraStencil>> m_groups;  // the rings around each extraordinary vertex
  std::vector<unsigned int> m_groupVertices;
  std::vector<std::vector<float>> m_weights;  // by valence
  TriangleHierarchy m_hierarchy;
  RefinementLog m_log;
  int m_maxLevel = -1;
  unsigned int m_cursor = NO_ID;  // the triangle that subdivide() visits next
};

}  // namespace pxg::geometry
