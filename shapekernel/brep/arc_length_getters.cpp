#include "shapekernel/brep/arc_length_getters.h"

#include <algorithm>
#include <limits>

#include "shapekernel/curves/knot_vector.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

constexpr double EPSILON = std::numeric_limits<double>::epsilon();

double mix(double a, double b, double f) { return (1 - f) * a + f * b; }

/// Returns the fraction of a range that lies before a value, or 0 when the range has no width.
double fractionOf(double value, double start, double end) {
  return end != start ? (value - start) / (end - start) : 0;
}
double fractionOf(double value, Vec2<double> const& range) {
  return fractionOf(value, range.x, range.y);
}

/// Returns the length of a polyline. Also computes, for each point k, the fraction of the length
/// that lies before it, and assigns it to fraction(k), which has to return a reference. The
/// fractions are 0 when the polyline has no length.
template <typename PointAt, typename FractionAt>
double measure(std::size_t numPoints, PointAt point, FractionAt fraction) {
  double length = 0;
  for (std::size_t k = 0; k < numPoints; ++k) {
    if (k > 0) length += (point(k) - point(k - 1)).length();
    fraction(k) = length;
  }
  for (std::size_t k = 0; k < numPoints; ++k) {
    fraction(k) = length > EPSILON ? fraction(k) / length : 0;
  }
  return length;
}

/// Returns the intersection of two lines in the unit square: one from (x.x, 0) to (x.y, 1), the
/// other from (0, y.x) to (1, y.y). When both are the same diagonal, returns the centre of the
/// square.
Vec2<double> cross(Vec2<double> const& x, Vec2<double> const& y) {
  double const dx = x.y - x.x, dy = y.y - y.x, determinant = 1 - dx * dy;
  if (!(determinant > EPSILON)) return {0.5, 0.5};
  double const atX = (x.x + y.x * dx) / determinant;
  return {atX, y.x + atX * dy};
}

/// Returns the positions at which a value occurs on two opposite edges of a grid cell, as fractions
/// of the edges from 0 to 1. `first` and `second` hold the values at the two ends of each edge. If
/// an edge has the same value at both ends, the position on the other edge is used for both edges.
Vec2<double> fractionsOnEdges(double value, Vec2<double> const& first, Vec2<double> const& second) {
  auto const fractionOn = [&](Vec2<double> const& edge) {
    return std::clamp(fractionOf(value, edge), 0.0, 1.0);
  };
  return {fractionOn(first.x != first.y ? first : second),
          fractionOn(second.x != second.y ? second : first)};
}

/// Reduces the samples to 1025 at most, evenly chosen. Large surfaces can have tens of thousands of
/// samples in each direction, and a grid of all of them would take gigabytes.
Array<double> thinnedOut(Array<double> const& samples) {
  constexpr std::size_t MOST = 1025;
  if (samples.size() <= MOST) return samples;
  Array<double> result(MOST);
  for (std::size_t i = 0; i < MOST; ++i) {
    result[i] = samples[i * (samples.size() - 1) / (MOST - 1)];
  }
  return result;
}

}  // namespace

SurfaceArcLengthParamGetter::SurfaceArcLengthParamGetter(Face::Surface const* surface)
    : m_surface(surface) {
  Array<double> const &u = surface->arcLengthSamplesU(), &v = surface->arcLengthSamplesV();
  if (surface->isEmpty() || u.size() < 2 || v.size() < 2) return;
  m_samplesU = thinnedOut(u);
  m_samplesV = thinnedOut(v);
  std::size_t const numU = m_samplesU.size(), numV = m_samplesV.size();

  Array<Vec3<double>> points(numU * numV);
  for (std::size_t j = 0; j < numV; ++j) {
    for (std::size_t i = 0; i < numU; ++i) {
      surface->eval(points[j * numU + i], m_samplesU[i], m_samplesV[j]);
    }
  }

  m_baryCoords.resize(points.size());
  for (std::size_t j = 0; j < numV; ++j) {
    m_arcLengthsU.push_back(measure(
        numU, [&](std::size_t i) { return points[j * numU + i]; },
        [&](std::size_t i) -> double& { return m_baryCoords[j * numU + i].x; }));
  }
  for (std::size_t i = 0; i < numU; ++i) {
    m_arcLengthsV.push_back(measure(
        numV, [&](std::size_t j) { return points[j * numU + i]; },
        [&](std::size_t j) -> double& { return m_baryCoords[j * numU + i].y; }));
  }
  m_maxArcLengthU = *std::max_element(m_arcLengthsU.begin(), m_arcLengthsU.end());
  m_maxArcLengthV = *std::max_element(m_arcLengthsV.begin(), m_arcLengthsV.end());
}

SurfaceArcLengthParamGetter::SurfaceArcLengthParamGetter(SurfaceArcLengthParamGetter const& other)
    : m_surface(other.m_surface),
      m_samplesU(other.m_samplesU),
      m_samplesV(other.m_samplesV),
      m_baryCoords(other.m_baryCoords),
      m_arcLengthsU(other.m_arcLengthsU),
      m_arcLengthsV(other.m_arcLengthsV),
      m_maxArcLengthU(other.m_maxArcLengthU),
      m_maxArcLengthV(other.m_maxArcLengthV) {
  if (other.m_baryCoordsTree) buildBaryCoordsTree();
}

SurfaceArcLengthParamGetter::~SurfaceArcLengthParamGetter() = default;

void SurfaceArcLengthParamGetter::maxArcLengths(double& u, double& v) const {
  u = m_maxArcLengthU;
  v = m_maxArcLengthV;
}

void SurfaceArcLengthParamGetter::arcLengthBCByParam(Vec2<double>& ab, double u, double v) const {
  if (m_baryCoords.empty()) {
    ab = {fractionOf(u, m_surface->domainRangeU()), fractionOf(v, m_surface->domainRangeV())};
    return;
  }
  u = std::clamp(u, m_samplesU.front(), m_samplesU.back());
  v = std::clamp(v, m_samplesV.front(), m_samplesV.back());
  std::size_t const i = findInterval(u, m_samplesU), j = findInterval(v, m_samplesV);
  double const alongU = fractionOf(u, m_samplesU[i], m_samplesU[i + 1]);
  double const alongV = fractionOf(v, m_samplesV[j], m_samplesV[j + 1]);

  Vec2<double> const* const low = &m_baryCoords[j * m_samplesU.size() + i];
  Vec2<double> const* const high = low + m_samplesU.size();
  // Interpolates between the values at two neighbouring samples of a line of constant u or v.
  // Returns `collapsed` when the line has no length, as at the pole of a sphere.
  auto const onIsoline = [](double length, double start, double end, double f, double collapsed) {
    return length > EPSILON ? mix(start, end, f) : collapsed;
  };
  ab = cross({onIsoline(m_arcLengthsU[j], low[0].x, low[1].x, alongU, 0),
              onIsoline(m_arcLengthsU[j + 1], high[0].x, high[1].x, alongU, 1)},
             {onIsoline(m_arcLengthsV[i], low[0].y, high[0].y, alongV, 0),
              onIsoline(m_arcLengthsV[i + 1], low[1].y, high[1].y, alongV, 1)});
}

void SurfaceArcLengthParamGetter::paramByArcLengthBC(Vec2<double>& uv, double a, double b) const {
  if (m_baryCoords.empty()) {
    Vec2<double> const u = m_surface->domainRangeU(), v = m_surface->domainRangeV();
    uv = {mix(u.x, u.y, a), mix(v.x, v.y, b)};
    return;
  }
  a = std::clamp(a, 0.0, 1.0);
  b = std::clamp(b, 0.0, 1.0);
  buildBaryCoordsTree();
  std::uint32_t node;
  double distance;
  KdTreeSearcher(m_baryCoordsTree.get())
      .nearest({a, b}, node, distance, std::numeric_limits<double>::max());
  if (node == NO_ID) node = 0;  // The search finds no point if a or b is NaN.

  // Finds the grid cell that contains (a, b). `node` is the grid point closest to (a, b), so it is
  // taken as one corner of the cell.
  std::size_t const numU = m_samplesU.size(), numV = m_samplesV.size();
  std::size_t i = node % numU, j = node / numU;
  if ((m_baryCoords[node].x > a && i > 0) || i == numU - 1) --i;
  if ((m_baryCoords[node].y > b && j > 0) || j == numV - 1) --j;
  Vec2<double> const* const low = &m_baryCoords[j * numU + i];
  Vec2<double> const* const high = low + numU;
  Vec2<double> const inCell =
      cross(fractionsOnEdges(a, {low[0].x, low[1].x}, {high[0].x, high[1].x}),
            fractionsOnEdges(b, {low[0].y, high[0].y}, {low[1].y, high[1].y}));
  uv = {mix(m_samplesU[i], m_samplesU[i + 1], inCell.x),
        mix(m_samplesV[j], m_samplesV[j + 1], inCell.y)};
}

void SurfaceArcLengthParamGetter::buildBaryCoordsTree() const {
  if (m_baryCoordsTree) return;
  auto tree = std::make_unique<Tree>(SPLIT_MIDPOINT, 32, &m_baryCoords, false);
  for (std::size_t i = 0; i < m_baryCoords.size(); ++i) tree->insert(static_cast<unsigned int>(i));
  m_baryCoordsTree = std::move(tree);
}

SurfaceCurveArcLengthParamGetter::SurfaceCurveArcLengthParamGetter(
    Face::Surface const* surface, Face::TrimLoopSegment const* segment)
    : m_surface(surface), m_segment(segment) {
  if (surface->isEmpty() || segment->isEmpty() || segment->arcLengthSamples().size() < 2) return;
  m_parameters = segment->arcLengthSamples();
  Array<Vec3<double>> points(m_parameters.size());
  for (std::size_t k = 0; k < points.size(); ++k) {
    Vec2<double> uv;
    segment->eval(uv, m_parameters[k]);
    surface->eval(points[k], uv);
  }
  m_fractions.resize(points.size());
  m_arcLength = measure(
      points.size(), [&](std::size_t k) { return points[k]; },
      [&](std::size_t k) -> double& { return m_fractions[k]; });
}

SurfaceCurveArcLengthParamGetter::~SurfaceCurveArcLengthParamGetter() = default;

double SurfaceCurveArcLengthParamGetter::arcLengthBCByParam(double t) const {
  if (m_parameters.empty()) return fractionOf(t, m_segment->domainRange());
  t = std::clamp(t, m_parameters.front(), m_parameters.back());
  return interpolationBisection(t, m_parameters, m_fractions);
}

double SurfaceCurveArcLengthParamGetter::paramByArcLengthBC(double fraction) const {
  if (m_parameters.empty()) {
    Vec2<double> const range = m_segment->domainRange();
    return mix(range.x, range.y, fraction);
  }
  return interpolationBisection(std::clamp(fraction, 0.0, 1.0), m_fractions, m_parameters);
}

double SurfaceCurveArcLengthParamGetter::interpolationBisection(double at, Array<double> const& x,
                                                                Array<double> const& y) const {
  std::size_t const i = findInterval(at, x);
  return mix(y[i], y[i + 1], fractionOf(at, x[i], x[i + 1]));
}

}  // namespace pxg::geometry
