// Groups the voxels of a block into regions that no surface divides.
//
// All voxels of a region are inside the same solids. So it is enough to test one voxel of each
// region, which is much faster than to test all.

#pragma once

#include <cmath>
#include <vector>

#include "shapekernel/foundation/disjoint_sets.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

class BlockRegions {
 public:
  static constexpr short NONE = -1;

  /// Sets the largest rounding error of distances between voxels, in voxels.
  void setRounding(float rounding) { m_rounding = rounding; }

  /// Adds a voxel, given its address in the block, and its distance to the nearest surface, in
  /// voxels. The distance is negative behind the surface. Adding neighbouring voxels one after the
  /// other makes the search for regions faster.
  void add(short voxel, float distance);

  /// Returns for each voxel the one to test for its region: the voxel that is farthest from any
  /// surface. The result is NONE for voxels that haven't been added. The list is empty when there
  /// are no voxels at all.
  std::vector<short> representatives();

 private:
  bool isAdded(short voxel) const { return !std::isnan(m_distances[voxel]); }
  float distance(short voxel) const { return std::abs(m_distances[voxel]); }
  /// Puts two voxels into the same region. Returns false, and does nothing, when a surface may lie
  /// between them.
  bool join(short a, short b);
  /// Joins the voxel with those neighbours from which no surface can separate it. For a voxel that
  /// almost touches a surface, there are none. In this case, returns a neighbour on the same side
  /// of the surface, so that the voxel can use the test result of that neighbour. Otherwise returns
  /// NONE.
  short joinNeighbors(short voxel);

  std::vector<float> m_distances;  ///< NaN for voxels that haven't been added
  DisjointSets m_regions;
  /// Voxels that were added one after the other and are in the same region form a run. This list
  /// holds one voxel of each run: the one farthest from any surface.
  std::vector<short> m_runs;
  short m_last = NONE;
  float m_rounding = 0;
};

}  // namespace pxg::geometry
