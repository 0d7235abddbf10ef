// Manages the memory of a Sqrt3Mesh. Most data of the refinement, such as the level of each
// triangle, is stored in additional arrays of the mesh. This file creates these arrays, and finds
// them again after the mesh was copied or read from a file. It also copies and deletes the data
// that isn't in arrays.

#include "shapekernel/subdivision/sqrt3_mesh.h"

#include "shapekernel/mesh/corner_attribute.h"

namespace pxg::geometry {

namespace {

ArrayID persistentId(char const* name, char const* guid) {
  return ArrayID(ZYLString(guid), ZYLString(name), true);
}

constexpr unsigned int ZERO[1] = {};
constexpr unsigned int NONE[2] = {NO_ID, NO_ID};
constexpr unsigned int NO_RECORD[13] = {NO_ID, NO_ID, NO_ID, NO_ID, NO_ID, NO_ID, NO_ID,
                                        NO_ID, NO_ID, NO_ID, NO_ID, NO_ID, 0};

}  // namespace

// Stored files contain these names and identifiers, so they must never change.
ArrayID const Sqrt3Mesh::ID_VERTEX_LEVELS =
    persistentId("VertexLevels", "{CF64AD20-4A4A-4D91-89B8-EC62648FD3BB}");
ArrayID const Sqrt3Mesh::ID_VERTEX_STENCILS =
    persistentId("VertexStencils", "{5A3366A1-EA74-443C-A37D-3EC65207263D}");
ArrayID const Sqrt3Mesh::ID_STENCIL_BACKREFS =
    persistentId("StencilBackRefs", "{80B3D5C2-7C35-43D9-AF96-06523D977084}");
ArrayID const Sqrt3Mesh::ID_SPLITVERTEX_BACKREFS =
    persistentId("SplitVertexBackRef", "{9BEB5CFC-6077-4538-A9AD-8DB1B457C34F}");
ArrayID const Sqrt3Mesh::ID_TRI_LEVELS =
    persistentId("TriangelLevels", "{84729E64-8B1B-40D8-9EE1-F8D09B1EB6DD}");
ArrayID const Sqrt3Mesh::ID_TRI_SPLITVERTICES =
    persistentId("TriangleSplitVertices", "{72FB586F-915C-4465-A5C3-64F215686574}");
ArrayID const Sqrt3Mesh::ID_TRI_LINKS =
    persistentId("TriangleLinks", "{FB39A3CC-769E-4841-BD69-37641147BE9A}");
ArrayID const Sqrt3Mesh::ID_VERTEX_LINKS =
    persistentId("VertexLinks", "{77302C81-8F01-40EC-B420-1B4901C2B368}");
ArrayID const Sqrt3Mesh::ID_TRI_CHILDREN =
    persistentId("TriangleChildren", "{EC9B311F-CAB8-4460-831B-D17A492BC1FB}");
ArrayID const Sqrt3Mesh::ID_TRI_PARENT =
    persistentId("TriangleParents", "{79A70166-7B60-4BB2-82CE-282A9532F3BB}");

struct Sqrt3Mesh::OwnArray {
  ArrayID const& id;
  ComponentType type;
  unsigned int numComponents;
  // Initial value of an element; null if the array stores a list for each element.
  unsigned int const* defaultValue;
  // The array of points or that of triangles. The array described here has one entry for each of
  // them.
  ArrayID const& follows;
  // The array to which the stored ids refer; null if the values are not ids.
  ArrayID const* indexesInto;
};

std::array<Sqrt3Mesh::OwnArray, 8> const& Sqrt3Mesh::ownArrays() {
  using enum ArrayMemBase::ComponentType;
  ArrayID const &points = ID_POINTS, &triangles = ID_TRIANGLES;
  static std::array<OwnArray, 8> const rows = {{
      {ID_VERTEX_LEVELS, TYPE_UINT, 1, ZERO, points, nullptr},
      {ID_VERTEX_STENCILS, TYPE_ID, NUM_SLOTS, NO_RECORD, points, &points},
      {ID_STENCIL_BACKREFS, TYPE_ID, 1, nullptr, points, &points},
      {ID_SPLITVERTEX_BACKREFS, TYPE_UINT, 1, NONE, points, nullptr},
      {ID_TRI_LEVELS, TYPE_UINT, 1, ZERO, triangles, nullptr},
      {ID_TRI_SPLITVERTICES, TYPE_ID, 2, NONE, triangles, &points},
      {ID_TRI_LINKS, TYPE_ID, 2, NONE, triangles, &triangles},
      {ID_VERTEX_LINKS, TYPE_ID, 2, NONE, points, &points},
  }};
  return rows;
}

Sqrt3Mesh::Sqrt3Mesh(int flags) : RawMesh(flags) {
  createPoints();
  createTriangles();
  createBackRefs();
  doUpdateNeighborInfo(true);
  for (OwnArray const& row : ownArrays()) createOwnArray(row.id);
}

Sqrt3Mesh::Sqrt3Mesh(Sqrt3Mesh const& other) : IRawMesh(), RawMesh(other) {
  Sqrt3Mesh::copyMembers(other);
  Sqrt3Mesh::updateInternalArrayPointers();
}

Sqrt3Mesh& Sqrt3Mesh::operator=(Sqrt3Mesh const& other) {
  if (this == &other) return *this;
  RawMesh::operator=(other);
  copyMembers(other);
  updateInternalArrayPointers();
  return *this;
}

void Sqrt3Mesh::clear() {
  forgetRefinement();
  RawMesh::clear();
}

void Sqrt3Mesh::forgetRefinement() {
  m_triangleLists.ends.clear();
  m_vertexLists.ends.clear();
  m_ringGroups.clear();
  m_ringCenters.clear();
  m_hierarchy.clear();
  m_log.clear();
  m_cursor = NO_ID;
}

void Sqrt3Mesh::copyMembers(Sqrt3Mesh const& other) {
  RawMesh::copyMembers(other);
  m_triangleLists.ends = other.m_triangleLists.ends;
  m_vertexLists.ends = other.m_vertexLists.ends;
  m_ringGroups = other.m_ringGroups;
  m_ringCenters = other.m_ringCenters;
  m_weights = other.m_weights;
  m_hierarchy = other.m_hierarchy;
  m_log = other.m_log;
  m_maxLevel = other.m_maxLevel;
  m_cursor = other.m_cursor;
}

RawDataArrayBase* Sqrt3Mesh::findOwnArray(OwnArray const& row) {
  if (existsRawDataArray(row.id)) return &getArray(row.id);
  return existsRawMultiDataArray(row.id) ? &getMultiArray(row.id) : nullptr;
}

/// Returns one of the arrays that store the refinement. Returns null if the array is missing or has
/// another format than ownArrays() demands. This check is necessary because a file could contain
/// any array under the same identifier.
RawDataArrayBase* Sqrt3Mesh::acceptOwnArray(OwnArray const& row) {
  RawDataArrayBase* const array = findOwnArray(row);
  if (!array || !existsRawDataArray(row.follows)) return nullptr;
  bool const hasLists = array->arrayType() == ArrayType::RAW_MULTI_DATA_ARRAY;
  bool const hasFormat = visitArray(*array, [&](ArrayMemBase const& format) {
    return format == ArrayMemBase(row.type, row.numComponents);
  });
  if (!hasFormat || hasLists == (row.defaultValue != nullptr)) return nullptr;
  if (!array->isConnected() || array->connectionId() != getArray(row.follows).connectionId()) {
    return nullptr;
  }
  if (row.indexesInto &&
      !(existsRawDataArray(*row.indexesInto) && array->isIndexing(getArray(*row.indexesInto)))) {
    return nullptr;
  }
  if (!hasLists) static_cast<RawDataArray*>(array)->setDefaultValue(row.defaultValue);
  return array;
}

void Sqrt3Mesh::updateInternalArrayPointers() {
  RawMesh::updateInternalArrayPointers();
  m_positions = findArray<Vec3<float>>(ID_POINTS);
  m_corners = findArray<Vec3<unsigned int>>(ID_TRIANGLES);
  m_neighbors = findArray<Vec3<unsigned int>>(ID_EDGE_NEIGHBORS);
  m_edgeLists = findMultiArray<unsigned int>(ID_BACK_REFS);
  m_triangleAttributes = {findArray<unsigned int>(ID_TRIANGLE_FEATURES),
                          findArray<unsigned int>(ID_TRIANGLE_FACE_INDICES),
                          findArray<unsigned int>(ID_TRIANGLEGROUP_INDICES)};
  m_attributeIds.clear();
  forEachAttribute([this](auto& attribute) {
    if (attribute.isIndexed()) m_attributeIds.push_back(&attribute.indices());
  });

  std::array<RawDataArrayBase*, 8> arrays;
  std::ranges::transform(ownArrays(), arrays.begin(),
                         [this](OwnArray const& row) { return acceptOwnArray(row); });
  m_vertexLists.levels = static_cast<Words*>(arrays[0]);
  m_vertexStencils = static_cast<RawDataArray*>(arrays[1]);
  m_stencilBackRefs = static_cast<EdgeLists*>(arrays[2]);
  m_splitVertexBackRefs = static_cast<Words*>(arrays[3]);
  m_triangleLists.levels = static_cast<Words*>(arrays[4]);
  m_splitVertices = static_cast<Links*>(arrays[5]);
  m_triangleLists.links = static_cast<Links*>(arrays[6]);
  m_vertexLists.links = static_cast<Links*>(arrays[7]);
  // Deletes all refinement data if one of its arrays is missing, because the other arrays are
  // useless without it. Arrays disappear together with the points or triangles, for example when
  // meshes are merged.
  if (std::ranges::find(arrays, nullptr) != arrays.end()) forgetRefinement();
}

bool Sqrt3Mesh::createOwnArray(ArrayID const& id) {
  OwnArray const& row =
      *std::ranges::find_if(ownArrays(), [&](OwnArray const& other) { return other.id == id; });
  if (acceptOwnArray(row)) return true;
  if (!createPoints() || !createTriangles()) return false;
  ArrayID const made = row.defaultValue
                           ? createInternalArray(row.type, row.numComponents, row.defaultValue, id)
                           : createInternalMultiArray(row.type, row.numComponents, nullptr, id);
  if (made.isNull()) return false;
  RawDataArrayBase& array = *findOwnArray(row);
  array.connectTo(getArray(row.follows));
  if (row.indexesInto) array.indexInto(getArray(*row.indexesInto));
  updateInternalArrayPointers();
  return true;
}

bool Sqrt3Mesh::createVertexLevels() { return createOwnArray(ID_VERTEX_LEVELS); }
bool Sqrt3Mesh::createVertexStencils() { return createOwnArray(ID_VERTEX_STENCILS); }
bool Sqrt3Mesh::createStencilBackRefs() { return createOwnArray(ID_STENCIL_BACKREFS); }
bool Sqrt3Mesh::createSplitVertexBackRefs() { return createOwnArray(ID_SPLITVERTEX_BACKREFS); }
bool Sqrt3Mesh::createTriLevels() { return createOwnArray(ID_TRI_LEVELS); }
bool Sqrt3Mesh::createTriSplitVertices() { return createOwnArray(ID_TRI_SPLITVERTICES); }
bool Sqrt3Mesh::createTriangleLinks() { return createOwnArray(ID_TRI_LINKS); }
bool Sqrt3Mesh::createVertexLinks() { return createOwnArray(ID_VERTEX_LINKS); }

bool Sqrt3Mesh::createAllArrays() {
  if (!createPoints() || !createTriangles()) return false;
  for (OwnArray const& row : ownArrays()) {
    if (!acceptOwnArray(row) && findOwnArray(row)) {
      existsRawDataArray(row.id) ? deleteArray(row.id) : deleteMultiArray(row.id);
    }
    if (!createOwnArray(row.id)) return false;
  }
  return true;
}

}  // namespace pxg::geometry
