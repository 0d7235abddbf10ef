// Duplicates points until every attribute has one value for each point.
//
// The corners at a point are compared in the order of their edge ids. Successive corners with equal
// values stay together. Whenever the values change, the corners from there on get a new copy of the
// point.

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/nearest_index.h"

namespace pxg::geometry {

namespace {

/// The square of the distance up to which attribute values count as equal: 2^-23, as when points
/// are merged.
constexpr double SQUARED_EQUAL = 0x1p-46;

/// Returns true when two corners have equal values of all attributes except tangents. Tangents
/// don't matter, because they keep their index triples. So corners at the same point can still have
/// different tangents.
bool haveEqualValues(RawMesh const& mesh, unsigned int edge, unsigned int other) {
  bool same = true;
  mesh.forEachAttribute([&](auto const& a) {
    if (!same || a.kind() == MeshArray::TANGENTS || a.id(edge) == a.id(other)) return;
    same = squaredDistance(a.value(edge), a.value(other)) <= SQUARED_EQUAL;
  });
  return same;
}

}  // namespace

void RawMesh::unmergePoints() {
  if (!m_hasNormalIndices && m_texCoordIndexedMask == 0 && m_colorIndexedMask == 0) return;
  createNormalIndices();
  indexAllAttributes();
  if (!buildBackRefs()) return;

  /// A point, and the successive corners that use it. These begin at index `first` in the list of
  /// edges at the point `original`, and end where the attribute values change.
  struct Row {
    unsigned int point;
    unsigned int original;
    unsigned int first;
  };
  std::vector<Row> rows;
  m_points->forEachUsed([&](unsigned int p) { rows.push_back({p, p, 0}); });
  std::size_t const numOriginals = rows.size();
  for (std::size_t i = 0; i < rows.size(); ++i) {
    Row const row = rows[i];
    EdgeList const edges = backRefs(row.original);
    for (unsigned int k = row.first; k < edges.size(); ++k) {
      if (!haveEqualValues(*this, edges[row.first], edges[k])) {
        rows.push_back({m_points->duplicate(row.point), row.original, k});
        break;
      }
      if (i >= numOriginals) m_triangles->components()[edges[k]] = row.point;
    }
  }
  // For each row, the edge that starts at its first corner; NO_ID when the row has no corner.
  std::vector<unsigned int> firstEdges;
  for (Row const& row : rows) {
    EdgeList const edges = backRefs(row.original);
    firstEdges.push_back(row.first < edges.size() ? edges[row.first] : NO_ID);
  }

  forEachAttribute([&]<typename T>(CornerAttribute<T>& attribute) {
    unsigned int const set = attribute.set();
    if (attribute.kind() == MeshArray::TANGENTS) return;
    std::vector<T> values;
    for (unsigned int const e : firstEdges) {
      values.push_back(e == NO_ID ? T() : attribute.value(e));
    }
    // Deleting the index triples leaves the attribute with one value for each point.
    if (attribute.kind() == MeshArray::NORMALS) {
      deleteNormalIndices();
    } else if (attribute.kind() == MeshArray::TEXCOORDS) {
      deleteTexCoordIndices(set);
    } else {
      deleteColorIndices(set);
    }
    for (std::size_t i = 0; i < rows.size(); ++i) attribute.values()[rows[i].point] = values[i];
  });

  buildNeighborInfo(true, false);
  // Computes a normal where there is none, or one that is much too short.
  for (Row const& row : rows) {
    Vec3<float>& normal = (*m_normals)[row.point];
    if (!(normal.squaredLength() >= 0.1f)) normal = smoothedNormal(row.point);
  }
  fixNormals();
}

}  // namespace pxg::geometry
