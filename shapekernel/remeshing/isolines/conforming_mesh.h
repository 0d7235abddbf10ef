#pragma once

#include <unordered_map>
#include <vector>

#include "shapekernel/remeshing/instant_mesh_new.h"
#include "shapekernel/remeshing/isolines/edge_key.h"
#include "shapekernel/spatial/delaunay_mesh.h"

namespace pxg::geometry {

/// The point inside an input triangle where two isolines cross.
struct IsolineCrossing {
  std::size_t triangle;  // index of the triangle in m_keptTriangles
  Vec3<float> position;
  unsigned int vertex = NO_ID;  // index of the crossing's vertex in the isoline mesh
};

/// Builds the isoline mesh: cuts the input along the pieces of its isolines, and stores in each
/// piece the vertices at its ends.
///
/// Only the kept triangles, those in the remesher's m_keptTriangles, have isolines. A parameter
/// `kept` is an index in this list, a parameter `t` the id of a triangle of the input.
class InstantMeshNew::ConformingMesh {
 public:
  /// `vertices` gives the vertex of the isoline mesh for each input point. The pieces must be
  /// sorted by triangle: firstPieces[i] is the index of the first piece in the i-th kept triangle,
  /// and a last entry holds the number of pieces.
  ConformingMesh(InstantMeshNew& remesher, std::vector<unsigned int> const& vertices,
                 EdgeParameters const& parameters, std::vector<IsolineCrossing>& crossings,
                 std::vector<IsolineSegment>& pieces, std::vector<std::size_t> const& firstPieces);

  void build();

  /// Returns the positions at the given parameters of an edge, in order from start to end. Leaves
  /// out those that are closer than the tolerance to the position before or to the end.
  static std::vector<Vec3<float>> positionsAlong(Vec3<float> const& start, Vec3<float> const& end,
                                                 std::list<float> const& parameters,
                                                 float tolerance);

 private:
  using Vertices = std::vector<unsigned int>;

  void addVertices(std::size_t kept, IsolineCrossing* crossing);
  Vertices const& divideEdge(unsigned int key);
  void assignEndVertices(std::size_t kept, Vertices const& candidates);
  /// Divides an input triangle so that its isoline pieces become edges. Returns false, and adds
  /// nothing, when this isn't possible, for example because vertices coincide.
  bool cut(std::size_t kept, unsigned int crossing);
  void divideByOutline(unsigned int t);
  void dropPieces();
  void closeCracks();
  BitField findCreases() const;
  void addCreases();

  unsigned int keyOf(unsigned int e) const { return edgeKey(m_input, e); }
  unsigned int vertexOf(unsigned int corner) const { return m_vertices[m_input.corners[corner]]; }
  bool hasReversedTwin(unsigned int t) const;
  bool isDivided(unsigned int t) const;
  /// Returns the vertices on an edge from its start to its end, including both.
  Vertices verticesAlong(unsigned int e) const;

  InstantMeshNew& m_remesher;
  RawMesh& m_mesh;
  Topology m_input;
  std::vector<unsigned int> const& m_vertices;
  EdgeParameters const& m_parameters;
  BitField m_isDivided;  // for each edge id returned by keyOf, whether isolines cross the edge
  // The vertices between the ends of each divided edge, by the edge id that keyOf returns.
  std::unordered_map<unsigned int, Vertices> m_innerVertices;
  std::vector<IsolineCrossing>& m_crossings;
  std::vector<IsolineSegment>& m_pieces;
  std::vector<std::size_t> const& m_firstPieces;
  // For each kept triangle, whether its pieces are dropped because it was not cut along them.
  BitField m_isUncut;
  DelaunayMesh m_plane;
  // For each vertex of the isoline mesh, its index in the planar triangulation m_plane. Set only
  // while `cut` runs, otherwise NO_ID.
  std::vector<unsigned int> m_localIds;
};

}  // namespace pxg::geometry
