// Access to the values that triangles have at their corners: normals, tangents, texture coordinates
// and colours.
//
// RawMesh::forEachAttribute calls the same code with each attribute of a mesh, so that an operation
// is written only once for all of them. For example, this gives a new point on an edge the
// interpolated value of every attribute:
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

  /// `boxIsValid` points to a mask in which bit s is set while the bounding box of set s is up to
  /// date. Write access to the values clears this bit. `boxIsValid` is null for attributes without
  /// a bounding box.
  CornerAttribute(MeshArray kind, unsigned int set, DataArray<T>& values, Triples& indices,
                  bool isIndexed, unsigned int* boxIsValid)
      : m_kind(kind),
        m_set(set),
        m_values(&values),
        m_indices(&indices),
        m_isIndexed(isIndexed),
        m_boxIsValid(boxIsValid) {}

  /// The kind of array that holds the values: NORMALS, TANGENTS, TEXCOORDS or COLORS.
  MeshArray kind() const { return m_kind; }
  unsigned int set() const { return m_set; }
  /// Returns true when the attribute has index triples of its own: for each triangle, the ids of
  /// the values at its three corners. Otherwise each point has one value, under the id of the
  /// point, and indices() returns the corners of the triangles.
  bool isIndexed() const { return m_isIndexed; }

  DataArray<T> const& values() const { return *m_values; }
  /// Gives write access to the values, and marks their bounding box as out of date.
  DataArray<T>& values() {
    if (m_boxIsValid) *m_boxIsValid &= ~(1u << m_set);
    return *m_values;
  }
  Triples const& indices() const { return *m_indices; }
  Triples& indices() { return *m_indices; }

  // The id of the value at the corner where an edge starts, in the triangle of that edge.
  unsigned int id(unsigned int edge) const { return indices().components()[edge]; }
  unsigned int& id(unsigned int edge) { return indices().components()[edge]; }
  /// The value at the corner where an edge starts; zero when the corner has no value yet.
  T value(unsigned int edge) const {
    unsigned int const id = this->id(edge);
    return values().valid(id) ? values()[id] : T();
  }

  /// Interpolates along an edge: (1 - t) times the value at its start plus t times the value at its
  /// end. An interpolated normal is scaled to length 1.
  T at(unsigned int edge, float t) const { return between(edge, edge::next(edge), t); }
  /// Interpolates between two corners of a triangle: (1 - t) times the value at the start of the
  /// edge `from`, plus t times the value at the start of the edge `to`. An interpolated normal is
  /// scaled to length 1.
  T between(unsigned int from, unsigned int to, float t) const {
    return finished(value(from) * (1 - t) + value(to) * t);
  }
  /// The sum of the values at the three corners of a triangle, each multiplied by its weight. The
  /// sum of normals is scaled to length 1.
  T at(unsigned int triangle, Vec3<float> const& weights) const {
    unsigned int const e = 3 * triangle;
    return finished(value(e) * weights.x + value(e + 1) * weights.y + value(e + 2) * weights.z);
  }

  /// Stores a value for a point and returns the id of the value. If the attribute has no index
  /// triples, this replaces the value of the point. Otherwise it adds a value, and the caller has
  /// to write the returned id into the index triples of the triangles that are to use it.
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
  // Skips tangents without index triples. There may be fewer tangents than points then, so that
  // some points have none.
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
