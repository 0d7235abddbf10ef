// Finds the twelve points around a triangle from which its split point is computed. The split point
// is the point at which the next refinement splits the triangle.
//
// The mesh may be finer or coarser around the triangle. Then the points are used that the mesh
// would have there if it were refined exactly as far as the triangle. Where a neighbour is finer,
// it has been split at a point whose stencil contains the points to find. Where a neighbour is
// coarser, the points to find are a corner of this neighbour and the split points of the triangles
// beyond it.

#include <iostream>

#include "shapekernel/subdivision/sqrt3_mesh.h"

namespace pxg::geometry {

unsigned int Sqrt3Mesh::regStencilOffset(unsigned int const& v, unsigned int const& p) const {
  for (unsigned int i = 0; i < RegularStencil::SIZE; i += 4) {
    if (stencilPoint(v, i) == p) return i;
  }
  return NO_ID;
}

void Sqrt3Mesh::regStencilSet(unsigned int v, RegularStencil const& s) {
  setStencilSize(v, REGULAR);
  for (unsigned int i = 0; i < RegularStencil::SIZE; ++i) {
    stencilPoint(v, i) = s[i];
    if (s[i] != NO_ID) addPointToStencilBackRefs(s[i], v);
  }
}

bool Sqrt3Mesh::regStencilValid(unsigned int const& v) const {
  for (unsigned int i = 0; i < RegularStencil::SIZE; ++i) {
    if (stencilPoint(v, i) == NO_ID) return false;
  }
  return true;
}

void Sqrt3Mesh::addPointToStencilBackRefs(unsigned int p, unsigned int v) {
  // When the list of a point is full, it grows by at least this many entries. One refinement step
  // adds about as many entries to the list of a point with six triangles.
  constexpr unsigned int USUAL_GROWTH = 24;
  unsigned int const size = m_stencilBackRefs->size(p);
  if (size == m_stencilBackRefs->capacity(p)) {
    m_stencilBackRefs->reserve(p, size + std::max(size / 2, USUAL_GROWTH));
  }
  m_stencilBackRefs->addLocalValue(p, v);
}

void Sqrt3Mesh::removePointFromStencilBackRefs(unsigned int v) {
  if (stencilSize(v) == EXTRAORDINARY) return;
  for (unsigned int i = 0; i < stencilSize(v); ++i) {
    unsigned int const p = stencilPoint(v, i);
    if (m_stencilBackRefs->valid(p)) leaveStencilList(p, v);
  }
}

void Sqrt3Mesh::leaveStencilList(unsigned int p, unsigned int v) {
  EdgeList const list = stencilBackRefs(p);
  // Entries are usually removed in reverse order, so the last one is tested first.
  if (!list.empty() && list.back() == v) {
    m_stencilBackRefs->setSize(p, list.size() - 1);
  } else {
    m_stencilBackRefs->removeLocalValue(p, v);
  }
}

bool Sqrt3Mesh::computeRegularStencil(unsigned int t, RegularStencil& s) {
  unsigned int const level = triangleLevel(t);
  s.init();
  for (unsigned int k = 0; k < 3; ++k) {
    unsigned int const e = 3 * t + k;
    unsigned int &before = s[4 * k + 1], &middle = s[4 * k + 2], &after = s[4 * k + 3];
    s[4 * k] = start(e);
    unsigned int const n = across(e);
    if (!edge::isEdge(n)) continue;
    unsigned int const other = levelAt(n);
    if (other == level) {
      unsigned int const next = edge::next(n), prev = edge::prev(n);
      middle = start(prev);
      before = findOuterPoint(next, start(next), level);
      after = findOuterPoint(prev, start(prev), level);
    } else if (other == level + 1) {
      computeStencilSub(e, n, level, true, before, middle, after);
    } else if (other + 1 == level) {
      computeStencilRec(e, n, true, level, before, middle, after);
    } else {
      std::cerr << "should never arrive here" << std::endl;
    }
  }
  return !s.valid();
}

/// Returns the corner opposite to the edge e in the triangle beyond e. If that triangle is finer or
/// coarser than the given level, returns the corner that it would have at this level. Returns NO_ID
/// when the point is missing. `corner` is the start of e.
///
/// It is called with edges of the direct neighbours of a triangle, to find the stencil points that
/// lie beyond these neighbours.
unsigned int Sqrt3Mesh::findOuterPoint(unsigned int e, unsigned int corner, unsigned int level) {
  unsigned int const n = across(e);
  if (!edge::isEdge(n)) return NO_ID;
  unsigned int const other = levelAt(n);
  if (other < level) {
    unsigned int unused = NO_ID, middle = NO_ID;
    computeStencilRec(e, n, false, level, unused, middle, unused);
    return middle;
  }
  unsigned int const p = apex(n);
  if (other == level) return p;
  if (boundaryPoint(p)) return NO_ID;
  if (stencilSize(p) == REGULAR) return regStencilPoint(p, regStencilOffset(p, corner), 4);
  // The triangle beyond e was split at p, and p lies in a ring around an extraordinary vertex. The
  // stencil of such a point consists of the three corners of the triangle: the two ends of e, and
  // the opposite corner, which is returned.
  for (unsigned int i = 0; i < RING; ++i) {
    unsigned int const c = stencilPoint(p, i);
    if (c != corner && c != end(e)) return c;
  }
  return NO_ID;
}

void Sqrt3Mesh::computeStencilSub(unsigned int e, unsigned int n, unsigned int level, bool full,
                                  unsigned int& o1, unsigned int& o2, unsigned int& o3) {
  unsigned int const p = apex(n);
  if (boundaryPoint(p)) {
    if (full) (edge::isEdge(across(edge::next(n))) ? o1 : o3) = stencilPoint(p, 3);
    return;
  }
  if (stencilSize(p) == REGULAR) {
    unsigned int const offset = regStencilOffset(p, start(e));
    o2 = regStencilPoint(p, offset, 4);
    if (!full) return;
    o1 = regStencilPoint(p, offset, 2);
    o3 = regStencilPoint(p, offset, 6);
    return;
  }
  // Finds the points around an extraordinary vertex. The edge e joins two neighbouring points of a
  // ring around this vertex. The vertex is the middle stencil point o2. The next points of the ring
  // on both sides of e are o1 and o3.
  o2 = stencilPoint(p, 0);
  unsigned int const group = extraStencilIndex(o2);
  if (!full || group == NO_ID) return;
  ExtraStencil const& ring = m_ringGroups[group][level / 2];
  unsigned int const position = ring.offset(stencilPoint(p, 1));
  o1 = ring(position, 2);
  o3 = ring(position, ring.size() - 1);
}

void Sqrt3Mesh::computeStencilRec(unsigned int, unsigned int n, bool full, unsigned int level,
                                  unsigned int& o1, unsigned int& o2, unsigned int& o3) {
  unsigned int const next = edge::next(n), prev = edge::prev(n);
  unsigned int const a = across(next), b = across(prev);
  // The stencil points to find lie beyond one of the two other edges of the coarser triangle:
  // beyond `next` if isAhead is true, otherwise beyond `prev`. The two cases are mirror images. If
  // isAhead is true, `ahead` returns the next edge and `back` the previous one. Otherwise they are
  // exchanged.
  bool const isAhead =
      edge::isEdge(a) ? levelAt(a) + 1 < level : !edge::isEdge(b) || levelAt(b) + 1 >= level;
  unsigned int const side = isAhead ? next : prev;
  unsigned int &nearPoint = isAhead ? o3 : o1, &farPoint = isAhead ? o1 : o3;
  auto const ahead = [&](unsigned int e) { return isAhead ? edge::next(e) : edge::prev(e); };
  auto const back = [&](unsigned int e) { return isAhead ? edge::prev(e) : edge::next(e); };
  // The boundary edge of a triangle will be split at two points. If isAhead is true, splitAhead
  // returns the first of them and splitBack the second, otherwise the other way round.
  auto const splitBack = [&](unsigned int e) {
    unsigned int const t = edge::triangle(e);
    return isAhead ? triSplit2ndVertex(t) : triSplitVertex(t);
  };
  auto const splitAhead = [&](unsigned int e) {
    unsigned int const t = edge::triangle(e);
    return isAhead ? triSplitVertex(t) : triSplit2ndVertex(t);
  };

  if (full) nearPoint = start(prev);
  unsigned int x = across(side);
  if (!edge::isEdge(x)) return;
  if (levelAt(x) + 3 == level) {
    if (isBoundary(back(x))) {
      o2 = splitBack(x);
      if (full) farPoint = splitAhead(x);
    } else if (isBoundary(ahead(x))) {
      o2 = splitAhead(x);
    }
    if (o2 != NO_ID) return;
    subdivide(edge::triangle(x), levelAt(x));
    x = across(side);
  }
  if (o2 != NO_ID || !edge::isEdge(x)) return;
  o2 = triSplitVertex(edge::triangle(x));
  if (!full) return;

  unsigned int y = across(ahead(x));
  if (!edge::isEdge(y)) return;
  if (levelAt(y) + 2 != level) {
    if (levelAt(y) + 1 != level) {
      if (isBoundary(back(y))) {
        farPoint = splitBack(y);
      } else if (isBoundary(ahead(y))) {
        farPoint = splitAhead(y);
      }
      if (farPoint != NO_ID) return;
      subdivide(edge::triangle(y), levelAt(y));
      y = across(ahead(x));
    }
    if (farPoint != NO_ID || !edge::isEdge(y)) return;
    if (levelAt(y) + 2 != level) {
      farPoint = apex(y);
      return;
    }
  }
  farPoint = triSplitVertex(edge::triangle(y));
}

Vec3<float> Sqrt3Mesh::stencilPointCopy(Stencil const& s, int i) const {
  if (!s.regular()) return stencilPointRef(s, i);
  auto const at = [&](int k) {
    return (*m_positions)[s[static_cast<unsigned int>(k) % RegularStencil::SIZE]];
  };
  if (s[static_cast<unsigned int>(i) % RegularStencil::SIZE] != NO_ID) return at(i);
  int const corner = i < 5 ? 0 : i < 9 ? 4 : 8;
  switch (i % 4) {
    case 1:
      return at(corner) * 2.0f - at(corner + 8);
    case 2:
      return at(corner) + at(corner + 4) - at(corner + 8);
    default:
      return at(corner + 4) * 2.0f - at(corner + 8);
  }
}

}  // namespace pxg::geometry
