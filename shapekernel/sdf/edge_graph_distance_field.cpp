#include "shapekernel/sdf/edge_graph_distance_field.h"

#include <algorithm>

#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/sdf/distance_blocks.h"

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
  float operator()(Vec3<float> const& position, VoxelShrinkWrap::State, Neighborhood& neighborhood,
                   short) const {
    auto const hit = nearest.find(position, neighborhood.nearest);
    neighborhood.nearest = hit.bar;
    return hit.distance;
  }
  template <typename PositionOf>
  void finish(float*, PositionOf const&, Neighborhood&) const {}
};

/// Computes the distance to the nearest of the given bars. distanceTo is the function that measures
/// a single bar. Returns false when there is no bar.
bool nearestOf(float& distance, std::vector<unsigned int> const& bars, Vec3<float> const& position,
               BarSet const& barSet, float (Bar::*distanceTo)(Vec3<float> const&) const) {
  constexpr float UNLIMITED = std::numeric_limits<float>::max();
  distance = UNLIMITED;
  for (unsigned int const bar : bars) {
    float const toBar = (barSet.bars[bar].*distanceTo)(position);
    if (toBar < distance) distance = toBar;
  }
  return distance < UNLIMITED;
}

}  // namespace

using EdgeGraph = ComputeSignedDistanceFieldOfSolidEdgeGraph;

void EdgeGraph::getClosestBars(std::vector<unsigned int>& bars, Vec3<float> const& position,
                               ComputeSDFThreadData const* data) {
  data->nearest.findCandidates(bars, position);
}

bool EdgeGraph::getClosestPointCones(float& distance, std::vector<unsigned int> const& bars,
                                     Vec3<float> const& position,
                                     ComputeSDFThreadData const* data) {
  return nearestOf(distance, bars, position, data->nearest.barSet(), &Bar::distanceToCone);
}

bool EdgeGraph::getClosestPointCylinders(float& distance, std::vector<unsigned int> const& bars,
                                         Vec3<float> const& position,
                                         ComputeSDFThreadData const* data) {
  return nearestOf(distance, bars, position, data->nearest.barSet(), &Bar::distanceToCylinder);
}

void EdgeGraph::computeDistanceFieldBlock(BlockThreadData* block,
                                          ComputeSDFThreadData const* data) {
  if (!block || !data) return;
  static_cast<EdgeGraph*>(block->owner)
      ->computeBlock(*block, data->domain, DistanceToBars{data->nearest});
}

void EdgeGraph::computeDistanceFields(BoundingBox<Vec3<int>> const& domain) {
  // Ends that are closer to each other than this become one point. Bars are cylinders when all
  // radii differ by less than this.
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

  BarSet bars;
  bars.bars.reserve(m_inputEdges.size());
  for (InputEdge const& edge : std::exchange(m_inputEdges, {})) {
    Vec3<float> const start = nodeAt(edge.p0), end = nodeAt(edge.p1);
    bars.add({start, edge.radius0, end, edge.radius1});
  }
  ComputeSDFThreadData const data{NearestBar(std::move(bars), tolerance), domain};
  computeBlocks([&](BlockThreadData* block) { computeDistanceFieldBlock(block, &data); });
}

}  // namespace pxg::geometry
