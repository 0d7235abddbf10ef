// Finds the closest point of a surface to a query point, starting from parameters near it. It uses
// Newton steps that reduce the squared distance.
//
// Four rules make the search robust:
//   - A parameter at an end of its range stays there while moving it inwards would increase the
//     distance.
//   - If the second derivatives don't indicate a minimum, the surface is treated as flat.
//   - If a step increases the distance, it is shortened.
//   - At a crease, the search continues on the other side only if the distance falls there.
//     Otherwise it stays on the crease, and may move along it.

#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "shapekernel/curves/knot_vector.h"
#include "shapekernel/curves/parametric_base.h"
#include "shapekernel/surfaces/basis.h"

namespace pxg::geometry {

/// The range in which one parameter is searched.
struct SearchRange {
  double first;
  double last;
  KnotVector knots;  ///< creases may lie at knots whose multiplicity is at least the degree
  /// True if the range is the whole domain, so that the search may continue at the other end of a
  /// closed shape.
  bool isWhole;
};

/// Searches for a closest point. Evaluate is a function that takes u and v and returns the
/// Derivatives<2> there.
template <typename Evaluate>
class Descent {
 public:
  using Vec = math::Vec3<double>;

  Descent(Vec const& queryPoint, SearchRange const& u, SearchRange const& v, Evaluate evaluate)
      : m_queryPoint(queryPoint), m_ranges{u, v}, m_evaluate(evaluate) {}

  /// Improves the parameters `uv` and returns the surface point there. Stops when the point lies
  /// within `distance` of the query point, or when the line between the two is perpendicular to the
  /// surface, with `epsilon` as the tolerance for the cosine.
  Vec run(math::Vec2<double>& uv, double distance, double epsilon) {
    double const none[2] = {};
    Evaluation here = evaluateAt(moved({{uv.x, uv.y}, {}}, none)), best = here;
    while (here.distance > distance * distance && m_numEvaluations <= MOST_EVALUATIONS) {
      bool isFree[2], isDone = true;
      for (int axis : {0, 1}) isFree[axis] = !staysAtEnd(here, axis);
      for (int axis : {0, 1}) {
        double const slope = here.slope(axis);
        isDone &= !isFree[axis] ||
                  slope * slope <= epsilon * epsilon * here.sqrSpeed(axis) * here.distance;
      }
      if (isDone || !step(here, isFree[0], isFree[1])) break;
      if (here.distance <= best.distance) best = here;
    }
    uv = {best.at[0], best.at[1]};
    return best.d[0];
  }

 private:
  static constexpr int MOST_EVALUATIONS = 17;
  /// The fraction to which a step is shortened after it has increased the distance. If only one
  /// parameter is changed, fractionUpToCrease may return a better fraction.
  static constexpr double USUAL_FRACTION = 0.25;

  /// Second derivatives of half the squared distance to the query point, or approximations of them.
  struct Bends {
    double along[2], mixed;

    double determinant() const { return along[0] * along[1] - mixed * mixed; }
    bool haveMinimum() const {
      return along[0] > 0 && along[1] > 0 && determinant() > 1e-12 * along[0] * along[1];
    }
  };

  struct Position {
    double at[2];
    /// For a parameter at a crease or at an end of its range, the side on which the search is: 1
    /// for larger parameters, -1 for smaller ones. For all other parameters 0.
    int side[2];
  };
  struct Evaluation : Position {
    Derivatives<2> d;
    Vec offset;       ///< vector from the query point to the surface point
    double distance;  ///< squared distance to the query point

    Vec const& tangent(int axis) const { return d[1 + axis]; }
    // Derivatives of half the squared distance to the query point: `slope` is the first derivative
    // along one axis, `bend` the second. `bends` returns all second derivatives.
    double slope(int axis) const { return offset.dot(tangent(axis)); }
    double bend(int axis) const { return sqrSpeed(axis) + offset.dot(d[4 + axis]); }
    Bends bends() const {
      return {{bend(0), bend(1)}, tangent(0).dot(tangent(1)) + offset.dot(d[3])};
    }
    /// Returns the second derivatives that half the squared distance would have if the surface were
    /// flat, with the same tangents.
    Bends bendsOfTangents() const {
      return {{sqrSpeed(0), sqrSpeed(1)}, tangent(0).dot(tangent(1))};
    }

    double sqrSpeed(int axis) const { return tangent(axis).squaredLength(); }
    bool leadsOut(int axis) const { return this->side[axis] * slope(axis) > 0; }
  };

  Evaluation evaluateAt(Position const& position) {
    ++m_numEvaluations;
    double t[2];
    for (int axis : {0, 1}) {
      // At a crease, the parameter is moved by a rounding error to the side being searched, so that
      // the derivatives of this side are returned.
      SearchRange const& range = m_ranges[axis];
      t[axis] = position.at[axis];
      if (range.first < t[axis] && t[axis] < range.last) {
        t[axis] += position.side[axis] * roundingError(axis);
      }
    }
    Evaluation evaluation{position, m_evaluate(t[0], t[1]), {}, {}};
    evaluation.offset = evaluation.d[0] - m_queryPoint;
    evaluation.distance = evaluation.offset.squaredLength();
    return evaluation;
  }

  /// Returns whether a parameter must stay where it is, at a crease or at an end of its range. If
  /// the distance falls on the other side of the crease, moves `here` to that side and returns
  /// false.
  bool staysAtEnd(Evaluation& here, int axis) {
    SearchRange const& range = m_ranges[axis];
    if (!(range.first < range.last)) return true;
    if (!here.leadsOut(axis)) return false;
    Position next = here;
    next.side[axis] = -here.side[axis];
    bool const isAtFirst = here.at[axis] == range.first;
    if (isAtFirst || here.at[axis] == range.last) {
      if (!range.isWhole || m_crossedSeam[axis]) return true;
      m_crossedSeam[axis] = true;
      next.at[axis] = isAtFirst ? range.last : range.first;
    }
    Evaluation const there = evaluateAt(next);
    // The surface may have a gap at the crease or seam. The search stays on its side if the
    // distance to the query point would grow by more than `gap` on the other side. The limit
    // depends on the length of the surface, because small models have smaller gaps.
    double const length = std::sqrt(here.sqrSpeed(axis)) * (range.last - range.first);
    double const gap = std::min(ParametricBase::m_doublePointEpsilon, 1e-5 * length);
    bool const isConnected = std::sqrt(there.distance) <= std::sqrt(here.distance) + gap;
    if (!isConnected || there.leadsOut(axis)) return true;
    here = there;
    return false;
  }

  /// Makes one step that reduces the distance. isFreeU and isFreeV tell which parameters may
  /// change. Returns false if no such step is found.
  bool step(Evaluation& here, bool isFreeU, bool isFreeV) {
    double move[2] = {};
    double const u = here.slope(0), v = here.slope(1);
    bool const isBoth = isFreeU && isFreeV;
    Bends bends = here.bends();
    // If the second derivatives don't indicate a minimum, uses those of a flat surface.
    if (isBoth && !bends.haveMinimum()) bends = here.bendsOfTangents();
    if (isBoth && bends.haveMinimum()) {
      move[0] = (bends.mixed * v - bends.along[1] * u) / bends.determinant();
      move[1] = (bends.mixed * u - bends.along[0] * v) / bends.determinant();
      // If one parameter would cross a crease or an end of its range, only the other one is
      // changed.
      if (here.side[0] * move[0] < 0) return step(here, false, true);
      if (here.side[1] * move[1] < 0) return step(here, true, false);
      keepInRange(here, bends, move);
    } else {
      auto const alone = [&](int axis) {
        double const bend =
            isBoth || !(here.bend(axis) > 0) ? here.sqrSpeed(axis) : here.bend(axis);
        return bend > 0 ? -here.slope(axis) / bend : 0;
      };
      if (isFreeU) move[0] = alone(0);
      if (isFreeV) move[1] = alone(1);
    }

    for (bool isCut = false; m_numEvaluations <= MOST_EVALUATIONS; isCut = true) {
      Position const next = moved(here, move);
      constexpr double EPSILON = std::numeric_limits<double>::epsilon();
      if (!(std::abs(next.at[0] - here.at[0]) > EPSILON) &&
          !(std::abs(next.at[1] - here.at[1]) > EPSILON)) {
        return false;
      }
      Evaluation const there = evaluateAt(next);
      if (there.distance <= here.distance * (1 + 4 * EPSILON)) {
        here = there;
        return true;
      }
      if (isCut || !cutAtCrease(here, move)) {
        double const fraction = isBoth ? USUAL_FRACTION : fractionUpToCrease(here, there, move);
        move[0] *= fraction;
        move[1] *= fraction;
      }
    }
    return false;
  }

  /// If a step leaves the ranges, replaces it by the best step within them: one parameter ends at
  /// its bound, and the other is adjusted to that. Where the tangents along u and v are nearly
  /// parallel, a step without this adjustment would end far away from the closest point.
  void keepInRange(Evaluation const& here, Bends const& bends, double* move) const {
    double const newton[2] = {move[0], move[1]};
    double least = std::numeric_limits<double>::max();
    for (int axis : {0, 1}) {
      int const other = 1 - axis;
      double const ahead = here.at[axis] + newton[axis], bound = inRange(axis, ahead);
      if (ahead == bound) continue;
      double const end = bound - here.at[axis];
      double const best = -(here.slope(other) + bends.mixed * end) / bends.along[other];
      double const rest = inRange(other, here.at[other] + best) - here.at[other];
      double const change =
          end * (here.slope(axis) + bends.mixed * rest + bends.along[axis] * end / 2) +
          rest * (here.slope(other) + bends.along[other] * rest / 2);
      if (change >= least) continue;
      least = change;
      move[axis] = end;
      move[other] = rest;
    }
  }

  /// Limits a parameter to its range. NaN becomes the start of the range.
  double inRange(int axis, double t) const {
    return std::min(std::max(m_ranges[axis].first, t), m_ranges[axis].last);
  }

  /// Returns the fraction to which a step is shortened after it has increased the distance.
  ///
  /// If the distance falls from both ends of the step towards its middle, there may be a crease
  /// between them. Then the tangents to the distance function at both ends are extended, and the
  /// step ends where they intersect.
  static double fractionUpToCrease(Evaluation const& here, Evaluation const& there,
                                   double const* move) {
    double const atHere = here.slope(0) * move[0] + here.slope(1) * move[1];
    double const atThere = there.slope(0) * move[0] + there.slope(1) * move[1];
    if (!(atThere > 0)) return USUAL_FRACTION;
    double const rise = (there.distance - here.distance) / 2;
    return std::clamp((atThere - rise) / (atThere - atHere), 0.01, 0.99);
  }

  Position moved(Position const& from, double const* move) const {
    Position to = from;
    for (int axis : {0, 1}) {
      SearchRange const& range = m_ranges[axis];
      double& t = to.at[axis];
      t = inRange(axis, t + move[axis]);
      int const crease = findCrease(axis, t);
      if (crease > 0) t = range.knots.knots[crease];
      if (t == from.at[axis] && from.side[axis] != 0) continue;
      to.side[axis] = t == range.first  ? 1
                      : t == range.last ? -1
                      : crease == 0     ? 0
                      : move[axis] > 0  ? -1
                                        : 1;
    }
    return to;
  }

  /// Shortens a step so that it ends at the first crease that it crosses. Returns false if it
  /// crosses none.
  bool cutAtCrease(Position const& from, double* move) const {
    double fraction = 1;
    for (int axis : {0, 1}) {
      SearchRange const& range = m_ranges[axis];
      double const start = from.at[axis], length = move[axis];
      int const last = int(range.knots.knots.size()) - 1, direction = length > 0 ? 1 : -1;
      if (length == 0) continue;
      for (int k = int(findInterval(start, range.knots.knots)) + (length > 0); 0 < k && k < last;
           k += direction) {
        double const atKnot = (range.knots.knots[k] - start) / length;
        if (atKnot >= fraction) break;
        if (atKnot > 0 && isCrease(range, k)) fraction = atKnot;
      }
    }
    move[0] *= fraction;
    move[1] *= fraction;
    return fraction < 1;
  }

  static bool isCrease(SearchRange const& range, int knot) {
    return range.knots.multiplicities[knot] >= range.knots.degree;
  }
  /// Returns the index of the inner knot at t if the surface may have a crease there, otherwise 0.
  int findCrease(int axis, double t) const {
    SearchRange const& range = m_ranges[axis];
    if (range.knots.knots.size() < 3) return 0;
    int const k = int(findInterval(t + roundingError(axis), range.knots.knots));
    return t - range.knots.knots[k] <= roundingError(axis) && isCrease(range, k) ? k : 0;
  }
  /// Returns a length in the domain that is as small as a rounding error.
  double roundingError(int axis) const {
    SearchRange const& range = m_ranges[axis];
    return 4 * std::numeric_limits<double>::epsilon() *
           std::max(std::abs(range.first), std::abs(range.last));
  }

  Vec m_queryPoint;
  SearchRange m_ranges[2];
  Evaluate m_evaluate;
  int m_numEvaluations = 0;
  bool m_crossedSeam[2] = {};
};

}  // namespace pxg::geometry
