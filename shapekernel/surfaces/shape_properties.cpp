// Properties of the shape of a surface: sides that collapse to a point, opposite sides that
// coincide, corners, and planarity.

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "shapekernel/curves/unit.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/surface_caches.h"

namespace pxg::geometry {

namespace {

constexpr double EPSILON = std::numeric_limits<double>::epsilon();

/// Computes the unit directions of a row of control points just before and just after its knots.
class RowTangents {
 public:
  RowTangents(ControlNet const& net, int axis, int row, bool isPeriodic, double tolerance)
      : m_points(makeBezierRow(net, axis, row)),
        m_length(net.axes[axis].degree + 1),
        m_isPeriodic(isPeriodic),
        m_tolerance(tolerance) {}

  math::Vec3<double> before(int knot) const {
    int const i = knot * m_length;
    if (knot > 0) return direction(i - 2, i - 1);
    return m_isPeriodic ? direction(int(m_points.size()) - 1, 0) : math::Vec3<double>();
  }
  math::Vec3<double> after(int knot) const {
    int const i = knot * m_length, end = int(m_points.size());
    if (i < end) return direction(i, i + 1);
    return m_isPeriodic ? direction(end - 1, 0) : math::Vec3<double>();
  }

 private:
  math::Vec3<double> direction(int from, int to) const {
    return (m_points[to].euclidean() - m_points[from].euclidean()).normalized(m_tolerance);
  }

  Array<WeightedPoint> m_points;
  int m_length;  // number of control points of a Bezier segment
  bool m_isPeriodic;
  double m_tolerance;
};

}  // namespace

void NURBSSurface::knotTangentsU(Vec& before, Vec& after, int knot, int row) const {
  RowTangents const tangents(m_net, 0, row, m_periodic[0], m_nurbsPointEpsilon);
  before = tangents.before(knot);
  after = tangents.after(knot);
}

void NURBSSurface::knotTangentsV(Vec& before, Vec& after, int column, int knot) const {
  RowTangents const tangents(m_net, 1, column, m_periodic[1], m_nurbsPointEpsilon);
  before = tangents.before(knot);
  after = tangents.after(knot);
}

int NURBSSurface::degeneratedSides() const {
  if (known().degeneratedSides < 0) checkAndSetDegeneratedSides();
  return known().degeneratedSides;
}

// A side counts as collapsed if it has no tangent at one of its knots, neither just before nor just
// after the knot.
void NURBSSurface::checkAndSetDegeneratedSides() const {
  known().degeneratedSides = 0;
  if (isEmpty()) return;
  auto const check = [&](int side, int axis, int row) {
    RowTangents const tangents(m_net, axis, row, m_periodic[axis], m_nurbsPointEpsilon);
    for (int knot = 0; knot <= m_net.axes[axis].numIntervals(); ++knot) {
      if (tangents.before(knot) == Vec() && tangents.after(knot) == Vec()) {
        known().degeneratedSides |= side;
      }
    }
  };
  check(DEGENERATED_V_MIN, 0, 0);
  check(DEGENERATED_V_MAX, 0, numPointsV() - 1);
  check(DEGENERATED_U_MIN, 1, 0);
  check(DEGENERATED_U_MAX, 1, numPointsU() - 1);
}

unsigned int NURBSSurface::isOnDegeneratedSide(double u, double v, double tolerance) const {
  int const sides = degeneratedSides();
  if (sides == 0) return 0;
  auto const isNear = [&](int side, double knot, double t) {
    return tolerance >= std::abs(knot - t) ? sides & side : 0;
  };
  return isNear(DEGENERATED_U_MIN, knotsU().front(), u) |
         isNear(DEGENERATED_U_MAX, knotsU().back(), u) |
         isNear(DEGENERATED_V_MAX, knotsV().back(), v) |
         isNear(DEGENERATED_V_MIN, knotsV().front(), v);
}

int NURBSSurface::degeneratedSidesOfParams(double& u, double& v, double tolerance) const {
  int const sides = degeneratedSides();
  if (sides == 0) return 0;
  int found = 0;
  auto const snap = [&](int side, double knot, double& t, double distance) {
    if (!(sides & side) || !(distance < tolerance)) return;
    t = knot;
    found |= side;
  };
  // The sides are checked one after the other. If the domain is narrower than the tolerance, the
  // parameter ends up at the last knot.
  snap(DEGENERATED_U_MIN, knotsU().front(), u, u - knotsU().front());
  snap(DEGENERATED_U_MAX, knotsU().back(), u, knotsU().back() - u);
  snap(DEGENERATED_V_MIN, knotsV().front(), v, v - knotsV().front());
  snap(DEGENERATED_V_MAX, knotsV().back(), v, knotsV().back() - v);
  return found;
}

bool NURBSSurface::isClosedAlong(int axis, double tolerance) const {
  if (!known().closedness.isKnown) checkAndSetClosed(tolerance);
  return known().closedness.along[axis];
}

void NURBSSurface::resetClosed(int axis) const {
  known().closedness.isKnown = known().closedness.along[axis] = false;
}

void NURBSSurface::checkAndSetClosed(double tolerance) const {
  known().closedness = {};
  known().closedness.isKnown = true;
  if (isEmpty()) return;
  for (int axis : {0, 1}) {
    Vec2<double> const across = m_net.axes[axis].domain(), along = m_net.axes[1 - axis].domain();
    /// Returns whether two points on opposite sides coincide. Each point is given by the parameter
    /// of its side and the parameter along the side.
    auto const coincide = [&](double side1, double t1, double side2, double t2) {
      Vec p, q;
      eval(p, axis == 0 ? Uv(side1, t1) : Uv(t1, side1));
      eval(q, axis == 0 ? Uv(side2, t2) : Uv(t2, side2));
      return isWithin(p, q, tolerance);
    };
    double const start = across.x, end = across.y, middle = (along.x + along.y) * 0.5;
    bool const isCollapsed =
        (coincide(start, along.x, start, along.y) || coincide(end, along.x, end, along.y)) &&
        (coincide(start, along.x, start, middle) || coincide(end, along.x, end, middle));
    int const numSteps = m_net.axes[axis].numPoints;
    bool isClosed = !isCollapsed;
    for (int k = 0; k <= numSteps && isClosed; ++k) {
      double const t = along.x + k * (along.y - along.x) / numSteps;
      isClosed = coincide(start, t, end, t);
    }
    known().closedness.along[axis] = isClosed;
  }
}

Array<double> const& NURBSSurface::g1Discontinuities(int axis) const {
  if (!known().g1DiscontinuitiesValid) checkAndSetG1Discontinuities();
  return known().g1Discontinuities[axis];
}

void NURBSSurface::checkAndSetG1Discontinuities() const {
  double const maxAngle = m_nurbsG1MaxAngle * std::numbers::pi / 180;
  for (int axis : {0, 1}) {
    Axis const& along = m_net.axes[axis];
    Array<char> isCorner(along.knots.size(), false);
    // Without inner knots, no row has to be looked at.
    int const numRows = along.numIntervals() < 2 ? 0 : m_net.axes[1 - axis].numPoints;
    for (int row = 0; row < numRows; ++row) {
      RowTangents const tangents(m_net, axis, row, m_periodic[axis], m_nurbsPointEpsilon);
      for (int knot = 1; knot < along.numIntervals(); ++knot) {
        Vec const before = tangents.before(knot), after = tangents.after(knot);
        if (before == Vec() && after == Vec()) continue;
        if (before.angle(after, true) > maxAngle) isCorner[knot] = true;
      }
    }
    Array<double>& corners = known().g1Discontinuities[axis];
    corners.clear();
    for (std::size_t i = 0; i < isCorner.size(); ++i) {
      if (isCorner[i]) corners.push_back(along.knots[i]);
    }
  }
  known().g1DiscontinuitiesValid = true;
}

void NURBSSurface::setNurbsG1MaxAngle(double degrees) const {
  m_nurbsG1MaxAngle = degrees;
  known().g1DiscontinuitiesValid = false;
}

void NURBSSurface::resetPlanarFlags() const { known().planarity = Planarity::UNKNOWN; }

auto NURBSSurface::planarity() const -> Planarity {
  if (known().planarity == Planarity::UNKNOWN) computePlanarFlags();
  return known().planarity;
}

// A surface is planar if all cells of its control net are flat and parallel to each other. A single
// patch of degree 1 must be flat and have a right angle at its first corner.
void NURBSSurface::computePlanarFlags() const {
  known().planarity = Planarity::CURVED;
  if (isEmpty()) return;
  // An edge no longer than EPSILON counts as collapsed. On a rational surface the limit grows with
  // the coordinates, because the division by weights moves coinciding control points apart.
  double const rounding = isRational() ? 8 * EPSILON : 0;
  auto const edge = [&](int i0, int j0, int i1, int j1) {
    Vec const start = point(i0, j0);
    return (point(i1, j1) - start).normalized(std::max(EPSILON, rounding * start.length()));
  };
  /// Returns the normal of the cell of the control net whose last corner is point (i, j). If an
  /// edge of the cell has collapsed, the opposite edge is used.
  auto const cellNormal = [&](int i, int j) {
    Vec u = edge(i - 1, j - 1, i, j - 1), v = edge(i - 1, j - 1, i - 1, j);
    if (u == Vec()) u = edge(i - 1, j, i, j);
    if (v == Vec()) v = edge(i, j - 1, i, j);
    return u.cross(v).normalized(EPSILON);
  };

  if (degreeU() == 1 && degreeV() == 1 && numPointsU() == 2 && numPointsV() == 2) {
    Vec const u = edge(0, 0, 1, 0), v = edge(0, 0, 0, 1);
    Vec const normal = u.cross(v).normalized(EPSILON), diagonal = point(1, 1) - point(0, 0);
    // The largest allowed distance of the last corner from the plane of the other three. It depends
    // on the unit and on the size of the rectangle. Otherwise surfaces in metres could deviate from
    // a plane by a millimetre.
    double const accuracy = 0.001 * std::min({1.0, unitOf(*this), diagonal.length()});
    if (std::abs(u.dot(v)) <= EPSILON && !(normal == Vec()) &&
        std::abs(diagonal.dot(normal)) < accuracy) {
      known().planarity = Planarity::SIMPLE_PLANE;
    }
    return;
  }

  constexpr double MAX_ANGLE = 0.01 * std::numbers::pi / 180;
  Vec const reference = cellNormal(1, 1);
  if (reference == Vec()) return;
  for (int j = 1; j < numPointsV(); ++j) {
    for (int i = 1; i < numPointsU(); ++i) {
      Vec const normal = cellNormal(i, j);
      if (!(normal == Vec()) && math::angleBetween(reference, normal) > MAX_ANGLE) return;
      // The normal doesn't depend on the last corner of the cell, so this corner is checked
      // separately.
      if (std::abs(edge(i - 1, j - 1, i, j).dot(reference)) > MAX_ANGLE) return;
    }
  }
  known().planarity = Planarity::PLANAR;
}

BoundingBox<NURBSSurface::Uv> const& NURBSSurface::boundingBox2D() const {
  if (!caches().boxes.isDomainKnown) computeBoundingBox2D();
  return caches().boxes.domain;
}

void NURBSSurface::computeBoundingBox2D() const {
  caches().boxes.domain = {};
  if (!isEmpty()) {
    Vec2<double> const u = domainRangeU(), v = domainRangeV();
    caches().boxes.domain = {{u.x, v.x}, {u.y, v.y}};
  }
  caches().boxes.isDomainKnown = true;
}

// Variants of the functions above for u and v.

void NURBSSurface::resetClosedU() const { resetClosed(0); }
void NURBSSurface::resetClosedV() const { resetClosed(1); }
Array<double> const& NURBSSurface::g1DiscontinuitiesU() const { return g1Discontinuities(0); }
Array<double> const& NURBSSurface::g1DiscontinuitiesV() const { return g1Discontinuities(1); }

}  // namespace pxg::geometry
