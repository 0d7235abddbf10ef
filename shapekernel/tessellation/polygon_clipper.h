// Cuts a polygon of the parameter plane down to a box, as pieces that keep the polygon's corners.

#pragma once

#include <list>
#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec2;

/// A corner of a polygon.
struct ClipPoint {
  /// Flags: the edge to the next corner runs along a side of the box and not of the polygon.
  static constexpr unsigned int BRIDGE_END = 2;
  /// Flags: on one of the four sides; strictly inside all of them.
  static constexpr unsigned int ON_SIDE = 0xF0;
  static constexpr unsigned int INSIDE = 0xF00;

  Vec2<double> point;
  unsigned int flags = 0;
  /// Position along the side and partner across it, while a side is cut.
  double key = 0;
  ClipPoint* link = nullptr;
  /// The caller's; 0 where the clipper makes a corner.
  unsigned int tag = 0;
};

/// Gives the corner where the edge from a to b reaches the value on the axis, 0 for u, 1 for v. Its
/// coordinates are rounded to multiples of epsilon, unless that is 0.
using AxisIntersectionCallback = ClipPoint (*)(void* userData, ClipPoint const& a,
                                               ClipPoint const& b, double value, int axis,
                                               double epsilon);

/// For one use: put a polygon in as the only piece, call clipToBox, take the pieces.
class SHAPEKERNEL_EXPORT BoxClipper {
 public:
  /// Corners in order; after the last comes the first.
  using Piece = std::list<ClipPoint>;

  static constexpr unsigned int NOTHING_LEFT = 1;
  /// One piece with all its corners on the sides, such as the whole box.
  static constexpr unsigned int ON_SIDES = 2;
  static constexpr unsigned int CLIPPED = 3;

  std::vector<Piece> pieces;
  /// Corners at crossings are rounded to multiples of it; 0 leaves them as they are.
  double epsilon = 0;
  /// One of the three above, once clipped.
  unsigned int status = 0;

  /// The box as minimum u, minimum v, maximum u, maximum v. Without a callback edges are straight.
  void clipToBox(double const box[4], AxisIntersectionCallback callback = nullptr,
                 void* userData = nullptr);

  static ClipPoint defaultAxisIntersection(void* userData, ClipPoint const& a, ClipPoint const& b,
                                           double value, int axis, double epsilon);

 private:
  struct Side;
  using Corners = std::vector<ClipPoint>;

  void clipAgainstSide(Side const& side);
  Corners insertCrossings(Corners marked, Side const& side) const;
  ClipPoint axisIntersection(ClipPoint const& a, ClipPoint const& b, Side const& side) const;

  AxisIntersectionCallback m_callback = nullptr;
  void* m_userData = nullptr;
};

}  // namespace pxg::geometry
