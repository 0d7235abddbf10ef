// Edits of a control net along one of its axes. They know no surface: who calls them brackets the
// edit.

#pragma once

#include <span>

#include "shapekernel/surfaces/control_net.h"

namespace pxg::geometry {

/// Adds copies of knots, listed in ascending order. No multiplicity may exceed the degree that way.
void insertKnots(ControlNet& net, int axis, std::span<KnotCopies const> added);

/// Cuts everything before one knot and after another away and clamps both ends. Both knots have the
/// degree as multiplicity or more.
void keepKnotRange(ControlNet& net, int axis, int first, int last);

/// Cuts the net to its valid domain and gives both ends full multiplicity.
void clampEnds(ControlNet& net, int axis);

}  // namespace pxg::geometry
