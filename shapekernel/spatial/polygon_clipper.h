// Cuts a polygon of the parameter plane down to a box, or against any lines, as pieces that keep
// the polygon's corners.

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

/// On the straight edge. The data is not used.
SHAPEKERNEL_EXPORT ClipPoint defaultAxisIntersection(void* userData, ClipPoint const& a,
                                                     ClipPoint const& b, double value, int axis,
                                                     double epsilon);

/// Cuts polygons against one line after the other. Which corners lie where is told by a class
/// derived from it, such as the one for boxes below.
class SHAPEKERNEL_EXPORT PolygonClipper {
 public:
  /// Corners in order; after the last comes the first.
  using Piece = std::list<ClipPoint>;

  virtual ~PolygonClipper() = default;

  /// To begin with, the polygon.
  std::vector<Piece> pieces;

  /// The line to cut at, with the inside on its left, and the flags of corners on it and inside.
  Vec2<double> linePoint, lineDirection;
  unsigned int onBit = 0, innerBit = 0;
  /// Corners at crossings are rounded to multiples of it; 0 leaves them as they are.
  double epsilon = 0;

  // While the line is a side of a box.
  unsigned int status = 0;  // of the clipped box
  int axis = 0;             // 0 for a line of constant u, 1 for v
  AxisIntersectionCallback intersectionCallback = nullptr;
  void* userData = nullptr;

  /// Leaves of each piece what lies inside.
  void clipAgainstSide();
  /// Inserts the corners at which a classified piece crosses the line, and links the corners on it
  /// in pairs: between the two of a pair the line runs through the piece.
  void linkSideCrossings(Piece& piece);
  /// Where the line through two corners meets the line to cut at.
  ClipPoint lineIntersection(ClipPoint const& a, ClipPoint const& b) const;

  /// Gives the corners their flags for the line. Here these are only taken away. False for what is
  /// no polygon, which is emptied.
  virtual bool classify(Piece& piece);
  /// The corner where an edge crosses the line.
  virtual ClipPoint intersect(ClipPoint const& a, ClipPoint const& b);
};

/// For one use: put a polygon in as the only piece, call clipToBox, take the pieces.
class SHAPEKERNEL_EXPORT BoxClipper : public PolygonClipper {
 public:
  // What the status says.
  static constexpr unsigned int NOTHING_LEFT = 1;
  /// One piece with all its corners on the sides, such as the whole box.
  static constexpr unsigned int ON_SIDES = 2;
  static constexpr unsigned int CLIPPED = 3;

  /// The box as minimum u, minimum v, maximum u, maximum v. Without a callback edges are straight.
  void clipToBox(double const box[4], AxisIntersectionCallback callback = nullptr,
                 void* userData = nullptr);

  /// Where an edge of the polygon crosses the side, as the callback says; bridges are straight.
  ClipPoint axisIntersection(ClipPoint const& a, ClipPoint const& b) const;

  /// Moves corners onto the side that all but lie on it.
  bool classify(Piece& piece) override;
  ClipPoint intersect(ClipPoint const& a, ClipPoint const& b) override;
};

}  // namespace pxg::geometry
