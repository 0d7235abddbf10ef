// Removes the free slots of a mesh. compact() fills them with elements from the end of each array.
// rebuildCompact() keeps all elements in their order.

#include "shapekernel/arrays/slot_moves.h"
#include "shapekernel/mesh/corner_attribute.h"

namespace pxg::geometry {

namespace {

/// Appends the used elements of one array to another. The result has the new id of each element
/// under its old id, and NO_ID for free slots.
template <typename T>
std::vector<unsigned int> append(ArrayContainer::DataArray<T>& to,
                                 ArrayContainer::DataArray<T> const& from) {
  std::vector<unsigned int> newIds(from.numSlots(), NO_ID);
  to.reserve(to.numSlots() + from.size());
  from.forEachUsed([&](unsigned int id) { newIds[id] = to.add(from[id]); });
  return newIds;
}

/// Returns the new ids of three elements. Ids that named no element become NO_ID, so that they
/// don't name a wrong element afterwards.
Vec3<unsigned int> renumberedOrNone(Vec3<unsigned int> const& ids,
                                    std::vector<unsigned int> const& newIds) {
  auto const newId = [&](unsigned int id) { return id < newIds.size() ? newIds[id] : NO_ID; };
  return {newId(ids.x), newId(ids.y), newId(ids.z)};
}

}  // namespace

void RawMesh::compact() const {
  if (m_triangles && !m_triangles->isCompact()) {
    Renumbering const newIds(compactingMoves(*m_triangles));
    for (TexCoordSetInfo const& set : m_texCoordSets) {
      for (auto& [chart, triangles] : set.charts) {
        std::set<unsigned int> moved;
        for (unsigned int const t : triangles) {
          if (m_triangles->valid(t)) moved.insert(newIds(t));
        }
        triangles = std::move(moved);
      }
    }
  }
  ArrayContainer::compact();
}

void RawMesh::rebuildCompact() {
  RawMesh compact(CREATE_POINTS | CREATE_TRIANGLES);
  std::vector<unsigned int> const newPoints = append(*compact.m_points, *m_points);
  if (m_triangles) {
    compact.reserveTriangles(numTriangles());
    m_triangles->forEachUsed([&](unsigned int t) {
      compact.m_triangles->add(renumberedOrNone((*m_triangles)[t], newPoints));
    });
  }
  if (m_edgeFeatures && compact.createEdgeFeatures()) {
    unsigned int t = 0;
    m_edgeFeatures->forEachUsed(
        [&](unsigned int old) { (*compact.m_edgeFeatures)[t++] = (*m_edgeFeatures)[old]; });
  }

  forEachAttribute([&]<typename T>(CornerAttribute<T> const& attribute) {
    MeshArray const kind = attribute.kind();
    unsigned int const set = attribute.set();
    if (kind == MeshArray::TANGENTS) return;
    if (kind == MeshArray::NORMALS) {
      compact.createNormalIndices();
    } else if (attribute.values().empty()) {
      return;
    } else if (kind == MeshArray::TEXCOORDS) {
      compact.createTexCoordIndices(set);
    } else {
      compact.createColorIndices(set);
    }
    MeshArray const indices = standardArray(kind).indexedBy;
    auto& newIndices = *compact.findArray<Vec3<unsigned int>>(standardArrayId(indices, set));
    std::vector<unsigned int> const newIds =
        append(*compact.findArray<T>(standardArrayId(kind, set)), attribute.values());
    unsigned int t = 0;
    attribute.indices().forEachUsed([&](unsigned int old) {
      newIndices[t++] = renumberedOrNone(attribute.indices()[old], newIds);
    });
  });

  swapArrays(compact);
  copyMembers(compact);
  updateInternalArrayPointers();
}

}  // namespace pxg::geometry
