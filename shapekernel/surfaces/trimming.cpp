// Cuts surfaces along isolines.
//
// To cut a surface, copies of a knot are inserted until the surface passes through a row of control
// points there. Then the points and knots on one side are removed.

#include <algorithm>
#include <cmath>

#include "shapekernel/surfaces/net_edit.h"
#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

void NURBSSurface::trimSide(double t, TrimSide side) {
  if (side == VMin || side == VMax) {
    trimV(t, side);
  } else {
    trimU(t, side);
  }
}

// Removes the part before t if `atStart` is true, otherwise the part after it. A cut at or beyond
// the end where it would begin removes nothing, and one at or beyond the opposite end leaves an
// empty surface.
void NURBSSurface::trim(int axis, double t, bool atStart) {
  if (isEmpty() || !std::isfinite(t)) return;
  Axis const& along = m_net.axes[axis];
  bool const isAtFirst = t <= along.knots.front() + m_nurbsEpsilon;
  bool const isAtLast = t >= along.knots.back() - m_nurbsEpsilon;
  if (atStart ? isAtFirst : isAtLast) return;
  if (isAtFirst || isAtLast) {
    clear();
    return;
  }
  CompoundEdit const edit(*this);
  // `along` refers to the net, so numIntervals() below already counts the inserted knot. With
  // knots 0, 1, 2, 3 and t = 1.5, the new knot has index 2, and trimming the start keeps knots 2
  // to 4.
  int const knot = insertKnotAt(axis, t, along.degree);
  keepKnotRange(m_net, axis, atStart ? knot : 0, atStart ? along.numIntervals() : knot);
  m_net.dropUnitWeights(m_nurbsEpsilon);
}

void NURBSSurface::trimRange(double startU, double endU, double startV, double endV) {
  CompoundEdit const edit(*this);
  trimRangeU(startU, endU);
  trimRangeV(startV, endV);
}

// Keeps the part between `start` and `end`. On a surface that is closed over its full period, the
// range may lie in any period and may cross the seam; otherwise it is clipped to the domain.
void NURBSSurface::trimRange(int axis, double start, double end) {
  if (isEmpty() || !std::isfinite(start) || !std::isfinite(end)) return;
  if (start >= end) {
    clear();
    return;
  }
  Axis& along = m_net.axes[axis];
  // Both are copied as values, because the trims below change the knots that they come from.
  double const first = along.knots.front(), period = along.range();
  bool const coversPeriod = m_periodic[axis] && std::abs(along.period - period) <= m_nurbsEpsilon &&
                            doMeet(m_net, m_net, axis, m_nurbsPointEpsilon, m_nurbsEpsilon);
  if (coversPeriod && end - start >= period - m_nurbsEpsilon) return;
  CompoundEdit const edit(*this);
  if (coversPeriod) {
    // Moves `start` into the first period. With knots from 0 to 1, the range 1.75 to 2.25 becomes
    // 0.75 to 1.25. The tolerance sends a start just short of the last knot to the first one;
    // there, trim() would otherwise clear the surface.
    double const shift = std::floor((start - first + m_nurbsEpsilon) / period) * period;
    start -= shift;
    end -= shift;
    if (end > first + period + m_nurbsEpsilon) {
      // The range crosses the seam, so it is joined from two pieces. In the example, `rest` keeps
      // 0 to 0.25 and this surface 0.75 to 1, which then moves to -0.25 to 0. The result runs from
      // -0.25 to 0.25. `rest` must be copied before this surface is trimmed.
      NURBSSurface rest;
      rest.copyWithoutStuff(*this);
      rest.trim(axis, end - period, false);
      trim(axis, start, true);
      for (double& knot : along.knots) knot -= period;
      // Subtracting the period can leave a rounding error, so the last knot is set to exactly the
      // value at which `rest` begins.
      along.knots.back() = first;
      append(m_net, std::move(rest.m_net), axis);
      setPeriodic(axis, false, 0);
      return;
    }
  }
  // If the range lies wholly before the domain, this clears the surface and the next call returns
  // at once.
  trim(axis, end, false);
  trim(axis, start, true);
}

// All parts are computed before the outputs are written, because an output may be this surface.
void NURBSSurface::split(NURBSSurface& s1, NURBSSurface& s2, NURBSSurface& s3, NURBSSurface& s4,
                         double u, double v) const {
  // s1 and s3 get the part before u, s2 and s4 the part after it; s1 and s2 lie before v, s3 and
  // s4 after it.
  NURBSSurface before, after;
  splitU(before, after, u);
  before.splitV(s1, s3, v);
  after.splitV(s2, s4, v);
}

void NURBSSurface::split(int axis, NURBSSurface& first, NURBSSurface& second, double t) const {
  // `rest` is made before `first` is written, and `second` is written last, so either output may
  // be this surface.
  NURBSSurface rest = *this;
  rest.trim(axis, t, true);
  first = *this;
  first.trim(axis, t, false);
  second = rest;
}

// Removes end intervals on one side that are narrow in the domain and have almost no extent in
// space across the side. The last remaining interval is never removed.
void NURBSSurface::fixTrimming(int side) {
  constexpr double WIDEST_STRIP = 1e-4;
  if (side < UMin || side > VMax) return;
  // This needs the sides of u numbered 0 and 1, and those of v 2 and 3.
  int const axis = side / 2;
  bool const atStart = side == UMin || side == VMin;
  Axis const& along = m_net.axes[axis];
  auto const isTiny = [&] {
    int const knot = atStart ? 1 : along.numIntervals();
    if (along.numIntervals() < 2 || !(along.knots[knot] - along.knots[knot - 1] < WIDEST_STRIP)) {
      return false;
    }
    // The end interval depends on degree + 1 points in each row. With 10 points and degree 3, the
    // last interval uses points 6 to 9, whose three distances are added up.
    int const start = atStart ? 0 : along.numPoints - 1 - along.degree;
    for (int row = 0; row < m_net.axes[1 - axis].numPoints; ++row) {
      double length = 0;
      std::size_t i = start * m_net.step(axis) + row * m_net.step(1 - axis);
      for (int n = 0; n < along.degree; ++n, i += m_net.step(axis)) {
        length += (m_net.point(i + m_net.step(axis)) - m_net.point(i)).length();
      }
      if (!(length < m_nurbsPointEpsilon)) return false;
    }
    return true;
  };
  if (!isTiny()) return;
  CompoundEdit const edit(*this);
  // `along` refers to the net, so each test sees the interval that has become the outermost one.
  do {
    dropEndInterval(m_net, axis, atStart);
  } while (isTiny());
}

// Variants of the functions above for u and v, or with other arguments.

void NURBSSurface::trimU(double u, TrimSide side) { trim(0, u, side == UMin || side == VMin); }
void NURBSSurface::trimV(double v, TrimSide side) { trim(1, v, side == UMin || side == VMin); }

void NURBSSurface::trimRange(Vec2<double> const& u, Vec2<double> const& v) {
  trimRange(u.x, u.y, v.x, v.y);
}

void NURBSSurface::trimRangeU(double start, double end) { trimRange(0, start, end); }
void NURBSSurface::trimRangeV(double start, double end) { trimRange(1, start, end); }
void NURBSSurface::trimRangeU(Vec2<double> const& range) { trimRange(0, range.x, range.y); }
void NURBSSurface::trimRangeV(Vec2<double> const& range) { trimRange(1, range.x, range.y); }

void NURBSSurface::split(NURBSSurface& s1, NURBSSurface& s2, NURBSSurface& s3, NURBSSurface& s4,
                         Uv const& uv) const {
  split(s1, s2, s3, s4, uv.x, uv.y);
}

void NURBSSurface::splitU(NURBSSurface& first, NURBSSurface& second, double u) const {
  split(0, first, second, u);
}

void NURBSSurface::splitV(NURBSSurface& first, NURBSSurface& second, double v) const {
  split(1, first, second, v);
}

}  // namespace pxg::geometry
