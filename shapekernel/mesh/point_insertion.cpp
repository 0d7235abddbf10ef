#include "shapekernel/mesh/point_insertion.h"

#include <algorithm>

#include "shapekernel/foundation/small_array.h"
#include "shapekernel/mesh/topology_editor.h"
#include "shapekernel/mesh/triangle_order.h"

namespace pxg::geometry {

void RawMesh::addPieces(std::span<Piece> pieces) {
  for (Piece& piece : pieces) {
    // The edge at the moved corner is going to start at the new point. So this removes it from the
    // list of edges at the point where it still starts.
    if (piece.movedCorner != NO_ID) removeEdgeFromBackRefs(piece.movedCorner);
    unsigned int const old = edge::triangle(piece.outerEdge);
    piece.triangle = m_triangles->add((*m_triangles)[old]);
    for (Words* const words : {m_triangleFeatures, m_triangleFaceIndices, m_triangleGroupIds}) {
      if (words) (*words)[piece.triangle] = (*words)[old];
    }
    if (m_edgeFeatures) {
      std::span<unsigned int> const features = m_edgeFeatures->components();
      features[3 * piece.triangle + 1] = std::exchange(features[piece.outerEdge], 0);
    }
  }
}

void RawMesh::joinPieces(std::span<Piece const> pieces) {
  SmallArray<MovedEdge, 2> outerEdges;
  SmallArray<unsigned int, 12> edgesAtPoint, allEdges;
  for (Piece const& piece : pieces) {
    unsigned int const e = 3 * piece.triangle;
    outerEdges.push_back({piece.outerEdge, e + 1});
    for (unsigned int const f : {e, e + 2}) edgesAtPoint.push_back(f);
    for (unsigned int f = e; f < e + 3; ++f) {
      addEdgeToBackRefs(f);
      allEdges.push_back(f);
    }
    if (piece.movedCorner == NO_ID) continue;
    unsigned int const f = piece.movedCorner, before = edge::prev(f);
    addEdgeToBackRefs(f);
    for (unsigned int const atPoint : {f, before}) edgesAtPoint.push_back(atPoint);
    for (unsigned int const old : {f, before, edge::next(f)}) allEdges.push_back(old);
  }
  forEachTopologyEditor([&](TopologyEditor const& n) {
    n.moveLinks({outerEdges.data(), outerEdges.size()});
    for (Piece const& piece : pieces) n.forgetState(n.topology().start(3 * piece.triangle));
    // Usually, only edges at the new point need new neighbours. But if the old triangle had the
    // same point at two corners, all edges of the triangles that were cut from it need new
    // neighbours. Such an old triangle can be recognised afterwards: one of the triangles cut from
    // it has a point twice, or two of them have the same corners.
    auto const cornersOf = [&](unsigned int e) {
      Vec3<unsigned int> corners = (*n.triangles)[edge::triangle(e)];
      sortTriple(corners);
      return corners;
    };
    bool wasDegenerated = false;
    for (unsigned int const e : allEdges)
      wasDegenerated |= degeneratedTriangle((*n.triangles)[edge::triangle(e)]);
    for (Piece const& piece : pieces) {
      wasDegenerated |= cornersOf(3 * piece.triangle) == cornersOf(piece.outerEdge);
    }
    SmallArray<unsigned int, 12> const& edges = wasDegenerated ? allEdges : edgesAtPoint;
    n.settle({edges.data(), edges.size()});
  });
}

}  // namespace pxg::geometry
