// Stores B-spline curves in payloads. The values of one field are stored for all curves, then those
// of the next field.
//
// Curves in domains, curves in space, and surfaces use the same fields. Control points are stored
// multiplied by their weights: for each curve first all x, then all y and so on. The multiplicities
// of a Bezier spline are not stored, because they follow from its degree.

#pragma once

#include <algorithm>
#include <span>

#include "shapekernel/curves/nurbs_curve.h"
#include "shapekernel/exchange/payload_reader.h"

namespace pxg::geometry {

// Flags of a curve. CURVE_RATIONAL and BEZIER_SPLINE are also used for surfaces. CURVE_CLOSED is
// written for other programs that read the format; this library doesn't read it.
inline constexpr unsigned int CURVE_RATIONAL = 1;
inline constexpr unsigned int CURVE_PERIODIC = 2;
inline constexpr unsigned int CURVE_CLOSED = 4;
inline constexpr unsigned int BEZIER_SPLINE = 0x40;

/// The number of bytes for each integer field of the curves or surfaces in a payload.
struct RecordWidths {
  int degree = 1;  // bytes for a degree or a multiplicity
  int flags = 1;
  int count = 1;  // bytes for a number of control points or of knots

  /// Makes the widths large enough for one more curve or surface. `largestCount` must be at least
  /// as large as its number of points and its number of knots.
  void raise(int recordDegree, std::span<int const> multiplicities, std::size_t largestCount) {
    std::size_t largest = recordDegree + 1;
    for (int m : multiplicities) largest = std::max<std::size_t>(largest, m);
    degree = std::max(degree, narrowestWidth(largest));
    count = std::max(count, narrowestWidth(largestCount));
  }
};

/// Returns the multiplicity of a knot of a Bezier spline. The first and last knot have one more
/// than the others.
constexpr int bezierMultiplicity(unsigned int degree, bool isEnd) {
  return static_cast<int>(degree + isEnd);
}

template <typename V>
unsigned int curveFlags(NURBSCurve<V> const& curve) {
  return (curve.isRational() ? CURVE_RATIONAL : 0) | (curve.isPeriodic() ? CURVE_PERIODIC : 0) |
         (curve.isClosed() ? CURVE_CLOSED : 0) | (curve.isBezierSpline() ? BEZIER_SPLINE : 0);
}

/// Writes the degrees, flags, numbers of points and knots, and multiplicities of all curves.
template <typename Curve>
void writeCurveHeads(PayloadWriter& out, std::span<Curve const* const> curves,
                     std::span<unsigned int const> flags, RecordWidths const& widths) {
  std::size_t const n = curves.size();
  out.column(n, widths.degree, [&](std::size_t i) { return curves[i]->degree(); });
  out.column(n, widths.flags, [&](std::size_t i) { return flags[i]; });
  out.column(n, widths.count, [&](std::size_t i) { return curves[i]->numPoints(); });
  out.column(n, widths.count, [&](std::size_t i) { return curves[i]->numKnots(); });
  for (std::size_t i = 0; i < n; ++i) {
    if (flags[i] & BEZIER_SPLINE) continue;
    auto const multiplicities = curves[i]->knotMultiplicities();
    out.column(multiplicities.size(), widths.degree,
               [&](std::size_t k) { return multiplicities[k]; });
  }
}

/// Writes the periods, control points and knots of all curves.
template <typename Curve>
void writeCurveShapes(PayloadWriter& out, std::span<Curve const* const> curves) {
  for (Curve const* curve : curves) {
    if (curve->isPeriodic()) out.value(curve->period());
  }
  for (Curve const* curve : curves) {
    auto const points = curve->points();
    for (int c = 0; c < Curve::Point::DIMENSION; ++c) {
      out.template run<double>(points.size(), [&](std::size_t i) { return points[i][c]; });
    }
    auto const weights = curve->weights();
    out.template run<double>(weights.size(), [&](std::size_t i) { return weights[i]; });
  }
  for (Curve const* curve : curves) {
    auto const knots = curve->knots();
    out.template run<double>(knots.size(), [&](std::size_t i) { return knots[i]; });
  }
}

/// Appends the multiplicities of one curve: those of a Bezier spline follow from the degree, others
/// are read.
inline void readMultiplicities(PayloadReader& in, Array<int>& multiplicities, unsigned int degree,
                               unsigned int flags, std::size_t numKnots, int width) {
  for (std::size_t i = 0; i < numKnots; ++i) {
    bool const isEnd = i == 0 || i + 1 == numKnots;
    multiplicities.push_back(flags & BEZIER_SPLINE ? bezierMultiplicity(degree, isEnd)
                                                   : static_cast<int>(in.integer(width)));
  }
}

/// Reads the curves of a payload into flat arrays. A curve with an invalid definition doesn't make
/// the payload invalid: the function `set` turns it into an empty curve.
template <typename V>
class CurveRecords {
 public:
  std::size_t size() const { return m_records.size(); }
  unsigned int flags(std::size_t i) const { return m_records[i].flags; }

  void readHeads(PayloadReader& in, std::size_t count, RecordWidths const& widths) {
    auto const degrees = in.column(count, widths.degree), flags = in.column(count, widths.flags),
               numPoints = in.column(count, widths.count),
               numKnots = in.column(count, widths.count);
    std::size_t totalKnots = 0;
    for (std::uint32_t n : numKnots) totalKnots += n;
    if (!in.has(totalKnots, sizeof(double))) return;
    m_records.resize(count);
    m_multiplicities.reserve(totalKnots);
    for (std::size_t i = 0; i < count; ++i) {
      m_records[i] = {degrees[i], flags[i], numPoints[i], numKnots[i], 0, m_multiplicities.size(),
                      0};
      readMultiplicities(in, m_multiplicities, degrees[i], flags[i], numKnots[i], widths.degree);
    }
  }

  void readShapes(PayloadReader& in) {
    for (Record& record : m_records) {
      if (record.flags & CURVE_PERIODIC) record.period = in.value<double>();
    }
    constexpr int DIMENSION = V::DIMENSION - 1;
    for (Record& record : m_records) {
      bool const isRational = record.flags & CURVE_RATIONAL;
      if (!in.has(record.numPoints, (DIMENSION + isRational) * sizeof(double))) return;
      record.firstPoint = m_points.size();
      m_points.resize(record.firstPoint + record.numPoints);
      V* const points = m_points.data() + record.firstPoint;
      for (int c = 0; c < DIMENSION; ++c) {
        in.run<double>(record.numPoints, [&](std::size_t i, double x) { points[i][c] = x; });
      }
      for (std::size_t i = 0; i < record.numPoints; ++i) points[i][DIMENSION] = 1;
      if (isRational) {
        in.run<double>(record.numPoints,
                       [&](std::size_t i, double w) { points[i][DIMENSION] = w; });
      }
      // The payload is invalid if there are fewer points than the knots need. If there are more,
      // the last ones are ignored.
      if (numDefined(record) > record.numPoints) in.refuse();
    }
    m_knots.resize(m_multiplicities.size());
    for (Record const& record : m_records) {
      in.run<double>(record.numKnots,
                     [&](std::size_t i, double t) { m_knots[record.firstKnot + i] = t; });
    }
  }

  void set(std::size_t i, NURBSCurve<V>& curve) const {
    Record const& record = m_records[i];
    curve.setCurve(static_cast<int>(record.degree), m_points.data() + record.firstPoint,
                   static_cast<int>(record.numKnots), m_knots.data() + record.firstKnot,
                   m_multiplicities.data() + record.firstKnot);
    if (record.flags & CURVE_PERIODIC && !curve.isEmpty()) curve.setPeriodic(true, record.period);
  }

 private:
  struct Record {
    unsigned int degree, flags;
    std::uint32_t numPoints, numKnots;
    double period;
    std::size_t firstKnot, firstPoint;
  };

  std::size_t numDefined(Record const& record) const {
    return numDefinedPoints(static_cast<int>(record.degree),
                            {m_multiplicities.data() + record.firstKnot, record.numKnots});
  }

  Array<Record> m_records;
  Array<int> m_multiplicities;
  Array<double> m_knots;
  Array<V> m_points;
};

}  // namespace pxg::geometry
