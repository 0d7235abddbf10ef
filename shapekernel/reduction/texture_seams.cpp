// Marks texture seams: edges at which texture coordinates, colours or normals differ between the
// triangles on both sides.
//
// A point on a texture seam may only move along the seam. Otherwise triangles would show the wrong
// region of the texture. So texture seams are marked as features during a reduction, which also
// limits how far they move.
//
// Some texture seams end inside of the surface. For example, each edge from the pole P of a sphere
// to a neighbour A can be a texture seam that ends at A. Then A may only move to a neighbour B
// whose edge to P is a texture seam, too. When a texture seam ends at a border or at another
// feature, its end point is kept, because no neighbour has fitting attributes for all triangles of
// the point.

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

/// Creates a flat mesh from the triangles as they lie in the texture. Its points have the ids of
/// the texture coordinates. Free slots among the texture coordinates become points without
/// triangles.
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

/// Pins those points of the mesh whose texture coordinates lie on a border of the flat mesh.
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

void Reducer::markTextureSeams(std::vector<bool>& stays) {
  RawMesh& mesh = *m_current->mesh;
  Topology const& topology = m_current->topology;
  std::span<unsigned int> const features =
      mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_EDGE_FEATURES)->components();
  std::vector<bool>& isEnd = m_current->isTextureSeamEnd;
  isEnd.assign(mesh.points()->numSlots(), false);
  mesh.forEachAttribute([&](auto const& attribute) {
    if (attribute.kind() == MeshArray::TANGENTS || !attribute.isIndexed()) return;
    // Normals that jump on a smooth surface don't form a texture seam: the reduction may merge
    // them. Only those at a crease count.
    bool const onlyAtCreases = attribute.kind() == MeshArray::NORMALS;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        unsigned int const p = topology.start(e), opposite = topology.neighbor(e);
        if (!edge::isEdge(opposite) || !m_current->isPoint(p)) continue;
        if (onlyAtCreases && features[e] == 0) continue;
        bool const isOpen = !(attribute.value(e) == attribute.value(edge::next(opposite)));
        if (!isOpen && attribute.value(edge::next(e)) == attribute.value(opposite)) continue;
        features[e] |= TEXTURE_SEAM;
        mesh.addPointFeature(p, TEXTURE_SEAM);
        if (!isOpen) isEnd[p] = true;
      }
    });
  });
  mesh.points()->forEachUsed([&](unsigned int p) {
    if (!(topology.states[p] & TEXTURE_SEAM)) return;
    m_current->hasEdgeFeatures = true;
    auto const hasFeature = [&](unsigned int e) { return features[e] != 0; };
    if (topology.states[p] & POINT_BOUNDARY) {
      stays[p] = true;
    } else if (!isEnd[p]) {
      m_current->features[p] |= TEXTURE_SEAM;
    } else if (std::ranges::count_if(topology.edgesFrom(p), hasFeature) > 1) {
      stays[p] = true;
    }
  });
}

void Reducer::unmarkTextureSeams(ReducedMesh const& reduced) {
  RawMesh& mesh = *reduced.mesh;
  if (auto* const features = mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_EDGE_FEATURES)) {
    // Skips free slots. Each of them holds the id of the next free slot, which must not be changed.
    features->forEachUsed([&](unsigned int t) {
      for (int c = 0; c < 3; ++c) (*features)[t][c] &= ~TEXTURE_SEAM;
    });
  }
  if (!mesh.hasPointFeatures()) return;
  mesh.points()->forEachUsed([&](unsigned int p) { mesh.removePointFeature(p, TEXTURE_SEAM); });
}

}  // namespace pxg::geometry
