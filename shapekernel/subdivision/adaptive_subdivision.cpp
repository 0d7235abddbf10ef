// Refines triangles: all of them, or a single one together with those that must be refined first.
//
// Splitting a triangle of an even level L makes three triangles of level L + 1. Each of them has
// one old edge, an edge of the triangle that was split. If the triangle beyond an old edge also has
// level L + 1, this edge is flipped and both triangles reach L + 2.
//
// Neighbouring triangles never differ by more than one level, so coarser neighbours are refined
// first. A triangle of an odd level still has an old edge that must be flipped. It is refined by
// refining the coarser triangle beyond this edge, because then the edge can be flipped. At the
// boundary there is no such triangle. There the boundary edge itself is split into three in every
// second step.

#include "shapekernel/subdivision/sqrt3_mesh.h"

namespace pxg::geometry {

/// Reserves memory for three times as many triangles. If there is too little memory, this fails
/// before the mesh has been changed.
void Sqrt3Mesh::reserveForStep() {
  constexpr unsigned long long MAX_IDS = NEIGHBOR_NONMANIFOLD / 3;
  auto const room = [&](RawDataArray const& array, unsigned long long added) {
    return static_cast<unsigned int>(std::min(array.numSlots() + added, MAX_IDS));
  };
  reserveTriangles(room(*m_corners, 2ull * numTriangles()));
  reservePoints(room(*m_positions, 3ull * numTriangles()));
  // Each triangle adds three entries to the triangle hierarchy when it is split, and up to three by
  // flips.
  m_hierarchy.reserve(6ull * numTriangles(), room(*m_corners, 2ull * numTriangles()));
  m_log.reserve(numTriangles());
}

bool Sqrt3Mesh::subdivide() {
  unsigned int const numLevels = numTriangleLevels();
  if (numLevels == 0) return numTriangles() == 0;
  reserveForStep();
  for (unsigned int level = 0; level < numLevels; ++level) {
    m_cursor = m_triangleLists.first(level);
    while (m_cursor != NO_ID) {
      unsigned int const t = m_cursor;
      if (!subdivide(t)) {
        while (hasSqrt3SubdivisionRollbackData()) rollbackSqrt3Subdivision();
        m_cursor = NO_ID;
        return false;
      }
      // The cursor is the triangle that is refined next. Refining t usually moves t to the list of
      // another level, and the cursor to the triangle after t. If t is still in its old list, the
      // cursor is moved here.
      if (m_cursor == t) m_cursor = triangleLinkNext(t);
    }
  }
  return true;
}

bool Sqrt3Mesh::subdivide(unsigned int t) {
  if (!m_triangleLists.contains(t)) return false;
  for (unsigned int set = 0; set < numTexCoordSets(); ++set) invalidateTexCoordNeighborInfo(set);
  return forgetOnFailure([&] {
    m_log.open();
    return subdivide(t, triangleLevel(t));
  });
}

bool Sqrt3Mesh::subdivide(unsigned int t, unsigned int level) {
  if (!m_triangleLists.contains(t) || triangleLevel(t) != level) return false;
  unsigned int const first = 3 * t;
  for (unsigned int e = first; e < first + 3; ++e) {
    if (!edge::isEdge(across(e)) && !isBoundary(e)) return false;
  }
  return level % 2 == 0 ? splitInThree(t, level) : flipOuterEdge(t, level);
}

bool Sqrt3Mesh::splitInThree(unsigned int t, unsigned int level) {
  unsigned int const first = 3 * t;
  for (unsigned int e = first; e < first + 3; ++e) {
    unsigned int const n = across(e);
    if (edge::isEdge(n) && levelAt(n) < level && !subdivide(edge::triangle(n), levelAt(n))) {
      return false;
    }
  }
  if (triangleLevel(t) != level) return false;
  unsigned int const v = splitPoint(t);
  // Checks the level again, because computing the split point can refine other triangles, and with
  // them this one.
  if (triangleLevel(t) != level) return false;
  unsigned int const neighbors[] = {across(first), across(first + 1), across(first + 2)};
  addVertexToLinkLevel(v, level + 1);
  splitTriangle(t, v, level + 1);
  for (unsigned int const n : neighbors) {
    if (edge::isEdge(n) && levelAt(n) == level + 1) subdivideFlipEdge(n);
  }
  makeSplitPointsAround(v);
  return true;
}

/// Refines a triangle of an odd level by refining the coarser triangle next to it, so that the edge
/// between the two can be flipped. At the boundary, splits the boundary edge instead.
bool Sqrt3Mesh::flipOuterEdge(unsigned int t, unsigned int level) {
  for (unsigned int k = 0; k < 3; ++k) {
    unsigned int const e = 3 * t + k;
    unsigned int const n = across(e);
    if (edge::isEdge(n)) {
      if (levelAt(n) < level) return subdivide(edge::triangle(n), levelAt(n));
      continue;
    }
    // If the corner opposite to e is the point that has split the triangle last, the boundary edge
    // e is still undivided. Then e is split.
    if (vertexLevel(apex(e)) == level) return subdivideBoundary(e, 1);
    // Otherwise the boundary edge was split before, and e is one of its three pieces. The edge to
    // be flipped is then one of the two other sides of the triangle.
    for (unsigned int const side : {across(edge::next(e)), across(edge::prev(e))}) {
      if (edge::isEdge(side) && levelAt(side) < level) {
        return subdivide(edge::triangle(side), levelAt(side));
      }
    }
    return true;
  }
  return false;
}

bool Sqrt3Mesh::subdivideBoundary(unsigned int e, int check) {
  unsigned int const t = edge::triangle(e), level = triangleLevel(t);
  unsigned int const next = edge::next(e), prev = edge::prev(e), w = start(prev);
  if (check) {
    for (unsigned int const side : {next, prev}) {
      // The triangle n beyond `side` was made by the same split as the triangle t. `outer` is the
      // side of n that was an edge of the triangle before that split. If `outer` is a boundary
      // edge, it is split first. Otherwise it is flipped first.
      unsigned int const n = across(side);
      if (!edge::isEdge(n) || levelAt(n) > level) continue;
      unsigned int const outer = side == next ? edge::next(n) : edge::prev(n);
      bool const isDone = isBoundary(outer) ? subdivideBoundary(outer, 0)
                                            : subdivide(edge::triangle(n), levelAt(n));
      if (!isDone) return false;
    }
  }
  unsigned int const s1 = triSplitVertex(t), s2 = triSplit2ndVertex(t);
  if (s1 == NO_ID || s2 == NO_ID || triangleLevel(t) != level) return false;
  unsigned int const sides[] = {across(next), across(prev)};
  splitBoundaryTriangle(e, s1, s2, level + 2);
  addVerticesToLinkLevel(s1, s2, level + 2);
  addPointToStencilBackRefs(w, s1);
  addPointToStencilBackRefs(w, s2);
  for (unsigned int const n : sides) {
    if (edge::isEdge(n) && levelAt(n) == level + 2) subdivideFlipEdge(n);
  }
  makeSplitPointsAround(s1);
  makeSplitPointsAround(s2);
  return true;
}

/// Looks at the triangles around the point p, and computes the split points of those that have
/// reached an even level.
void Sqrt3Mesh::makeSplitPointsAround(unsigned int p) {
  // Works on a copy of the list, because computing a split point can refine triangles around p and
  // so change the list.
  EdgeList const edges = edgesFrom(p);
  SmallArray<unsigned int, 16> const copy(edges.begin(), edges.end());
  for (unsigned int const e : copy) splitPoint(edge::triangle(e));
}

unsigned int Sqrt3Mesh::appendTriangle(Vec3<unsigned int> const& corners, unsigned int whole) {
  unsigned int const t = m_corners->add(corners);
  for (Words* const values : m_triangleAttributes) {
    if (values) (*values)[t] = (*values)[whole];
  }
  for (Triples* const ids : m_attributeIds) (*ids)[t] = (*ids)[whole];
  for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) addEdgeToBackRefs(e);
  return t;
}

/// Splits the triangle (x, y, z) at the point v. The triangle t becomes (x, y, v); the new
/// triangles are (y, z, v) and (z, x, v).
void Sqrt3Mesh::splitTriangle(unsigned int t, unsigned int v, unsigned int level) {
  unsigned int const oldLevel = triangleLevel(t);
  Vec3<unsigned int> const c = (*m_corners)[t];
  Vec3<unsigned int> const old = (*m_neighbors)[t];

  constexpr unsigned int USUAL_VALENCE = 6;
  m_edgeLists->reserve(v, USUAL_VALENCE);
  moveEdge(3 * t + 2, v);
  unsigned int const t1 = appendTriangle({c.y, c.z, v}, t);
  unsigned int const t2 = appendTriangle({c.z, c.x, v}, t);
  link(3 * t1, old.y);
  link(3 * t2, old.z);
  link(3 * t + 1, 3 * t1 + 2);
  link(3 * t1 + 1, 3 * t2 + 2);
  link(3 * t2 + 1, 3 * t + 2);
  updatePointState(v);

  clearSplitVertices(t);
  changeTriangleLinkLevel(t, level);
  addTrianglesToLinkLevel(t1, t2, level);
  for (unsigned int const triangle : {t, t1, t2}) {
    if (isBoundary(3 * triangle)) makeBoundarySplitPoints(3 * triangle, v);
    m_hierarchy.add({triangle, level}, {t, oldLevel});
  }
  m_log.addChanged({t, t1, t2});
  m_log.addInserted(v, c.x);
}

/// Adds the two points at which a boundary edge will be split. `center` is the point that has split
/// the triangle to which the edge belonged.
void Sqrt3Mesh::makeBoundarySplitPoints(unsigned int e, unsigned int center) {
  Vec3<float> p1, p2;
  unsigned int d[4];
  computeSplitPointsForBoundaryEdge(p1, p2, e, d);
  unsigned int const a = addPoint(p1), b = addPoint(p2);
  for (unsigned int const p : {a, b}) {
    setVertexLevel(p, NO_ID);
    setStencilSize(p, BOUNDARY);
    stencilPoint(p, 0) = center;
    // Stores the four boundary points from which p was computed, in their order along the boundary.
    // Of the two ends of the edge, one is nearer to p. The first of the four points lies beyond
    // this end.
    for (unsigned int i = 0; i < 4; ++i) stencilPoint(p, i + 1) = d[p == a ? i : 3 - i];
  }
  setTriSplitVertex(edge::triangle(e), a);
  setTriSplit2ndVertex(edge::triangle(e), b);
}

/// Splits a triangle at two points of its boundary edge e, which runs from u to v. With the
/// opposite corner w, the triangle t becomes (u, s1, w); the new triangles are (w, s1, s2) and (w,
/// s2, v).
void Sqrt3Mesh::splitBoundaryTriangle(unsigned int e, unsigned int s1, unsigned int s2,
                                      unsigned int level) {
  unsigned int const t = edge::triangle(e), oldLevel = triangleLevel(t);
  unsigned int const next = edge::next(e), v = start(next), w = apex(e);
  unsigned int const old = across(next);

  moveEdge(next, s1);
  unsigned int const t1 = appendTriangle({w, s1, s2}, t), t2 = appendTriangle({w, s2, v}, t);
  link(next, 3 * t1);
  link(3 * t1 + 1, NEIGHBOR_BOUNDARY);
  link(3 * t1 + 2, 3 * t2);
  link(3 * t2 + 1, NEIGHBOR_BOUNDARY);
  link(3 * t2 + 2, old);
  updatePointState(s1);
  updatePointState(s2);

  clearSplitVertices(t);
  changeTriangleLinkLevel(t, level);
  // The middle one of the three triangles has no old edge that must still be flipped, so it is one
  // level higher than the other two.
  addTriangleToLinkLevel(t1, level + 1);
  addTriangleToLinkLevel(t2, level);
  for (unsigned int const triangle : {t, t1, t2}) {
    m_hierarchy.add({triangle, triangleLevel(triangle)}, {t, oldLevel});
  }
  m_log.addChanged({t, t1, t2});
  m_log.addInserted(s1, w);
}

unsigned int Sqrt3Mesh::flipEdge(unsigned int e, unsigned int level, bool undo) {
  unsigned int const f = across(e);
  unsigned int const ta = edge::triangle(e), tb = edge::triangle(f);
  unsigned int const next = edge::next(e);
  if (undo) {
    removeSplitPoint(tb);
    removeSplitPoint(ta);
    unsigned int const prevE = edge::prev(e), prevF = edge::prev(f);
    unsigned int const besideE = across(prevE), besideF = across(prevF);
    unsigned int const startE = start(prevE), startF = start(prevF);
    moveEdge(e, startF);
    moveEdge(f, startE);
    link(e, besideF);
    link(f, besideE);
    link(prevE, prevF);
  } else {
    unsigned int const nextF = edge::next(f);
    unsigned int const besideE = across(next), besideF = across(nextF);
    unsigned int const apexE = apex(e), apexF = apex(f);
    moveEdge(next, apexF);
    moveEdge(nextF, apexE);
    link(e, besideF);
    link(f, besideE);
    link(next, nextF);
    m_log.addChanged({ta, tb});
  }
  changeTrianglesLinkLevel(ta, tb, level);
  return next;
}

void Sqrt3Mesh::subdivideFlipEdge(unsigned int e) {
  unsigned int const ta = edge::triangle(e), tb = edge::triangle(across(e));
  unsigned int const levelA = triangleLevel(ta), levelB = triangleLevel(tb);
  flipEdge(e, levelA + 1, false);
  m_hierarchy.add({tb, levelB + 1}, {ta, levelA});
  m_hierarchy.add({ta, levelA + 1}, {tb, levelB});
}

}  // namespace pxg::geometry
