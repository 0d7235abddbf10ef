#pragma once

#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Divides faces that are much larger than the target edge length. A face is a region of the mesh
/// between marked edges.
///
/// Such faces appear where the shape has details smaller than the distance between isolines,
/// because the isolines end there and are removed. The division marks new lines along shortest
/// paths through the mesh. If a face has several outlines, it first joins these. Then it cuts the
/// face from one side to the other. Each new line gets a corner about every edge length.
class FaceDivision {
 public:
  using Triangles = std::vector<unsigned int>;

  /// `isOutline` has a bit for each half-edge, `isCorner` for each point. New lines and corners are
  /// added to them.
  FaceDivision(RawMesh const& mesh, float length, BitField& isOutline, BitField& isCorner);

  /// Divides a face and returns the resulting smaller faces.
  std::vector<Triangles> divide(Triangles face);

 private:
  struct Outline {
    std::vector<unsigned int> edges;
    float length = 0;
  };
  /// The position of a point on the outlines of a face.
  struct OutlinePosition {
    unsigned int face = 0;
    // Index of the outline; NO_ID for outlines that are too short to have corners.
    unsigned int outline = NO_ID;
    float distance = 0;  // distance along the outline from its start
  };
  /// The shortest path that the last search has found to a point.
  struct Record {
    float distance = 0;
    // last edge of the path to the point; NO_ID at the start of the path
    unsigned int edge = NO_ID;
    unsigned int start = NO_ID;  // the point at which the path starts
    unsigned int search = 0;     // number of the search that has written this record
  };

  void setCurrentFace(Triangles const& face);
  unsigned int nextOnOutline(unsigned int e) const;
  std::vector<Outline> findOutlines(Triangles const& face);
  bool addCorners(std::vector<unsigned int>& edges);
  void keepTip(std::vector<unsigned int> const& edges);
  void cutOpen(Triangles const& face, std::vector<Outline> const& outlines);
  bool isDisc(Triangles const& face, std::vector<Outline> const& outlines);
  std::vector<unsigned int> findCutEdges(Triangles const& face,
                                         std::vector<Outline> const& outlines);
  bool cutAcross(Outline const& outline);
  unsigned int findTop(Triangles const& face, std::vector<unsigned int> const& ring,
                       bool hasLinesInside);
  bool cutOverTop(Triangles const& face, Outline const& outline);
  std::vector<Triangles> splitAtLines(Triangles const& face);
  float priceOf(unsigned int p) const;
  template <typename Visit>
  void search(std::vector<unsigned int> const& starts, Visit visit);
  void appendPath(std::vector<unsigned int>& path, unsigned int p) const;
  void mark(std::vector<unsigned int> const& path);

  RawMesh const& m_mesh;
  Topology const m_topology;
  float const m_length;
  BitField &m_isOutline, &m_isCorner;
  BitField m_isVisited;
  unsigned int m_face = 0;            // number of the current face
  std::vector<unsigned int> m_faces;  // for each triangle, the number of its face
  DisjointSets m_groups;              // used to find connected triangles
  // Outlines of the current face that have no corner and are shorter than m_length, as around tiny
  // holes. Each is represented by one of its edges.
  std::vector<unsigned int> m_smallOutlines;
  std::vector<OutlinePosition> m_positions;  // for each point, its position on the outlines
  std::vector<Record> m_records;             // for each point, the result of the last search
  unsigned int m_search = 0;                 // number of the last search
  std::size_t m_numVisits = 0;               // number of points visited by all searches
  // The points that a search visits next, with their distances, as a heap.
  std::vector<std::pair<float, unsigned int>> m_queue;
};

}  // namespace pxg::geometry
