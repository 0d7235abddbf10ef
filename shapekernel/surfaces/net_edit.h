// Edits of a control net along one of its axes. They know no surface: who calls them brackets the
// edit.
//
// Both ends of an axis have full multiplicity before and after every edit; clampEnds sees to that
// when a net comes in.

#pragma once

#include <span>

#include "shapekernel/curves/knot_edits.h"
#include "shapekernel/surfaces/control_net.h"

namespace pxg::geometry {

/// Adds copies of knots, listed in ascending order. No multiplicity may exceed the degree that way.
void insertKnots(ControlNet& net, int axis, std::span<KnotCopies const> added);

/// Takes copies of inner knots away, listed in ascending order, while the surface moves by no more
/// than the tolerance. The largest tolerance removes them all.
void removeKnots(ControlNet& net, int axis, std::span<KnotCopies const> surplus, double tolerance);

/// The copies that inner knots have beyond the degree: they only take a surface apart.
Array<KnotCopies> surplusCopies(Axis const& axis);

/// Removes the inner knots that the surface doesn't need.
void minimizeKnots(ControlNet& net, int axis, double tolerance);

/// Whether every inner knot has the degree as multiplicity.
bool hasBezierKnots(Axis const& axis);

/// Gives every inner knot the degree as multiplicity. More copies stay where pieces are apart.
void makeBezierSpline(ControlNet& net, int axis, double tolerance);

/// Raises the degree of the net's Bezier spline.
void increaseDegree(ControlNet& net, int axis, int by, double tolerance);

/// Cuts everything before one knot and after another away and clamps both ends. Both knots have the
/// degree as multiplicity or more.
void keepKnotRange(ControlNet& net, int axis, int first, int last);

/// Cuts the net to its valid domain and gives both ends full multiplicity.
void clampEnds(ControlNet& net, int axis);

/// Removes the first or the last knot interval. Its neighbour takes over its range and its outer
/// points.
void dropEndInterval(ControlNet& net, int axis, bool isFirst);

/// Reverses the order of the control points.
void reversePoints(ControlNet& net, int axis);

/// Gives two nets of the same degree all knots of both, once those of the second are mapped to the
/// range of the first. False when knots are too close to each other for that.
bool shareKnots(ControlNet& first, ControlNet& second, int axis, double tolerance);

/// Whether the last points of one net along an axis are the first ones of another: the points
/// within a distance, the weights but for a common factor.
bool doMeet(ControlNet const& first, ControlNet const& second, int axis, double distance,
            double weightTolerance);

/// Goes on with a net of the same degrees and the same knots across. Where they meet, the points
/// and the knot of the first one hold.
void append(ControlNet& net, ControlNet next, int axis);

}  // namespace pxg::geometry
