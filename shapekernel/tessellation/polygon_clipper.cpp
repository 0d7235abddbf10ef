// Cuts a polygon against one side of the box after the other.
//
// Where the polygon meets a side, its corners there are sorted along the side and linked in pairs:
// between the two of a pair the side runs through the polygon. A piece is then found by walking
// along the polygon and crossing over at each link.

#include "shapekernel/tessellation/polygon_clipper.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

namespace pxg::geometry {

struct BoxClipper::Side {
  int axis;  // 0 for a line of constant u
  double value;
  double inward;   // 1 where the inside has larger values, else -1
  double forward;  // along the other axis, with the inside on the left
  unsigned int onBit, innerBit;

  unsigned int mask() const { return onBit | innerBit; }
  double position(ClipPoint const& corner) const { return forward * corner.point[1 - axis]; }
};

namespace {

constexpr unsigned int VISITED = 1;
constexpr double SNAP_DISTANCE = 10 * std::numeric_limits<float>::epsilon();
constexpr double EQUAL_SQUARED_DISTANCE = 0x1p-46;

double roundTo(double step, double x) { return step > 0 ? step * std::round(x / step) : x; }

double cross(Vec2<double> const& a, Vec2<double> const& b) { return a.x * b.y - a.y * b.x; }

bool isFinite(ClipPoint const& corner) {
  return std::isfinite(corner.point.x) && std::isfinite(corner.point.y);
}

/// Where the polygon changes sides, or one end of where it touches the side.
struct Meeting {
  double position;
  int order;             // among meetings at the same position
  std::size_t corner;    // the one next to the inside where the polygon changes sides
  std::size_t otherEnd;  // of the corners that lie on the side one after the other
  bool changesSides;
  bool leavesInside;  // else it comes back there
};

/// Where the corners meet the side, run by run of those that lie on it.
template <typename Side>
std::vector<Meeting> findMeetings(std::vector<ClipPoint> const& corners, Side const& side) {
  auto const place = [&](ClipPoint const& corner) { return corner.flags & side.mask(); };
  std::size_t const size = corners.size();
  std::size_t start = 0;
  while (start < size && place(corners[start]) == side.onBit) ++start;
  std::vector<Meeting> meetings;
  if (start == size) return meetings;
  for (std::size_t i = 1; i <= size; ++i) {
    std::size_t const first = (start + i) % size;
    if (place(corners[first]) != side.onBit) continue;
    while (place(corners[(start + i + 1) % size]) == side.onBit) ++i;
    std::size_t const last = (start + i) % size;
    ClipPoint const& before = corners[(first + size - 1) % size];
    ClipPoint const& after = corners[(last + 1) % size];
    bool const wasInside = place(before) == side.innerBit;
    bool const changesSides = place(before) != place(after);
    auto const meet = [&](std::size_t corner, std::size_t otherEnd, int order, bool leavesInside) {
      meetings.push_back(
          {corners[corner].key, order, corner, otherEnd, changesSides, leavesInside});
    };
    if (changesSides) {
      meet(wasInside ? first : last, wasInside ? last : first, 0, wasInside);
    } else {
      // Two meetings at one position: the order tells on which side of the corner the polygon lies.
      Vec2<double> const& point = corners[first].point;
      bool const turnsLeft = cross(before.point - point, after.point - point) > 0;
      meet(first, last, 0, wasInside);
      meet(last, first, turnsLeft == wasInside ? -1 : 1, !wasInside);
    }
  }
  return meetings;
}

/// Links the corners between which the side runs through the polygon.
void linkMeetings(std::vector<Meeting>& meetings, std::vector<ClipPoint>& corners) {
  std::stable_sort(meetings.begin(), meetings.end(), [](Meeting const& a, Meeting const& b) {
    return std::tie(a.position, a.order) < std::tie(b.position, b.order);
  });
  // Corners of the polygon on the way to the partner belong to the piece.
  auto const towards = [&](Meeting const& from, double to) {
    if (!from.changesSides) return from.corner;
    double const end = corners[from.otherEnd].key;
    bool const isBetween = std::min(from.position, to) <= end && end <= std::max(from.position, to);
    return isBetween ? from.otherEnd : from.corner;
  };
  for (auto it = meetings.begin(); it != meetings.end(); it += 2) {
    // The next one, unless rounding made crossings change places: then pieces would end outside.
    auto const partner = std::find_if(it + 1, meetings.end(), [&](Meeting const& meeting) {
      return meeting.leavesInside != it->leavesInside;
    });
    std::rotate(it + 1, partner, partner + 1);
    Meeting const &a = it[0], &b = it[1];
    if (a.corner == b.otherEnd && b.corner == a.otherEnd) continue;  // the polygon leads there
    ClipPoint& first = corners[towards(a, b.position)];
    ClipPoint& second = corners[towards(b, first.key)];
    first.link = &second;
    second.link = &first;
  }
}

}  // namespace

void BoxClipper::clipToBox(double const box[4], AxisIntersectionCallback callback, void* userData) {
  m_callback = callback ? callback : defaultAxisIntersection;
  m_userData = userData;
  for (Side const& side :
       {Side{0, box[0], 1, -1, 0x10, 0x100}, Side{1, box[1], 1, 1, 0x80, 0x800},
        Side{0, box[2], -1, 1, 0x20, 0x200}, Side{1, box[3], -1, -1, 0x40, 0x400}}) {
    clipAgainstSide(side);
  }
  auto const isInside = [](ClipPoint const& corner) {
    return (corner.flags & ClipPoint::INSIDE) == ClipPoint::INSIDE;
  };
  status = pieces.empty()                                                  ? NOTHING_LEFT
           : pieces.size() > 1 || std::ranges::any_of(pieces[0], isInside) ? CLIPPED
                                                                           : ON_SIDES;
}

void BoxClipper::clipAgainstSide(Side const& side) {
  std::vector<Piece> remaining;
  for (Piece const& piece : pieces) {
    if (piece.size() < 3 || !std::ranges::all_of(piece, isFinite)) continue;
    Corners corners = insertCrossings(Corners(piece.begin(), piece.end()), side);
    std::vector<Meeting> meetings = findMeetings(corners, side);
    linkMeetings(meetings, corners);

    for (std::size_t start = 0; start < corners.size(); ++start) {
      if (corners[start].flags & VISITED) continue;
      Piece part;
      unsigned int anyFlags = 0;
      bool isOutside = false;
      auto const visit = [&](ClipPoint& corner) {
        corner.flags |= VISITED;
        anyFlags |= corner.flags;
        if (!(corner.flags & side.mask())) isOutside = true;
        if (!part.empty() &&
            (part.back().point - corner.point).squaredLength() <= EQUAL_SQUARED_DISTANCE) {
          return;
        }
        part.push_back(corner);
        part.back().link = nullptr;
      };
      std::size_t i = start;
      do {
        visit(corners[i]);
        if (ClipPoint* const partner = corners[i].link) {
          part.back().flags |= ClipPoint::BRIDGE_END;
          visit(*partner);
          i = static_cast<std::size_t>(partner - corners.data());
        }
        i = (i + 1) % corners.size();
      } while (i != start);
      // Without a corner inside it is flat.
      if (!isOutside && (anyFlags & side.innerBit) && part.size() >= 3) {
        remaining.push_back(std::move(part));
      }
    }
  }
  pieces = std::move(remaining);
}

/// The corners, marked by the side, and between them those at crossings.
BoxClipper::Corners BoxClipper::insertCrossings(Corners marked, Side const& side) const {
  for (ClipPoint& corner : marked) {
    corner.flags &= ~(side.mask() | VISITED);
    corner.link = nullptr;
    double& x = corner.point[side.axis];
    if (std::abs(side.value - x) <= SNAP_DISTANCE) {
      x = side.value;
      corner.flags |= side.onBit;
    } else if ((x - side.value) * side.inward > 0) {
      corner.flags |= side.innerBit;
    }
    corner.key = side.position(corner);
  }
  auto const place = [&](ClipPoint const& corner) { return corner.flags & side.mask(); };

  Corners corners;
  corners.reserve(2 * marked.size());
  for (std::size_t i = 0; i < marked.size(); ++i) {
    ClipPoint const& corner = marked[i];
    ClipPoint const& before = marked[i == 0 ? marked.size() - 1 : i - 1];
    ClipPoint const& after = marked[i + 1 == marked.size() ? 0 : i + 1];
    bool const isOn = place(corner) == side.onBit;
    if (!isOn && place(before) != side.onBit && place(before) != place(corner)) {
      corners.push_back(axisIntersection(before, corner, side));
      corners.back().key = side.position(corners.back());
      corners.back().flags |= side.onBit;
      corners.back().link = nullptr;
    }
    corners.push_back(corner);
    // A corner that only touches the side meets it twice.
    if (isOn && place(before) == place(after) && place(before) != side.onBit) {
      corners.push_back(corner);
    }
  }

  return corners;
}

ClipPoint BoxClipper::axisIntersection(ClipPoint const& a, ClipPoint const& b,
                                       Side const& side) const {
  if (!(a.flags & ClipPoint::BRIDGE_END)) {
    return m_callback(m_userData, a, b, side.value, side.axis, epsilon);
  }
  ClipPoint crossing = defaultAxisIntersection(nullptr, a, b, side.value, side.axis, epsilon);
  crossing.flags |= ClipPoint::BRIDGE_END;
  return crossing;
}

ClipPoint BoxClipper::defaultAxisIntersection(void*, ClipPoint const& a, ClipPoint const& b,
                                              double value, int axis, double epsilon) {
  double const s = (value - a.point[axis]) / (b.point[axis] - a.point[axis]);
  int const other = 1 - axis;
  ClipPoint crossing;
  crossing.point[axis] = roundTo(epsilon, value);
  crossing.point[other] = roundTo(epsilon, (1 - s) * a.point[other] + s * b.point[other]);
  return crossing;
}

}  // namespace pxg::geometry
