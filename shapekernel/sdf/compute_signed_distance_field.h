// The base class of all computations of distance fields.
//
// The computation is itself a voxel grid, a VoxelShrinkWrap. The states of its voxels tell which
// voxels get a distance. A derived class computes these distances block by block and stores them in
// the field that the host provides.
//
// A host adds its shapes, calls run() once, and can then have the result smoothed. A computation
// can't be cancelled.

#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>

#include "shapekernel/sdf/signed_distance_field.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

/// Settings for run(). A positive offset moves the surface outwards, a negative one inwards.
///
/// Distances are computed in a band around the surface. A holeSize above the width of the band
/// makes the band wider, so set holeSize to 0 for small shapes.
///
/// The box of the input is first enlarged by half of voxelSize on each side. With sizesInPercent,
/// all percentages refer to the diagonal of this larger box, except for those half voxels: they are
/// measured by the diagonal of the original box.
struct ComputeSignedDistanceFieldConfig : VoxelShrinkWrapConfig {
  /// When 1, distances are measured at the centres of the voxels; when 0, at their lowest corners.
  unsigned char sampleAtVoxelCenter = 1;
  /// Decides which voxels are inside. When 1: those that can't be reached from outside. When 0:
  /// those that lie behind the surface or in any solid.
  unsigned char signFromRegions = 0;
  /// Width of the band on each side of the surface, in voxels; at least 2.
  int bandWidthInVoxels = 4;
};

class SHAPEKERNEL_EXPORT ComputeSignedDistanceField : public VoxelShrinkWrap {
 public:
  // See VoxelShrinkWrap for the arguments.
  ComputeSignedDistanceField(int threads, ProgressReporter* reporter);
  ComputeSignedDistanceField(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);
  ~ComputeSignedDistanceField() override;

  // Compute the distances. The grid must be a SignedDistanceField; its old content is deleted.
  // Return 0 on success. Return -1 when the grid has another type, or when voxels of this size are
  // impossible.

  /// Computes distances in a band around the surface. Voxels deep inside get none. Sets the
  /// position and the voxel size of the field.
  int run(std::shared_ptr<SemiSparseVoxelGrid> grid,
          ComputeSignedDistanceFieldConfig const& config);
  /// Computes distances for a whole box of voxels, from (0, 0, 0) up to and including size. Along
  /// an axis where size is 32 or a multiple of it, the last voxel is size - 1 instead. Uses the
  /// position and the voxel size that the field already has.
  int run(std::shared_ptr<SemiSparseVoxelGrid> grid, Vec3<int> const& size,
          bool sampleAtVoxelCenter, bool signFromRegions);

  /// Returns the field with the computed distances; after smoothing, the smoothed one.
  std::shared_ptr<SemiSparseVoxelGrid> signedDistanceField() { return m_signedDistanceField; }
  /// When on, the offset is included in distances to meshes. This is the default.
  void enableFIX_SSVG_SDF_COMP_2025_06_25(bool on) { m_useFixSdfComp20250625 = on; }

  // Defined in smoothing.cpp:
  /// Smooths the result numPasses times. This moves the surface outwards and fills narrow gaps.
  /// Afterwards, the values inside of solids are no distances any more: with a single pass, -1
  /// becomes about -2.8.
  ///
  /// Smoothing only lowers values. One pass moves a flat wall outwards by up to a quarter of a
  /// voxel, two passes by more than half a voxel, and four passes by about two voxels. A value
  /// stays the same if any voxel at most three steps away has no distance.
  ///
  /// Each pass creates a new field and deletes the blocks of the previous one. Always returns 0.
  int smoothResult(int numPasses);

 protected:
  /// The data that all jobs of one smoothing pass share.
  struct SHAPEKERNEL_EXPORT SmoothSDFThreadData {
    /// A block of the field that is being smoothed. Its values are freed when no job needs them any
    /// more.
    struct Source {
      VoxelBlock const* block = nullptr;
      SignedDistanceField::HalfFloatField const* values = nullptr;
      std::atomic<int> numReaders = 0;
    };

    /// Creates the field for the result.
    SmoothSDFThreadData(DomainBlocks const& blocks, SignedDistanceField const& source, int pass,
                        int numPasses);

    DomainBlocks const& blocks;
    /// the old distances of each block, in the order of the member blocks
    std::vector<Source> sources;
    int pass, numPasses;
    std::shared_ptr<SignedDistanceField> destination;
  };

  /// Computes all distances inside the box of voxels and stores them in the field.
  virtual void computeDistanceFields(BoundingBox<Vec3<int>> const& domain) = 0;

  /// Adds a layer of voxels to the geometry: all voxels that share a face with a voxel of the
  /// geometry. Records which of the added voxels belonged to the outer and which to the inner void.
  /// The parameter has no effect.
  void doDilationStepForVoidRegions(bool first);
  /// Adds voxels to the geometry until it contains the whole band around the surface in which
  /// distances are computed.
  void growBand();
  /// Marks the voxels that growBand() has added to the geometry by the side of the surface on which
  /// they lie: those taken from the inner void as inner void, those taken from the outer void as
  /// wrap. Everything beyond the band becomes outer void, which gets no distances.
  void restoreRegions();

  /// Calls the job for all blocks with voxels that aren't outer void, on the threads of the pool.
  void computeBlocks(std::function<void(BlockThreadData*)> const& job);
  /// Measures the voxels of a block that lie in the domain, and stores the distances in the field.
  /// See distance_blocks.h for the parameter Measure.
  template <typename Measure>
  void computeBlock(BlockThreadData& record, BoundingBox<Vec3<int>> const& domain,
                    Measure const& measure);

  /// The voxels that each step of growBand() has taken from the outer and from the inner void.
  std::list<VoxelLists> m_positiveRegionLayers, m_negativeRegionLayers;
  std::shared_ptr<SignedDistanceField> m_signedDistanceField;
  bool m_sampleAtVoxelCenter = false;
  bool m_signFromRegions = true;
  float m_offset = 0;
  bool m_useFixSdfComp20250625 = true;

  // Defined in smoothing.cpp:
  /// Smooths a block and stores it in the destination. Must be called exactly once for each block.
  static void smoothBlock(BlockThreadData* record, SmoothSDFThreadData* data);

  // Return the smoothed distance of a single voxel. It depends on the distances of all voxels that
  // are at most radius away along each axis. values holds the distances in the block of the voxel.

  /// All voxels within the radius must lie in the same block.
  float smoothedValueBlock(long long key, Vec3<short> const& voxel, int radius, int pass,
                           int numPasses, float const* values) const;
  /// The voxels may lie in several blocks. Reads distances outside of the voxel's own block from
  /// source, which pins these blocks until the thread `client` releases them.
  float smoothedValueGrid(Vec3<int> const& voxel, long long key, short address, int radius,
                          int pass, int numPasses, SignedDistanceField* source, float const* values,
                          std::thread::id const& client) const;

 private:
  void clearField();
  void setRegions(std::list<VoxelLists>& layers, State state);
  void storeBlock(long long key, float* values);
};

}  // namespace pxg::geometry
