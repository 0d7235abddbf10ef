// Seams of a texture: edges of the surface where its parts lie apart in the texture.

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

/// The triangles as they lie in the texture. Points have the ids of their texture coordinates;
/// those of free slots have no triangles.
std::unique_ptr<RawMesh> layOut(RawMesh const& mesh, unsigned int set) {
  auto flat = std::make_unique<RawMesh>(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  auto const& texCoords = *mesh.findArray<Vec2<float>>(RawMesh::ID_TEXCOORDS[set]);
  flat->reservePoints(texCoords.numSlots());
  flat->reserveTriangles(mesh.numTriangles());
  for (unsigned int i = 0; i < texCoords.numSlots(); ++i) {
    Vec2<float> const uv = texCoords.valid(i) ? texCoords[i] : Vec2<float>();
    flat->addPoint(uv.x, uv.y, 0);
  }
  mesh.triangles()->forEachUsed(
      [&](unsigned int t) { flat->addTriangle(mesh.triangleTexCoordIndices(t, set)); });
  flat->buildNeighborInfo(false, false);
  return flat;
}

/// Pins the points of the mesh that lie on a border of the layout.
void pinSeams(RawMesh& mesh, unsigned int set, RawMesh const& flat) {
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& texCoords = mesh.triangleTexCoordIndices(t, set);
    for (int c = 0; c < 3; ++c) {
      unsigned int const point = mesh.triangle(t)[c];
      if (mesh.validPointId(point) && flat.validPointId(texCoords[c]) &&
          flat.boundaryPoint(texCoords[c])) {
        mesh.setPointPinned(point, true);
      }
    }
  });
}

}  // namespace

std::unique_ptr<RawMesh> Reducer::createUVMesh(RawMesh* mesh, unsigned int set, bool pin) {
  unsigned int const numTexCoords = mesh->hasTexCoords(set) ? mesh->numTexCoords(set) : 0;
  if (numTexCoords == 0 || numTexCoords != mesh->maxTexCoordId(set) + 1) return nullptr;
  std::unique_ptr<RawMesh> flat = layOut(*mesh, set);
  if (pin) pinSeams(*mesh, set, *flat);
  return flat;
}

void Reducer::pinTextureSeams() {
  RawMesh& mesh = *m_current->mesh;
  for (unsigned int set = 0; set < mesh.numTexCoordSets(); ++set) {
    bool const isConsidered = m_data->consideredUVSets() >> set & 1;
    if (isConsidered && mesh.hasTexCoords(set)) pinSeams(mesh, set, *layOut(mesh, set));
  }
}

void Reducer::keepEndsOfSeams(std::vector<bool>& stays) const {
  RawMesh const& mesh = *m_current->mesh;
  Topology const& topology = m_current->topology;
  mesh.forEachAttribute([&](auto const& attribute) {
    bool const liesOnSurface =
        attribute.kind() == MeshArray::TEXCOORDS || attribute.kind() == MeshArray::COLORS;
    if (!liesOnSurface || !attribute.isIndexed()) return;
    auto const isSeam = [&](unsigned int e) {
      unsigned int const opposite = topology.neighbor(e);
      return topology.features[e] != 0 && edge::isEdge(opposite) &&
             !(attribute.value(e) == attribute.value(edge::next(opposite)));
    };
    mesh.points()->forEachUsed([&](unsigned int p) {
      if (!(topology.states[p] & POINT_BOUNDARY)) return;
      if (std::ranges::any_of(topology.edgesFrom(p), isSeam)) stays[p] = true;
    });
  });
}

}  // namespace pxg::geometry
