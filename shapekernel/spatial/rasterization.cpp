#include "shapekernel/spatial/rasterization.h"

#include <limits>

namespace pxg::geometry::rasterization {

namespace {

float cross(Vec2<float> const& a, Vec2<float> const& b) { return a.x * b.y - a.y * b.x; }

/// Returns true when all corners are within 2^30 of the origin. Returns false when a coordinate is
/// NaN.
bool nearOrigin(Vec2<float> const (&corners)[3]) {
  constexpr float LIMIT = 1 << 30;
  for (Vec2<float> const& c : corners) {
    if (!(std::abs(c.x) <= LIMIT && std::abs(c.y) <= LIMIT)) return false;
  }
  return true;
}

Vec2<int> clampToRaster(Vec2<float> const& cell, Vec2<int> const& rasterSize) {
  return {std::clamp(static_cast<int>(cell.x), 0, rasterSize.x - 1),
          std::clamp(static_cast<int>(cell.y), 0, rasterSize.y - 1)};
}

}  // namespace

LineSegment2D::LineSegment2D(Vec2<int> const& a, Vec2<int> const& b) : m_start(a), m_end(b) {
  if (m_start.y > m_end.y) std::swap(m_start, m_end);
  m_width = std::abs(static_cast<long long>(m_end.x) - m_start.x);
  m_height = static_cast<long long>(m_end.y) - m_start.y;
  m_stepX = m_start.x < m_end.x ? 1 : -1;
}

/// Computes the first and the last cell in a row directly, without visiting the cells before them.
/// They are the same cells that the iterator visits.
///
/// A segment that is wider than high has one cell in each column, any other segment one cell in
/// each row. This is the cell nearest to the exact line. When two cells are equally near, it is the
/// one nearer to the start of the segment.
LineSegment2D::Span LineSegment2D::row(int y) const {
  using Wide = unsigned long long;
  Wide const width = static_cast<Wide>(m_width), height = static_cast<Wide>(m_height);
  Wide const j = static_cast<Wide>(static_cast<long long>(y) - m_start.y);
  Wide first, last;
  if (width >= height) {
    first = j == 0 ? 0 : width * (2 * j - 1) / (2 * height) + 1;
    last = j == height ? width : width * (2 * j + 1) / (2 * height);
  } else {
    first = last = (2 * width * j + height - 1) / (2 * height);
  }
  int const x0 = m_start.x + m_stepX * static_cast<int>(first);
  int const x1 = m_start.x + m_stepX * static_cast<int>(last);
  return {std::min(x0, x1), std::max(x0, x1)};
}

LineSegment2D::RasterizeIterator::RasterizeIterator(LineSegment2D const& segment)
    : m_segment(&segment),
      m_current(segment.m_start),
      m_error(segment.m_width - segment.m_height),
      m_numLeft(std::max(segment.m_width, segment.m_height) + 1) {}

void LineSegment2D::RasterizeIterator::operator++() {
  if (--m_numLeft == 0) return;
  long long const width = m_segment->m_width, height = m_segment->m_height;
  long long const twice = 2 * m_error;
  if (twice > -height) {
    m_error -= height;
    m_current.x += m_segment->m_stepX;
  }
  if (twice < width) {
    m_error += width;
    ++m_current.y;
  }
}

Triangle2D::Triangle2D(Vec2<float> const& p0, Vec2<float> const& p1, Vec2<float> const& p2,
                       bool conservative, Vec2<int> const& rasterSize)
    : m_corners{p0, p1, p2} {
  if (!nearOrigin(m_corners) || rasterSize.x < 1 || rasterSize.y < 1) return;
  setEdges();
  Vec2<float> const low(std::min({p0.x, p1.x, p2.x}), std::min({p0.y, p1.y, p2.y}));
  Vec2<float> const high(std::max({p0.x, p1.x, p2.x}), std::max({p0.y, p1.y, p2.y}));
  Vec2<float> first(std::round(low.x), std::round(low.y));
  Vec2<float> last(std::round(high.x), std::round(high.y));
  if (conservative && cross(m_edges[0], m_edges[1]) >= 0.0625f) {
    makeConservativeTriangle(p0, p1, p2);
    if (nearOrigin(m_corners)) {
      // Enlarging moves the tips of sharp corners far outwards. The bounds of the original triangle
      // cut them off.
      first = low;
      last = {std::ceil(high.x), std::ceil(high.y)};
    } else {
      // Leaves a very thin triangle as it is. Enlarging it would move its tips out of the permitted
      // range.
      m_corners[0] = p0, m_corners[1] = p1, m_corners[2] = p2;
    }
    setEdges();
  }
  addScanLines(clampToRaster(first, rasterSize), clampToRaster(last, rasterSize));
}

void Triangle2D::setEdges() {
  float shortest = std::numeric_limits<float>::max();
  for (unsigned int i = 0; i < 3; ++i) {
    m_edges[i] = m_corners[(i + 1) % 3] - m_corners[i];
    float const sqrLength = m_edges[i].squaredLength();
    if (sqrLength < shortest) {
      shortest = sqrLength;
      m_shortestEdge = i;
    }
  }
  m_doubleArea = cross(m_edges[(m_shortestEdge + 1) % 3], m_edges[(m_shortestEdge + 2) % 3]);
}

void Triangle2D::makeConservativeTriangle(Vec2<float> const& p0, Vec2<float> const& p1,
                                          Vec2<float> const& p2) {
  // Moves the line through each edge outwards by half a cell. The new corners are the points where
  // the moved lines cross. The line through edge e is described by a constant: the cross product e
  // x q, which is the same for all points q of the line.
  Vec2<float> const p[3] = {p0, p1, p2};
  float const half = cross(m_edges[0], m_edges[2]) < 0 ? -0.5f : 0.5f;
  float constant[3];
  for (int i = 0; i < 3; ++i) {
    constant[i] =
        cross(p[(i + 1) % 3], p[i]) + half * (std::abs(m_edges[i].x) + std::abs(m_edges[i].y));
  }
  for (int i = 0; i < 3; ++i) {
    int const before = (i + 2) % 3;
    Vec2<float> const &a = m_edges[before], &b = m_edges[i];
    m_corners[i] = (b * constant[before] - a * constant[i]) / cross(a, b);
  }
}

/// Finds the cells of each row. Starts with the cells between the outlines on the left and right,
/// then removes cells from both ends until their centres lie inside the triangle.
void Triangle2D::addScanLines(Vec2<int> const& min, Vec2<int> const& max) {
  LineSegment2D const outline[3] = {{Vec2<int>(m_corners[0]), Vec2<int>(m_corners[1])},
                                    {Vec2<int>(m_corners[1]), Vec2<int>(m_corners[2])},
                                    {Vec2<int>(m_corners[2]), Vec2<int>(m_corners[0])}};
  auto const centerInside = [this](int x, int y) {
    return isInside({static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f});
  };
  for (int y = min.y; y <= max.y; ++y) {
    ScanLine line = {std::numeric_limits<int>::max(), std::numeric_limits<int>::min(), y};
    for (LineSegment2D const& edge : outline) {
      if (y < edge.m_start.y || y > edge.m_end.y) continue;
      LineSegment2D::Span const cells = edge.row(y);
      line.xStart = std::min(line.xStart, std::clamp(cells.first, min.x, max.x));
      line.xEnd = std::max(line.xEnd, std::clamp(cells.last, min.x, max.x));
    }
    while (line.xStart <= line.xEnd && !centerInside(line.xStart, y)) ++line.xStart;
    while (line.xStart <= line.xEnd && !centerInside(line.xEnd, y)) --line.xEnd;
    if (line.xStart <= line.xEnd) m_scanLines.push_back(line);
  }
}

bool Triangle2D::isInside(Vec2<float> const& q) const {
  Vec3<float> const weights = computeBaryCoords(q);
  return weights.x >= 0 && weights.y >= 0 && weights.z >= 0;
}

Vec3<float> Triangle2D::computeBaryCoords(Vec2<float> const& q) const {
  // Computes two of the weights directly. The third, which belongs to the shortest edge, would have
  // the largest rounding error. So it is computed as 1 minus the other two.
  unsigned int const rest = (m_shortestEdge + 2) % 3;
  Vec3<float> weights;
  float left = 1;
  for (unsigned int i = 0; i < 3; ++i) {
    if (i == rest) continue;
    Vec2<float> const& edge = m_edges[(i + 1) % 3];
    Vec2<float> const d = q - m_corners[(i + 2) % 3];
    weights[i] = (d.y * edge.x - d.x * edge.y) / m_doubleArea;
    left -= weights[i];
  }
  weights[rest] = left;
  return weights;
}

Triangle2D::RasterizeIterator::RasterizeIterator(Triangle2D const& triangle)
    : m_triangle(&triangle) {
  startLine();
}

void Triangle2D::RasterizeIterator::startLine() {
  if (stop()) return;
  ScanLine const& line = m_triangle->m_scanLines[m_line];
  m_current = {line.xStart, line.y};
}

void Triangle2D::RasterizeIterator::operator++() {
  if (m_current.x < m_triangle->m_scanLines[m_line].xEnd) {
    ++m_current.x;
  } else {
    ++m_line;
    startLine();
  }
}

}  // namespace pxg::geometry::rasterization
