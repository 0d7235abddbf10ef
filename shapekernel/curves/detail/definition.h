// How a curve gets its definition and keeps what depends on it up to date.

#pragma once

#include "shapekernel/curves/nurbs_curve.h"
