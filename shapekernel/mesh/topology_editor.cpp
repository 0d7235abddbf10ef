#include "shapekernel/mesh/topology_editor.h"

#include <algorithm>

#include "shapekernel/foundation/small_array.h"

namespace pxg::geometry {

void RawMesh::TopologyEditor::removeFromLists(Edges edges) const {
  for (unsigned int const e : edges) removeEdgeFromBackRefs(e, triangles, backRefs);
}

void RawMesh::TopologyEditor::addToLists(Edges edges) const {
  for (unsigned int const e : edges) addEdgeToBackRefs(e, triangles, backRefs);
}

void RawMesh::TopologyEditor::takeOut(Edges edges) const {
  removeFromLists(edges);
  std::span<unsigned int> const words = neighbors->components();
  for (unsigned int const e : edges) {
    unsigned int const word = words[e];
    if (word == NEIGHBOR_NONMANIFOLD) {
      updateNeighborInfoBetween(triangles, backRefs, neighbors, topology().start(e),
                                topology().end(e));
    } else if (neighbors->valid(edge::triangle(word)) &&
               std::ranges::find(edges, word) == edges.end()) {
      words[word] = NEIGHBOR_BOUNDARY;
    }
  }
}

void RawMesh::TopologyEditor::moveLinks(std::span<MovedEdge const> moves) const {
  std::span<unsigned int> const words = neighbors->components();
  SmallArray<unsigned int, 4> links;
  for (MovedEdge const& move : moves) links.push_back(words[move.from]);
  for (std::size_t i = 0; i < moves.size(); ++i) {
    unsigned int link = links[i];
    // The neighbour of a moved edge can be a moved edge itself. Then this stores the new id of the
    // neighbour.
    auto const moved = std::ranges::find(moves, link, &MovedEdge::from);
    if (moved != moves.end()) link = moved->to;
    words[moves[i].to] = link;
    if (neighbors->valid(edge::triangle(link))) words[link] = moves[i].to;
  }
}

void RawMesh::TopologyEditor::settle(Edges edges, std::span<unsigned int const> morePoints) const {
  std::span<unsigned int> const words = neighbors->components();
  for (unsigned int const e : edges) words[e] = NEIGHBOR_NONE;
  bool areLinked = true;
  for (unsigned int const e : edges) {
    if (words[e] == NEIGHBOR_NONE) updateNeighborInfoForEdge(triangles, backRefs, neighbors, e);
    areLinked = areLinked && edge::isEdge(words[e]);
  }

  Topology const topology = this->topology();
  SmallArray<unsigned int, 16> changed;
  auto const visit = [&](unsigned int p) {
    // A regular point stays regular when all changed edges have neighbours: one closed fan of
    // triangles was replaced by another.
    bool const isSame = areLinked && !edgeFeatures && isRegular(p) && backRefs->size(p) != 0;
    if (!isSame && (changed.empty() || changed.back() != p)) changed.push_back(p);
  };
  for (unsigned int const e : edges) {
    visit(topology.start(e));
    visit(topology.end(e));
  }
  for (unsigned int const p : morePoints) visit(p);
  std::ranges::sort(changed);
  unsigned int const* const end = std::unique(changed.begin(), changed.end());
  for (unsigned int const* p = changed.begin(); p != end; ++p) {
    if (!backRefs->valid(*p)) continue;
    updatePointState(neighbors, states, edgeFeatures, *p, topology.edgesFrom(*p));
  }
}

void RawMesh::TopologyEditor::settleBetween(unsigned int a, unsigned int b) const {
  if (!areJoined(a, b)) return;
  updateNeighborInfoBetween(triangles, backRefs, neighbors, a, b);
  forgetState(a);
  forgetState(b);
  unsigned int const ends[] = {a, b};
  settle({}, ends);
}

bool RawMesh::TopologyEditor::areJoined(unsigned int a, unsigned int b) const {
  if (!backRefs->valid(a) || !backRefs->valid(b)) return false;
  // Searches only the triangles around one of the two points: the one with fewer triangles. Every
  // triangle with an edge between the two points has both as corners, so no edge is missed.
  if (backRefs->size(b) < backRefs->size(a)) std::swap(a, b);
  Topology const topology = this->topology();
  bool areJoined = false;
  for (unsigned int const e : topology.edgesFrom(a)) {
    areJoined |= topology.end(e) == b;
    areJoined |= topology.start(edge::prev(e)) == b;
  }
  return areJoined;
}

}  // namespace pxg::geometry
