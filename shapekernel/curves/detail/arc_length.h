// Lengths, and division into equal lengths.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
