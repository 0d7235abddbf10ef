#include "shapekernel/mesh/standard_arrays.h"

#include <string>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

namespace {

using enum MeshArray;
using enum ArrayMemBase::ComponentType;

// The columns are the members of StandardArray: kind, name, component type, number of components,
// default word, follows, indexesInto, indexedBy, needs.
constexpr StandardArray TABLE[] = {
    {POINTS, "Points", TYPE_FLOAT, 3, 0, NONE, NONE},
    {TRIANGLES, "Triangles", TYPE_ID, 3, NO_ID, NONE, POINTS},
    {EDGE_NEIGHBORS, "EdgeNeighbors", TYPE_ID_COMPONENT, 3, NO_ID, TRIANGLES, TRIANGLES},
    {BACK_REFS, "EdgeBackRefs", TYPE_ID_COMPONENT, 1, 0, POINTS, TRIANGLES},
    {POINT_STATE, "PointState", TYPE_UINT, 1, POINT_UNUSED, POINTS, NONE},
    {NORMALS, "Normals", TYPE_FLOAT, 3, 0, POINTS, NONE, NORMAL_INDICES},
    {NORMAL_INDICES, "TriangleNormalIndices", TYPE_ID, 3, NO_ID, TRIANGLES, NORMALS, NONE, NORMALS},
    {EDGE_FEATURES, "EdgeFeatures", TYPE_UINT, 3, 0, TRIANGLES, NONE},
    {TANGENTS, "Tangents", TYPE_FLOAT, 3, 0, NONE, NONE},
    {BINORMALS, "Binormals", TYPE_FLOAT, 3, 0, TANGENTS, NONE, NONE, TANGENTS},
    {TANGENTSPACE_INDICES, "TangentspaceIndices", TYPE_ID, 3, NO_ID, TRIANGLES, TANGENTS, NONE,
     TANGENTS},
    {TRIANGLE_FEATURES, "TriangleFeatures", TYPE_UINT, 1, 0, TRIANGLES, NONE},
    {TRIANGLE_FACE_INDICES, "TriangleFaceIndices", TYPE_ID, 1, NO_ID, TRIANGLES, NONE},
    {TRIANGLEGROUP_INDICES, "TriangleGroupIndices", TYPE_ID, 1, NO_ID, TRIANGLES, NONE},
    {CHART_INDICES, "ChartIndices", TYPE_ID, 1, NO_ID, TRIANGLES, NONE},
    {TEXCOORDS, "TexCoords", TYPE_FLOAT, 2, 0, POINTS, NONE, TEXCOORD_INDICES},
    {TEXCOORD_INDICES, "TriangleTexCoordIndices", TYPE_ID, 3, 0, TRIANGLES, TEXCOORDS, NONE,
     TEXCOORDS},
    {TEXCOORD_CHART_INDICES, "TexCoordChartIndices", TYPE_ID, 1, 0, TRIANGLES, NONE},
    {TEXCOORD_BACKREFS, "TexCoordBackRefs", TYPE_ID_COMPONENT, 1, 0, TEXCOORDS, TEXCOORD_INDICES,
     NONE, TEXCOORDS},
    {TEXCOORD_STATES, "TexCoordStates", TYPE_UINT, 1, 0, TEXCOORDS, NONE, NONE, TEXCOORDS},
    {TEXCOORD_EDGE_NEIGHBORS, "TexCoordEdgeNeighbors", TYPE_ID_COMPONENT, 3, NO_ID,
     TEXCOORD_INDICES, TEXCOORD_INDICES, NONE, TEXCOORDS},
    {COLORS, "Colors", TYPE_FLOAT, 4, 0, POINTS, NONE, COLOR_INDICES},
    {COLOR_INDICES, "TriangleColorIndices", TYPE_ID, 3, NO_ID, TRIANGLES, COLORS, NONE, COLORS},
};

constexpr bool isInOrder() {
  for (unsigned int i = 0; i < std::size(TABLE); ++i) {
    if (TABLE[i].kind != MeshArray(i)) return false;
  }
  return MeshArray(std::size(TABLE)) == NONE;
}
static_assert(isInOrder());

constexpr char const* UUIDS[] = {
    "D1921256-D122-4800-9D3F-64B2F09560D8",  // Points
    "FDDCBB6F-9768-4FE1-8CB5-3AE8D4DE80CD",  // Triangles
    "548A4508-7CB5-4389-8472-938966C8564D",  // EdgeNeighbors
    "49A448BA-69FE-4BD9-AAEB-E6B3C41E6C32",  // EdgeBackRefs
    "42DF458B-8F32-4F06-BA55-DE1AF73510B3",  // PointState
    "E8099316-0F7C-4224-94D4-0FB87F58650E",  // Normals
    "6EACE668-4AF4-4FD5-BD1C-3696544216D1",  // TriangleNormalIndices
    "98BB1539-1A07-4068-A2A2-B0F4E3AAB210",  // EdgeFeatures
    "62DB56D0-5080-4853-8D88-6527E9D471BD",  // Tangents
    "5442F632-A036-4B32-A0E5-492D00F1315F",  // Binormals
    "49DB808F-8FC2-4D53-AADB-FF30DA513496",  // TangentspaceIndices
    "87083BA3-37D7-4226-A3A5-2693576BB0D8",  // TriangleFeatures
    "F853BFD5-33B6-4F4D-BF88-7B46AEC9A2BB",  // TriangleFaceIndices
    "F43F265A-7F29-4F44-85EE-9974CB3E1C83",  // TriangleGroupIndices
    "5BBF1EC9-80A9-4F44-8E17-25276952D907",  // ChartIndices
};
constexpr char const* UUIDS_OF_SETS[][RawMesh::MAX_SETS] = {
    {// TexCoords
     "CB57E94E-C6CB-4A3A-BC81-3403DAAD8486", "4D2392D0-94A4-4054-B401-F9BEA979E170",
     "C7FCD3C1-28D5-422F-BFC7-EB1B7188A2F9", "01E5182F-FB39-4BC5-B8F1-52598437BEC1",
     "A8ABEC4F-2B7F-4B06-9793-202B964746AF", "6493A4D3-1901-4832-8A3D-EC7BDB69A3BD",
     "8C50C1A9-DA2D-4DAA-A529-6EB2E3FB44C2", "85B60019-497A-4110-BBB5-8A160CE350AB"},
    {// TriangleTexCoordIndices
     "FE4366EC-1D4D-43CD-91AC-2C38714F4BAB", "8D719C78-8018-46D3-8386-A501827BE9CB",
     "8CCD3408-FF6C-4BDC-A179-5188E654AC8E", "B9E9BD8B-E0C1-41F0-96D6-42CA6BBD841E",
     "C434BF43-2998-4376-811D-5BC5B1928E0F", "9D285BAC-FBB2-4068-BE96-6A9B4035AB74",
     "236724EA-5558-43EE-A927-3ECD8E00FE4A", "BA13DC16-A44B-4C97-8EC2-D2AF7C2A983D"},
    {// TexCoordChartIndices
     "3A021BC3-B6A3-4D10-A138-9EEFF84A4903", "D259ED3F-83AE-4815-A221-6D058A0DB91F",
     "F62096F3-80E9-4BB3-88F0-9D3D811FC5D1", "EF1B9757-1E8F-4B22-8FD1-431156D0CE2D",
     "01EF23E3-1AC2-4918-A583-7C91F6FE713B", "4E82DC19-0C91-496A-B8E0-DC262C7A98F8",
     "E739D0C9-607E-4C40-9439-21C9EE643464", "909E5766-4B22-4439-B804-9BE7A55E7061"},
    {// TexCoordBackRefs
     "A0D52425-4F66-4691-BABD-BA5ADE01C0C5", "15D762C5-0258-410D-A535-69A965A365CE",
     "EA513C7D-D8BB-42B2-A225-89D0C43E809D", "892809FF-C759-4AA2-8EE6-AD943A6CCB1D",
     "5607166F-0E71-4A20-8E4E-5FA2509B5C64", "F2C09679-ECC8-41F9-888F-F8A23B12C0A4",
     "D3B83AE2-1776-42D2-89E3-DC5532820F7E", "D06656E2-BBCD-4929-A327-476D7D1F5F9A"},
    {// TexCoordStates
     "5EB838DE-D9AD-437C-B53D-EAE99463E01E", "19453E50-AC38-496C-9EBA-CA80E6FD1D10",
     "9D8ED0B0-0A73-4B00-9076-72ABFBCA3CCF", "13AFD283-6B66-4201-8623-996E854517A1",
     "E8D19E54-43E8-4034-B9CE-BC51A32C9A36", "2C995602-9F18-4DAB-B2CF-A27D2B4C8A81",
     "67522ED2-D234-43C2-AC87-4C8A8DE5DC69", "FB84C3FD-24FA-4EEC-BEB2-A8E3D0049ADD"},
    {// TexCoordEdgeNeighbors
     "DF75797B-3984-4345-A2AF-21379569D940", "09340DFB-CBA4-455F-A07A-6B4F743C59F5",
     "4B72E77D-D31F-4F3F-9CF3-9D48C7829C17", "39FA5FD9-B891-423D-8A8C-24E965FA63BB",
     "6990C0BD-261E-448C-891E-271632086779", "B84EA704-6D77-4DBD-B750-AB25E0948384",
     "54705236-3B83-462A-883C-91E29EC5F194", "6F3140E8-23FD-480E-907E-F0ACACA741C6"},
    {// Colors
     "189D69B9-E587-4E15-A853-DC60DAE9C4CC", "167DC316-ABB4-462A-BBD8-AF5CD9E865EC",
     "05B60961-93C8-4838-A7F8-A1F9AB8ED3F0", "BBF532E5-3DC7-4B44-A843-15C6AA76BEE1",
     "D8865F5E-E623-4311-8E6B-74E3189AB5D6", "00F1DD5E-E185-4A0A-9DB0-7104FBD85629",
     "A5092D82-417D-4176-9CDB-AAC79D891150", "0023D693-D96C-44CB-8414-FC5A076855DE"},
    {// TriangleColorIndices
     "E030645A-3682-4462-8A93-EC7CD16B43E0", "7E170C06-D606-4796-A529-F5B31A1FE27C",
     "34B0C92D-CE0C-42CA-93B8-59E79DD3390D", "205CD1AC-9B48-4F95-B187-31B1105E1937",
     "E440F4E2-A45B-4266-945E-647A35349313", "F85BEAC7-F49F-4B28-B552-FE75E92A4BBB",
     "E0BF50B0-8C5C-4623-88B8-BFE8B5A93B65", "10571790-7822-4108-86AE-ACC8497F561D"},
};

static_assert(RawMesh::MAX_SETS == ArraysByKind::MAX_SETS);

/// Finds the index of a standard array in ArraysByKind by its identifier. This is a hash table that
/// uses the first byte of the identifier as its hash: identifiers are random, so these bytes are
/// spread evenly. When a slot is taken, the next free one is used.
class IndexById {
 public:
  constexpr IndexById() {
    for (unsigned int index = 0; index < m_ids.size(); ++index) {
      unsigned int const ofSets = index - ArraysByKind::NUM_SINGLE;
      m_ids[index] =
          VrnUuid(index < ArraysByKind::NUM_SINGLE
                      ? UUIDS[index]
                      : UUIDS_OF_SETS[ofSets / RawMesh::MAX_SETS][ofSets % RawMesh::MAX_SETS]);
      unsigned char at = m_ids[index].bytes()[0];
      while (m_table[at]) ++at;
      m_table[at] = static_cast<unsigned char>(index + 1);
    }
  }
  /// Returns the index of the standard array with this identifier, or NO_ID when there is none.
  constexpr unsigned int find(VrnUuid const& id) const {
    for (unsigned char at = id.bytes()[0]; m_table[at]; ++at) {
      if (m_ids[m_table[at] - 1u] == id) return m_table[at] - 1u;
    }
    return NO_ID;
  }

 private:
  std::array<VrnUuid, ArraysByKind::NUM_ARRAYS> m_ids{};
  // The index of a standard array plus one; 0 marks a free slot.
  std::array<unsigned char, 256> m_table{};
};
constexpr IndexById INDEX_BY_ID;

RawMesh::ArrayIDs makeIds(MeshArray kind) {
  std::string const name = standardArray(kind).name;
  unsigned int const row = static_cast<unsigned int>(kind);
  RawMesh::ArrayIDs ids;
  if (!standardArray(kind).hasSets()) {
    ids[0] = ArrayID(ZYLString(UUIDS[row]), name, true);
    return ids;
  }
  for (unsigned int set = 0; set < ids.size(); ++set) {
    char const* const uuid = UUIDS_OF_SETS[row - static_cast<unsigned int>(TEXCOORDS)][set];
    ids[set] = ArrayID(ZYLString(uuid), name + std::to_string(set), true);
  }
  return ids;
}

/// Returns the identifiers of the arrays of one kind. They are created at the first call, so that
/// static data in other files can depend on them.
RawMesh::ArrayIDs const& idsOfSets(MeshArray kind) {
  static std::array const ids = [] {
    std::array<RawMesh::ArrayIDs, std::size(TABLE)> all;
    for (unsigned int i = 0; i < all.size(); ++i) all[i] = makeIds(MeshArray(i));
    return all;
  }();
  return ids[static_cast<unsigned int>(kind)];
}

}  // namespace

std::span<StandardArray const> standardArrays() { return TABLE; }

ArrayID const& standardArrayId(MeshArray kind, unsigned int set) { return idsOfSets(kind)[set]; }

void ArraysByKind::add(RawDataArrayBase& array) {
  unsigned int const index = INDEX_BY_ID.find(array.id().uuid());
  if (index == NO_ID) return;
  m_arrays[index] = &array;
  m_end = std::max(m_end, index + 1);
}

RawDataArrayBase* ArraysByKind::findRelative(MeshArray kind, unsigned int set) const {
  RawDataArrayBase* const array = find(kind, set);
  if (array || kind != TEXCOORD_INDICES) return array;
  return arrayAs<RawMesh::Triples>(find(TRIANGLES));
}

ArrayID const RawMesh::ID_POINTS = standardArrayId(POINTS);
ArrayID const RawMesh::ID_TRIANGLES = standardArrayId(TRIANGLES);
ArrayID const RawMesh::ID_EDGE_NEIGHBORS = standardArrayId(EDGE_NEIGHBORS);
ArrayID const RawMesh::ID_BACK_REFS = standardArrayId(BACK_REFS);
ArrayID const RawMesh::ID_POINT_STATE = standardArrayId(POINT_STATE);
ArrayID const RawMesh::ID_NORMALS = standardArrayId(NORMALS);
ArrayID const RawMesh::ID_NORMAL_INDICES = standardArrayId(NORMAL_INDICES);
ArrayID const RawMesh::ID_EDGE_FEATURES = standardArrayId(EDGE_FEATURES);
ArrayID const RawMesh::ID_TANGENTS = standardArrayId(TANGENTS);
ArrayID const RawMesh::ID_BINORMALS = standardArrayId(BINORMALS);
ArrayID const RawMesh::ID_TANGENTSPACE_INDICES = standardArrayId(TANGENTSPACE_INDICES);
ArrayID const RawMesh::ID_TRIANGLE_FEATURES = standardArrayId(TRIANGLE_FEATURES);
ArrayID const RawMesh::ID_TRIANGLE_FACE_INDICES = standardArrayId(TRIANGLE_FACE_INDICES);
ArrayID const RawMesh::ID_TRIANGLEGROUP_INDICES = standardArrayId(TRIANGLEGROUP_INDICES);
RawMesh::ArrayIDs const RawMesh::ID_TEXCOORDS = idsOfSets(TEXCOORDS);
RawMesh::ArrayIDs const RawMesh::ID_TEXCOORD_INDICES = idsOfSets(TEXCOORD_INDICES);
RawMesh::ArrayIDs const RawMesh::ID_TEXCOORD_CHART_INDICES = idsOfSets(TEXCOORD_CHART_INDICES);
RawMesh::ArrayIDs const RawMesh::ID_TEXCOORD_BACKREFS = idsOfSets(TEXCOORD_BACKREFS);
RawMesh::ArrayIDs const RawMesh::ID_TEXCOORD_STATES = idsOfSets(TEXCOORD_STATES);
RawMesh::ArrayIDs const RawMesh::ID_TEXCOORD_EDGE_NEIGHBORS = idsOfSets(TEXCOORD_EDGE_NEIGHBORS);
RawMesh::ArrayIDs const RawMesh::ID_COLORS = idsOfSets(COLORS);
RawMesh::ArrayIDs const RawMesh::ID_COLOR_INDICES = idsOfSets(COLOR_INDICES);

}  // namespace pxg::geometry
