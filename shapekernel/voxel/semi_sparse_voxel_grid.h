// A grid of voxels that holds only the blocks in which there is something.
//
// What a voxel holds is up to the host: it registers layers, each with a factory for the layer's
// field in a block, and classes of blocks. From compression level 2 on, a block's fields are packed
// unless somebody has pinned the block.
//
// One thread at a time may register, make, move and remove. Meanwhile-unchanged blocks can be
// looked up, pinned and released by many.

#pragma once

#include <iosfwd>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/thread_pool.h"
#include "shapekernel/foundation/uuid.h"
#include "shapekernel/voxel/smart_alloc_vector.h"
#include "shapekernel/voxel/voxel_block.h"
#include "shapekernel/voxel/voxel_position.h"

namespace pxg::geometry {

namespace serialization {
class InputBuffer;
class OutputBuffer;
}  // namespace serialization

class SHAPEKERNEL_EXPORT SemiSparseVoxelGrid : public VoxelGridPositions {
 public:
  template <typename T>
  using SmartAllocVector = geometry::SmartAllocVector<T>;

  static constexpr VrnUuid CHUNK_TYPE_SEMISPARSEVOXELGRID{"{1AD542AA-1E13-40C9-B79B-1D32DD42254C}"};
  static constexpr unsigned int m_serializeVersion = 0;
  static constexpr unsigned int MAX_FIELD_LAYERS = 64;
  static constexpr unsigned int NO_FIELD_LAYER = 0xFFFFFFFF;

  /// Makes and deletes the blocks of a class.
  class SHAPEKERNEL_EXPORT VoxelBlockFactory {
   public:
    explicit VoxelBlockFactory(SemiSparseVoxelGrid const& grid) : m_grid(grid) {}
    VoxelBlockFactory(VoxelBlockFactory const&) = default;
    virtual ~VoxelBlockFactory() = default;

    virtual VoxelBlock* createVoxelBlock() const { return new VoxelBlock(m_grid); }
    virtual void deleteVoxelBlock(VoxelBlock* block) const { delete block; }

   protected:
    SemiSparseVoxelGrid const& m_grid;
  };

  /// Makes and deletes the fields of a layer.
  class SHAPEKERNEL_EXPORT VoxelBlockFieldFactory {
   public:
    VoxelBlockFieldFactory() = default;
    VoxelBlockFieldFactory(VoxelBlockFieldFactory const&) = default;
    virtual ~VoxelBlockFieldFactory() = default;

    /// The block's field of the layer, which is made and entered into the block when it has none.
    virtual VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const = 0;
    virtual void deleteVoxelBlockField(VoxelBlock& block, unsigned int layer);

    /// How fields are packed when nobody uses their block any more: a compression::Method.
    int m_compressionMethod = 0;
  };

  using VoxelBlocks = std::unordered_map<long long, VoxelBlock*>;
  using VoxelBlockIterator = VoxelBlocks::iterator;
  using VoxelBlockIteratorConst = VoxelBlocks::const_iterator;

  /// For the number of threads, see ThreadPool. The reporter is borrowed and may be null.
  SemiSparseVoxelGrid(int threads, ProgressReporter* reporter);
  /// Without a pool, the grid makes one with a single thread.
  SemiSparseVoxelGrid(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);
  SemiSparseVoxelGrid(SemiSparseVoxelGrid const&) = delete;
  SemiSparseVoxelGrid& operator=(SemiSparseVoxelGrid const&) = delete;
  virtual ~SemiSparseVoxelGrid();

  /// Removes all blocks. A flat grid is one layer of voxels in the x-y plane.
  bool initialize(bool twoD);
  bool isRealVolume() const { return m_dimension == 3; }

  /// Replaces the pool.
  void setNumCPUs(int threads);
  int getNumCPUs() const { return static_cast<int>(m_threadPool->numThreads()); }
  std::shared_ptr<ThreadPoolBase> threadPool() const { return m_threadPool; }
  ProgressReporter* progressReporter() const { return m_progressReporter; }

  /// Changes no block.
  virtual void setCompressionLevel(int level) {
    m_compressionLevel = static_cast<unsigned char>(level);
  }
  int getCompressionLevel() const { return m_compressionLevel; }

  // Classes of blocks. False when the class is there already, or not with this factory.
  bool registerVoxelBlock(VrnUuid const& classId, std::shared_ptr<VoxelBlockFactory> factory);
  bool unregisterVoxelBlock(VrnUuid const& classId, std::shared_ptr<VoxelBlockFactory> factory);

  // Layers. The result is the layer's id, or NO_FIELD_LAYER when the layer is there already, or not
  // with this factory, or when there are 64.
  unsigned int registerFieldLayer(VrnUuid const& layerGuid,
                                  std::shared_ptr<VoxelBlockFieldFactory> factory);
  /// Fields of the layer stay in their blocks.
  unsigned int unregisterFieldLayer(VrnUuid const& layerGuid,
                                    std::shared_ptr<VoxelBlockFieldFactory> factory);
  /// NO_FIELD_LAYER when the layer is not registered.
  unsigned int fieldLayerId(VrnUuid const& layerGuid) const;
  /// 0 for an unknown layer.
  int compressionMethodOfField(unsigned int layer) const;
  void setCompressionMethodOfField(unsigned int layer, int method) const;

  /// The block under the key, which is made when there is none; null when the class is unknown.
  VoxelBlock* voxelBlockPtr(long long key, VrnUuid const& classId);
  // Throws std::out_of_range when there is none.
  VoxelBlock& voxelBlock(long long key) { return *m_voxelBlocks.at(key); }
  VoxelBlock const& voxelBlock(long long key) const { return *m_voxelBlocks.at(key); }
  bool hasVoxelBlock(long long key) const { return m_voxelBlocks.contains(key); }
  long long numVoxelBlocks() const { return static_cast<long long>(m_voxelBlocks.size()); }
  // Pairs of keys and blocks, in no order.
  VoxelBlockIterator voxelBlockStart() { return m_voxelBlocks.begin(); }
  VoxelBlockIterator voxelBlockEnd() { return m_voxelBlocks.end(); }
  VoxelBlockIteratorConst voxelBlockStart() const { return m_voxelBlocks.begin(); }
  VoxelBlockIteratorConst voxelBlockEnd() const { return m_voxelBlocks.end(); }
  /// Moves on to the next block; false at the end.
  bool removeVoxelBlock(VoxelBlockIterator& it);
  bool removeVoxelBlock(long long key);

  /// The block's field of the layer, which is made when there is none; null when the layer is
  /// unknown.
  VoxelBlockField* voxelBlockFieldPtr(VoxelBlock& block, VrnUuid const& layerGuid);
  bool removeVoxelBlockField(VoxelBlock& block, VrnUuid const& layerGuid);

  // Stored are the blocks of all classes, and the fields of registered layers. Nobody else may use
  // the grid meanwhile.

  /// The identifier of the chunk, null on failure.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const;
  /// Replaces all blocks. Blocks and fields that are not registered here are left out. A null
  /// identifier stands for the first grid.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id);

 protected:
  // The payload of the chunk alone.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  /// On false, the grid holds what could be read.
  bool deserialize(unsigned int& crc, std::istream& in);

  /// The grid and what it holds, roughly.
  virtual unsigned long long sizeInMemory() const;
  /// Removes all blocks.
  virtual void clear();
  /// For derived classes that remember blocks: this one is about to go, or all for a key of -1.
  virtual void forgetBlocks(long long) {}
  /// Moves all blocks by so many blocks. None may leave the grid.
  void shiftBlocks(Vec3<int> const& delta);

  // Pins or releases a block and, for ring 1, the blocks at its faces, for ring 2 all around it.
  // Below compression level 2 nothing is packed, and so nothing happens.
  void addBlockUsage(long long key, int ring) const;
  void removeBlockUsage(long long key, int ring) const;
  void collectBlocksForBlockUsage(std::vector<long long>& keys, long long key, int ring) const;

  /// Null for an unknown layer.
  VoxelBlockFieldFactory* fieldFactory(unsigned int layer) const {
    return layer < m_fieldLayers.size() ? m_fieldLayers[layer].factory.get() : nullptr;
  }

  int m_dimension = 3;
  VoxelBlocks m_voxelBlocks;
  VrnUuid m_chunkId = VrnUuid::createRandom();
  /// For jobs of derived classes; the grid itself never takes it.
  std::mutex m_mutex;
  unsigned char m_compressionLevel = 1;
  std::shared_ptr<ThreadPoolBase> m_threadPool;
  ProgressReporter* m_progressReporter;

 private:
  /// The id of a layer is its place in the list.
  struct FieldLayer {
    VrnUuid guid;
    std::shared_ptr<VoxelBlockFieldFactory> factory;  // empty when the place is free
    int nextFree = -1;
  };
  friend class VoxelGridHierarchy;

  using StoredBlock = std::pair<long long, VoxelBlock*>;

  bool writeFields(unsigned int& crc, std::ostream& out, unsigned int layer,
                   std::vector<StoredBlock> const& blocks) const;
  bool readBlocks(std::istream& section, VoxelBlockFactory const& factory, unsigned long long count,
                  VoxelBlocks& blocks) const;
  bool readFields(std::istream& section, VoxelBlockFieldFactory const& factory);

  std::map<VrnUuid, std::shared_ptr<VoxelBlockFactory>> m_voxelBlockFactories;
  std::vector<FieldLayer> m_fieldLayers;
  int m_firstFreeFieldLayer = -1;
};

}  // namespace pxg::geometry
