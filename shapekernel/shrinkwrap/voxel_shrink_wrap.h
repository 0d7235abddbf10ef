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
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/messages.h"
#include "shapekernel/mesh/i_raw_mesh.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

namespace pxg::geometry {

class DomainBlocks;
class LayerRecord;
class VoxelRows;

/// Lengths are in the unit of the meshes. What they are by default fits parts of some 100 units;
/// for others set all of them or sizesInPercent, and minVoxelSize in any case.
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
  /// Never in percent. Far from the origin, where numbers are coarser, voxels are no finer than
  /// these.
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
  // The few with a corner so far out that all others would share a voxel are left out.

  /// Secondary are the triangles whose feature has its lowest bit set.
  void addMesh(std::shared_ptr<RawMesh> const& mesh, int compressionMethod);
  void addMesh(std::shared_ptr<RawMesh> const& mesh, bool primary, int compressionMethod);
  void addSTLTriangles(std::vector<Triangle> const& triangles, bool primary, int compressionMethod);

  // run.cpp

  // 0 when the wrap is done, which is empty when there is nothing to wrap, 1 after a cancel, and -1
  // when the settings or the seeds don't fit or a temporary file is lost. An object runs once: to
  // try other seeds, make another.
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

  /// The wrap towards the outer void, or all its faces. This hull goes up and down in steps, one to
  /// two voxels off the triangles. InstantMesh makes a smooth one of it, with edges of three voxels
  /// or more and a crease angle of 180 degrees.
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

  /// Voxels that hang together, over edges and corners, too.
  using VoxelSet = SmartAllocVector<Vec3<int>>;
  /// By numbers that mean nothing else.
  using VoxelSets = std::unordered_map<long long, VoxelSet>;
  /// The set that a voxel belongs to.
  struct VoxelBackRefItem {
    long long voxelAddress;
    long long setId;
  };
  /// Wrap that a round of erosion must leave alone.
  using KeptVoxels = std::unordered_map<long long, std::unordered_set<short>>;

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
  // Print a line when the verbose level reaches that of the message. The values take the places of
  // %1, %2 and so on.
  template <typename... Values>
  void tell(int level, char const* text, Values const&... values) const {
    log::tell(m_verboseLevel, level, text, values...);
  }
  /// With the memory that is used.
  template <typename... Values>
  void tellMemory(int level, char const* text, Values const&... values) {
    if (m_verboseLevel < level) return;
    printMemoryUsage(log::filledIn(text, values...).nativeString().c_str());
  }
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

  // voxel_access.cpp

  /// In the order of their addresses.
  VoxelLists voxelsOfState(State state) const;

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

  // The steps of a run work on all blocks at once. Between them, the wrap is told by the states of
  // the voxels alone; its lists are made at the end.

  // dilation.cpp

  /// Grows the geometry by one voxel through faces. The lists take what has become geometry; those
  /// for what was outer and inner void may be null.
  void dilateGeometry(VoxelLists& grown, VoxelLists* fromOuterVoid, VoxelLists* fromInnerVoid);

  /// Grows the geometry and records what was added, packed when the layer will be needed.
  void doDilationStep(bool storeLayer);

  /// Grows the wrap into the inner void, over edges and corners, too; when it tests for geometry,
  /// not into voxels that have some behind a face.
  void dilateOuterWrap(bool faceTestGeometry);

  // outer_void.cpp

  /// Makes wrap of the last dilated layer. Changes nothing when that is empty or a seed is not in
  /// the void.
  int removeInnerVoxelSets();
  /// Tells the void that can be reached from the seeds, or else from the domain's first voxel, from
  /// all other.
  void makeCleanVoid();
  // All voxels take the state but those in one whose bit is set in keep. Without a reporter or a
  // pool, progress is not counted.
  void setStateOfBlocks(unsigned char state, unsigned char keep);
  static void setStateOfBlock(VoxelBlock4States* block, unsigned char state, unsigned char keep,
                              ProgressReporter* reporter, ThreadPoolBase* pool);

  /// Makes inner void of the wrap that doesn't touch outer void through a face.
  void keepOuterWrap();

  // contraction.cpp

  bool hasCompressedLayers() const { return !m_compressedLayers.empty(); }
  /// Moves the wrap onto the last layer; false when that can't be read.
  bool addCompressedLayerToWrap();

  // thinning.cpp

  /// Removes wrap that touches one void and is not held by geometry or the other one.
  unsigned long long removeWrapVoxelsAtVoid(bool atOuterVoid);
  /// Keeps the wrap that touches outer void or geometry through a face.
  void makeSkinnyWrap(bool immediate);

  // erosion.cpp

  // True when voxels were removed.
  bool erodeLayers();
  /// Erodes the wrap in the layer, which keeps what stays; all wrap for m_wrapVoxels.
  bool erodeLayer(VoxelLists& layer);
  void erodeWrapImmediately();

  // corner_filling.cpp

  /// One round; the result is the number of voxels that the wrap has lost. After none, all is done.
  unsigned long long retractNonConvexWrap();

  // penetration.cpp

  void lockWrapVoxelsForRetractPenetration();
  /// The number of voxels that have joined the wrap.
  unsigned long long penetrateWrap();
  /// False when nothing was left to be taken back.
  bool retractPenetration();

  // gap_blocking.cpp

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

  // Its parts. Lists of addresses can be packed; those of a layer are when compressBlockVoxelList
  // has done so. What is read must fit into the owner's domain.
  static bool serialize(unsigned int& crc, std::ostream& out, LayerRecord const& record);
  static bool deserialize(unsigned int& crc, std::istream& in, LayerRecord& record);
  static bool serialize(unsigned int& crc, std::ostream& out, VoxelLists const& lists,
                        VoxelShrinkWrap const* owner, bool arePacked);
  static bool deserialize(unsigned int& crc, std::istream& in, VoxelLists& lists,
                          VoxelShrinkWrap const* owner);
  static bool serialize(unsigned int& crc, std::ostream& out, std::vector<short> const& list,
                        bool pack);
  static bool deserialize(unsigned int& crc, std::istream& in, std::vector<short>& list,
                          bool isPacked);
  static bool serialize(unsigned int& crc, std::ostream& out, std::unordered_set<short> const& set);
  static bool deserialize(unsigned int& crc, std::istream& in, std::unordered_set<short>& set);
  static bool serialize(unsigned int& crc, std::ostream& out, BlockThreadData const* record);
  static bool deserialize(unsigned int& crc, std::istream& in, BlockThreadData* record);

  // layer_files.cpp

  /// The layer's lists may be in any order, and packed by compressBlockVoxelList.
  void compressLayer(LayerRecord& record, VoxelLists const& layer, bool arePacked) const;
  /// False when the record is damaged.
  bool uncompressLayer(VoxelLists& layer, LayerRecord const& record) const;
  /// Removes empty lists.
  static void compactifyLayer(VoxelLists& layer);
  static unsigned long long sizeOfLayer(VoxelLists const& layer);
  // A layer's file, which ends with the record. False when the layer stays where it is.
  bool storeCompressedLayer(LayerRecord& record);
  bool loadCompressedLayer(LayerRecord& record);
  std::string getLayerFileName(int layer) const;

  // For hosts that take the steps of a run block by block: the jobs of which they consist, in the
  // order of the steps. They go by the same rules, but no run takes them.
  //
  // A job has the record of a block, where it leaves what it finds: in the numbered lists and, for
  // voxels of other blocks, too, in the numbered sets. It also has a list of the block's voxels,
  // such as its wrap. Lists are plain; with a null one, or no record, nothing happens. Jobs that
  // prepare, collect or lock only look at voxels, and can run side by side; the others change none
  // but those of their block. What looks at a single voxel needs the blocks around it pinned while
  // other threads pack some.

  // block_steps.cpp

  /// Makes geometry of the voxels that a triangle touches. Threads that do this at the same time
  /// need a mutex for each block.
  void voxelizeTriangle(Triangle const& triangle,
                        std::unordered_map<long long, std::mutex*>* blockMutexes);

  /// Replaces the list by the geometry of the block.
  static void collectGeoVoxels(BlockThreadData* record, std::vector<short>* voxels);
  /// List 0 and set 0 take what geometry reaches from the front, which is emptied.
  static void prepareCollectDilatedGeoVoxels(BlockThreadData* record, std::vector<short>* front);
  /// Set 0 takes what the wrap grows into, in its own block, too; see dilateOuterWrap.
  static void prepareDilateOuterWrap(BlockThreadData* record, std::vector<short> const* wrap,
                                     bool faceTestGeometry);

  // Floods a block from some of its voxels through faces; for the states, see setStateOfBlocks. The
  // lists take the voxels beyond it that the flood comes to, whatever their state.
  void propagateBlockVoxelStates(VoxelLists& beyond, long long key, std::vector<short> const& seeds,
                                 unsigned char state, unsigned char keep);
  void propagateBlockVoxelState(VoxelLists& beyond, long long key, short voxel, unsigned char state,
                                unsigned char keep);
  /// Moves the wrap that doesn't touch outer void through a face to list 1.
  static void prepareKeepOuterWrap(BlockThreadData* record, std::vector<short>* wrap);

  /// List 0 takes the voxels of the layer that join the wrap, list 1 those that become inner void,
  /// set 0 the wrap that gives way, in its own block, too.
  static void prepareCompressedLayerToWrap(BlockThreadData* record,
                                           std::vector<short> const* layer);
  // Whether a voxel of the layer joins the wrap. Given are its neighbours behind faces, of which
  // those with a bit in the mask are wrap; what gives way of these is appended. Lists are faster.
  bool prepareCompressedLayerToWrapNeighborCheckBlock(short const* neighbors, long long key,
                                                      int mask,
                                                      std::vector<short>& givingWay) const;
  bool prepareCompressedLayerToWrapNeighborCheckGrid(long long const* neighbors, int mask,
                                                     VoxelLists& givingWay) const;
  /// Of the wrap that gives way, removes what touches inner void from the list.
  static void updateToOuterVoidList(BlockThreadData* record, std::vector<short>* givingWay);
  /// Adds to list 0 the wrap in the layer that touches inner void.
  static void prepareBlockingVoxelsForNonConvexRetraction(BlockThreadData* record,
                                                          std::vector<short> const* layer);

  /// Moves the wrap that removeWrapVoxelsAtVoid removes to list 1, and all other to list 2.
  static void prepareRemoveWrapVoxelAtVoid(BlockThreadData* record, std::vector<short>* wrap,
                                           bool atOuterVoid);
  /// Moves the wrap that inner void or geometry holds to list 0, and all other to list 1.
  static void lockWrapVoxelAtGeometryOrInnerVoid(BlockThreadData* record, std::vector<short>* wrap);
  /// Moves the wrap of list 0 that outer void or geometry holds to list 2; what neither these nor
  /// inner void hold goes to list 1.
  static void lockWrapVoxelsToOuterVoid(BlockThreadData* record);
  /// Makes outer void of list 1.
  static void setWrapVoxelsToVoid(BlockThreadData* record);
  /// List 2 becomes the wrap and, unless it is kept, list 0 inner void.
  static void setFinalWrapVoxels(BlockThreadData* record, std::vector<short>* wrap, bool keepList0);

  /// Moves the wrap that can go to list 0, out of the layer, too, when there is one. The wrap that
  /// must stay for that is added to what is kept; jobs share it.
  static void prepareErodeLayer(BlockThreadData* record, std::vector<short>* wrap,
                                std::vector<short>* layer, KeptVoxels* kept);
  // What a voxel between two voids holds: the wrap beside its exposed faces.
  static void prepareErodeLayerBlock(short voxel, VoxelBlock4States const& block,
                                     std::unordered_set<short>& kept, bool threeD);
  void prepareErodeLayerGrid(Vec3<int> const& voxel, KeptVoxels& kept, bool threeD) const;

  /// Set 0 takes the outer void in corners of the wrap; the result is 1 when there is some.
  static void collectRetractNonConvexWrapCandidates(BlockThreadData* record,
                                                    std::vector<short> const* wrap);
  // The same for a voxel of the wrap, in a grid with this many dimensions. Lists are faster.
  bool collectRetractNonConvexWrapCandidates3D(Vec3<int> const& voxel, VoxelLists& found) const;
  bool collectRetractNonConvexWrapCandidates2D(Vec3<int> const& voxel, VoxelLists& found) const;

  /// List 0 and set 0 take the voxels in gaps that the wrap touches.
  static void prepareBlockGaps(BlockThreadData* record, std::vector<short> const* wrap);
  // For single voxels. The blocks that they look at stay pinned and are noted; the caller releases
  // them.
  /// The same for a voxel of the wrap and its neighbours behind faces. Always 1.
  static int collectGapVoxels(VoxelShrinkWrap const* wrap, std::span<long long const> neighbors,
                              Vec3<int> const& voxel, long long key, VoxelLists& beyond,
                              std::vector<short>& found, std::set<long long>& pinned);
  /// Whether a step from one voxel to the next leads into a gap.
  bool voxelPlaneCollidesWithGeometry(Vec3<int> const& from, Vec3<int> const& to,
                                      std::set<long long>& pinned) const;

  /// List 1 and set 0 take the inner void that joins the wrap, list 0 the wrap that erosion leaves
  /// behind; the result is 1 when the wrap touches inner void.
  static void preparePenetration(BlockThreadData* record, std::vector<short> const* wrap);
  /// Removes what touches geometry from list 0.
  static void penetrationKeepWrapAtOuterVoid(BlockThreadData* record);
  /// List 0 becomes outer void, list 1 wrap; in list 1 stands then how many voxels have joined.
  static void applyPenetration(BlockThreadData* record, std::vector<short>* wrap);
  /// List 2 takes the wrap that becomes inner void, list 1 and set 1 the outer void that joins.
  static void prepareRectractPenetration(BlockThreadData* record, std::vector<short> const* wrap);
  /// In list 1 stands then what has changed.
  static void retractPenetrationApply(BlockThreadData* record, std::vector<short>* wrap);

  // voxel_sets.cpp

  /// Makes wrap of the last dilated layer, empties its lists and finds its pieces. Voxels that were
  /// wrap before belong to none.
  void getVoxelSets(VoxelSets& sets);
  /// The same for a block and its part of the layer.
  static void getVoxelSetsPerBlock(BlockThreadData* record, VoxelSets* sets,
                                   std::vector<short>* front);
  /// Unites the sets that meet at these voxels. Their references are sorted by addresses, and tell
  /// the new sets afterwards.
  void mergeVoxelSets(SmartAllocVector<long long> const& border, VoxelSets& sets,
                      SmartAllocVector<VoxelBackRefItem>& references) const;
  void setStateOfVoxelSet(VoxelSet const& set, unsigned char state);
  // Packs a set in place, by a compression::Method, and unpacks it, sorted by z, y and x.
  static void compressUSVoxelPosList(VoxelSet& set, int method);
  static void uncompressUSVoxelPosList(VoxelSet& set);

  // void_regions.cpp

  // How many regions of void meet around a voxel, within two steps of it or, for a ring size below
  // 2, one. None when outer void doesn't touch it through a face, or a state does whose bit is set
  // in stopStates; to these belongs inner void, unless it is void like the other or there are none.
  int numVoidRegionsInNRing(Vec3<int> const& voxel, unsigned char stopStates, bool innerVoidIsVoid,
                            int ringSize) const;
  /// For voxels whose ring lies in the block.
  static int numVoidRegionsInNRing(Vec3<short> const& voxel, VoxelBlock4States const& block,
                                   unsigned char stopStates, bool innerVoidIsVoid, bool is3D,
                                   int ringSize);
  /// Of the addresses, -1 stands for what lies beyond the domain.
  bool anyFaceNeighborInInnerVoid(std::span<long long const> neighbors) const;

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
  /// Of a finished run; not stored.
  bool m_hasFailed = false;

  std::vector<Vec3<float>> m_seedPoints;
  std::vector<Vec3<int>> m_seedVoxels;
  /// Wrap that stays when penetration is taken back.
  VoxelLists m_lockedWrapVoxels;
  /// Where the next round of corner filling, gap blocking, penetration or removal at a void has to
  /// look; everywhere when there are none. The first and the third leave what they have changed,
  /// with the blocks around.
  SmartAllocVector<long long> m_retractedBlockKeys;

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
  bool fillCorners();
  void thinOut();
  unsigned long long removeWrapVoxelsAtVoid(bool atOuterVoid, DomainBlocks const& blocks,
                                            std::vector<unsigned int>* changedBlocks);
  /// All of the whole wrap, when there is no layer.
  bool erode(VoxelRows* layer);
  /// Replaces the voxels by those that the triangle touches.
  void findTouchedVoxels(Triangle triangle, std::vector<Vec3<int>>& voxels) const;
  int largestGapSize() const;
  // What jobs on single blocks share.
  bool findCorners(long long key, std::vector<short> const& voxels, VoxelLists& found) const;
  void pinOnce(long long key, std::set<long long>& pinned) const;
  void countJob() const;
  // The lists of records, which hosts may have packed.
  static void putList(BlockThreadData& record, unsigned int list, std::vector<short> voxels);
  static std::vector<short> takeList(BlockThreadData& record, unsigned int list);
  bool penetrateAndRetract();
  bool penetrate(int& stepsLeft, int numSteps, char const* kind);
  int finishPass(int result);
  unsigned long long numOuterVoxelSets();
  SmartAllocVector<long long> globalAddresses(VoxelLists const& lists) const;
  void setStates(VoxelLists const& voxels, State state);
  bool writeLayers(unsigned int& crc, std::ostream& out) const;
  bool readLayers(unsigned int& crc, std::istream& in);
  bool writeRecords(unsigned int& crc, std::ostream& out) const;
  bool readRecords(unsigned int& crc, std::istream& in);
  bool writeLockedVoxels(unsigned int& crc, std::ostream& out) const;
  bool readLockedVoxels(unsigned int& crc, std::istream& in);
  bool hasSoundDomain() const;
  bool hasSoundSettings() const;
  void forgetEverything();
  void printConfig(VoxelShrinkWrapConfig const& config, float scale) const;
  void printGrid();
};

}  // namespace pxg::geometry
