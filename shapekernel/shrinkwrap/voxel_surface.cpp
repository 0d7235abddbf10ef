// Creates a mesh from faces of voxels.
//
// Where two voxels touch only along an edge or at a corner, their surfaces must not be connected.
// Therefore the faces around each corner are divided into groups, in which each face is connected
// to the next by a common edge. Each group gets its own point.
//
// The corners are stored as bits. For each row of bits, a table has the number of corners in all
// previous rows. This gives the index of a corner without a search.

#include "shapekernel/shrinkwrap/voxel_surface.h"

#include <array>
#include <unordered_map>

#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/shrinkwrap/block_rows.h"

namespace pxg::geometry {

namespace {

/// The corners of each face of a voxel, in the order of VOXEL_FACES. Bit i of a corner is its
/// coordinate along axis i, relative to the voxel.
constexpr std::array<std::array<unsigned int, 4>, 6> QUADS = {
    {{0, 1, 5, 4}, {1, 3, 7, 5}, {3, 2, 6, 7}, {2, 0, 4, 6}, {2, 3, 1, 0}, {4, 5, 7, 6}}};
/// The axis that is perpendicular to each face of a voxel, in the order of VOXEL_FACES.
constexpr std::array<unsigned int, 6> AXES = {1, 0, 1, 0, 2, 2};

Vec3<int> cornerOf(Vec3<int> const& voxel, unsigned int corner) {
  return voxel + Vec3<int>(corner & 1, corner >> 1 & 1, corner >> 2);
}

class CornerNumbers {
 public:
  explicit CornerNumbers(Vec3<int> const& size)
      : m_size((size.x >> 5) + 1, (size.y >> 5) + 1, (size.z >> 5) + 1),
        m_blocks(static_cast<std::size_t>(m_size.x) * m_size.y * m_size.z) {}

  void add(Vec3<int> const& corner) {
    std::unique_ptr<Block>& block = m_blocks[blockOf(corner)];
    if (!block) block = std::make_unique<Block>();
    addVoxel(block->corners, {corner.x & 31, corner.y & 31, corner.z & 31});
  }
  /// Numbers the corners, and returns how many there are. Call it once, after all corners have been
  /// added.
  unsigned int number() {
    unsigned int count = 0;
    for (auto const& block : m_blocks) {
      if (!block) continue;
      for (std::size_t i = 0; i < block->corners.size(); ++i) {
        block->before[i] = count;
        count += static_cast<unsigned int>(std::popcount(block->corners[i]));
      }
    }
    return count;
  }
  unsigned int operator[](Vec3<int> const& corner) const {
    Block const& block = *m_blocks[blockOf(corner)];
    auto const row = static_cast<std::size_t>((corner.z & 31) << 5 | (corner.y & 31));
    std::uint32_t const lower = (std::uint32_t(1) << (corner.x & 31)) - 1;
    return block.before[row] + static_cast<unsigned int>(std::popcount(block.corners[row] & lower));
  }
  /// Calls visit(position) for each corner, in the order of their indices.
  template <typename Visit>
  void forEach(Visit const& visit) const {
    for (std::size_t i = 0; i < m_blocks.size(); ++i) {
      if (!m_blocks[i]) continue;
      auto const blockIndex = static_cast<int>(i);
      Vec3<int> const offset = Vec3<int>(blockIndex % m_size.x, blockIndex / m_size.x % m_size.y,
                                         blockIndex / m_size.x / m_size.y) *
                               32;
      forEachVoxel(m_blocks[i]->corners, [&](Vec3<int> const& p) { visit(offset + p); });
    }
  }

 private:
  struct Block {
    BlockRows corners{};
    std::array<unsigned int, 1024> before{};
  };

  std::size_t blockOf(Vec3<int> const& corner) const {
    return static_cast<std::size_t>(((corner.z >> 5) * m_size.y + (corner.y >> 5)) * m_size.x +
                                    (corner.x >> 5));
  }

  Vec3<int> m_size;
  std::vector<std::unique_ptr<Block>> m_blocks;
};

// The functions below use numbers for the voxels and faces around a corner. Eight voxels meet at a
// corner. Bit i of a voxel's number is set when the voxel lies on the higher side of the corner
// along axis i. Each voxel has three faces that touch the corner. The face perpendicular to an axis
// has the number 3 * voxel + axis.

constexpr unsigned int faceAtCorner(unsigned int corner, unsigned int axis) {
  return 3 * (~corner & 7) + axis;
}

struct Groups {
  std::array<unsigned char, 24> ofFace;
  unsigned char count = 0;
};

Groups groupFaces(std::uint32_t faces) {
  std::array<unsigned char, 24> group;
  for (unsigned char i = 0; i < 24; ++i) group[i] = i;
  auto const exists = [&](unsigned int voxel, unsigned int axis) {
    return faces >> (3 * voxel + axis) & 1;
  };
  for (unsigned int voxel = 0; voxel < 8; ++voxel) {
    for (unsigned int axis = 0; axis < 3; ++axis) {
      if (!exists(voxel, axis)) continue;
      for (unsigned int across = 0; across < 3; ++across) {
        if (across == axis) continue;
        // Finds the face where the surface continues beyond an edge. This face belongs to the same
        // voxel, to the one beside it, or to the one diagonally across the edge.
        unsigned int const beside = voxel ^ 1u << across, ahead = beside ^ 1u << axis;
        unsigned int next = 24;
        if (exists(voxel, across)) {
          next = 3 * voxel + across;
        } else if (exists(beside, axis)) {
          next = 3 * beside + axis;
        } else if (exists(ahead, across)) {
          next = 3 * ahead + across;
        } else {
          continue;
        }
        unsigned char const kept = group[3 * voxel + axis], joined = group[next];
        std::replace(group.begin(), group.end(), joined, kept);
      }
    }
  }
  Groups result;
  for (unsigned char i = 0; i < 24; ++i) {
    if (!(faces >> i & 1)) continue;
    auto const first = std::find(group.begin(), group.begin() + i, group[i]) - group.begin();
    bool const isKnown = first < i && faces >> first & 1;
    result.ofFace[i] = isKnown ? result.ofFace[static_cast<std::size_t>(first)] : result.count++;
  }
  return result;
}

/// Calls groupFaces for a combination of faces around a corner, and keeps the result for the next
/// corner with the same combination. A mesh has only few different combinations.
class KnownGroups {
 public:
  Groups const& operator[](std::uint32_t faces) {
    auto const [known, isNew] = m_groups.try_emplace(faces);
    if (isNew) known->second = groupFaces(faces);
    return known->second;
  }

 private:
  std::unordered_map<std::uint32_t, Groups> m_groups;
};

}  // namespace

void addVoxelSurface(RawMesh& mesh, std::vector<FacesOfVoxel> const& voxels, Vec3<int> const& size,
                     float voxelSize, Vec3<float> const& origin, bool split) {
  std::array<unsigned int, 6> normals;
  for (std::size_t f = 0; f < 6; ++f) normals[f] = mesh.addNormal(Vec3<float>(VOXEL_FACES[f]));

  auto const forEachFace = [&](auto const& visit) {
    for (auto const& [voxel, faces] : voxels) {
      for (std::size_t f = 0; f < 6; ++f) {
        if (faces >> f & 1) visit(voxel, f);
      }
    }
  };
  CornerNumbers corners(size + Vec3<int>(1, 1, 1));
  forEachFace([&](Vec3<int> const& voxel, std::size_t f) {
    for (unsigned int const corner : QUADS[f]) corners.add(cornerOf(voxel, corner));
  });
  struct Corner {
    std::uint32_t faces = 0;
    unsigned int firstPoint = 0;
  };
  std::vector<Corner> atCorner(corners.number());
  forEachFace([&](Vec3<int> const& voxel, std::size_t f) {
    for (unsigned int const corner : QUADS[f]) {
      atCorner[corners[cornerOf(voxel, corner)]].faces |= 1u << faceAtCorner(corner, AXES[f]);
    }
  });

  KnownGroups groups;
  auto corner = atCorner.begin();
  corners.forEach([&](Vec3<int> const& cornerPosition) {
    Vec3<float> const position = Vec3<float>(cornerPosition) * voxelSize + origin;
    for (unsigned char i = 0; i < groups[corner->faces].count; ++i) {
      unsigned int const point = mesh.addPoint(position);
      if (i == 0) corner->firstPoint = point;
    }
    ++corner;
  });

  forEachFace([&](Vec3<int> const& voxel, std::size_t f) {
    std::array<unsigned int, 4> points;
    for (std::size_t i = 0; i < 4; ++i) {
      unsigned int const c = QUADS[f][i];
      Corner const& found = atCorner[corners[cornerOf(voxel, c)]];
      points[i] = found.firstPoint + groups[found.faces].ofFace[faceAtCorner(c, AXES[f])];
    }
    auto const add = [&](unsigned int a, unsigned int b, unsigned int c) {
      mesh.setNormalIndices(mesh.addTriangle(a, b, c), normals[f], normals[f], normals[f]);
    };
    if (split) {
      unsigned int const center =
          mesh.addPoint((mesh.point(points[0]) + mesh.point(points[2])) * 0.5f);
      for (std::size_t i = 0; i < 4; ++i) add(points[i], points[(i + 1) % 4], center);
    } else {
      add(points[0], points[1], points[2]);
      add(points[0], points[2], points[3]);
    }
  });
}

}  // namespace pxg::geometry
