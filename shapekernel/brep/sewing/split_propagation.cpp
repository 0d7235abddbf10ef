// Continues the cuts of one surface in its neighbours.
//
// A cut along a line of constant u or v ends on two sides of the surface. In the neighbour on each
// side, the cut continues along the line of constant u or v that begins closest to this end. From
// there it continues in the next surface, until the end of the surface row.

#include <algorithm>
#include <set>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"

namespace pxg::geometry {

namespace {

using Point = Vec3<double>;
using Record = Body::SurfaceArrayPropagateData;

/// Selects a side of a surface on which its cuts end: the side at the upper or the lower bound of
/// the parameter that runs along the cuts. evalFixedU, evalFixedV and the searches for a parameter
/// work on this side from now on.
///
/// The sides for cuts in u and for cuts in v are stored in different slots of the surface, because
/// a surface row can cross the same surface in both directions.
void selectSide(Record const& record, bool upper) {
  record.surface->setFixedParameterSlot((record.valuesAreV ? 0 : 2) + (upper ? 1 : 0));
}

void prepareSides(Record& record) {
  NURBSSurface const& surface = *record.surface;
  std::span<double const> const knots = record.valuesAreV ? surface.knotsU() : surface.knotsV();
  record.rangeLow = knots.front();
  record.rangeHigh = knots.back();
  record.reached = false;
  for (bool const upper : {false, true}) {
    double const bound = upper ? record.rangeHigh : record.rangeLow;
    selectSide(record, upper);
    record.valuesAreV ? surface.setFixedU(bound, 0xFF) : surface.setFixedV(bound, 0xFF);
  }
}

/// Returns the points in space at which the cuts of a record end on one side of its surface.
Array<Point> endsOfCuts(Record const& record, bool upper) {
  selectSide(record, upper);
  Array<Point> ends;
  for (double const t : record.values) {
    Point& end = ends.emplace_back();
    record.valuesAreV ? record.surface->evalFixedU(end, t) : record.surface->evalFixedV(end, t);
  }
  return ends;
}

class CutPropagation {
 public:
  CutPropagation(double distanceTolerance, double acceptDistance)
      : m_tolerance(distanceTolerance),
        m_fineTolerance(0.1 * distanceTolerance),
        m_acceptDistance(std::max(10 * distanceTolerance, acceptDistance)) {}

  /// Continues the cuts of the surface `source` in all surfaces after it, up to `end`. towardsFront
  /// tells whether the iterators run from the back of the surface row to its front.
  template <typename Iterator>
  void run(Iterator source, Iterator end, bool towardsFront) const {
    auto const leavesAtUpperBound = [&](Record const& record) {
      return record.swapOtherParameter == towardsFront;
    };
    Array<Point> ends = endsOfCuts(*source, leavesAtUpperBound(*source));
    for (Iterator record = std::next(source); record != end; ++record) {
      bool const leavesAtUpper = leavesAtUpperBound(*record);
      selectSide(*record, !leavesAtUpper);
      continueCuts(*record, ends);
      ends = endsOfCuts(*record, leavesAtUpper);
    }
  }

 private:
  /// Finds the parameters at which the cuts of the previous surface continue in the surface of
  /// `record`. `ends` are the points in space at which these cuts reach the shared edge. The search
  /// for each cut starts from the parameter of the cut before it, if that cut was found.
  void continueCuts(Record& record, Array<Point> const& ends) const {
    double t = 0;
    record.values.clear();
    for (Point const& end : ends) {
      auto const find = [&](double pointTolerance, bool startGiven) {
        Point found;
        if (record.valuesAreV) {
          record.surface->findParameterFixedU(t, found, end, pointTolerance, m_fineTolerance,
                                              startGiven);
        } else {
          record.surface->findParameterFixedV(t, found, end, pointTolerance, m_fineTolerance,
                                              startGiven);
        }
        return isWithin(found, end, m_acceptDistance);
      };
      record.reached = (record.reached && find(m_tolerance, true)) || find(m_tolerance, false);
      if (record.reached) record.reached = find(m_fineTolerance, true);
      record.values.push_back(t);
    }
  }

  double m_tolerance, m_fineTolerance;
  // A cut counts as continued if its end in one surface is closer than this to the point where it
  // continues in the next surface.
  double m_acceptDistance;
};

}  // namespace

void propagateSurfaceArrayValues(std::list<Record>& records, std::list<Record>::iterator source,
                                 double distanceTolerance, double acceptDistance) {
  for (Record const& record : records) record.surface->enableFixedParameterEval(4);
  for (Record& record : records) prepareSides(record);
  CutPropagation const propagation(distanceTolerance, acceptDistance);
  propagation.run(std::make_reverse_iterator(std::next(source)), records.rend(), true);
  propagation.run(source, records.end(), false);
}

void Body::propagateSplitValues(std::list<SurfaceArrayPropagateData>& records,
                                Surface const* surface, std::list<double> const& values,
                                bool valuesAreV, FaceSet const& faces) const {
  records.clear();
  std::list<SurfaceOrientTupel> row;
  neighboredSurfaces(row, surface, valuesAreV, nullptr);
  auto const isOutside = [&](SurfaceOrientTupel const& entry) {
    return entry.surface->isEmpty() || !faces.contains(faceIdx(entry.surface));
  };
  auto const start = std::find_if(row.begin(), row.end(), [&](SurfaceOrientTupel const& entry) {
    return entry.surface == surface;
  });
  if (start == row.end() || isOutside(*start)) return;

  // Cuts the row off on both sides of `start`, before the first surface whose face isn't in
  // `faces`.
  auto const first = std::find_if(std::make_reverse_iterator(start), row.rend(), isOutside).base();
  auto const last = std::find_if(start, row.end(), isOutside);
  auto source = records.end();
  for (auto entry = first; entry != last; ++entry) {
    bool const isCrossed = side::isCrossed(entry->orientation);
    records.push_back({entry->surface,
                       entry->orientation,
                       entry->swapOtherParameter,
                       valuesAreV != isCrossed,
                       {}});
    if (entry != start) continue;
    source = std::prev(records.end());
    source->values.assign(values.begin(), values.end());
  }
  propagateSurfaceArrayValues(records, source, lengths::COARSEST_SAMPLING * unitOf(*this),
                              lengths::SIDE_GAP * unitOf(*this));
}

}  // namespace pxg::geometry
