// Cuts, reversal and joining.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
