// Lines, conics, Bezier and interpolating curves.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
