// Least-squares fit of a run of points.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
