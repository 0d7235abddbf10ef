// Reverses the parameter directions of surfaces, and joins two surfaces.

#include <algorithm>
#include <cmath>

#include "shapekernel/surfaces/net_edit.h"
#include "shapekernel/surfaces/nurbs_surface.h"

namespace pxg::geometry {

void NURBSSurface::swapDirection() {
  CompoundEdit const edit(*this);
  swapDirectionU();
  swapDirectionV();
}

void NURBSSurface::swapDirection(int axis) {
  if (isEmpty()) return;
  CompoundEdit const edit(*this);
  swapKnots(m_net.axes[axis].knots, m_net.axes[axis].multiplicities);
  reversePoints(m_net, axis);
}

void NURBSSurface::swapKnots(Array<double>& knots, Array<int>& multiplicities) {
  std::reverse(knots.begin(), knots.end());
  for (double& knot : knots) knot = -knot;
  std::reverse(multiplicities.begin(), multiplicities.end());
}

NURBSSurface NURBSSurface::concat(int axis, NURBSSurface const& first, NURBSSurface const& second,
                                  bool skipBoundaryTest) {
  if (first.isEmpty()) return second;
  if (second.isEmpty()) return first;
  double const epsilon = first.m_nurbsEpsilon;
  ControlNet a = first.m_net, b = second.m_net;
  for (int i : {0, 1}) {
    int const difference = a.axes[i].degree - b.axes[i].degree;
    if (difference == 0) continue;
    ControlNet& lower = difference < 0 ? a : b;
    geometry::increaseDegree(lower, i, std::abs(difference), epsilon);
    if (i == axis) geometry::minimizeKnots(lower, i, epsilon);
  }
  double const joint = a.axes[axis].knots.back();
  if (!(std::abs(b.axes[axis].knots.front() - joint) <= epsilon) ||
      !(joint < b.axes[axis].knots[1]) || !shareKnots(a, b, 1 - axis, epsilon) ||
      !(skipBoundaryTest || doMeet(a, b, axis, epsilon, epsilon))) {
    return {};
  }
  append(a, std::move(b), axis);
  geometry::minimizeKnots(a, 1 - axis, epsilon);
  a.dropUnitWeights(epsilon);

  NURBSSurface joined;
  joined.m_net = std::move(a);
  joined.enableStuff(first.getEnabledStuff() | second.getEnabledStuff());
  return joined;
}

// Variants of the functions above for u and v.

void NURBSSurface::swapDirectionU() { swapDirection(0); }
void NURBSSurface::swapDirectionV() { swapDirection(1); }

NURBSSurface NURBSSurface::concatU(NURBSSurface const& first, NURBSSurface const& second,
                                   bool skipBoundaryTest) {
  return concat(0, first, second, skipBoundaryTest);
}

NURBSSurface NURBSSurface::concatV(NURBSSurface const& first, NURBSSurface const& second,
                                   bool skipBoundaryTest) {
  return concat(1, first, second, skipBoundaryTest);
}

}  // namespace pxg::geometry
