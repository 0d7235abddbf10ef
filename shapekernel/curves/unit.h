#pragma once

#include "shapekernel/curves/parametric_base.h"

namespace pxg::geometry {

/// The length of a millimetre in the coordinates of a body, surface or curve, by its point
/// tolerance.
template <typename Shape>
double unitOf(Shape const& shape) {
  return shape.nurbsPointEpsilon() / ParametricBase::m_doublePointEpsilon;
}

}  // namespace pxg::geometry
