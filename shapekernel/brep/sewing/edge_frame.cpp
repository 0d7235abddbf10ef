#include "shapekernel/brep/sewing/edge_frame.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "shapekernel/foundation/disjoint_sets.h"

namespace pxg::geometry {

/// Angles that differ by less than this, in radians, count as equal.
constexpr double ROUNDING = 1e-3;

EdgeFrame::EdgeFrame(Face::TrimLoopSegment const& segment) {
  constexpr double STEP = 1e-3;  // fraction of the curve's parameter range
  Vec2<double> const range = segment.domainRange();
  auto const uvAt = [&](double fraction) {
    Vec2<double> uv;
    segment.eval(uv, std::lerp(range.x, range.y, fraction));
    return uv;
  };
  Vec3<double> before, after;
  segment.surface()->eval(before, uvAt(0.5 - STEP));
  segment.surface()->eval(after, uvAt(0.5 + STEP));
  segment.surface()->evalNormal(normal, uvAt(0.5));
  inward = normal.cross(after - before).normalized(std::numeric_limits<double>::min());
}

double angleInside(EdgeFrame const& a, EdgeFrame const& b) {
  double const angle = std::atan2(-b.inward.dot(a.normal), b.inward.dot(a.inward));
  return angle < ROUNDING ? angle + 2 * std::numbers::pi : angle;
}

// A wedge is a pair of segments that may be linked, with the angle that a solid would fill between
// their faces.
//
// Accepts the wedges one by one, but skips a wedge if one of its segments is in an accepted wedge
// already. Wedges between faces that are connected by links come first, because these faces belong
// to the same solid. Narrow wedges come before wide ones, because a wide wedge may lie between two
// touching solids and span the gap between them.
//
// Then examines each line on which several edges lie, and adds up the angles of the accepted wedges
// around it. A sum of more than a full circle means that solids overlap or are inside out, so the
// choice isn't reliable. Then only the wedges between connected faces are kept. There is one
// exception: if all wedges around the line have the same angle, as with copies of one solid, all of
// them are kept.
std::vector<NumberedPair> chooseWedges(std::vector<Wedge> wedges, std::size_t numSegments) {
  DisjointSets lines(numSegments);
  for (Wedge& wedge : wedges) {
    wedge.angle = std::round(wedge.angle / ROUNDING);
    lines.join(wedge.segments.a, wedge.segments.b);
  }
  std::ranges::stable_sort(
      wedges, {}, [](Wedge const& wedge) { return std::pair(!wedge.isConnected, wedge.angle); });
  std::vector<bool> isTaken(numSegments);
  std::erase_if(wedges, [&](Wedge const& wedge) {
    auto const [a, b] = wedge.segments;
    if (isTaken[a] || isTaken[b]) return true;
    isTaken[a] = isTaken[b] = true;
    return false;
  });

  struct Line {
    double total = 0, widest = 0;
    int numWedges = 0;

    bool isClear() const {
      return total * ROUNDING < 2 * std::numbers::pi + numWedges * ROUNDING ||
             total == numWedges * widest;
    }
  };
  std::vector<Line> around(numSegments);
  for (Wedge const& wedge : wedges) {
    Line& line = around[lines.find(wedge.segments.a)];
    line.total += wedge.angle;
    line.widest = std::max(line.widest, wedge.angle);
    ++line.numWedges;
  }
  std::vector<NumberedPair> chosen;
  for (Wedge const& wedge : wedges) {
    if (wedge.isConnected || around[lines.find(wedge.segments.a)].isClear()) {
      chosen.push_back(wedge.segments);
    }
  }
  return chosen;
}

}  // namespace pxg::geometry
