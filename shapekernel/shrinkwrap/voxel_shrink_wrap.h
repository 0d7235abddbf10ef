// A closed hull around any heap of triangles.
//
// Holes, loose parts and inner structure don't matter: the triangles are marked on a grid of
// voxels, the marked region grows until openings of the size asked for have closed, the void that
// reaches it from outside is told from what lies within, and the hull then shrinks back onto the
// triangles.
//
// The host adds its meshes, calls run once and fetches the results. What it does on the way stands
// in files named after the steps; each group below names its own.

#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/mesh/i_raw_mesh.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

class DomainBlocks;
class LayerRecord;
class VoxelRows;

/// Lengths are in the unit of the meshes.
struct VoxelShrinkWrapConfig {
  float voxelSize = 1;
  /// Holes and gaps up to this width are closed.
  float holeSize = 2;
  /// Narrower gaps keep the wrap from moving inward; 0 for none.
  float blockingGapSize = 0;
  /// How far the wrap moves into inner voids before it is drawn back.
  float penetrationDepth = 2;
  /// The distance that the wrap keeps from the triangles.
  float offset = 0;
  /// How far it moves inward at the end, to stay there.
  float finalPenetrationDepth = 0;
  unsigned char retractNonConvexRegions = 1;
  /// The six lengths above are percentages of the diagonal of the box of all input.
  unsigned char sizesInPercent = 0;
  unsigned char reservedFlag = 0;
  float minVoxelSize = 0.1f;
  /// The voxels grow until there are no more than these.
  long long maxNumVoxels = 0x200000000;
  /// When there are any, the space around them is wrapped from within.
  std::vector<Vec3<float>> seedPoints = {};
  /// Thins the wrap voxel by voxel, as long as that neither joins nor splits voids.
  unsigned char useErosion = 0;
};

/// Voxels by the keys of their blocks, as addresses within the block.
using VoxelLists = std::unordered_map<long long, std::vector<short>>;

class SHAPEKERNEL_EXPORT VoxelShrinkWrap : public SemiSparseVoxelGrid {
 public:
  static constexpr VrnUuid CHUNK_TYPE_VOXELSHRINKWRAP{"{AF916055-017E-4F93-8617-2368AF025B3C}"};

  enum State : unsigned char { OUTER_VOID = 0, INNER_VOID = 1, GEOMETRY = 2, WRAP = 3 };

  using Triangle = std::array<Vec3<float>, 3>;

  // set_up.cpp

  /// For the number of threads, see ThreadPool. The reporter is borrowed and may be null.
  VoxelShrinkWrap(int threads, ProgressReporter* reporter);
  VoxelShrinkWrap(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);
  ~VoxelShrinkWrap() override;

  /// 0 is quiet, 1 tells of the stages, 2 of their steps.
  void setVerboseLevel(int level) { m_verboseLevel = level; }
  int getVerboseLevel() const { return m_verboseLevel; }
  /// Ignored while a run is under way.
  void setCompressionLevel(int level) override;
  /// The object can't be run again afterwards.
  void clear() override;
  /// What the process uses, beyond what it used at the first call; that one prints nothing.
  void printMemoryUsage(char const* label);

  float actualVoxelSize() const { return m_actualVoxelSize; }
  int numDilations() const { return m_numDilations; }
  int numContractions() const { return m_numContractions; }
  int penetrationDepthWithRetraction() const { return m_penetrationDepthWithRetraction; }
  int finalPenetrationDepth() const { return m_finalPenetrationDepth; }
  int blockingGapSizeForPenetrationWithRetraction() const {
    return m_blockingGapSizeForPenetrationWithRetraction;
  }

  // voxel_access.cpp

  // Places without a check must lie in blocks that exist.
  BoundingBox<Vec3<int>> const& voxelDomain() const { return m_voxelDomain; }
  /// 0 along each axis while there is no domain.
  Vec3<int> size() const;
  Vec3<int> voxelBlockSize() const;
  unsigned long long numVoxels() const;
  bool contains(Vec3<int> const& p) const { return m_voxelDomain.contains(p); }
  unsigned char state(Vec3<int> const& p, bool noCheck) const;
  /// Outer void for a negative address.
  unsigned char state(long long voxelAddress) const;
  // Voxels in a state whose bit is set in keep stay as they are. True when the voxel changed.
  bool setState(Vec3<int> const& p, unsigned char state, unsigned char keep);
  bool setState(int x, int y, int z, unsigned char state, unsigned char keep) {
    return setState(Vec3<int>(x, y, z), state, keep);
  }
  bool setState(long long voxelAddress, unsigned char state, unsigned char keep) {
    return setState(voxelBlockPos(voxelAddress), state, keep);
  }
  VoxelBlock4StatesField& stateField(long long key) { return stateField(voxelBlock(key)); }
  VoxelBlock4StatesField const& stateField(long long key) const {
    return stateField(voxelBlock(key));
  }
  unsigned short numVoxelsOfState(long long key, unsigned char state) const {
    return stateField(key).numVoxelsOfState(state);
  }
  unsigned long long numVoxelsOfState(unsigned char state) const;

  // The addresses of neighbouring voxels, -1 beyond the domain.
  void getFaceNeighbors(std::array<long long, 6>& list, Vec3<int> const& p) const;
  void getFaceNeighbors2D(std::array<long long, 4>& list, Vec3<int> const& p) const;
  void getNeighbors(std::array<long long, 26>& list, Vec3<int> const& p) const;
  void getNeighbors2D(std::array<long long, 8>& list, Vec3<int> const& p) const;

  /// The hull after a run, sorted.
  VoxelLists const& getWrapVoxels() const { return m_wrapVoxels; }
  unsigned long long numWrapVoxels() const;

  // input_triangles.cpp

  // Triangles can be primary or secondary; the latter are only seen from within, when there are
  // seed points. The method is a compression::Method, in which they are kept until the run.

  /// Secondary are the triangles whose feature has its lowest bit set.
  void addMesh(std::shared_ptr<RawMesh> const& mesh, int compressionMethod);
  void addMesh(std::shared_ptr<RawMesh> const& mesh, bool primary, int compressionMethod);
  void addSTLTriangles(std::vector<Triangle> const& triangles, bool primary, int compressionMethod);

  // run.cpp

  // 0 when the wrap is done, which is empty when there is nothing to wrap, 1 after a cancel, and -1
  // when the settings or the seeds don't fit or a temporary file is lost. An object runs once.
  int run(VoxelShrinkWrapConfig const& config);
  /// For input that is not deeper than a voxel.
  int run2D(VoxelShrinkWrapConfig const& config);
  /// Goes on after a cancel, also in an object that was stored and read back.
  int continueRun();

  // layer_files.cpp

  /// Where layers wait that would take memory; empty for none. False for what is no folder, or one
  /// that may not be written.
  bool setTempDir(std::string const& folder);
  std::string const& getTempDir() { return m_tempDir; }

  // wrap_meshes.cpp

  // Faces of voxels, added to the mesh, which is then repaired as a whole. A face gets four
  // triangles when it is split, else two. The clip box is relative to the domain, from 0 to 1.

  /// The wrap towards the outer void, or all its faces.
  void getWrapMesh(RawMesh& mesh, bool split, bool allFaces) const;
  void getWrapMesh(RawMesh& mesh, BoundingBox<Vec3<float>> const& clip, bool split,
                   bool allFaces) const;
  /// The wrap towards the inner void, or all its faces.
  void getFilledGeometry(RawMesh& mesh, bool split, bool allFaces) const;
  void getFilledGeometry(RawMesh& mesh, BoundingBox<Vec3<float>> const& clip, bool split,
                         bool allFaces) const;
  /// The voxels in the state towards all others, or all their faces.
  void getVoxelMesh(RawMesh& mesh, unsigned char state, bool split, bool allFaces) const;
  void getVoxelMesh(RawMesh& mesh, unsigned char state, BoundingBox<Vec3<float>> const& clip,
                    bool split, bool allFaces) const;

  unsigned char getVoxelState(Vec3<float> const& position) const;
  /// False when the voxel lies outside the domain.
  bool getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const;
  // In a flat grid, the depth that the point has on entry is taken for the voxel's.
  void getVoxelCenter(Vec3<float>& center, Vec3<int> const& voxel) const;
  void getVoxelCenter(Vec3<float>& center, long long key, short address) const;
  void getVoxelMinCorner(Vec3<float>& corner, Vec3<int> const& voxel) const;

  // wrap_chunk.cpp

  // Stored are the blocks, the results, and all that a run needs to go on. Layers in files are
  // read.

  /// The identifier of the chunk, null on failure.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override;
  /// Replaces everything; on false, the object is as if it had never been set up. A null identifier
  /// stands for the first shrink-wrap.
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override;

  // work_records.cpp

  // Lists of addresses, packed in place. Who packs a list knows that it is packed.

  /// Sorts the list; false when it stays plain because it doesn't get smaller.
  static bool compressBlockVoxelList(std::vector<short>& list, bool force);
  /// Expecting a count saves growing; 0 for none.
  static void uncompressBlockVoxelList(std::vector<short>& list, long long expectedCount);
  // The same in the list's own order, by a compression::Method. Null and empty lists stay.
  static void compressCombinedBlockVoxelList(std::vector<short>* list, int method);
  static void uncompressCombinedBlockVoxelList(std::vector<short>* list);

 protected:
  /// What a job on one block works with. Who fills the lists says what they hold.
  struct BlockThreadData {
    VoxelShrinkWrap* owner;
    VoxelBlock* block;
    long long key;
    std::array<std::vector<short>, 3> voxelLists;
    /// Voxels of any block.
    std::array<VoxelLists, 2> globalWorkingSets;
    std::uint64_t result = 0;
    /// A bit for each of the lists that is packed.
    unsigned char packedLists = 0;
  };

  static constexpr VrnUuid m_4statesFieldId{"{0FBBD35E-21A2-4924-8BF4-117EDF178F2E}"};
  static constexpr unsigned int m_serializeVersion = 0;

  // set_up.cpp

  /// Turns the settings into counts of voxels, and makes the blocks of the domain. False when there
  /// can't be any. Does nothing when it has been done.
  bool initialize(BoundingBox<Vec3<float>> const& box, VoxelShrinkWrapConfig const& config,
                  bool twoD);
  /// The same for lengths in the unit of the meshes. Without blocks when there would be too many
  /// voxels.
  bool initialize(BoundingBox<Vec3<float>> const& box, float voxelSize, float offset,
                  float holeSize, float blockingGapSize, float penetrationDepth,
                  float finalPenetrationDepth, long long maxNumVoxels, bool twoD);
  /// The blocks of the domain, all outer void. False when they are too many.
  bool makeBlocks();
  void setupProgressReporter();
  /// Counts steps as done and asks the reporter for a cancel.
  void reportProgress(unsigned long long steps);
  /// The stage that has been reached; see continueRun.
  void setAlgorithmState(int stage) { m_passState = (m_passState & FINAL_PASS) | stage; }
  int getShrinkWrapPassState() const { return m_passState & ~FINAL_PASS; }

  /// The block's field of the layer, made when there is none; null for a layer above 63.
  static VoxelBlockField* request4StatesField(VoxelBlock& block, unsigned int layer);
  VoxelBlock4StatesField& stateField(VoxelBlock& block) const {
    return *static_cast<VoxelBlock4States&>(block).statesField();
  }
  VoxelBlock4StatesField const& stateField(VoxelBlock const& block) const {
    return *static_cast<VoxelBlock4States const&>(block).statesField();
  }
  bool contains(long long key) const { return contains(voxelBlockOffset(key)); }

  // work_records.cpp

  // The records of blocks, made on first use. Only the thread that schedules the jobs may make,
  // merge and free them.
  BlockThreadData* blockThreadData(long long key);
  void freeBlockThreadData() const { m_blockThreadData.clear(); }
  /// Keeps those of blocks with voxels in the lists.
  void freeUnusedBlockThreadData(VoxelLists const& used) const;
  /// Moves what the record has found for any block to the working sets of the whole.
  void transferGlobalWorkingSets(BlockThreadData* record);
  // Pack or unpack the lists whose bits are set, from compression level 3 on.
  static void packBlockVoxelLists(BlockThreadData* record, unsigned int mask);
  static void unpackBlockVoxelLists(BlockThreadData* record, unsigned int mask);

  // input_triangles.cpp

  /// The triangles that have been packed together; none when they don't unpack.
  static std::vector<Triangle> uncompressTriangles(std::vector<unsigned char> const& pack);
  /// Makes geometry of all voxels that the triangles touch, and counts the geometry.
  unsigned long long voxelizeGeometry();

  // dilation.cpp

  /// Grows the geometry by one voxel through faces. The lists take what has become geometry; those
  /// for what was outer and inner void may be null.
  void dilateGeometry(VoxelLists& grown, VoxelLists* fromOuterVoid, VoxelLists* fromInnerVoid);

  /// Grows the geometry and records what was added, packed when the layer will be needed.
  void doDilationStep(bool storeLayer);
  /// Grows the wrap into the inner void, over edges and corners, too.
  void dilateOuterWrap(bool awayFromGeometry);

  // outer_void.cpp

  /// Tells the void that can be reached from the seeds, or else from the domain's first voxel, from
  /// all other.
  void makeCleanVoid();
  /// Makes inner void of the wrap that doesn't touch outer void through a face.
  void keepOuterWrap();

  // voxel_sets.cpp

  /// Makes wrap of the last dilated layer. Changes nothing when that is empty or a seed is not in
  /// the void.
  int removeInnerVoxelSets();

  // contraction.cpp, thinning.cpp, erosion.cpp

  bool hasCompressedLayers() const { return !m_compressedLayers.empty(); }
  /// Moves the wrap onto the last layer; false when that can't be read.
  bool addCompressedLayerToWrap();
  /// Removes wrap that touches one void and is not held by geometry or the other one.
  unsigned long long removeWrapVoxelsAtVoid(bool atOuterVoid);
  /// Keeps the wrap that touches outer void or geometry through a face.
  void makeSkinnyWrap(bool immediate);
  // True when voxels were removed.
  bool erodeLayers();
  /// Of the whole wrap, when there is no layer.
  bool erodeLayer(VoxelRows* layer);
  void erodeWrapImmediately();

  // corner_filling.cpp, penetration.cpp, gap_blocking.cpp

  /// Until nothing is left to draw back; the result is the number of voxels that the wrap has lost.
  unsigned long long retractNonConvexWrap();
  void lockWrapVoxelsForRetractPenetration();
  /// The number of voxels that have joined the wrap.
  unsigned long long penetrateWrap();
  bool retractPenetration();
  void blockGaps();

  // run.cpp

  int doShrinkWrapPass(bool releaseTriangles);
  /// Gives back what the last stages needed.
  void realignMemory();

  // wrap_meshes.cpp

  /// The faces of the voxels towards neighbours in a state whose bit is set in the mask.
  void getVoxelSetMesh(RawMesh& mesh, SmartAllocVector<long long> const& voxels, int mask,
                       bool split, BoundingBox<Vec3<float>> const& clip) const;

  // wrap_chunk.cpp

  // The payload of the chunk alone.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

  // layer_files.cpp

  void compressLayer(LayerRecord& record, VoxelLists const& layer) const;
  bool uncompressLayer(VoxelLists& layer, LayerRecord const& record) const;
  static unsigned long long sizeOfLayer(VoxelLists const& layer);
  // A layer's file, which ends with the record. False when the layer stays where it is.
  bool storeCompressedLayer(LayerRecord& record);
  bool loadCompressedLayer(LayerRecord& record);
  std::string getLayerFileName(int layer) const;

  static constexpr unsigned char m_outsideState = OUTER_VOID;

  /// The last finished stage of a pass.
  enum Stage : int {
    SET_UP = 1,
    VOXELIZED = 2,
    DILATED = 3,
    SETS_REMOVED = 4,
    VOID_CLEANED = 5,
    CONTRACTED = 6,
    SKINNY = 7,
    CORNERS_FILLED = 8,
    OUTER_WRAP_KEPT = 9,
    PENETRATED = 10,
    PENETRATED_SKINNY = 11,
    RETRACTED = 12,
    FINALLY_PENETRATED = 13,
    FINALLY_SKINNY = 14,
    FINAL_VOID_CLEANED = 15,
    FINISHED = 255,
  };
  /// Added to the stage in the last of two passes.
  static constexpr int FINAL_PASS = 128;

  enum Result : int { DONE = 0, CANCELLED = 1, FAILED = -1, NO_VOXEL_SETS = -2, UNREADABLE = -3 };

  VoxelLists m_wrapVoxels;
  VoxelLists m_keepAsGeometryVoxels;
  /// Geometry during the final of two passes only: the wrap of the first.
  VoxelLists m_temporaryGeometryVoxels;
  /// The voxels that the last dilation added.
  VoxelLists m_dilationFront;
  /// One for each dilation, the newest last; the contraction takes them back.
  std::list<LayerRecord> m_compressedLayers;
  /// What each step of the contraction has added to the wrap. Not stored.
  std::list<std::shared_ptr<VoxelRows>> m_erosionLayers;
  /// 0 and 1 collect what jobs find; 2 keeps voxels from one stage to another.
  std::array<VoxelLists, 3> m_globalWorkingSets;
  mutable std::unordered_map<long long, std::unique_ptr<BlockThreadData>> m_blockThreadData;

  /// Where the first voxel begins.
  Vec3<float> m_gridOrigin;
  float m_actualVoxelSize = 1;
  /// Whole blocks, of which a flat domain has one layer of voxels; from 0 on.
  BoundingBox<Vec3<int>> m_voxelDomain;

  // Counts of steps as they are for the present pass, and as set up.
  int m_numDilations = 0, m_configuredNumDilations = 0;
  int m_numContractions = 0, m_configuredNumContractions = 0;
  int m_penetrationDepthWithRetraction = 0, m_configuredPenetrationDepthWithRetraction = 0;
  int m_finalPenetrationDepth = 0, m_configuredFinalPenetrationDepth = 0;
  int m_blockingGapSizeForPenetrationWithRetraction = 0;
  /// The longest side of the input in voxels.
  int m_numFirstPassSteps = 0;

  /// Packed corners of triangles, as they lie in memory.
  std::vector<std::vector<unsigned char>> m_primaryTrianglePacks, m_secondaryTrianglePacks;
  std::uint64_t m_numPrimaryTriangles = 0, m_numSecondaryTriangles = 0;
  BoundingBox<Vec3<float>> m_inputBox;

  std::uint64_t m_numProgressSteps = 0;
  std::uint64_t m_memoryBaseline = 0;
  int m_verboseLevel = 0;
  /// While set, meshes have no secondary triangles.
  bool m_ignoreTriangleFeatures = false, m_savedIgnoreTriangleFeatures = false;
  bool m_doubleFirstPassVoxelSize = true;
  bool m_releaseInputTriangles = true;
  bool m_retractNonConvexRegions = true;
  bool m_useErosion = false;
  /// The stage, with FINAL_PASS in the last of two passes.
  int m_passState = 0;

  std::vector<Vec3<float>> m_seedPoints;
  std::vector<Vec3<int>> m_seedVoxels;
  /// Wrap that stays when penetration is taken back.
  VoxelLists m_lockedWrapVoxels;

  std::string m_tempDir;

  unsigned int m_4statesLayer = NO_FIELD_LAYER;
  VrnUuid m_wrapChunkId = VrnUuid::createRandom();

 private:
  class FourStatesFactory;

  void registerFactories();
  void unpackBlocks();
  bool isBlockOfDomain(long long key) const { return key >= 0 && contains(key); }
  int doFirstPass();
  void prepareFinalPass();
  bool dilate(int numKept);
  int shrink(bool isFirstOfTwo);
  int contract();
  void thinOut();
  unsigned long long removeWrapVoxelsAtVoid(bool atOuterVoid, DomainBlocks const& blocks,
                                            std::vector<unsigned int> const& visited,
                                            std::vector<unsigned int>* changedBlocks);
  bool penetrateAndRetract();
  bool penetrate(int& stepsLeft, int numSteps, char const* kind);
  int finishPass(int result);
  unsigned long long numOuterVoxelSets();
  VoxelLists voxelsOfState(State state) const;
  SmartAllocVector<long long> globalAddresses(VoxelLists const& lists) const;
  void setStates(VoxelLists const& voxels, State state);
  bool writeLists(unsigned int& crc, std::ostream& out, VoxelLists const& lists) const;
  bool readLists(unsigned int& crc, std::istream& in, VoxelLists& lists) const;
  bool writeLayers(unsigned int& crc, std::ostream& out) const;
  bool readLayers(unsigned int& crc, std::istream& in);
  bool writeRecords(unsigned int& crc, std::ostream& out) const;
  bool readRecords(unsigned int& crc, std::istream& in);
  bool writeLockedVoxels(unsigned int& crc, std::ostream& out) const;
  bool readLockedVoxels(unsigned int& crc, std::istream& in);
  bool hasSoundDomain() const;
  bool hasSoundSettings() const;
  void forgetEverything();
  template <typename... Values>
  void tell(int verbosity, char const* text, Values const&... values) const;
  template <typename... Values>
  void tellMemory(Values const&... values);
  void printConfig(VoxelShrinkWrapConfig const& config, float scale) const;
  void printGrid();
};

}  // namespace pxg::geometry
