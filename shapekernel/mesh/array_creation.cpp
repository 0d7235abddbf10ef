// Creates and deletes the arrays of a mesh.
//
// An array is created after the arrays on which it depends. Then all arrays are related to each
// other as the table in standard_arrays.cpp says. This also restores relations that were lost when
// an array was deleted.

#include <algorithm>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/standard_arrays.h"

namespace pxg::geometry {

using enum MeshArray;

namespace {

/// Calls f(set) for one set, or for every set when `set` is 0xFFFFFFFF. Returns false when one of
/// the calls does, or when the set doesn't exist.
template <typename F>
bool forSets(unsigned int set, std::size_t numSets, F f) {
  // With three sets, set 1 gives the range from 1 to 2, NO_ID gives 0 to 3, and set 3 gives the
  // end 4, which is refused below. NO_ID is sorted out first, so adding 1 to the set can't
  // overflow.
  std::size_t const first = set == NO_ID ? 0 : set;
  std::size_t const end = set == NO_ID ? numSets : std::size_t(set) + 1;
  // Without sets even NO_ID fails, so deleting the texture coordinates of all sets from a mesh
  // that has none returns false.
  if (numSets == 0 || end > numSets) return false;
  bool done = true;
  // The &= operator calls f for the remaining sets even after one call has failed. A
  // short-circuiting && would leave those sets untouched.
  for (std::size_t s = first; s < end; ++s) done &= f(static_cast<unsigned int>(s));
  return done;
}

}  // namespace

bool RawMesh::hasPoints() const { return m_points; }
bool RawMesh::hasTriangles() const { return m_triangles; }
// Edges have no array of their own: they exist as soon as the triangles do, and createEdges just
// creates the triangles.
bool RawMesh::hasEdges() const { return hasTriangles(); }
bool RawMesh::hasNormals() const { return m_normals; }
bool RawMesh::hasExplicitNormalIndices() const { return m_hasNormalIndices; }
bool RawMesh::hasNeighbors() const { return m_edgeNeighbors; }
bool RawMesh::hasBackRefs() const { return m_backRefs; }
bool RawMesh::hasPointStates() const { return m_hasPointStates; }
bool RawMesh::hasPointFeatures() const { return m_hasPointFeatures; }
bool RawMesh::hasEdgeFeatures() const { return m_edgeFeatures; }
// The mesh holds tangent spaces for one set of texture coordinates at a time. Tangents that belong
// to another set therefore count as missing here.
bool RawMesh::hasTangentSpaces(unsigned int texUnit) const {
  return m_tangents && m_tangentSpaceTexCoordSet == texUnit;
}
bool RawMesh::hasExplicitTangentSpaceIndices(unsigned int texUnit) const {
  return m_hasTangentSpaceIndices && m_tangentSpaceTexCoordSet == texUnit;
}
bool RawMesh::hasTriangleFeatureArray() const { return m_triangleFeatures; }
bool RawMesh::hasTriangleFaceIdxArray() const { return m_triangleFaceIndices; }
bool RawMesh::hasTriangleGroupIdArray() const { return m_triangleGroupIds; }
bool RawMesh::hasTexCoords(unsigned int set) const {
  // The size is compared first because sets come into being only when an array is created in them.
  // A set may also exist without texture coordinates, for instance when it has only chart indices.
  return set < m_texCoordSets.size() && m_texCoordSets[set].texCoords;
}
bool RawMesh::hasExplicitTexCoordIndices(unsigned int set) const {
  // The shift binds more tightly than the &, so this reads bit number `set`. With the mask 0b0100,
  // set 2 gives 1 and set 1 gives 0.
  return set < m_texCoordSets.size() && (m_texCoordIndexedMask >> set & 1);
}
bool RawMesh::hasTexCoordStates(unsigned int set) const {
  return set < m_texCoordSets.size() && m_texCoordSets[set].states;
}
bool RawMesh::hasTexCoordBackRefs(unsigned int set) const {
  return set < m_texCoordSets.size() && m_texCoordSets[set].backRefs;
}
bool RawMesh::hasTexCoordNeighbors(unsigned int set) const {
  return set < m_texCoordSets.size() && m_texCoordSets[set].edgeNeighbors;
}
bool RawMesh::hasChartIdxArray(unsigned int set) const {
  return set < m_texCoordSets.size() && m_texCoordSets[set].chartIndices;
}
bool RawMesh::hasColors(unsigned int set) const {
  return set < m_colorSets.size() && m_colorSets[set].colors;
}
bool RawMesh::hasExplicitColorIndices(unsigned int set) const {
  return set < m_colorSets.size() && (m_colorIndexedMask >> set & 1);
}

bool RawMesh::createPoints() { return hasPoints() || createStandardArray(POINTS); }
bool RawMesh::createTriangles() { return hasTriangles() || createStandardArray(TRIANGLES); }
bool RawMesh::createEdges() { return createTriangles(); }

// Back references are a prerequisite only while m_updateNeighbors is set. They in turn bring the
// point states with them, so one call can create several arrays.
bool RawMesh::createNeighbors() {
  return hasNeighbors() ||
         ((!m_updateNeighbors || createBackRefs()) && createStandardArray(EDGE_NEIGHBORS));
}
bool RawMesh::createBackRefs() {
  return hasBackRefs() || (createPointStates() && createStandardArray(BACK_REFS));
}

// Creates the array with one word for each point, which contains both the state and the features of
// the point.
bool RawMesh::createPointStateFeatureArray() {
  // States and features share this array, so its existence doesn't tell which of the two was asked
  // for. The flags m_hasPointStates and m_hasPointFeatures record that.
  return m_pointStates || createStandardArray(POINT_STATE);
}
bool RawMesh::createPointStates() {
  if (!createPointStateFeatureArray()) return false;
  // Asking for states turns on the features, too, whereas createPointFeatures leaves
  // m_hasPointStates as it is. A later createPointStates then reuses the array and only sets the
  // flags.
  m_hasPointStates = m_hasPointFeatures = true;
  return true;
}
bool RawMesh::createPointFeatures() {
  if (!createPointStateFeatureArray()) return false;
  m_hasPointFeatures = true;
  return true;
}
bool RawMesh::createEdgeFeatures() {
  return hasEdgeFeatures() || (createBackRefs() && createStandardArray(EDGE_FEATURES));
}

bool RawMesh::createTriangleFeatureArray() {
  return hasTriangleFeatureArray() || createStandardArray(TRIANGLE_FEATURES);
}
bool RawMesh::createTriangleFaceIdxArray() {
  return hasTriangleFaceIdxArray() || createStandardArray(TRIANGLE_FACE_INDICES);
}
bool RawMesh::createTriangleGroupIdArray() {
  return hasTriangleGroupIdArray() || createStandardArray(TRIANGLEGROUP_INDICES);
}

bool RawMesh::createNormals() { return hasNormals() || createStandardArray(NORMALS); }
bool RawMesh::createNormalIndices() {
  if (hasExplicitNormalIndices()) return true;
  if (!createStandardArray(NORMAL_INDICES) || !createNormals()) return false;
  // Each corner starts with the id of its point as the id of its normal: a triangle with the
  // corners 4, 7, 2 gets the index triple 4, 7, 2.
  copyCornersTo(*m_normalIndices);
  return true;
}

bool RawMesh::createTangentSpaces(unsigned int texUnit) {
  if (hasTangentSpaces(texUnit)) return true;
  if (!createTexCoords(texUnit)) return false;
  // Tangent spaces of another set have to go before new ones are made. If they belong to set 0 and
  // set 1 is requested, the old tangents, binormals and index triples are deleted here.
  if (m_tangents && !deleteTangentSpaces()) return false;
  // Covers index triples that exist without tangents, because deleteTangentSpaces is not called in
  // that case.
  if (m_hasTangentSpaceIndices) deleteStandardArray(TANGENTSPACE_INDICES);
  if (!createStandardArray(TANGENTS) || !createStandardArray(BINORMALS)) return false;
  // The set is recorded only when both arrays exist, so hasTangentSpaces doesn't report a set
  // whose creation stopped halfway.
  m_tangentSpaceTexCoordSet = texUnit;
  return true;
}
bool RawMesh::createTangentSpaceIndices(unsigned int texUnit) {
  if (hasExplicitTangentSpaceIndices(texUnit)) return true;
  // The tangent spaces must come before their index triples, because createTangentSpaces deletes
  // existing triples when it changes the set. It also records the set that
  // hasExplicitTangentSpaceIndices compares.
  if (!createTexCoordIndices(texUnit) || !createTangentSpaces(texUnit) ||
      !createStandardArray(TANGENTSPACE_INDICES)) {
    return false;
  }
  copyCornersTo(*m_tangentSpaceIndices);
  return true;
}

bool RawMesh::createTexCoords(unsigned int set) {
  return hasTexCoords(set) || createStandardArray(TEXCOORDS, set);
}
bool RawMesh::createTexCoordIndices(unsigned int set) {
  if (hasExplicitTexCoordIndices(set)) return true;
  if (!createStandardArray(TEXCOORD_INDICES, set) || !createTexCoords(set)) return false;
  // The corners copied next are point ids, so each of these ids needs a texture coordinate first.
  // Coordinates that were just created may still be empty at this point.
  giveEachPointAValue(*m_texCoordSets[set].texCoords);
  copyCornersTo(*m_texCoordSets[set].indices);
  // Clears the bit of this set only: for set 1, the mask 0b0111 becomes 0b0101. The zeros added
  // above may lie outside the old bounding box, and the neighbours must be found anew from the new
  // triples.
  m_texCoordBBoxValidMask &= ~(1u << set);
  m_texCoordNeighborInfoValidMask &= ~(1u << set);
  return true;
}
bool RawMesh::createTexCoordStates(unsigned int set) {
  return hasTexCoordStates(set) ||
         (createTexCoords(set) && createStandardArray(TEXCOORD_STATES, set));
}
bool RawMesh::createTexCoordBackRefs(unsigned int set) {
  return hasTexCoordBackRefs(set) ||
         (createTexCoordStates(set) && createStandardArray(TEXCOORD_BACKREFS, set));
}
bool RawMesh::createTexCoordNeighbors(unsigned int set) {
  // Neighbours within a set are found through its index triples, so these are created even when
  // m_updateNeighbors is off. Back references are added only when it is on.
  return hasTexCoordNeighbors(set) ||
         (createTexCoordIndices(set) && (!m_updateNeighbors || createTexCoordBackRefs(set)) &&
          createStandardArray(TEXCOORD_EDGE_NEIGHBORS, set));
}
// Chart indices don't require texture coordinates. That is why trimTexCoordSets looks at both
// before it removes a set.
bool RawMesh::createChartIdxArray(unsigned int set) {
  return hasChartIdxArray(set) || createStandardArray(TEXCOORD_CHART_INDICES, set);
}

bool RawMesh::createColors(unsigned int set) {
  if (hasColors(set)) return true;
  if (!createStandardArray(COLORS, set)) return false;
  // This has to follow createStandardArray, which enlarges m_colorSets so that the entry exists.
  // deleteColors sets the number back to 0.
  m_colorSets[set].numComponents = 4;
  return true;
}
bool RawMesh::createColorIndices(unsigned int set) {
  if (hasExplicitColorIndices(set)) return true;
  if (!createStandardArray(COLOR_INDICES, set) || !createColors(set)) return false;
  giveEachPointAValue(*m_colorSets[set].colors);
  copyCornersTo(*m_colorSets[set].indices);
  return true;
}

bool RawMesh::deletePoints() { return deleteStandardArray(POINTS); }
bool RawMesh::deleteTriangles() {
  // Nothing else is changed when the deletion fails, so the edge lists and the neighbour flags
  // still match the triangles.
  if (!deleteStandardArray(TRIANGLES)) return false;
  m_validNeighborInfo = false;
  m_texCoordNeighborInfoValidMask = 0;
  for (TexCoordSetInfo& set : m_texCoordSets) {
    set.charts.clear();
    // The back references stay, but their lists are emptied, because the edges in them belonged to
    // the deleted triangles.
    if (set.backRefs) set.backRefs->clearAllLocalArrays();
  }
  if (m_backRefs) {
    m_backRefs->clearAllLocalArrays();
    // The states are updated after all lists have been emptied, so that no point is judged by
    // edges that are gone.
    m_backRefs->forEachUsed([this](unsigned int point) { updatePointState(point); });
  }
  return true;
}
bool RawMesh::deleteNeighbors() { return deleteStandardArray(EDGE_NEIGHBORS); }
bool RawMesh::deleteBackRefs() { return deleteStandardArray(BACK_REFS); }
bool RawMesh::deletePointStateFeatures() { return deleteStandardArray(POINT_STATE); }
bool RawMesh::deleteEdgeFeatures() { return deleteStandardArray(EDGE_FEATURES); }
bool RawMesh::deleteTriangleFeatureArray() { return deleteStandardArray(TRIANGLE_FEATURES); }
bool RawMesh::deleteTriangleFaceIdxArray() { return deleteStandardArray(TRIANGLE_FACE_INDICES); }
bool RawMesh::deleteTriangleGroupIdArray() { return deleteStandardArray(TRIANGLEGROUP_INDICES); }
bool RawMesh::deleteNormals() { return deleteStandardArray(NORMALS); }
bool RawMesh::deleteNormalIndices() { return deleteStandardArray(NORMAL_INDICES); }

bool RawMesh::deleteTangentSpaces() {
  if (!m_tangents) return false;
  if (m_hasTangentSpaceIndices) deleteStandardArray(TANGENTSPACE_INDICES);
  m_tangentSpaceTexCoordSet = NO_ID;
  // The result is kept in a variable so that missing binormals don't prevent the deletion of the
  // tangents. The method returns true only when both arrays were deleted.
  bool const hadBinormals = deleteStandardArray(BINORMALS);
  return deleteStandardArray(TANGENTS) && hadBinormals;
}
bool RawMesh::deleteTangentSpaceIndices() {
  if (!deleteStandardArray(TANGENTSPACE_INDICES)) return false;
  // Forgets the set although the tangents remain. hasTangentSpaces then returns false for the
  // former set, and the next createTangentSpaces replaces the tangents.
  m_tangentSpaceTexCoordSet = NO_ID;
  return true;
}

bool RawMesh::deleteTexCoords(unsigned int set) {
  bool const done = forSets(set, m_texCoordSets.size(), [this](unsigned int s) {
    // Deletes the dependent arrays first and the coordinates last. The four helpers return true
    // when their array doesn't exist, so a set with nothing but coordinates passes through them.
    if (!deleteTexCoordStates(s) || !deleteTexCoordBackRefs(s) || !deleteTexCoordNeighbors(s) ||
        !deleteTexCoordIndices(s) || !deleteStandardArray(TEXCOORDS, s)) {
      return false;
    }
    m_texCoordBBoxValidMask &= ~(1u << s);
    return true;
  });
  // Sets are removed only after the loop, because the range of forSets was fixed beforehand and
  // the helpers check set numbers against the current size.
  trimTexCoordSets();
  return done;
}
bool RawMesh::deleteTexCoordIndices(unsigned int set) {
  return forSets(set, m_texCoordSets.size(), [this](unsigned int s) {
    // A set without index triples counts as success, which deleteTexCoords relies on.
    if (!hasExplicitTexCoordIndices(s)) return true;
    if (!deleteStandardArray(TEXCOORD_INDICES, s)) return false;
    // Empties the lists of edges at each texture coordinate, because they belong to the deleted
    // index triples.
    if (hasTexCoordBackRefs(s)) m_texCoordSets[s].backRefs->clearAllLocalArrays();
    m_texCoordNeighborInfoValidMask &= ~(1u << s);
    return true;
  });
}
bool RawMesh::deleteTexCoordStates(unsigned int set) {
  return forSets(set, m_texCoordSets.size(), [this](unsigned int s) {
    return !hasTexCoordStates(s) || deleteStandardArray(TEXCOORD_STATES, s);
  });
}
bool RawMesh::deleteTexCoordBackRefs(unsigned int set) {
  return forSets(set, m_texCoordSets.size(), [this](unsigned int s) {
    return !hasTexCoordBackRefs(s) || deleteStandardArray(TEXCOORD_BACKREFS, s);
  });
}
bool RawMesh::deleteTexCoordNeighbors(unsigned int set) {
  return forSets(set, m_texCoordSets.size(), [this](unsigned int s) {
    if (hasTexCoordNeighbors(s) && !deleteStandardArray(TEXCOORD_EDGE_NEIGHBORS, s)) return false;
    // The bit is cleared even when the set has no array of neighbours.
    m_texCoordNeighborInfoValidMask &= ~(1u << s);
    return true;
  });
}
bool RawMesh::deleteChartIdxArray(unsigned int set) {
  bool const done = forSets(set, m_texCoordSets.size(), [this](unsigned int s) {
    // Unlike the helpers of deleteTexCoords, this fails for a set without chart indices. With
    // NO_ID the other sets still lose theirs, but the result is false.
    if (!hasChartIdxArray(s) || !deleteStandardArray(TEXCOORD_CHART_INDICES, s)) return false;
    m_texCoordSets[s].charts.clear();
    return true;
  });
  trimTexCoordSets();
  return done;
}

bool RawMesh::deleteColors(unsigned int set) {
  bool const done = forSets(set, m_colorSets.size(), [this](unsigned int s) {
    // The index triples go first, since they refer to the colours.
    if (!deleteColorIndices(s) || !deleteStandardArray(COLORS, s)) return false;
    m_colorSets[s].numComponents = 0;
    return true;
  });
  while (!m_colorSets.empty() && !m_colorSets.back().colors) m_colorSets.pop_back();
  return done;
}
bool RawMesh::deleteColorIndices(unsigned int set) {
  return forSets(set, m_colorSets.size(), [this](unsigned int s) {
    return !hasExplicitColorIndices(s) || deleteStandardArray(COLOR_INDICES, s);
  });
}

/// Removes sets that have neither texture coordinates nor charts from the end of m_texCoordSets.
void RawMesh::trimTexCoordSets() {
  // The number of a set is its position, so an unused set in the middle must stay. If set 1 of
  // three is emptied, the size remains 3; if set 2 is emptied afterwards, both go and the size
  // becomes 1.
  while (!m_texCoordSets.empty() && !m_texCoordSets.back().texCoords &&
         !m_texCoordSets.back().chartIndices) {
    m_texCoordSets.pop_back();
  }
}

// Creates what the array depends on, then the array under its standard id, then the entry of its
// set, and finally renews pointers and relations. Prerequisites that were created stay even if a
// later step fails.
bool RawMesh::createStandardArray(MeshArray kind, unsigned int set) {
  StandardArray const& array = standardArray(kind);
  // This check must precede the code below that enlarges the lists of sets and uses the set number
  // as a shift distance.
  if (array.hasSets() && set >= MAX_SETS) return false;
  // The exceptions for POINTS here and for TRIANGLES in the next condition end the recursion,
  // because createPoints and createTriangles call this method again.
  if (kind != POINTS && !createPoints()) return false;
  bool const needsTriangles = kind != POINTS && kind != TRIANGLES && kind != POINT_STATE;
  if (needsTriangles && !createTriangles()) return false;

  ArrayID const& id = standardArrayId(kind, set);
  // A local variable keeps the default element alive while the array is created from its address.
  // Arrays of lists get no default.
  std::array<unsigned int, 4> const defaultValue = array.defaultElement();
  ArrayID const made =
      array.hasLists()
          ? createInternalMultiArray(array.type, array.numComponents, nullptr, id)
          : createInternalArray(array.type, array.numComponents, defaultValue.data(), id);
  if (made.isNull()) return false;

  // The entry must exist before adoptArrays runs, since callers reach the new array through it
  // right afterwards. Creating set 2 in a mesh without sets makes three entries, of which 0 and 1
  // stay empty.
  if (kind == COLORS || kind == COLOR_INDICES) {
    if (m_colorSets.size() <= set) m_colorSets.resize(set + 1);
  } else if (array.hasSets()) {
    if (m_texCoordSets.size() <= set) m_texCoordSets.resize(set + 1);
  }
  adoptArrays();

  // The new array holds default values. Marks bounding boxes and neighbours that depend on it as
  // out of date.
  if (kind == POINTS) m_bboxValid = m_validNeighborInfo = false;
  if (kind == TEXCOORDS) m_texCoordBBoxValidMask &= ~(1u << set);
  if (array.type == ArrayMemBase::TYPE_ID_COMPONENT || kind == POINT_STATE ||
      kind == TEXCOORD_STATES) {
    if (array.hasSets()) {
      m_texCoordNeighborInfoValidMask &= ~(1u << set);
    } else {
      m_validNeighborInfo = false;
    }
  }
  return true;
}

bool RawMesh::deleteStandardArray(MeshArray kind, unsigned int set) {
  ArrayID const& id = standardArrayId(kind, set);
  return standardArray(kind).hasLists() ? deleteInternalMultiArray(id) : deleteInternalArray(id);
}

ArraysByKind RawMesh::arraysByKind() const {
  // Collected anew at each call, so tieStandardArrays sees the arrays as they are after the latest
  // creation or deletion.
  ArraysByKind arrays;
  forEachArray([&](RawDataArrayBase& array) { arrays.add(array); });
  return arrays;
}

// Must follow each creation or deletion of a standard array. Otherwise the member pointers and
// flags, which the has methods read, would describe the previous state.
void RawMesh::adoptArrays() {
  updateInternalArrayPointers();
  tieStandardArrays();
}

void RawMesh::tieStandardArrays() {
  ArraysByKind const arrays = arraysByKind();
  arrays.all([&](StandardArray const& row, unsigned int set, RawDataArrayBase& array) {
    if (RawDataArrayBase* const leader = arrays.findRelative(row.follows, set)) {
      // Without index triples, an array has one value for each element of its leader and is
      // connected to it. With index triples it has its own number of values, so the connection has
      // to be released.
      if (!arrays.find(row.indexedBy, set)) {
        // Compares the connection ids so that only a connection with the leader is released; one
        // with some other array is kept.
        array.connectTo(*leader);
      } else if (array.isConnected() && array.connectionId() == leader->connectionId()) {
        array.disconnect();
      }
    }
    RawDataArrayBase* const indexed = arrays.findRelative(row.indexesInto, set);
    // An intact relation is left alone. Otherwise the old one is removed before the new one is
    // made, for example after the target was deleted and created again.
    if (indexed && !array.isIndexing(*indexed)) {
      array.deindex();
      array.indexInto(*indexed);
    }
    return true;
  });
}

/// Adds zeros to an attribute until there is a value for the id of each point.
template <typename T>
void RawMesh::giveEachPointAValue(DataArray<T>& values) const {
  if (m_points->empty()) return;
  values.reserve(m_points->size());
  // The count alone isn't enough when point ids have gaps. If the points 0, 1 and 3 are in use,
  // three values would end at id 2, and a corner at point 3 would have none.
  while (values.size() < m_points->size() || values.currentMaxId() < m_points->currentMaxId()) {
    values.add(T());
  }
}

/// Copies the corners of all triangles into index triples. Free slots are copied as well, because
/// both arrays have the same slots. Does nothing when the triangles have been deleted.
void RawMesh::copyCornersTo(Triples& indices) const {
  if (!m_triangles) return;
  // The copy writes through a bare pointer and doesn't enlarge the target. The index triples must
  // therefore have at least as many slots as the triangles beforehand.
  std::ranges::copy(m_triangles->slots(), indices.data());
}

// Doesn't call adoptArrays, unlike the deleting methods, because createStandardArray must first
// make the entry of the set.
ArrayID RawMesh::createInternalArray(ComponentType type, unsigned int numComponents,
                                     void const* defaultValue, ArrayID const& id) {
  return createArray(type, numComponents, defaultValue, id);
}
ArrayID RawMesh::createInternalMultiArray(ComponentType type, unsigned int numComponents,
                                          void const* defaultValue, ArrayID const& id) {
  return createMultiArray(type, numComponents, defaultValue, id);
}

bool RawMesh::deleteInternalArray(ArrayID const& id) {
  // The qualified name is essential: a plain deleteArray would call the method of RawMesh, which
  // leads back here without end.
  if (!ArrayContainer::deleteArray(id)) return false;
  adoptArrays();
  return true;
}
bool RawMesh::deleteInternalMultiArray(ArrayID const& id) {
  if (!ArrayContainer::deleteMultiArray(id)) return false;
  adoptArrays();
  return true;
}
bool RawMesh::deleteArray(ArrayID const& id) { return deleteInternalArray(id); }
bool RawMesh::deleteMultiArray(ArrayID const& id) { return deleteInternalMultiArray(id); }

// The points must exist, because the pointer is dereferenced without a check. The same holds for
// the three methods below and their target arrays.
unsigned int RawMesh::connectToPoints(RawDataArrayBase& array) {
  return array.connectTo(*m_points);
}
unsigned int RawMesh::connectToTriangles(RawDataArrayBase& array) {
  return array.connectTo(*m_triangles);
}
unsigned int RawMesh::indexIntoPoints(RawDataArrayBase& array) {
  return array.indexInto(*m_points);
}
unsigned int RawMesh::indexIntoTriangles(RawDataArrayBase& array) {
  return array.indexInto(*m_triangles);
}

}  // namespace pxg::geometry
