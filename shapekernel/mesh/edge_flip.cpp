// Flips the common edge of two triangles, so that it joins the two corners that were opposite to
// it.
//
// The triangles and the flipped edge keep their ids. The corners of both triangles change, in every
// array of index triples, so that the four outer edges get other ids.

#include "shapekernel/mesh/topology_editor.h"

namespace pxg::geometry {

namespace {

/// Calls f with the content of each array of index triples among the given arrays, as a flat array
/// of ids.
template <typename F>
void forEachCornerIds(std::span<RawDataArrayBase* const> arrays, F f) {
  for (RawDataArrayBase* const array : arrays) {
    if (array->arrayType() != ArrayType::RAW_DATA_ARRAY) continue;
    RawDataArray& data = static_cast<RawDataArray&>(*array);
    if (data.componentType() == ArrayMemBase::TYPE_ID && data.numComponents() == 3) {
      f(static_cast<unsigned int*>(data.data()));
    }
  }
}

}  // namespace

bool RawMesh::flipEdge(unsigned int edge, bool swapSides) {
  if (!canEdit(edge::triangle(edge))) return false;
  // The edge runs from a to b in triangle (a, b, c). Its neighbour runs from b to a in triangle (b,
  // a, d).
  unsigned int const ab = edge, bc = edge::next(ab), ca = edge::prev(ab);
  unsigned int const ba = m_edgeNeighbors->components()[ab];
  if (!edgeValid(ba)) return false;
  unsigned int const ad = edge::next(ba), db = edge::prev(ba);
  for (TexCoordSetInfo const& set : m_texCoordSets) {
    if (set.edgeNeighbors && set.edgeNeighbors->components()[ab] != ba) return false;
  }
  unsigned int const c = m_triangles->components()[ca], d = m_triangles->components()[db];
  if (c == d || topologyEditor().areJoined(c, d)) return false;

  unsigned int const edges[] = {ab, ca, bc, ba, ad, db};
  for (unsigned int const e : edges) removeEdgeFromBackRefs(e);

  // One triangle becomes (d, c, a), where the flipped edge is dc. The other becomes (c, d, b),
  // where it is cd.
  unsigned int const dc = swapSides ? ba : ab, cd = swapSides ? ab : ba;
  forEachCornerIds(arraysConnectedWith(*m_triangles), [&](unsigned int* ids) {
    unsigned int const atA = ids[swapSides ? ad : ab], atB = ids[swapSides ? bc : ba];
    unsigned int const atC = ids[ca], atD = ids[db];
    ids[dc] = ids[edge::next(cd)] = atD;
    ids[cd] = ids[edge::next(dc)] = atC;
    ids[edge::prev(dc)] = atA;
    ids[edge::prev(cd)] = atB;
  });

  for (unsigned int const e : edges) addEdgeToBackRefs(e);
  MovedEdge const outerEdges[] = {
      {bc, edge::prev(cd)}, {ca, edge::next(dc)}, {ad, edge::prev(dc)}, {db, edge::next(cd)}};
  forEachTopologyEditor([&](TopologyEditor n) {
    n.moveLinks(outerEdges);
    // Leaves the features of points as they are. Otherwise settle would add the features of edges
    // to them.
    n.edgeFeatures = nullptr;
    unsigned int const flipped[] = {dc, cd};
    unsigned int const others[] = {n.topology().start(edge::prev(dc)),
                                   n.topology().start(edge::prev(cd))};
    n.settle(flipped, others);
  });
  return true;
}

}  // namespace pxg::geometry
