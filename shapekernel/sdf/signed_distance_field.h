// The distance of each voxel to a surface, negative inside.
//
// Distances exist where somebody has put them: all other voxels read as no number. While a block is
// filled voxel by voxel it has a temporary layer of floats.
//
// Then they are halves relative to the mean of their block. That suits voxels of 0.00001 to 1,000
// units: smaller ones see steps, and with larger ones distances more than 65,504 from the mean are
// cut off.
//
// From compression level 2 on, blocks are packed while nobody uses them. Who reads or writes a
// voxel pins its block, and keeps it until he calls updateCompression. So that threads don't
// release each other's blocks, each is a client of its own; those that are not registered share the
// field's.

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
  // The temporary and the final layer.
  static constexpr VrnUuid m_signedDistanceFloatFieldId{"{42AE6DF3-E2EE-42C5-88A0-26421668967C}"};
  static constexpr VrnUuid m_signedDistanceHalfFloatField{"{2042D4E1-0D74-40C7-A54C-033F83827255}"};
  static constexpr unsigned int m_serializeVersion = 0;

  using FloatField = VoxelBlockFloatBasedField<float, float>;
  using HalfFloatField = VoxelBlockFloatBasedField<float, half_float::half>;

  /// Hands out fields of a layer, always without values.
  template <typename Field>
  class LayerFactory : public VoxelBlockFieldFactory {
   public:
    explicit LayerFactory(SignedDistanceField const& owner) : m_signedDistanceField(&owner) {}
    /// Null when the owner doesn't know the layer.
    VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const override;

   private:
    SignedDistanceField const* m_signedDistanceField;
  };
  using SignedDistanceFloatFieldFactory = LayerFactory<FloatField>;
  using SignedDistanceHalfFloatFieldFactory = LayerFactory<HalfFloatField>;

  /// Who pins blocks: a thread, or an address that the caller chooses. Null is nobody.
  struct BlocksToCompressKey {
    unsigned long long value = 0;

    BlocksToCompressKey(std::thread::id const& thread);
    BlocksToCompressKey(void const* address)
        : value(reinterpret_cast<unsigned long long>(address)) {}
    auto operator<=>(BlocksToCompressKey const&) const = default;
  };

  class ValidVoxelIteratorConst;

  /// The offset is where voxel (0, 0, 0) begins. For the other arguments, see SemiSparseVoxelGrid.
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
  /// Bits 0 to 2 of the corner's number stand for the far side along x, y and z.
  void getVoxelCorner(Vec3<float>& position, Vec3<int> const& voxel, unsigned int corner) const;
  void getVoxelCenter(Vec3<float>& center, Vec3<int> const& voxel) const;
  /// Coordinates are cut toward zero, so that places just below the grid lie in its first voxels.
  void getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const;

  // field_clients.cpp

  void registerMultithreadedClient(std::thread::id const& thread) const {
    registerMultithreadedClient(BlocksToCompressKey(thread));
  }
  void registerMultithreadedClient(void* address) const {
    registerMultithreadedClient(BlocksToCompressKey(address));
  }
  // What the client still pins passes to the field's own client.
  void unregisterMultithreadedClient(std::thread::id const& thread) const {
    unregisterMultithreadedClient(BlocksToCompressKey(thread));
  }
  void unregisterMultithreadedClient(void* address) const {
    unregisterMultithreadedClient(BlocksToCompressKey(address));
  }
  // Releases what the client has pinned, from compression level 2 on. The field's address releases
  // what unregistered ones have.
  void updateCompression(std::thread::id thread) const {
    updateCompression(BlocksToCompressKey(thread));
  }
  void updateCompression(void* address) const { updateCompression(BlocksToCompressKey(address)); }
  /// Of all clients, while no other thread uses the field.
  void updateCompression() const;
  bool hasCompressedFields() const;
  /// How distances are packed, a compression::Method.
  void setCompressionMethodOfScalarField(int method);

  // Voxels of blocks that don't exist are no numbers, and take no value. Writing gives what has
  // been stored, relative to the block's mean. Blocks without distances throw std::out_of_range.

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

  // Filling blocks. This makes blocks: nobody else may use the field meanwhile.

  /// Sets a voxel of the temporary layer, unless it lies beyond the grid. A block that exists must
  /// have one.
  void setTempSignedDistance(Vec3<int> const& voxel, float value);
  /// Moves the temporary layer, if there is one, to the final one. False when there is no block.
  bool makeFinalSignedDistance(long long key, bool releaseUsage);
  /// Gives a block all its 32,768 distances; the array then holds them as stored. A released block
  /// can keep its packed form beside the plain one, see VoxelBlockField.
  bool makeFinalSignedDistance(long long key, float* values, bool releaseUsage, bool markReadOnly);
  /// The same for a block of this field, which many threads may do for different blocks.
  bool makeFinalSignedDistance(VoxelBlock& block, float* values, bool releaseUsage,
                               bool markReadOnly);

  /// The largest distance to the surface on either side, 0 without any. Releases all clients.
  float maxDistance() const;
  /// Moves the blocks to the middle of the smallest cube of a power of two of blocks, and the
  /// offset with them.
  void recenterBlocks();
  /// The voxels with a distance, block by block.
  ValidVoxelIteratorConst validVoxelStart() const;

  /// See SemiSparseVoxelGrid, whose chunk is stored beside the field's.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override;
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override;
  // The payload of the field's own chunk alone.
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
  /// The blocks of the client or, when it isn't registered, of the field's own.
  std::set<long long>& blocksOf(BlocksToCompressKey const& client) const;
  bool hasPinned(long long key, BlocksToCompressKey const& client) const;
  /// Notes a pin that has been taken; false when it has been noted already.
  bool notePin(long long key, BlocksToCompressKey const& client) const;
  /// The block's distances, plain until the client releases its blocks.
  HalfFloatField& use(long long key, VoxelBlock const& block,
                      BlocksToCompressKey const& client) const;
  /// The block's field of the layer; pins the block in the client's name if the field is packed.
  template <typename Field>
  Field& plainField(long long key, VoxelBlock const& block, unsigned int layer,
                    BlocksToCompressKey const& client) const;

  Vec3<float> m_gridOffset;
  float m_voxelSize;
  /// The blocks that each client has pinned.
  mutable std::map<BlocksToCompressKey, std::set<long long>> m_blocksToCompress;
  mutable std::mutex m_blocksToCompressMutex;
  /// Changes whenever pins end.
  mutable std::atomic<unsigned long long> m_pinState = newPinState();
  unsigned int m_tempFloatFieldLayerId = NO_FIELD_LAYER;
  unsigned int m_floatFieldLayerId = NO_FIELD_LAYER;
  VrnUuid m_sdfChunkId = VrnUuid::createRandom();
};

/// Goes through the voxels that have a distance. It pins one block at a time, as a client of its
/// own; a copy shares the pins of the field. The field's blocks must stay.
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
  /// True when there are no more.
  bool stop() const { return m_block == m_field->m_voxelBlocks.end(); }
  /// The key of the voxel's block.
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
  HalfFloatField const* m_values = nullptr;  // those of the block, once it is pinned
  int m_voxelIndex = 0;
  Vec3<int> m_curVoxelPos;
};

}  // namespace pxg::geometry
