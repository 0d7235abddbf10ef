#include "shapekernel/sdf/edge_graph_distance_field.h"

#include <algorithm>

#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/sdf/distance_blocks.h"
#include "shapekernel/sdf/nearest_bar.h"

namespace pxg::geometry {

namespace {

struct DistanceToBars {
  static constexpr bool MEASURES_ALL = true;

  NearestBar const& nearest;

  struct Neighborhood {
    unsigned int nearest;
  };

  bool begin(Neighborhood& neighborhood, Vec3<float> const& center) const {
    neighborhood.nearest = nearest.find(center).bar;
    return neighborhood.nearest != NO_ID;
  }
  void prepare(Neighborhood&, BoundingBox<Vec3<float>> const&,
               std::span<unsigned int const>) const {}
  float operator()(Vec3<float> const& place, VoxelShrinkWrap::State,
                   Neighborhood& neighborhood) const {
    auto const hit = nearest.find(place, neighborhood.nearest);
    neighborhood.nearest = hit.bar;
    return hit.distance;
  }
};

}  // namespace

void ComputeSignedDistanceFieldOfSolidEdgeGraph::computeDistanceFields(
    BoundingBox<Vec3<int>> const& domain) {
  // What is less than this between two ends, or between radii, makes no difference.
  float const tolerance = std::min(0.0001f, actualVoxelSize() / 100);
  NearestIndex<Vec3<float>> index(tolerance);
  std::vector<Vec3<float>> nodes;
  auto const nodeAt = [&](Vec3<float> const& end) {
    unsigned int const known = index.nearest(end);
    if (known != NO_ID) return nodes[known];
    index.insert(end, static_cast<unsigned int>(nodes.size()));
    nodes.push_back(end);
    return end;
  };

  std::vector<NearestBar::Bar> bars;
  bars.reserve(m_inputEdges.size());
  float smallest = std::numeric_limits<float>::max(), largest = -smallest;
  for (InputEdge const& edge : std::exchange(m_inputEdges, {})) {
    Vec3<float> const start = nodeAt(edge.p0), end = nodeAt(edge.p1);
    bars.push_back({start, end, edge.radius0, edge.radius1});
    smallest = std::min({smallest, edge.radius0, edge.radius1});
    largest = std::max({largest, edge.radius0, edge.radius1});
  }
  NearestBar const nearest(bars, largest - smallest > tolerance);
  computeBlocks(domain, DistanceToBars{nearest});
}

}  // namespace pxg::geometry
