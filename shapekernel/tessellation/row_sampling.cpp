// Samples rows of surfaces that continue each other, side by side on all threads.

#include <algorithm>
#include <cmath>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/side.h"
#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/tessellation/bilinear_patch.h"
#include "shapekernel/tessellation/surface_rows.h"

namespace pxg::geometry {

namespace {

using Element = BodyTessellator::SurfaceArrayTessData;
using Row = std::list<Element>;

Array<double>& linesOf(Element const& e) {
  return e.alongV ? e.surface->sampleSlotV(0) : e.surface->sampleSlotU(0);
}

Array<double>& arcLengthSamplesOf(Element const& e) {
  return e.alongV ? e.surface->arcLengthSamplesV() : e.surface->arcLengthSamplesU();
}

Vec2<double> domainOf(Element const& e) {
  return e.alongV ? e.surface->domainRangeV() : e.surface->domainRangeU();
}

bool isSimplePlane(Element const& e) { return e.surface->isSimplePlane(); }

/// Whether the lines of a row are all straight and no longer than that: their ends are all the
/// samples that they need.
bool areStraightWithin(Row const& row, double length) {
  return std::ranges::all_of(row, [&](Element const& e) {
    double sqrLongest = 0;
    auto const measure = [&](Vec3<double> const& start, Vec3<double> const& end) {
      sqrLongest = std::max(sqrLongest, (end - start).squaredLength());
    };
    return forEachStraightLine(*e.surface, e.alongV, measure) && sqrLongest <= length * length;
  });
}

/// Whether fine steps are short enough to measure a length with them.
bool measures(Row const& row, double length) {
  constexpr int STEPS = 16;
  return std::ranges::all_of(row, [&](Element const& e) {
    return std::ranges::all_of(
        e.tessData, [&](auto const& line) { return STEPS * line.longestStep <= length; });
  });
}

}  // namespace

bool BodyTessellator::forRows(StageRunner& stage, std::vector<RowRequest> const& rows,
                              std::function<void(Row&, RowRequest const&)> const& job) const {
  // Surfaces whose links contradict each other can stand in two rows: the later one has to wait.
  std::vector<bool> isTaken(2 * m_body->numFaces());
  std::vector<RowRequest const*> free, late;
  free.reserve(rows.size());
  for (RowRequest const& row : rows) {
    bool isFree = true;
    for (RowMember const& member : row.members) {
      bool const alongV = row.alongV != side::isCrossed(member.orientation);
      auto isOwnTaken = isTaken[2 * std::size_t(member.face) + alongV];
      isFree = isFree && !isOwnTaken;
      isOwnTaken = true;
    }
    (isFree ? free : late).push_back(&row);
  }
  // What a row has filled serves the next one.
  auto const run = [&](Row& spare, std::size_t i) { job(spare, *free[i]); };
  if (!stage.runWith<Row>(free.size(), run)) return false;
  Row spare;
  for (RowRequest const* const row : late) job(spare, *row);
  return true;
}

bool BodyTessellator::sampleRows(
    StageRunner& stage, std::vector<RowRequest> const& rows, unsigned int mode,
    std::function<void(SurfaceArrayTessData const&)> const& visit) const {
  return forRows(stage, rows, [&](Row& spare, RowRequest const& row) {
    Row sampled = sampleRow(spare, row, mode);
    std::ranges::for_each(sampled, visit);
    spare.splice(spare.begin(), sampled);
  });
}

BodyTessellator::Row BodyTessellator::takeRow(Row& spare, RowRequest const& request) const {
  Row row;
  for (auto const& member : request.members) {
    if (spare.empty()) spare.emplace_back();
    row.splice(row.end(), spare, spare.begin());
    SurfaceArrayTessData& data = row.back();
    data.selectedParams.clear();
    data.surface = member.surface;
    data.orientation = member.orientation;
    data.reversed = member.swapOtherParameter;
    data.alongV = request.alongV != side::isCrossed(member.orientation);
  }
  return row;
}

void BodyTessellator::continueParameters(Row& row, SurfaceArrayTessData const& source) const {
  if (row.size() == 1) return;
  propagateFineSampling(row, source, m_config.mergePointsEpsilon(),
                        lengths::SIDE_GAP * unitForMesh(*m_body, m_config.maxDist()));
}

void BodyTessellator::sampleFinely(Row& row, TessellatorConfig const& config) const {
  for (SurfaceArrayTessData& data : row) getFineSampling(data, config);
  continueParameters(
      row, *std::ranges::max_element(row, {}, [](auto const& data) { return data.params.size(); }));
  if (!std::ranges::all_of(row, isSimplePlane)) computeSurfaceTessData(row, config);
}

BodyTessellator::Row BodyTessellator::sampleRow(Row& spare, RowRequest const& request,
                                                unsigned int mode) const {
  Row row = takeRow(spare, request);
  TessellatorConfig config = *request.config;
  config.setMaxDist(std::ldexp(config.maxDist(), -request.numHalvings));
  auto const store = [&](auto const& samplesOf) {
    for (SurfaceArrayTessData& data : row) {
      // A projection may end a little beyond the domain.
      Vec2<double> const domain = domainOf(data);
      data.selectedParams.front() = std::max(data.selectedParams.front(), domain.x);
      data.selectedParams.back() = std::min(data.selectedParams.back(), domain.y);
      samplesOf(data) = data.selectedParams;
    }
  };
  bool const isAdaptive = (mode & ADAPTIVE_SAMPLES) != 0;
  bool const areMissing = std::ranges::any_of(
      row, [](SurfaceArrayTessData const& data) { return arcLengthSamplesOf(data).empty(); });
  bool const wantsArcLengths = (mode & ARC_LENGTH_SAMPLES) && (areMissing || !isAdaptive);
  double const length = m_config.maxLengthOfArcLengthSamples();

  // So it is with most rows. A line that is nearly as long as allowed may still be divided.
  if (!limitsNormals(config) &&
      areStraightWithin(row, 0.99 * std::min(length, config.maxLength()))) {
    for (SurfaceArrayTessData& data : row) {
      Vec2<double> const domain = domainOf(data);
      data.params = data.selectedParams = {domain.x, domain.y};
    }
    if (isAdaptive) store(linesOf);
    if (wantsArcLengths) store(arcLengthSamplesOf);
    return row;
  }

  // Simple planes have their samples at once.
  bool const isSimple = std::ranges::all_of(row, isSimplePlane);
  if (isAdaptive) {
    sampleFinely(row, config);
    if (!isSimple) getSamplesFromFineSampling(row, config, true);
    store(linesOf);
  }
  if (wantsArcLengths) {
    if (!isSimple && !(isAdaptive && measures(row, length))) {
      config.setMaxLength(length);
      config.setMaxNormalAngle(180);
      sampleFinely(row, config);
    }
    getArcLengthSamplesFromFineSampling(row);
    store(arcLengthSamplesOf);
  }
  return row;
}

BodyTessellator::Row BodyTessellator::divideRow(Row& spare, RowRequest const& request,
                                                std::vector<unsigned char> const& parts) const {
  Row row = takeRow(spare, request);
  auto const start = std::ranges::find_if(row, [&](SurfaceArrayTessData const& data) {
    return data.surface == request.surface && data.orientation == 0 && !data.reversed;
  });
  Array<double> const& lines = linesOf(*start);
  start->params = {lines.front()};
  for (std::size_t i = 0; i + 1 < lines.size(); ++i) {
    for (int k = 1; k < parts[i]; ++k) {
      start->params.push_back(lines[i] + k * (lines[i + 1] - lines[i]) / parts[i]);
    }
    start->params.push_back(lines[i + 1]);
  }
  continueParameters(row, *start);
  for (SurfaceArrayTessData& data : row) {
    Array<double>& own = linesOf(data);
    data.selectedParams = data.params;
    if (data.params.back() < data.params.front()) std::ranges::reverse(data.selectedParams);
    data.selectedParams.front() = own.front();
    data.selectedParams.back() = own.back();
    own = data.selectedParams;
  }
  return row;
}

void BodyTessellator::getAdaptiveParamsOfSurface(Surface const* surface,
                                                 TessellatorConfig const& config, bool alongV,
                                                 unsigned int mode) const {
  Row spare;
  if (surface->isEmpty()) return;
  TessellatorConfig const sound = soundLimits(config);
  sampleRow(spare, {surface, alongV, &sound, 0, rowThrough(surface, alongV)}, mode);
}

}  // namespace pxg::geometry
