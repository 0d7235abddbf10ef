// Appends a copy of another mesh.
//
// First both meshes get the same attributes. When an attribute has index triples in one of the
// meshes, it gets them in the result. Then the elements of the other mesh are appended. Their new
// ids are the old ones plus the number of elements that this mesh had before.

#include <algorithm>
#include <type_traits>

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/topology_editor.h"

namespace pxg::geometry {

namespace {

/// The ids that the first point and the first triangle of the other mesh get in this one.
struct Bases {
  unsigned int point, triangle;
};

/// Adds `base` to the ids below `end`. All other ids name no element and become NO_ID.
Vec3<unsigned int> shifted(Vec3<unsigned int> const& ids, unsigned int base, unsigned int end) {
  auto const shift = [&](unsigned int id) { return id < end ? base + id : NO_ID; };
  return {shift(ids.x), shift(ids.y), shift(ids.z)};
}

/// Appends the values that an attribute has in the other mesh. `from` is null when the other mesh
/// lacks the attribute; the appended points get zeros then.
template <typename T>
void append(CornerAttribute<T>& to, CornerAttribute<T> const* from, RawMesh const& other,
            Bases const& bases) {
  if (!to.isIndexed()) {
    if (!from) return;
    from->values().forEachUsed(
        [&](unsigned int p) { to.values()[bases.point + p] = from->values()[p]; });
    return;
  }
  unsigned int const base = to.values().numSlots();
  unsigned int const count = from ? from->values().numSlots() : other.numPoints();
  for (unsigned int id = 0; id < count; ++id) to.values().add(from ? from->values()[id] : T());
  RawMesh::Triples const* const indices = from ? &from->indices() : other.triangles();
  if (!indices) return;
  indices->forEachUsed([&](unsigned int t) {
    to.indices()[bases.triangle + t] = shifted((*indices)[t], base, count);
  });
}

}  // namespace

/// Finds the neighbours of the triangles from firstTriangle on. Ordinary triangles are handled
/// together, which is fast even when many of them meet at a point. Degenerated triangles must be
/// added one by one.
void RawMesh::findNeighborsFrom(unsigned int firstTriangle) {
  std::vector<unsigned int> edges, degenerated;
  for (unsigned int t = firstTriangle; t < m_triangles->numSlots(); ++t) {
    if (degeneratedTriangle(t)) {
      degenerated.push_back(t);
    } else {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) edges.push_back(e);
    }
  }
  topologyEditor().addToLists(edges);
  topologyEditor().settle(edges);
  for (unsigned int const t : degenerated) {
    addTriangleNeighborUpdate(t, m_triangles, m_backRefs, m_edgeNeighbors, m_pointStates,
                              m_edgeFeatures);
  }
}

void RawMesh::combine(RawMesh const& other) {
  RawMesh copy;
  RawMesh const* source = &other;
  auto const changeableSource = [&]() -> RawMesh& {
    if (source != &copy) copy = other;
    source = &copy;
    return copy;
  };
  if (&other == this || !other.isCompact()) changeableSource().compact();
  compact();

  auto const hasAttributes = [](RawMesh const& mesh) {
    return mesh.hasNormals() || mesh.numTexCoordSets() != 0 || mesh.numColorSets() != 0;
  };
  if (!source->hasTriangles() && hasAttributes(*source)) changeableSource().createTriangles();
  if (source->hasPoints()) createPoints();
  if (source->hasTriangles() || hasAttributes(*this)) createTriangles();

  if (hasNormals() != source->hasNormals()) {
    (hasNormals() ? changeableSource() : *this).generateNormals(89.9f, true);
  }
  // Every set keeps its number in the result. So both lists of sets get the length of the longer
  // one, even if some of the sets have no values.
  m_texCoordSets.resize(std::max(m_texCoordSets.size(), source->m_texCoordSets.size()));
  m_colorSets.resize(std::max(m_colorSets.size(), source->m_colorSets.size()));
  source->forEachAttribute([&](auto const& attribute) {
    unsigned int const set = attribute.set();
    if (attribute.kind() == MeshArray::NORMALS) {
      attribute.isIndexed() ? createNormalIndices() : createNormals();
    } else if (attribute.kind() == MeshArray::TEXCOORDS) {
      attribute.isIndexed() ? createTexCoordIndices(set) : createTexCoords(set);
    } else if (attribute.kind() == MeshArray::COLORS) {
      attribute.isIndexed() ? createColorIndices(set) : createColors(set);
    }
  });

  Bases const bases{m_points ? m_points->numSlots() : 0, m_triangles ? m_triangles->numSlots() : 0};
  if (DataArray<Vec3<float>> const* const points = source->m_points) {
    points->forEachUsed([&](unsigned int p) { addPoint((*points)[p]); });
  }
  if (Triples const* const triangles = source->m_triangles) {
    triangles->forEachUsed([&](unsigned int t) {
      m_triangles->add(shifted((*triangles)[t], bases.point, source->numPoints()));
    });
    updatesTopology() ? findNeighborsFrom(bases.triangle) : invalidateNeighborInfo();
  }
  forEachAttribute([&]<typename T>(CornerAttribute<T>& to) {
    if (to.kind() == MeshArray::TANGENTS) return;
    bool isFound = false;
    source->forEachAttribute([&]<typename U>(CornerAttribute<U> const& from) {
      if constexpr (std::is_same_v<T, U>) {
        if (from.kind() != to.kind() || from.set() != to.set()) return;
        append(to, &from, *source, bases);
        isFound = true;
      }
    });
    if (!isFound) append<T>(to, nullptr, *source, bases);
  });
  m_texCoordNeighborInfoValidMask = 0;
}

}  // namespace pxg::geometry
