// Charts are groups of triangles that are connected in the texture plane.
//
// A mesh stores the chart index of each triangle, and also the set of triangles of each chart.

#include <cmath>
#include <stdexcept>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

unsigned int RawMesh::getChartIdx(unsigned int triangle, unsigned int set) const {
  return (*m_texCoordSets[set].chartIndices)[triangle];
}

void RawMesh::setChartIdx(unsigned int triangle, unsigned int set, unsigned int chart) {
  TexCoordSetInfo& info = m_texCoordSets[set];
  auto const old = info.charts.find((*info.chartIndices)[triangle]);
  if (old != info.charts.end()) {
    old->second.erase(triangle);
    if (old->second.empty()) info.charts.erase(old);
  }
  (*info.chartIndices)[triangle] = chart;
  if (chart != NO_ID) info.charts[chart].insert(triangle);
}

unsigned int RawMesh::getMaxChartId(unsigned int set) const {
  if (!hasChartIdxArray(set) || m_texCoordSets[set].charts.empty()) return 0;
  return m_texCoordSets[set].charts.rbegin()->first;
}

unsigned int RawMesh::numCharts(unsigned int set) const {
  return hasChartIdxArray(set) ? static_cast<unsigned int>(m_texCoordSets[set].charts.size()) : 0;
}

unsigned int RawMesh::createTexCoordChart(unsigned int set) {
  unsigned int const next = getMaxChartId(set) + 1;
  unsigned int const chart = next == NO_ID ? 0 : next;
  m_texCoordSets[set].charts.try_emplace(chart);
  return chart;
}

bool RawMesh::deleteTexCoordChart(unsigned int chart, unsigned int set) {
  auto& charts = m_texCoordSets[set].charts;
  auto const found = charts.find(chart);
  if (found == charts.end()) return true;
  if (!found->second.empty()) return false;
  charts.erase(found);
  return true;
}

std::set<unsigned int> const& RawMesh::texCoordChart(unsigned int chart, unsigned int set) const {
  auto const& charts = m_texCoordSets[set].charts;
  auto const found = charts.find(chart);
  if (found == charts.end()) throw std::out_of_range("invalid map<K, T> key");
  return found->second;
}

bool RawMesh::buildTexCoordChartInfo(unsigned int set) {
  if (!createChartIdxArray(set) || !buildTexCoordNeighborInfo(set, false, false)) return false;
  TexCoordSetInfo& info = m_texCoordSets[set];
  // Keeps charts without triangles, because applications have created them with
  // createTexCoordChart.
  std::erase_if(info.charts, [](auto const& chart) { return !chart.second.empty(); });
  if (!hasTriangles()) return true;
  Words& charts = *info.chartIndices;
  separateTrianglesIntoCharts(
      info.indices, info.edgeNeighbors,
      [&](unsigned int triangle, unsigned int chart) { charts[triangle] = chart; }, 0);

  std::set<unsigned int>* members = nullptr;
  unsigned int chart = NO_ID;
  charts.forEachUsed([&](unsigned int triangle) {
    if (charts[triangle] != chart) {
      chart = charts[triangle];
      members = &info.charts[chart];
    }
    members->insert(members->end(), triangle);
  });
  return true;
}

void RawMesh::separateTrianglesIntoCharts(Triples const* indices, Triples const* neighbors,
                                          std::function<void(unsigned int, unsigned int)> assign,
                                          unsigned int singularChartId) {
  std::span<unsigned int const> const words = neighbors->components();
  BitField isWaiting = indices->validBits();
  std::vector<unsigned int> reached;
  auto const reach = [&](unsigned int triangle) {
    if (!isWaiting[triangle]) return;
    isWaiting.unset(triangle);
    reached.push_back(triangle);
  };

  unsigned int chart = 0;
  indices->forEachUsed([&](unsigned int first) {
    if (!isWaiting[first]) return;
    // A triangle with the same texture coordinate at all corners has no neighbours. It gets
    // singularChartId instead of the next chart index, which then stays unused.
    unsigned int const id = singularityTriangle((*indices)[first]) ? singularChartId : chart;
    ++chart;
    reach(first);
    while (!reached.empty()) {
      unsigned int const triangle = reached.back();
      reached.pop_back();
      assign(triangle, id);
      for (unsigned int const word : words.subspan(3 * std::size_t(triangle), 3)) {
        if (word < words.size()) reach(edge::triangle(word));
      }
    }
  });
}

void RawMesh::normalizeTexCoords(unsigned int set, bool useSetBox) {
  if (!hasTexCoords(set)) return;
  TexCoordSetInfo const& info = m_texCoordSets[set];
  DataArray<Vec2<float>>& texCoords = *info.texCoords;

  BoundingBox<Vec2<float>> box;
  if (useSetBox) {
    box = texCoordBoundingBox(set, false);
  } else if (info.indices) {
    info.indices->forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> const& ids = (*info.indices)[t];
      if (degeneratedTriangle(ids)) return;
      for (unsigned int const id : {ids.x, ids.y, ids.z}) {
        if (texCoords.valid(id)) box.extend(texCoords[id]);
      }
    });
  }

  Vec2<float> const extent = box.max - box.min;
  float const scale = std::max(extent.x, extent.y);
  // Does nothing when the extent of the coordinates is zero or not finite, because they can't be
  // scaled to the unit square then.
  if (!(scale > 0) || !std::isfinite(scale)) return;
  texCoords.forEachUsed(
      [&](unsigned int id) { texCoords[id] = (texCoords[id] - box.min) / scale; });
  m_texCoordBBoxValidMask &= ~(1u << set);
}

}  // namespace pxg::geometry
