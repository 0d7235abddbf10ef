// Lengths, areas, the spread of normals, and equality.

#include <algorithm>
#include <cmath>

#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

bool NURBSSurface::isEqual(NURBSSurface const& other, double tolerance) const {
  if (isRational() != other.isRational()) return false;
  for (int axis : {0, 1}) {
    Axis const &a = m_net.axes[axis], &b = other.m_net.axes[axis];
    if (a.degree != b.degree || a.numPoints != b.numPoints ||
        !std::equal(a.knots.begin(), a.knots.end(), b.knots.begin(), b.knots.end(),
                    [&](double s, double t) { return std::abs(s - t) <= tolerance; })) {
      return false;
    }
  }
  for (std::size_t i = 0; i < m_net.points.size(); ++i) {
    if (!((m_net.point(i) - other.m_net.point(i)).squaredLength() <= tolerance * tolerance)) {
      return false;
    }
  }
  return true;
}

}  // namespace pxg::geometry
