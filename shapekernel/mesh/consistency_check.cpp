#include "shapekernel/mesh/raw_mesh_utils.h"

namespace pxg::geometry::RawMeshUtils {

namespace {

using Triples = RawMesh::Triples;

/// Returns true when all edges of the triangles pass the test.
template <typename Test>
bool allEdges(Triples const& triangles, Test const& test) {
  for (unsigned int t = triangles.nextUsed(0); t < triangles.numSlots();
       t = triangles.nextUsed(t + 1)) {
    if (!test(3 * t) || !test(3 * t + 1) || !test(3 * t + 2)) return false;
  }
  return true;
}

/// Returns true when an edge has no neighbour, or when its neighbour names this edge in return.
bool isMutual(unsigned int edge, unsigned int const* neighbors, Triples const& triangles) {
  unsigned int const word = neighbors[edge];
  return !edge::isEdge(word) || (triangles.valid(edge::triangle(word)) && neighbors[word] == edge);
}

/// Compares the two neighbours of an edge: texCoordWord in the texture plane, and `word` in the
/// mesh. Returns false when they contradict each other. An edge that is a boundary only in the
/// texture plane is allowed, because it is a texture seam.
bool canMeet(unsigned int texCoordWord, unsigned int word) {
  if (edge::isEdge(texCoordWord)) return texCoordWord == word;
  if (RawMesh::isNonmanifoldNeighbor(texCoordWord, true)) {
    return RawMesh::isNonmanifoldNeighbor(word, true);
  }
  return word != NEIGHBOR_BOUNDARY || texCoordWord == NEIGHBOR_BOUNDARY;
}

}  // namespace

bool consistencyCheck(RawMesh const& mesh) {
  if (!mesh.hasTriangles()) return true;
  Triples const& triangles = *mesh.triangles();
  Topology const topology = mesh.topology();
  if (mesh.hasNeighbors() && !allEdges(triangles, [&](unsigned int e) {
        return isMutual(e, topology.neighbors, triangles);
      })) {
    return false;
  }

  for (unsigned int set = 0; set < mesh.numTexCoordSets(); ++set) {
    Topology const plane = mesh.texCoordTopology(set);
    if (mesh.hasNeighbors() && plane.neighbors && !allEdges(triangles, [&](unsigned int e) {
          return isMutual(e, plane.neighbors, triangles) &&
                 canMeet(plane.neighbor(e), topology.neighbor(e));
        })) {
      return false;
    }
    if (!mesh.hasExplicitTexCoordIndices(set)) continue;
    std::vector<unsigned int> owners(mesh.maxTexCoordId(set) + 1, NO_ID);
    if (!allEdges(triangles, [&](unsigned int e) {
          unsigned int const texCoord = plane.start(e), point = topology.start(e);
          if (texCoord >= owners.size()) return false;
          if (owners[texCoord] == NO_ID) owners[texCoord] = point;
          return owners[texCoord] == point;
        })) {
      return false;
    }
  }
  return true;
}

}  // namespace pxg::geometry::RawMeshUtils
