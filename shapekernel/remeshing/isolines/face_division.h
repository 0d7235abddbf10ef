#pragma once

#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Cuts faces of a mesh, regions between marked edges, that are much larger than an edge length.
///
/// Lines end and go where details are smaller than their distance, and leave such faces behind. New
/// lines lead through them by the shortest ways along the mesh: first between the outlines of a
/// face that has several, then from one side to the other, with a corner about every edge length.
class FaceDivision {
 public:
  using Triangles = std::vector<unsigned int>;

  /// Adds to the marks, which go by edge, and to the corners, which go by point.
  FaceDivision(RawMesh const& mesh, float length, BitField& isOutline, BitField& isCorner);

  /// The parts of a face.
  std::vector<Triangles> divide(Triangles face);

 private:
  struct Outline {
    std::vector<unsigned int> edges;
    float length = 0;
  };
  /// Where a point lies on the outlines of a face.
  struct Place {
    unsigned int face = 0;
    unsigned int outline = NO_ID;  // for those too short to have corners, too
    float way = 0;
  };
  /// What the last search knows of a point.
  struct Record {
    float distance = 0;
    unsigned int edge = NO_ID;  // that leads there
    unsigned int start = NO_ID;
    unsigned int search = 0;
  };

  void take(Triangles const& face);
  unsigned int nextOnOutline(unsigned int e) const;
  std::vector<Outline> findOutlines(Triangles const& face);
  bool addCorners(std::vector<unsigned int>& edges);
  void keepTip(std::vector<unsigned int> const& edges);
  void cutOpen(Triangles const& face, std::vector<Outline> const& outlines);
  bool isDisc(Triangles const& face, std::vector<Outline> const& outlines);
  std::vector<unsigned int> findMeetings(Triangles const& face,
                                         std::vector<Outline> const& outlines);
  bool cross(Outline const& outline);
  unsigned int findTop(Triangles const& face, std::vector<unsigned int> const& ring,
                       bool hasLinesInside);
  bool climb(Triangles const& face, Outline const& outline);
  std::vector<Triangles> partsOf(Triangles const& face);
  float priceOf(unsigned int p) const;
  template <typename Visit>
  void search(std::vector<unsigned int> const& starts, Visit visit);
  void appendWay(std::vector<unsigned int>& way, unsigned int p) const;
  void mark(std::vector<unsigned int> const& way);

  RawMesh const& m_mesh;
  Topology const m_topology;
  float const m_length;
  BitField &m_isOutline, &m_isCorner;
  BitField m_isVisited;
  unsigned int m_face = 0;                    // the one in hand
  std::vector<unsigned int> m_faces;          // by triangle
  DisjointSets m_groups;                      // of joined triangles
  std::vector<unsigned int> m_smallOutlines;  // an edge of each
  std::vector<Place> m_places;                // by point
  std::vector<Record> m_records;              // by point
  unsigned int m_search = 0;
  std::size_t m_numVisits = 0;                            // of points by searches
  std::vector<std::pair<float, unsigned int>> m_waiting;  // a heap
};

}  // namespace pxg::geometry
