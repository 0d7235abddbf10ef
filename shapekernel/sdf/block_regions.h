// Which voxels of a block lie in the same part of space.
//
// Where no surface lies between two voxels, they are in the same solids. So it is enough to find
// out for one voxel of each region in which solids it is.

#pragma once

#include <cmath>
#include <vector>

#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

class BlockRegions {
 public:
  static constexpr short NONE = -1;

  /// How much distances between places can be off, in voxels.
  void setRounding(float rounding) { m_rounding = rounding; }

  /// Voxels go by their addresses. The distance is that to the nearest surface, in voxels, negative
  /// behind it. Regions are found faster when neighbours come one after the other.
  void add(short voxel, float distance);

  /// For each voxel the one that stands for its region, far from any surface. NONE for voxels that
  /// haven't been added, and an empty list when none has.
  std::vector<short> representatives();

 private:
  bool isAdded(short voxel) const { return !std::isnan(m_distances[voxel]); }
  float distance(short voxel) const { return std::abs(m_distances[voxel]); }
  /// False when a surface may lie between them.
  bool join(short a, short b);
  /// Joins a voxel with those around it. When it lies on a surface and is therefore alone, the
  /// result is a neighbour on the same side of that surface, else NONE.
  short joinNeighbors(short voxel);

  std::vector<float> m_distances;  ///< no numbers for voxels that haven't been added
  DisjointSets m_regions;
  /// Of voxels that came one after the other and lie together, the farthest from any surface.
  std::vector<short> m_runs;
  short m_last = NONE;
  float m_rounding = 0;
};

}  // namespace pxg::geometry
