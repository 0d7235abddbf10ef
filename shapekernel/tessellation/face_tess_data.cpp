#include "shapekernel/tessellation/face_tess_data.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "shapekernel/brep/side.h"
#include "shapekernel/tessellation/domain_tolerance.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;

using Lines = std::span<double const>;

/// Finds, for each line, the index of the first line that coincides with it.
void findDistinctLines(Lines lines, double tolerance, std::vector<std::uint32_t>& first) {
  first.assign(lines.size(), 0);
  for (std::uint32_t i = 1; i < lines.size(); ++i) {
    first[i] = lines[i] - lines[first[i - 1]] < 0.5 * tolerance ? first[i - 1] : i;
  }
}

/// Returns the index of the line that is nearest to a coordinate.
std::size_t nearestLine(Lines lines, double x) {
  auto const next = std::ranges::lower_bound(lines, x);
  if (next == lines.begin()) return 0;
  std::size_t const i = static_cast<std::size_t>(next - lines.begin());
  return next == lines.end() || x - lines[i - 1] <= lines[i] - x ? i - 1 : i;
}

/// Returns which intervals between lines a range touches, including their borders: the index of the
/// first one, and the index after the last one.
std::array<std::size_t, 2> intervalsMet(Lines lines, double low, double high) {
  auto const first = std::ranges::lower_bound(lines, low) - lines.begin();
  auto const end = std::ranges::upper_bound(lines, high) - lines.begin();
  auto const count = static_cast<std::ptrdiff_t>(lines.size()) - 1;
  return {static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(first - 1, 0, count)),
          static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(end, 0, count))};
}

}  // namespace

std::optional<std::array<Uv, 2>> clipLine(Uv a, Uv b, BoundingBox<Uv> const& box) {
  enum : unsigned int { BELOW = 1, ABOVE = 2, LEFT = 4, RIGHT = 8 };
  auto const codeOf = [&](Uv const& p) {
    return (p.y < box.min.y ? BELOW : 0u) | (p.y > box.max.y ? ABOVE : 0u) |
           (p.x < box.min.x ? LEFT : 0u) | (p.x > box.max.x ? RIGHT : 0u);
  };
  unsigned int codeA = codeOf(a), codeB = codeOf(b);
  // Each pass moves one end of the line onto a side of the box. With valid coordinates, each of the
  // two ends moves at most once to each of the 4 sides. Gives up after 8 moves, because the loop
  // would never end if a coordinate is NaN.
  for (int moves = 0; codeA | codeB; ++moves) {
    if ((codeA & codeB) || moves == 8) return std::nullopt;
    bool const movesA = codeA != 0;
    unsigned int const code = movesA ? codeA : codeB;
    Uv& moved = movesA ? a : b;
    int const axis = code & (ABOVE | BELOW) ? 1 : 0;
    double const bound = code & ABOVE   ? box.max.y
                         : code & BELOW ? box.min.y
                         : code & RIGHT ? box.max.x
                                        : box.min.x;
    Uv const d = b - a;
    if (d[axis] != 0) moved[1 - axis] += d[1 - axis] * (bound - moved[axis]) / d[axis];
    moved[axis] = bound;
    (movesA ? codeA : codeB) = codeOf(moved);
  }
  return std::array{a, b};
}

void BodyTessellator::FaceTessData::begin(Body::Face const* ofFace,
                                          BodyTessellator const* ofTessellator,
                                          TessellatorConfig const& withConfig) {
  face = ofFace;
  tessellator = ofTessellator;
  config = &withConfig;
  surface = face->surface();
  linesU = surface->sampleSlotU(0);
  linesV = surface->sampleSlotV(0);
  domainEpsilon = domainTolerance(*surface, withConfig);
  faceIndex = tessellator->m_body->faceIdx(face);
  bool const isInRun = faceIndex < tessellator->m_arePlainGrids.size();
  isPlainGrid = isInRun && tessellator->m_arePlainGrids[faceIndex];
  mesh = nullptr;

  domainPoints.clear();
  domainPointSources.clear();
  m_pointIndex.reset(static_cast<float>(domainEpsilon), 16);
  m_points.clear();
  m_hasPoint.clear();
  auto const clearLines = [&](std::vector<DomainPolygon>& lines, int count) {
    lines.resize(static_cast<std::size_t>(count), DomainPolygon(&domainPoints));
    for (DomainPolygon& line : lines) line.clear();
  };
  clearLines(loopPolygons, face->numTrimmingLoops());
  clearLines(uvCutPolylines, face->uvCutSegments()->numSegments());
}

unsigned int BodyTessellator::FaceTessData::addDomainPoint(Uv const& uv) {
  domainPoints.push_back(uv);
  domainPointSources.push_back({});
  return static_cast<unsigned int>(domainPoints.size()) - 1;
}

unsigned int BodyTessellator::FaceTessData::gridPoint(std::size_t lineU, std::size_t lineV) {
  unsigned int& id = m_gridPoints[m_lineV[lineV] * linesU.size() + m_lineU[lineU]];
  if (id == NO_ID) {
    id = addDomainPoint({linesU[lineU], linesV[lineV]});
    domainPointSources[id].isOnGrid = true;
  }
  return id;
}

unsigned int BodyTessellator::FaceTessData::domainPointAt(Uv const& uv) {
  std::size_t const i = nearestLine(linesU, uv.x), j = nearestLine(linesV, uv.y);
  double const sqrDist = (Uv(linesU[i], linesV[j]) - uv).squaredLength();
  unsigned int const near = m_pointIndex.nearest(uv);
  if (sqrDist <= domainEpsilon * domainEpsilon &&
      (near == NO_ID || sqrDist <= (domainPoints[near] - uv).squaredLength())) {
    return gridPoint(i, j);
  }
  if (near != NO_ID) return near;
  Uv const rounded = snapped(uv, domainEpsilon);
  unsigned int const id = addDomainPoint(rounded);
  m_pointIndex.insert(rounded, id);
  return id;
}

Vec3<double> BodyTessellator::FaceTessData::point(unsigned int id) {
  if (id >= m_points.size()) {
    m_points.resize(domainPoints.size());
    m_hasPoint.resize(domainPoints.size());
  }
  if (!m_hasPoint[id]) {
    m_hasPoint[id] = true;
    if (domainPointSources[id].sample) {
      m_points[id] = domainPointSources[id].sample->point();
    } else {
      surface->eval(m_points[id], withExactEnds(*surface, domainPoints[id], domainEpsilon));
    }
  }
  return m_points[id];
}

std::size_t BodyTessellator::FaceTessData::bandOf(double v) const {
  double const band = (v - m_bandStart) * m_bandsPerUnit;
  return band > 0 ? std::min(static_cast<std::size_t>(band), m_bands.first.size() - 2) : 0;
}

bool BodyTessellator::FaceTessData::isInside(Uv const& p) const {
  bool isInFirst = false, isInOther = false;
  std::uint32_t polygon = 0;
  for (PolygonEdge const& edge : m_bands.at(bandOf(p.y))) {
    if (edge.polygon != polygon) {
      // A new loop begins here. The edges are sorted by loop, so all edges of the previous loop
      // have been tested. Returns false if the point is inside that loop and it isn't the first
      // one.
      if (isInOther) return false;
      polygon = edge.polygon;
    }
    Uv const &a = domainPoints[edge.start], &b = domainPoints[edge.end];
    if ((a.y > p.y) == (b.y > p.y)) continue;
    if (!(p.x < a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x))) continue;
    bool& isIn = polygon == 0 ? isInFirst : isInOther;
    isIn = !isIn;
  }
  return isInFirst && !isInOther;
}

void BodyTessellator::FaceTessData::setCell(Cell const& c) {
  cell = c;
  clipPointIndices = {gridPoint(c.column, c.row), gridPoint(c.column + 1, c.row),
                      gridPoint(c.column + 1, c.row + 1), gridPoint(c.column, c.row + 1)};
  clipPoints.clear();
  m_clipPointOf.resize(domainPoints.size());
  for (unsigned int k = 0; k < 4; ++k) {
    clipPoints.push_back(domainPoints[clipPointIndices[k]]);
    m_clipPointOf[clipPointIndices[k]] = k;
  }
}

unsigned int BodyTessellator::FaceTessData::clipPointOf(unsigned int domainPoint) {
  if (domainPoint >= m_clipPointOf.size()) m_clipPointOf.resize(domainPoints.size());
  unsigned int& index = m_clipPointOf[domainPoint];
  if (index >= clipPointIndices.size() || clipPointIndices[index] != domainPoint) {
    index = static_cast<unsigned int>(clipPointIndices.size());
    clipPointIndices.push_back(domainPoint);
    clipPoints.push_back(domainPoints[domainPoint]);
  }
  return index;
}

void BodyTessellator::FaceTessData::fillLists(EdgeLists& lists, std::size_t numLists) const {
  lists.first.assign(numLists + 1, 0);
  for (Entry const& entry : m_entries) ++lists.first[entry.list];
  std::partial_sum(lists.first.begin(), lists.first.end(), lists.first.begin());
  lists.edges.resize(m_entries.size());
  for (std::size_t i = m_entries.size(); i-- > 0;) {
    lists.edges[--lists.first[m_entries[i].list]] = m_entries[i].edge;
  }
}

void BodyTessellator::FaceTessData::distributeEdges() {
  m_entries.clear();
  auto const distribute = [&](std::vector<DomainPolygon> const& polygons) {
    for (std::uint32_t k = 0; k < polygons.size(); ++k) {
      std::vector<unsigned int> const& indices = polygons[k].indices();
      for (std::size_t i = 1; i < indices.size(); ++i) {
        Uv const &a = domainPoints[indices[i - 1]], &b = domainPoints[indices[i]];
        auto const [firstRow, endRow] =
            intervalsMet(linesV, std::min(a.y, b.y), std::max(a.y, b.y));
        for (std::size_t row = firstRow; row < endRow; ++row) {
          auto const inRow =
              clipLine(a, b, {{linesU.front(), linesV[row]}, {linesU.back(), linesV[row + 1]}});
          if (!inRow) continue;
          auto const [first, end] = intervalsMet(linesU, std::min((*inRow)[0].x, (*inRow)[1].x),
                                                 std::max((*inRow)[0].x, (*inRow)[1].x));
          for (std::size_t column = first; column < end; ++column) {
            m_entries.push_back({row * numColumns() + column, {indices[i - 1], indices[i], k}});
          }
        }
      }
    }
  };
  distribute(loopPolygons);
  distribute(uvCutPolylines);
  fillLists(m_cellEdges, numColumns() * numRows());
}

void BodyTessellator::FaceTessData::makeBands() {
  BoundingBox<Uv> box;
  double numEdges = 0, sumOfHeights = 0;
  for (DomainPolygon const& polygon : loopPolygons) {
    box.extend(polygon.boundingBox());
    for (std::size_t i = 1; i < polygon.size(); ++i) {
      ++numEdges;
      sumOfHeights += std::abs(polygon[i].y - polygon[i - 1].y);
    }
  }
  // Divides the height of the loops into bands (intervals of v), so that each edge is in about four
  // of them. Loops that lie on a horizontal line have no height and get a single band.
  double const height = box.max.y - box.min.y;
  double const numBands =
      height > 0 ? std::clamp(4 * numEdges * height / sumOfHeights, 1.0, numEdges + 1) : 1;
  m_bands.first.assign(static_cast<std::size_t>(numBands) + 1, 0);
  m_bandStart = box.min.y;
  m_bandsPerUnit = height > 0 ? std::floor(numBands) / height : 0;

  m_entries.clear();
  for (std::uint32_t k = 0; k < loopPolygons.size(); ++k) {
    std::vector<unsigned int> const& indices = loopPolygons[k].indices();
    for (std::size_t i = 1; i < indices.size(); ++i) {
      double const a = domainPoints[indices[i - 1]].y, b = domainPoints[indices[i]].y;
      for (std::size_t band = bandOf(std::min(a, b)); band <= bandOf(std::max(a, b)); ++band) {
        m_entries.push_back({band, {indices[i - 1], indices[i], k}});
      }
    }
  }
  fillLists(m_bands, m_bands.first.size() - 1);
}

int BodyTessellator::createPolygons(FaceTessData& data) const {
  if (data.linesU.size() < 2 || data.linesV.size() < 2 || !(data.domainEpsilon > 0)) return 0;
  addSurfaceParamsToDomainPts(data);

  // Tells whether the sample lines continue on the other side of a segment. They don't if the
  // neighbour of the segment lies on a surface that isn't linked with this one.
  auto const goOnBeyond = [&](TrimLoopSegment const& segment) {
    Surface const* const other = segment.neighbor() ? segment.neighbor()->surface() : nullptr;
    if (!other) return true;
    for (unsigned int k = 0; k < side::COUNT; ++k) {
      if (data.surface->neighbor(k) != other) continue;
      for (unsigned int back = 0; back < side::COUNT; ++back) {
        if (other->neighbor(back) == data.surface) return true;
      }
    }
    return false;
  };
  int numIndices = 0;
  for (int l = 0; l < data.face->numTrimmingLoops(); ++l) {
    Face::TrimLoop const& loop = *data.face->trimmingLoop(l);
    for (int s = 0; s < loop.numSegments(); ++s) {
      TrimLoopSegment const& segment = *loop.segment(s);
      // Result of goOnBeyond, computed only if a sample lies on an isoline.
      std::optional<bool> goOn;
      for (Face::TrimLoopSegmentSample& sample : segment.sampleSlot(0)) {
        if (sample.isOnIsoline() && !goOn) goOn = goOnBeyond(segment);
        addSegmentSampleToPolygon(data, sample, sample.isOnIsoline() && *goOn, l, true);
      }
    }
    FaceTessData::DomainPolygon& polygon = data.loopPolygons[l];
    if (polygon.size() >= 2 && polygon.indices().front() != polygon.indices().back()) {
      polygon.pushBack(polygon.indices().front());
    }
    if (polygon.size() < 2) polygon.clear();
    numIndices += static_cast<int>(polygon.size());
  }
  for (int s = 0; s < data.face->uvCutSegments()->numSegments(); ++s) {
    for (Face::TrimLoopSegmentSample& sample :
         data.face->uvCutSegments()->segment(s)->sampleSlot(0)) {
      addSegmentSampleToPolygon(data, sample, sample.isOnIsoline(), s, false);
    }
  }
  return numIndices;
}

void BodyTessellator::addSurfaceParamsToDomainPts(FaceTessData& data) const {
  findDistinctLines(data.linesU, data.domainEpsilon, data.m_lineU);
  findDistinctLines(data.linesV, data.domainEpsilon, data.m_lineV);
  data.m_gridPoints.assign(data.linesU.size() * data.linesV.size(), NO_ID);
}

void BodyTessellator::addSegmentSampleToPolygon(FaceTessData& data,
                                                Face::TrimLoopSegmentSample& sample, bool onIsoline,
                                                int const& polygonIndex, bool loopPolygon) const {
  Vec2<double> uv = snapped(sample.point2D(), data.domainEpsilon);
  if (!std::isfinite(uv.x) || !std::isfinite(uv.y)) return;
  // Moves a corner that is a single raster step away from a sample line onto this line. Otherwise
  // the corner and the point where its edge crosses the line would become one domain point. The
  // polygon would then end before it reaches the border of the cell.
  double const lineU = data.linesU[nearestLine(data.linesU, uv.x)];
  double const lineV = data.linesV[nearestLine(data.linesV, uv.y)];
  if (std::abs(lineU - uv.x) < 1.5 * data.domainEpsilon) uv.x = lineU;
  if (std::abs(lineV - uv.y) < 1.5 * data.domainEpsilon) uv.y = lineV;
  unsigned int const id = data.domainPointAt(uv);
  FaceTessData::PointSource& source = data.domainPointSources[id];
  source.sample = &sample;
  source.isOnGrid |= onIsoline;
  source.isEndSample |= sample.isEndSample();
  FaceTessData::DomainPolygon& polygon =
      (loopPolygon ? data.loopPolygons : data.uvCutPolylines)[polygonIndex];
  if (polygon.size() == 0 || polygon.indices().back() != id) polygon.pushBack(id);
}

void BodyTessellator::createAccelerationTestQuads(FaceTessData& data) const {
  data.distributeEdges();
  data.makeBands();
  data.cellStates.assign(data.numColumns() * data.numRows(), FaceTessData::CROSSED);
  for (std::size_t row = 0; row < data.numRows(); ++row) {
    std::uint8_t* const states = data.cellStates.data() + row * data.numColumns();
    for (std::size_t column = 0; column < data.numColumns(); ++column) {
      if (!data.edgesOf({column, row}).empty()) continue;
      // Copies the state of the cell before this one, if no loop or UV cut runs through that cell.
      // Without a loop between them, the two cells are both inside the face or both outside.
      if (column > 0 && states[column - 1] != FaceTessData::CROSSED) {
        states[column] = states[column - 1];
        continue;
      }
      Vec2<double> const center(0.5 * (data.linesU[column] + data.linesU[column + 1]),
                                0.5 * (data.linesV[row] + data.linesV[row + 1]));
      states[column] = data.isInside(center) ? FaceTessData::INSIDE : FaceTessData::OUTSIDE;
    }
  }
}

}  // namespace pxg::geometry
