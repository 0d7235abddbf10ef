// Compares the distances to meshes and to sets of bars with those found by measuring every triangle
// or bar.

#include <gtest/gtest.h>

#include <limits>
#include <numeric>
#include <random>
#include <set>

#include "shapekernel/sdf/edge_graph_distance_field.h"
#include "shapekernel/sdf/mesh_distance_field.h"
#include "tests/sdf/solids.h"

namespace {

using Point = Vec3<double>;

// The largest finite float. It serves as the limit of a search that may find anything, and a
// search among no bars reports it as its distance.
constexpr float UNLIMITED = std::numeric_limits<float>::max();

/// Returns the distance from p to the triangle t: the distance to its plane if the projection of p
/// lies in the triangle, otherwise the distance to the nearest edge.
double distanceToTriangle(Point const& p, std::array<Point, 3> const& t) {
  auto const toSegment = [&](Point const& a, Point const& b) {
    double const length = (b - a).squaredLength();
    // Despite its name, `length` is a squared length, so s is the position along the segment as a
    // fraction, kept between 0 and 1. For a segment of length 2 and a point 3 along it, 6 / 4 =
    // 1.5 becomes 1, the far end. Equal ends give 0 instead of a division by zero.
    double const s = length > 0 ? std::clamp((p - a).dot(b - a) / length, 0., 1.) : 0;
    return (a + (b - a) * s - p).length();
  };
  // The edges are measured first because their distance is the answer in both early returns: for a
  // triangle without area, which has no normal, and for a foot outside the triangle.
  double nearest = std::min({toSegment(t[0], t[1]), toSegment(t[1], t[2]), toSegment(t[2], t[0])});
  Point const normal = (t[1] - t[0]).cross(t[2] - t[0]);
  if (normal.length() == 0) return nearest;
  // The normal does not have unit length, hence the division by its squared length. With the
  // normal (0, 0, 4) and p at height 3, the factor is 12 / 16 = 0.75, and 0.75 * 4 gives back the
  // height 3.
  Point const foot = p - normal * (normal.dot(p - t[0]) / normal.squaredLength());
  for (int i = 0; i < 3; ++i) {
    Point const &a = t[i], &b = t[(i + 1) % 3];
    // A negative value means that the foot lies beyond this edge, seen along the normal. A foot
    // exactly on the edge gives 0 and still counts as inside.
    if ((b - a).cross(foot - a).dot(normal) < 0) return nearest;
  }
  return std::min(nearest, (foot - p).length());
}

/// A NearestTriangle with the mesh and the thread pool that it needs.
struct Search {
  // The order of the members matters: they are initialized in the order of declaration, and the
  // initializer of `nearest` uses both the mesh and the pool.
  std::shared_ptr<RawMesh> mesh;
  ThreadPoolDebug pool;
  NearestTriangle nearest;

  explicit Search(std::vector<Corners> const& triangles)
      : mesh(weldedMesh(triangles)),
        pool(1, 250, nullptr),
        nearest(mesh, NearestTriangle::hierarchyOf(*mesh, pool), pool) {}

  float signedDistance(Vec3<float> const& p) const {
    return nearest.signedDistance(p, nearest.find(p, UNLIMITED));
  }
};

}  // namespace

TEST(NearestTriangle, IsTheNearestOfAll) {
  // The generator has its default seed, so a failure can be repeated by running the same build
  // again.
  std::minstd_rand random;
  auto const somewhere = [&](float size) {
    std::uniform_real_distribution<float> coordinate(-size, size);
    return Vec3<float>(coordinate(random), coordinate(random), coordinate(random));
  };
  // All lengths below, including the tolerance, are multiples of the unit, so the same relative
  // accuracy is demanded of tiny and of huge coordinates.
  for (float const unit : {1e-4f, 1.f, 1e5f}) {
    std::vector<Corners> soup;
    for (int i = 0; i < 300; ++i) {
      Vec3<float> const at = somewhere(10 * unit);
      // Every tenth triangle is ten times as large. Multiples of 10 are also multiples of 5, so
      // the large triangles are among the thin ones: their third corner differs from the second by
      // at most a tenth of a unit along each axis.
      float const size = i % 10 ? unit : 10 * unit;
      Vec3<float> const next = at + somewhere(size);
      // Some triangles are long and thin, and some have all corners on a line, apart from rounding
      // errors.
      soup.push_back({at, next,
                      i % 5 == 0   ? next + somewhere(0.01f * size)
                      : i % 5 == 1 ? (at + next) * 0.5f
                                   : at + somewhere(size)});
    }
    Search const search(soup);
    // Lives outside the loop because its `nearest` is a guess for the following position.
    NearestTriangle::Neighborhood neighborhood;
    for (int i = 0; i < 500; ++i) {
      // Uses random positions, every second one near a triangle.
      Corners const& near = soup[i % soup.size()];
      // The weights 0.7 and 0.3 give a point on the first edge of the triangle. The offset is at
      // most half a unit along each axis, so these positions are less than 0.9 units away from a
      // triangle.
      Vec3<float> const position =
          i % 2 ? somewhere(15 * unit) : (near[0] * 0.7f + near[1] * 0.3f) + somewhere(0.5f * unit);
      double expected = UNLIMITED;
      for (Corners const& t : soup) {
        // The expected distance is computed in double precision, which keeps its own rounding
        // errors far below the tolerance.
        expected = std::min(
            expected, distanceToTriangle(Point(position), {Point(t[0]), Point(t[1]), Point(t[2])}));
      }
      auto const hit = search.nearest.find(position, UNLIMITED);
      ASSERT_TRUE(hit);
      EXPECT_NEAR(hit.distance(), expected, 1e-4 * unit);
      // The limit is a squared distance and is exclusive: with the squared distance of the nearest
      // triangle as the limit, even that triangle must not be found.
      EXPECT_FALSE(search.nearest.find(position, hit.squaredDistance)) << "only what is nearer";

      // A search that starts from the last result must find the same triangle, whether few or many
      // triangles are near.
      if (i == 0) neighborhood.nearest = 0;
      // The radius runs from 0 to 4 units. With 0, the box passed to prepare() shrinks to the
      // position itself.
      float const radius = unit * static_cast<float>(i % 5);
      // One guess comes from the neighborhood and is often good, the other has nothing to do with
      // the position. Both must be indices of triangles, hence the remainder by 300, the size of
      // the soup.
      unsigned int const guesses[] = {neighborhood.nearest, static_cast<unsigned int>(i) % 300};
      search.nearest.prepare(neighborhood,
                             {position, position + Vec3<float>(radius, radius, radius)}, guesses);
      auto const sameHit = search.nearest.find(position, UNLIMITED, neighborhood);
      // Compares exactly, without a tolerance: guesses and preparation may change how the triangle
      // is found, but not a single bit of the result.
      EXPECT_EQ(sameHit.triangle, hit.triangle);
      EXPECT_EQ(sameHit.squaredDistance, hit.squaredDistance);
    }
  }
}

TEST(NearestTriangle, TellsTheInsideOfAnyClosedSolid) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-2, 2);
  for (float const unit : {1e-4f, 1.f, 1e4f}) {
    for (Vec3<float> const& size : {Vec3<float>(1, 1, 1), {1, 0.05f, 1}, {0.1f, 0.1f, 1}}) {
      // The wedges have long edges at various angles, and fans with more triangles on one side of a
      // corner than on the other.
      auto const triangles = wedgeOf(size * unit);
      // The same solid in five forms: plainly connected, with every triangle twice, with corners
      // in the middle of a neighbour's edge, with those gaps closed by triangles without area, and
      // with tiny folds there. The expected inside is the same for all of them.
      for (auto const& joined : {triangles, doubled(triangles), cutApart(triangles),
                                 filled(triangles, 0), filled(triangles, 1e-5f)}) {
        Search const wedge(joined);
        for (int i = 0; i < 2000; ++i) {
          Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
          float const distance = wedge.signedDistance(p * unit);
          // So close to the surface, rounding errors decide on which side a position lies, so the
          // sign is not compared. The other tests with random positions and signs leave out such
          // positions too, except the one that goes step by step.
          if (std::abs(distance) < 1e-5f * unit) continue;
          EXPECT_EQ(distance < 0, isInWedge(p, size)) << p << " of " << size;
        }
      }
    }
  }
}

TEST(NearestTriangle, IgnoresWallsInsideASolid) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-1, 3);
  Vec3<float> const size(1, 2, 1.5f);
  auto const half = wedgeOf(size);
  std::vector<Corners> otherHalf;
  // Subtracting from `size` mirrors the wedge through the centre of the box and so turns its
  // triangles inside out. Exchanging b and c makes them face outward again. Together the halves
  // fill the box, with the diagonal wall present twice, facing both ways.
  for (auto const& [a, b, c] : half) otherHalf.push_back({size - a, size - c, size - b});
  for (auto const& other : {otherHalf, cutApart(otherHalf)}) {
    Search const box(joined(half, other));
    for (int i = 0; i < 2000; ++i) {
      Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
      float const distance = box.signedDistance(p);
      if (std::abs(distance) < 1e-5f) continue;
      EXPECT_EQ(distance < 0, BoundingBox<Vec3<float>>({}, size).contains(p)) << p;
    }
  }
}

TEST(NearestTriangle, IsInsideAnyOfSolidsThatRunThroughEachOther) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-1, 3);
  Vec3<float> const size(2, 2, 2), along(0.5f, 0.3f, -0.6f);
  std::vector<Corners> moved, cavity;
  for (auto const& [a, b, c] : wedgeOf(size)) {
    moved.push_back({a + along, b + along, c + along});
    Vec3<float> const within(0.2f, 0.2f, 0.2f);
    // Exchanging b and c makes the walls face into the small wedge, which turns it into a cavity.
    cavity.push_back({a * 0.25f + within, c * 0.25f + within, b * 0.25f + within});
  }
  Search const both(joined(joined(wedgeOf(size), moved), cavity));
  for (int i = 0; i < 4000; ++i) {
    Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
    float const distance = both.signedDistance(p);
    if (std::abs(distance) < 1e-5f) continue;
    bool const isInCavity = isInWedge(p - Vec3<float>(0.2f, 0.2f, 0.2f), size * 0.25f);
    // The moved solid also fills the part of the cavity that it reaches. For example, (0.52, 0.32,
    // 0.4) is in the cavity, but also in the moved wedge, at (0.02, 0.02, 1) from its corner, so
    // it counts as inside.
    EXPECT_EQ(distance < 0, isInWedge(p - along, size) || (isInWedge(p, size) && !isInCavity)) << p;
  }
}

TEST(NearestTriangle, IsOutsideInACavityWhoseWallASolidTouches) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-1, 9);
  Vec3<float> const size(8, 8, 8), cavitySize(4, 4, 4), cavityAt(1, 1, 1);
  std::vector<Corners> hollow = wedgeOf(size);
  for (auto const& [a, b, c] : wedgeOf(cavitySize)) {
    hollow.push_back({a + cavityAt, c + cavityAt, b + cavityAt});
  }
  // Both solids end at z = 1, the floor of the cavity, and come from below: -2 + 3 = 1 and -3 + 4
  // = 1. The smaller one shares just the corner (1, 1, 1) with the cavity, the larger one the
  // whole outline of the floor. Shared corners have exactly equal coordinates, so weldedMesh()
  // makes them one point.
  struct {
    Vec3<float> size, at;
    char const* shares;
  } const solids[] = {{{2, 2, 3}, {1, 1, -2}, "a corner"}, {{4, 4, 4}, {1, 1, -3}, "edges"}};
  for (auto const& solid : solids) {
    std::vector<Corners> triangles = hollow;
    for (auto const& [a, b, c] : wedgeOf(solid.size)) {
      triangles.push_back({a + solid.at, b + solid.at, c + solid.at});
    }
    Search const both(triangles);
    for (int i = 0; i < 4000; ++i) {
      Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
      float const distance = both.signedDistance(p);
      if (std::abs(distance) < 1e-5f) continue;
      bool const isInHollow = isInWedge(p, size) && !isInWedge(p - cavityAt, cavitySize);
      EXPECT_EQ(distance < 0, isInHollow || isInWedge(p - solid.at, solid.size))
          << p << ", sharing " << solid.shares;
    }
  }
}

TEST(NearestTriangle, IsInsideSlantingRodsThatRunThroughEachOther) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-0.02f, 0.05f), alongRod(-0.1f, 1.1f);
  Vec3<float> const size(0.05f, 0.05f, 1);
  // Both rods are inclined, in opposite directions.
  auto const fromUpright = [](Vec3<float> const& p, float slant) {
    return Vec3<float>(p.x + slant * (p.z - 0.5f), p.y + slant * (p.z - 0.5f), p.z);
  };
  std::vector<Corners> rods;
  for (float const slant : {1.f, -1.f}) {
    for (auto const& [a, b, c] : wedgeOf(size)) {
      rods.push_back({fromUpright(a, slant), fromUpright(b, slant), fromUpright(c, slant)});
    }
  }
  Search const both(rods);
  for (int i = 0; i < 4000; ++i) {
    // Half of the positions are spread along the rod and beyond its ends, the others are near the
    // crossing.
    float const z = i % 2 ? alongRod(random) : 0.5f + coordinate(random);
    Vec3<float> const p = fromUpright({coordinate(random), coordinate(random), z}, 1);
    float const distance = both.signedDistance(p);
    if (std::abs(distance) < 1e-5f) continue;
    // Each rod is made upright again by the slant opposite to its own, after which the plain wedge
    // test applies.
    EXPECT_EQ(distance < 0,
              isInWedge(fromUpright(p, -1), size) || isInWedge(fromUpright(p, 1), size))
        << p;
  }
}

TEST(NearestTriangle, TellsTheInsideOfASolidWhateverIsBesideIt) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-2, 2);
  Vec3<float> const size(1, 0.2f, 1);
  // A single triangle far below the solid, which encloses nothing.
  std::vector<Corners> const ground = {{{{-90, -90, -9}, {90, -90, -9}, {0, 90, -9}}}};
  std::vector<Corners> turnedInsideOut;
  for (auto const& [a, b, c] : wedgeOf({9, 9, 9})) {
    Vec3<float> const beside(9, 0, 0);
    turnedInsideOut.push_back({a + beside, c + beside, b + beside});
  }
  for (auto const& neighbor : {ground, turnedInsideOut}) {
    for (auto const& solid : {doubled(wedgeOf(size)), cutApart(wedgeOf(size))}) {
      Search const both(joined(solid, neighbor));
      for (int i = 0; i < 2000; ++i) {
        // The positions are at most 3.5 away from the solid but at least 7 from either neighbour.
        // The nearest triangle is therefore one of the solid's, and the neighbour must not affect
        // the sign.
        Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
        float const distance = both.signedDistance(p);
        if (std::abs(distance) < 1e-5f) continue;
        EXPECT_EQ(distance < 0, isInWedge(p, size)) << p;
      }
    }
  }
}

TEST(NearestTriangle, FindsNoInsideWhereTheWallsOfASolidCoincide) {
  Corners const front = {{{0, 0, 0}, {2, 0, 0}, {0, 2, 0}}};
  // Both triangles have the same corners in opposite order, so there is no volume between them.
  // The positions lie over the face, beyond the edges and beyond a corner, and must all be
  // outside.
  Search const plate({front, {front[0], front[2], front[1]}});
  for (Vec3<float> const& p : {Vec3<float>(0.5f, 0.5f, 1),
                               {0.5f, 0.5f, -1},
                               {1, -1, 1},
                               {3, 3, -1},
                               {-1, -1, 1},
                               {-1, -1, -1}}) {
    EXPECT_GT(plate.signedDistance(p), 0) << p;
  }
}

TEST(NearestTriangle, BeyondTheEndOfASurfaceItsPlaneDeterminesTheSign) {
  Search const sheet({{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}}, {{{1, 0, 0}, {1, 1, 0}, {0, 1, 0}}}});
  // The sheet covers x from 0 to 1 and faces up. Of the three positions, only 0.3 lies over it.
  for (float const x : {-2.f, 0.3f, 5.f}) {
    EXPECT_GT(sheet.signedDistance({x, 0.2f, 0.5f}), 0);
    EXPECT_LT(sheet.signedDistance({x, 0.2f, -0.5f}), 0);
  }
}

TEST(NearestTriangle, IsTheSameWhenFoundStepByStep) {
  using Mesh = ComputeSignedDistanceFieldOfTriangleMesh;
  auto const mesh = weldedMesh(wedgeOf({1, 1, 1}));
  ThreadPoolDebug pool(1, 250, nullptr);
  Mesh::ComputeSDFThreadData data{
      NearestTriangle(mesh, NearestTriangle::hierarchyOf(*mesh, pool), pool)};
  // `all` names every triangle, so getClosestPoint() has to compare them all and gives the
  // distance that the search with fewer candidates must match.
  std::vector<unsigned int> all(mesh->numTriangles()), candidates;
  std::iota(all.begin(), all.end(), 0u);

  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-1, 2);
  std::set<int> kinds;
  for (int i = 0; i < 1000; ++i) {
    Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
    // Has to be reset for each position, because the end of the loop lowers it.
    data.limit = UNLIMITED;
    float distance, expected, toNearest = UNLIMITED, planeDistance;
    Vec3<float> toClosest;
    ASSERT_TRUE(Mesh::getClosestPoint(expected, all, p, &data));
    Mesh::getClosestTriangles(candidates, p, &data);
    ASSERT_TRUE(Mesh::getClosestPointDirection(distance, candidates, p, &data));
    EXPECT_FLOAT_EQ(std::abs(distance), expected);
    EXPECT_EQ(distance < 0, isInWedge(p, {1, 1, 1}));

    // Checks that the nearest point lies on the corner or edge that the code names.
    auto const triangle = data.triangleData(candidates.front());
    // A positive code is the index of a point plus 1, a negative one is minus the index of an
    // edge, minus 1, and 0 stands for the interior. The 1 keeps index 0 distinct from the
    // interior.
    int const code = Mesh::distToTriangle(toClosest, toNearest, planeDistance, p, triangle);
    Vec3<float> const foot = p + toClosest;
    auto const pointOf = [&](unsigned int corner) {
      return mesh->point(mesh->triangle(corner / 3)[corner % 3]);
    };
    if (code > 0) {
      EXPECT_LT((mesh->point(unsigned(code - 1)) - foot).length(), 1e-6f);
    }
    if (code < 0) {
      // Edges are numbered by their first corner, three per triangle. Code -6 means edge 5, the
      // last of triangle 1, which leads back to corner 3. Edge 4 leads to corner 5.
      unsigned int const edge = unsigned(-code - 1), next = edge % 3 == 2 ? edge - 2 : edge + 1;
      Vec3<float> const a = pointOf(edge), b = pointOf(next);
      // A point lies on the segment exactly if its distances to both ends add up to the length.
      EXPECT_NEAR((a - foot).length() + (b - foot).length(), (a - b).length(), 1e-5f);
    }
    kinds.insert(code > 0 ? 1 : code < 0 ? -1 : 0);

    // With a limit just below the true distance, nothing may be found, and the distance returned
    // is the limit itself.
    data.limit = 0.999f * expected;
    Mesh::getClosestTriangles(candidates, p, &data);
    EXPECT_FALSE(Mesh::getClosestPoint(distance, candidates, p, &data)) << "only what is nearer";
    EXPECT_EQ(distance, data.limit);
  }
  // Makes sure that corners, edges and interiors all occurred, so that none of the checks above
  // was skipped throughout.
  EXPECT_EQ(kinds.size(), 3u);
}

TEST(NearestTriangle, IsFoundAmongTrianglesWithoutArea) {
  // The first triangle is a line and the second a single point. Both must still be found, with a
  // positive distance. The third faces up, so a position below it has a negative distance.
  Search const search({{{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}},
                       {{{5, 5, 5}, {5, 5, 5}, {5, 5, 5}}},
                       {{{0, 0, 9}, {1, 0, 9}, {0, 1, 9}}}});
  EXPECT_FLOAT_EQ(search.signedDistance({1.5f, 2, 0}), 2);
  EXPECT_FLOAT_EQ(search.signedDistance({5, 7, 5}), 2);
  EXPECT_FLOAT_EQ(search.signedDistance({0.2f, 0.2f, 8}), -1);
  EXPECT_FALSE(Search({}).nearest.find({}, UNLIMITED));
}

TEST(NearestBar, IsTheNearestOfAll) {
  constexpr float NO_NUMBER = std::numeric_limits<float>::quiet_NaN();
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-10, 10), radius(0.1f, 1);
  auto const position = [&] {
    return Vec3<float>(coordinate(random), coordinate(random), coordinate(random));
  };
  auto const expectedDistance = [](Bar const& bar, bool isCone, Vec3<float> const& p) {
    Point const a(bar.nodeA), axis = Point(bar.nodeB) - a, q = Point(p) - a;
    double const length = axis.length(), r = bar.radiusA;
    double const growth = isCone && length > 0 ? bar.radiusB - r : 0;
    double const t = length > 0 ? std::clamp(q.dot(axis) / length / length, 0., 1.) : 0;
    double const distance = (q - axis * t).length() - r - t * growth;
    // Up to here the distance is measured at right angles to the axis. Beside a cone, the shortest
    // way is at right angles to the slanting side, which is shorter by length / hypot(length,
    // growth): 4 / 5 for a length of 4 and a growth of 3. Beyond the ends, the bar is round and
    // needs no such factor.
    return t > 0 && t < 1 ? distance * length / std::hypot(length, growth) : distance;
  };
  for (bool const areCones : {false, true}) {
    BarSet bars;
    for (int i = 0; i < 200; ++i) {
      // Bar 3 has no length and acts as a ball. Bar 4 widens to 20 times its first radius, and bar
      // 5 has a radius that is not a number and must never be the nearest.
      Vec3<float> const start = position(), end = i == 3 ? start : start + position() * 0.2f;
      float const r = radius(random);
      bars.add({start, i == 5 ? NO_NUMBER : r, end, i == 4 ? 20 * r : radius(random)});
    }
    using EdgeGraph = ComputeSignedDistanceFieldOfSolidEdgeGraph;
    EdgeGraph::ComputeSDFThreadData const data{NearestBar(bars, areCones ? 0.f : 100.f)};
    // Not the index of any bar, so the first search starts without a useful guess. Later ones
    // start from the last result.
    unsigned int guess = 0xFFFFFFFF;
    std::size_t numCandidates = 0;
    for (int i = 0; i < 1000; ++i) {
      Vec3<float> const p = position();
      double toCone = UNLIMITED, toCylinder = UNLIMITED;
      for (Bar const& bar : bars.bars) {
        if (std::isnan(bar.radiusA)) continue;
        toCone = std::min(toCone, expectedDistance(bar, true, p));
        toCylinder = std::min(toCylinder, expectedDistance(bar, false, p));
      }
      auto const hit = data.nearest.find(p, guess);
      EXPECT_NEAR(hit.distance, areCones ? toCone : toCylinder, 1e-4);
      guess = hit.bar;

      std::vector<unsigned int> candidates;
      // One list of candidates serves both shapes below, so it must contain the nearest bar for
      // cones as well as for cylinders.
      EdgeGraph::getClosestBars(candidates, p, &data);
      float distance;
      EXPECT_TRUE(EdgeGraph::getClosestPointCones(distance, candidates, p, &data));
      EXPECT_NEAR(distance, toCone, 1e-4);
      EXPECT_TRUE(EdgeGraph::getClosestPointCylinders(distance, candidates, p, &data));
      EXPECT_NEAR(distance, toCylinder, 1e-4);
      numCandidates += candidates.size();
    }
    EXPECT_LT(numCandidates, 1000 * 100u) << "most bars are left out";
  }
  EXPECT_EQ(NearestBar({}, 0).find({}).distance, UNLIMITED);
}
