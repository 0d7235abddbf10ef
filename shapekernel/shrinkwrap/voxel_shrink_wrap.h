// Computes a closed hull (the "wrap") around any set of triangles.
//
// The triangles may have holes, loose components and inner structure. The algorithm works on a
// voxel grid:
//   1. The voxels that a triangle touches are marked as geometry.
//   2. The geometry grows, layer by layer, until openings of the given hole size are closed.
//   3. A flood fill from outside separates the outer void from the voids inside.
//   4. The outermost layer becomes the wrap, which shrinks back layer by layer onto the triangles.
//
// The application adds its meshes, calls run once and fetches the results. The functions are
// grouped by the source file that implements them; its name is above each group.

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

/// The settings of a run. Lengths are in the unit of the meshes. The default lengths suit shapes
/// with a size of about 100 units. For other sizes, set all lengths, or set sizesInPercent;
/// minVoxelSize must be set in either case.
struct VoxelShrinkWrapConfig {
  float voxelSize = 1;
  /// Holes and gaps up to this width are closed.
  float holeSize = 2;
  /// While the wrap moves into inner voids, it doesn't enter gaps narrower than this. With 0, it
  /// enters all gaps.
  float blockingGapSize = 0;
  /// Tells what happens to hollows whose openings are narrower than holeSize. The hull follows the
  /// walls of those that are at most this deep. It closes deeper ones at their openings, and all of
  /// them if the depth is 0.
  ///
  /// To find out how deep the hollows are, the wrap moves into each of them by this distance. Where
  /// it hasn't reached the end, it moves back out.
  float penetrationDepth = 2;
  /// The distance that the wrap keeps from the triangles.
  float offset = 0;
  /// The distance by which the wrap moves into inner voids at the end of the run. Unlike with
  /// penetrationDepth, it doesn't move back out.
  float finalPenetrationDepth = 0;
  /// When not 0, the wrap is moved outward at its concave corners; see corner_filling.cpp.
  unsigned char retractNonConvexRegions = 1;
  /// When not 0, the sizes are percentages of the diagonal of the input's bounding box: voxelSize,
  /// holeSize, blockingGapSize, penetrationDepth, offset and finalPenetrationDepth.
  unsigned char sizesInPercent = 0;
  /// Has no effect.
  unsigned char reservedFlag = 0;
  /// The smallest allowed voxel size. It is always a length, never a percentage. Far from the
  /// origin, the voxels may become larger than requested, because they can't be smaller than the
  /// spacing of float coordinates there.
  float minVoxelSize = 0.1f;
  /// The largest allowed number of voxels. The voxel size is increased until the grid has no more
  /// voxels than this.
  long long maxNumVoxels = 0x200000000;
  /// When there are seed points, the result is the hull of the space around them, seen from within.
  /// Without seed points, it is the hull of the triangles, seen from outside.
  std::vector<Vec3<float>> seedPoints = {};
  /// When not 0, the wrap is thinned by erosion: single voxels are removed as long as this doesn't
  /// join regions of void that the wrap separates.
  unsigned char useErosion = 0;
};

/// Sets of voxels, grouped by block: the key of each block, and the addresses of the voxels within
/// that block.
using VoxelLists = std::unordered_map<long long, std::vector<short>>;

class SHAPEKERNEL_EXPORT VoxelShrinkWrap : public SemiSparseVoxelGrid {
 public:
  static constexpr VrnUuid CHUNK_TYPE_VOXELSHRINKWRAP{"{AF916055-017E-4F93-8617-2368AF025B3C}"};

  enum State : unsigned char { OUTER_VOID = 0, INNER_VOID = 1, GEOMETRY = 2, WRAP = 3 };

  using Triangle = std::array<Vec3<float>, 3>;

  // Defined in set_up.cpp:
  /// Creates an empty grid, either with a thread pool of its own or with a shared one. ThreadPool
  /// describes the meaning of `threads`. The reporter may be null; otherwise, it must outlive the
  /// object.
  VoxelShrinkWrap(int threads, ProgressReporter* reporter);
  VoxelShrinkWrap(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter);
  ~VoxelShrinkWrap() override;

  /// Sets how much is printed: 0 for warnings only, 1 also for the stages of a run, 2 also for the
  /// steps of each stage.
  void setVerboseLevel(int level) { m_verboseLevel = level; }
  int getVerboseLevel() const { return m_verboseLevel; }
  /// Sets the compression level. From level 2 on, blocks are packed while nobody has pinned them.
  /// Has no effect while a run is in progress.
  void setCompressionLevel(int level) override;
  /// Removes the triangles, the blocks and the results. If a run has already been started, the
  /// object can't be run again.
  void clear() override;
  /// Prints the memory use of the process, as a total and relative to the first call. The first
  /// call only records the baseline and prints nothing.
  void printMemoryUsage(char const* label);

  float actualVoxelSize() const { return m_actualVoxelSize; }
  int numDilations() const { return m_numDilations; }
  int numContractions() const { return m_numContractions; }
  int penetrationDepthWithRetraction() const { return m_penetrationDepthWithRetraction; }
  int finalPenetrationDepth() const { return m_finalPenetrationDepth; }
  int blockingGapSizeForPenetrationWithRetraction() const {
    return m_blockingGapSizeForPenetrationWithRetraction;
  }

  // Defined in voxel_access.cpp:
  BoundingBox<Vec3<int>> const& voxelDomain() const { return m_voxelDomain; }
  /// Returns the number of voxels along each axis, or 0 for each when there is no domain yet.
  Vec3<int> size() const;
  /// Returns the number of blocks along each axis.
  Vec3<int> voxelBlockSize() const;
  unsigned long long numVoxels() const;
  bool contains(Vec3<int> const& p) const { return m_voxelDomain.contains(p); }
  /// Returns the state of a voxel. When `noCheck` is false, voxels outside the domain count as
  /// outer void. When it is true, the voxel must lie in an existing block.
  unsigned char state(Vec3<int> const& p, bool noCheck) const;
  /// Returns the state of the voxel with this address, or outer void for a negative address. Any
  /// other address must belong to an existing block.
  unsigned char state(long long voxelAddress) const;
  // Set the state of a voxel, unless the bit of its current state is set in `keep`. The result is
  // true when the state has changed. The voxel must lie in an existing block.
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

  // List the addresses of the neighbours of a voxel. The address is -1 for neighbours outside the
  // domain.
  void getFaceNeighbors(std::array<long long, 6>& list, Vec3<int> const& p) const;
  void getFaceNeighbors2D(std::array<long long, 4>& list, Vec3<int> const& p) const;
  void getNeighbors(std::array<long long, 26>& list, Vec3<int> const& p) const;
  void getNeighbors2D(std::array<long long, 8>& list, Vec3<int> const& p) const;

  /// Returns the voxels of the wrap after a run, sorted by address within each block.
  VoxelLists const& getWrapVoxels() const { return m_wrapVoxels; }
  unsigned long long numWrapVoxels() const;

  // Defined in input_triangles.cpp:

  // Add triangles to the input. A triangle is either primary or secondary. Secondary triangles only
  // matter when there are seed points: they help to close the space around the seeds, but the final
  // wrap doesn't follow them.
  //
  // Until the run, the triangles are stored packed by the given compression::Method. A few
  // triangles with corners extremely far away are left out, because all others would otherwise fall
  // into a single voxel.

  /// Adds the triangles of a mesh. Triangles with an odd feature number become secondary triangles,
  /// which the final wrap doesn't follow.
  void addMesh(std::shared_ptr<RawMesh> const& mesh, int compressionMethod);
  // Add triangles, either all as primary or all as secondary triangles.
  void addMesh(std::shared_ptr<RawMesh> const& mesh, bool primary, int compressionMethod);
  void addSTLTriangles(std::vector<Triangle> const& triangles, bool primary, int compressionMethod);

  // Defined in run.cpp:

  // Computes the wrap. Returns 0 on success, 1 when the run was cancelled, and -1 when the settings
  // or the seed points are unsuitable or a temporary file can't be read. When the input is empty,
  // the run succeeds with an empty wrap. An object can run only once: for other settings, create a
  // new one.
  int run(VoxelShrinkWrapConfig const& config);
  /// Computes the wrap in a single layer of voxels. The input must not be thicker than one voxel
  /// along z.
  int run2D(VoxelShrinkWrapConfig const& config);
  /// Continues a cancelled run. This also works after the object has been stored and read back.
  int continueRun();

  // Defined in layer_files.cpp:
  /// Sets the folder in which a run temporarily stores layers of voxels to save memory. An empty
  /// name keeps the layers in memory. Returns false when the folder doesn't exist or lacks the
  /// necessary permissions.
  bool setTempDir(std::string const& folder);
  std::string const& getTempDir() { return m_tempDir; }

  // Defined in wrap_meshes.cpp:

  // The functions below convert voxels into a mesh. Each function adds faces of voxels to `mesh`
  // and then resolves the non-manifold points of the mesh. A face becomes four triangles when
  // `split` is true, otherwise two. Voxels outside the box `clip` are left out. The coordinates of
  // this box are relative to the domain, from 0 to 1.

  /// Adds the faces between the wrap and the outer void. With `allFaces`, adds all faces of the
  /// wrap's voxels.
  ///
  /// The surface has steps and lies one to two voxels away from the triangles. To get a smooth
  /// surface, remesh it with InstantMesh, with an edge length of at least three voxels and a crease
  /// angle of 180 degrees.
  void getWrapMesh(RawMesh& mesh, bool split, bool allFaces) const;
  void getWrapMesh(RawMesh& mesh, BoundingBox<Vec3<float>> const& clip, bool split,
                   bool allFaces) const;
  /// Adds the faces between the wrap and the inner void. With `allFaces`, adds all faces of the
  /// wrap's voxels.
  void getFilledGeometry(RawMesh& mesh, bool split, bool allFaces) const;
  void getFilledGeometry(RawMesh& mesh, BoundingBox<Vec3<float>> const& clip, bool split,
                         bool allFaces) const;
  /// Adds the faces between voxels in the given state and voxels in other states. With `allFaces`,
  /// adds all faces of the voxels in this state.
  void getVoxelMesh(RawMesh& mesh, unsigned char state, bool split, bool allFaces) const;
  void getVoxelMesh(RawMesh& mesh, unsigned char state, BoundingBox<Vec3<float>> const& clip,
                    bool split, bool allFaces) const;

  unsigned char getVoxelState(Vec3<float> const& position) const;
  /// Finds the voxel at a position in space. Returns false when the position lies outside the
  /// domain. The coordinates are rounded towards 0, so a position less than one voxel below the
  /// domain still counts as inside.
  bool getVoxelPos(Vec3<int>& voxel, Vec3<float> const& position) const;
  // Return a position in space: the center of a voxel, or its corner with the lowest coordinates.
  // In a two-dimensional grid, the caller chooses the depth of this position: set the z coordinate
  // of the first argument to it before the call, in voxels from the origin of the grid.
  void getVoxelCenter(Vec3<float>& center, Vec3<int> const& voxel) const;
  void getVoxelCenter(Vec3<float>& center, long long key, short address) const;
  void getVoxelMinCorner(Vec3<float>& corner, Vec3<int> const& voxel) const;

  // Defined in wrap_chunk.cpp:

  // The functions below write and read the blocks, the results, and everything that a cancelled run
  // needs to continue. This includes layers that are in temporary files.

  /// Writes the shrink-wrap and its grid. Returns the identifier of the written chunk, or a null
  /// identifier on failure.
  VrnUuid serialize(serialization::OutputBuffer& out, bool compress) const override;
  /// Replaces the whole content of the object. With a null identifier, reads the first shrink-wrap
  /// in the container. Returns false on failure; the object is then as if it had never been set up.
  bool deserialize(serialization::InputBuffer& in, VrnUuid id) override;

  // Defined in work_records.cpp:

  // Pack and unpack lists of voxel addresses in place. A list doesn't record whether it is packed;
  // the caller has to remember that.

  /// Sorts and packs a list. When packing would not make the list smaller, leaves it unpacked and
  /// returns false. With `force`, packs it nevertheless.
  static bool compressBlockVoxelList(std::vector<short>& list, bool force);
  /// Unpacks a list. Pass the number of addresses as `expectedCount` to allocate memory only once,
  /// or 0 when the number is unknown.
  static void uncompressBlockVoxelList(std::vector<short>& list, long long expectedCount);
  // Pack and unpack a list of voxel addresses, keeping its order. Packing uses a
  // compression::Method. Null pointers and empty lists are ignored.
  static void compressCombinedBlockVoxelList(std::vector<short>* list, int method);
  static void uncompressCombinedBlockVoxelList(std::vector<short>* list);

 protected:
  /// The working data of a job that processes one block. What the lists contain depends on the job;
  /// each job function describes its own use.
  struct BlockThreadData {
    VoxelShrinkWrap* owner;
    VoxelBlock* block;
    long long key;
    std::array<std::vector<short>, 3> voxelLists;
    /// Sets of voxels that may lie in any block.
    std::array<VoxelLists, 2> globalWorkingSets;
    /// A number that some jobs return, such as 1 when voxels will join the wrap.
    std::uint64_t result = 0;
    /// Bit i is set when voxelLists[i] is packed.
    unsigned char packedLists = 0;
  };

  /// A connected component of voxels. Voxels are connected when they share a face, an edge or a
  /// corner.
  using VoxelSet = SmartAllocVector<Vec3<int>>;
  /// Components by their ids. The ids are arbitrary numbers.
  using VoxelSets = std::unordered_map<long long, VoxelSet>;
  /// Records which component a voxel belongs to.
  struct VoxelBackRefItem {
    long long voxelAddress;
    long long setId;
  };
  /// Wrap voxels that must not be removed in the current round of erosion, by the keys of their
  /// blocks.
  using KeptVoxels = std::unordered_map<long long, std::unordered_set<short>>;

  static constexpr VrnUuid m_4statesFieldId{"{0FBBD35E-21A2-4924-8BF4-117EDF178F2E}"};
  static constexpr unsigned int m_serializeVersion = 0;

  // Defined in set_up.cpp:
  /// Converts the settings into numbers of voxels, and creates the blocks of the domain. Returns
  /// false when the voxel size is invalid, when the input is too thick for a two-dimensional grid,
  /// or when the blocks can't be created. Does nothing when the object has already been
  /// initialized.
  bool initialize(BoundingBox<Vec3<float>> const& box, VoxelShrinkWrapConfig const& config,
                  bool twoD);
  /// Converts the given lengths into numbers of voxels, and creates the blocks of the domain. The
  /// lengths are in the unit of the meshes. Returns false when the voxel size is invalid, when the
  /// input is too thick for a two-dimensional grid, or when the blocks can't be created.
  ///
  /// When the domain would have too many voxels, the function returns true without creating blocks,
  /// so that the caller can retry with larger voxels.
  bool initialize(BoundingBox<Vec3<float>> const& box, float voxelSize, float offset,
                  float holeSize, float blockingGapSize, float penetrationDepth,
                  float finalPenetrationDepth, long long maxNumVoxels, bool twoD);
  /// Creates the blocks of the domain, filled with outer void. Returns false when there are too
  /// many blocks, or not enough memory for them.
  bool makeBlocks();
  // Print a line when the verbose level is at least `level`. The values replace %1, %2 and so on in
  // the text.
  template <typename... Values>
  void tell(int level, char const* text, Values const&... values) const {
    log::tell(m_verboseLevel, level, text, values...);
  }
  /// Prints a line together with the current memory use.
  template <typename... Values>
  void tellMemory(int level, char const* text, Values const&... values) {
    if (m_verboseLevel < level) return;
    printMemoryUsage(log::filledIn(text, values...).nativeString().c_str());
  }
  void setupProgressReporter();
  /// Advances the progress by this number of steps, and lets the reporter check whether the user
  /// has cancelled.
  void reportProgress(unsigned long long steps);
  /// Records the last finished stage, so that continueRun can go on from there. A run with seed
  /// points goes through the stages twice, in two passes. The stage belongs to the current pass.
  void setAlgorithmState(int stage) { m_passState = (m_passState & FINAL_PASS) | stage; }
  int getShrinkWrapPassState() const { return m_passState & ~FINAL_PASS; }

  /// Returns the field that stores the voxel states of a block in the given field layer. Creates
  /// the field when there is none. Returns null when the id of the layer is greater than 63.
  static VoxelBlockField* request4StatesField(VoxelBlock& block, unsigned int layer);
  VoxelBlock4StatesField& stateField(VoxelBlock& block) const {
    return *static_cast<VoxelBlock4States&>(block).statesField();
  }
  VoxelBlock4StatesField const& stateField(VoxelBlock const& block) const {
    return *static_cast<VoxelBlock4States const&>(block).statesField();
  }
  bool contains(long long key) const { return contains(voxelBlockOffset(key)); }

  // Defined in voxel_access.cpp:
  /// Returns all voxels in this state, sorted by address within each block.
  VoxelLists voxelsOfState(State state) const;

  // Defined in work_records.cpp:

  // Manage the working data of blocks, which is created on first use. Only the thread that
  // schedules the jobs may create, merge and free it.
  BlockThreadData* blockThreadData(long long key);
  void freeBlockThreadData() const { m_blockThreadData.clear(); }
  /// Frees the working data of all blocks that have no voxels in `used`.
  void freeUnusedBlockThreadData(VoxelLists const& used) const;
  /// Moves the voxels in the record's globalWorkingSets to m_globalWorkingSets.
  void transferGlobalWorkingSets(BlockThreadData* record);
  // Pack or unpack voxel lists of the record: voxelLists[i] when bit i of `mask` is set. Nothing
  // happens when the compression level is less than 3.
  static void packBlockVoxelLists(BlockThreadData* record, unsigned int mask);
  static void unpackBlockVoxelLists(BlockThreadData* record, unsigned int mask);

  // Defined in input_triangles.cpp:
  /// Unpacks triangles that were packed together. Returns an empty list when the data is damaged.
  static std::vector<Triangle> uncompressTriangles(std::vector<unsigned char> const& pack);
  /// Marks all voxels that a triangle touches as geometry. Returns the number of geometry voxels.
  unsigned long long voxelizeGeometry();

  // The functions below are the steps of a run. Each step processes all blocks. Between steps, only
  // the states of the voxels define the wrap; m_wrapVoxels is filled at the end.

  // Defined in dilation.cpp:
  /// Grows the geometry by one voxel through faces. `grown` receives all voxels that have become
  /// geometry. `fromOuterVoid` and `fromInnerVoid` receive those that were outer or inner void
  /// before; both may be null.
  void dilateGeometry(VoxelLists& grown, VoxelLists* fromOuterVoid, VoxelLists* fromInnerVoid);

  /// Grows the geometry by one voxel and adds a record for the new layer. The record contains the
  /// layer's voxels only when `storeLayer` is true.
  void doDilationStep(bool storeLayer);

  /// Extends the wrap by one voxel into the inner void, across faces, edges and corners. With
  /// `faceTestGeometry`, leaves out voxels that share a face with geometry.
  void dilateOuterWrap(bool faceTestGeometry);

  // Defined in outer_void.cpp:
  /// Turns the outermost layer of the grown geometry into wrap, and returns 0. Changes nothing and
  /// returns NO_VOXEL_SETS when this layer is empty, or FAILED when a seed point doesn't lie in a
  /// void.
  int removeInnerVoxelSets();
  /// Divides all void into outer and inner void. Void that is connected with a voxel in
  /// m_seedVoxels becomes outer void. When this list is empty, the void at the first voxel of the
  /// domain becomes outer void. All other void becomes inner void.
  void makeCleanVoid();
  // Set the state of all voxels, either in the whole domain or in one block. A voxel keeps its
  // state when the bit of this state is set in `keep`. When the reporter or the pool is null, no
  // progress is reported.
  void setStateOfBlocks(unsigned char state, unsigned char keep);
  static void setStateOfBlock(VoxelBlock4States* block, unsigned char state, unsigned char keep,
                              ProgressReporter* reporter, ThreadPoolBase* pool);

  /// Turns wrap voxels that don't share a face with outer void into inner void.
  void keepOuterWrap();

  // Defined in contraction.cpp:
  bool hasCompressedLayers() const { return !m_compressedLayers.empty(); }
  /// Moves the wrap inward by one voxel, onto the newest of the layers by which the geometry has
  /// grown. Returns false when this layer can't be read.
  bool addCompressedLayerToWrap();

  // Defined in thinning.cpp:
  /// Removes wrap voxels next to a void: next to outer void when `atOuterVoid` is true, otherwise
  /// next to inner void. The removed voxels join this void. Voxels that share a face with geometry
  /// or with the other void stay in the wrap. Returns the number of removed voxels.
  unsigned long long removeWrapVoxelsAtVoid(bool atOuterVoid);
  /// Removes the wrap voxels that are not needed to separate the outer void from inner void and
  /// geometry. With `immediate`, voxels are removed one after the other instead of all at once, so
  /// that each decision takes the earlier ones into account.
  void makeSkinnyWrap(bool immediate);

  // Defined in erosion.cpp:

  // Erodes each layer of wrap voxels in m_erosionLayers. Returns true when voxels were removed from
  // the wrap.
  bool erodeLayers();
  /// Removes voxels from the wrap by turning them into outer void: the wrap voxels in `layer` that
  /// share a face with outer void, but not with inner void or geometry. Keeps those that separate
  /// two regions of outer void. Returns true when voxels were removed.
  ///
  /// The removed voxels are also deleted from `layer`. So are voxels that could be removed alone,
  /// but stay in the wrap because a voxel beside them separates two regions.
  ///
  /// When `layer` is m_wrapVoxels, the function processes the whole wrap and doesn't change the
  /// list.
  bool erodeLayer(VoxelLists& layer);
  /// Removes voxels from the whole wrap one after the other, so that each decision takes the
  /// previously removed voxels into account.
  void erodeWrapImmediately();

  // Defined in corner_filling.cpp:
  /// Moves the wrap outward by one voxel at its concave corners. Returns the number of voxels that
  /// the wrap has lost. The caller repeats this until the result is 0.
  unsigned long long retractNonConvexWrap();

  // Defined in penetration.cpp:
  /// Locks the wrap voxels that touch inner void, so that retractPenetration doesn't remove them.
  void lockWrapVoxelsForRetractPenetration();
  /// Moves the wrap by one voxel into the inner void. Returns the number of voxels that have joined
  /// the wrap.
  unsigned long long penetrateWrap();
  /// Moves the wrap back out of the inner void by one voxel. Returns false when nothing was left to
  /// retract.
  bool retractPenetration();

  // Defined in gap_blocking.cpp:
  void blockGaps();

  // Defined in run.cpp:
  int doShrinkWrapPass(bool releaseTriangles);
  /// Releases memory that finished stages have allocated and later stages don't need. Does nothing
  /// when the compression level is less than 2.
  void realignMemory();

  // Defined in wrap_meshes.cpp:
  /// Adds to the mesh the faces between the given voxels and those neighbours whose state has its
  /// bit set in `mask`.
  void getVoxelSetMesh(RawMesh& mesh, SmartAllocVector<long long> const& voxels, int mask,
                       bool split, BoundingBox<Vec3<float>> const& clip) const;

  // Defined in wrap_chunk.cpp:

  // Write and read the data inside the chunk of a stored shrink-wrap. The public functions of the
  // same name open and close this chunk.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

  // Write and read the lists and records of a stored shrink-wrap. `arePacked` tells whether the
  // lists have been packed by compressBlockVoxelList. Reading lists of voxels fails when a voxel
  // lies outside the domain of `owner`.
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

  // Defined in layer_files.cpp:
  /// Packs the voxels of a layer into the record. The lists may be in any order. `arePacked` tells
  /// whether compressBlockVoxelList has packed them.
  void compressLayer(LayerRecord& record, VoxelLists const& layer, bool arePacked) const;
  /// Unpacks the voxels of a layer. Returns false when the record is damaged.
  bool uncompressLayer(VoxelLists& layer, LayerRecord const& record) const;
  /// Removes empty lists from the layer.
  static void compactifyLayer(VoxelLists& layer);
  static unsigned long long sizeOfLayer(VoxelLists const& layer);
  // Move the content of a record to a temporary file and back. On failure, the result is false and
  // the content stays where it is. The file is deleted together with the record.
  bool storeCompressedLayer(LayerRecord& record);
  bool loadCompressedLayer(LayerRecord& record);
  /// Returns the name, without the folder, of the temporary file for a layer.
  std::string getLayerFileName(int layer) const;

  // The functions below are for applications that schedule the steps of a run themselves, as one
  // job for each block. The functions are listed in the order of the steps and follow the same
  // rules as a run, but a run doesn't call them.
  //
  // A job gets the record (BlockThreadData) of its block and, in most cases, a list of voxels in
  // this block, such as its wrap. It writes its results to the record: voxels of its block to
  // voxelLists, and voxels that may lie in other blocks to globalWorkingSets. All lists must be
  // unpacked. When the record or the list is null, a job does nothing.
  //
  // Jobs whose names start with "prepare", "collect" or "lock" don't change voxels, so these jobs
  // can run in parallel for all blocks. The other jobs change only the voxels of their own block.
  // Functions that take a single voxel need the surrounding blocks pinned while other threads may
  // pack blocks.

  // Defined in block_steps.cpp:
  /// Marks the voxels that a triangle touches as geometry. When several threads call this function
  /// at the same time, `blockMutexes` must have a mutex for each block; otherwise it may be null.
  void voxelizeTriangle(Triangle const& triangle,
                        std::unordered_map<long long, std::mutex*>* blockMutexes);

  /// Replaces the list by the geometry voxels of the block.
  static void collectGeoVoxels(BlockThreadData* record, std::vector<short>* voxels);
  /// Finds the voxels into which the geometry grows from the voxels in `front`. Those in the same
  /// block go to the record's voxelLists[0], the others to its globalWorkingSets[0]. Empties
  /// `front`.
  static void prepareCollectDilatedGeoVoxels(BlockThreadData* record, std::vector<short>* front);
  /// Finds the voxels into which the wrap grows; see dilateOuterWrap. Adds them to the record's
  /// globalWorkingSets[0], whether they lie in this block or in others.
  static void prepareDilateOuterWrap(BlockThreadData* record, std::vector<short> const* wrap,
                                     bool faceTestGeometry);

  // Flood a block, starting at some of its voxels and moving through faces. The reached voxels get
  // the given state. The flood stops at voxels that already have this state or whose state has its
  // bit set in `keep`. `beyond` receives the voxels of other blocks that touch the flooded region,
  // whatever their state.
  void propagateBlockVoxelStates(VoxelLists& beyond, long long key, std::vector<short> const& seeds,
                                 unsigned char state, unsigned char keep);
  void propagateBlockVoxelState(VoxelLists& beyond, long long key, short voxel, unsigned char state,
                                unsigned char keep);
  /// Moves the wrap voxels that don't share a face with outer void from `wrap` to the record's
  /// voxelLists[1].
  static void prepareKeepOuterWrap(BlockThreadData* record, std::vector<short>* wrap);

  /// Finds out which voxels change when the wrap moves inward by one voxel. `layer` holds the
  /// voxels of this block that one step of the dilation has added. Those that join the wrap go to
  /// the record's voxelLists[0], those that become inner void to voxelLists[1]. The wrap voxels
  /// that become outer void in exchange, in this block and in others, go to globalWorkingSets[0].
  /// With erosion, there are no such wrap voxels.
  static void prepareCompressedLayerToWrap(BlockThreadData* record,
                                           std::vector<short> const* layer);
  // Return true when a single voxel of a dilation layer joins the wrap as the wrap moves inward.
  // `neighbors` are the addresses of the voxels that share a face with this voxel. Bit i of `mask`
  // is set when neighbour i belongs to the wrap. `givingWay` receives the neighbours that become
  // outer void in exchange; with erosion, there are none. For many voxels,
  // prepareCompressedLayerToWrap is faster.
  bool prepareCompressedLayerToWrapNeighborCheckBlock(short const* neighbors, long long key,
                                                      int mask,
                                                      std::vector<short>& givingWay) const;
  bool prepareCompressedLayerToWrapNeighborCheckGrid(long long const* neighbors, int mask,
                                                     VoxelLists& givingWay) const;
  /// Removes from `givingWay` the voxels that share a face with inner void. These voxels then stay
  /// in the wrap instead of becoming outer void.
  static void updateToOuterVoidList(BlockThreadData* record, std::vector<short>* givingWay);
  /// Finds the wrap voxels in `layer` that share a face with inner void, and adds them to the
  /// record's voxelLists[0]. When the wrap has left these voxels, it must not return to them to
  /// fill its concave corners. `layer` holds the voxels of this block that one step of the dilation
  /// has added.
  static void prepareBlockingVoxelsForNonConvexRetraction(BlockThreadData* record,
                                                          std::vector<short> const* layer);

  /// Empties `wrap`. The voxels that removeWrapVoxelsAtVoid would remove go to the record's
  /// voxelLists[1], and all others to voxelLists[2].
  static void prepareRemoveWrapVoxelAtVoid(BlockThreadData* record, std::vector<short>* wrap,
                                           bool atOuterVoid);
  /// Moves the wrap voxels that share a face with inner void or geometry to the record's
  /// voxelLists[0], and all others to voxelLists[1].
  static void lockWrapVoxelAtGeometryOrInnerVoid(BlockThreadData* record, std::vector<short>* wrap);
  /// Distributes the wrap voxels in the record's voxelLists[0] among all three lists:
  ///   - voxelLists[2] receives the voxels that share a face with outer void or geometry.
  ///   - voxelLists[0] keeps those of the other voxels that share a face with inner void.
  ///   - voxelLists[1] receives the rest.
  static void lockWrapVoxelsToOuterVoid(BlockThreadData* record);
  /// Turns the voxels in the record's voxelLists[1] into outer void.
  static void setWrapVoxelsToVoid(BlockThreadData* record);
  /// Replaces `wrap` by the record's voxelLists[2]. Unless `keepList0` is true, turns the voxels in
  /// voxelLists[0] into inner void.
  static void setFinalWrapVoxels(BlockThreadData* record, std::vector<short>* wrap, bool keepList0);

  /// Finds the wrap voxels that can be eroded, and moves them from `wrap` to the record's
  /// voxelLists[0]. When `layer` is not null, considers only the voxels in `layer`, and also
  /// removes the voxels that it has found from `layer`.
  ///
  /// Adds to `kept` the wrap voxels that must not be removed in the current round of erosion. All
  /// jobs can share the same `kept`.
  static void prepareErodeLayer(BlockThreadData* record, std::vector<short>* wrap,
                                std::vector<short>* layer, KeptVoxels* kept);
  // Add to `kept` the neighbours of `voxel` that must stay in the wrap because `voxel` separates
  // two regions of outer void. These are the wrap voxels beside `voxel`, in the directions parallel
  // to a face that `voxel` shares with outer void. For prepareErodeLayerBlock, all neighbours of
  // `voxel` must lie in the same block.
  static void prepareErodeLayerBlock(short voxel, VoxelBlock4States const& block,
                                     std::unordered_set<short>& kept, bool threeD);
  void prepareErodeLayerGrid(Vec3<int> const& voxel, KeptVoxels& kept, bool threeD) const;

  /// Finds the outer void voxels in concave corners of the wrap, and adds them to the record's
  /// globalWorkingSets[0]. Sets the record's `result` to 1 when there are any, otherwise to 0.
  static void collectRetractNonConvexWrapCandidates(BlockThreadData* record,
                                                    std::vector<short> const* wrap);
  // Collect the outer void in concave corners beside a single wrap voxel, in a three- or
  // two-dimensional grid. Return true when there is some. For many voxels,
  // collectRetractNonConvexWrapCandidates is faster.
  bool collectRetractNonConvexWrapCandidates3D(Vec3<int> const& voxel, VoxelLists& found) const;
  bool collectRetractNonConvexWrapCandidates2D(Vec3<int> const& voxel, VoxelLists& found) const;

  /// Finds inner void voxels that share a face with the wrap and lie in narrow gaps. Those in the
  /// same block go to the record's voxelLists[0], the others to its globalWorkingSets[0].
  static void prepareBlockGaps(BlockThreadData* record, std::vector<short> const* wrap);
  // Finds those of the given neighbours of a wrap voxel that are inner void in a narrow gap.
  // Neighbours in the block `key` go to `found`, the others to `beyond`. Pins all blocks that it
  // needs and adds their keys to `pinned`; the caller has to release them. Always returns 1.
  static int collectGapVoxels(VoxelShrinkWrap const* owner, std::span<long long const> neighbors,
                              Vec3<int> const& voxel, long long key, VoxelLists& beyond,
                              std::vector<short>& found, std::set<long long>& pinned);
  /// Returns true when the step from one voxel to its neighbour leads into a narrow gap. Pins all
  /// blocks that it needs and adds their keys to `pinned`; the caller has to release them.
  bool voxelPlaneCollidesWithGeometry(Vec3<int> const& from, Vec3<int> const& to,
                                      std::set<long long>& pinned) const;

  /// Prepares a step of the wrap into the inner void. The inner void voxels that join the wrap go
  /// to the record's voxelLists[1] or, in other blocks, to globalWorkingSets[0]. With erosion,
  /// voxelLists[0] receives the wrap voxels that become outer void. The `result` of the record is 1
  /// when voxels join the wrap, otherwise 0.
  static void preparePenetration(BlockThreadData* record, std::vector<short> const* wrap);
  /// Removes from the record's voxelLists[0] the voxels that share a face with geometry. These
  /// voxels then stay in the wrap instead of becoming outer void.
  static void penetrationKeepWrapAtOuterVoid(BlockThreadData* record);
  /// Carries out the step prepared by preparePenetration: turns the voxels in the record's
  /// voxelLists[0] into outer void and those in voxelLists[1] into wrap, and updates `wrap`.
  /// Afterwards, voxelLists[1] has a single element: the number of voxels that have joined the
  /// wrap.
  static void applyPenetration(BlockThreadData* record, std::vector<short>* wrap);
  /// Prepares a step of the wrap out of the inner void. The record's voxelLists[2] receives the
  /// wrap voxels that become inner void. The outer void voxels that join the wrap go to
  /// voxelLists[1] or, in other blocks, to globalWorkingSets[1].
  static void prepareRectractPenetration(BlockThreadData* record, std::vector<short> const* wrap);
  /// Carries out the step prepared by prepareRectractPenetration and updates `wrap`. Afterwards,
  /// the record's voxelLists[1] contains the voxels whose state has changed.
  static void retractPenetrationApply(BlockThreadData* record, std::vector<short>* wrap);

  // Defined in voxel_sets.cpp:
  /// Turns the outermost layer of the grown geometry into wrap and finds the connected components
  /// of this layer. Voxels that belonged to the wrap before are in no component. Empties the lists
  /// in m_dilationFront, which have held the layer.
  void getVoxelSets(VoxelSets& sets);
  /// Does the same as getVoxelSets for a single block. `front` must contain the voxels of the last
  /// dilation layer in this block. The function empties it.
  static void getVoxelSetsPerBlock(BlockThreadData* record, VoxelSets* sets,
                                   std::vector<short>* front);
  /// Unites the components that touch each other at the voxels in `border`. `references` tells
  /// which component each voxel belongs to. It must be sorted by address, and gets the ids of the
  /// united components.
  void mergeVoxelSets(SmartAllocVector<long long> const& border, VoxelSets& sets,
                      SmartAllocVector<VoxelBackRefItem>& references) const;
  void setStateOfVoxelSet(VoxelSet const& set, unsigned char state);
  // Pack and unpack a component in place. Packing uses a compression::Method and sorts the voxels
  // by z, then y, then x.
  static void compressUSVoxelPosList(VoxelSet& set, int method);
  static void uncompressUSVoxelPosList(VoxelSet& set);

  // Defined in void_regions.cpp:

  // Returns how many separate regions of void meet around a voxel. The search covers the voxels up
  // to two steps away, or one step when `ringSize` is less than 2.
  //
  // Returns 0 when the voxel shares no face with outer void, or when it shares a face with a voxel
  // in one of the states in `stopStates`, which has a bit for each state.
  //
  // When `innerVoidIsVoid` is true, inner void counts as void. Otherwise, inner void is added to
  // `stopStates`, unless `stopStates` is 0.
  int numVoidRegionsInNRing(Vec3<int> const& voxel, unsigned char stopStates, bool innerVoidIsVoid,
                            int ringSize) const;
  /// Returns how many separate regions of void meet around a voxel of a block. The other overload
  /// describes the arguments. All voxels that the search covers must lie in this block.
  static int numVoidRegionsInNRing(Vec3<short> const& voxel, VoxelBlock4States const& block,
                                   unsigned char stopStates, bool innerVoidIsVoid, bool is3D,
                                   int ringSize);
  /// Returns true when one of the voxels with these addresses is inner void. The address -1, for
  /// voxels outside the domain, is allowed.
  bool anyFaceNeighborInInnerVoid(std::span<long long const> neighbors) const;

  static constexpr unsigned char m_outsideState = OUTER_VOID;

  /// The stages of a pass. The object stores the last one that is finished.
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
  /// Added to the number of the stage during the second pass of a run. Only runs with seed points
  /// have two passes.
  static constexpr int FINAL_PASS = 128;

  enum Result : int { DONE = 0, CANCELLED = 1, FAILED = -1, NO_VOXEL_SETS = -2, UNREADABLE = -3 };

  VoxelLists m_wrapVoxels;
  /// Voxels that a run turns into geometry at its end. The library itself adds none; derived
  /// classes can do so.
  VoxelLists m_keepAsGeometryVoxels;
  /// The wrap that the first pass of a run with seed points has created. During the second pass,
  /// these voxels are geometry.
  VoxelLists m_temporaryGeometryVoxels;
  /// The voxels that the last dilation step has added.
  VoxelLists m_dilationFront;
  /// The layers of voxels by which the geometry has grown, the newest last. When the wrap shrinks
  /// back, each step moves it onto the last layer and removes this layer from the list.
  std::list<LayerRecord> m_compressedLayers;
  /// Layers of wrap voxels that erodeLayers thins. The first layer is the whole wrap before it
  /// shrinks. Each step in which the wrap shrinks adds a layer with the voxels that have joined the
  /// wrap.
  ///
  /// `serialize` doesn't store this list. A run that continues after reading starts again with the
  /// whole wrap as the first layer.
  std::list<std::shared_ptr<VoxelRows>> m_erosionLayers;
  /// Sets of voxels that are not bound to a block. Elements 0 and 1 collect the results of jobs.
  /// Element BLOCKED_VOXELS stays from one stage to the next.
  std::array<VoxelLists, 3> m_globalWorkingSets;
  /// The index in m_globalWorkingSets of the voxels that the wrap must not enter.
  ///
  /// While concave corners are filled, these are voxels to which the wrap must not return: they
  /// joined it when it shrank, and shared a face with inner void then. While the wrap moves into
  /// inner voids, they are the entrances of narrow gaps.
  static constexpr std::size_t BLOCKED_VOXELS = 2;
  /// The working data of jobs that process one block, by the keys of the blocks.
  mutable std::unordered_map<long long, std::unique_ptr<BlockThreadData>> m_blockThreadData;

  /// The position of the minimum corner of the first voxel.
  Vec3<float> m_gridOrigin;
  float m_actualVoxelSize = 1;
  /// The range of the voxels. It starts at 0 and consists of whole blocks. In a two-dimensional
  /// grid, it is a single layer of voxels.
  BoundingBox<Vec3<int>> m_voxelDomain;

  // Lengths in voxels. Except for the gap size, they are numbers of steps, because each step moves
  // the geometry or the wrap by one voxel. The "configured" numbers result from the settings. The
  // others belong to the current pass. While the wrap moves into inner voids or back out, the
  // number for this stage counts the steps that are left.
  int m_numDilations = 0, m_configuredNumDilations = 0;
  int m_numContractions = 0, m_configuredNumContractions = 0;
  int m_penetrationDepthWithRetraction = 0, m_configuredPenetrationDepthWithRetraction = 0;
  int m_finalPenetrationDepth = 0, m_configuredFinalPenetrationDepth = 0;
  int m_blockingGapSizeForPenetrationWithRetraction = 0;
  /// The longest side of the input, in voxels of the first pass. The geometry never needs more
  /// steps than this to close all openings.
  int m_numFirstPassSteps = 0;

  /// The corners of the input triangles, packed in blocks by the block compressor.
  std::vector<std::vector<unsigned char>> m_primaryTrianglePacks, m_secondaryTrianglePacks;
  std::uint64_t m_numPrimaryTriangles = 0, m_numSecondaryTriangles = 0;
  BoundingBox<Vec3<float>> m_inputBox;

  std::uint64_t m_numProgressSteps = 0;
  std::uint64_t m_memoryBaseline = 0;
  int m_verboseLevel = 0;
  /// When m_ignoreTriangleFeatures is true, addMesh adds all triangles as primary ones, whatever
  /// their features. The first pass of a run with seed points sets this flag. This affects only
  /// meshes that are added after this pass was cancelled, before the run continues.
  /// m_savedIgnoreTriangleFeatures keeps the original value, which is restored for the second pass.
  bool m_ignoreTriangleFeatures = false, m_savedIgnoreTriangleFeatures = false;
  /// When true, the first pass of a run with seed points uses voxels of twice the size.
  bool m_doubleFirstPassVoxelSize = true;
  /// When true, the last pass of a run deletes the input triangles after it has marked their
  /// voxels.
  bool m_releaseInputTriangles = true;
  bool m_retractNonConvexRegions = true;
  bool m_useErosion = false;
  /// The last finished stage. During the second pass of a run with seed points, FINAL_PASS is
  /// added.
  int m_passState = 0;
  /// True when a finished run has failed. Further calls of continueRun then return the failure
  /// again. `serialize` doesn't store this flag, so they return success after the object has been
  /// read back.
  bool m_hasFailed = false;

  std::vector<Vec3<float>> m_seedPoints;
  std::vector<Vec3<int>> m_seedVoxels;
  /// Wrap voxels that remain when the wrap retracts from inner voids.
  VoxelLists m_lockedWrapVoxels;
  /// The keys of the blocks that the next round of corner filling, gap blocking, penetration or
  /// thinning has to process. All blocks are processed when the list is empty. Corner filling and
  /// penetration put the blocks that they have changed here, together with the surrounding blocks.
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
  /// Erodes the wrap voxels in the layer, or the whole wrap when the layer is null.
  bool erode(VoxelRows* layer);
  /// Replaces the list by the voxels that the triangle touches.
  void findTouchedVoxels(Triangle triangle, std::vector<Vec3<int>>& voxels) const;
  int largestGapSize() const;
  bool findCorners(long long key, std::vector<short> const& voxels, VoxelLists& found) const;
  /// Pins the block and adds its key to `pinned`, unless the key is already there.
  void pinOnce(long long key, std::set<long long>& pinned) const;
  /// Advances the progress by one step, for a job on a single block.
  void countJob() const;
  /// Replaces a list of the record by `voxels`, and records that this list isn't packed.
  static void putList(BlockThreadData& record, unsigned int list, std::vector<short> voxels);
  /// Returns the voxels of the record's list with the index `list`, unpacked if necessary, and
  /// empties this list.
  static std::vector<short> takeList(BlockThreadData& record, unsigned int list);
  bool penetrateAndRetract();
  bool penetrate(int& stepsLeft, int numSteps, bool isRetractedLater);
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
