#include "shapekernel/tessellation/grid_misses.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/tessellation/bilinear_patch.h"
#include "shapekernel/tessellation/cell_diagonal.h"

namespace pxg::geometry {

namespace {

/// The two triangles of a cell. Corners stand for low and high u, first at low v.
struct SplitCell {
  Vec3<double> a, b, c, d;
  bool isRising = takesRisingDiagonal((d - a).squaredLength(), (c - b).squaredLength());

  double width() const { return std::max((b - a).length(), (d - c).length()); }
  double height() const { return std::max((c - a).length(), (d - b).length()); }

  /// The point at a place of the unit square.
  Vec3<double> at(double x, double y) const {
    if (isRising) return x > y ? a + (b - a) * x + (d - b) * y : a + (c - a) * y + (d - c) * x;
    return x + y < 1 ? a + (b - a) * x + (c - a) * y : d + (c - d) * (1 - x) + (b - d) * (1 - y);
  }
  /// How far a point of the surface is from the one opposite on the common edge, squared: where the
  /// triangles form a ridge, that edge is farther from the surface than the surface from them.
  double sqrHeight(Vec3<double> const& offset) const { return square(alongNormal(offset)); }
  double sqrDistTo(Vec3<double> const& p) const {
    return isRising ? std::min(sqrDistToTriangle(p, a, b, d), sqrDistToTriangle(p, a, d, c))
                    : std::min(sqrDistToTriangle(p, a, b, c), sqrDistToTriangle(p, c, b, d));
  }
  /// How far the corners are from a plane between them.
  double twist() const { return std::abs(alongNormal(a - b - c + d)) / 4; }

 private:
  static double square(double x) { return x * x; }
  double alongNormal(Vec3<double> const& offset) const {
    Vec3<double> const normal = (d - a).cross(c - b);
    double const length = normal.length();
    return length > 0 ? offset.dot(normal) / length : 0;
  }
};

/// How far the middle of a side is from its chord.
double bend(NURBSSurface const& surface, Vec2<double> const& start, Vec2<double> const& end,
            Vec3<double> const& first, Vec3<double> const& last) {
  Vec3<double> middle;
  surface.eval(middle, (start + end) * 0.5);
  Vec3<double> const chord = last - first, offset = middle - first;
  double const sqrLength = chord.squaredLength();
  return (sqrLength > 0 ? offset - chord * (offset.dot(chord) / sqrLength) : offset).length();
}

/// Whether the chords between sample lines are close to a line of the surface, each tested at that
/// many steps less one.
bool areChordsClose(Face::Surface const& surface, bool alongV, int numSteps, double limit) {
  Array<double> const& lines = alongV ? surface.sampleSlotV(0) : surface.sampleSlotU(0);
  std::vector<double> places;
  places.reserve((lines.size() - 1) * numSteps + 1);
  for (std::size_t i = 0; i + 1 < lines.size(); ++i) {
    for (int k = 0; k < numSteps; ++k) {
      places.push_back(lines[i] + double(k) / numSteps * (lines[i + 1] - lines[i]));
    }
  }
  places.push_back(lines.back());
  std::vector<Vec3<double>> points(places.size());
  alongV ? surface.evalPointsFixedU(points, surface.sampleSlotU(0).front(), places)
         : surface.evalPointsFixedV(points, places, surface.sampleSlotV(0).front());
  for (std::size_t i = 0; i + 1 < points.size(); i += numSteps) {
    Vec3<double> const chord = points[i + numSteps] - points[i];
    for (int k = 1; k < numSteps; ++k) {
      Vec3<double> const offset = points[i + k] - points[i] - chord * (double(k) / numSteps);
      if (offset.squaredLength() > limit * limit) return false;
    }
  }
  return true;
}

}  // namespace

void findMissingCells(Face::Surface const& surface, std::size_t firstRow, std::size_t endRow,
                      double tolerance, double limit, std::optional<bool> isRising,
                      std::function<bool(MissingCell const&)> const& visit) {
  Array<double> const &u = surface.sampleSlotU(0), &v = surface.sampleSlotV(0);
  double const area = (u.back() - u.front()) * (v.back() - v.front());
  if (0.25 * bilinearTwist(surface) * area < 0.99 * limit) return;
  std::size_t const numCells = u.size() - 1;
  int stepsU = 0;
  for (std::size_t i = 0; i < numCells; ++i) {
    stepsU = std::max(stepsU, surface.numSamplesU(u[i], u[i + 1], tolerance));
  }
  auto const stepsFor = [&](std::size_t row) {
    int const stepsV = surface.numSamplesV(v[row], v[row + 1], tolerance);
    return std::min(2 * stepsU + 2 * stepsV, 64);  // even, so that the middle counts
  };
  // Then only the chords of the curve keep the grid from the surface.
  if (isExtruded(surface) &&
      areChordsClose(surface, surface.numPointsU() == 2, stepsFor(firstRow), limit)) {
    return;
  }
  std::vector<SplitCell> cells;
  std::vector<Vec3<double>> lower(u.size()), upper(u.size()), onDiagonals(2 * numCells);
  std::vector<double> places(2 * numCells), sqrDists;
  surface.evalPointsFixedV(upper, u, v[firstRow]);

  auto const describe = [&](std::size_t i, std::size_t j, double distance) {
    SplitCell const& cell = cells[i];
    Vec2<double> const a(u[i], v[j]), b(u[i + 1], v[j]), c(u[i], v[j + 1]), d(u[i + 1], v[j + 1]);
    double const bendU =
        std::max(bend(surface, a, b, cell.a, cell.b), bend(surface, c, d, cell.c, cell.d));
    double const bendV =
        std::max(bend(surface, a, c, cell.a, cell.c), bend(surface, b, d, cell.b, cell.d));
    // What the sides don't show lies inside, and is taken for twist.
    double const twist = std::max(cell.twist(), distance - bendU - bendV);
    return MissingCell{static_cast<unsigned int>(i), static_cast<unsigned int>(j),
                       static_cast<float>(bendU / limit), static_cast<float>(bendV / limit),
                       static_cast<float>(twist / limit)};
  };

  for (std::size_t j = firstRow; j < endRow; ++j) {
    lower.swap(upper);
    surface.evalPointsFixedV(upper, u, v[j + 1]);
    cells.clear();
    for (std::size_t i = 0; i < numCells; ++i) {
      cells.push_back({lower[i], lower[i + 1], upper[i], upper[i + 1]});
      if (isRising) cells.back().isRising = *isRising;
    }
    sqrDists.assign(numCells, limit * limit);
    int const steps = stepsFor(j);
    for (int k = 1; k < steps; ++k) {
      // A line of constant v crosses both diagonals of all cells.
      double const share = double(k) / steps;
      for (std::size_t i = 0; i < numCells; ++i) {
        places[2 * i] = u[i] + share * (u[i + 1] - u[i]);
        places[2 * i + 1] = u[i + 1] - share * (u[i + 1] - u[i]);
      }
      surface.evalPointsFixedV(onDiagonals, places, v[j] + share * (v[j + 1] - v[j]));
      for (std::size_t i = 0; i < numCells; ++i) {
        for (bool const rises : {true, false}) {
          Vec3<double> const& p = onDiagonals[2 * i + !rises];
          // The triangles are no farther away than the point at the same parameters.
          Vec3<double> const opposite = cells[i].at(rises ? share : 1 - share, share);
          if ((p - opposite).squaredLength() <= sqrDists[i]) continue;
          sqrDists[i] = std::max(sqrDists[i], cells[i].sqrDistTo(p));
          if (rises == cells[i].isRising) {
            sqrDists[i] = std::max(sqrDists[i], cells[i].sqrHeight(p - opposite));
          }
        }
      }
    }
    for (std::size_t i = 0; i < numCells; ++i) {
      if (!(sqrDists[i] > limit * limit)) continue;
      if (!(cells[i].width() > tolerance && cells[i].height() > tolerance)) continue;
      if (!visit(describe(i, j, std::sqrt(sqrDists[i])))) return;
    }
  }
}

GridParts partsFor(std::vector<MissingCell> cells, std::size_t numColumns, std::size_t numRows) {
  // Lines that the worst cells need serve others as well.
  auto const distance = [](MissingCell const& c) { return c.bendU + c.bendV + c.twist; };
  std::ranges::stable_sort(cells, std::ranges::greater(), distance);
  constexpr int MOST_PARTS = 8;
  GridParts parts{std::vector<unsigned char>(numColumns, 1),
                  std::vector<unsigned char>(numRows, 1)};
  for (MissingCell const& cell : cells) {
    unsigned char &u = parts.alongU[cell.column], &v = parts.alongV[cell.row];
    auto const rest = [&](int partsU, int partsV) {
      return cell.bendU / (partsU * partsU) + cell.bendV / (partsV * partsV) +
             cell.twist / (partsU * partsV);
    };
    while (rest(u, v) > 1 && (u < MOST_PARTS || v < MOST_PARTS)) {
      bool const isBetterAlongU =
          rest(u + 1, v) < rest(u, v + 1) || (u <= v && rest(u + 1, v) == rest(u, v + 1));
      ++((isBetterAlongU && u < MOST_PARTS) || v == MOST_PARTS ? u : v);
    }
  }
  return parts;
}

}  // namespace pxg::geometry
