// Finds the cells of a raster that segments and triangles in the plane cover.
//
// Cell (x, y) is the unit square from (x, y) to (x + 1, y + 1). An iterator visits the cells of a
// shape one by one:
//
//   for (auto cell = triangle.rasterize(); !cell.stop(); ++cell) fill(*cell);

#pragma once

#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry::rasterization {

using math::Vec2;
using math::Vec3;

/// A line of cells without gaps that connects two cells. Iterators visit it in the direction of
/// growing y.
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

  /// Returns the number of rows that the segment covers.
  int numScanLines() const { return static_cast<int>(m_height + 1); }
  /// rasterStartPoint returns the end with the smaller y, rasterEndPoint the other end. When both
  /// ends are in the same row, the start is the end that was passed to the constructor first.
  Vec2<int> rasterStartPoint() const { return m_start; }
  Vec2<int> rasterEndPoint() const { return m_end; }
  /// Returns an iterator over the cells. The segment must outlive it.
  RasterizeIterator rasterize() const { return RasterizeIterator(*this); }

 private:
  friend class Triangle2D;

  struct Span {
    int first, last;
  };
  /// Returns the first and the last cell of the segment in row y. The ends of the segment must be
  /// within 2^30 of the origin.
  Span row(int y) const;

  Vec2<int> m_start, m_end;
  long long m_width, m_height;  // number of cells to step from start to end along x and y
  int m_stepX;
};

/// The cells of a raster whose centres lie in a triangle.
class SHAPEKERNEL_EXPORT Triangle2D {
  struct ScanLine {
    int xStart, xEnd;  // x of the first and of the last cell
    int y;
  };

 public:
  class SHAPEKERNEL_EXPORT RasterizeIterator {
   public:
    Vec2<int> const& operator*() const { return m_current; }
    void operator++();
    bool stop() const { return m_line == m_triangle->m_scanLines.size(); }
    /// Returns the barycentric coordinates of the cell's corner with the smallest x and y. If the
    /// constructor has enlarged the triangle, the coordinates refer to the enlarged triangle.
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

  /// Finds the cells of the triangle that lie in a raster of the given size. With `conservative`,
  /// the triangle is first enlarged by half a cell, so that every cell that the original triangle
  /// touches is found. The triangle is only enlarged if its corners are in counterclockwise order
  /// and its area is not tiny. When a corner is NaN or farther than 2^30 from the origin, there are
  /// no cells.
  Triangle2D(Vec2<float> const& p0, Vec2<float> const& p1, Vec2<float> const& p2, bool conservative,
             Vec2<int> const& rasterSize);

  bool isInside(Vec2<float> const& q) const;
  /// Returns an iterator over the cells. The triangle must outlive it and must not change.
  RasterizeIterator rasterize() const { return RasterizeIterator(*this); }

 protected:
  /// Returns the barycentric coordinates of q: the weights of the three corners.
  Vec3<float> computeBaryCoords(Vec2<float> const& q) const;
  /// Enlarges the triangle p0, p1, p2 by moving its edges outwards by half a cell.
  void makeConservativeTriangle(Vec2<float> const& p0, Vec2<float> const& p1,
                                Vec2<float> const& p2);

 private:
  void setEdges();
  void addScanLines(Vec2<int> const& min, Vec2<int> const& max);

  Vec2<float> m_corners[3];
  Vec2<float> m_edges[3];  // edge i leads from corner i to the next
  unsigned int m_shortestEdge = 0;
  float m_doubleArea = 0;
  std::vector<ScanLine> m_scanLines;  // the cells of each row; rows without cells are left out
};

}  // namespace pxg::geometry::rasterization
