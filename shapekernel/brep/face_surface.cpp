#include "shapekernel/brep/face_surface.h"

#include "shapekernel/brep/closeness.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

/// Helps to find the side of a neighbour that is linked to a given side of this surface. Only two
/// sides are possible: the one that side::atSameBound returns, and the opposite one. This structure
/// names one corner of the neighbour for each of them. The corner that is closer to a certain
/// corner of this surface tells which of the two sides is linked. The numbers are indices into the
/// result of cornersOf.
struct Candidates {
  int sameBound, otherBound;
};

/// The two corners of the neighbour for each case. The column is the orientation code of the link.
/// The row depends on the linked side of this surface, and also determines the corner of this
/// surface with which the two are compared:
///
///   row 0: TOP or BOTTOM; corner 0
///   row 1: LEFT or RIGHT; corner 0
///   row 2: LEFT or RIGHT, when corners 0 and 2 of this surface coincide; corner 1
constexpr Candidates CANDIDATES[3][4] = {
    {{0, 1}, {2, 3}, {0, 2}, {1, 3}},
    {{0, 2}, {1, 3}, {0, 1}, {2, 3}},
    {{1, 3}, {0, 2}, {2, 3}, {0, 1}},
};

}  // namespace

std::array<Vec3<double>, 4> cornersOf(NURBSSurface const& surface) {
  Vec2<double> const u = surface.domainRangeU(), v = surface.domainRangeV();
  std::array<Vec3<double>, 4> corners;
  for (int i = 0; i < 4; ++i) surface.eval(corners[i], i & 2 ? u.y : u.x, i & 1 ? v.y : v.x);
  return corners;
}

Face::Surface& Face::Surface::operator=(Surface const& other) {
  copy(other);
  setNumSampleSlots(1);
  return *this;
}

Face::Surface::~Surface() = default;

void Face::Surface::copy(NURBSSurface const& surface) {
  NURBSSurface::copy(surface);
  outdateBoxesOfFaces(ALL_BOXES);
}

void Face::Surface::copyWithoutStuff(NURBSSurface const& surface) {
  NURBSSurface::copyWithoutStuff(surface);
  outdateBoxesOfFaces(ALL_BOXES);
}

SmartPtr<Face::Surface> Face::Surface::getCopy() const {
  SmartPtr<Surface> const result = new Surface;
  result->copy(*this);
  result->m_sampleSlotsU = m_sampleSlotsU;
  result->m_sampleSlotsV = m_sampleSlotsV;
  result->m_maxArcLengthSampleDist = m_maxArcLengthSampleDist;
  result->m_arcLengthSamplesU = m_arcLengthSamplesU;
  result->m_arcLengthSamplesV = m_arcLengthSamplesV;
  return result;
}

std::vector<Face*> Face::Surface::faces() const {
  std::vector<Face*> faces;
  for (Face* face = m_faceBackRef; face; face = face->m_nextSharer) faces.push_back(face);
  return faces;
}

void Face::Surface::join(Face& face) {
  face.m_nextSharer = m_faceBackRef;
  if (m_faceBackRef) m_faceBackRef->m_previousSharer = &face;
  m_faceBackRef = &face;
}

void Face::Surface::leave(Face& face) {
  Face *const next = std::exchange(face.m_nextSharer, nullptr), *const previous = std::exchange(
                                                                    face.m_previousSharer, nullptr);
  (previous ? previous->m_nextSharer : m_faceBackRef) = next;
  if (next) next->m_previousSharer = previous;
  if (!m_faceBackRef) clearNeighbors();
}

BoundingBox<Vec2<double>> Face::Surface::trimmedDomain() const {
  return m_faceBackRef ? m_faceBackRef->boundingBox2D() : boundingBox2D();
}

void Face::Surface::setNumSampleSlots(int const& count) const {
  m_sampleSlotsU.resize(count);
  m_sampleSlotsV.resize(count);
}

unsigned int Face::Surface::neighborSide(unsigned int side) const {
  Surface const* const neighbor = m_neighbors[side].get();
  if (!neighbor) return NO_ID;
  unsigned int found = NO_ID;
  int count = 0;
  for (unsigned int other = 0; other < side::COUNT; ++other) {
    if (neighbor->m_neighbors[other] != this) continue;
    found = other;
    ++count;
  }
  if (count == 2) return neighborSide(side, neighbor);
  return count == 1 ? found : NO_ID;
}

unsigned int Face::Surface::neighborSide(unsigned int side, Surface const* neighbor) const {
  unsigned int const orientation = m_neighborOrientations[side];
  if (isEmpty() || neighbor->isEmpty() || orientation > 3) return NO_ID;
  std::array<Vec3<double>, 4> const own = cornersOf(*this), others = cornersOf(*neighbor);
  auto const coincide = [&](int a, int b) { return isWithin(own[a], own[b], nurbsPointEpsilon()); };
  if (coincide(0, 1) || coincide(2, 3) || (coincide(0, 2) && coincide(1, 3))) return NO_ID;

  int const row = side::BOUNDS[side].constant == 1 ? 0 : coincide(0, 2) ? 2 : 1;
  Candidates const candidates = CANDIDATES[row][orientation];
  Vec3<double> const& corner = own[row == 2 ? 1 : 0];
  unsigned int const atSameBound = side::atSameBound(side, orientation);
  bool const isOtherNearer = (corner - others[candidates.otherBound]).squaredLength() <=
                             (corner - others[candidates.sameBound]).squaredLength();
  return isOtherNearer ? side::opposite(atSameBound) : atSameBound;
}

void Face::Surface::setNeighbor(unsigned int side, Surface* neighbor, unsigned int orientation) {
  SmartPtr<Surface> const former = m_neighbors[side];
  if (former && former != neighbor) {
    unsigned int const back = neighborSide(side);
    if (back < side::COUNT) former->m_neighbors[back] = nullptr;
  }
  m_neighbors[side] = neighbor;
  m_neighborOrientations[side] = orientation;
  if (!neighbor) return;
  int const along = side::BOUNDS[side].running();
  m_changeOrientOfSamples[along] = side::isReversed(orientation);
  neighbor->m_changeOrientOfSamples[side::isCrossed(orientation) ? 1 - along : along] =
      side::isReversed(orientation);
}

void Face::Surface::clearNeighbor(unsigned int side) { setNeighbor(side, nullptr, NO_ID); }

/// Removes all links of a surface that no face uses any more, so that the surface can be freed.
void Face::Surface::clearNeighbors() {
  for (unsigned int const side : side::SEARCH_ORDER) {
    SmartPtr<Surface> const neighbor = m_neighbors[side];
    m_neighbors[side] = nullptr;
    m_neighborOrientations[side] = NO_ID;
    if (!neighbor) continue;
    for (SmartPtr<Surface>& back : neighbor->m_neighbors) {
      if (back == this) back = nullptr;
    }
  }
}

void Face::Surface::reverseLinks(int axis) {
  std::array<unsigned int, side::COUNT> backs;
  for (unsigned int side = 0; side < side::COUNT; ++side) backs[side] = neighborSide(side);
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    Surface* const neighbor = m_neighbors[side].get();
    if (side::BOUNDS[side].constant == axis || !neighbor || neighbor == this) continue;
    unsigned int const orientation = m_neighborOrientations[side] ^ side::REVERSED;
    if (backs[side] < side::COUNT) neighbor->setNeighbor(backs[side], this, orientation);
    setNeighbor(side, neighbor, orientation);
  }
  unsigned int const upper = axis == 0 ? side::RIGHT : side::TOP, lower = side::opposite(upper);
  std::swap(m_neighbors[upper], m_neighbors[lower]);
  std::swap(m_neighborOrientations[upper], m_neighborOrientations[lower]);
}

Face::Surface::NeighborIterator Face::Surface::neighborStart(unsigned int side) const {
  return {*this, side};
}

Face::Surface::NeighborIterator::NeighborIterator(Surface const& start, unsigned int side)
    : m_start(&start),
      m_current(&start),
      m_next(&start),
      m_startSide(side),
      m_side(side),
      m_nextSide(side) {
  advance();
}

namespace {

/// Steps from a surface across `side` into its neighbour, and sets `side` to the neighbour's
/// opposite side. Returns null when there is no neighbour or it isn't linked back.
template <typename SurfaceT>
SurfaceT const* step(SurfaceT const* from, unsigned int& side) {
  SurfaceT const* const next = from->neighbor(side);
  if (!next) return nullptr;
  for (unsigned int const back : side::SEARCH_ORDER) {
    if (next->neighbor(back) != from) continue;
    side = side::opposite(back);
    return next;
  }
  return nullptr;
}

}  // namespace

void Face::Surface::NeighborIterator::advance() {
  if (!m_next) return;
  m_current = m_next;
  m_side = m_nextSide;
  m_next = step(m_current, m_nextSide);
  if (m_next && hasPassedNext()) m_next = nullptr;
}

/// Returns whether the walk has already entered the next surface through the same side. The walk
/// would then repeat itself for ever, so it has to stop.
///
/// This is only possible where several sides of the current surface are linked to the next one.
/// Only then, the surfaces that the walk has passed are visited again to find out.
bool Face::Surface::NeighborIterator::hasPassedNext() const {
  int numLinks = 0;
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    numLinks += m_current->neighbor(side) == m_next;
  }
  if (numLinks < 2) return false;
  Surface const* passed = m_start;
  unsigned int side = m_startSide;
  while (passed != m_current || side != m_side) {
    passed = step(passed, side);
    if (passed == m_next && side == m_nextSide) return true;
  }
  return false;
}

unsigned int Face::Surface::NeighborIterator::orientation() const {
  return m_next ? m_current->neighborOrientation(m_side) : NO_ID;
}

bool Face::Surface::NeighborIterator::swapOtherParameter() const {
  return m_next && m_current->neighborSide(m_side) == side::atSameBound(m_side, orientation());
}

}  // namespace pxg::geometry
