// Times evaluating and searching curves, with the bare arithmetic of one rational cubic as a
// baseline. Also times making a line, and editing curves with many control points.

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>
#include <new>
#include <random>

#include "shapekernel/curves/nurbs_curve.h"

using namespace pxg::geometry;

namespace {
std::size_t numAllocations = 0;
}

// Replaces the global operator new of the whole program. The standard array form calls this one,
// so arrays are counted as well, and so is whatever the benchmark library allocates.
[[gnu::noinline]] void* operator new(std::size_t size) {
  ++numAllocations;
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
// Memory from malloc must go back through free, so both forms of delete are replaced together with
// new.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace {

using Curve2D = NURBSCurve<Vec3<double>>;
using Curve3D = NURBSCurve<Vec4<double>>;

/// Makes a rational cubic curve whose inner knots all have multiplicity 1.
template <typename Curve>
Curve makeCurve(int numPoints) {
  // A clamped cubic needs numPoints + 4 knots, counted with multiplicity. The two ends count 4
  // each and the numPoints - 4 inner knots count once, so there are numPoints - 2 distinct values.
  // For 30 points: 26 + 8 = 34. At least 4 points are needed.
  Array<typename Curve::Point> points(numPoints);
  Array<double> weights(numPoints), knots(numPoints - 2);
  Array<int> multiplicities(numPoints - 2, 1);
  multiplicities.front() = multiplicities.back() = 4;
  for (int i = 0; i < numPoints; ++i) {
    for (int c = 0; c < Curve::Point::DIMENSION; ++c) points[i][c] = c ? std::sin(i + 2.0 * c) : i;
    // Stays between 0.5 and 1.5, so the denominator of the rational curve can't become zero.
    weights[i] = 1 + 0.5 * std::cos(3.0 * i);
  }
  // Sines of successive integers differ by less than 1, so each step is longer than 0.7. The knots
  // strictly increase but are unevenly spaced.
  for (int i = 0; i < numPoints - 2; ++i) knots[i] = i + 0.3 * std::sin(i);
  return Curve(3, points, weights, knots, multiplicities);
}

/// Returns random numbers between the ends of a range.
std::vector<double> randomNumbers(Vec2<double> const& range) {
  std::mt19937 random(1);
  std::vector<double> numbers(4096);
  // The generator returns integers below 2^32, so the factor lies in [0, 1). The fixed seed
  // repeats the same sequence in each call.
  for (double& x : numbers) x = range.x + (range.y - range.x) * (random() / 4294967296.0);
  return numbers;
}

void bareRationalCubic(benchmark::State& state) {
  std::vector<double> const parameters = randomNumbers({0, 1});
  // The coordinates are already multiplied by the weight, which comes last, so one division at the
  // end is enough. For s = 0.5 the sum is (2, 9/8, 5/8, 11/8) and the point is (16/11, 9/11,
  // 5/11).
  Vec4<double> const p[] = {{0, 0, 0, 1}, {1, 2, 0, 2}, {3, 1, 1, 1}, {4, 0, 2, 1}};
  std::size_t i = 0;
  for (auto _ : state) {
    double const s = parameters[i++ % 4096], u = 1 - s;
    Vec4<double> const sum =
        u * u * u * p[0] + 3 * u * u * s * p[1] + 3 * u * s * s * p[2] + s * s * s * p[3];
    benchmark::DoNotOptimize(Vec3<double>(sum.x, sum.y, sum.z) / sum.w);
  }
}
BENCHMARK(bareRationalCubic);

template <typename Curve>
void pointOf30Poles(benchmark::State& state) {
  Curve const curve = makeCurve<Curve>(30);
  // Done before the loop, so that the timing covers only the evaluation. The benchmark's argument
  // is passed on as the set of features.
  curve.enableEvaluation(int(state.range(0)));
  std::vector<double> const parameters = randomNumbers(curve.domainRange());
  std::size_t i = 0;
  for (auto _ : state) {
    typename Curve::Point point;
    curve.eval(point, parameters[i++ % 4096]);
    benchmark::DoNotOptimize(point);
  }
}
BENCHMARK(pointOf30Poles<Curve2D>)->ArgName("features")->Arg(0)->Arg(1)->Arg(2);
BENCHMARK(pointOf30Poles<Curve3D>)->ArgName("features")->Arg(0)->Arg(1)->Arg(2);

template <typename Curve>
void twoDerivativesOf30Poles(benchmark::State& state) {
  Curve const curve = makeCurve<Curve>(30);
  curve.enableEvaluation(Curve::EVAL_BEZIER);
  std::vector<double> const parameters = randomNumbers(curve.domainRange());
  std::size_t i = 0;
  for (auto _ : state) {
    typename Curve::Point point, d1, d2;
    curve.evalD2(point, d1, d2, parameters[i++ % 4096]);
    benchmark::DoNotOptimize(point);
    benchmark::DoNotOptimize(d2);
  }
}
BENCHMARK(twoDerivativesOf30Poles<Curve2D>);
BENCHMARK(twoDerivativesOf30Poles<Curve3D>);

template <typename Curve>
void closestPointOf30Poles(benchmark::State& state) {
  using Point = typename Curve::Point;
  Curve const curve = makeCurve<Curve>(30);
  curve.enableEvaluation(Curve::EVAL_BEZIER | Curve::EVAL_NUM_SAMPLES_ESTIMATION);
  std::vector<double> const parameters = randomNumbers(curve.domainRange());
  std::vector<double> const offsets = randomNumbers({-0.2, 0.2});
  std::vector<Point> queryPoints(4096);
  for (int i = 0; i < 4096; ++i) {
    curve.eval(queryPoints[i], parameters[i]);
    // Moves the query off the curve by at most 0.2 in each coordinate. The shift by 7 gives each
    // coordinate a different offset: query 5 uses offsets 5, 12 and 19.
    for (int c = 0; c < Point::DIMENSION; ++c) queryPoints[i][c] += offsets[(i + 7 * c) % 4096];
  }
  std::size_t i = 0;
  for (auto _ : state) {
    double t;
    Point point;
    curve.findParameter(t, point, queryPoints[i++ % 4096], 0, 0.1, false);
    benchmark::DoNotOptimize(t);
  }
}
BENCHMARK(closestPointOf30Poles<Curve2D>);
BENCHMARK(closestPointOf30Poles<Curve3D>);

void lineMadeCopiedAndEvaluated(benchmark::State& state) {
  // The counter never goes back to zero, so the loop's share is the difference to this value. The
  // library then divides it by the number of iterations.
  std::size_t const before = numAllocations;
  for (auto _ : state) {
    Curve2D const line = Curve2D::createLine({0, 0}, {1, 1}, 0, 1);
    Curve2D const copy = line;
    copy.enableEvaluation(Curve2D::EVAL_BEZIER);
    Vec2<double> point;
    copy.eval(point, 0.3);
    benchmark::DoNotOptimize(point);
  }
  state.counters["allocations"] =
      benchmark::Counter(double(numAllocations - before), benchmark::Counter::kAvgIterations);
}
BENCHMARK(lineMadeCopiedAndEvaluated);

using Edit = void (*)(Curve3D&);

void edit(benchmark::State& state, Edit operation) {
  Curve3D const curve = makeCurve<Curve3D>(int(state.range(0)));
  for (auto _ : state) {
    // Edits change the curve, so each iteration needs a fresh copy. Its cost is part of every
    // result, and the entry "copy", which does nothing else, shows how large it is.
    Curve3D edited = curve;
    operation(edited);
    benchmark::DoNotOptimize(edited.numPoints());
  }
}

// Each edit runs on curves with 1,000 and 10,000 control points. The larger curve should take ten
// times as long.
bool const editsAreRegistered = [] {
  std::pair<char const*, Edit> const edits[] = {
      {"copy", [](Curve3D&) {}},
      {"features", [](Curve3D& c) { c.enableEvaluation(0x103); }},
      {"corners", [](Curve3D& c) { c.makeBezierSpline().g1Discontinuities(); }},
      {"length", [](Curve3D& c) { c.arcLength(1e-3 * c.numPoints()); }},
      {"toBezier", [](Curve3D& c) { c.makeBezierSpline(); }},
      {"toBezierAndBack", [](Curve3D& c) { c.makeBezierSpline().minimizeKnots(1e-6); }},
      {"higherDegree", [](Curve3D& c) { c.increaseDegree(1); }},
      {"newDomain", [](Curve3D& c) { c.reparametrize(0, 1); }},
      {"split", [](Curve3D& c) { c.split(c, c, c.knot(c.numKnots() / 2)); }},
  };
  // Runs while the variable is initialized, before main, so the library already knows these
  // benchmarks when it selects which to run.
  for (auto const& [name, operation] : edits) {
    benchmark::RegisterBenchmark(name, edit, operation)
        ->ArgName("poles")
        ->Arg(1000)
        ->Arg(10000)
        ->Unit(benchmark::kMicrosecond);
  }
  return true;
}();

}  // namespace
