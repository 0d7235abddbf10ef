// Builds the hierarchy: a sequence of coarser and coarser graphs of the input's points.
//
// Each level merges pairs of neighbouring vertices of the level before. The fields are smoothed on
// the coarsest level first, where a few sweeps reach far over the surface.

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/remeshing/fields/random.h"
#include "shapekernel/remeshing/fields/smallest_ball.h"
#include "shapekernel/remeshing/instant_mesh.h"

namespace pxg::geometry {

namespace {

using Level = InstantMesh::HierarchyLevel;
using Neighbor = InstantMesh::WeightedNeighborVertex;

constexpr int MOST_LEVELS = 1024;

std::span<Neighbor const> neighborsOf(Level const& level, std::size_t i) {
  return {level.neighborStarts[i], level.neighborStarts[i + 1]};
}

struct Candidate {
  double key;
  unsigned int a, b;
};

/// Returns the priority of merging two vertices: the cosine between their normals times the ratio
/// of the larger area to the smaller one. Undefined values become the lowest priority.
double mergeKey(Level const& level, unsigned int a, unsigned int b) {
  double const areaA = level.areas[a], areaB = level.areas[b];
  double const ratio = areaA == areaB ? 1 : areaA > areaB ? areaA / areaB : areaB / areaA;
  double const key = level.normals[a].dot(level.normals[b]) * ratio;
  return std::isnan(key) ? std::numeric_limits<double>::lowest() : key;
}

/// Returns true when the neighbours of `in` include the vertex. To save time, a list of more than
/// 32 neighbours is not searched; the result is then false.
bool isListed(Level const& level, unsigned int in, unsigned int vertex) {
  constexpr std::size_t SHORT = 32;
  auto const list = neighborsOf(level, in);
  return list.size() <= SHORT && std::ranges::find(list, vertex, &Neighbor::id) != list.end();
}

/// Returns the pairs of neighbouring vertices, the best first. Two vertices that are in each
/// other's neighbour lists give only one pair, except beside vertices with very many neighbours.
std::vector<Candidate> mergeCandidates(Level const& level) {
  std::vector<Candidate> candidates;
  candidates.reserve(level.neighbors.size() / 2 + 1);
  for (unsigned int i = 0; i < level.points.size(); ++i) {
    for (Neighbor const& n : neighborsOf(level, i)) {
      if (n.id < i && isListed(level, n.id, i)) continue;
      candidates.push_back({mergeKey(level, i, n.id), i, n.id});
    }
  }
  std::ranges::stable_sort(candidates, std::greater(), &Candidate::key);
  return candidates;
}

void mergeVertices(Level const& fine, Vec2<unsigned int> pair, Level& coarse, std::size_t c) {
  auto const [a, b] = std::pair(pair.x, pair.y);
  if (b == NO_ID) {
    coarse.points[c] = fine.points[a];
    coarse.normals[c] = fine.normals[a];
    coarse.areas[c] = fine.areas[a];
    return;
  }
  double const areaA = fine.areas[a], areaB = fine.areas[b], area = areaA + areaB;
  coarse.areas[c] = area;
  coarse.points[c] = area > std::numeric_limits<double>::min()
                         ? (fine.points[a] * areaA + fine.points[b] * areaB) / area
                         : (fine.points[a] + fine.points[b]) / 2.0;
  Vec3<double> const sum = fine.normals[a] * areaA + fine.normals[b] * areaB;
  Vec3<double> const normal = directionOf(sum, std::numeric_limits<double>::epsilon() * area);
  coarse.normals[c] = normal == Vec3<double>() ? Vec3<double>::axis(1) : normal;
}

/// Makes two coarse vertices neighbours when any of the vertices merged into them are neighbours.
/// The weights of these connections are added.
void joinNeighbors(Level const& fine, Level& coarse) {
  std::vector<unsigned int> sizes(coarse.points.size());
  std::vector<Neighbor> all;
  coarse.neighbors.reserve(fine.neighbors.size() / 2);
  for (unsigned int c = 0; c < coarse.points.size(); ++c) {
    all.clear();
    for (unsigned int const part : {fine.mergePairs[c].x, fine.mergePairs[c].y}) {
      if (part == NO_ID) continue;
      for (Neighbor const& n : neighborsOf(fine, part)) {
        if (coarse.coarseIndex[n.id] != c) all.push_back({coarse.coarseIndex[n.id], n.weight});
      }
    }
    std::ranges::sort(all, {}, &Neighbor::id);
    std::size_t const first = coarse.neighbors.size();
    for (Neighbor const& n : all) {
      if (coarse.neighbors.size() > first && coarse.neighbors.back().id == n.id) {
        coarse.neighbors.back().weight += n.weight;
      } else {
        coarse.neighbors.push_back(n);
      }
    }
    sizes[c] = static_cast<unsigned int>(coarse.neighbors.size() - first);
  }
  coarse.layOutNeighbors(sizes);
}

/// Computes the scale of a level, which tells how far apart its vertices are. It is the mean radius
/// of the smallest balls around the neighbours of each vertex, divided by the square root of 8.
double scaleOf(Level const& level) {
  double sum = 0;
  std::size_t count = 0;
  std::vector<Vec3<double>> around;
  for (std::vector<unsigned int> const& segment : level.segments) {
    for (unsigned int const i : segment) {
      around.clear();
      for (Neighbor const& n : neighborsOf(level, i)) around.push_back(level.points[n.id]);
      if (around.empty()) continue;
      sum += std::sqrt(std::max(0.0, SmallestBall::squaredRadius(around)));
      ++count;
    }
  }
  return sum > 0 ? sum / static_cast<double>(count) / 2.8284271247461903 : level.scale;
}

}  // namespace

InstantMesh::HierarchyLevel::HierarchyLevel(HierarchyLevel const& other) { *this = other; }

InstantMesh::HierarchyLevel& InstantMesh::HierarchyLevel::operator=(HierarchyLevel const& other) {
  if (this == &other) return *this;
  points = other.points;
  normals = other.normals;
  areas = other.areas;
  coarseIndex = other.coarseIndex;
  mergePairs = other.mergePairs;
  fieldOrientations = other.fieldOrientations;
  fieldPositions = other.fieldPositions;
  orientationConstraints = other.orientationConstraints;
  orientationConstraintWeights = other.orientationConstraintWeights;
  positionConstraints = other.positionConstraints;
  positionConstraintWeights = other.positionConstraintWeights;
  segments = other.segments;
  neighbors = other.neighbors;
  scale = other.scale;
  neighborStarts.clear();
  for (WeightedNeighborVertex const* start : other.neighborStarts) {
    neighborStarts.push_back(neighbors.data() + (start - other.neighbors.data()));
  }
  return *this;
}

void InstantMesh::HierarchyLevel::layOutNeighbors(std::vector<unsigned int> const& sizes) {
  neighborStarts.assign(1, neighbors.data());
  neighborStarts.reserve(sizes.size() + 1);
  for (unsigned int const size : sizes) neighborStarts.push_back(neighborStarts.back() + size);
}

void InstantMesh::build() {
  tell(1, "Building multiresolution hierarchy");
  math::Random::theRandom()->setSeed(27);
  HierarchyLevel& first = m_hierarchy.front();
  doPointSegmentation(first.neighborStarts, first.points.size(), first.segments);
  for (int k = 0; k < MOST_LEVELS; ++k) {
    HierarchyLevel& fine = m_hierarchy.back();
    HierarchyLevel& coarse = m_hierarchy.emplace_back();
    bool const isSame = downsampleGraph(fine, coarse);
    doPointSegmentation(coarse.neighborStarts, coarse.points.size(), coarse.segments);
    coarse.scale = scaleOf(coarse);
    if (coarse.points.size() == 1 || isSame) break;
  }
  tell(1, "got %1 levels", m_hierarchy.size());
}

bool InstantMesh::downsampleGraph(HierarchyLevel& fine, HierarchyLevel& coarse) {
  std::size_t const n = fine.points.size();
  BitField isMerged(n);
  fine.mergePairs.clear();
  for (Candidate const& candidate : mergeCandidates(fine)) {
    if (isMerged[candidate.a] || isMerged[candidate.b]) continue;
    isMerged.set(candidate.a);
    isMerged.set(candidate.b);
    fine.mergePairs.push_back({candidate.a, candidate.b});
  }
  bool const isSame = fine.mergePairs.empty();
  for (unsigned int i = 0; i < n; ++i) {
    if (!isMerged[i]) fine.mergePairs.push_back({i, NO_ID});
  }

  std::size_t const numCoarse = fine.mergePairs.size();
  coarse.points.resize(numCoarse);
  coarse.normals.resize(numCoarse);
  coarse.areas.resize(numCoarse);
  coarse.coarseIndex.resize(n);
  for (unsigned int c = 0; c < numCoarse; ++c) {
    Vec2<unsigned int> const pair = fine.mergePairs[c];
    mergeVertices(fine, pair, coarse, c);
    coarse.coarseIndex[pair.x] = c;
    if (pair.y != NO_ID) coarse.coarseIndex[pair.y] = c;
  }
  joinNeighbors(fine, coarse);
  return isSame;
}

void InstantMesh::doPointSegmentation(std::vector<WeightedNeighborVertex*> const& neighborStarts,
                                      std::size_t n,
                                      std::vector<std::vector<unsigned int>>& segments) const {
  segments.clear();
  std::vector<unsigned int> order(n), colors(n, NO_ID);
  for (unsigned int i = 0; i < n; ++i) order[i] = i;
  math::Random& random = *math::Random::theRandom();
  for (unsigned int& entry : order) {
    std::swap(entry, order[random.getUInt() % static_cast<unsigned int>(n)]);
  }

  // Gives each vertex a colour that none of its neighbours has. The vertices of one colour make one
  // segment. For each colour, `counts` has the number of its vertices, and `usedBy` the last vertex
  // that was found to have a neighbour of this colour.
  std::vector<unsigned int> counts, usedBy;
  for (unsigned int const v : order) {
    for (WeightedNeighborVertex const* i = neighborStarts[v]; i != neighborStarts[v + 1]; ++i) {
      if (colors[i->id] != NO_ID) usedBy[colors[i->id]] = v;
    }
    auto const color = static_cast<unsigned int>(
        std::ranges::find_if(usedBy, [&](unsigned int user) { return user != v; }) -
        usedBy.begin());
    if (color == usedBy.size()) {
      usedBy.push_back(NO_ID);
      counts.push_back(0);
    }
    colors[v] = color;
    ++counts[color];
  }
  segments.resize(counts.size());
  for (std::size_t c = 0; c < counts.size(); ++c) segments[c].reserve(counts[c]);
  for (unsigned int v = 0; v < n; ++v) segments[colors[v]].push_back(v);
}

}  // namespace pxg::geometry
