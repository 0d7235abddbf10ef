// A voxel grid that allocates memory only for the blocks that are in use.
//
// The application decides what a voxel stores. It registers field layers and classes of blocks,
// each with a factory: that of a layer creates the layer's field in a block, and that of a class
// creates the blocks. From compression level 2 on, the fields of a block are packed while nobody
// has pinned the block.
//
// Only one thread at a time may register layers and classes, or create, move and remove blocks.
// While no thread does so, any number of threads may look up, pin and release blocks.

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

  /// Creates and deletes the blocks of one class.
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

  /// Creates and deletes the fields of one layer.
  class SHAPEKERNEL_EXPORT VoxelBlockFieldFactory {
   public:
    VoxelBlockFieldFactory() = default;
    VoxelBlockFieldFactory(VoxelBlockFieldFactory const&) = default;
    virtual ~VoxelBlockFieldFactory() = default;

    /// Returns the block's field of this layer. Creates the field and adds it to the block when
    /// there is none.
    virtual VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const = 0;
    virtual void deleteVoxelBlockField(VoxelBlock& block, unsigned int layer);

    /// The compression::Method that packs the fields of this layer when their block is released by
    /// its last user.
    int m_compressionMethod = 0;
  };

  using VoxelBlocks = std::unordered_map<long long, VoxelBlock*>;
  using VoxelBlockIterator = VoxelBlocks::iterator;
  using VoxelBlockIteratorConst = VoxelBlocks::const_iterator;

  /// Creates a grid with a thread pool of its own; see ThreadPool for the meaning of `threads`. The
  /// reporter must outlive the grid. It may be null.
  SemiSparseVoxelGrid(int threads, ProgressReporter* reporter);
  /// Creates a grid that shares a thread pool. When the pool is null, the grid creates one with a
  /// single thread.
  SemiSparseVoxelGrid(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);
  SemiSparseVoxelGrid(SemiSparseVoxelGrid const&) = delete;
  SemiSparseVoxelGrid& operator=(SemiSparseVoxelGrid const&) = delete;
  virtual ~SemiSparseVoxelGrid();

  /// Removes all blocks and sets the dimension. A two-dimensional grid is a single layer of voxels
  /// in the x-y plane.
  bool initialize(bool twoD);
  bool isRealVolume() const { return m_dimension == 3; }

  /// Replaces the thread pool by a new one with this number of threads.
  void setNumCPUs(int threads);
  int getNumCPUs() const { return static_cast<int>(m_threadPool->numThreads()); }
  std::shared_ptr<ThreadPoolBase> threadPool() const { return m_threadPool; }
  ProgressReporter* progressReporter() const { return m_progressReporter; }

  /// Sets the compression level. From level 2 on, the fields of a block are packed while nobody has
  /// pinned the block. The call itself neither packs nor unpacks any fields.
  virtual void setCompressionLevel(int level) {
    m_compressionLevel = static_cast<unsigned char>(level);
  }
  int getCompressionLevel() const { return m_compressionLevel; }

  // Add and remove classes of blocks. Registering returns false when the class is already
  // registered. Unregistering returns false when the class is not registered with this factory.
  bool registerVoxelBlock(VrnUuid const& classId, std::shared_ptr<VoxelBlockFactory> factory);
  bool unregisterVoxelBlock(VrnUuid const& classId, std::shared_ptr<VoxelBlockFactory> factory);

  // Add and remove field layers. The result is the id of the layer, or NO_FIELD_LAYER on failure.
  // Registering fails when the layer is already registered or there are already 64 layers.
  // Unregistering fails when the layer is not registered with this factory.
  unsigned int registerFieldLayer(VrnUuid const& layerGuid,
                                  std::shared_ptr<VoxelBlockFieldFactory> factory);
  /// Removes the layer from the grid. The layer's fields stay in their blocks.
  unsigned int unregisterFieldLayer(VrnUuid const& layerGuid,
                                    std::shared_ptr<VoxelBlockFieldFactory> factory);
  /// Returns the id of the layer, or NO_FIELD_LAYER when the layer is not registered.
  unsigned int fieldLayerId(VrnUuid const& layerGuid) const;
  /// Returns the compression::Method of the layer, or 0 (no compression) for an unknown layer.
  int compressionMethodOfField(unsigned int layer) const;
  void setCompressionMethodOfField(unsigned int layer, int method) const;

  /// Returns the block with this key. Creates a block of the given class when there is none.
  /// Returns null when the class is not registered.
  VoxelBlock* voxelBlockPtr(long long key, VrnUuid const& classId);
  // Return the block with this key. Throw std::out_of_range when there is none.
  VoxelBlock& voxelBlock(long long key) { return *m_voxelBlocks.at(key); }
  VoxelBlock const& voxelBlock(long long key) const { return *m_voxelBlocks.at(key); }
  bool hasVoxelBlock(long long key) const { return m_voxelBlocks.contains(key); }
  long long numVoxelBlocks() const { return static_cast<long long>(m_voxelBlocks.size()); }
  // Iterate over all blocks, as pairs of key and block. The order is unspecified.
  VoxelBlockIterator voxelBlockStart() { return m_voxelBlocks.begin(); }
  VoxelBlockIterator voxelBlockEnd() { return m_voxelBlocks.end(); }
  VoxelBlockIteratorConst voxelBlockStart() const { return m_voxelBlocks.begin(); }
  VoxelBlockIteratorConst voxelBlockEnd() const { return m_voxelBlocks.end(); }
  /// Removes a block and moves the iterator to the next one. Returns false when the iterator is
  /// already at the end.
  bool removeVoxelBlock(VoxelBlockIterator& it);
  /// Removes the block with this key. Returns false when there is none.
  bool removeVoxelBlock(long long key);

  /// Returns the block's field of this layer. Creates the field when there is none. Returns null
  /// when the layer is not registered.
  VoxelBlockField* voxelBlockFieldPtr(VoxelBlock& block, VrnUuid const& layerGuid);
  /// Removes the block's field of this layer. Returns false when there is none.
  bool removeVoxelBlockField(VoxelBlock& block, VrnUuid const& layerGuid);

  // The two functions below write and read the blocks of all classes, and the fields of all
  // registered layers. No other thread may use the grid during a call.

  /// Writes the grid as one chunk. Returns the identifier of the chunk, or a null identifier on
  /// failure.
  virtual VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const;
  /// Replaces all blocks by those of a stored grid. Skips the blocks and fields whose class or
  /// layer is not registered in this grid. With a null identifier, reads the first grid in the
  /// container.
  virtual bool deserialize(serialization::InputBuffer& in, VrnUuid id);

 protected:
  // Writes the data inside the chunk of a stored grid. The public function of the same name opens
  // and closes this chunk.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  /// Reads the data inside the chunk of a stored grid. Returns false when the data is damaged. The
  /// grid then holds either its old blocks or those that could be read.
  bool deserialize(unsigned int& crc, std::istream& in);

  /// Returns the approximate memory use of the grid and its blocks in bytes.
  virtual unsigned long long sizeInMemory() const;
  /// Removes all blocks.
  virtual void clear();
  /// Called before the block with this key is removed, or with the key -1 before all blocks are
  /// removed. Derived classes that keep references to blocks override it to drop them.
  virtual void forgetBlocks(long long) {}
  /// Moves all blocks by `delta`, which is counted in blocks, not in voxels. Every block must stay
  /// inside the grid.
  void shiftBlocks(Vec3<int> const& delta);

  // Pin or release a block and some of its neighbours. With a `ring` of 0, no neighbours are
  // included; with 1, those that share a face with the block; with 2, all that surround it. Nothing
  // happens when the compression level is less than 2, because blocks are never packed then.
  void addBlockUsage(long long key, int ring) const;
  void removeBlockUsage(long long key, int ring) const;
  /// Appends the keys of the blocks that addBlockUsage pins for the same `key` and `ring`.
  void collectBlocksForBlockUsage(std::vector<long long>& keys, long long key, int ring) const;

  /// Returns the factory of the layer, or null for an unknown layer.
  VoxelBlockFieldFactory* fieldFactory(unsigned int layer) const {
    return layer < m_fieldLayers.size() ? m_fieldLayers[layer].factory.get() : nullptr;
  }

  int m_dimension = 3;
  VoxelBlocks m_voxelBlocks;
  VrnUuid m_chunkId = VrnUuid::createRandom();
  /// A mutex for the parallel jobs of derived classes. The grid itself never locks it.
  std::mutex m_mutex;
  unsigned char m_compressionLevel = 1;
  std::shared_ptr<ThreadPoolBase> m_threadPool;
  ProgressReporter* m_progressReporter;

 private:
  /// A registered layer, or a free slot for one. The id of a layer is its index in m_fieldLayers.
  struct FieldLayer {
    VrnUuid guid;
    std::shared_ptr<VoxelBlockFieldFactory> factory;  // null when the slot is free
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
