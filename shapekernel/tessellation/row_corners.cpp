#include "shapekernel/tessellation/row_corners.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/brep/side.h"

namespace pxg::geometry {

namespace {

using Element = BodyTessellator::SurfaceArrayTessData;
using Row = std::list<Element>;

std::span<double const> cornersOf(Element const& e) {
  Vec2<double> const domain = e.alongV ? e.surface->domainRangeV() : e.surface->domainRangeU();
  return cornersBetween(*e.surface, e.alongV, domain.x, domain.y);
}

/// Returns how far apart two fine samples are on the middle line of a surface.
double stepLength(Element const& e, std::size_t from) {
  Vec2<double> const across = e.alongV ? e.surface->domainRangeU() : e.surface->domainRangeV();
  double const middle = 0.5 * (across.x + across.y);
  Vec3<double> ends[2];
  for (int const k : {0, 1}) {
    double const t = e.params[from + k];
    e.surface->eval(ends[k], e.alongV ? Vec2<double>(middle, t) : Vec2<double>(t, middle));
  }
  return (ends[1] - ends[0]).length();
}

/// Returns where a parameter lies among the fine samples of a surface (see RowCorner::place).
double placeOf(Element const& e, double param) {
  Array<double> const& params = e.params;
  bool const isDescending = params.back() < params.front();
  auto const next =
      std::upper_bound(params.begin() + 1, params.end() - 1, param,
                       [&](double a, double b) { return isDescending ? a > b : a < b; });
  double const before = next[-1];
  double const fraction = *next == before ? 0 : (param - before) / (*next - before);
  return static_cast<double>(next - params.begin() - 1) + std::clamp(fraction, 0.0, 1.0);
}

}  // namespace

bool isPolygonalRow(std::span<RowMember const> row, bool alongV, TessellatorConfig const& config) {
  return config.maxLength() >= TessellatorConfig::UNLIMITED && !limitsNormals(config) &&
         std::ranges::all_of(row, [&](RowMember const& member) {
           return isPolygonal(*member.surface, alongV != side::isCrossed(member.orientation));
         });
}

std::span<double const> cornersBetween(Face::Surface const& surface, bool alongV, double start,
                                       double end) {
  std::span<double const> corners;
  if (isPolygonal(surface, alongV)) {
    corners = alongV ? surface.knotsV() : surface.knotsU();
  } else {
    corners = alongV ? surface.g1DiscontinuitiesV() : surface.g1DiscontinuitiesU();
  }
  // A line that was projected from a neighbour can miss its corner by a rounding error.
  double const rounding = 1e-9 * (end - start);
  auto const first = std::ranges::upper_bound(corners, start + rounding);
  return {first, std::lower_bound(first, corners.end(), end - rounding)};
}

std::vector<RowCorner> insertCorners(Row& row, double tolerance) {
  std::vector<RowCorner> corners;
  for (Element& e : row) {
    for (double const corner : cornersOf(e)) corners.push_back({&e, corner, placeOf(e, corner)});
  }
  if (corners.empty()) return corners;
  std::ranges::stable_sort(corners, {}, &RowCorner::place);

  // Finds the places that need a new fine sample. Replaces the place of each corner by the index
  // that its fine sample will have.
  std::vector<double> added;
  double const end = static_cast<double>(row.front().params.size() - 1);
  for (RowCorner& corner : corners) {
    double const before = std::min(std::floor(corner.place), end - 1);
    double const length = stepLength(*corner.data, static_cast<std::size_t>(before));
    // The tolerance as a fraction of the step, but at most up to the middle of the step.
    double const same = length > 2 * tolerance ? tolerance / length : 0.5;
    double const nearest = std::round(corner.place);
    if (std::abs(corner.place - nearest) <= same) {
      auto const numBefore = std::ranges::lower_bound(added, nearest) - added.begin();
      corner.place = nearest + static_cast<double>(numBefore);
      continue;
    }
    if (added.empty() || corner.place - added.back() > same) added.push_back(corner.place);
    corner.place = before + static_cast<double>(added.size());
  }
  for (Element& e : row) {
    if (added.empty()) break;
    Array<double> params;
    params.reserve(e.params.size() + added.size());
    auto next = added.begin();
    for (std::size_t i = 0; i < e.params.size(); ++i) {
      params.push_back(e.params[i]);
      for (; next != added.end() && *next < static_cast<double>(i + 1); ++next) {
        double const fraction = *next - static_cast<double>(i);
        params.push_back(e.params[i] + fraction * (e.params[i + 1] - e.params[i]));
      }
    }
    e.params = std::move(params);
  }
  // Corners at the ends of the row are no longer inside of it.
  double const last = static_cast<double>(row.front().params.size() - 1);
  std::erase_if(corners, [&](RowCorner const& c) { return c.place == 0 || c.place == last; });
  return corners;
}

std::vector<int> cornerSamples(Row const& row) {
  std::vector<int> samples;
  for (Element const& e : row) samples.insert(samples.end(), e.corners.begin(), e.corners.end());
  std::ranges::sort(samples);
  samples.erase(std::unique(samples.begin(), samples.end()), samples.end());
  return samples;
}

Array<double> divideAtCorners(Element const& data, Array<double> const& lines,
                              std::span<unsigned char const> parts) {
  bool const hasStraightLines = isPolygonal(*data.surface, data.alongV);
  Array<double> divided = {lines.front()};
  for (std::size_t i = 0; i + 1 < lines.size(); ++i) {
    double const start = lines[i], end = lines[i + 1];
    int const count = parts[i];
    std::span<double const> const corners = cornersBetween(*data.surface, data.alongV, start, end);
    int const numCorners = static_cast<int>(corners.size());
    if (count == 1 || numCorners == 0) {
      appendBetween(divided, start, end, count);
    } else if (numCorners >= count) {
      // Takes the corners next to the ends of equal parts.
      int next = 0;
      for (int k = 1; k < count; ++k) {
        double const wanted = start + k * (end - start) / count;
        int const latest = numCorners - (count - k);  // leaves a corner for each of the others
        while (next < latest &&
               std::abs(corners[next + 1] - wanted) <= std::abs(corners[next] - wanted)) {
          ++next;
        }
        divided.push_back(corners[next++]);
      }
    } else {
      double from = start;
      for (int k = 0; k <= numCorners; ++k) {
        double const to = k == numCorners ? end : corners[k];
        if (!hasStraightLines) {
          auto const numParts = std::lround(count * (to - from) / (end - start));
          appendBetween(divided, from, to, static_cast<int>(numParts));
        }
        if (k < numCorners) divided.push_back(to);
        from = to;
      }
    }
    divided.push_back(end);
  }
  return divided;
}

}  // namespace pxg::geometry
