#pragma once

#include <unordered_map>
#include <vector>

#include "shapekernel/remeshing/instant_mesh_new.h"
#include "shapekernel/remeshing/isolines/edge_key.h"
#include "shapekernel/spatial/delaunay_mesh.h"

namespace pxg::geometry {

/// Where lines cross inside a triangle of the input.
struct IsolineCrossing {
  std::size_t triangle;  // its place among the kept ones
  Vec3<float> place;
  unsigned int vertex = NO_ID;  // in the isoline mesh
};

/// Cuts the input along the pieces of its lines, and gives these the vertices at their ends.
class InstantMeshNew::ConformingMesh {
 public:
  /// The corners of kept and flat triangles are vertices already, by input point. The pieces of one
  /// triangle lie side by side: firstPieces tells where they begin, and the end of the last.
  ConformingMesh(InstantMeshNew& remesher, std::vector<unsigned int> const& vertices,
                 EdgeParameters const& parameters, std::vector<IsolineCrossing>& crossings,
                 std::vector<IsolineSegment>& pieces, std::vector<std::size_t> const& firstPieces);

  void build();

  /// The places on an edge between its ends, in order, without those that lie close to others.
  static std::vector<Vec3<float>> placesAlong(Vec3<float> const& start, Vec3<float> const& end,
                                              std::list<float> const& parameters, float tolerance);

 private:
  using Vertices = std::vector<unsigned int>;

  void addVertices(std::size_t triangle, IsolineCrossing* crossing);
  Vertices const& divideEdge(unsigned int key);
  void findEnds(std::size_t triangle, Vertices const& candidates);
  /// False when the triangle can't be cut.
  bool cut(std::size_t triangle, unsigned int crossing);
  void divideByOutline(unsigned int t);
  void dropPieces();
  void closeCracks();
  BitField findCreases() const;
  void addCreases();

  unsigned int keyOf(unsigned int e) const { return edgeKey(m_input, e); }
  unsigned int vertexOf(unsigned int corner) const { return m_vertices[m_input.corners[corner]]; }
  bool isCovered(unsigned int t) const;
  bool isDivided(unsigned int t) const;
  /// The vertices on an edge from its start to its end.
  Vertices verticesAlong(unsigned int e) const;

  InstantMeshNew& m_remesher;
  RawMesh& m_mesh;
  Topology m_input;
  std::vector<unsigned int> const& m_vertices;
  EdgeParameters const& m_parameters;
  BitField m_isDivided;  // by key edge: whether there are parameters
  std::unordered_map<unsigned int, Vertices> m_innerVertices;  // by key edge
  std::vector<IsolineCrossing>& m_crossings;
  std::vector<IsolineSegment>& m_pieces;
  std::vector<std::size_t> const& m_firstPieces;
  BitField m_isFailed;  // by kept triangle
  DelaunayMesh m_plane;
  std::vector<unsigned int> m_localIds;  // by vertex; NO_ID outside of cut
};

}  // namespace pxg::geometry
