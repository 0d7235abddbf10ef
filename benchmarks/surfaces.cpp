// Times points, derivatives and closest points of a rational bicubic surface with 20 x 20 control
// points.

#include <benchmark/benchmark.h>

#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "shapekernel/surfaces/nurbs_surface.h"

using namespace pxg::geometry;

namespace {

using Vec = Vec3<double>;

constexpr int POLES = 20;
constexpr int SAMPLES = 1 << 16;

NURBSSurface makeSurface() {
  Array<double> knots;
  Array<int> multiplicities(POLES - 2, 1);
  multiplicities.front() = multiplicities.back() = 4;
  for (int i = 0; i < POLES - 2; ++i) knots.push_back(i);
  Array<Vec> points;
  Array<double> weights;
  for (int j = 0; j < POLES; ++j) {
    for (int i = 0; i < POLES; ++i) {
      points.emplace_back(i, j, std::sin(0.7 * i) * std::cos(0.9 * j));
      weights.push_back(1 + 0.5 * std::sin(1.3 * i + 2.1 * j));
    }
  }
  NURBSSurface surface(3, 3, points, weights, knots, multiplicities, knots, multiplicities, 0);
  surface.enableEvaluation(ParametricBase::EVAL_BEZIER |
                           ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION);
  return surface;
}

std::vector<Vec2<double>> randomParameters(NURBSSurface const& surface) {
  std::mt19937 random(1);
  double const end = surface.domainRangeU().y;
  auto const next = [&] { return end * double(random()) / double(random.max()); };
  std::vector<Vec2<double>> uv(SAMPLES);
  for (auto& p : uv) p = {next(), next()};
  return uv;
}

/// Times a function that is called with one random pair of parameters after another.
template <typename Function>
void measure(benchmark::State& state, Function function) {
  NURBSSurface const surface = makeSurface();
  std::vector<Vec2<double>> const uv = randomParameters(surface);
  std::size_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(function(surface, uv[i++ % SAMPLES]));
}

void readTheNearestPole(benchmark::State& state) {
  measure(state, [](NURBSSurface const& s, Vec2<double> const& uv) {
    return s.point(int(uv.x), int(uv.y));
  });
}
BENCHMARK(readTheNearestPole);

void point(benchmark::State& state) {
  measure(state, [](NURBSSurface const& s, Vec2<double> const& uv) {
    Vec p;
    s.eval(p, uv);
    return p;
  });
}
BENCHMARK(point);

void firstAndSecondDerivatives(benchmark::State& state) {
  measure(state, [](NURBSSurface const& s, Vec2<double> const& uv) {
    Vec p, du, dv, duv, duu, dvv;
    s.evalD2(p, du, dv, duv, duu, dvv, uv);
    return p + du + dv + duv + duu + dvv;
  });
}
BENCHMARK(firstAndSecondDerivatives);

void normal(benchmark::State& state) {
  measure(state, [](NURBSSurface const& s, Vec2<double> const& uv) {
    Vec n;
    s.evalNormal(n, uv);
    return n;
  });
}
BENCHMARK(normal);

/// Searches for the closest points of the surface. Each coordinate of a query point differs by up
/// to 0.5 from that of a point on the surface. A smaller tolerance makes the search use denser
/// samples.
void closestPoint(benchmark::State& state) {
  NURBSSurface const surface = makeSurface();
  constexpr double MOST = std::numeric_limits<double>::max();
  double const tolerance = 1.0 / double(state.range(0));
  std::mt19937 random(2);
  std::vector<Vec> queryPoints;
  for (Vec2<double> const& uv : randomParameters(surface)) {
    Vec& queryPoint = queryPoints.emplace_back();
    surface.eval(queryPoint, uv);
    for (int c : {0, 1, 2}) queryPoint[c] += double(random()) / double(random.max()) - 0.5;
  }
  std::size_t i = 0;
  for (auto _ : state) {
    Vec2<double> uv;
    Vec p;
    surface.findParameter(uv, p, queryPoints[i++ % SAMPLES], 1e-6, tolerance, false, -MOST, MOST,
                          -MOST, MOST, false);
    benchmark::DoNotOptimize(p);
  }
}
BENCHMARK(closestPoint)->ArgName("1/tolerance")->Arg(10)->Arg(100)->Arg(1000);

void pointOnAnIsoline(benchmark::State& state) {
  NURBSSurface const surface = makeSurface();
  std::vector<Vec2<double>> const uv = randomParameters(surface);
  surface.enableFixedParameterEval(1);
  surface.setFixedU(7.3, 0);
  std::size_t i = 0;
  for (auto _ : state) {
    Vec p;
    surface.evalFixedU(p, uv[i++ % SAMPLES].y);
    benchmark::DoNotOptimize(p);
  }
}
BENCHMARK(pointOnAnIsoline);

}  // namespace
