#include "shapekernel/surfaces/search_bounds.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace pxg::geometry {

namespace {

constexpr double MOST = std::numeric_limits<double>::max();

}  // namespace

SearchBounds::SearchBounds(Axis const& axis) : SearchBounds(axis, -MOST, MOST) {}

SearchBounds::SearchBounds(Axis const& axis, double first, double last)
    : m_axis(axis), m_first(first), m_last(last) {
  double const start = axis.knots.front(), end = axis.knots.back(), period = axis.period;
  bool const isInside = start <= first && last <= end;
  // On a periodic surface, bounds that extend beyond the domain are moved by whole periods. If the
  // bounds are at least a period apart, the whole domain is searched instead.
  bool const isMoved = period > 0 && !isInside && last - first < period;
  bool const coversPeriod = std::abs(period - axis.range()) <= 1e-12 * period;
  if (isMoved) {
    // If the surface is only a part of a periodic one, its ends don't meet. Then the bounds are
    // moved to the period in which they lie closest to the domain.
    double const periods = (first - start) / period;
    m_shift =
        period * (coversPeriod ? std::floor(periods)
                               : std::round(periods + (last - first - axis.range()) / 2 / period));
    first -= m_shift;
    last -= m_shift;
  } else if (period > 0 && last - first >= period) {
    first = start;
    last = end;
  }
  // Limits the range to the domain. NaN becomes an end of the domain.
  double const from = std::min(std::max(start, first), end);
  double const to = std::max(std::min(end, last), from);
  m_parts[0] = {from, to, 0};
  m_range = {from, to, axis.vector(), from == start && to == end};
  if (isMoved && coversPeriod && last > end) extendAcrossSeam(last);
}

void SearchBounds::extendAcrossSeam(double last) {
  double const period = m_axis.period;
  m_knots = m_axis.knots;
  m_multiplicities = m_axis.multiplicities;
  for (std::size_t i = 1; i < m_axis.knots.size(); ++i) {
    m_knots.push_back(m_axis.knots[i] + period);
    m_multiplicities.push_back(m_axis.multiplicities[i]);
  }
  m_parts[1] = {m_axis.knots.front(), std::min(last - period, m_parts[0].first), period};
  m_numParts = 2;
  m_range = {m_parts[0].first,
             m_parts[1].last + period,
             {m_axis.degree, m_knots, m_multiplicities},
             false};
}

double SearchBounds::toSearch(double t) const {
  t = m_axis.wrapped(t);
  return t < m_range.first && t + m_axis.period <= m_range.last ? t + m_axis.period : t;
}

double SearchBounds::toCaller(double t) const {
  double const period = m_axis.period;
  if (!(period > 0)) return t;
  t += m_shift;
  if (m_last - m_first >= period) {
    if (t < m_first) t += period * std::ceil((m_first - t) / period);
    if (t > m_last) t -= period * std::ceil((t - m_last) / period);
  }
  // Corrects a parameter that rounding errors have moved just outside the bounds.
  double const rounding = 1e-12 * period;
  if (std::abs(t - m_first) <= rounding) t = std::max(t, m_first);
  if (std::abs(t - m_last) <= rounding) t = std::min(t, m_last);
  return t;
}

}  // namespace pxg::geometry
