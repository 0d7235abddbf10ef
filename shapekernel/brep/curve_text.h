#pragma once

#include <ostream>

#include "shapekernel/curves/nurbs_curve.h"

namespace pxg::geometry {

/// Prints the definition of a curve: its degree, control points and knots. Omits the middle control
/// points of curves with more than 20. The text beforeKnots is printed between control points and
/// knots.
template <typename V>
void printCurve(std::ostream& out, NURBSCurve<V> const& curve, char const* beforeKnots) {
  if (curve.isEmpty()) {
    out << "<empty curve>" << std::endl;
    return;
  }
  out << "deg:" << curve.degree() << " periodic/closed:" << curve.isPeriodic() << "("
      << curve.period() << ") " << curve.isClosed() << " [";
  int const numPoints = curve.numPoints();
  for (int i = 0; i < numPoints; ++i) {
    if (numPoints > 20 && i == 6) out << " ... ";
    if (numPoints > 20 && i == 7) i = numPoints - 7;
    auto const& point = curve.points()[i];
    out << "[" << point[0];
    for (int k = 1; k < point.DIMENSION; ++k) out << " " << point[k];
    if (curve.isRational()) out << " " << curve.weights()[i];
    out << "] ";
  }
  out << beforeKnots << "(";
  int const numKnots = curve.numKnots();
  for (int i = 0; i < numKnots; ++i) {
    out << curve.knot(i) << "|" << curve.knotMultiplicity(i) << (i + 1 < numKnots ? "  " : "");
  }
  out << ")" << std::endl;
}

}  // namespace pxg::geometry
