// Clips polygons in the parameter plane against a box or against any lines. A polygon can break up
// into several pieces. The pieces have the corners of the polygon that lie inside, and new corners
// where the polygon crosses a line.

#pragma once

#include <list>
#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec2;

/// A corner of a polygon, with the data that clipping needs.
struct ClipPoint {
  /// This flag tells that the edge to the next corner runs along a side of the box, not along the
  /// polygon.
  static constexpr unsigned int BRIDGE_END = 2;
  /// Both groups of flags have one bit for each side of the box. A corner has the bit of ON_SIDE
  /// when it lies on that side, and the bit of INSIDE when it lies strictly on the inner side of
  /// it.
  static constexpr unsigned int ON_SIDE = 0xF0;
  static constexpr unsigned int INSIDE = 0xF00;

  Vec2<double> point;
  unsigned int flags = 0;
  /// Only used while the polygon is clipped against a line. `key` is first the position of the
  /// corner along this line, then the index of the corner. `link` is another corner on the line, or
  /// null. Between two linked corners, the line runs through the polygon.
  double key = 0;
  ClipPoint* link = nullptr;
  /// A number that the caller can set. It is kept in the result. Corners that the clipper adds have
  /// 0.
  unsigned int tag = 0;
};

/// Returns the corner where the edge from a to b has the coordinate `value`: u when `axis` is 0, v
/// when it is 1. Rounds the coordinates of the corner to multiples of epsilon, unless epsilon is 0.
using AxisIntersectionCallback = ClipPoint (*)(void* userData, ClipPoint const& a,
                                               ClipPoint const& b, double value, int axis,
                                               double epsilon);

/// Computes the corner for a straight edge. `userData` is not used.
SHAPEKERNEL_EXPORT ClipPoint defaultAxisIntersection(void* userData, ClipPoint const& a,
                                                     ClipPoint const& b, double value, int axis,
                                                     double epsilon);

/// Clips polygons against one line after another. Derived classes, such as BoxClipper below, decide
/// which corners lie inside.
class SHAPEKERNEL_EXPORT PolygonClipper {
 public:
  /// The corners of a piece in order. The last corner is connected to the first.
  using Piece = std::list<ClipPoint>;

  virtual ~PolygonClipper() = default;

  /// The pieces of the polygon that are left. Must contain the polygon itself at the beginning.
  std::vector<Piece> pieces;

  /// The line to clip against. The inside lies on its left. `onBit` is the flag of corners on the
  /// line, `innerBit` that of corners inside.
  Vec2<double> linePoint, lineDirection;
  unsigned int onBit = 0, innerBit = 0;
  /// Coordinates of added corners are rounded to multiples of this value. 0 means no rounding.
  double epsilon = 0;

  // The members below are only used for clipping against a box.
  // result of the clipping: a constant of BoxClipper, such as NOTHING_LEFT
  unsigned int status = 0;
  int axis = 0;  // the coordinate that is constant along the line: 0 for u, 1 for v
  AxisIntersectionCallback intersectionCallback = nullptr;
  void* userData = nullptr;

  /// Removes everything to the right of the line to clip against. A piece can break up into
  /// several.
  void clipAgainstSide();
  /// Inserts corners where a piece crosses the line to clip against. classify() must have set the
  /// flags of the piece's corners before. Then links the corners on the line in pairs. Between two
  /// linked corners, the line runs through the piece.
  void linkSideCrossings(Piece& piece);
  /// Returns the corner where the line through a and b meets the line to clip against.
  ClipPoint lineIntersection(ClipPoint const& a, ClipPoint const& b) const;

  /// Sets the flags of the corners for the current line. This version only clears them; derived
  /// classes set them. Returns false and empties the piece when it is no valid polygon.
  virtual bool classify(Piece& piece);
  /// Returns the corner where the edge from a to b crosses the line to clip against.
  virtual ClipPoint intersect(ClipPoint const& a, ClipPoint const& b);
};

/// Clips a polygon against a box. An object can be used once: put the polygon into `pieces`, call
/// clipToBox, and take the result out of `pieces`.
class SHAPEKERNEL_EXPORT BoxClipper : public PolygonClipper {
 public:
  // The possible values of `status` after clipToBox.
  static constexpr unsigned int NOTHING_LEFT = 1;
  /// One piece is left, and all its corners lie on sides of the box. This happens, for example,
  /// when the polygon covers the whole box.
  static constexpr unsigned int ON_SIDES = 2;
  static constexpr unsigned int CLIPPED = 3;

  /// Clips against a box, given as minimum u, minimum v, maximum u and maximum v. The callback
  /// computes where the edges of the polygon cross the sides. Without a callback, all edges are
  /// straight.
  void clipToBox(double const box[4], AxisIntersectionCallback callback = nullptr,
                 void* userData = nullptr);

  /// Returns the corner where the edge from a to b crosses the current side of the box. The
  /// callback computes it for edges of the polygon. Edges along the sides of the box are straight.
  ClipPoint axisIntersection(ClipPoint const& a, ClipPoint const& b) const;

  /// Sets the flags of the corners for the current side of the box. Corners that lie almost on the
  /// side are moved onto it.
  bool classify(Piece& piece) override;
  ClipPoint intersect(ClipPoint const& a, ClipPoint const& b) override;
};

}  // namespace pxg::geometry
