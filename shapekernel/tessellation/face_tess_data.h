// The working data of one face while it is triangulated in the domain of its surface.
//
// The sample lines of the surface divide the domain into cells. Cells inside the trim loops become
// quads. Cells that a trim loop or a UV cut runs through are triangulated one by one. (A UV cut is
// a curve at which the texture coordinates of the face are cut apart.)
//
// All corners of quads and triangles are domain points: points (u, v) with an id, no two of them
// closer than the tolerance of the domain.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/spatial/delaunay_mesh.h"
#include "shapekernel/spatial/indexed_poly_line.h"
#include "shapekernel/tessellation/body_tessellator.h"
#include "shapekernel/tessellation/corner_normals.h"

namespace pxg::geometry {

class BodyTessellator::FaceTessData {
 public:
  using Uv = Vec2<double>;
  using DomainPolygon = IndexedPolyLine<Array<Uv>>;

  /// A cell of the grid, given by the indices of the u line and the v line at its lower left
  /// corner.
  struct Cell {
    std::size_t column, row;
  };
  /// The states of a cell: outside the trimmed face, met by an edge of a trim loop or UV cut, or
  /// inside the face.
  enum : std::uint8_t { OUTSIDE, CROSSED, INSIDE };

  /// Creates an object without a face. Call begin before anything else.
  FaceTessData() = default;
  FaceTessData(Body::Face const* face, BodyTessellator const* tessellator,
               TessellatorConfig const& config) {
    begin(face, tessellator, config);
  }
  FaceTessData(FaceTessData const&) = delete;
  FaceTessData& operator=(FaceTessData const&) = delete;

  /// Starts with a new face, and reuses the memory of the face before. The configuration supplies
  /// the tolerances. All three arguments must stay valid until the next call.
  void begin(Body::Face const* face, BodyTessellator const* tessellator,
             TessellatorConfig const& config);

  std::size_t numColumns() const { return linesU.size() - 1; }
  std::size_t numRows() const { return linesV.size() - 1; }

  // Defined in face_tess_data.cpp:
  /// Returns the id of the domain point where two sample lines cross.
  unsigned int gridPoint(std::size_t lineU, std::size_t lineV);
  /// Returns the id of the domain point at a parameter pair. If there is none within the tolerance,
  /// adds one, rounded to the raster.
  unsigned int domainPointAt(Uv const& uv);
  /// Returns the position of a domain point in space: the shared point if a trim segment has a
  /// sample there, else the point of the surface.
  Vec3<double> point(unsigned int domainPoint);
  /// True when a parameter pair lies inside the first loop and inside no other loop.
  bool isInside(Uv const& uv) const;
  /// The edges of loops and UV cuts that meet a cell, in the order in which they follow each other.
  auto edgesOf(Cell const& c) const { return m_cellEdges.at(c.row * numColumns() + c.column); }
  /// Makes a cell the current one. The clip points, from which the cell will be triangulated, are
  /// then its four corners.
  void setCell(Cell const& cell);
  /// Returns the index of a domain point among the clip points, from which the current cell will be
  /// triangulated. Adds the domain point to them if it is missing.
  unsigned int clipPointOf(unsigned int domainPoint);

  Body::Face const* face = nullptr;
  BodyTessellator const* tessellator = nullptr;
  TessellatorConfig const* config = nullptr;
  Surface const* surface = nullptr;
  std::span<double const> linesU, linesV;
  double domainEpsilon = 0;
  unsigned int faceIndex = 0;
  // True if the mesh consists of whole cells, because no trim segment or UV cut divides one.
  bool isPlainGrid = false;
  RawMesh* mesh = nullptr;  // receives the result; empty until then

  // The domain points, and for each of them where it comes from.
  Array<Uv> domainPoints;
  struct PointSource {
    Face::TrimLoopSegmentSample const* sample = nullptr;
    // True where sample lines cross, and for points on a sample line that continues on the next
    // surface.
    bool isOnGrid = false;
    bool isEndSample = false;
  };
  std::vector<PointSource> domainPointSources;

  std::vector<DomainPolygon> loopPolygons;    // closed polygons, one for each trim loop
  std::vector<DomainPolygon> uvCutPolylines;  // open lines, one for each UV cut
  std::vector<std::uint8_t> cellStates;       // one state for each cell, row by row

  // The current cell. The clip points are its four corners, counter-clockwise, then points of the
  // loops and UV cuts: those where they enter or leave the cell, and their corners inside it.
  Cell cell = {};
  Array<unsigned int> clipPointIndices;
  Array<Uv> clipPoints;
  DelaunayMesh delaunay;
  // For the current cell: the largest distance allowed between its triangles and the surface, the
  // domain points at which the distance is larger, and the largest distance found there.
  double maxDist = 0;
  Array<Uv> misses;
  double largestMiss = 0;

  // The triangles and quads of the face. Their corners are ids of domain points.
  Array<Vec3<unsigned int>> triangles;
  Array<Vec4<unsigned int>> quads;
  // The triangles of the current cell, and finer ones that replace them if they are closer to the
  // surface.
  Array<Vec3<unsigned int>> cellTriangles, finerTriangles;
  std::vector<DelaunayMesh::Triangle> region;

  /// The points and triangles of the face in space, before they are added to its mesh.
  struct Lifted {
    struct Point {
      Vec3<float> position, normal;
      Vec2<float> uv;
      unsigned int features;
    };
    NearestIndex<Vec3<float>> pointIndex;
    std::vector<Point> points;
    std::vector<unsigned int> pointOf;  // for each domain point, its index in `points`, or NO_ID
    std::vector<Vec3<unsigned int>> triangles;
    std::vector<unsigned int> seamPoints;
    CornerNormals cornerNormals;
  } lifted;

 private:
  friend class BodyTessellator;

  unsigned int addDomainPoint(Uv const& uv);
  /// Lists the edges of loops and UV cuts for each cell that they meet.
  void distributeEdges();
  /// Divides the height of the loops into bands (intervals of v), and lists the edges of the loops
  /// in each band.
  void makeBands();
  /// Returns the index of the band that contains v. Values outside all bands belong to the nearest
  /// one.
  std::size_t bandOf(double v) const;

  struct PolygonEdge {
    unsigned int start, end;
    std::uint32_t polygon;
  };
  /// Lists of polygon edges: one list for each cell, or one for each band (an interval of v).
  struct EdgeLists {
    std::vector<std::uint32_t> first;
    std::vector<PolygonEdge> edges;

    std::span<PolygonEdge const> at(std::size_t list) const {
      return std::span(edges).subspan(first[list], first[list + 1] - first[list]);
    }
  };
  struct Entry {
    std::size_t list;
    PolygonEdge edge;
  };
  /// Fills `lists` with the edges in m_entries. Each entry names the list that its edge belongs to.
  /// The edges of a list keep their order.
  void fillLists(EdgeLists& lists, std::size_t numLists) const;

  // For each sample line, the index of the first one that coincides with it.
  std::vector<std::uint32_t> m_lineU, m_lineV;
  // For each crossing of two sample lines, the id of its domain point, or NO_ID if gridPoint has
  // not created it yet.
  std::vector<unsigned int> m_gridPoints;
  // Finds domain points that are not at a crossing of two sample lines.
  NearestIndex<Uv> m_pointIndex;
  std::vector<Vec3<double>> m_points;
  std::vector<bool> m_hasPoint;
  std::vector<Entry> m_entries;
  EdgeLists m_cellEdges;
  /// The edges of the loops, listed by bands: intervals of v. Only the edges in the band of a point
  /// can be crossed by a horizontal ray from it.
  EdgeLists m_bands;
  double m_bandStart = 0, m_bandsPerUnit = 0;
  // For each domain point, its index in clipPointIndices. Indices of earlier cells remain here, so
  // an index is valid only if clipPointIndices holds the domain point there.
  std::vector<unsigned int> m_clipPointOf;
};

/// Returns the part of the line from a to b that lies inside a box or on its border, or nothing if
/// there is none.
std::optional<std::array<Vec2<double>, 2>> clipLine(Vec2<double> a, Vec2<double> b,
                                                    BoundingBox<Vec2<double>> const& box);

}  // namespace pxg::geometry
