// Edits of a control net along one of its axes.
//
// The functions don't update any data of a surface that depends on the net. The caller does this by
// a NURBSSurface::CompoundEdit.
//
// All functions expect that the first and last knot have the multiplicity degree + 1, and keep it
// so. A new net must first go through clampEnds.

#pragma once

#include <span>

#include "shapekernel/curves/knot_edits.h"
#include "shapekernel/surfaces/control_net.h"

namespace pxg::geometry {

/// Adds copies of knots, listed in ascending order. The caller must make sure that no multiplicity
/// exceeds the degree.
void insertKnots(ControlNet& net, int axis, std::span<KnotCopies const> added);

/// Removes copies of inner knots, listed in ascending order, as long as the surface moves by no
/// more than the tolerance. With the largest double as tolerance, only a weight that would become
/// negative prevents a removal. When a knot has lost all its copies, the next knot is skipped, even
/// if it is listed.
void removeKnots(ControlNet& net, int axis, std::span<KnotCopies const> surplus, double tolerance);

/// Returns the copies that inner knots have beyond the degree. With such copies, the surface may be
/// torn apart at the knot.
Array<KnotCopies> surplusCopies(Axis const& axis);

/// Removes inner knots whose removal moves the surface by no more than the tolerance. When a knot
/// has been removed, the next one stays. To remove all such knots, repeat the call until none is
/// removed.
void minimizeKnots(ControlNet& net, int axis, double tolerance);

/// Returns whether every inner knot has the degree as its multiplicity.
bool hasBezierKnots(Axis const& axis);

/// Raises or lowers the multiplicity of every inner knot to the degree. A higher multiplicity stays
/// if the surface is torn apart at the knot.
void makeBezierSpline(ControlNet& net, int axis, double tolerance);

/// Converts the net to Bezier segments along the axis and raises their degree by `by`.
void increaseDegree(ControlNet& net, int axis, int by, double tolerance);

/// Removes everything before the knot `first` and after the knot `last`, and clamps both ends. Both
/// knots must have at least the degree as their multiplicity.
void keepKnotRange(ControlNet& net, int axis, int first, int last);

/// Cuts the net to its domain and gives the first and last knot the multiplicity degree + 1.
void clampEnds(ControlNet& net, int axis);

/// Removes the first or the last knot interval. The neighbouring interval is extended to the end of
/// the domain, and gets the outermost control points, so that the boundary of the surface stays
/// where it is.
void dropEndInterval(ControlNet& net, int axis, bool isFirst);

/// Reverses the order of the control points.
void reversePoints(ControlNet& net, int axis);

/// Gives both nets the same knots along an axis, by inserting those that one of them lacks. The
/// knots of the second net are first mapped to the range of the first. Both nets must have the same
/// degree. Returns false if knots would lie too close together.
bool shareKnots(ControlNet& first, ControlNet& second, int axis, double tolerance);

/// Returns whether the last points of the first net along an axis coincide with the first points of
/// the second. The points may differ by `distance`. The weights may differ by a common factor.
bool doMeet(ControlNet const& first, ControlNet const& second, int axis, double distance,
            double weightTolerance);

/// Appends another net at the end of an axis. Both nets must have the same degrees, and the same
/// knots along the other axis. At the joint, the points and the knot of the first net are kept.
void append(ControlNet& net, ControlNet next, int axis);

}  // namespace pxg::geometry
