/*
 * Builds meshes from fixed and random points, segments and holes, and compares them with facts
 * worked out another way. Each test fills a mesh, calls delaunay, and then counts or walks its
 * triangles, segments and vertices. Large inputs are judged by properties: the area must equal
 * that of the convex hull, and segments must survive as chains of edges. Small inputs are judged
 * by exact vertex indices.
 */
#include "shapekernel/spatial/delaunay_mesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <random>
#include <set>

#include "shapekernel/spatial/predicates.h"

namespace {

using pxg::geometry::DelaunayMesh;
using pxg::geometry::DelaunayPredicates;
using pxg::math::Vec2;

using Points = std::vector<Vec2<double>>;
using Segments = std::vector<Vec2<unsigned int>>;

constexpr double NO_NUMBER = std::numeric_limits<double>::quiet_NaN();

// Gives twice the signed area of a, b, c, positive when they run counterclockwise. That is why
// areas below are compared with 2 * 36.
double ccw(double const* a, double const* b, double const* c) {
  return DelaunayPredicates::counterclockwise(a, b, c);
}

// Indices in `segments` follow the order of `points`. The reset must drop earlier holes too: the
// hole test refills the mesh and expects a square that was a hole to stay.
void fill(DelaunayMesh& mesh, Points const& points, Segments const& segments = {}) {
  mesh.reset();
  for (Vec2<double> const& point : points) mesh.addVertex(point);
  for (Vec2<unsigned int> const& segment : segments) mesh.addSegment(segment);
}

/// Returns twice the area of the mesh. Expects that all triangles run counterclockwise and that
/// each edge occurs only once in each direction. Also expects the Delaunay condition at each edge
/// without a segment: the circle of a triangle doesn't contain the opposite vertex of its
/// neighbour.
double checkedArea(DelaunayMesh& mesh) {
  double area = 0;
  unsigned int numTriangles = 0;
  // Holds directed edges. Neighbours walk a common edge in opposite directions, so a repeated pair
  // means overlapping or wrongly turned triangles.
  std::set<std::pair<double*, double*>> edges;
  for (auto it = mesh.triangleStart(); !it.stop(); ++it, ++numTriangles) {
    DelaunayMesh::Triangle t = *it;
    double const twice = ccw(t.origin(), t.destination(), t.apex());
    EXPECT_GT(twice, 0);
    area += twice;
    for (int i = 0; i < 3; ++i, t.nextEdge()) {
      EXPECT_TRUE(edges.emplace(t.origin(), t.destination()).second);
      DelaunayMesh::Triangle neighbor;
      DelaunayMesh::Segment segment;
      t.reverseEdge(neighbor);
      t.pivotSegment(segment);
      if (neighbor.apex()) {
        EXPECT_EQ(neighbor.origin(), t.destination());
        EXPECT_EQ(neighbor.destination(), t.origin());
        if (!segment.origin()) {
          // Zero is allowed: the four corners of a grid square lie on one circle, and either
          // diagonal is right.
          EXPECT_LE(
              DelaunayPredicates::incircle(t.origin(), t.destination(), t.apex(), neighbor.apex()),
              0);
        }
      }
      if (segment.origin()) {
        EXPECT_EQ(segment.origin(), t.destination());
        EXPECT_EQ(segment.destination(), t.origin());
      }
    }
  }
  EXPECT_EQ(numTriangles, mesh.numTriangles());
  return area;
}

// Builds the lower chain of the hull from left to right and, after reversing the points, the upper
// chain back. The cross products of consecutive corners add up to twice the enclosed area. For (0,
// 0), (1, 0), (0, 1) the first pass adds 0 and the second 1.
double hullArea(Points points) {
  auto const below = [](auto const& a, auto const& b) {
    return std::pair(a.x, a.y) < std::pair(b.x, b.y);
  };
  std::ranges::sort(points, below);
  double area = 0;
  for (int side = 0; side < 2; ++side) {
    Points hull;
    for (Vec2<double> const& p : points) {
      while (hull.size() > 1 && ccw(&hull[hull.size() - 2].x, &hull.back().x, &p.x) <= 0)
        hull.pop_back();
      hull.push_back(p);
    }
    for (std::size_t i = 1; i < hull.size(); ++i) {
      area += hull[i - 1].x * hull[i].y - hull[i - 1].y * hull[i].x;
    }
    std::ranges::reverse(points);
  }
  return area;
}

/// Returns true when pieces of segments connect two vertices on a straight line, apart from
/// rounding errors.
bool areJoined(DelaunayMesh& mesh, double* from, double* to) {
  std::multimap<double*, double*> pieces;
  for (auto it = mesh.segmentStart(); !it.stop(); ++it) {
    DelaunayMesh::Segment const piece = *it;
    pieces.emplace(piece.origin(), piece.destination());
    pieces.emplace(piece.destination(), piece.origin());
  }
  std::set<double*> reached = {from};
  std::vector<double*> ends = {from};
  while (!ends.empty() && !reached.contains(to)) {
    auto const [first, last] = pieces.equal_range(ends.back());
    ends.pop_back();
    for (auto it = first; it != last; ++it) {
      // Vertices made at crossings are rounded, so the doubled area they form with both ends may
      // differ slightly from zero.
      bool const isStraight = std::abs(ccw(from, to, it->second)) < 1e-12;
      if (isStraight && reached.insert(it->second).second) ends.push_back(it->second);
    }
  }
  return reached.contains(to);
}

std::set<std::array<unsigned int, 3>> triangles(DelaunayMesh& mesh) {
  std::set<std::array<unsigned int, 3>> result;
  for (auto it = mesh.triangleStart(); !it.stop(); ++it) {
    std::array<unsigned int, 3> t;
    mesh.getVertices(*it, t[0], t[1], t[2]);
    // A triangle may start at any corner. Turning the smallest index to the front makes the sets
    // comparable and keeps the direction: (4, 0, 1) becomes (0, 1, 4).
    std::rotate(t.begin(), std::ranges::min_element(t), t.end());
    result.insert(t);
  }
  return result;
}

// Uses raw generator output, which the C++ standard fixes, so every platform tests the same
// points. The results of standard distributions may differ between libraries.
struct Random {
  std::mt19937 generator{1};
  unsigned int below(unsigned int n) { return generator() % n; }
  double unit() { return generator() * 0x1p-32; }
};

TEST(DelaunayMesh, CoversTheHullOfItsPoints) {
  Random random;
  Points anywhere, grid, circle, cross;
  for (int i = 0; i < 5000; ++i) anywhere.emplace_back(random.unit(), random.unit());
  for (int i = 0; i < 900; ++i) grid.emplace_back(0.1 * (i % 30), 0.1 * (i / 30));
  for (int i = 0; i < 100; ++i) circle.emplace_back(3 + std::cos(i * 0.0628), std::sin(i * 0.0628));
  for (int i = -9; i < 10; ++i) cross.insert(cross.end(), {{i * 0.3, 0.0}, {0.0, i * 0.7}});
  DelaunayMesh mesh;
  for (Points const& points : {anywhere, grid, circle, cross, Points{{0, 0}, {1, 0}, {0, 1}}}) {
    fill(mesh, points);
    mesh.delaunay();
    EXPECT_NEAR(checkedArea(mesh), hullArea(points), 1e-10);
  }
  // Too few or collinear points give no triangles. The segment and the hole must not disturb that,
  // even where the segment names vertices that don't exist.
  for (Points const& points : {Points{}, Points{{0, 0}, {1, 0}}, Points{{0, 0}, {2, 2}, {1, 1}},
                               Points{{1, 1}, {1, 1}, {1, 1}, {1, 1}}}) {
    fill(mesh, points, {{0, 1}});
    mesh.addHole(1, 1);
    mesh.delaunay();
    EXPECT_EQ(mesh.numTriangles(), 0u);
    EXPECT_TRUE(mesh.triangleStart().stop());
  }
}

// Half of the rounds use points of a grid, where many points lie on one line. The other rounds use
// random points. In both, points are added that lie on segments, except for rounding errors.
TEST(DelaunayMesh, MakesEverySegmentAChainOfEdges) {
  Random random;
  DelaunayMesh mesh;
  for (int round = 0; round < 300; ++round) {
    Points points;
    Segments segments;
    for (int i = 0; i < 25; ++i) {
      // Multiples of 1/8 are exact in a double, so grid points in a row are exactly collinear.
      // With 36 places for 25 points, some usually coincide.
      points.emplace_back(round % 2 ? random.unit() : random.below(6) / 8.0,
                          round % 2 ? random.unit() : random.below(6) / 8.0);
    }
    for (int i = 0; i < 12; ++i) {
      Vec2<unsigned int> const segment(random.below(25), random.below(25));
      Vec2<double> const a = points[segment.x], b = points[segment.y];
      segments.push_back(segment);
      // points.size() is the index of the point pushed next, so the order of these two lines
      // matters.
      segments.emplace_back(random.below(25), points.size());
      points.push_back(a + (b - a) * random.unit());
    }
    fill(mesh, points, segments);
    mesh.delaunay();
    ASSERT_NEAR(checkedArea(mesh), hullArea(points), 1e-10) << round;

    // Duplicates are dropped, so the ends of segments are looked up by coordinates, which lead to
    // the kept vertex.
    std::map<std::pair<double, double>, double*> vertices;
    for (auto it = mesh.vertexStart(); !it.stop(); ++it) vertices[{(*it)[0], (*it)[1]}] = *it;
    for (Vec2<unsigned int> const& segment : segments) {
      Vec2<double> const &a = points[segment.x], &b = points[segment.y];
      ASSERT_TRUE(areJoined(mesh, vertices[{a.x, a.y}], vertices[{b.x, b.y}])) << round;
    }
  }
}

TEST(DelaunayMesh, FillsBothSidesOfALongSegmentWhereVerticesStickOut) {
  // Makes two combs, above and below a long segment. Their teeth nearly reach it.
  Points points = {{0, 0}, {1, 0}};
  Segments segments = {{0, 1}};
  // Odd teeth stand above, even ones below. Tooth 1 runs from (0.005, 0.0002) to (0.005, 1).
  for (unsigned int i = 1; i < 200; ++i) {
    double const side = i % 2 ? 1 : -1;
    segments.emplace_back(points.size(), points.size() + 1);
    points.insert(points.end(), {{i / 200.0, side * 1e-4 * (1 + i % 7)}, {i / 200.0, side}});
  }
  std::ranges::reverse(segments);
  DelaunayMesh mesh;
  fill(mesh, points, segments);
  mesh.delaunay();
  EXPECT_NEAR(checkedArea(mesh), hullArea(points), 1e-10);
  EXPECT_EQ(mesh.numSegments(), segments.size());
}

// The diagonals meet at (0.5, 0.5). The new vertex gets the first index after the input, 4, and
// splits each diagonal in two.
TEST(DelaunayMesh, AddsAVertexWhereSegmentsCross) {
  DelaunayMesh mesh;
  fill(mesh, {{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {{0, 2}, {1, 3}});
  mesh.delaunay();
  EXPECT_EQ(mesh.numVertices(), 5u);
  EXPECT_EQ(mesh.numSegments(), 4u);
  EXPECT_EQ(triangles(mesh),
            (std::set<std::array<unsigned int, 3>>{{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {0, 4, 3}}));
  EXPECT_EQ(mesh.getVertex(4)[0], 0.5);
  EXPECT_EQ(mesh.getVertex(4)[1], 0.5);
  EXPECT_EQ(mesh.getVertex(5), nullptr);
}

// Segment (0, 2) passes through vertex 1 and is split there. Its copies, the segment from a vertex
// to itself and the one with an index out of range add nothing.
TEST(DelaunayMesh, InsertsRepeatedSegmentsOnce) {
  DelaunayMesh mesh;
  fill(mesh, {{0, 0}, {1, 0}, {2, 0}, {1, 1}}, {{0, 2}, {2, 0}, {0, 2}, {3, 3}, {0, 99}});
  mesh.delaunay();
  EXPECT_EQ(mesh.numSegments(), 2u);
  for (auto it = mesh.segmentStart(); !it.stop(); ++it) {
    DelaunayMesh::Segment const piece = *it;
    EXPECT_TRUE(mesh.getVertexIdx(piece.origin()) == 1 ||
                mesh.getVertexIdx(piece.destination()) == 1);
  }
}

TEST(DelaunayMesh, DropsDuplicateVerticesAndVerticesThatAreNotNumbers) {
  DelaunayMesh mesh;
  fill(mesh, {{0, 0}, {NO_NUMBER, 1}, {1, 0}, {0, 0}, {0, 1}, {1, 1}, {1, 1}, {0.5, 0.1}});
  mesh.removeVertex(7);
  mesh.removeVertex(7);
  EXPECT_EQ(mesh.numVertices(), 7u);
  mesh.addSegment(3, 6);  // both vertices are duplicates of earlier ones
  // These two lead to the NaN point and the removed point, so only the diagonal added above
  // remains.
  mesh.addSegment(2, 1);
  mesh.addSegment(7, 4);
  mesh.delaunay();
  EXPECT_EQ(mesh.numVertices(), 4u);
  EXPECT_EQ(mesh.numSegments(), 1u);
  // The kept points (0, 0), (1, 0), (0, 1), (1, 1) are numbered 0 to 3 without gaps, while
  // getVertex still takes input indices: input 5 is number 3.
  EXPECT_EQ(triangles(mesh), (std::set<std::array<unsigned int, 3>>{{0, 1, 3}, {0, 3, 2}}));
  EXPECT_EQ(mesh.getVertexIdx(mesh.getVertex(5)), 3u);
}

TEST(DelaunayMesh, ClearsHolesAndWhatLiesOutside) {
  // A large square with a notch at the top, and a small square with a point in its centre.
  Points const points = {{0, 0}, {6, 0}, {6, 6}, {3, 5}, {0, 6},
                         {1, 1}, {3, 1}, {3, 3}, {1, 3}, {2, 2}};
  Segments const outline = {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 0}};
  Segments const square = {{5, 6}, {6, 7}, {7, 8}, {8, 5}};
  Segments both = outline;
  both.insert(both.end(), square.begin(), square.end());
  DelaunayMesh mesh;
  fill(mesh, points, both);
  mesh.delaunay();
  EXPECT_EQ(checkedArea(mesh), 2 * 36);

  fill(mesh, points, both);
  mesh.addHole(2.5, 2.2);
  mesh.addHole(2.5, 2.2);
  mesh.addHole(100, 100);
  mesh.delaunay();
  // Adding a hole also clears what the segments don't enclose. The notch has area 6 * 1 / 2 = 3
  // and the small square 4. The point (2, 2) vanishes with the square.
  EXPECT_EQ(checkedArea(mesh), 2 * (36 - 3 - 4));
  EXPECT_EQ(mesh.numVertices(), 9u);
  EXPECT_EQ(mesh.numSegments(), 9u);

  // the outline has no segments here, so all triangles outside the small square are removed
  fill(mesh, points, square);
  mesh.addHole(100, 100);
  // The centre lies on both diagonals, so the square has only one triangulation, and stretching
  // can't change what checkedArea sees.
  mesh.delaunay(3, 1);
  EXPECT_EQ(checkedArea(mesh), 2 * 4);
  EXPECT_EQ(mesh.numVertices(), 5u);

  fill(mesh, points);
  mesh.addHole(1, 1);
  mesh.delaunay();
  EXPECT_EQ(mesh.numTriangles(), 0u);
  EXPECT_EQ(mesh.numVertices(), 0u);
}

TEST(DelaunayMesh, StretchesThePlaneAndLeavesTheCoordinates) {
  // A rhombus is divided by its shorter diagonal. The stretching changes which diagonal is shorter.
  Points const points = {{-0.3, 0}, {0, -0.2}, {0.3, 0}, {0, 0.2}};
  // Unstretched, the diagonals are 0.6 along x and 0.4 along y, so 1 and 3 are joined. With x
  // scaled by 0.1 the first shrinks to 0.06, so 0 and 2 are joined.
  DelaunayMesh mesh;
  fill(mesh, points);
  mesh.delaunay();
  auto const plain = triangles(mesh);
  fill(mesh, points);
  mesh.delaunay(0.1, 1);
  EXPECT_EQ(plain, (std::set<std::array<unsigned int, 3>>{{0, 1, 3}, {1, 2, 3}}));
  EXPECT_EQ(triangles(mesh), (std::set<std::array<unsigned int, 3>>{{0, 1, 2}, {0, 2, 3}}));
  for (int i = 0; i < 4; ++i) EXPECT_EQ(mesh.getVertex(i)[0], points[i].x);
}

TEST(DelaunayMesh, IsTheSameInEveryUnitOfLength) {
  Random random;
  Points points;
  Segments segments;
  for (unsigned int i = 0; i < 200; ++i) points.emplace_back(random.unit(), random.unit());
  for (unsigned int i = 0; i < 50; ++i) segments.emplace_back(i, i + 1);
  DelaunayMesh mesh;
  fill(mesh, points, segments);
  mesh.delaunay();
  auto const expected = triangles(mesh);
  // Powers of two change only exponents, so the triangles must match exactly. A product of two
  // coordinates would overflow at 2^900 and vanish at 2^-900.
  for (double const unit : {0x1p-900, 0x1p-30, 0x1p900}) {
    Points scaled = points;
    for (Vec2<double>& point : scaled) point *= unit;
    fill(mesh, scaled, segments);
    mesh.delaunay();
    EXPECT_EQ(triangles(mesh), expected);
  }
}

TEST(DelaunayMesh, EdgesAroundAVertexCanBeVisitedInBothDirections) {
  DelaunayMesh mesh;
  fill(mesh, {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0.5, 0.4}});
  mesh.delaunay();
  // Vertex 4 lies inside the square and touches four triangles, so four turns lead back to the
  // start.
  DelaunayMesh::Triangle t = *mesh.triangleStart();
  while (mesh.getVertexIdx(t.origin()) != 4) t.nextEdge();
  DelaunayMesh::Triangle rotated = t;
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(rotated.origin(), t.origin());
    DelaunayMesh::Triangle back;
    rotated.rotateOrgCCW();
    rotated.rotateOrgCW(back);
    // `back` undoes the latest turn, so it is the starting edge in the first round alone.
    EXPECT_EQ(back.destination() == t.destination(), i == 0);
    EXPECT_EQ(DelaunayMesh::Triangle(rotated.encode()), rotated);
  }
  EXPECT_EQ(rotated, t);
}

}  // namespace
