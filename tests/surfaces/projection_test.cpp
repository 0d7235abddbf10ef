#include <gtest/gtest.h>

#include <limits>
#include <random>
#include <thread>

#include "shapes.h"

using namespace pxg::geometry;

namespace {

using Surface = NURBSSurface;
using Vec = Vec3<double>;
using Uv = Vec2<double>;
using DomainCurve = Surface::DomainCurve;
using Matrix = pxg::math::Mat4<double>;

constexpr double MOST = std::numeric_limits<double>::max();

class Random {
 public:
  double between(double a, double b) { return a + (b - a) * double(m_random()) / 4294967296.0; }
  Uv in(Surface const& s) {
    Uv const u = s.domainRangeU(), v = s.domainRangeV();
    return {between(u.x, u.y), between(v.x, v.y)};
  }
  /// Returns a random point whose coordinates differ from those of p by at most d.
  Vec near(Vec const& p, double d) {
    // Separate statements, so that every compiler uses the random numbers in the same order.
    Vec offset;
    for (int c : {2, 1, 0}) offset[c] = between(-d, d);
    return p + offset;
  }

 private:
  std::mt19937 m_random{5};
};

Vec at(Surface const& surface, Uv const& uv) {
  Vec point;
  surface.eval(point, uv);
  return point;
}

struct Found {
  Uv uv;
  Vec point;
};
Found find(Surface const& s, Vec const& queryPoint, double tolerance = 0.01) {
  Found found;
  s.findParameter(found.uv, found.point, queryPoint, 1e-9, tolerance, false, -MOST, MOST, -MOST,
                  MOST, false);
  EXPECT_LE((at(s, found.uv) - found.point).length(), 1e-14 * (1 + found.point.length()));
  return found;
}

/// Returns the distance to the nearest of many points.
template <typename PointAt>
double denseSearch(Vec const& queryPoint, int count, PointAt pointAt) {
  double nearest = MOST;
  for (int i = 0; i <= count; ++i) {
    nearest = std::min(nearest, (pointAt(double(i) / count) - queryPoint).squaredLength());
  }
  return std::sqrt(nearest);
}

Surface makeTorus() { return Surface::createTorus({}, {5, 0, 0}, {0, 1, 0}, {0, 0, 2}, 0); }

/// Creates a surface of nearly flat quadrilaterals with a crease along every inner knot.
Surface makeFolded() {
  Knots const knots{{0, 1, 2, 3}, {2, 1, 1, 2}};
  Surface sheet = makeSheet(1, knots, 1, knots, false);
  for (int i = 0; i < 16; ++i) {
    Vec const p = sheet.point(i / 4, i % 4);
    sheet.setPoint(i / 4, i % 4, {p.x, p.y, 0.3 * p.z}, 1);
  }
  return sheet;
}

/// Applies a matrix to all control points of a surface.
Surface transformed(Surface surface, Matrix const& matrix) {
  for (int j = 0; j < surface.numPointsV(); ++j) {
    for (int i = 0; i < surface.numPointsU(); ++i) {
      double const weight = surface.weights()[i + j * surface.numPointsU()];
      surface.setPoint(i, j, matrix.multAffineMatPoint(surface.point(i, j)), weight);
    }
  }
  return surface;
}

/// Skews a cylinder around z so strongly that its side lies nearly in the plane of its circles.
Matrix const OBLIQUE({1, 0, 0}, {0, 1, 0}, {10, 3, 1}, false);

Surface makeCylinder() { return Surface::createCone({}, {1, 0, 0}, {0, 1, 0}, 5, 5, 0, 0, 10); }

}  // namespace

TEST(ClosestPointOnASurface, HasTheDistanceOfBallAndTorus) {
  Random random;
  Surface closed = makeTorus();  // closed, but not marked as periodic
  closed.setPeriodicU(false);
  closed.setPeriodicV(false);
  for (int features : {0, 0x102}) {
    Surface const ball = makeBall(2), torus = makeTorus();
    for (Surface const* s : {&ball, &torus, &std::as_const(closed)}) s->enableEvaluation(features);
    for (int i = 0; i < 200; ++i) {
      Vec const queryPoint = random.near({}, 8);
      EXPECT_NEAR((find(ball, queryPoint).point - queryPoint).length(),
                  std::abs(queryPoint.length() - 2), 1e-9);
      double const distance =
          std::abs(std::hypot(std::hypot(queryPoint.x, queryPoint.y) - 5, queryPoint.z) - 2);
      EXPECT_NEAR((find(torus, queryPoint).point - queryPoint).length(), distance, 1e-9);
      EXPECT_NEAR((find(closed, queryPoint).point - queryPoint).length(), distance, 1e-9);
    }
  }
}

TEST(ClosestPointOnASurface, ReachesPolesAndTips) {
  EXPECT_LE((find(makeBall(2), {0, 0, 5}).point - Vec(0, 0, 2)).length(), 1e-9);
  Surface const cone = Surface::createCone({}, {1, 0, 0}, {0, 1, 0}, 0, 0, 1, 0, 3);
  EXPECT_LE(find(cone, {0, 0, -1}).point.length(), 1e-9);
}

TEST(ClosestPointOnASurface, IsNoFartherThanADenseSearchFinds) {
  Random random;
  Array<Surface> surfaces = variedSheets();
  surfaces.pop_back();  // removes the torn surface, because the search doesn't work across a tear
  surfaces.push_back(makeFolded());
  surfaces.push_back(transformed(makeCylinder(), OBLIQUE));
  for (Surface const& s : surfaces) {
    Uv const u = s.domainRangeU(), v = s.domainRangeV();
    s.enableEvaluation(Surface::EVAL_BEZIER);
    for (int i = 0; i < 40; ++i) {
      Uv uv = random.in(s);
      if (i % 4 == 0) uv.x = i % 8 ? u.x : u.y;  // puts some points onto the edges of the surface
      if (i % 4 == 1) uv.y = i % 8 ? v.x : v.y;
      Vec const queryPoint = random.near(at(s, uv), 0.1);
      double const dense = denseSearch(queryPoint, 200, [&](double a) {
        double best = MOST;
        Vec nearest;
        for (int k = 0; k <= 200; ++k) {
          Vec const p = at(s, {u.x + a * (u.y - u.x), v.x + k * (v.y - v.x) / 200});
          if ((p - queryPoint).squaredLength() < best) {
            best = (p - queryPoint).squaredLength();
            nearest = p;
          }
        }
        return nearest;
      });
      EXPECT_LE((find(s, queryPoint, 0.001).point - queryPoint).length(), dense + 1e-9);
    }
  }
}

TEST(ClosestPointOnASurface, StaysWithinTheBounds) {
  Random random;
  for (Surface const& s :
       {makeBall(2), makeFolded(), makePatch({}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0})}) {
    for (int i = 0; i < 50; ++i) {
      Uv const low = 0.9 * random.in(s), high = low + Uv(0.1, 0.01), inside = (low + high) / 2.0;
      for (bool isNear : {false, true}) {
        Uv uv = random.in(s);
        Vec point;
        s.findParameter(uv, point, at(s, inside), 1e-9, 0.01, false, low.x, high.x, low.y, high.y,
                        isNear);
        EXPECT_LE((point - at(s, inside)).length(), 1e-6);
        s.findParameter(uv, point, random.near({}, 9), 1e-9, 0.01, false, low.x, high.x, low.y,
                        high.y, isNear);
        EXPECT_TRUE(low.x <= uv.x && uv.x <= high.x && low.y <= uv.y && uv.y <= high.y);
      }
    }
  }
}

TEST(ClosestPointOnASurface, IsFoundBeyondTheSeamOfAPeriodicSurface) {
  Random random;
  Surface const torus = makeTorus();
  Surface const cylinder = Surface::createCone({}, {1, 0, 0}, {0, 1, 0}, 10, 10, 0, 0, 5);
  // About half of a cylinder, which still has the period of the whole one.
  Surface half = cylinder;
  half.trimRangeU(1, 4);
  half.setPeriodicU(true, cylinder.periodU());
  for (Surface const& s : {torus, cylinder, half}) {
    for (int i = 0; i < 300; ++i) {
      Uv const inside = random.in(s);
      Uv low, high, shift;
      for (int axis : {0, 1}) {
        double const period = axis == 0 ? s.periodU() : s.periodV();
        shift[axis] = period * std::floor(random.between(-2, 3));
        low[axis] = shift[axis] + inside[axis] - (i % 3 ? 0.1 : random.between(0, 4));
        high[axis] = shift[axis] + inside[axis] + (i % 3 ? 0.1 : random.between(0, 4));
      }
      Vec const queryPoint = at(s, inside);
      for (bool isStartGiven : {false, true}) {
        Uv uv = inside + shift + (isStartGiven ? Uv(0.02, -0.02) : Uv());
        Vec point;
        s.findParameter(uv, point, queryPoint, 1e-9, 0.01, isStartGiven, low.x, high.x, low.y,
                        high.y, false);
        EXPECT_LE((point - queryPoint).length(), 1e-6) << inside.x << ' ' << low.x << ' ' << high.x;
        EXPECT_LE((at(s, uv) - point).length(), 1e-9);
        EXPECT_TRUE(low.x <= uv.x && uv.x <= high.x && low.y <= uv.y && uv.y <= high.y);
      }
    }
  }
}

TEST(ClosestPointOnASurface, MayLieOutsideTheEdgesOnlyForRectangles) {
  Surface const rectangle = makePatch({}, {2, 0, 0}, {0, 1, 0}, {2, 1, 0});
  Found found = find(rectangle, {5, -1, 3});
  EXPECT_EQ(found.uv, Uv(2.5, -1));
  EXPECT_EQ(found.point, Vec(5, -1, 0));
  // The surface isn't a rectangle, although its first corner has a right angle.
  found = find(makePatch({}, {2, 0, 0}, {0, 1, 0}, {3, 3, 0}), {1.5, 1, 1});
  EXPECT_LE((found.point - Vec(1.5, 1, 0)).length(), 1e-7);
}

TEST(ClosestPointOnASurface, IsExactInSmallUnits) {
  // A surface in metres, whose fourth corner lies less than a millimetre outside the plane of the
  // others.
  Surface const twisted = makePatch({}, {0.01, 0, 0}, {0, 0.01, 0}, {0.01, 0.01, 0.0008});
  Vec const queryPoint(0.009, 0.009, 0.0005);
  double const nearest = denseSearch(queryPoint, 1000000, [&](double t) {
    return at(twisted, {std::floor(t * 1000) / 1000, std::fmod(t * 1000, 1)});
  });
  EXPECT_NEAR((find(twisted, queryPoint, 1e-5).point - queryPoint).length(), nearest, 1e-7);
}

TEST(ClosestPointOnASurface, IsFoundInNarrowCorners) {
  // A surface with a very acute corner, where both sides have nearly the same direction.
  Vec const corner(7, 0, 0), u(7, 0, 0), v(1, 0.1, 0);
  for (double const bend : {0, 1}) {
    Surface const wedge =
        makePatch(corner - u - v - Vec(0, 0, bend), corner - v, corner - u, corner);
    for (int i = 0; i < 400; ++i) {
      Vec const queryPoint = corner - 0.02 * (i / 20) * u + 0.2 * (i % 20) * v;
      double const nearest = denseSearch(queryPoint, 4000, [&](double t) {
        return at(wedge, t < 0.5 ? Uv(2 * t, 1) : Uv(1, 2 * t - 1));
      });
      ASSERT_LE((find(wedge, queryPoint).point - queryPoint).length(), nearest + 1e-6)
          << bend << " " << i;
    }
  }
}

TEST(ClosestPointOnASurface, KeepsSamplesForManyTolerancesAndSharesThemBetweenSimilarOnes) {
  Surface const ball = makeBall(1);
  auto const sizeAfter = [&](double tolerance) {
    find(ball, {2, 1, 1}, tolerance);
    return ball.sizeInMemory(true);
  };
  unsigned int last = 0;
  for (double const tolerance : {0.1, 0.05, 0.02, 0.01, 0.005, 0.001}) {
    unsigned int const size = sizeAfter(tolerance);
    EXPECT_GT(size, last) << tolerance;
    last = size;
  }
  EXPECT_EQ(sizeAfter(0.0011), last);
}

TEST(ClosestPointOnASurface, FollowsChangesAndTransforms) {
  Surface ball = makeBall(1);
  EXPECT_NEAR(find(ball, {3, 4, 0}).point.length(), 1, 1e-12);
  auto const transform = Surface::createEvalTransform();
  ball.setEvalTransform(transform);
  for (double x : {100.0, -100.0}) {
    transform->matrix().setTranslation({x, 0, 0});
    EXPECT_LE((find(ball, {x + 3, 4, 0}).point - Vec(x + 0.6, 0.8, 0)).length(), 1e-9);
  }
  ball = makeBall(5);
  EXPECT_NEAR(find(ball, {3, 4, 9}).point.length(), 5, 1e-12);
}

TEST(ClosestPointOnASurface, IsThatOfTheSurfaceThatATransformMakes) {
  Random random;
  Matrix mirrored({0, 20, 0}, {-12, 0, 16}, {16, 0, 12}, false);  // mirrors, rotates and enlarges
  mirrored.setTranslation({1e5, -2e5, 0});
  for (Matrix const& matrix : {mirrored, OBLIQUE}) {
    Surface moving = makeCylinder();
    Surface const moved = transformed(moving, matrix);
    auto const transform = Surface::createEvalTransform();
    transform->matrix() = matrix;
    moving.setEvalTransform(transform);
    for (int i = 0; i < 300; ++i) {
      Vec const queryPoint = matrix.multAffineMatPoint(random.near({0, 0, 5}, 8));
      double const distance = (find(moved, queryPoint).point - queryPoint).length();
      EXPECT_NEAR((find(moving, queryPoint).point - queryPoint).length(), distance, 1e-7);
    }
  }
}

TEST(ClosestPointOnASurface, IsTheSameForThreadsThatShareTheSurface) {
  for (Surface const& s :
       {makeTorus(), makeFolded(), makePatch({}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0})}) {
    Uv const u = s.domainRangeU(), v = s.domainRangeV();
    DomainCurve const curve =
        DomainCurve::createPolyLine({{u.x, v.x}, {u.y, v.x + 0.3 * (v.y - v.x)}, {u.x, v.y}}, 0, 1);
    struct Closest {
      Vec onSurface, onCurve;
      double length, step;
      bool operator==(Closest const&) const = default;
    };
    auto const search = [&](Surface const& surface, DomainCurve const& along) {
      Random random;
      Array<Closest> all;
      for (int i = 0; i < 60; ++i) {
        Vec const queryPoint = random.near({2, 2, 0}, 4);
        double const tolerance = std::pow(0.1, 1 + i % 6);
        double t;
        Uv uv;
        Closest& closest = all.emplace_back();
        closest.onSurface = find(surface, queryPoint, std::max(tolerance, 1e-4)).point;
        surface.findParameter(t, uv, closest.onCurve, queryPoint, along, 1e-9, 0.01, false);
        closest.length = surface.arcLength(along, 0.1);
        closest.step = surface.domainEpsilon(tolerance);
      }
      return all;
    };
    Array<Closest> const expected = search(Surface(s), DomainCurve(curve));
    int const features = Surface::EVAL_BEZIER | Surface::EVAL_NUM_SAMPLES_ESTIMATION;
    s.enableEvaluation(features);
    curve.enableEvaluation(features);
    Array<Closest> found[4];
    Array<std::thread> threads;
    for (Array<Closest>& own : found) threads.emplace_back([&] { own = search(s, curve); });
    for (std::thread& thread : threads) thread.join();
    for (Array<Closest> const& own : found) {
      EXPECT_EQ(own, found[0]);
      for (std::size_t i = 0; i < own.size(); ++i) {
        EXPECT_LE((own[i].onSurface - expected[i].onSurface).length(), 1e-6);
      }
    }
  }
}

TEST(ClosestPointOnASurface, EndsForAnyInput) {
  double const nan = std::nan("");
  Surface const ball = makeBall(1e7);
  for (double tolerance : {0.0, 1e-300, nan, MOST}) {
    EXPECT_NEAR(find(ball, {2e7, 1e7, 0}, tolerance).point.length(), 1e7, 1e-6);
  }
  for (Vec const& queryPoint : {Vec(nan, 0, 0), Vec(MOST, MOST, 0)}) {
    Uv uv(nan, MOST);
    Vec point;
    ball.findParameter(uv, point, queryPoint, 0, 1e5, true, nan, 1, 3, 2, false);
    EXPECT_TRUE(uv.x >= 0 && uv.x <= 4 && uv.y >= 0 && uv.y <= 2);
  }
  find(Surface(), {1, 2, 3});
}

TEST(ClosestPointOnACurve, IsNoFartherThanADenseSearchFinds) {
  Random random;
  for (Surface const& s : {makeTorus(), makeFolded()}) {
    Uv const u = s.domainRangeU(), v = s.domainRangeV();
    auto const in = [&](double a, double b) {
      return Uv(u.x + a * (u.y - u.x), v.x + b * (v.y - v.x));
    };
    s.enableFixedParameterEval(1);
    s.setFixedV(in(0, 0.3).y, 7);
    for (DomainCurve const& curve :
         {DomainCurve::createLine(in(0.1, 0.2), in(0.8, 0.9), 0, 1),
          DomainCurve::createPolyLine({in(0.1, 0.2), in(0.8, 0.3), in(0.4, 0.9)}, 0, 1)}) {
      s.enableEvaluation(Surface::EVAL_BEZIER);
      auto const onCurve = [&](double t) {
        Uv uv;
        curve.eval(uv, t);
        return at(s, uv);
      };
      for (int i = 0; i < 60; ++i) {
        Vec const queryPoint = random.near(onCurve(random.between(0, 1)), 0.1);
        double t;
        Uv uv;
        Vec point;
        s.findParameter(t, uv, point, queryPoint, curve, 1e-9, 0.001, false);
        EXPECT_EQ(point, onCurve(t));
        EXPECT_LE((point - queryPoint).length(), denseSearch(queryPoint, 10000, onCurve) + 1e-7);

        s.findParameterFixedV(t, point, queryPoint, 1e-9, 0.001, false);
        auto const onIsoline = [&](double a) { return at(s, in(a, 0.3)); };
        EXPECT_LE((point - at(s, {t, in(0, 0.3).y})).length(), 1e-12);
        EXPECT_LE((point - queryPoint).length(), denseSearch(queryPoint, 10000, onIsoline) + 1e-7);
      }
    }
  }
}
