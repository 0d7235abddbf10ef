#include "shapekernel/sdf/mesh_distance_field.h"

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/timer.h"
#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/sdf/block_regions.h"
#include "shapekernel/sdf/distance_blocks.h"
#include "shapekernel/sdf/triangle_facing.h"

namespace pxg::geometry {

namespace {

/// Measures distances to a mesh for computeBlock(); see distance_blocks.h.
struct DistanceToMesh {
  static constexpr bool MEASURES_ALL = false;
  /// distance from the centre of a block to its corners, in voxels
  static constexpr float BLOCK_RADIUS = 27.72f;

  NearestTriangle const& nearest;
  float limit;
  float squaredLimit;
  float voxelSize;
  /// distance by which the surface is moved outwards
  float offset;
  bool signFromRegions;

  struct Neighborhood : NearestTriangle::Neighborhood {
    /// Voxels for which finish() finds out whether they are inside. Until then, their distances
    /// have the sign that the normals give, and don't include the offset.
    BlockRegions regions;
  };

  bool begin(Neighborhood& neighborhood, Vec3<float> const& center) const {
    auto const hit = nearest.find(center, std::numeric_limits<float>::max());
    neighborhood.nearest = hit.triangle;
    // Far from the origin, floats are coarse, so that voxels and nearest points are slightly off
    // their true positions. The regions must allow for that.
    constexpr float ROUNDING = 0x1p-21f;
    float const farthest = std::max({std::abs(center.x), std::abs(center.y), std::abs(center.z)});
    neighborhood.regions.setRounding(ROUNDING * farthest / voxelSize);
    return hit && hit.distance() <= limit + BLOCK_RADIUS * voxelSize;
  }
  void prepare(Neighborhood& neighborhood, BoundingBox<Vec3<float>> const& box,
               std::span<unsigned int const> guesses) const {
    nearest.prepare(neighborhood, box, guesses);
  }
  float operator()(Vec3<float> const& position, VoxelShrinkWrap::State state,
                   Neighborhood& neighborhood, short voxel) const {
    auto const hit = nearest.find(position, squaredLimit, neighborhood);
    if (!hit) return std::numeric_limits<float>::quiet_NaN();
    if (!signFromRegions || state == VoxelShrinkWrap::GEOMETRY) {
      if (!nearest.canShareSolidTest(position, hit)) {
        return nearest.signedDistance(position, hit, neighborhood) - offset;
      }
      float const length = hit.toSurface.length();
      float const distance = nearest.isBehind(position, hit) ? -length : length;
      neighborhood.regions.add(voxel, distance / voxelSize);
      return distance;
    }
    return (state == VoxelShrinkWrap::INNER_VOID ? -hit.distance() : hit.distance()) - offset;
  }
  template <typename PositionOf>
  void finish(float* values, PositionOf const& positionOf, Neighborhood& neighborhood) const {
    std::vector<short> const representatives = neighborhood.regions.representatives();
    std::vector<bool> isInSolid(representatives.size());
    for (std::size_t i = 0; i < representatives.size(); ++i) {
      auto const voxel = static_cast<short>(i);
      if (representatives[i] == voxel) isInSolid[i] = nearest.isInSolid(positionOf(voxel));
    }
    for (std::size_t i = 0; i < representatives.size(); ++i) {
      if (representatives[i] == BlockRegions::NONE) continue;
      float& distance = values[i];
      if (isInSolid[representatives[i]]) {
        distance = -std::abs(distance);
      } else if (distance < 0) {
        // The triangle normals say that the position is inside, but it is in no solid. This happens
        // where walls lie on each other, or where a cavity is larger than its solid. So the more
        // thorough test in signedDistance() decides.
        Vec3<float> const position = positionOf(static_cast<short>(i));
        distance = nearest.signedDistance(position, nearest.find(position, squaredLimit));
      }
      distance -= offset;
    }
  }
};

}  // namespace

using Mesh = ComputeSignedDistanceFieldOfTriangleMesh;

Mesh::TriangleData Mesh::ComputeSDFThreadData::triangleData(unsigned int triangle) const {
  TriangleData data{nearest.triangle(triangle), {}, {}};
  Vec3<unsigned int> const& points = nearest.mesh().triangle(triangle);
  for (unsigned int i = 0; i < 3; ++i) {
    data.pointCodes[i] = static_cast<int>(points[i] + 1);
    data.edgeCodes[i] = -static_cast<int>(3 * triangle + i + 1);
  }
  return data;
}

void Mesh::getClosestTriangles(std::vector<unsigned int>& triangles, Vec3<float> const& position,
                               ComputeSDFThreadData const* data) {
  data->nearest.findCandidates(triangles, position, data->squaredLimit());
}

bool Mesh::getClosestPoint(float& distance, std::vector<unsigned int> const& triangles,
                           Vec3<float> const& position, ComputeSDFThreadData const* data) {
  auto const hit = data->nearest.nearestOf(triangles, position, data->squaredLimit());
  distance = hit ? hit.distance() : data->limit;
  return bool(hit);
}

bool Mesh::getClosestPointDirection(float& distance, std::vector<unsigned int> const& triangles,
                                    Vec3<float> const& position, ComputeSDFThreadData const* data) {
  auto const hit = data->nearest.nearestOf(triangles, position, data->squaredLimit());
  distance = hit ? data->nearest.signedDistance(position, hit) : data->limit;
  return bool(hit);
}

int Mesh::distToTriangle(Vec3<float>& toClosest, float& squaredDistance, float& planeDistance,
                         Vec3<float> const& position, TriangleData const& triangle) {
  NearestTriangle::Hit hit;
  bool const isNear = NearestTriangle::measure(hit, position, triangle, squaredDistance);
  planeDistance = hit.planeDistance;
  if (!isNear) return -1;
  squaredDistance = hit.squaredDistance;
  toClosest = hit.toSurface;
  if (hit.part == NearestTriangle::FACE) return 0;
  return hit.part >= NearestTriangle::CORNER_0
             ? triangle.pointCodes[hit.part - NearestTriangle::CORNER_0]
             : triangle.edgeCodes[hit.part - NearestTriangle::EDGE_0];
}

/// Returns the distance up to which corners become one point. It is large enough for corners that
/// differ only by the rounding in files, and small enough to keep the two sides of a thin wall
/// apart.
float Mesh::joiningDistance() const {
  constexpr float ROUNDING = 0x1p-18f;
  float farthest = 0;
  for (int i = 0; i < 3; ++i) {
    farthest = std::max({farthest, std::abs(m_inputBox.min[i]), std::abs(m_inputBox.max[i])});
  }
  return std::min({0.001f, actualVoxelSize() / 100, ROUNDING * farthest});
}

void Mesh::createMesh() {
  Timer const timer;
  NearestIndex<Vec3<float>> points(joiningDistance());
  // Most triangles share corners with the one before, so its corners are compared first.
  Triangle last;
  std::array<unsigned int, 3> lastIds = {NO_ID, NO_ID, NO_ID};
  auto const pointAt = [&](Vec3<float> const& corner) {
    for (std::size_t i = 0; i < 3; ++i) {
      if (lastIds[i] != NO_ID && last[i] == corner) return lastIds[i];
    }
    unsigned int id = points.nearest(corner);
    if (id == NO_ID) {
      id = m_mesh->addPoint(corner);
      points.insert(corner, id);
    }
    return id;
  };
  // a closed mesh has about half as many points as triangles
  points.reserve(m_numPrimaryTriangles / 2);
  m_mesh->reserveTriangles(static_cast<unsigned int>(m_numPrimaryTriangles));
  for (auto const& pack : m_primaryTrianglePacks) {
    std::vector<Triangle> const triangles = uncompressTriangles(pack);
    for (std::size_t i = 0; i < triangles.size(); ++i) {
      constexpr std::size_t AHEAD = 4;
      if (i + AHEAD < triangles.size()) {
        for (Vec3<float> const& corner : triangles[i + AHEAD]) {
          __builtin_prefetch(points.memoryAround(corner));
        }
      }
      auto const& [a, b, c] = triangles[i];
      // 0 times an infinite or undefined number is undefined, so one comparison finds all invalid
      // triangles.
      if ((a + b + c) * 0 != Vec3<float>()) continue;
      std::array<unsigned int, 3> const ids = {pointAt(a), pointAt(b), pointAt(c)};
      m_mesh->addTriangle(ids[0], ids[1], ids[2]);
      last = triangles[i];
      for (std::size_t k = 0; k < 3; ++k) {
        // Forgets the id when the corner was joined with a point at a slightly different position.
        // The next equal corner is then searched for again, because a point added since may be
        // nearer.
        lastIds[k] = m_mesh->points()->data()[ids[k]] == last[k] ? ids[k] : NO_ID;
      }
    }
  }
  m_mesh->buildNeighborInfo(false, false);
  faceAlike(*m_mesh);
  tell(2, "Time for creating mesh: %1s", timer.current());
}

void Mesh::createMesh(IRawMesh::SearchTree<Vec3<float>>& pointTree) {
  createMesh();
  for (unsigned int i = 0; i < m_mesh->numPoints(); ++i) pointTree.KdTreeDS::insert(i);
}

void Mesh::measureBlock(BlockThreadData& block, ComputeSDFThreadData const& data, float offset) {
  computeBlock(block, data.domain,
               DistanceToMesh{data.nearest, data.limit, data.squaredLimit(), actualVoxelSize(),
                              offset, m_signFromRegions});
}

void Mesh::computeDistanceFieldBlock(BlockThreadData* block, ComputeSDFThreadData const* data) {
  if (block && data) static_cast<Mesh*>(block->owner)->measureBlock(*block, *data, 0);
}

void Mesh::computeDistanceFieldBlockFIX_SSVG_SDF_COMP_2025_06_25(BlockThreadData* block,
                                                                 ComputeSDFThreadData const* data) {
  if (!block || !data) return;
  auto* const owner = static_cast<Mesh*>(block->owner);
  owner->measureBlock(*block, *data, owner->m_offset);
}

void Mesh::computeDistanceFields(BoundingBox<Vec3<int>> const& domain) {
  m_mesh = std::make_shared<RawMesh>(0);
  m_mesh->createTriangles();
  createMesh();
  Timer const total;
  Timer stage;
  WideBVH hierarchy = NearestTriangle::hierarchyOf(*m_mesh, *m_threadPool);
  tell(2, "time for building bvh: %1s", stage.current());
  Vec3<float> const extent = m_mesh->boundingBox().max - m_mesh->boundingBox().min;
  tell(2, "# pts: %1  # tris: %2", m_mesh->numPoints(), m_mesh->numTriangles());
  tell(2, "BBox: [%1 %2 %3]", extent.x, extent.y, extent.z);
  stage.start();
  ComputeSDFThreadData data{
      NearestTriangle(m_mesh, std::move(hierarchy), *m_threadPool, actualVoxelSize() / 50)};
  tell(2, "time for computing triangle data: %1s", stage.current());

  data.domain = domain;
  if (numDilations() > 0) {
    // Triangles beyond this limit aren't searched for. The band of voxels that get a distance has
    // grown in steps around the surface. For each step, the limit is slightly more than the
    // diagonal of a voxel.
    data.limit = static_cast<float>(double(actualVoxelSize()) * 1.7320508075688772 *
                                    1.00499999523162841796875) *
                 static_cast<float>(numDilations());
  }
  tell(2, "limit: %1", data.limit);

  if (numDilations() >= 0) {
    stage.start();
    voxelizeGeometry();
    tell(2, "time for voxelization: %1s", stage.current());
    if (m_signFromRegions) {
      stage.start();
      makeCleanVoid();
      tell(2, "time for flood-fill: %1 s", stage.current());
    }
  }
  stage.start();
  if (numDilations() >= 0) growBand();
  tell(2, "time for %1 offset-dilations: %2s", numDilations() + 1, stage.current());
  if (m_signFromRegions) restoreRegions();

  stage.start();
  auto* const compute = m_useFixSdfComp20250625
                            ? computeDistanceFieldBlockFIX_SSVG_SDF_COMP_2025_06_25
                            : computeDistanceFieldBlock;
  computeBlocks([&](BlockThreadData* block) { compute(block, &data); });
  tell(2, "\ntime for computing sdf: %1s", stage.current());
  tell(2, "total time for computing distance field: %1s", total.current());
}

}  // namespace pxg::geometry
