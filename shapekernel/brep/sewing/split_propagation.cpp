// Carries the cuts of one surface on into its neighbours.
//
// A cut along an isoline ends on two sides of the surface. Behind each of them it goes on along the
// isoline of the next surface that begins closest to its end, and so from surface to surface.

#include <algorithm>
#include <set>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/closeness.h"
#include "shapekernel/brep/model_lengths.h"

namespace pxg::geometry {

namespace {

using Point = Vec3<double>;
using Record = Body::SurfaceArrayPropagateData;

/// Makes the side current on which the cuts of a record end, at the lower or the upper bound. Each
/// direction has slots of its own, for a row may cross a surface in both.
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

/// Where the cuts of a record end on one of its sides.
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

  /// Goes through the records behind the source, which are those before it in the row or after it.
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
  /// Finds where cuts go on that end on the current side. Each search starts from the cut before.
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
  double m_acceptDistance;  // within which a cut counts as continued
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

  // A face that takes no part ends the row on its side.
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
