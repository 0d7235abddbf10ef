#pragma once

#include "shapekernel/curves/parametric_base.h"

namespace pxg::geometry {

/// Returns the length of a millimetre in the coordinates of a body, surface or curve: 1 if they are
/// millimetres, 0.001 if they are metres. It is derived from the point tolerance of the shape.
template <typename Shape>
double unitOf(Shape const& shape) {
  return shape.nurbsPointEpsilon() / ParametricBase::m_doublePointEpsilon;
}

}  // namespace pxg::geometry
