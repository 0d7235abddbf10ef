/*
 * Stores surfaces column by column: one property of all surfaces is written before the next
 * property starts. The payload has no names or offsets for these sections, so SurfaceRecords::read
 * must consume them in exactly the order in which writeSurfaces emits them, and the flags tell
 * both sides which optional sections a surface has. Reading fills flat arrays that the records
 * refer to by index. Afterwards, set builds single surfaces from these arrays, and link connects
 * them once they all exist.
 */
#include "shapekernel/exchange/surface_records.h"

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

using Surface = Face::Surface;

// Flags of a surface, in addition to CURVE_RATIONAL and BEZIER_SPLINE.
constexpr unsigned int PERIODIC[] = {2, 4};
constexpr unsigned int CLOSED_U = 8;
constexpr unsigned int CLOSED_V = 0x10;
constexpr unsigned int HAS_NEIGHBORS = 0x20;
constexpr unsigned int HAS_TRANSFORM = 0x80;

// Compares each multiplicity with the one that follows from the degree and from whether the knot
// is an end knot. If all agree, the list carries no information and writeSurfaces leaves it out.
bool isBezierSpline(int degree, std::span<int const> multiplicities) {
  for (std::size_t i = 0; i < multiplicities.size(); ++i) {
    bool const isEnd = i == 0 || i + 1 == multiplicities.size();
    if (multiplicities[i] != bezierMultiplicity(degree, isEnd)) return false;
  }
  return true;
}

// Gives NO_ID for a null surface and also for one that isn't in the map, so a link to a surface
// outside the payload is dropped when writing.
std::uint32_t numberOf(Surface const* surface, SurfaceNumbers const& numbers) {
  auto const found = surface ? numbers.find(surface) : numbers.end();
  return found == numbers.end() ? NO_ID : found->second;
}

unsigned int surfaceFlags(Surface const& surface, SurfaceNumbers const& numbers) {
  unsigned int flags = 0;
  if (surface.isRational()) flags |= CURVE_RATIONAL;
  if (surface.isPeriodicU()) flags |= PERIODIC[0];
  if (surface.isPeriodicV()) flags |= PERIODIC[1];
  // The tolerance is scaled by the unit of the surface, so that the result doesn't depend on
  // whether the model is in millimetres or metres.
  double const closed = lengths::CLOSED_SURFACE * unitOf(surface);
  if (surface.isClosedU(closed)) flags |= CLOSED_U;
  if (surface.isClosedV(closed)) flags |= CLOSED_V;
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    if (numberOf(surface.neighbor(side), numbers) != NO_ID) flags |= HAS_NEIGHBORS;
  }
  // One flag covers both directions. If only one of them has Bezier multiplicities, both lists are
  // written.
  if (isBezierSpline(surface.degreeU(), surface.knotMultiplicitiesU()) &&
      isBezierSpline(surface.degreeV(), surface.knotMultiplicitiesV())) {
    flags |= BEZIER_SPLINE;
  }
  if (isWorthStoring(surface.evalTransform())) flags |= HAS_TRANSFORM;
  return flags;
}

void writeNeighbors(PayloadWriter& out, Surface const& surface, SurfaceNumbers const& numbers,
                    int indexWidth) {
  unsigned int orientations = 0;
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    std::uint32_t const neighbor = numberOf(surface.neighbor(side), numbers);
    out.integer(neighbor, indexWidth);
    // Packs two bits per side into one byte, which has room for four sides. For example,
    // orientation 2 on side 1 gives 2 << 2 = 8, and link gets it back as 8 >> 2 & 3 = 2.
    if (neighbor != NO_ID) orientations |= (surface.neighborOrientation(side) & 3) << 2 * side;
  }
  out.integer(orientations, 1);
}

/// Writes the control points: first x of all points, then y, z and the weights. Each row of points
/// along u is written by a separate call of PayloadWriter::run.
void writePoints(PayloadWriter& out, Surface const& surface) {
  std::size_t const row = surface.numPointsU();
  auto const points = surface.points();
  for (int c = 0; c < 3; ++c) {
    for (std::size_t first = 0; first < points.size(); first += row) {
      out.run<double>(row, [&](std::size_t i) { return points[first + i][c]; });
    }
  }
  auto const weights = surface.weights();
  // The reader expects weights exactly for surfaces with CURVE_RATIONAL, so weights() must be
  // empty for all others. Otherwise every later section would be read from the wrong position.
  for (std::size_t first = 0; first < weights.size(); first += row) {
    out.run<double>(row, [&](std::size_t i) { return weights[first + i]; });
  }
}

}  // namespace

void writeMatrix(PayloadWriter& out, math::Mat4<double> const& matrix) {
  out.run<double>(16, [&](std::size_t i) { return matrix[i]; });
}

math::Mat4<double> readMatrix(PayloadReader& in) {
  math::Mat4<double> matrix;
  in.run<double>(16, [&](std::size_t i, double value) { matrix[i] = value; });
  return matrix;
}

void writeSurfaces(PayloadWriter& out, std::span<Surface const* const> surfaces,
                   SurfaceNumbers const& numbers, RecordWidths const& widths, int indexWidth) {
  // The flags are computed once, because the column of flags and the choice of optional sections
  // below must agree.
  Array<unsigned int> flags;
  flags.reserve(surfaces.size());
  for (Surface const* s : surfaces) flags.push_back(surfaceFlags(*s, numbers));

  // Interleaves the two directions: even entries are u, odd ones v. Entry 5, for example, is the v
  // value of surface 2, which read finds at 2 * 2 + 1.
  auto const writePairs = [&](int width, auto u, auto v) {
    out.column(2 * surfaces.size(), width, [&](std::size_t i) {
      return i % 2 == 0 ? (surfaces[i / 2]->*u)() : (surfaces[i / 2]->*v)();
    });
  };
  writePairs(widths.degree, &Surface::degreeU, &Surface::degreeV);
  out.column(flags.size(), widths.flags, [&](std::size_t i) { return flags[i]; });
  writePairs(widths.count, &Surface::numPointsU, &Surface::numPointsV);
  writePairs(widths.count, &Surface::numKnotsU, &Surface::numKnotsV);

  auto const forEach = [&](unsigned int flag, bool isSet, auto write) {
    for (std::size_t i = 0; i < surfaces.size(); ++i) {
      if (bool(flags[i] & flag) == isSet) write(*surfaces[i]);
    }
  };
  auto const writeMultiplicities = [&](std::span<int const> values) {
    out.column(values.size(), widths.degree, [&](std::size_t k) { return values[k]; });
  };
  auto const writeKnots = [&](std::span<double const> knots) {
    out.run<double>(knots.size(), [&](std::size_t k) { return knots[k]; });
  };
  // All u lists come before the first v list, as in the loop over the axes in read. The knots
  // below follow the same rule, but the periods are grouped by surface.
  forEach(BEZIER_SPLINE, false, [&](auto& s) { writeMultiplicities(s.knotMultiplicitiesU()); });
  forEach(BEZIER_SPLINE, false, [&](auto& s) { writeMultiplicities(s.knotMultiplicitiesV()); });
  forEach(HAS_NEIGHBORS, true, [&](auto& s) { writeNeighbors(out, s, numbers, indexWidth); });
  for (Surface const* s : surfaces) {
    if (s->isPeriodicU()) out.value(s->periodU());
    if (s->isPeriodicV()) out.value(s->periodV());
  }
  for (Surface const* s : surfaces) writePoints(out, *s);
  for (Surface const* s : surfaces) writeKnots(s->knotsU());
  for (Surface const* s : surfaces) writeKnots(s->knotsV());
  // The flag is set only if isWorthStoring has accepted the transform, so the pointer isn't null
  // here.
  forEach(HAS_TRANSFORM, true, [&](auto& s) { writeMatrix(out, s.evalTransform()->matrix()); });
}

void SurfaceRecords::read(PayloadReader& in, std::size_t count, RecordWidths const& widths,
                          int indexWidth) {
  // The initialisers of one declaration run from left to right, so the columns are consumed in the
  // order in which they were written. Changing the order of these variables would change the
  // format.
  auto const degrees = in.column(2 * count, widths.degree), flags = in.column(count, widths.flags),
             numPoints = in.column(2 * count, widths.count),
             numKnots = in.column(2 * count, widths.count);
  std::size_t totalKnots = 0;
  for (std::uint32_t n : numKnots) totalKnots += n;
  // The counts come from the payload. They are compared with the bytes that are left before any
  // array grows, so that a damaged count can't cause a huge allocation.
  if (!in.has(totalKnots, sizeof(double))) return;

  m_records.resize(count);
  m_multiplicities.reserve(totalKnots);
  for (int axis : {0, 1}) {
    for (std::size_t i = 0; i < count; ++i) {
      std::size_t const k = 2 * i + axis;
      m_records[i].flags = flags[i];
      // firstKnot must be taken before readMultiplicities appends the values of this axis.
      m_records[i].axes[axis] = {degrees[k], numPoints[k], numKnots[k], 0, m_multiplicities.size()};
      readMultiplicities(in, m_multiplicities, degrees[k], flags[i], numKnots[k], widths.degree);
    }
  }
  readNeighbors(in, indexWidth);
  for (Record& record : m_records) {
    for (int axis : {0, 1}) {
      if (record.flags & PERIODIC[axis]) record.axes[axis].period = in.value<double>();
    }
  }
  for (Record& record : m_records) readPoints(in, record);
  // Knots and multiplicities are parallel arrays, so firstKnot is valid for both.
  m_knots.resize(m_multiplicities.size());
  for (int axis : {0, 1}) {
    for (Record const& record : m_records) {
      double* const knots = m_knots.data() + record.axes[axis].firstKnot;
      in.run<double>(record.axes[axis].numKnots, [&](std::size_t i, double t) { knots[i] = t; });
    }
  }
  for (Record& record : m_records) {
    if (record.flags & HAS_TRANSFORM) record.transform = readMatrix(in);
  }
}

void SurfaceRecords::readNeighbors(PayloadReader& in, int indexWidth) {
  for (Record& record : m_records) {
    // Records without the flag keep NO_ID on all sides, and link then never looks at their
    // orientations.
    record.neighbors.fill(NO_ID);
    if (!(record.flags & HAS_NEIGHBORS)) continue;
    for (std::uint32_t& neighbor : record.neighbors) neighbor = in.integer(indexWidth);
    record.orientations = in.value<unsigned char>();
  }
}

void SurfaceRecords::readPoints(PayloadReader& in, Record& record) {
  bool const isRational = record.flags & CURVE_RATIONAL;
  std::size_t const row = record.axes[0].numPoints, count = row * record.axes[1].numPoints;
  // An index is kept instead of a pointer, because m_points may move when the points of later
  // surfaces are appended.
  record.firstPoint = m_points.size();
  // isRational counts as 0 or 1 here. A rational grid of 4 by 5 points needs 20 * 4 * 8 = 640
  // bytes.
  if (!in.has(count, (3 + isRational) * sizeof(double))) return;
  // The weight starts as 1, which remains for surfaces that aren't rational.
  m_points.resize(record.firstPoint + count, Vec4<double>(0, 0, 0, 1));
  Vec4<double>* const points = m_points.data() + record.firstPoint;
  for (int c = 0; c < 3 + isRational; ++c) {
    // If a row is empty, count is 0 too, so the loop ends although `first` wouldn't advance.
    for (std::size_t first = 0; first < count; first += row) {
      in.run<double>(row, [&](std::size_t i, double x) { points[first + i][c] = x; });
    }
  }
  dropSparePoints(in, record);
}

/// If there are more points than the knots need, keeps only the first ones of every row.
void SurfaceRecords::dropSparePoints(PayloadReader& in, Record& record) {
  std::size_t needed[2];
  for (int axis : {0, 1}) {
    Axis const& along = record.axes[axis];
    needed[axis] = numDefinedPoints(static_cast<int>(along.degree), multiplicities(along));
    // setSurface gets no number of points and relies on the knots. With fewer points than they
    // define, it would read past the grid.
    if (needed[axis] > along.numPoints) in.refuse();
  }
  // Spare rows at the end need no work, because the needed rows already lie together at the start.
  // Only spare points within the rows leave gaps.
  if (!in.isGood() || needed[0] == record.axes[0].numPoints) return;
  Vec4<double>* const points = m_points.data() + record.firstPoint;
  for (std::size_t j = 0; j < needed[1]; ++j) {
    // Closes the gaps in place. With 5 stored and 4 needed points per row, row 1 moves from index
    // 5 to 4 and row 2 from 10 to 8. Rows must be moved in ascending order, so that none is
    // overwritten before it has been copied.
    std::copy_n(points + j * record.axes[0].numPoints, needed[0], points + j * needed[0]);
  }
}

// Requires an index below the number of surfaces that were read. Neighbours aren't set here,
// because they may not exist yet; link does that later.
void SurfaceRecords::set(std::size_t i, Surface& surface) const {
  Record const& record = m_records[i];
  auto const &u = record.axes[0], &v = record.axes[1];
  surface.setSurface(
      static_cast<int>(u.degree), static_cast<int>(v.degree), m_points.data() + record.firstPoint,
      static_cast<int>(u.numKnots), m_knots.data() + u.firstKnot, multiplicities(u).data(),
      static_cast<int>(v.numKnots), m_knots.data() + v.firstKnot, multiplicities(v).data(), 0);
  if (record.flags & PERIODIC[0]) surface.setPeriodicU(true, u.period);
  if (record.flags & PERIODIC[1]) surface.setPeriodicV(true, v.period);
  if (record.flags & HAS_TRANSFORM) {
    SmartPtr<NURBSSurface::EvalTransform> const transform = NURBSSurface::createEvalTransform();
    transform->matrix() = record.transform;
    surface.setEvalTransform(transform);
  }
}

void SurfaceRecords::link(std::span<SmartPtr<Surface> const> surfaces) const {
  for (std::size_t i = 0; i < m_records.size(); ++i) {
    for (unsigned int side = 0; surfaces[i] && side < side::COUNT; ++side) {
      std::uint32_t const neighbor = m_records[i].neighbors[side];
      // Skips sides without a neighbour, indices beyond the list, and neighbours that no face
      // uses.
      if (neighbor >= surfaces.size() || !surfaces[neighbor]) continue;
      surfaces[i]->setNeighbor(side, surfaces[neighbor].get(),
                               m_records[i].orientations >> 2 * side & 3);
    }
  }
}

}  // namespace pxg::geometry
