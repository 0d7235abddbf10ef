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
  struct CornerRun {
    unsigned int point;
    unsigned int original;
    unsigned int first;
  };
  std::vector<CornerRun> runs;
  m_points->forEachUsed([&](unsigned int p) { runs.push_back({p, p, 0}); });
  std::size_t const numOriginals = runs.size();
  for (std::size_t i = 0; i < runs.size(); ++i) {
    CornerRun const run = runs[i];
    EdgeList const edges = backRefs(run.original);
    for (unsigned int k = run.first; k < edges.size(); ++k) {
      if (!haveEqualValues(*this, edges[run.first], edges[k])) {
        runs.push_back({m_points->duplicate(run.point), run.original, k});
        break;
      }
      if (i >= numOriginals) m_triangles->components()[edges[k]] = run.point;
    }
  }
  // A run is a point with the successive corners that use it. For each run, this is the edge that
  // starts at the first corner; NO_ID when the run has no corner.
  std::vector<unsigned int> firstEdges;
  for (CornerRun const& run : runs) {
    EdgeList const edges = backRefs(run.original);
    firstEdges.push_back(run.first < edges.size() ? edges[run.first] : NO_ID);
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
    for (std::size_t i = 0; i < runs.size(); ++i) attribute.values()[runs[i].point] = values[i];
  });

  buildNeighborInfo(true, false);
  // Computes a normal where there is none, or one that is much too short.
  for (CornerRun const& run : runs) {
    Vec3<float>& normal = (*m_normals)[run.point];
    if (!(normal.squaredLength() >= 0.1f)) normal = smoothedNormal(run.point);
  }
  fixNormals();
}

}  // namespace pxg::geometry
