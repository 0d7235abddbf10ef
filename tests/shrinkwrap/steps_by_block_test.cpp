// Compares the steps of a run with the same steps carried out by jobs on single blocks.

#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "shapekernel/shrinkwrap/layer_record.h"
#include "tests/shrinkwrap/dense_wrap.h"

namespace pxg::geometry {
namespace {

// Holds both forms of each step. The two forms of a pair must leave the same voxel states, the
// same set of blocked voxels and the same m_numChanged, since the test compares these after
// running them on equal grids.
class HostWrap : public OpenWrap {
 public:
  using OpenWrap::OpenWrap;

  // Each step exists twice: as a run does it, and with one job for each block ("ByBlock").

  void dilate() { doDilationStep(false); }
  void dilateByBlock() {
    VoxelLists front;
    // Creates an empty list for each block, so that onBlocks() starts a job for all of them,
    // including blocks without geometry.
    for (auto it = voxelBlockStart(); it != voxelBlockEnd(); ++it) front[it->first];
    onBlocks(front, collectGeoVoxels);
    onBlocks(front, prepareCollectDilatedGeoVoxels);
    VoxelLists grown = gather(0, 0);
    setAll(grown, GEOMETRY);
  }

  void dilateWrap() { dilateOuterWrap(true); }
  void dilateWrapByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, [](auto* record, auto* list) { prepareDilateOuterWrap(record, list, true); });
    setAll(gather(0, NONE), WRAP);
  }

  void flood() { makeCleanVoid(); }
  void floodByBlock() {
    // States that the flood must not overwrite. Since OUTER_VOID is among them, a voxel that was
    // reached isn't visited again, and the rounds come to an end.
    constexpr unsigned char KEPT = 1 << OUTER_VOID | 1 << GEOMETRY | 1 << WRAP;
    setStateOfBlocks(INNER_VOID, 1 << GEOMETRY | 1 << WRAP);
    // Starts at the first voxel of the first block, which has to lie outside the wrap. Each round
    // then floods the blocks that have seeds and collects the seeds they pass on to others.
    VoxelLists front = {{0, {0}}};
    while (!front.empty()) {
      std::map<long long, VoxelLists> found;
      // Creates the entries before any job starts. The jobs write into them at the same time, and
      // an insertion into the map during that time would be a data race.
      for (auto const& [key, seeds] : front) found[key];
      for (auto const& [key, seeds] : front) {
        threadPool()->schedule([this, &out = found[key], key = key, &seeds = seeds] {
          propagateBlockVoxelStates(out, key, seeds, OUTER_VOID, KEPT);
        });
      }
      threadPool()->wait();
      // The jobs refer to the seeds in the front, so it may be cleared only after the wait.
      // Several blocks can pass seeds to the same neighbour, and these are joined into one list.
      front.clear();
      for (auto const& [key, lists] : found) addAll(front, lists);
    }
  }

  void dropInnerWrap() { keepOuterWrap(); }
  void dropInnerWrapByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, prepareKeepOuterWrap);
    setAll(gather(NONE, 1), INNER_VOID);
    // The job also edits the list it is given. This checks that the list still agrees with the
    // states in the grid.
    expectWrap(wrap);
  }

  void contract() {
    packLayer();
    EXPECT_TRUE(addCompressedLayerToWrap());
  }
  void contractByBlock() {
    VoxelLists layer = packLayer();
    // packLayer() stores the layer for the whole step to use. Here the jobs get it as plain lists,
    // so the stored one is dropped.
    m_compressedLayers.clear();
    onBlocks(layer, prepareCompressedLayerToWrap);
    VoxelLists givingWay = gather(0, NONE), joined = gather(NONE, 0);
    // Must come before the states are set below, because the check for single voxels reads the
    // neighbours' states and has to see what the jobs saw.
    checkSingleVoxels(layer, joined, givingWay);
    setAll(gather(NONE, 1), INNER_VOID);
    setAll(joined, WRAP);
    // May still change the lists of voxels that give way, so it has to run before these are set to
    // outer void.
    onBlocks(givingWay, updateToOuterVoidList);
    setAll(givingWay, OUTER_VOID);
    // Runs once the grid has its new states. The voxels it leaves in list 0 become the blocked
    // voxels.
    onBlocks(joined, prepareBlockingVoxelsForNonConvexRetraction);
    m_globalWorkingSets[BLOCKED_VOXELS] = gather(NONE, 0);
  }

  void fillCorners() { retractNonConvexWrap(); }
  void fillCornersByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP), some;
    onBlocks(wrap, collectRetractNonConvexWrapCandidates);
    VoxelLists found = sorted(gather(0, NONE));
    for (auto const& [key, voxels] : wrap) {
      for (short const voxel : voxels) {
        if (!isChecked(voxel)) continue;
        // Asks again for single voxels and collects the answers in `some`. This happens before the
        // found voxels join the wrap, which would change the answers.
        bool const isAny = isRealVolume()
                               ? collectRetractNonConvexWrapCandidates3D(at(key, voxel), some)
                               : collectRetractNonConvexWrapCandidates2D(at(key, voxel), some);
        // Compares in one direction: if a single voxel finds something, its block must have
        // reported a result. The reverse can't be asked, as few voxels are tested.
        EXPECT_LE(isAny, blockThreadData(key)->result);
      }
    }
    expectContained(some, found);
    setAll(found, WRAP);
    removeByBlock(false);
  }

  void removeAtOuterVoid() { removeWrapVoxelsAtVoid(true); }
  void removeAtOuterVoidByBlock() { removeByBlock(true); }

  void thinOut() { makeSkinnyWrap(false); }
  void thinOutByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    // Each job runs on all blocks before the next one starts, since a job may look at voxels of
    // neighbouring blocks. The order matters: both calls of setWrapVoxelsToVoid() act on the locks
    // set just before, and the list of the wrap is rebuilt at the end.
    onBlocks(wrap, lockWrapVoxelAtGeometryOrInnerVoid);
    onBlocks(wrap, [](auto* record, auto*) { setWrapVoxelsToVoid(record); });
    onBlocks(wrap, [](auto* record, auto*) { lockWrapVoxelsToOuterVoid(record); });
    onBlocks(wrap, [](auto* record, auto*) { setWrapVoxelsToVoid(record); });
    onBlocks(wrap, [](auto* record, auto* list) { setFinalWrapVoxels(record, list, false); });
    expectWrap(wrap);
    removeByBlock(false);
  }

  void erode() { OpenWrap::erodeLayer(m_wrapVoxels); }
  void erodeByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    VoxelLists back;
    // Repeats until a round removes nothing. The voxels that had to be kept are back in the wrap
    // by then and are tried again in the next round.
    while (erodeRound(wrap, nullptr, back)) {
    }
    expectWrap(wrap);
  }

  void penetrate() { m_numChanged = penetrateWrap(); }
  void penetrateByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, preparePenetration);
    // Voxels that a job found in other blocks have to reach the records of those blocks before the
    // next job reads list 1.
    handOver(0, 1, wrap);
    onBlocks(wrap, [](auto* record, auto*) { penetrationKeepWrapAtOuterVoid(record); });
    onBlocks(wrap, applyPenetration);
    // After applyPenetration(), the first entry of list 1 is a number of changes and not a voxel.
    // The sum over the blocks must equal the result of penetrateWrap().
    for (auto const& [key, counts] : gather(NONE, 1)) m_numChanged += counts.at(0);
    expectWrap(wrap);
  }

  void retract() {
    lockSome();
    m_numChanged = retractPenetration();
  }
  void retractByBlock() {
    lockSome();
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, prepareRectractPenetration);
    handOver(1, 1, wrap);
    onBlocks(wrap, retractPenetrationApply);
    // Becomes 1 if some block has reported a change and 0 otherwise, so the comparison is about
    // whether something changed and not about how much.
    m_numChanged = !gather(NONE, 1).empty();
    expectWrap(wrap);
  }

  void fillGaps() { blockGaps(); }
  void fillGapsByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, prepareBlockGaps);
    // Neighbouring blocks can find the same voxel, so duplicates are removed before the set is
    // stored and compared.
    m_globalWorkingSets[BLOCKED_VOXELS] = sorted(gather(0, 0));
    setAll(m_globalWorkingSets[BLOCKED_VOXELS], GEOMETRY);
  }

  void erodeLayer() {
    m_globalWorkingSets[BLOCKED_VOXELS] = halfOfWrap();
    OpenWrap::erodeLayer(m_globalWorkingSets[BLOCKED_VOXELS]);
  }
  void erodeLayerByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP), layer = halfOfWrap();
    for (bool goesOn = true; goesOn;) {
      VoxelLists back;
      bool const eroded = erodeRound(wrap, &layer, back);
      // Unlike the erosion of the whole wrap, this one also stops when a round has kept no voxel,
      // since nothing is left to try again.
      goesOn = eroded && !back.empty();
    }
    m_globalWorkingSets[BLOCKED_VOXELS] = layer;
    expectWrap(wrap);
  }

  using OpenWrap::BLOCKED_VOXELS;
  using OpenWrap::m_blockingGapSizeForPenetrationWithRetraction;
  using OpenWrap::m_retractedBlockKeys;
  using OpenWrap::m_useErosion;
  // Stays 0 for steps that report no number, so that the comparison holds for them too.
  unsigned long long m_numChanged = 0;

  // Brings lists into a form that can be compared, since their order depends on which job ended
  // first. Sorting has to come first, because std::unique removes just adjacent duplicates.
  static VoxelLists sorted(VoxelLists lists) {
    for (auto& [key, voxels] : lists) {
      std::sort(voxels.begin(), voxels.end());
      voxels.erase(std::unique(voxels.begin(), voxels.end()), voxels.end());
    }
    compactifyLayer(lists);
    return lists;
  }

 private:
  // Turns a block's key and an address inside that block into a position in the grid. The 32768
  // addresses of a block, 0 to 32767, just fit into a short.
  static Vec3<int> at(long long key, short address) {
    Vec3<int> voxel = voxelBlockOffset(key);
    addBlockVoxel(voxel, address);
    return voxel;
  }

  // Runs the job once for each listed block and waits for all of them. The record is looked up by
  // the calling thread, and each job gets its own record and list. The jobs hold references to
  // `job` and `lists`, so the wait must stay, and a job must not add blocks to `lists`.
  template <typename Job>
  void onBlocks(VoxelLists& lists, Job const& job) {
    for (auto& [key, list] : lists) {
      threadPool()->schedule(
          [&job, record = blockThreadData(key), &list = list] { job(record, &list); });
    }
    threadPool()->wait();
  }

  static void addAll(VoxelLists& lists, VoxelLists const& others) {
    for (auto const& [key, voxels] : others) {
      lists[key].insert(lists[key].end(), voxels.begin(), voxels.end());
    }
  }

  static constexpr int NONE = -1;

  /// Takes the voxels out of one working set and one voxel list of every block, and returns them.
  /// `set` and `list` are the indices of the two; with NONE, the set or the list is left out.
  VoxelLists gather(int set, int list) {
    VoxelLists all;
    for (auto const& [key, record] : m_blockThreadData) {
      // Empties the list while taking it, so that the next call returns just what later jobs have
      // found.
      if (list >= 0) addAll(all, {{key, std::exchange(record->voxelLists[list], {})}});
      // Moves the sets of this record into the shared ones, from which the wanted set is taken
      // after the loop.
      if (set >= 0) transferGlobalWorkingSets(record.get());
    }
    if (set >= 0) addAll(all, std::exchange(m_globalWorkingSets[set], {}));
    compactifyLayer(all);
    return all;
  }

  /// Adds the voxels that jobs have found in other blocks to the lists of those blocks.
  void handOver(int set, int list, VoxelLists& blocks) {
    for (auto& [key, voxels] : gather(set, NONE)) {
      // Adds an entry for a block that had none, so that the next onBlocks() starts a job there as
      // well. Without it, the voxels handed over would stay unread.
      blocks[key];
      std::vector<short>& all = blockThreadData(key)->voxelLists[list];
      all.insert(all.end(), voxels.begin(), voxels.end());
    }
  }

  void setAll(VoxelLists const& lists, State state) {
    VoxelSet set;
    for (auto const& [key, voxels] : lists) {
      for (short const voxel : voxels) set.push_back(at(key, voxel));
    }
    setStateOfVoxelSet(set, state);
  }

  /// Selects a few voxels for tests of single voxels, because testing all would take too long.
  static bool isChecked(short voxel) { return voxel % 64 == 7; }

  static void expectContained(VoxelLists const& some, VoxelLists const& all) {
    for (auto const& [key, voxels] : sorted(some)) {
      // `all` must be sorted, as std::includes needs it. A block that is missing there makes at()
      // throw, which fails the test too.
      std::vector<short> const& others = all.at(key);
      EXPECT_TRUE(std::includes(others.begin(), others.end(), voxels.begin(), voxels.end()));
    }
  }

  void expectWrap(VoxelLists const& wrap) { EXPECT_EQ(sorted(wrap), voxelsOfState(WRAP)); }

  /// Does one round of erosion. Voxels that must be kept are returned to the wrap and listed in
  /// `back`. Returns false when no voxel was removed.
  bool erodeRound(VoxelLists& wrap, VoxelLists* layer, VoxelLists& back) {
    // Shared by the jobs of all blocks, because a job can decide that a voxel of another block
    // must be kept. Its entries can be read once onBlocks() has returned.
    KeptVoxels kept;
    onBlocks(wrap, [&](auto* record, auto* list) {
      // Without a layer the whole wrap may erode. With one, at() needs an entry for each block of
      // the wrap, which halfOfWrap() provides even where its list is empty.
      prepareErodeLayer(record, list, layer ? &layer->at(record->key) : nullptr, &kept);
    });
    VoxelLists gone;
    back.clear();
    for (auto const& [key, voxels] : gather(NONE, 0)) {
      for (short const voxel : voxels) {
        (kept[key].contains(voxel) ? back : gone)[key].push_back(voxel);
      }
    }
    // The jobs have taken the candidates out of the lists of the wrap, so the kept ones must be
    // put back. Their state isn't touched; just the others become outer void.
    addAll(wrap, back);
    setAll(gone, OUTER_VOID);
    return !gone.empty();
  }

  VoxelLists halfOfWrap() const {
    VoxelLists half = voxelsOfState(WRAP);
    for (auto& [key, voxels] : half) {
      // Keeps addresses with bit 2 clear: 0 to 3 stay, 4 to 7 go, 8 to 11 stay.
      std::erase_if(voxels, [](short voxel) { return voxel >> 2 & 1; });
    }
    return half;
  }

  void removeByBlock(bool atOuterVoid) {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, [=](auto* record, auto* list) {
      prepareRemoveWrapVoxelAtVoid(record, list, atOuterVoid);
    });
    // The states change before the last job, which then brings the lists of the wrap in line with
    // them.
    setAll(gather(NONE, 1), atOuterVoid ? OUTER_VOID : INNER_VOID);
    onBlocks(wrap, [](auto* record, auto* list) { setFinalWrapVoxels(record, list, true); });
    expectWrap(wrap);
  }

  /// Stores most of the geometry as if it were the last layer of a dilation, and returns it.
  VoxelLists packLayer() {
    VoxelLists layer = voxelsOfState(GEOMETRY);
    for (auto& [key, voxels] : layer) {
      // Leaves out the addresses 0, 7, 14 and so on, so that the layer also borders on geometry
      // that doesn't belong to it.
      std::erase_if(voxels, [](short voxel) { return voxel % 7 == 0; });
    }
    compressLayer(m_compressedLayers.emplace_back(), layer, false);
    return layer;
  }

  // Repeats the decision of the contraction for single voxels, with the function for neighbours in
  // the grid or the one for neighbours in the same block, and compares the outcome with what the
  // jobs found.
  void checkSingleVoxels(VoxelLists const& layer, VoxelLists const& joined,
                         VoxelLists const& givingWay) {
    VoxelLists joinedSingly, givingWaySingly, checked = joined;
    for (auto& [key, voxels] : checked) std::erase_if(voxels, std::not_fn(isChecked));
    for (auto const& [key, voxels] : layer) {
      for (short const address : voxels) {
        if (!isChecked(address)) continue;
        Vec3<int> const voxel = at(key, address);
        std::array<long long, 6> neighbors{};
        std::array<long long, 4> flat;
        getFaceNeighbors(neighbors, voxel);
        getFaceNeighbors2D(flat, voxel);
        // A flat grid has four neighbours, which replace the first four entries. The loops below
        // then stop at 4.
        if (!isRealVolume()) std::copy(flat.begin(), flat.end(), neighbors.begin());
        int mask = 0;
        for (int i = 0; i < (isRealVolume() ? 6 : 4); ++i)
          mask |= (state(neighbors[i]) == WRAP) << i;
        bool joins = false;
        // A voxel on the boundary of its block has neighbours in other blocks and needs grid
        // addresses. For the others, addresses within the block are enough, and the block index
        // can be ignored.
        if (InBlockPositions::isOnBoundary(address, isRealVolume() ? 3 : 2)) {
          joins = prepareCompressedLayerToWrapNeighborCheckGrid(neighbors.data(), mask,
                                                                givingWaySingly);
        } else {
          std::array<short, 6> inBlock{};
          long long unused;
          for (int i = 0; i < (isRealVolume() ? 6 : 4); ++i) {
            inBlock[i] = blockVoxelAddressAndBlockIndex(unused, neighbors[i]);
          }
          joins = prepareCompressedLayerToWrapNeighborCheckBlock(inBlock.data(), key, mask,
                                                                 givingWaySingly[key]);
        }
        if (joins) joinedSingly[key].push_back(address);
      }
    }
    EXPECT_EQ(sorted(checked), sorted(joinedSingly));
    // Only containment can be asked here: a voxel may give way because of a neighbour that wasn't
    // checked. Whether a voxel joins depends on itself, so the sets above must be equal.
    expectContained(givingWaySingly, sorted(givingWay));
  }

  void lockSome() {
    m_lockedWrapVoxels = voxelsOfState(WRAP);
    for (auto& [key, voxels] : m_lockedWrapVoxels) {
      // Locks the addresses divisible by 3, so that the retraction meets both locked and free
      // voxels.
      std::erase_if(voxels, [](short voxel) { return voxel % 3 != 0; });
    }
  }
};

struct Step {
  char const* name;
  void (HostWrap::*whole)();
  void (HostWrap::*byBlock)();
  bool erodes = false;
};

TEST(StepsByBlock, ChangeTheSameVoxelsAsTheRun) {
  Step const steps[] = {
      {"dilation", &HostWrap::dilate, &HostWrap::dilateByBlock},
      {"dilation of the wrap", &HostWrap::dilateWrap, &HostWrap::dilateWrapByBlock},
      {"flood", &HostWrap::flood, &HostWrap::floodByBlock},
      {"outer wrap", &HostWrap::dropInnerWrap, &HostWrap::dropInnerWrapByBlock},
      {"contraction", &HostWrap::contract, &HostWrap::contractByBlock},
      {"corners", &HostWrap::fillCorners, &HostWrap::fillCornersByBlock},
      {"removal", &HostWrap::removeAtOuterVoid, &HostWrap::removeAtOuterVoidByBlock},
      {"thinning", &HostWrap::thinOut, &HostWrap::thinOutByBlock},
      {"erosion", &HostWrap::erode, &HostWrap::erodeByBlock},
      {"erosion of a layer", &HostWrap::erodeLayer, &HostWrap::erodeLayerByBlock},
      {"penetration", &HostWrap::penetrate, &HostWrap::penetrateByBlock},
      {"penetration with erosion", &HostWrap::penetrate, &HostWrap::penetrateByBlock, true},
      {"retraction", &HostWrap::retract, &HostWrap::retractByBlock},
      {"gaps", &HostWrap::fillGaps, &HostWrap::fillGapsByBlock},
  };
  for (Step const& step : steps) {
    for (bool const isFlat : {false, true}) {
      for (int const level : {1, 3}) {
        SCOPED_TRACE(std::string(step.name) + (isFlat ? ", flat" : "") + ", level " +
                     char('0' + level));
        // The numbers of threads differ on purpose: the result must not depend on how the jobs are
        // spread.
        HostWrap whole(2, nullptr), byBlock(3, nullptr);
        for (HostWrap* const wrap : {&whole, &byBlock}) {
          ASSERT_TRUE(wrap->initialize({{}, {70, 40, isFlat ? 1.f : 20.f}}, {}, isFlat));
          // The same number for both wraps gives them the same voxels to start from.
          fillWithVoids(*wrap, 7);
          wrap->m_useErosion = step.erodes;
          wrap->m_blockingGapSizeForPenetrationWithRetraction = 3;
          wrap->setCompressionLevel(level);
          // Comes after the filling, which uses the blocks. From here on, the steps have to cope
          // with packed blocks.
          if (level > 1) wrap->releaseBlocks();
        }
        DenseWrap const before(whole);
        (whole.*step.whole)();
        (byBlock.*step.byBlock)();
        DenseWrap const after(whole);
        // Two steps that do nothing would agree as well, so the step must have changed something.
        EXPECT_GT(after.numDifferences(before), 0u);
        EXPECT_EQ(after.numDifferences(DenseWrap(byBlock)), 0u);
        EXPECT_EQ(whole.m_numChanged, byBlock.m_numChanged);
        EXPECT_EQ(HostWrap::sorted(whole.m_globalWorkingSets[HostWrap::BLOCKED_VOXELS]),
                  HostWrap::sorted(byBlock.m_globalWorkingSets[HostWrap::BLOCKED_VOXELS]));
      }
    }
  }
}

TEST(Steps, ChangeOnlyTheListedBlocks) {
  for (auto const step :
       {&HostWrap::penetrate, &HostWrap::removeAtOuterVoid, &HostWrap::fillGaps}) {
    HostWrap wrap(1, nullptr);
    ASSERT_TRUE(wrap.initialize({{}, {70, 40, 20}}, {}, false));
    fillWithVoids(wrap, 7);
    wrap.m_blockingGapSizeForPenetrationWithRetraction = 3;
    DenseWrap const before(wrap);
    long long const listed = HostWrap::voxelBlockIndexOfVoxelBlockPos(1, 0, 0);
    // Limits the steps to one block of the grid. Its neighbours contain similar voxels, so a step
    // that ignored the list would change them too.
    wrap.m_retractedBlockKeys = {listed};
    (wrap.*step)();
    auto const changed = before.voxelsWhere(
        [&](Vec3<int> const& voxel) { return !before.is(voxel, 1 << wrap.state(voxel, true)); });
    EXPECT_FALSE(changed.empty());
    for (Vec3<int> const& voxel : changed) {
      EXPECT_EQ(HostWrap::voxelBlockIndexOfVoxelPos(voxel), listed);
    }
  }
}

}  // namespace
}  // namespace pxg::geometry
