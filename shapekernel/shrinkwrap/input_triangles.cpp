// Stores the input triangles in packed form, and marks the voxels that they touch at the start of a
// run.
//
// Several threads mark voxels of the same blocks. They set atomic bits, which need no locks. At the
// end, the marked voxels of each block become geometry.

#include <algorithm>
#include <atomic>
#include <cmath>
#include <iterator>
#include <limits>
#include <optional>

#include "shapekernel/foundation/finite.h"
#include "shapekernel/foundation/timer.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/shrinkwrap/triangle_voxels.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

using Triangle = VoxelShrinkWrap::Triangle;
static_assert(sizeof(Triangle) == 36);

template <typename T>
void* resizeVector(void* vector, unsigned long long size) {
  auto& list = *static_cast<std::vector<T>*>(vector);
  list.resize(size / sizeof(T));
  return list.data();
}

BoundingBox<Vec3<float>> boxOf(std::vector<Triangle> const& triangles) {
  BoundingBox<Vec3<float>> box;
  for (Triangle const& triangle : triangles) {
    for (Vec3<float> const& corner : triangle) {
      if (isFinite(corner)) box.extend(corner);
    }
  }
  return box;
}

/// Returns a box that contains all plausible corners of the triangles. Corners outside the box are
/// errors in the data.
///
/// The box is computed from the corners of at most 1000 triangles. Along each axis, their
/// coordinates are sorted, and the range of the middle half is kept. Each of the three ranges is
/// then extended on both sides by 2^21 times the width of the widest range.
///
/// A grid has at most 2^21 voxels along an axis. To include a corner outside the box, the voxels
/// would have to be so large that the whole middle half falls into one voxel.
BoundingBox<Vec3<float>> plausibleBox(std::vector<Triangle> const& triangles) {
  constexpr std::size_t NUM_SAMPLES = 1000;
  constexpr float MAX_VOXELS_OF_AXIS = 0x1p21f;
  std::array<std::vector<float>, 3> samples;
  for (std::size_t i = 0; i < triangles.size(); i += triangles.size() / NUM_SAMPLES + 1) {
    for (Vec3<float> const& corner : triangles[i]) {
      if (!isFinite(corner)) continue;
      for (int axis = 0; axis < 3; ++axis) samples[axis].push_back(corner[axis]);
    }
  }
  Vec3<float> low, high;
  float width = 0;
  for (int axis = 0; axis < 3 && !samples[axis].empty(); ++axis) {
    std::vector<float>& sorted = samples[axis];
    std::sort(sorted.begin(), sorted.end());
    low[axis] = sorted[sorted.size() / 4];
    high[axis] = sorted[sorted.size() - 1 - sorted.size() / 4];
    width = std::max(width, high[axis] - low[axis]);
  }
  float const reach =
      width > 0 ? width * MAX_VOXELS_OF_AXIS : std::numeric_limits<float>::infinity();
  Vec3<float> const margin(reach, reach, reach);
  return {low - margin, high + margin};
}

/// Returns the triangles without those that have a corner far away from all others. Such corners
/// are errors in the data, and would make the voxels so large that all other triangles fall into
/// one. Returns nothing when there are no such corners, or when they affect more than a tenth of
/// the triangles.
std::optional<std::vector<Triangle>> withoutStrays(std::vector<Triangle> const& triangles,
                                                   BoundingBox<Vec3<float>> const& box) {
  BoundingBox<Vec3<float>> const plausible = plausibleBox(triangles);
  if (box.isEmpty() || (plausible.contains(box.min) && plausible.contains(box.max))) return {};
  std::vector<Triangle> rest;
  std::copy_if(triangles.begin(), triangles.end(), std::back_inserter(rest), [&](auto const& t) {
    return std::all_of(t.begin(), t.end(),
                       [&](auto const& c) { return !isFinite(c) || plausible.contains(c); });
  });
  if (10 * (triangles.size() - rest.size()) > triangles.size()) return {};
  return rest;
}

/// One bit for each voxel of the domain. Several threads can set bits at the same time. Only blocks
/// with marked voxels take memory.
class VoxelMarks {
 public:
  explicit VoxelMarks(DomainBlocks const& blocks) : m_blocks(blocks), m_rows(blocks.size()) {}
  ~VoxelMarks() {
    for (std::atomic<Rows*> const& rows : m_rows) delete rows.load();
  }
  VoxelMarks(VoxelMarks const&) = delete;
  VoxelMarks& operator=(VoxelMarks const&) = delete;

  void mark(Vec3<int> const& p) {
    Rows& rows = rowsOf(m_blocks.find(Vec3<int>(p.x >> 5, p.y >> 5, p.z >> 5)));
    auto& row = rows[static_cast<std::size_t>((p.z & 31) << 5 | (p.y & 31))];
    std::uint32_t const bit = std::uint32_t(1) << (p.x & 31);
    if (!(row.load(std::memory_order_relaxed) & bit)) row.fetch_or(bit, std::memory_order_relaxed);
  }

  /// Turns the marked voxels into geometry.
  void apply() const {
    std::vector<unsigned int> marked;
    for (unsigned int block = 0; block < m_rows.size(); ++block) {
      if (m_rows[block].load()) marked.push_back(block);
    }
    m_blocks.forEach(marked, [&](std::size_t i) {
      BlockRows voxels;
      std::copy_n(m_rows[marked[i]].load()->begin(), voxels.size(), voxels.begin());
      VoxelChanges changes;
      changes.set(voxels, VoxelShrinkWrap::GEOMETRY);
      changes.apply(*m_blocks[marked[i]].statesField());
    });
  }

 private:
  using Rows = std::array<std::atomic<std::uint32_t>, 1024>;

  Rows& rowsOf(unsigned int block) {
    Rows* rows = m_rows[block].load(std::memory_order_acquire);
    if (rows) return *rows;
    auto fresh = std::make_unique<Rows>();
    return m_rows[block].compare_exchange_strong(rows, fresh.get()) ? *fresh.release() : *rows;
  }

  DomainBlocks const& m_blocks;
  std::vector<std::atomic<Rows*>> m_rows;
};

}  // namespace

void VoxelShrinkWrap::addMesh(std::shared_ptr<RawMesh> const& mesh, int compressionMethod) {
  if (!mesh) return;
  bool const hasSecondary = !m_ignoreTriangleFeatures && mesh->hasTriangleFeatureArray();
  std::vector<Triangle> primary, secondary;
  IRawMesh const& triangles = *mesh;
  for (auto t = triangles.triangleStart(); !t.stop(); ++t) {
    if (!triangles.validPointId((*t)[0]) || !triangles.validPointId((*t)[1]) ||
        !triangles.validPointId((*t)[2])) {
      continue;
    }
    bool const isSecondary = hasSecondary && triangles.checkTriangleFeature(t.index(), 1);
    (isSecondary ? secondary : primary)
        .push_back({triangles.point((*t)[0]), triangles.point((*t)[1]), triangles.point((*t)[2])});
  }
  addSTLTriangles(primary, true, compressionMethod);
  addSTLTriangles(secondary, false, compressionMethod);
}

void VoxelShrinkWrap::addMesh(std::shared_ptr<RawMesh> const& mesh, bool primary,
                              int compressionMethod) {
  if (!mesh) return;
  std::vector<Triangle> soup;
  soup.reserve(mesh->numTriangles());
  IRawMesh const& triangles = *mesh;
  for (auto t = triangles.triangleStart(); !t.stop(); ++t) {
    if (triangles.validPointId((*t)[0]) && triangles.validPointId((*t)[1]) &&
        triangles.validPointId((*t)[2])) {
      soup.push_back(
          {triangles.point((*t)[0]), triangles.point((*t)[1]), triangles.point((*t)[2])});
    }
  }
  addSTLTriangles(soup, primary, compressionMethod);
}

void VoxelShrinkWrap::addSTLTriangles(std::vector<Triangle> const& triangles, bool primary,
                                      int compressionMethod) {
  if (triangles.empty()) return;
  BoundingBox<Vec3<float>> const box = boxOf(triangles);
  if (auto const rest = withoutStrays(triangles, box)) {
    tell(1, "left out %1 triangles with corners far beyond the others",
         triangles.size() - rest->size());
    addSTLTriangles(*rest, primary, compressionMethod);
    return;
  }
  m_inputBox.extend(box);
  if (compressionMethod < 0 || compressionMethod > compression::LZMA) {
    compressionMethod = compression::STORED;
  }
  std::vector<unsigned char> pack;
  unsigned long long const rawSize = triangles.size() * sizeof(Triangle);
  compression::compress(compressionMethod, &pack, resizeVector<unsigned char>, triangles.data(),
                        rawSize, nullptr, nullptr, compression::IN_ONE_CHUNK);
  float const percent = static_cast<float>(pack.size()) / static_cast<float>(rawSize) * 100;
  tell(1, "compressed STL tris: %1 bytes -> %2 bytes (%3%)", rawSize, pack.size(), percent);
  (primary ? m_primaryTrianglePacks : m_secondaryTrianglePacks).push_back(std::move(pack));
  (primary ? m_numPrimaryTriangles : m_numSecondaryTriangles) += triangles.size();
}

std::vector<Triangle> VoxelShrinkWrap::uncompressTriangles(std::vector<unsigned char> const& pack) {
  std::vector<Triangle> triangles;
  if (!compression::uncompress(&triangles, resizeVector<Triangle>, pack.data())) triangles.clear();
  return triangles;
}

void VoxelShrinkWrap::findTouchedVoxels(Triangle triangle, std::vector<Vec3<int>>& voxels) const {
  voxels.clear();
  for (Vec3<float>& corner : triangle) {
    corner = (corner - m_gridOrigin) / m_actualVoxelSize;
    if (!isFinite(corner)) return;
  }
  collectTouchedVoxels(triangle, m_voxelDomain, voxels);
}

unsigned long long VoxelShrinkWrap::voxelizeGeometry() {
  Timer const timer;
  DomainBlocks const blocks(*this);
  VoxelMarks marks(blocks);
  unsigned long long numTriangles = 0;
  auto const markPack = [&](std::vector<unsigned char> const& pack) {
    std::vector<Triangle> const triangles = uncompressTriangles(pack);
    numTriangles += triangles.size();
    // Gives each thread only a few triangles at a time when there are few in total. Such triangles
    // may be large, and small ranges distribute the work better among the threads.
    std::size_t const atOnce = std::clamp<std::size_t>(triangles.size() / 64, 1, 2048);
    runRanges(*m_threadPool, triangles.size(), atOnce, [&](std::size_t first, std::size_t last) {
      std::vector<Vec3<int>> voxels;
      for (std::size_t i = first; i < last; ++i) {
        findTouchedVoxels(triangles[i], voxels);
        for (Vec3<int> const& voxel : voxels) marks.mark(voxel);
      }
    });
    // Reports one step of progress for every 65,536 triangles, because setupProgressReporter has
    // counted the steps in the same way.
    reportProgress(triangles.size() >> 16);
  };
  for (auto const& pack : m_primaryTrianglePacks) markPack(pack);
  if (!m_seedPoints.empty() && m_passState < FINAL_PASS) {
    for (auto const& pack : m_secondaryTrianglePacks) markPack(pack);
  }
  marks.apply();

  unsigned long long const numVoxels = numVoxelsOfState(GEOMETRY);
  tell(2, "  time for import mesh: %1 s", timer.current());
  tell(1, "  number of geo-voxels: %1 from %2 input triangles", numVoxels, numTriangles);
  return numVoxels;
}

}  // namespace pxg::geometry
