// Knot edits and normal forms: same shape, other control points.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
