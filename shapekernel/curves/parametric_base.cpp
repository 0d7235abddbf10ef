/*
 * Defines the virtual destructor of the curve and surface base out of line.
 */
#include "shapekernel/curves/parametric_base.h"

namespace pxg::geometry {

ParametricBase::~ParametricBase() = default;

}  // namespace pxg::geometry
