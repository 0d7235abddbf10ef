// A voxel grid that stores for each voxel the distance to a surface, negative inside.
//
// Voxels without a distance have the value NaN. While a block is being filled voxel by voxel, it
// has a temporary layer of 32-bit floats.
//
// The final layer stores 16-bit floats relative to the average of the block. This suits voxel sizes
// from 0.00001 to 1,000 units. With smaller voxels the rounding becomes visible. With larger ones,
// distances that differ from the average by more than 65,504 are cut off.
//
// From compression level 2 on, blocks are packed while nobody uses them. Reading or writing a voxel
// pins its block, which keeps the block uncompressed until updateCompression() removes the pin.
//
// Each pin belongs to a client: a registered thread, or a registered address that the host chooses.
// A client removes only its own pins, so that no thread unpins blocks that another one uses.
// Threads that aren't registered share the pins of the field, which is a client, too. The
// constructor registers the threads of the field's thread pool.

#pragma once

#include <atomic>
#include <compare>
#include <map>
#include <set>
#include <thread>

#include "shapekernel/voxel/float_field.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT SignedDistanceField : public SemiSparseVoxelGrid {
 public:
  static constexpr VrnUuid CHUNK_TYPE_SIGNED_DISTANCE_FIELD{
      "{BB6812B3-A702-4F47-AA98-3C1DE7A936C6}"};
  // The identifiers of the two layers that store distances: as 32-bit floats while a block is being
  // filled, then as 16-bit floats.
  static constexpr VrnUuid m_signedDistanceFloatFieldId{"{42AE6DF3-E2EE-42C5-88A0-26421668967C}"};
  static constexpr VrnUuid m_signedDistanceHalfFloatField{"{2042D4E1-0D74-40C7-A54C-033F83827255}"};
  static constexpr unsigned int m_serializeVersion = 0;

  using FloatField = VoxelBlockFloatBasedField<float, float>;
  using HalfFloatField = VoxelBlockFloatBasedField<float, half_float::half>;

  /// Creates the memory in which a block stores its distances, without any distances in it: 32-bit
  /// floats for FloatField, 16-bit floats for HalfFloatField.
  template <typename Field>
  class LayerFactory : public VoxelBlockFieldFactory {
   public:
    explicit LayerFactory(SignedDistanceField const& owner) : m_signedDistanceField(&owner) {}
    /// Creates the memory for the distances of the given block. If the memory exists already,
    /// removes all distances from it. Returns null when the grid has no field layer for these
    /// distances.
    VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const override;

   private:
    SignedDistanceField const* m_signedDistanceField;
  };
  using SignedDistanceFloatFieldFactory = LayerFactory<FloatField>;
  using SignedDistanceHalfFloatFieldFactory = LayerFactory<HalfFloatField>;

  /// Identifies a client that pins blocks: a thread, or an address that the caller chooses. Null
  /// stands for no client.
  struct BlocksToCompressKey {
    unsigned long long value = 0;

    BlocksToCompressKey(std::thread::id const& thread);
    BlocksToCompressKey(void const* address)
        : value(reinterpret_cast<unsigned long long>(address)) {}
    auto operator<=>(BlocksToCompressKey const&) const = default;
  };

  class ValidVoxelIteratorConst;

  /// `gridOffset` is the lowest corner of voxel (0, 0, 0). The first constructor creates a thread
  /// pool with `threads` threads; 0 stands for one per hardware thread. The second constructor
  /// shares the given pool; if it is null, the field creates one with a single thread. A reporter
  /// must outlive the field. It may be null.
  SignedDistanceField(Vec3<float> const& gridOffset, float voxelSize, int threads,
                      ProgressReporter* reporter);
  SignedDistanceField(Vec3<float> const& gridOffset, float voxelSize,
                      std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);

  Vec3<float> const& gridOffset() const { return m_gridOffset; }
  void setGridOffset(Vec3<float> const& offset) { m_gridOffset = offset; }
  float voxelSize() const { return m_voxelSize; }
  void setVoxelSize(float size) { m_voxelSize = size; }
  unsigned int getFloatFieldLayerId() const { return m_floatFieldLayerId; }
  unsigned int getTempFloatFieldLayerId() const { return m_tempFloatFieldLayerId; }

  void getVoxelMinCorner(Vec3<float>& corner, Vec3<int> const& voxel) const;
  /// Returns one of the eight corners of a voxel. Bits 0, 1 and 2 of corner select the upper side
  /// along x, y and z.
  void getVoxelCorner(Vec3<float>& position, Vec3<int> const& voxel, unsigned int corner) const;
  void getVoxelCenter(Vec3<float>& center, Vec3<int> const& voxel) const;
  /// Finds the voxel that contains the position. Coordinates are rounded towards zero, so positions
  /// just below the grid give its first voxels.
  void getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const;

  // Defined in field_clients.cpp:
  void registerMultithreadedClient(std::thread::id const& thread) const {
    registerMultithreadedClient(BlocksToCompressKey(thread));
  }
  void registerMultithreadedClient(void* address) const {
    registerMultithreadedClient(BlocksToCompressKey(address));
  }
  // End the registration of a client: a thread or an address that was given to
  // registerMultithreadedClient. Blocks that it has pinned stay pinned, and so uncompressed. They
  // belong to the field itself from then on: updateCompression unpins them when it is called with
  // the address of the field, or without an argument.
  void unregisterMultithreadedClient(std::thread::id const& thread) const {
    unregisterMultithreadedClient(BlocksToCompressKey(thread));
  }
  void unregisterMultithreadedClient(void* address) const {
    unregisterMultithreadedClient(BlocksToCompressKey(address));
  }
  // Unpin the blocks that one client has pinned by reading or writing voxels, so that they can be
  // compressed again. Pass the registered thread or address. Threads that aren't registered pin
  // blocks for the field itself: to unpin those, pass the address of the field. Below compression
  // level 2, these functions do nothing.
  void updateCompression(std::thread::id thread) const {
    updateCompression(BlocksToCompressKey(thread));
  }
  void updateCompression(void* address) const { updateCompression(BlocksToCompressKey(address)); }
  /// Unpins all blocks that any thread has pinned by reading or writing voxels. Does nothing below
  /// compression level 2. No other thread may use the field at the same time.
  void updateCompression() const;
  bool hasCompressedFields() const;
  /// Sets the method by which distances are packed, a compression::Method.
  void setCompressionMethodOfScalarField(int method);

  // Read and write single voxels. If the field has no block at the voxel, reading returns NaN, and
  // writing does nothing and returns NaN. Otherwise writing returns the stored number: the
  // difference between the value and the average of the block, after rounding.
  //
  // Reading and writing throw std::out_of_range when the block exists, but has no final distances
  // yet. makeFinalSignedDistance stores these.

  float signedDistance(Vec3<int> const& voxel, std::thread::id const& thread) const {
    return signedDistance(voxel, BlocksToCompressKey(thread));
  }
  float signedDistance(Vec3<int> const& voxel, void* client) const {
    return signedDistance(voxel, BlocksToCompressKey(client));
  }
  float setSignedDistance(Vec3<int> const& voxel, float value) {
    return setSignedDistance(voxel, value, BlocksToCompressKey(this));
  }
  float setSignedDistance(Vec3<int> const& voxel, float value, std::thread::id const& thread) {
    return setSignedDistance(voxel, value, BlocksToCompressKey(thread));
  }
  float setSignedDistance(Vec3<int> const& voxel, float value, void* client) {
    return setSignedDistance(voxel, value, BlocksToCompressKey(client));
  }

  // The functions below fill blocks. They can create blocks, so no other thread may use the field
  // at the same time.

  /// Sets a voxel of the temporary layer, which a block has while it is being filled. Does nothing
  /// for a voxel outside of the grid. Creates the block when it doesn't exist; an existing block
  /// must have a temporary layer.
  void setTempSignedDistance(Vec3<int> const& voxel, float value);
  /// Moves the distances of a block from the temporary layer to the final layer. With
  /// `releaseUsage`, then unpins the block, so that it can be packed. Does nothing when the block
  /// has no temporary layer. Returns false when the block doesn't exist.
  bool makeFinalSignedDistance(long long key, bool releaseUsage);
  /// Sets all 32,768 distances of a block. Creates the block when it doesn't exist. Afterwards,
  /// `values` holds the distances as they were stored, after rounding.
  ///
  /// With `releaseUsage`, the block is unpinned, so that it can be packed. With `markReadOnly` as
  /// well, the packed distances stay in memory while the block is unpacked for reading, so that
  /// they needn't be packed again.
  bool makeFinalSignedDistance(long long key, float* values, bool releaseUsage, bool markReadOnly);
  /// Sets all 32,768 distances of an existing block. Several threads may do this for different
  /// blocks at the same time. Afterwards, `values` holds the distances as they were stored, after
  /// rounding.
  ///
  /// With `releaseUsage`, the block is unpinned, so that it can be packed. With `markReadOnly` as
  /// well, the packed distances stay in memory while the block is unpacked for reading, so that
  /// they needn't be packed again.
  bool makeFinalSignedDistance(VoxelBlock& block, float* values, bool releaseUsage,
                               bool markReadOnly);

  /// Returns the largest distance to the surface, inside or outside; 0 when there are no distances.
  /// From compression level 2 on, also unpins all blocks that any thread has pinned by reading or
  /// writing voxels, so no other thread may use the field during the call.
  float maxDistance() const;
  /// Moves all blocks to the middle of a cube. The cube begins at the lowest coordinates that the
  /// blocks had before. Its side is the smallest power of two, counted in blocks, that is long
  /// enough for all of them. Adjusts the grid offset, so that each voxel keeps its position in
  /// space.
  void recenterBlocks();
  /// Returns an iterator over all voxels that have a distance, block by block.
  ValidVoxelIteratorConst validVoxelStart() const;

  /// Write and read the field. The voxels are in a chunk of their own, on which the chunk of the
  /// field depends. serialize returns the identifier of the field's chunk, null on failure. With a
  /// null identifier, deserialize reads the first distance field.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override;
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override;
  // Write and read only the grid offset and the voxel size, without the voxels.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);
  void clear() override;
  unsigned long long sizeInMemory() const override;

 protected:
  void registerMultithreadedClient(BlocksToCompressKey const& client) const;
  void unregisterMultithreadedClient(BlocksToCompressKey const& client) const;
  void updateCompression(BlocksToCompressKey const& client) const {
    if (m_compressionLevel >= 2) releaseBlocks(client);
  }
  float signedDistance(Vec3<int> const& voxel, BlocksToCompressKey const& client) const;
  float signedDistance(long long key, short address, BlocksToCompressKey const& client) const;
  float setSignedDistance(Vec3<int> const& voxel, float value, BlocksToCompressKey const& client);
  float maxDistance(long long key, BlocksToCompressKey const& client) const;

  void forgetBlocks(long long key) override;

 private:
  void registerFactories();

  static unsigned long long newPinState();
  void releaseBlocks(BlocksToCompressKey const& client) const;
  void releaseAllBlocks() const;
  void release(std::set<long long> const& blocks) const;
  /// Returns the keys of the blocks that the client has pinned. Clients that aren't registered
  /// share one set of pinned blocks, which is returned for each of them.
  std::set<long long>& blocksOf(BlocksToCompressKey const& client) const;
  bool hasPinned(long long key, BlocksToCompressKey const& client) const;
  /// Notes that the client has pinned the block. Returns false when this was already noted.
  bool notePin(long long key, BlocksToCompressKey const& client) const;
  /// Returns the distances of the block. They stay uncompressed until the client unpins its blocks.
  HalfFloatField& use(long long key, VoxelBlock const& block,
                      BlocksToCompressKey const& client) const;
  /// Returns a layer of the block, uncompressed. If the layer was packed, pins the block for the
  /// client.
  template <typename Field>
  Field& plainField(long long key, VoxelBlock const& block, unsigned int layer,
                    BlocksToCompressKey const& client) const;

  Vec3<float> m_gridOffset;
  float m_voxelSize;
  /// The keys of the blocks that each client has pinned. A client is a thread or an address.
  mutable std::map<BlocksToCompressKey, std::set<long long>> m_blocksToCompress;
  mutable std::mutex m_blocksToCompressMutex;
  /// A number that changes whenever blocks are unpinned. As long as it stays the same, a thread
  /// knows that the block that it has used last is still uncompressed.
  mutable std::atomic<unsigned long long> m_pinState = newPinState();
  unsigned int m_tempFloatFieldLayerId = NO_FIELD_LAYER;
  unsigned int m_floatFieldLayerId = NO_FIELD_LAYER;
  VrnUuid m_sdfChunkId = VrnUuid::createRandom();
};

/// Iterates over the voxels that have a distance. Pins the block of the current voxel, and unpins
/// it before going on to the next block. A copy of an iterator doesn't unpin its blocks: they stay
/// pinned until updateCompression is called without an argument or with the address of the field.
/// No blocks may be added or removed during the iteration.
class SHAPEKERNEL_EXPORT SignedDistanceField::ValidVoxelIteratorConst {
 public:
  ValidVoxelIteratorConst(ValidVoxelIteratorConst const& other) = default;
  ValidVoxelIteratorConst& operator=(ValidVoxelIteratorConst const&) = delete;
  ~ValidVoxelIteratorConst();

  Vec3<int> const& operator*() const { return m_curVoxelPos; }
  ValidVoxelIteratorConst& operator++() {
    iterToNextValidVoxel();
    return *this;
  }
  ValidVoxelIteratorConst operator++(int) {
    ValidVoxelIteratorConst const before = *this;
    iterToNextValidVoxel();
    return before;
  }
  /// Returns true when there are no more voxels.
  bool stop() const { return m_block == m_field->m_voxelBlocks.end(); }
  /// Returns the key of the block that contains the current voxel.
  long long currentBlockIndex() const { return m_block->first; }

 protected:
  friend class SignedDistanceField;

  explicit ValidVoxelIteratorConst(SignedDistanceField const& field);
  void iterToNextVoxel();
  void iterToNextValidVoxel();
  void updateCurVoxelPos();

 private:
  bool hasDistance();

  SignedDistanceField const* m_field;
  VoxelBlockIteratorConst m_block;
  // distances of the current block; null until it is pinned
  HalfFloatField const* m_values = nullptr;
  int m_voxelIndex = 0;
  Vec3<int> m_curVoxelPos;
};

}  // namespace pxg::geometry
