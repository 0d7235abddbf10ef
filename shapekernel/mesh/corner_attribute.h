// What triangles show at their corners: normals, tangents, texture coordinates and colours.
//
// RawMesh::forEachAttribute hands them one by one to the same code, so that an operation on a mesh
// is written once for all of them:
//
//   mesh.forEachAttribute([&](auto& attribute) { attribute.put(point, attribute.at(edge, t)); });

#pragma once

#include <limits>
#include <type_traits>
#include <utility>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/standard_arrays.h"

namespace pxg::geometry {

template <typename T>
class CornerAttribute {
 public:
  using Triples = DataArray<Vec3<unsigned int>>;

  /// boxIsValid is the mask of sets whose boxes are up to date, null when the values have no box.
  CornerAttribute(MeshArray kind, unsigned int set, DataArray<T>& values, Triples& indices,
                  bool isIndexed, unsigned int* boxIsValid)
      : m_kind(kind),
        m_set(set),
        m_values(&values),
        m_indices(&indices),
        m_isIndexed(isIndexed),
        m_boxIsValid(boxIsValid) {}

  /// Which array holds the values: NORMALS, TANGENTS, TEXCOORDS or COLORS.
  MeshArray kind() const { return m_kind; }
  unsigned int set() const { return m_set; }
  /// Whether triangles have value ids of their own. Otherwise the values go by point id, and the
  /// triples of ids are the triangles themselves.
  bool isIndexed() const { return m_isIndexed; }

  DataArray<T> const& values() const { return *m_values; }
  DataArray<T>& values() {
    if (m_boxIsValid) *m_boxIsValid &= ~(1u << m_set);
    return *m_values;
  }
  Triples const& indices() const { return *m_indices; }
  Triples& indices() { return *m_indices; }

  // At the corner where an edge starts, in the triangle of the edge.
  unsigned int id(unsigned int edge) const { return indices().components()[edge]; }
  unsigned int& id(unsigned int edge) { return indices().components()[edge]; }
  /// Zero where the corner has not been given any yet.
  T value(unsigned int edge) const {
    unsigned int const id = this->id(edge);
    return values().valid(id) ? values()[id] : T();
  }

  /// (1 - t) times the value at the start plus t times that at the end.
  T at(unsigned int edge, float t) const { return between(edge, edge::next(edge), t); }
  /// The same between the corners where two edges start.
  T between(unsigned int from, unsigned int to, float t) const {
    return finished(value(from) * (1 - t) + value(to) * t);
  }
  /// The sum of the values at the three corners, each times its weight.
  T at(unsigned int triangle, Vec3<float> const& weights) const {
    unsigned int const e = 3 * triangle;
    return finished(value(e) * weights.x + value(e + 1) * weights.y + value(e + 2) * weights.z);
  }

  /// Gives the value to a point, or adds it for triangles to refer to when they have ids of their
  /// own. Returns its id.
  unsigned int put(unsigned int point, T const& value) {
    if (m_isIndexed) return values().add(value);
    values()[point] = value;
    return point;
  }

 private:
  T finished(T value) const {
    if (m_kind == MeshArray::NORMALS) value.normalize(std::numeric_limits<float>::epsilon());
    return value;
  }

  MeshArray m_kind;
  unsigned int m_set;
  DataArray<T>* m_values;
  Triples* m_indices;
  bool m_isIndexed;
  unsigned int* m_boxIsValid;
};

template <typename Mesh, typename F>
void RawMesh::visitAttributes(Mesh& mesh, F&& f) {
  auto const visit = [&](MeshArray kind, unsigned int set, auto* values, Triples* indices,
                         bool isIndexed, unsigned int* boxIsValid = nullptr) {
    if (!values || !indices) return;
    CornerAttribute attribute(kind, set, *values, *indices, isIndexed, boxIsValid);
    if constexpr (std::is_const_v<Mesh>) {
      f(std::as_const(attribute));
    } else {
      f(attribute);
    }
  };
  visit(MeshArray::NORMALS, 0, mesh.m_normals, mesh.m_normalIndices, mesh.m_hasNormalIndices);
  // Without ids of their own tangents go by point id, but there is not one for each point.
  if (mesh.m_hasTangentSpaceIndices) {
    visit(MeshArray::TANGENTS, mesh.m_tangentSpaceTexCoordSet, mesh.m_tangents,
          mesh.m_tangentSpaceIndices, true);
  }
  for (unsigned int s = 0; s < mesh.m_texCoordSets.size(); ++s) {
    auto& set = mesh.m_texCoordSets[s];
    visit(MeshArray::TEXCOORDS, s, set.texCoords, set.indices, mesh.hasExplicitTexCoordIndices(s),
          &mesh.m_texCoordBBoxValidMask);
  }
  for (unsigned int s = 0; s < mesh.m_colorSets.size(); ++s) {
    auto& set = mesh.m_colorSets[s];
    visit(MeshArray::COLORS, s, set.colors, set.indices, mesh.hasExplicitColorIndices(s));
  }
}

template <typename F>
void RawMesh::forEachAttribute(F&& f) {
  visitAttributes(*this, f);
}
template <typename F>
void RawMesh::forEachAttribute(F&& f) const {
  visitAttributes(*this, f);
}

}  // namespace pxg::geometry
