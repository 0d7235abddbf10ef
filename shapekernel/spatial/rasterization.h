// The cells of a raster that 2D segments and triangles cover.
//
// Cell (x, y) is the unit square from (x, y) to (x + 1, y + 1). A shape is computed once and hands
// out its cells one by one:
//
//   for (auto cell = triangle.rasterize(); !cell.stop(); ++cell) fill(*cell);

#pragma once

#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry::rasterization {

using math::Vec2;
using math::Vec3;

/// A connected line of cells between two cells, in order of growing y.
class SHAPEKERNEL_EXPORT LineSegment2D {
 public:
  class SHAPEKERNEL_EXPORT RasterizeIterator {
   public:
    Vec2<int> operator*() const { return m_current; }
    void operator++();
    bool stop() const { return m_numLeft == 0; }

   protected:
    friend class LineSegment2D;
    explicit RasterizeIterator(LineSegment2D const& segment);

   private:
    LineSegment2D const* m_segment;
    Vec2<int> m_current;
    long long m_error;
    long long m_numLeft;
  };

  LineSegment2D(Vec2<int> const& a, Vec2<int> const& b);

  /// The rows that the segment spans.
  int numScanLines() const { return static_cast<int>(m_height + 1); }
  /// The end with the smaller y; of two in one row the first.
  Vec2<int> rasterStartPoint() const { return m_start; }
  Vec2<int> rasterEndPoint() const { return m_end; }
  /// The segment must outlive the iterator.
  RasterizeIterator rasterize() const { return RasterizeIterator(*this); }

 private:
  friend class Triangle2D;

  struct Span {
    int first, last;
  };
  /// The cells in one of the segment's rows, for ends within 2^30 of the origin.
  Span row(int y) const;

  Vec2<int> m_start, m_end;
  long long m_width, m_height;  // steps from start to end
  int m_stepX;
};

/// The cells of a raster whose centres lie in a triangle.
class SHAPEKERNEL_EXPORT Triangle2D {
  struct ScanLine {
    int xStart, xEnd;  // inclusive
    int y;
  };

 public:
  class SHAPEKERNEL_EXPORT RasterizeIterator {
   public:
    Vec2<int> const& operator*() const { return m_current; }
    void operator++();
    bool stop() const { return m_line == m_triangle->m_scanLines.size(); }
    /// Those of the cell's lower corner.
    Vec3<float> barycentricCoords() const {
      return m_triangle->computeBaryCoords(Vec2<float>(m_current));
    }

   protected:
    friend class Triangle2D;
    explicit RasterizeIterator(Triangle2D const& triangle);

   private:
    void startLine();

    Triangle2D const* m_triangle;
    Vec2<int> m_current;
    std::size_t m_line = 0;
  };

  /// A conservative triangle is enlarged by half a cell, so that it takes every cell that it
  /// touches; this needs corners in counter-clockwise order and more than a sliver of area. Corners
  /// that are not numbers or farther than 2^30 from the origin give no cells.
  Triangle2D(Vec2<float> const& p0, Vec2<float> const& p1, Vec2<float> const& p2, bool conservative,
             Vec2<int> const& rasterSize);

  bool isInside(Vec2<float> const& q) const;
  /// The triangle must outlive the iterator and stay as it is.
  RasterizeIterator rasterize() const { return RasterizeIterator(*this); }

 protected:
  /// The weights of the corners in q.
  Vec3<float> computeBaryCoords(Vec2<float> const& q) const;
  /// Moves the edges of p0, p1, p2 outwards by half a cell.
  void makeConservativeTriangle(Vec2<float> const& p0, Vec2<float> const& p1,
                                Vec2<float> const& p2);

 private:
  void setEdges();
  void addScanLines(Vec2<int> const& min, Vec2<int> const& max);

  Vec2<float> m_corners[3];
  Vec2<float> m_edges[3];  // edge i leads from corner i to the next
  unsigned int m_shortestEdge = 0;
  float m_doubleArea = 0;
  std::vector<ScanLine> m_scanLines;  // none is empty
};

}  // namespace pxg::geometry::rasterization
