// What the computations of distance fields share.
//
// The computation is a shrink-wrap's grid: its voxels say where a distance is wanted. A derived
// class measures, block by block, and puts the distances into the host's field. The host hands it
// shapes, calls run once and may then have the result smoothed. What runs can't be cancelled.

#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>

#include "shapekernel/sdf/signed_distance_field.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

/// The offset moves the surface outward, inward when negative. The band is as wide as holeSize, if
/// that is wider: set it to 0 for small parts. With sizesInPercent, the box of the input grows by
/// half of voxelSize as a length: for parts below some 100 units, voxels come out too large.
struct ComputeSignedDistanceFieldConfig : VoxelShrinkWrapConfig {
  /// Distances are those of the voxels' centres, or else of their lowest corners.
  unsigned char sampleAtVoxelCenter = 1;
  /// Inside is what can't be reached from outside, or else what lies behind the surface or in any
  /// solid.
  unsigned char signFromRegions = 0;
  /// On each side of the surface; 2 at the least.
  int bandWidthInVoxels = 4;
};

class SHAPEKERNEL_EXPORT ComputeSignedDistanceField : public VoxelShrinkWrap {
 public:
  // See VoxelShrinkWrap.
  ComputeSignedDistanceField(int threads, ProgressReporter* reporter);
  ComputeSignedDistanceField(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);
  ~ComputeSignedDistanceField() override;

  // The grid must be a SignedDistanceField. The result is 0, or -1 when it isn't or when there can
  // be no voxels of the size.

  // What the field had before goes.

  /// Fills a band around the surface; deep inside there are no distances. The field takes its place
  /// and its voxel size from here.
  int run(std::shared_ptr<SemiSparseVoxelGrid> grid,
          ComputeSignedDistanceFieldConfig const& config);
  /// Fills a whole box of voxels, and one voxel more along each axis. It lies where the field says.
  int run(std::shared_ptr<SemiSparseVoxelGrid> grid, Vec3<int> const& size,
          bool sampleAtVoxelCenter, bool signFromRegions);

  /// The field that has been filled or, after smoothing, the smoothed one.
  std::shared_ptr<SemiSparseVoxelGrid> signedDistanceField() { return m_signedDistanceField; }
  /// Whether distances to meshes are those to the surface that the offset has moved, as they are by
  /// default.
  void enableFIX_SSVG_SDF_COMP_2025_06_25(bool on) { m_useFixSdfComp20250625 = on; }

  // smoothing.cpp

  /// Each pass puts a new field in place of the last, whose blocks it removes.
  int smoothResult(int numPasses);

 protected:
  /// What the jobs of a pass of smoothing share.
  struct SHAPEKERNEL_EXPORT SmoothSDFThreadData {
    /// The blocks that are the source of a pass, counted from 0; fields are given back when no job
    /// needs them any more.
    struct Source {
      VoxelBlock const* block = nullptr;
      SignedDistanceField::HalfFloatField const* values = nullptr;
      std::atomic<int> numReaders = 0;
    };

    /// Makes the destination.
    SmoothSDFThreadData(DomainBlocks const& blocks, SignedDistanceField const& source, int pass,
                        int numPasses);

    DomainBlocks const& blocks;
    /// By the numbers of the blocks.
    std::vector<Source> sources;
    int pass, numPasses;
    std::shared_ptr<SignedDistanceField> destination;
  };

  /// Fills the field within the box.
  virtual void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) = 0;

  /// Grows the geometry by one voxel through faces, and records which void the voxels were. What
  /// has grown before makes no difference to the first step.
  void doDilationStepForVoidRegions(bool first);
  /// Marks as geometry the voxels that get a distance.
  void growBand();
  /// What the band took from the outer void becomes wrap, what it took from the inner one becomes
  /// inner void again, and all beyond it outer void.
  void restoreRegions();

  /// Calls the job on the pool for all blocks that have other than outer void.
  void computeBlocks(std::function<void(BlockThreadData*)> const& job);
  /// Measures a block's voxels in the domain and puts them into the field; see distance_blocks.h.
  template <typename Measure>
  void computeBlock(BlockThreadData& record, BoundingBox<Vec3<int>> const& domain,
                    Measure const& measure);

  /// For each step of the band, what it took from the outer and the inner void.
  std::list<VoxelLists> m_positiveRegionLayers, m_negativeRegionLayers;
  std::shared_ptr<SignedDistanceField> m_signedDistanceField;
  bool m_sampleAtVoxelCenter = false;
  bool m_signFromRegions = true;
  float m_offset = 0;
  bool m_useFixSdfComp20250625 = true;

  // smoothing.cpp

  /// Smooths a block into the destination. Each block must have its turn once.
  static void smoothBlock(BlockThreadData* record, SmoothSDFThreadData* data);

  // What smoothing makes of a single voxel, given the distances in its block. The mean is that of
  // all voxels up to the radius away along each axis.

  /// All of these must lie in the block.
  float smoothedValueBlock(long long key, Vec3<short> const& voxel, int radius, int pass,
                           int numPasses, float const* values) const;
  /// Takes those of other blocks from the source, as the client.
  float smoothedValueGrid(Vec3<int> const& voxel, long long key, short address, int radius,
                          int pass, int numPasses, SignedDistanceField* source, float const* values,
                          std::thread::id const& client) const;

 private:
  void clearField();
  void setRegions(std::list<VoxelLists>& layers, State state);
  void storeBlock(long long key, float* values);
};

}  // namespace pxg::geometry
