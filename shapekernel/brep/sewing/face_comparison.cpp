/*
 * Decides whether loops, surfaces and whole faces coincide within a tolerance. An exact comparison
 * of definitions recognises plain copies; the other tests are geometric and take sample points
 * from one shape, then search for the closest point on the other. The geometric tests for loops
 * and surfaces look in one direction: they show that the first loop lies along the second, or that
 * a region of one surface lies on the other, but not the reverse. Callers therefore combine them
 * with the symmetric comparisons of boxes and lengths, which are also cheaper and can run first.
 */
#include "shapekernel/brep/sewing/face_comparison.h"

#include <algorithm>
#include <limits>

#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

namespace {

constexpr double MOST = std::numeric_limits<double>::max();

/// A loop and samples of it. The samples provide a start for the search for closest points.
class SampledLoop {
 public:
  // Adds an entry for each segment, even one without a curve, so that m_samples[i] belongs to
  // segment i of the loop.
  SampledLoop(Face::TrimLoop const& loop, double tolerance) : m_loop(loop), m_tolerance(tolerance) {
    for (int i = 0; i < loop.numSegments(); ++i) {
      m_samples.push_back(sampleSegment(*loop.segment(i), 100 * tolerance));
    }
  }

  bool contains(Vec3<double> const& p) const {
    if (isNearSamples(p)) return true;
    // Searches again with more and more samples, because the search may have missed the closest
    // point.
    for (double const sampleTolerance : {m_tolerance, 0.1 * m_tolerance, 0.01 * m_tolerance}) {
      double const distance =
          sqrDistToTrimLoop(p, m_loop.surface(), &m_loop, m_tolerance, sampleTolerance);
      // The distance is MOST when no segment of the loop has a curve. Each point then counts as
      // contained, so such a loop can't make the comparison fail.
      if (distance < m_tolerance * m_tolerance || distance == MOST) return true;
    }
    return false;
  }

 private:
  // Picks the segment whose samples come closest to p and refines the position from there on that
  // segment alone. False isn't final, as the true closest point may be on another segment;
  // contains() then searches all of them.
  bool isNearSamples(Vec3<double> const& p) const {
    PointOnSamples nearest;
    int nearestSegment = -1;
    for (int i = 0; i < m_loop.numSegments(); ++i) {
      PointOnSamples const found = findOnSamples(m_samples[i].points, m_samples[i].parameters, p);
      if (!(found.sqrDist < nearest.sqrDist)) continue;
      nearest = found;
      nearestSegment = i;
    }
    if (nearestSegment < 0) return false;
    Vec2<double> uv;
    Vec3<double> closest;
    m_loop.surface()->findParameter(nearest.parameter, uv, closest, p,
                                    *m_loop.segment(nearestSegment), m_tolerance, m_tolerance,
                                    true);
    return isWithin(closest, p, m_tolerance);
  }

  // Kept by reference, so the loop must outlive this object.
  Face::TrimLoop const& m_loop;
  double m_tolerance;
  Array<CurveSamples> m_samples;
};

// Two null transforms are equal, but a null one differs from any other, even from one with an
// identity matrix.
bool areEqual(SmartPtr<NURBSSurface::EvalTransform> const& a,
              SmartPtr<NURBSSurface::EvalTransform> const& b) {
  return a == b || (a && b && a->matrix() == b->matrix());
}

/// Returns whether two surfaces have the same control points, knots, weights and transforms. False
/// doesn't mean that the shapes differ, because different definitions can give the same shape.
bool haveSameDefinition(NURBSSurface const& a, NURBSSurface const& b, double tolerance) {
  // The tolerance applies to isEqual() alone. Weights, knot multiplicities and transforms have to
  // match exactly.
  return a.isEqual(b, tolerance) && std::ranges::equal(a.weights(), b.weights()) &&
         std::ranges::equal(a.knotMultiplicitiesU(), b.knotMultiplicitiesU()) &&
         std::ranges::equal(a.knotMultiplicitiesV(), b.knotMultiplicitiesV()) &&
         areEqual(a.evalTransform(), b.evalTransform()) &&
         areEqual(a.shellEvalTransform(), b.shellEvalTransform());
}

}  // namespace

// Compares loops and segments index by index with tolerance 0. Faces whose loops are the same but
// begin at another segment give false, so callers must go on to the geometric tests.
bool areIdentical(Face const& a, Face const& b) {
  if (!haveSameDefinition(*a.surface(), *b.surface(), 0) ||
      a.numTrimmingLoops() != b.numTrimmingLoops()) {
    return false;
  }
  for (int l = 0; l < a.numTrimmingLoops(); ++l) {
    Face::TrimLoop const &loop = *a.trimmingLoop(l), &other = *b.trimmingLoop(l);
    if (loop.numSegments() != other.numSegments()) return false;
    for (int i = 0; i < loop.numSegments(); ++i) {
      if (!loop.segment(i)->isEqual(*other.segment(i), 0) ||
          !std::ranges::equal(loop.segment(i)->knotMultiplicities(),
                              other.segment(i)->knotMultiplicities())) {
        return false;
      }
    }
  }
  return true;
}

// The result is the smallest squared distance only if it is at least tolerance * tolerance. Below
// that, the loop stops at the first segment that is close enough, and a later one may be closer.
double sqrDistToTrimLoop(Vec3<double> const& p, Face::Surface const* surface,
                         Face::TrimLoop const* loop, double tolerance, double sampleTolerance) {
  double smallest = MOST;
  for (int i = 0; i < loop->numSegments(); ++i) {
    Face::TrimLoopSegment const& segment = *loop->segment(i);
    if (segment.isEmpty()) continue;
    double t = 0;
    Vec2<double> uv;
    Vec3<double> closest;
    surface->findParameter(t, uv, closest, p, segment, tolerance, sampleTolerance, false);
    smallest = std::min(smallest, (closest - p).squaredLength());
    if (smallest < tolerance * tolerance) break;
  }
  return smallest;
}

// uv is the start of the first search if useStart is set, and receives the result. It is also used
// after a failure: coversRegion() evaluates the surface there to see how far away the point is.
bool pointOnSurface(Vec2<double>& uv, Face::Surface const* surface, Vec3<double> const& p,
                    double tolerance, bool useStart) {
  auto const search = [&](double sampleTolerance, bool isStartGiven) {
    Vec3<double> closest;
    surface->findParameter(uv, closest, p, tolerance, sampleTolerance, isStartGiven, -MOST, MOST,
                           -MOST, MOST, false);
    return isWithin(closest, p, tolerance);
  };
  // A poor start can lead to the wrong part of the surface, so a failed search is repeated without
  // it, and then with a finer sample tolerance.
  return search(tolerance, useStart) || (useStart && search(tolerance, false)) ||
         search(0.1 * tolerance, false);
}

// Two surfaces that approximate the same shape differ most along their sides. Therefore only the
// middle half of the region is sampled, and 80 percent of the samples have to lie on the surface.
bool coversRegion(Face::Surface const& surface, Face::Surface const& other,
                  BoundingBox<Vec2<double>> const& region, double tolerance) {
  if (haveSameDefinition(surface, other, tolerance)) return true;
  if (surface.isEmpty() || other.isEmpty() || region.isEmpty()) return false;
  double const farAway = 100 * tolerance;
  // For a region from 0 to 8, this gives 2 to 6.
  Vec2<double> const low = 0.75 * region.min + 0.25 * region.max,
                     high = 0.25 * region.min + 0.75 * region.max;
  Array<double> samples[2];
  sampleRegion(samples, other, {low, high}, farAway, 10000);

  // The samples are visited row by row. Within a row, the closest point of one sample is the start
  // of the search for the next one.
  int const across = samples[0].size() < samples[1].size() ? 0 : 1, along = 1 - across;
  std::size_t const count = samples[0].size() * samples[1].size();
  // With 100 samples, the 81st hit returns true and the 21st miss returns false. The division
  // rounds down: with 4 samples, mostMissed is 0 and a single miss decides.
  std::size_t const mostMissed = count * 20 / 100, enoughFound = count * 80 / 100;
  std::size_t numMissed = 0, numFound = 0;
  Vec2<double> sampled, uv;
  for (double const row : samples[across]) {
    bool isStartKnown = false;
    sampled[across] = row;
    for (double const t : samples[along]) {
      sampled[along] = t;
      Vec3<double> p;
      other.eval(p, sampled);
      if (pointOnSurface(uv, &surface, p, tolerance, isStartKnown)) {
        isStartKnown = true;
        if (++numFound > enoughFound) return true;
        continue;
      }
      Vec3<double> closest;
      surface.eval(closest, uv);
      double const distance = (closest - p).length();
      // One sample beyond farAway is enough to reject the surface. The negated comparison also
      // rejects a distance that is NaN.
      if (!(distance <= farAway) || ++numMissed > mostMissed) return false;
      // After a near miss, uv is still a useful start for the next sample. With a tolerance of
      // 0.01, that holds for misses below 0.5.
      isStartKnown = distance < 0.5 * farAway;
    }
  }
  // Reached when neither limit was passed, as with exactly 80 hits and 20 misses out of 100, or
  // when there were no samples, which gives false.
  return numFound > 0;
}

bool haveEqualBoxes(Face::Surface const& a, Face::Surface const& b, double tolerance) {
  BoundingBox<Vec3<double>> const &boxA = a.boundingBox3D(tolerance),
                                  &boxB = b.boundingBox3D(tolerance);
  for (int k = 0; k < 3; ++k) {
    if (!(std::abs(boxA.min[k] - boxB.min[k]) <= tolerance &&
          std::abs(boxA.max[k] - boxB.max[k]) <= tolerance)) {
      return false;
    }
  }
  return true;
}

LoopOutline measureOutline(Face::TrimLoop const& loop, double sampleTolerance) {
  LoopOutline outline;
  for (int i = 0; i < loop.numSegments(); ++i) {
    CurveSamples const samples = sampleSegment(*loop.segment(i), sampleTolerance);
    outline.length += samples.length;
    for (Vec3<double> const& p : samples.points) outline.box.extend(p);
  }
  return outline;
}

// With a tolerance of 0.01, the lengths may differ by up to 0.1, because deviations add up along a
// loop.
bool isEqual(LoopOutline const& a, LoopOutline const& b, double tolerance) {
  return isWithin(a.box.min, b.box.min, tolerance) && isWithin(a.box.max, b.box.max, tolerance) &&
         std::abs(a.length - b.length) <= 10 * tolerance;
}

// True also if the loop covers just a part of the other one, so haveEqualLoops() compares the
// outlines first.
bool runsAlong(Face::TrimLoop const& loop, Face::TrimLoop const& other, double tolerance) {
  SampledLoop const sampled(other, tolerance);
  for (int i = 0; i < loop.numSegments(); ++i) {
    CurveSamples const samples = sampleSegment(*loop.segment(i), 100 * tolerance);
    if (!std::ranges::all_of(samples.points,
                             [&](Vec3<double> const& p) { return sampled.contains(p); })) {
      return false;
    }
  }
  return true;
}

}  // namespace pxg::geometry
