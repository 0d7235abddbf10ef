// A face in the parameter plane of its surface, while it is triangulated.
//
// The sample lines of the surface divide the plane into cells. Cells inside the trim loops become
// quads; those that a loop or a UV cut runs through are triangulated on their own. All corners are
// domain points: numbered places, no two of them closer than the tolerance of the domain.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/spatial/delaunay_mesh.h"
#include "shapekernel/spatial/indexed_poly_line.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

class BodyTessellator::FaceTessData {
 public:
  using Uv = Vec2<double>;
  using DomainPolygon = IndexedPolyLine<Array<Uv>>;

  /// A cell of the grid, by the lines at its lower left.
  struct Cell {
    std::size_t column, row;
  };
  /// States of cells.
  enum : std::uint8_t { OUTSIDE, CROSSED, INSIDE };

  /// Stands for no face yet.
  FaceTessData() = default;
  FaceTessData(Body::Face const* face, BodyTessellator const* tessellator,
               TessellatorConfig const& config) {
    begin(face, tessellator, config);
  }
  FaceTessData(FaceTessData const&) = delete;
  FaceTessData& operator=(FaceTessData const&) = delete;

  /// Turns to a face. What the one before has filled serves again. The tolerances are those of the
  /// configuration; all three are borrowed.
  void begin(Body::Face const* face, BodyTessellator const* tessellator,
             TessellatorConfig const& config);

  std::size_t numColumns() const { return linesU.size() - 1; }
  std::size_t numRows() const { return linesV.size() - 1; }

  // face_tess_data.cpp
  /// The domain point where two lines cross.
  unsigned int gridPoint(std::size_t lineU, std::size_t lineV);
  /// The domain point at a place; makes one there, moved onto the raster of the tolerance.
  unsigned int domainPointAt(Uv const& uv);
  /// Its place in space: where the trim segments agreed, or else on the surface.
  Vec3<double> point(unsigned int domainPoint);
  /// Whether a place lies inside the first loop and in no other.
  bool isInside(Uv const& uv) const;
  /// The edges of loops and UV cuts that meet a cell, in their order.
  auto edgesOf(Cell const& c) const { return m_cellEdges.at(c.row * numColumns() + c.column); }
  /// Makes a cell the current one: its corners begin the lists of clip points.
  void setCell(Cell const& cell);
  /// The place of a domain point among the clip points, which it joins if it isn't there yet.
  unsigned int clipPointOf(unsigned int domainPoint);

  Body::Face const* face = nullptr;
  BodyTessellator const* tessellator = nullptr;
  TessellatorConfig const* config = nullptr;
  Surface const* surface = nullptr;
  std::span<double const> linesU, linesV;
  double domainEpsilon = 0;
  unsigned int faceIndex = 0;
  bool isPlainGrid = false;   // needs nothing but quads
  BoundingBox<Uv> domainBox;  // covered by the lines that the surface had before they were widened
  RawMesh* mesh = nullptr;    // without any points

  // Domain points, and what is known of them.
  Array<Uv> domainPoints;
  struct PointSource {
    Face::TrimLoopSegmentSample const* sample = nullptr;
    bool isOnGrid = false;  // where lines cross, or on a line that goes on beyond the segment
    bool isEndSample = false;
  };
  std::vector<PointSource> domainPointSources;

  std::vector<DomainPolygon> loopPolygons;    // closed, one for each trim loop
  std::vector<DomainPolygon> uvCutPolylines;  // one for each UV cut
  std::vector<std::uint8_t> cellStates;       // row by row

  // The current cell: its four corners, counter-clockwise, then the points at which polygons enter
  // it or have corners in it.
  Cell cell = {};
  Array<unsigned int> clipPointIndices;
  Array<Uv> clipPoints;
  DelaunayMesh delaunay;
  // How far its triangles may be from the surface, and where they are farther.
  double maxDist = 0;
  Array<Uv> misses;
  double largestMiss = 0;

  // What the cells are made of, as corners that are domain points.
  Array<Vec3<unsigned int>> triangles;
  Array<Vec4<unsigned int>> quads;
  // Those of the current cell, and others that may take their place.
  Array<Vec3<unsigned int>> cellTriangles, finerTriangles;
  std::vector<DelaunayMesh::Triangle> region;

  /// What becomes of the triangles in space.
  struct Lifted {
    struct Point {
      Vec3<float> place, normal;
      Vec2<float> uv;
      unsigned int features;
    };
    NearestIndex<Vec3<float>> places;
    std::vector<Point> points;
    std::vector<unsigned int> pointOf;  // of each domain point; NO_ID if it has none
    std::vector<Vec3<unsigned int>> triangles;
    std::vector<unsigned int> seamPoints;
  } lifted;

 private:
  friend class BodyTessellator;

  unsigned int addDomainPoint(Uv const& uv);
  /// Notes each polygon edge in the cells and bands that it meets.
  void distributeEdges();
  void makeBands();
  std::size_t bandOf(double v) const;

  struct PolygonEdge {
    unsigned int start, end;
    std::uint32_t polygon;
  };
  /// Lists of edges, one for each place.
  struct EdgeLists {
    std::vector<std::uint32_t> first;
    std::vector<PolygonEdge> edges;

    std::span<PolygonEdge const> at(std::size_t place) const {
      return std::span(edges).subspan(first[place], first[place + 1] - first[place]);
    }
  };
  struct Entry {
    std::size_t place;
    PolygonEdge edge;
  };
  /// Hands the entries out to their places, where they keep their order.
  void fillLists(EdgeLists& lists, std::size_t numPlaces) const;

  std::vector<std::uint32_t> m_lineU, m_lineV;  // the first of lines that coincide
  std::vector<unsigned int> m_gridPoints;       // NO_ID until somebody asks
  NearestIndex<Uv> m_pointIndex;                // of domain points that are not on the grid
  std::vector<Vec3<double>> m_points;
  std::vector<bool> m_hasPoint;
  std::vector<Entry> m_entries;
  EdgeLists m_cellEdges;
  /// The edges of the loops, by bands of v: what a line along u can cross.
  EdgeLists m_bands;
  double m_bandStart = 0, m_bandsPerUnit = 0;
  std::vector<unsigned int> m_clipPointOf;  // of each domain point, valid while these name it
};

/// The part of a line inside a box, border included.
std::optional<std::array<Vec2<double>, 2>> clipLine(Vec2<double> a, Vec2<double> b,
                                                    BoundingBox<Vec2<double>> const& box);

}  // namespace pxg::geometry
