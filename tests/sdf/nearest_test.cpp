// The distance to a mesh and to a set of bars, against trying all of them.

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "shapekernel/sdf/nearest_bar.h"
#include "shapekernel/sdf/nearest_triangle.h"
#include "tests/sdf/solids.h"

namespace {

using Point = Vec3<double>;

constexpr float UNLIMITED = std::numeric_limits<float>::max();

/// By projection onto the plane, and onto the edges where that misses the triangle.
double distanceToTriangle(Point const& p, std::array<Point, 3> const& t) {
  auto const toSegment = [&](Point const& a, Point const& b) {
    double const length = (b - a).squaredLength();
    double const s = length > 0 ? std::clamp((p - a).dot(b - a) / length, 0., 1.) : 0;
    return (a + (b - a) * s - p).length();
  };
  double nearest = std::min({toSegment(t[0], t[1]), toSegment(t[1], t[2]), toSegment(t[2], t[0])});
  Point const normal = (t[1] - t[0]).cross(t[2] - t[0]);
  if (normal.length() == 0) return nearest;
  Point const foot = p - normal * (normal.dot(p - t[0]) / normal.squaredLength());
  for (int i = 0; i < 3; ++i) {
    Point const &a = t[i], &b = t[(i + 1) % 3];
    if ((b - a).cross(foot - a).dot(normal) < 0) return nearest;
  }
  return std::min(nearest, (foot - p).length());
}

/// A search with all that it needs.
struct Search {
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
  std::minstd_rand random;
  auto const somewhere = [&](float size) {
    std::uniform_real_distribution<float> coordinate(-size, size);
    return Vec3<float>(coordinate(random), coordinate(random), coordinate(random));
  };
  for (float const unit : {1e-4f, 1.f, 1e5f}) {
    std::vector<Corners> soup;
    for (int i = 0; i < 300; ++i) {
      Vec3<float> const at = somewhere(10 * unit);
      float const size = i % 10 ? unit : 10 * unit;
      soup.push_back({at, at + somewhere(size), at + somewhere(size)});
    }
    Search const search(soup);
    NearestTriangle::Neighborhood neighborhood;
    for (int i = 0; i < 500; ++i) {
      Vec3<float> const place = somewhere(15 * unit);
      double expected = UNLIMITED;
      for (Corners const& t : soup) {
        expected = std::min(
            expected, distanceToTriangle(Point(place), {Point(t[0]), Point(t[1]), Point(t[2])}));
      }
      auto const hit = search.nearest.find(place, UNLIMITED);
      ASSERT_TRUE(hit);
      EXPECT_NEAR(hit.distance(), expected, 1e-4 * unit);
      EXPECT_FALSE(search.nearest.find(place, hit.squaredDistance)) << "only what is nearer";

      // From wherever the last search has left off, with few triangles around or with many.
      if (i == 0) neighborhood.nearest = 0;
      float const radius = unit * static_cast<float>(i % 5);
      unsigned int const guesses[] = {neighborhood.nearest, 7};
      search.nearest.prepare(neighborhood, {place, place + Vec3<float>(radius, radius, radius)},
                             guesses);
      auto const sameHit = search.nearest.find(place, UNLIMITED, neighborhood);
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
      // Long edges of any angle, and more triangles on one side of a corner than on the other.
      Search const wedge(wedgeOf(size * unit));
      for (int i = 0; i < 2000; ++i) {
        Vec3<float> const p(coordinate(random), coordinate(random), coordinate(random));
        float const distance = wedge.signedDistance(p * unit);
        if (std::abs(distance) < 1e-5f * unit) continue;
        EXPECT_EQ(distance < 0, isInWedge(p, size)) << p << " of " << size;
      }
    }
  }
}

TEST(NearestTriangle, IsFoundAmongTrianglesWithoutArea) {
  Search const search({{{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}},
                       {{{5, 5, 5}, {5, 5, 5}, {5, 5, 5}}},
                       {{{0, 0, 9}, {1, 0, 9}, {0, 1, 9}}}});
  EXPECT_FLOAT_EQ(search.signedDistance({1.5f, 2, 0}), 2);
  EXPECT_FLOAT_EQ(search.signedDistance({5, 7, 5}), 2);
  EXPECT_FLOAT_EQ(search.signedDistance({0.2f, 0.2f, 8}), -1);
  EXPECT_FALSE(Search({}).nearest.find({}, UNLIMITED));
}

TEST(NearestBar, IsTheNearestOfAll) {
  std::minstd_rand random;
  std::uniform_real_distribution<float> coordinate(-10, 10), radius(0.1f, 1);
  auto const place = [&] {
    return Vec3<float>(coordinate(random), coordinate(random), coordinate(random));
  };
  for (bool const areCones : {false, true}) {
    std::vector<NearestBar::Bar> bars;
    for (int i = 0; i < 200; ++i) {
      Vec3<float> const start = place();
      bars.push_back({start, start + place() * 0.2f, radius(random), radius(random)});
    }
    bars[3].end = bars[3].start;
    bars[4].endRadius = 20 * bars[4].startRadius;
    bars[5].startRadius = std::numeric_limits<float>::quiet_NaN();
    NearestBar const nearest(bars, areCones);
    unsigned int guess = 0xFFFFFFFF;
    for (int i = 0; i < 1000; ++i) {
      Vec3<float> const p = place();
      double expected = UNLIMITED;
      for (auto const& bar : bars) {
        Point const a(bar.start), axis = Point(bar.end) - a, q = Point(p) - a;
        double const length = axis.length(), r = bar.startRadius;
        double const growth = areCones && length > 0 ? bar.endRadius - r : 0;
        double const t = length > 0 ? std::clamp(q.dot(axis) / length / length, 0., 1.) : 0;
        double distance = (q - axis * t).length() - r - t * growth;
        if (t > 0 && t < 1) distance *= length / std::hypot(length, growth);
        if (distance < expected) expected = distance;
      }
      auto const hit = nearest.find(p, guess);
      EXPECT_NEAR(hit.distance, expected, 1e-4);
      guess = hit.bar;
    }
  }
  EXPECT_EQ(NearestBar({}, true).find({}).distance, UNLIMITED);
}
