// Closes a small hole: joins each edge around it to a new point in the middle.
//
// At the edges of the hole, the new triangles get the attribute values of the old ones.

#include <algorithm>

#include "shapekernel/mesh/corner_attribute.h"

namespace pxg::geometry {

void RawMesh::fillSmallHole(std::vector<unsigned int> const& holeEdges,
                            std::vector<unsigned int>& newTriangles, unsigned int& newPoint) {
  newPoint = NO_ID;
  std::vector<unsigned int> edges;
  std::ranges::copy_if(holeEdges, std::back_inserter(edges), [this](unsigned int e) {
    return edgeValid(e) && validPointId(m_triangles->components()[e]);
  });
  if (edges.empty()) return;

  Vec3<float> sum;
  for (unsigned int const e : edges) sum += (*m_points)[m_triangles->components()[e]];
  newPoint = addPoint(sum / static_cast<float>(edges.size()));

  // True when it is enough to update the neighbours around the hole. Next to degenerated triangles,
  // which name the same point at two corners, the neighbours of the whole mesh must be found anew.
  bool const isLocal = m_validNeighborInfo && canEditTopology() &&
                       std::ranges::none_of(edges, [this](unsigned int e) {
                         return (*m_pointStates)[m_triangles->components()[e]] & POINT_DEGENERATED;
                       });
  std::size_t const first = newTriangles.size();
  for (unsigned int const e : edges) {
    Topology const topology = this->topology();
    unsigned int const t = m_triangles->add({topology.end(e), topology.start(e), newPoint});
    newTriangles.push_back(t);
    if (!isLocal) continue;
    addTriangleNeighborUpdate(t, m_triangles, m_backRefs, m_edgeNeighbors, m_pointStates,
                              m_edgeFeatures);
  }
  if (!isLocal) buildNeighborInfo(true, false);
  // Marks the neighbours in texture-coordinate sets without index triples as out of date, because
  // nothing updates them here. In sets with index triples, setTexCoordIndices updates them below.
  m_texCoordNeighborInfoValidMask &= m_texCoordIndexedMask;

  forEachAttribute([&](auto& attribute) {
    if (attribute.kind() == MeshArray::TANGENTS) return;
    decltype(attribute.value(0)) value;
    if constexpr (requires { value.w; }) value.w = 1;  // makes a colour opaque
    if (attribute.kind() == MeshArray::NORMALS) {
      for (unsigned int const e : edges) value += attribute.value(e);
      value.normalize(std::numeric_limits<float>::epsilon());
    }
    unsigned int const id = attribute.put(newPoint, value);
    if (!attribute.isIndexed()) return;
    for (std::size_t i = 0; i < edges.size(); ++i) {
      unsigned int const t = newTriangles[first + i];
      Vec3<unsigned int> const ids(attribute.id(edge::next(edges[i])), attribute.id(edges[i]), id);
      if (attribute.kind() == MeshArray::TEXCOORDS) {
        setTexCoordIndices(t, ids, attribute.set(), true);
      } else {
        attribute.indices()[t] = ids;
      }
    }
  });
}

}  // namespace pxg::geometry
