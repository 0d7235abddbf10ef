// The feature bits of edges, points and triangles, and the states of points.
//
// The state and the features of a point share a word. When an edge gets a feature, its two points
// get it as well, if the feature is in the mask of setUpdatePointStateFeatureMask. The points keep
// it when the edge loses it.

#include <utility>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

// Reads and edits the 32-bit words that hold features, states, face indices and group ids, mostly
// by plain indexing into arrays that must exist already. In a point's word, masks separate the
// state from the features, so that replacing one part keeps the other. Edge operations change the
// edge's own word first and then ask the mask whether the two end points need work. Adding a
// feature writes the flags straight into the points, while setting and removing go through
// updatePointState.
constexpr bool bitOf(unsigned int word, unsigned char bit) { return word >> bit % 32 & 1; }

/// The largest of the stored ids, without NO_ID; 0 when there is none.
unsigned int maxValue(DataArray<unsigned int> const* ids) {
  unsigned int result = 0;
  if (!ids) return result;
  ids->forEachUsed([&](unsigned int i) {
    // NO_ID is 0xFFFFFFFF, so without this test a single triangle without an id would win every
    // comparison.
    if ((*ids)[i] != NO_ID) result = std::max(result, (*ids)[i]);
  });
  return result;
}

}  // namespace

void RawMesh::setUpdatePointStateFeatureMask(unsigned int mask) {
  m_updatePointStateFeatureMask = mask;
}
unsigned int RawMesh::getUpdatePointStateFeatureMask() { return m_updatePointStateFeatureMask; }
// One common bit is enough: with the mask 0x300, the flags 0x500 pass because both contain 0x100.
bool RawMesh::checkUpdatePointStateForEdgeFeature(unsigned int flags) {
  return (m_updatePointStateFeatureMask & flags) != 0;
}

unsigned int RawMesh::getTriangleFeature(unsigned int triangle) const {
  return (*m_triangleFeatures)[triangle];
}
void RawMesh::addTriangleFeature(unsigned int triangle, unsigned int flags) {
  // Creating leaves an existing array as it is. If it fails, the flags are dropped without a
  // report.
  if (createTriangleFeatureArray()) (*m_triangleFeatures)[triangle] |= flags;
}
void RawMesh::removeTriangleFeature(unsigned int triangle, unsigned int flags) {
  (*m_triangleFeatures)[triangle] &= ~flags;
}
// All flags must be set, unlike in checkPointFeature, where one is enough. A word of 0x1 fails for
// the flags 0x3, and flags of 0 always pass.
bool RawMesh::checkTriangleFeature(unsigned int triangle, unsigned int flags) const {
  return (getTriangleFeature(triangle) & flags) == flags;
}

void RawMesh::setTriangleFaceIdx(unsigned int triangle, unsigned int face) {
  (*m_triangleFaceIndices)[triangle] = face;
}
unsigned int RawMesh::getTriangleFaceIdx(unsigned int triangle) const {
  return (*m_triangleFaceIndices)[triangle];
}
unsigned int RawMesh::getMaxTriangleFaceIdx() const { return maxValue(m_triangleFaceIndices); }

void RawMesh::setTriangleGroupId(unsigned int triangle, unsigned int group) {
  (*m_triangleGroupIds)[triangle] = group;
}
unsigned int RawMesh::getTriangleGroupId(unsigned int triangle) const {
  return (*m_triangleGroupIds)[triangle];
}
unsigned int RawMesh::maxTriangleGroupId() const { return maxValue(m_triangleGroupIds); }

PointState RawMesh::texCoordState(unsigned int texCoord, unsigned int set) const {
  return PointState((*m_texCoordSets[set].states)[texCoord] & POINT_STATE_BITS);
}
bool RawMesh::unusedTexCoord(unsigned int texCoord, unsigned int set) const {
  return (texCoordState(texCoord, set) & POINT_UNUSED) != 0;
}

PointState RawMesh::pointState(unsigned int point) {
  return PointState((*m_pointStates)[point] & POINT_STATE_BITS);
}
void RawMesh::setPointState(unsigned int point, unsigned int state) {
  setPointState(point, state, m_pointStates);
}
// Takes the array as a parameter, so that it also works on state arrays other than m_pointStates.
void RawMesh::setPointState(unsigned int point, unsigned int state, Words* states) {
  unsigned int& word = (*states)[point];
  // Only the old state is cleared, so the features survive. `state` isn't masked: a bit outside
  // POINT_STATE_BITS would stay in the word as a feature.
  word = (word & ~POINT_STATE_BITS) | state;
}
bool RawMesh::regularPoint(unsigned int point) const {
  return ((*m_pointStates)[point] & POINT_STATE_BITS) == 0;
}
bool RawMesh::boundaryPoint(unsigned int point) const {
  return ((*m_pointStates)[point] & POINT_BOUNDARY) != 0;
}
bool RawMesh::nonmanifoldPoint(unsigned int point) const {
  return ((*m_pointStates)[point] & POINT_NONMANIFOLD) != 0;
}
bool RawMesh::unusedPoint(unsigned int point) const {
  return ((*m_pointStates)[point] & POINT_UNUSED) != 0;
}
bool RawMesh::regularBackRef(unsigned int value) const { return value < POINT_NONMANIFOLD; }
// Compares the whole value, so a state that combines POINT_BOUNDARY with another bit doesn't
// match. boundaryPoint tests the single bit instead.
bool RawMesh::boundaryBackRef(unsigned int value) const { return value == POINT_BOUNDARY; }
bool RawMesh::nonmanifoldBackRef(unsigned int value) const { return value == POINT_NONMANIFOLD; }

bool RawMesh::pointPinned(unsigned int point) const {
  return ((*m_pointStates)[point] & POINT_PINNED) != 0;
}
void RawMesh::setPointPinned(unsigned int point, bool pinned) {
  unsigned int& word = (*m_pointStates)[point];
  word = pinned ? word | POINT_PINNED : word & ~POINT_PINNED;
}

unsigned int RawMesh::pointFeature(unsigned int point) const {
  return (*m_pointStates)[point] & POINT_FEATURE_BITS;
}
bool RawMesh::checkPointFeature(unsigned int point, unsigned int flags) const {
  return (pointFeature(point) & flags) != 0;
}
// The bit number is taken modulo 32, so 33 tests bit 1.
bool RawMesh::checkPointFeatureNumber(unsigned int point, unsigned char bit) const {
  return bitOf(pointFeature(point), bit);
}
void RawMesh::setPointFeature(unsigned int point, unsigned int flags) {
  unsigned int& word = (*m_pointStates)[point];
  // `flags` must contain feature bits only, because they are combined with the kept state without
  // a mask.
  word = (word & ~POINT_FEATURE_BITS) | flags;
}
void RawMesh::addPointFeature(unsigned int point, unsigned int flags) {
  (*m_pointStates)[point] |= flags;
}
// Masks the flags, so that state bits among them can't clear the state of the point.
void RawMesh::removePointFeature(unsigned int point, unsigned int flags) {
  (*m_pointStates)[point] &= ~(flags & POINT_FEATURE_BITS);
}

unsigned int RawMesh::edgeFeature(unsigned int edge) const {
  return m_edgeFeatures->components()[edge];
}
bool RawMesh::checkEdgeFeature(unsigned int edge, FeatureFlag flag) const {
  return (edgeFeature(edge) & flag) != 0;
}
bool RawMesh::checkEdgeFeatureNumber(unsigned int edge, unsigned char bit) const {
  return bitOf(edgeFeature(edge), bit);
}

void RawMesh::setEdgeFeature(unsigned int edge, unsigned int flags) {
  unsigned int const old = std::exchange(m_edgeFeatures->components()[edge], flags);
  // The old word counts too, because a feature that the edge loses also concerns its points. With
  // the mask 0x100, going from 0x100 to 0 updates both ends, although the new word has no bit in
  // the mask.
  if (!checkUpdatePointStateForEdgeFeature(old | flags)) return;
  updatePointState(edgeStart(edge));
  updatePointState(edgeEnd(edge));
}
void RawMesh::addEdgeFeature(unsigned int edge, unsigned int flags) {
  m_edgeFeatures->components()[edge] |= flags;
  if (!checkUpdatePointStateForEdgeFeature(flags)) return;
  for (unsigned int const p : {edgeStart(edge), edgeEnd(edge)}) {
    // The points get all of the flags, not just those in the mask: with the mask 0x100, adding
    // 0x300 gives them 0x300. The edge keeps its new feature even if there are no point states or
    // the id of a point isn't in use.
    if (m_pointStates && m_pointStates->valid(p)) addPointFeature(p, flags);
  }
}
void RawMesh::removeEdgeFeature(unsigned int edge, unsigned int flags) {
  m_edgeFeatures->components()[edge] &= ~flags;
  // The flags aren't simply cleared in the points here, since other edges at the same point can
  // still have them.
  if (!checkUpdatePointStateForEdgeFeature(flags)) return;
  updatePointState(edgeStart(edge));
  updatePointState(edgeEnd(edge));
}

}  // namespace pxg::geometry
