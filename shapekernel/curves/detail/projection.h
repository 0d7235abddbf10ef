// Closest points.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
