// Undoes refinements, the last one first.
//
// To remove a point that has split a triangle, the edges that were flipped towards it are flipped
// back. Then three triangles are left around the point, and are merged into one. The point becomes
// the split point of this triangle again. The two points that split a boundary edge are removed
// together. If the triangle had other boundary edges, the points that split these edges are removed
// at the same time.

#include "shapekernel/subdivision/sqrt3_mesh.h"

namespace pxg::geometry {

bool Sqrt3Mesh::rollbackSqrt3Subdivision() {
  return !m_log.empty() && forgetOnFailure([this] { return undoLastRecord(); });
}

bool Sqrt3Mesh::undoLastRecord() {
  Sqrt3RollbackData const record = m_log.last();
  m_log.removeLast();
  for (std::size_t i = record.splitPointTriangles.size(); i-- > 0;) {
    unsigned int const t = record.splitPointTriangles[i];
    if (m_corners->valid(t) && triangleLevel(t) % 2 == 0) removeSplitPoint(t);
  }
  bool isUndone = true;
  for (std::size_t i = record.insertedVertices.size(); i-- > 0;) {
    isUndone &= unsubdivide(record.insertedVertices[i]);
  }
  return isUndone;
}

bool Sqrt3Mesh::unsubdivide(Vec2<unsigned int> const& inserted) {
  unsigned int const v = inserted.x;
  // Returns at once if the point has been removed already. This happens when a triangle had several
  // boundary edges: the first call removes the points that split any of them, and a further call
  // follows for each other edge.
  if (!m_positions->valid(v) || edgesFrom(v).empty()) return true;
  unsigned int const level = vertexLevel(v);
  if (level == 0) return false;
  if (boundaryPoint(v)) return unsubdivideBoundary(inserted);

  auto const isNeeded = [this](unsigned int t) {
    unsigned int const s = triSplitVertex(t);
    return triangleLevel(t) % 2 == 0 && s != NO_ID && !stencilBackRefs(s).empty();
  };
  unsigned int numCorners = 0;  // number of corners of the triangle that the point has split
  for (unsigned int const e : edgesFrom(v)) {
    if (vertexLevel(end(e)) > level) return false;
    numCorners += vertexLevel(end(e)) < level;
    unsigned int const n = across(e);
    if (levelAt(e) % 2 != 0) continue;
    if (isNeeded(edge::triangle(e)) || (edge::isEdge(n) && isNeeded(edge::triangle(n)))) {
      return false;
    }
  }
  if (numCorners != 3) return false;
  unflipAround(v, level, NO_ID);
  restoreTriangle(inserted);
  return true;
}

/// Flips back the edges that join a point to other points of the same level. The edge to `except`
/// is kept.
void Sqrt3Mesh::unflipAround(unsigned int p, unsigned int level, unsigned int except) {
  for (unsigned int i = 0; i < edgesFrom(p).size();) {
    unsigned int const e = edgesFrom(p)[i];
    if (vertexLevel(end(e)) == level && end(e) != except && edge::isEdge(across(e))) {
      subdivideUnflipEdge(e);
      i = 0;
    } else {
      ++i;
    }
  }
}

void Sqrt3Mesh::subdivideUnflipEdge(unsigned int e) {
  unsigned int const ta = edge::triangle(e), tb = edge::triangle(across(e));
  unsigned int const levelA = triangleLevel(ta), levelB = triangleLevel(tb);
  flipEdge(e, levelA - 1, true);
  m_hierarchy.remove({ta, levelA});
  m_hierarchy.remove({tb, levelB});
}

void Sqrt3Mesh::dropTriangle(unsigned int t) {
  removeTriangleFromLinkLevel(t);
  m_hierarchy.remove({t, triangleLevel(t)});
  for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) removeEdgeFromBackRefs(e);
  clearSplitVertices(t);
  m_corners->remove(t);
}

void Sqrt3Mesh::restoreTriangle(Vec2<unsigned int> const& inserted) {
  unsigned int const v = inserted.x;
  // Finds the edge from the split point v to the first corner that the triangle had before the
  // split.
  unsigned int const e = findEdge(v, inserted.y);
  unsigned int const prev = edge::prev(e);
  unsigned int const f = across(e), g = across(prev);
  unsigned int const t = edge::triangle(e), t1 = edge::triangle(g), t2 = edge::triangle(f);
  unsigned int const level = triangleLevel(t);
  unsigned int const c2 = apex(f);
  unsigned int const beside1 = across(edge::next(g)), beside2 = across(edge::prev(f));

  removeVertexFromLinkLevel(v);
  for (unsigned int const triangle : {t, t1, t2}) removeSplitPoint(triangle);
  dropTriangle(t2);
  dropTriangle(t1);
  moveEdge(e, c2);
  link(prev, beside1);
  link(e, beside2);
  setTriSplitVertex(t, v);
  updatePointState(v);
  m_hierarchy.remove({t, level});
  changeTriangleLinkLevel(t, level - 1);
}

bool Sqrt3Mesh::unsubdivideBoundary(Vec2<unsigned int> const& inserted) {
  unsigned int const s = inserted.x, level = vertexLevel(s);
  if (level <= 2) return false;

  // The boundary edge was split at two points, s and another one. Finds the edge e between them.
  unsigned int e = boundaryEdgeAt(s, true);
  if (e == NO_ID || vertexLevel(end(e)) != level) e = boundaryEdgeAt(s, false);
  if (e == NO_ID || vertexLevel(start(e)) != level || vertexLevel(end(e)) != level) return false;
  unsigned int const q0 = start(e), q1 = end(e), middleLevel = levelAt(e);
  if (middleLevel % 2 != 0) return false;

  // The edge e, from q0 to q1, is the middle one of the three pieces of a split boundary edge. If
  // the triangle had other boundary edges, the points that split these edges (r0 and r1, r2 and r3)
  // must be removed, too.
  unsigned int r0 = NO_ID, r1 = NO_ID, r2 = NO_ID, r3 = NO_ID;
  unsigned int const before = boundaryEdgeAt(q0, false), behind = boundaryEdgeAt(q1, true);
  if (levelAt(before) == middleLevel && isBoundary(edge::prev(before))) {
    r1 = start(edge::prev(before));
    unsigned int const y = boundaryEdgeAt(r1, false);
    r0 = start(y);
    if (levelAt(y) > middleLevel) return false;
  }
  if (levelAt(behind) == middleLevel && isBoundary(edge::next(behind))) {
    r2 = end(edge::next(behind));
    unsigned int const y = boundaryEdgeAt(r2, true);
    r3 = end(y);
    if (levelAt(y) > middleLevel) return false;
  }

  for (unsigned int const p : {q0, q1, r0, r1, r2, r3}) {
    if (p == NO_ID) continue;
    for (unsigned int const x : edgesFrom(p)) {
      unsigned int const split = triSplitVertex(edge::triangle(x));
      if (vertexLevel(end(x)) > level) return false;
      if (split != NO_ID && !stencilBackRefs(split).empty()) return false;
    }
  }

  auto const unflip = [this](unsigned int a, unsigned int b) {
    if (a != NO_ID && b != NO_ID) subdivideUnflipEdge(findEdge(a, b));
  };
  unflip(q0, r1);
  unflip(q1, r2);
  if (r0 != NO_ID) unflip(r0, r3);
  Vec2<unsigned int> const pairs[] = {{q0, q1}, {r0, r1}, {r2, r3}};
  for (auto const& [a, b] : pairs) {
    if (a == NO_ID) continue;
    unflipAround(a, level, b);
    unflipAround(b, level, a);
  }
  for (auto const& [a, b] : pairs) {
    if (a != NO_ID) restoreBoundaryTriangle(findEdge(a, b), level - 2);
  }
  return true;
}

void Sqrt3Mesh::restoreBoundaryTriangle(unsigned int e, unsigned int level) {
  unsigned int const s1 = start(e), s2 = end(e);
  unsigned int const a = across(edge::prev(e)), b = across(edge::next(e));
  unsigned int const t = edge::triangle(a), t1 = edge::triangle(e), t2 = edge::triangle(b);
  unsigned int const v = start(edge::prev(b)), beside = across(edge::prev(b));

  removeSplitPoint(t1);
  for (unsigned int const s : {s2, s1}) leaveStencilList(stencilPoint(s, 0), s);
  removeVerticesFromLinkLevel(s1, s2);
  dropTriangle(t1);
  dropTriangle(t2);
  moveEdge(a, v);
  link(a, beside);
  setTriSplitVertex(t, s1);
  setTriSplit2ndVertex(t, s2);
  updatePointState(s1);
  updatePointState(s2);
  m_hierarchy.remove({t, triangleLevel(t)});
  changeTriangleLinkLevel(t, level);
}

}  // namespace pxg::geometry
