// A triangle mesh that can be refined as a whole or triangle by triangle. Every refinement can be
// undone.
//
//   Sqrt3Mesh mesh;
//   for (Vec3<float> const& p : points) mesh.addPoint(p);
//   for (Vec3<unsigned int> const& t : triangles) mesh.addTriangle(t);
//   mesh.initSubdivision();
//   mesh.subdivide();                                                  // three times the triangles
//   while (mesh.hasSqrt3SubdivisionRollbackData()) mesh.rollbackSqrt3Subdivision();  // as it was
//
// The method is square-root-of-3 subdivision. A refinement step first splits a triangle into three
// at a new point, its split point. Then it flips each old edge as soon as the triangles on both
// sides have been split. Levels count these half steps: a triangle of an odd level still has an old
// edge that must be flipped. For every triangle of an even level, the next split point is already
// computed.
//
// Existing points never move, so the refined surface passes through them. Beside long triangles at
// sharp edges it bulges outwards. InstantMesh can make even triangles of such a mesh first.
//
// The split points that are not used yet are points of the mesh without triangles. Other code may
// not expect them. To get a mesh without them, copy it:
//
//   RawMesh result(mesh);
//   result.points()->forEachUsed([&](unsigned int point) {
//     if (result.unusedPoint(point)) result.removePoint(point);
//   });
//   result.compact();
//
// Points, triangles and neighbours are stored in the base class, all data of the refinement in
// additional arrays of the mesh. initSubdivision must be called again after merging, removing,
// adding or compacting elements, after a mesh was read with deserialize, and after an operation has
// run out of memory.
//
// New triangles inherit the features, the face and the group of the triangle that was split. Where
// normals, colours or texture coordinates have indices of their own, the indices of its corners are
// inherited, too. No new attribute values are computed: attributes stored by point are 0 at new
// points. Undoing restores the old values. Edge features are not moved when edges get new ids, so
// they are meaningful only before the first refinement.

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
  // Reserved identifiers. No array uses them.
  static ArrayID const ID_TRI_CHILDREN;
  static ArrayID const ID_TRI_PARENT;

  // Defined in sqrt3_mesh.cpp:
  /// Creates an empty mesh. It always has the arrays for points, triangles and neighbours, even if
  /// the flags leave them out.
  explicit Sqrt3Mesh(int flags = 0);
  Sqrt3Mesh(Sqrt3Mesh const& other);
  Sqrt3Mesh& operator=(Sqrt3Mesh const& other);
  void clear() override;

  // Each function creates an array unless it exists. It returns false when an array of another type
  // has the same identifier.
  bool createVertexLevels();
  bool createVertexStencils();
  bool createStencilBackRefs();
  bool createSplitVertexBackRefs();
  bool createTriLevels();
  bool createTriSplitVertices();
  bool createTriangleLinks();
  bool createVertexLinks();
  bool hasVertexLevels() const { return m_vertexLists.levels; }
  bool hasTriSplitVertices() const { return m_splitVertices; }
  bool hasTriangleLinks() const { return m_triangleLists.links; }
  bool hasVertexLinks() const { return m_vertexLists.links; }
  bool hasStencilBackRefs() const { return m_stencilBackRefs; }
  bool hasSplitVertexBackRefs() const { return m_splitVertexBackRefs; }

  // Of the following functions, only those that refine the mesh check the ids passed to them. All
  // others need ids of existing elements.
  unsigned int numTriangleLevels() const { return m_triangleLists.numLevels(); }
  unsigned int numVertexLevels() const { return m_vertexLists.numLevels(); }
  unsigned int triangleLevel(unsigned int const& t) const { return (*m_triangleLists.levels)[t]; }
  /// Returns the level at which a point became part of the mesh. A split point that is not used yet
  /// has the level 0xFFFFFFFF.
  unsigned int vertexLevel(unsigned int v) const { return (*m_vertexLists.levels)[v]; }
  /// Changes only the stored level of a point. The mesh also has a list of the points of each
  /// level. In these lists, the point stays at its old level.
  void setVertexLevel(unsigned int v, unsigned int level) { (*m_vertexLists.levels)[v] = level; }
  unsigned int& triangleLinkPrev(unsigned int t) { return (*m_triangleLists.links)[t].x; }
  unsigned int& triangleLinkNext(unsigned int t) { return (*m_triangleLists.links)[t].y; }
  unsigned int& vertexLinkPrev(unsigned int v) { return (*m_vertexLists.links)[v].x; }
  unsigned int& vertexLinkNext(unsigned int v) { return (*m_vertexLists.links)[v].y; }
  unsigned int const& triangleLinkPrev(unsigned int const& t) const {
    return (*m_triangleLists.links)[t].x;
  }
  unsigned int const& triangleLinkNext(unsigned int const& t) const {
    return (*m_triangleLists.links)[t].y;
  }
  unsigned int const& vertexLinkPrev(unsigned int const& v) const {
    return (*m_vertexLists.links)[v].x;
  }
  unsigned int const& vertexLinkNext(unsigned int const& v) const {
    return (*m_vertexLists.links)[v].y;
  }
  /// Returns the point at which the triangle will be split, or 0xFFFFFFFF if there is none.
  unsigned int triSplitVertex(unsigned int const& t) const { return (*m_splitVertices)[t].x; }
  /// A boundary edge is split into three at two points. Returns the second of the two for the
  /// boundary edge of the triangle; triSplitVertex returns the first.
  unsigned int triSplit2ndVertex(unsigned int const& t) const { return (*m_splitVertices)[t].y; }
  void setTriSplitVertex(unsigned int t, unsigned int v) { putSplitVertex(t, 0, v); }
  void setTriSplit2ndVertex(unsigned int t, unsigned int v) { putSplitVertex(t, 1, v); }
  /// A number that the mesh only stores for the application. It doesn't limit the refinement.
  int maxLevel() const { return m_maxLevel; }
  void setMaxLevel(int level) { m_maxLevel = level; }

  // Defined in split_points.cpp:
  /// Prepares the mesh for refinement, with the present triangles as level 0. Removes points
  /// without triangles. If any triangle refers to a missing point, the mesh can't be refined
  /// afterwards.
  void initSubdivision();
  /// Returns the point at which the triangle will be split. Computes it if it doesn't exist yet. A
  /// triangle of an odd level has no such point, unless it lies at the boundary.
  unsigned int splitPoint(unsigned int t);
  // The following two functions are for callers that have moved points of the mesh. Split points
  // depend on the points around them, so their positions must then be computed again.
  /// Updates the split points of one triangle. Returns false when these points are already corners
  /// of triangles. Also returns false when a corner of the triangle is extraordinary: such a split
  /// point is updated by recomputeIrregularSplitPoints.
  bool recomputeSplitPoint(unsigned int t);
  /// Computes the positions of all split points again, except where a triangle has already been
  /// split. Returns their approximate number: triangles without a split point are counted, too, and
  /// the two split points of a boundary edge count as one.
  unsigned int recomputeSplitPoints();

  // Defined in extraordinary_points.cpp:
  unsigned int recomputeIrregularSplitPoints();

  // Defined in stencil_gathering.cpp:
  /// Returns the points whose positions were computed from this one.
  EdgeList stencilBackRefs(unsigned int p) const { return std::as_const(*m_stencilBackRefs)[p]; }
  /// Returns the position of point i of a stencil. A stencil is the list of points from which the
  /// position of a new point is computed. If point i is missing because it would lie beyond the
  /// boundary, its position is extrapolated from the corners of the triangle to which the stencil
  /// belongs.
  Vec3<float> stencilPointCopy(Stencil const& s, int i) const;
  Vec3<float> const& stencilPointRef(Stencil const& s, int i) const {
    return (*m_positions)[s[static_cast<unsigned int>(i)]];
  }

  // Defined in adaptive_subdivision.cpp:
  /// Refines every triangle.
  ///
  /// Returns false when initSubdivision has not prepared the triangles, or when more than two
  /// triangles, or two of opposite orientation, meet at an edge. On failure, undoes all
  /// refinements, including those of earlier calls. Only refinements whose records were deleted
  /// stay; see clearSqrt3SubdivisionRollbackData.
  bool subdivide();
  /// Refines one triangle. Coarser triangles beside it are refined first. Returns false on failure;
  /// everything refined until then can be undone with rollbackSqrt3Subdivision.
  bool subdivide(unsigned int t);

  // Defined in rollback.cpp:
  bool hasSqrt3SubdivisionRollbackData() const { return !m_log.empty(); }
  /// Returns the record of the last refinement, or an empty one if there is none. Refining one
  /// triangle adds one record. Refining the whole mesh adds one for each triangle.
  Sqrt3RollbackData lastSqrt3SubdivisionRollbackData() const { return m_log.last(); }
  /// Deletes all records. The refinements then can't be undone any more.
  void clearSqrt3SubdivisionRollbackData() { m_log.clear(); }
  /// Undoes the refinement of the last record and removes this record. Returns false when there is
  /// none, or when a part could not be undone because later refinements depend on it.
  bool rollbackSqrt3Subdivision();

  // Defined in subdivision_checks.cpp:
  /// Computes one normal for each point and stores it in the mesh.
  void computeVertexNormals();
  /// Computes the mean normal of the triangles around a point. Returns false for a point without
  /// triangles.
  bool vertexNormal(unsigned int p, Vec3<float>& n) const;
  /// Returns the triangles in groups. Each group was made from a single triangle within the last
  /// `depth` levels.
  std::vector<std::vector<unsigned int>> generateSubmeshes(unsigned int depth) const;
  /// Returns the number of points that neither a triangle nor the refinement data refers to.
  unsigned int numOrphanedPoints() const;
  /// Returns true when the data of the refinement is consistent: the levels and split points of all
  /// triangles fit together, no point is non-manifold, and numOrphanedPoints() is 0. Prints a
  /// message to the standard error stream only when levels differ too much.
  ///
  /// Also returns false when the levels around a point differ by more than two. Such levels can be
  /// correct, though, where single triangles were refined beside a point with eight or more
  /// triangles.
  bool consistencyCheck() const;
  void dump(std::ostream& out) const override;

  // Makes the functions of the base class visible, because the protected overloads below would hide
  // them.
  using RawMesh::flipEdge;
  using RawMesh::splitTriangle;

 protected:
  // Defined in sqrt3_mesh.cpp:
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
  void addVertexToLinkLevel(unsigned int v, unsigned int level) { m_vertexLists.append(v, level); }
  void addVerticesToLinkLevel(unsigned int a, unsigned int b, unsigned int level) {
    addVertexToLinkLevel(a, level);
    addVertexToLinkLevel(b, level);
  }
  void removeVertexFromLinkLevel(unsigned int v) {
    m_vertexLists.remove(v);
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

  // Defined in split_points.cpp:
  Vec3<float> computeRegularSplitPoint(unsigned int t, RegularStencil& s);
  /// Computes the two points that split a boundary edge into three, and adds them to p1 and p2,
  /// which must be zero before. d receives the ids of four successive boundary points, from which
  /// the two points are computed. The second and the third are the ends of the edge.
  void computeSplitPointsForBoundaryEdge(Vec3<float>& p1, Vec3<float>& p2, unsigned int const& e,
                                         unsigned int* d) const;
  void removeSplitPoint(unsigned int t);

  // Defined in extraordinary_points.cpp:

  // An extraordinary vertex is a point inside the surface at which other than six triangles meet.
  // The functions below compute rings of points around such a vertex v, each ring from the one
  // before it. `group` is the index in m_ringGroups of all rings around v, and h is the index of a
  // ring among these.

  /// Computes the weights with which the points of one ring are added up to get a point of the next
  /// ring. Does this for all valences up to n that have no weights yet.
  void computeExtraOrdinaryWeights(int n);
  /// Returns the position of one point of ring h + 1 around the extraordinary vertex v. This point
  /// lies between two neighbouring points of ring h: the point c and the one that follows c.
  Vec3<float> computeExtraStencilPoint(unsigned int v, unsigned int group, unsigned int c,
                                       unsigned int h);
  /// Computes ring h around the extraordinary vertex v from ring h - 1, and adds its points to the
  /// mesh.
  void createExtraStencil(unsigned int v, unsigned int group, unsigned int h);
  /// Computes ring h around the extraordinary vertex v again, after points of the mesh have moved.
  /// Changes only ring points that are not corners of triangles yet. Returns how many points were
  /// changed.
  unsigned int updateExtraStencil(unsigned int v, unsigned int group, unsigned int h);
  bool extraOrdinaryVertex(unsigned int const& v) const {
    return stencilSize(v) == EXTRAORDINARY && stencilPoint(v, 1) != NO_ID;
  }
  /// Returns the index in m_ringGroups of the rings around the vertex v, or 0xFFFFFFFF if v has no
  /// rings.
  unsigned int extraStencilIndex(unsigned int const& v) const {
    return stencilSize(v) == EXTRAORDINARY ? stencilPoint(v, 1) : NO_ID;
  }

  // Defined in stencil_gathering.cpp:
  /// Finds the twelve points in and around a triangle from which its split point is computed: the
  /// stencil of the triangle. Returns true when some of them are missing.
  bool computeRegularStencil(unsigned int t, RegularStencil& s);
  // Both functions find those three points of a triangle's stencil that lie beyond its edge e. If e
  // is edge k of the triangle, o1, o2 and o3 are the points 4k + 1, 4k + 2 and 4k + 3 of
  // RegularStencil. If `full` is false, only o2 is set.
  //
  // `level` is the level of the triangle, and n is the same edge in the neighbouring triangle.
  // computeStencilSub is for a neighbour that is finer than the triangle, computeStencilRec for a
  // coarser one.
  void computeStencilSub(unsigned int e, unsigned int n, unsigned int level, bool full,
                         unsigned int& o1, unsigned int& o2, unsigned int& o3);
  void computeStencilRec(unsigned int e, unsigned int n, bool full, unsigned int level,
                         unsigned int& o1, unsigned int& o2, unsigned int& o3);

  // The stencil record of a point tells from which points it was computed. It has twelve slots for
  // points, and one for the kind of the record, a StencilKind.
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

  // Defined in adaptive_subdivision.cpp:
  /// Refines a triangle. Returns false when the triangle doesn't have the given level any more, or
  /// when it can't be refined.
  bool subdivide(unsigned int t, unsigned int level);
  /// Splits a triangle into three at its boundary edge e. The two points at which e is split must
  /// exist already. If `check` isn't 0, first refines the neighbouring triangles that aren't finer
  /// than this one. Returns false on failure.
  bool subdivideBoundary(unsigned int e, int check);
  void splitTriangle(unsigned int t, unsigned int v, unsigned int level);
  void splitBoundaryTriangle(unsigned int e, unsigned int s1, unsigned int s2, unsigned int level);
  /// Flips an edge and sets the level of both triangles. `undo` flips in the opposite direction.
  /// Returns the edge after e in its triangle. Without `undo`, this is the flipped edge.
  unsigned int flipEdge(unsigned int e, unsigned int level, bool undo);
  void subdivideFlipEdge(unsigned int e);

  // Defined in rollback.cpp:
  bool unsubdivide(Vec2<unsigned int> const& inserted);
  bool unsubdivideBoundary(Vec2<unsigned int> const& inserted);
  void restoreTriangle(Vec2<unsigned int> const& inserted);
  void restoreBoundaryTriangle(unsigned int e, unsigned int level);
  void subdivideUnflipEdge(unsigned int e);

  // Defined in subdivision_checks.cpp:
  bool consistencyCheckTri(unsigned int t) const;

 private:
  using Links = LevelLists::Links;

  /// The kind of a stencil record, which tells what its slots contain.
  enum StencilKind : unsigned int {
    NO_STENCIL = 0,
    /// The stencil record of an extraordinary vertex. Slot 1 has the index in m_ringGroups of the
    /// rings around this vertex. Slot 0 is unused.
    EXTRAORDINARY = 2,
    /// The stencil record of a point in a ring around an extraordinary vertex. The slots have this
    /// vertex, and the two points of the previous ring between which the point lies.
    RING = 3,
    /// The stencil record of a point that splits a boundary edge. Slot 0 has the split point of the
    /// triangle to which the edge belonged. Slots 1 to 4 have the boundary points from which the
    /// position was computed.
    BOUNDARY = 5,
    /// The stencil record of any other split point. The slots have the twelve points from which its
    /// position was computed, in the order of RegularStencil.
    REGULAR = RegularStencil::SIZE,
  };
  static constexpr unsigned int KIND_SLOT = RegularStencil::SIZE;
  static constexpr unsigned int NUM_SLOTS = KIND_SLOT + 1;

  /// The position of a split point in the rings around an extraordinary vertex.
  struct RingPosition {
    unsigned int vertex = NO_ID;  // the extraordinary vertex
    unsigned int group = NO_ID;   // index of the vertex's rings in m_ringGroups
    unsigned int ring = 0;        // index of the ring in the group
    unsigned int index = 0;       // index of the point in the ring
  };
  /// The position of a split point in a ring around an extraordinary vertex: `group` is the index
  /// of the vertex's rings in m_ringGroups, `index` that of the point in ring 1. The split point of
  /// a triangle with several extraordinary corners has one such position for each of these corners.
  struct GroupPosition {
    unsigned int group;
    unsigned int index;
  };
  using SharedPositions = SmallArray<GroupPosition, 3>;

  // Defined in sqrt3_mesh.cpp:
  /// Describes one of the arrays in which this class stores the refinement: its identifier, its
  /// format, and how it is related to other arrays. ownArrays() returns the descriptions of all of
  /// them.
  struct OwnArray;
  static std::array<OwnArray, 8> const& ownArrays();
  RawDataArrayBase* findOwnArray(OwnArray const& row);
  RawDataArrayBase* acceptOwnArray(OwnArray const& row);
  bool createOwnArray(ArrayID const& id);
  /// Creates all arrays of the refinement. Replaces arrays that have the same identifiers but
  /// another format.
  bool createAllArrays();
  void forgetRefinement();
  /// Calls a function that changes the mesh. If it throws, for example because memory has run out,
  /// the refinement data may be inconsistent and is deleted. The lists of edges are deleted, too,
  /// so that initSubdivision computes all neighbours again.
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
    unsigned int& splitVertex = (*m_splitVertices)[t][which];
    if (v == NO_ID && m_splitVertexBackRefs->valid(splitVertex))
      (*m_splitVertexBackRefs)[splitVertex] = NO_ID;
    splitVertex = v;
    if (v != NO_ID) (*m_splitVertexBackRefs)[v] = t;
  }
  void clearSplitVertices(unsigned int t) {
    setTriSplitVertex(t, NO_ID);
    setTriSplit2ndVertex(t, NO_ID);
  }

  // Fast access to the neighbourhood, without function calls of the base class. A half-edge has the
  // id 3 * triangle + corner.
  unsigned int start(unsigned int e) const { return m_corners->components()[e]; }
  unsigned int end(unsigned int e) const { return start(edge::next(e)); }
  /// Returns the corner opposite to the edge.
  unsigned int apex(unsigned int e) const { return start(edge::prev(e)); }
  unsigned int across(unsigned int e) const { return m_neighbors->components()[e]; }
  unsigned int levelAt(unsigned int e) const { return triangleLevel(edge::triangle(e)); }
  bool isBoundary(unsigned int e) const { return across(e) == NEIGHBOR_BOUNDARY; }
  EdgeList edgesFrom(unsigned int p) const { return std::as_const(*m_edgeLists)[p]; }
  /// Stores the neighbour of e. If the neighbour is an edge, also stores e as the neighbour of that
  /// edge.
  void link(unsigned int e, unsigned int neighbor) {
    std::span<unsigned int> const neighbors = m_neighbors->components();
    neighbors[e] = neighbor;
    if (edge::isEdge(neighbor)) neighbors[neighbor] = e;
  }
  /// Changes the start point of a half-edge.
  void moveEdge(unsigned int e, unsigned int point) {
    removeEdgeFromBackRefs(e);
    m_corners->components()[e] = point;
    addEdgeToBackRefs(e);
  }
  /// Adds a triangle that is a part of the triangle `whole`, with the same attributes. It has no
  /// neighbours yet.
  unsigned int appendTriangle(Vec3<unsigned int> const& corners, unsigned int whole);
  void dropTriangle(unsigned int t);

  // Defined in split_points.cpp:
  void setUpStart();
  bool hasAllCorners() const;
  void removeUnusedPoints();
  unsigned int boundaryEdgeAt(unsigned int p, bool leaves) const;
  unsigned int pointAlongBoundary(unsigned int e, bool ahead) const;
  void dropSplitPoint(unsigned int p);

  // Defined in extraordinary_points.cpp:
  void createFirstRings();
  void mergeSharedRingPoints();
  std::vector<Vec3<float>> computeRing(unsigned int v, ExtraStencil const& before) const;
  RingPosition findRingPosition(unsigned int t) const;
  unsigned int takeRingPoint(RingPosition const& at);
  void leaveRing(unsigned int t, unsigned int point);
  template <typename F>
  void forEachListOfRingPoint(ExtraStencil const& before, unsigned int i, F f) const;
  SharedPositions findSharedPositions(Vec3<unsigned int> const& corners) const;

  // Defined in stencil_gathering.cpp:
  void leaveStencilList(unsigned int p, unsigned int v);
  unsigned int findOuterPoint(unsigned int e, unsigned int corner, unsigned int level);

  // Defined in adaptive_subdivision.cpp:
  void reserveForStep();
  bool splitInThree(unsigned int t, unsigned int level);
  bool flipOuterEdge(unsigned int t, unsigned int level);
  void makeBoundarySplitPoints(unsigned int e, unsigned int center);
  void makeSplitPointsAround(unsigned int p);

  // Defined in rollback.cpp:
  bool undoLastRecord();
  void unflipAround(unsigned int p, unsigned int level, unsigned int except);

  DataArray<Vec3<float>>* m_positions = nullptr;
  Triples* m_corners = nullptr;
  Triples* m_neighbors = nullptr;
  EdgeLists* m_edgeLists = nullptr;
  // Arrays of features, faces and groups; null for those that the mesh lacks.
  std::array<Words*, 3> m_triangleAttributes = {};
  std::vector<Triples*> m_attributeIds;  // index arrays of normals and other corner attributes

  LevelLists m_triangleLists;
  LevelLists m_vertexLists;
  RawDataArray* m_vertexStencils = nullptr;
  EdgeLists* m_stencilBackRefs = nullptr;
  Links* m_splitVertices = nullptr;
  Words* m_splitVertexBackRefs = nullptr;

  // The rings of points around each extraordinary vertex. Ring 0 contains the neighbours of the
  // vertex, ring 1 the split points of the triangles around it. Each ring is computed from the one
  // before it.
  std::vector<std::vector<ExtraStencil>> m_ringGroups;
  // For each entry of m_ringGroups, its extraordinary vertex.
  std::vector<unsigned int> m_ringCenters;
  std::vector<std::vector<float>> m_weights;  // for each valence, the weights of the ring points
  TriangleHierarchy m_hierarchy;
  RefinementLog m_log;
  int m_maxLevel = -1;
  unsigned int m_cursor = NO_ID;  // the triangle that subdivide() visits next
};

}  // namespace pxg::geometry
