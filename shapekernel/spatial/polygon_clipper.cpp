// Clips a polygon against one line after another, such as the sides of a box.
//
// The polygon gets a corner wherever it meets the line. These corners are sorted along the line and
// linked in pairs, so that between two linked corners the line runs through the polygon. To find a
// resulting piece, the algorithm walks along the polygon and, at each corner with a link, jumps to
// the linked corner.

#include "shapekernel/spatial/polygon_clipper.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

namespace pxg::geometry {

namespace {

constexpr unsigned int VISITED = 1;
/// Corners at most this far from a side of the box are moved onto it. Without this, rounding errors
/// would leave pieces of almost no width beside the box.
constexpr double SNAP_DISTANCE = 10 * std::numeric_limits<float>::epsilon();
/// The square of 2^-23, the relative rounding error of floats. Successive corners of a piece are
/// merged when their squared distance is at most this value.
constexpr double EQUAL_SQUARED_DISTANCE = 0x1p-46;

double roundTo(double step, double x) { return step > 0 ? step * std::round(x / step) : x; }

double cross(Vec2<double> const& a, Vec2<double> const& b) { return a.x * b.y - a.y * b.x; }

bool isFinite(ClipPoint const& corner) {
  return std::isfinite(corner.point.x) && std::isfinite(corner.point.y);
}

/// A position where the polygon crosses the line, or one end of a stretch where it only touches the
/// line.
struct Meeting {
  double position;
  int order;  // decides which of several meetings at the same position comes first
  // index of the corner on the line. Where the polygon crosses the line and has several corners on
  // it, this is the corner next to the inside.
  std::size_t corner;
  // index of the corner at the other end of the run of consecutive corners on the line
  std::size_t otherEnd;
  bool changesSides;
  bool leavesInside;  // true where the polygon leaves the inside, false where it enters
};

using Corners = std::vector<ClipPoint*>;

/// Returns pointers to the corners of a piece, so that they can be reached by index.
Corners cornersOf(PolygonClipper::Piece& piece) {
  Corners corners;
  corners.reserve(piece.size());
  for (ClipPoint& corner : piece) corners.push_back(&corner);
  return corners;
}

/// Finds where a polygon meets the line. Consecutive corners on the line count as one meeting if
/// the polygon crosses the line there, and as two if it returns to the side from which it came.
std::vector<Meeting> findMeetings(Corners const& corners, unsigned int onBit,
                                  unsigned int innerBit) {
  auto const sideOf = [&](std::size_t i) { return corners[i]->flags & (onBit | innerBit); };
  std::size_t const size = corners.size();
  std::size_t start = 0;
  while (start < size && sideOf(start) == onBit) ++start;
  std::vector<Meeting> meetings;
  if (start == size) return meetings;
  for (std::size_t i = 1; i <= size; ++i) {
    std::size_t const first = (start + i) % size;
    if (sideOf(first) != onBit) continue;
    while (sideOf((start + i + 1) % size) == onBit) ++i;
    std::size_t const last = (start + i) % size;
    std::size_t const before = (first + size - 1) % size, after = (last + 1) % size;
    bool const wasInside = sideOf(before) == innerBit;
    bool const changesSides = sideOf(before) != sideOf(after);
    auto const meet = [&](std::size_t corner, std::size_t otherEnd, int order, bool leavesInside) {
      meetings.push_back(
          {corners[corner]->key, order, corner, otherEnd, changesSides, leavesInside});
    };
    if (changesSides) {
      meet(wasInside ? first : last, wasInside ? last : first, 0, wasInside);
    } else {
      // The polygon touches the line here without crossing it. This counts as two meetings: one
      // where the polygon leaves its side of the line, and one where it returns. When both have the
      // same position, `order` decides which of them comes first, and so with which other meetings
      // they are paired. The right order depends on whether the polygon bends to the left or to the
      // right.
      Vec2<double> const& point = corners[first]->point;
      bool const turnsLeft =
          cross(corners[before]->point - point, corners[after]->point - point) > 0;
      meet(first, last, 0, wasInside);
      meet(last, first, turnsLeft == wasInside ? -1 : 1, !wasInside);
    }
  }
  return meetings;
}

/// Links pairs of corners on the line, so that the line runs through the polygon between them.
void linkMeetings(std::vector<Meeting>& meetings, Corners const& corners) {
  std::stable_sort(meetings.begin(), meetings.end(), [](Meeting const& a, Meeting const& b) {
    return std::tie(a.position, a.order) < std::tie(b.position, b.order);
  });
  // Returns the corner at which a link begins. `to` is the position at which the link ends. The
  // link normally begins at the corner of the meeting `from`. But the polygon may run along the
  // line from there towards `to`. The link then begins at the last corner of this run, so that the
  // corners in between stay part of the resulting piece.
  auto const towards = [&](Meeting const& from, double to) {
    if (!from.changesSides) return from.corner;
    double const end = corners[from.otherEnd]->key;
    bool const isBetween = std::min(from.position, to) <= end && end <= std::max(from.position, to);
    return isBetween ? from.otherEnd : from.corner;
  };
  for (auto it = meetings.begin(); it != meetings.end(); it += 2) {
    // Pairs the meeting with the next one at which the polygon crosses the line in the opposite
    // direction. This is normally the very next meeting, but rounding errors can exchange two
    // crossings. With a wrong partner, a piece would continue on the wrong side of the line.
    auto const partner = std::find_if(it + 1, meetings.end(), [&](Meeting const& meeting) {
      return meeting.leavesInside != it->leavesInside;
    });
    std::rotate(it + 1, partner, partner + 1);
    Meeting const &a = it[0], &b = it[1];
    // No link is needed where the polygon itself connects the two corners.
    if (a.corner == b.otherEnd && b.corner == a.otherEnd) continue;
    ClipPoint& first = *corners[towards(a, b.position)];
    ClipPoint& second = *corners[towards(b, first.key)];
    first.link = &second;
    second.link = &first;
  }
}

}  // namespace

ClipPoint defaultAxisIntersection(void*, ClipPoint const& a, ClipPoint const& b, double value,
                                  int axis, double epsilon) {
  double const s = (value - a.point[axis]) / (b.point[axis] - a.point[axis]);
  int const other = 1 - axis;
  ClipPoint crossing;
  crossing.point[axis] = roundTo(epsilon, value);
  crossing.point[other] = roundTo(epsilon, (1 - s) * a.point[other] + s * b.point[other]);
  return crossing;
}

void PolygonClipper::clipAgainstSide() {
  std::vector<Piece> remaining;
  for (Piece& piece : pieces) {
    if (!classify(piece)) continue;
    linkSideCrossings(piece);
    Corners const corners = cornersOf(piece);
    // The positions along the line are no longer needed. From here on, `key` is the index of the
    // corner.
    for (std::size_t i = 0; i < corners.size(); ++i) corners[i]->key = static_cast<double>(i);

    for (std::size_t start = 0; start < corners.size(); ++start) {
      if (corners[start]->flags & VISITED) continue;
      Piece newPiece;
      unsigned int anyFlags = 0;
      bool isOutside = false;
      auto const visit = [&](ClipPoint& corner) {
        corner.flags |= VISITED;
        anyFlags |= corner.flags;
        if (!(corner.flags & (onBit | innerBit))) isOutside = true;
        if (!newPiece.empty() &&
            (newPiece.back().point - corner.point).squaredLength() <= EQUAL_SQUARED_DISTANCE) {
          return;
        }
        newPiece.push_back(corner);
        newPiece.back().link = nullptr;
      };
      std::size_t i = start;
      do {
        visit(*corners[i]);
        if (ClipPoint* const partner = corners[i]->link) {
          newPiece.back().flags |= ClipPoint::BRIDGE_END;
          visit(*partner);
          i = static_cast<std::size_t>(partner->key);
        }
        i = (i + 1) % corners.size();
      } while (i != start);
      // Keeps only pieces that have a corner inside. Without one, a piece has no area.
      if (!isOutside && (anyFlags & innerBit) && newPiece.size() >= 3) {
        remaining.push_back(std::move(newPiece));
      }
    }
  }
  pieces = std::move(remaining);
}

void PolygonClipper::linkSideCrossings(Piece& piece) {
  if (piece.empty()) return;
  auto const sideOf = [&](ClipPoint const& corner) { return corner.flags & (onBit | innerBit); };
  unsigned int const first = sideOf(piece.front());
  ClipPoint before = piece.back();
  for (auto corner = piece.begin(); corner != piece.end(); ++corner) {
    bool const isOn = sideOf(*corner) == onBit;
    if (!isOn && sideOf(before) != onBit && sideOf(before) != sideOf(*corner)) {
      ClipPoint crossing = intersect(before, *corner);
      crossing.flags |= onBit;
      crossing.link = nullptr;
      piece.insert(corner, crossing);
    }
    unsigned int const after =
        std::next(corner) == piece.end() ? first : sideOf(*std::next(corner));
    bool const onlyTouches = isOn && sideOf(before) == after && after != onBit;
    before = *corner;
    // Inserts the corner a second time, because the polygon both arrives at the line and leaves it
    // there. Each of the two corners can then get a link of its own.
    if (onlyTouches) corner = piece.insert(std::next(corner), before);
  }
  for (ClipPoint& corner : piece) corner.key = corner.point.dot(lineDirection);
  Corners const corners = cornersOf(piece);
  std::vector<Meeting> meetings = findMeetings(corners, onBit, innerBit);
  linkMeetings(meetings, corners);
}

ClipPoint PolygonClipper::lineIntersection(ClipPoint const& a, ClipPoint const& b) const {
  Vec2<double> const edge = b.point - a.point;
  double const t = cross(linePoint - a.point, lineDirection) / cross(edge, lineDirection);
  Vec2<double> const position = a.point + edge * t;
  ClipPoint crossing;
  crossing.point = {roundTo(epsilon, position.x), roundTo(epsilon, position.y)};
  return crossing;
}

bool PolygonClipper::classify(Piece& piece) {
  if (piece.size() < 3 || !std::ranges::all_of(piece, isFinite)) piece.clear();
  for (ClipPoint& corner : piece) {
    corner.flags &= ~(onBit | innerBit | VISITED);
    corner.link = nullptr;
  }
  return !piece.empty();
}

ClipPoint PolygonClipper::intersect(ClipPoint const& a, ClipPoint const& b) {
  return lineIntersection(a, b);
}

void BoxClipper::clipToBox(double const box[4], AxisIntersectionCallback callback, void* data) {
  intersectionCallback = callback ? callback : defaultAxisIntersection;
  userData = data;
  struct Side {
    int axis;
    unsigned int onBit, innerBit;
    Vec2<double> point, direction;
  };
  for (Side const& side : {Side{0, 0x10, 0x100, {box[0], box[3]}, {0, -1}},
                           Side{1, 0x80, 0x800, {box[0], box[1]}, {1, 0}},
                           Side{0, 0x20, 0x200, {box[2], box[1]}, {0, 1}},
                           Side{1, 0x40, 0x400, {box[2], box[3]}, {-1, 0}}}) {
    axis = side.axis;
    onBit = side.onBit;
    innerBit = side.innerBit;
    linePoint = side.point;
    lineDirection = side.direction;
    clipAgainstSide();
  }
  auto const isInside = [](ClipPoint const& corner) {
    return (corner.flags & ClipPoint::INSIDE) == ClipPoint::INSIDE;
  };
  status = pieces.empty()                                                  ? NOTHING_LEFT
           : pieces.size() > 1 || std::ranges::any_of(pieces[0], isInside) ? CLIPPED
                                                                           : ON_SIDES;
}

bool BoxClipper::classify(Piece& piece) {
  if (!PolygonClipper::classify(piece)) return false;
  double const side = linePoint[axis];
  // The sign of `inward` tells in which direction along the axis the inside lies. The inside is to
  // the left of the line.
  double const inward = axis == 0 ? -lineDirection.y : lineDirection.x;
  for (ClipPoint& corner : piece) {
    double& x = corner.point[axis];
    if (std::abs(side - x) <= SNAP_DISTANCE) {
      x = side;
      corner.flags |= onBit;
    } else if ((x - side) * inward > 0) {
      corner.flags |= innerBit;
    }
  }
  return true;
}

ClipPoint BoxClipper::intersect(ClipPoint const& a, ClipPoint const& b) {
  return axisIntersection(a, b);
}

ClipPoint BoxClipper::axisIntersection(ClipPoint const& a, ClipPoint const& b) const {
  if (!(a.flags & ClipPoint::BRIDGE_END)) {
    return intersectionCallback(userData, a, b, linePoint[axis], axis, epsilon);
  }
  ClipPoint crossing = defaultAxisIntersection(nullptr, a, b, linePoint[axis], axis, epsilon);
  crossing.flags |= ClipPoint::BRIDGE_END;
  return crossing;
}

}  // namespace pxg::geometry
