// Points, derivatives and tangents, and the features that speed them up.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
