// Steps that a host makes of the jobs on single blocks, beside the same steps of a run.

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "shapekernel/shrinkwrap/layer_record.h"
#include "tests/shrinkwrap/dense_wrap.h"

namespace pxg::geometry {
namespace {

class HostWrap : public OpenWrap {
 public:
  using OpenWrap::OpenWrap;

  // Each step as the run takes it, and by blocks.

  void dilate() { doDilationStep(false); }
  void dilateByBlock() {
    VoxelLists front;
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
    setAll(gather(0, -1), WRAP);
  }

  void flood() { makeCleanVoid(); }
  void floodByBlock() {
    constexpr unsigned char KEPT = 1 << OUTER_VOID | 1 << GEOMETRY | 1 << WRAP;
    setStateOfBlocks(INNER_VOID, 1 << GEOMETRY | 1 << WRAP);
    VoxelLists front = {{0, {0}}};
    while (!front.empty()) {
      std::map<long long, VoxelLists> found;
      for (auto const& [key, seeds] : front) found[key];
      for (auto const& [key, seeds] : front) {
        threadPool()->schedule([this, &out = found[key], key = key, &seeds = seeds] {
          propagateBlockVoxelStates(out, key, seeds, OUTER_VOID, KEPT);
        });
      }
      threadPool()->wait();
      front.clear();
      for (auto const& [key, lists] : found) addAll(front, lists);
    }
  }

  void dropInnerWrap() { keepOuterWrap(); }
  void dropInnerWrapByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, prepareKeepOuterWrap);
    setAll(gather(-1, 1), INNER_VOID);
    expectWrap(wrap);
  }

  void contract() {
    packLayer();
    EXPECT_TRUE(addCompressedLayerToWrap());
  }
  void contractByBlock() {
    VoxelLists layer = packLayer();
    m_compressedLayers.clear();
    onBlocks(layer, prepareCompressedLayerToWrap);
    VoxelLists givingWay = gather(0, -1), joined = gather(-1, 0);
    checkSingleVoxels(layer, joined, givingWay);
    setAll(gather(-1, 1), INNER_VOID);
    setAll(joined, WRAP);
    onBlocks(givingWay, updateToOuterVoidList);
    setAll(givingWay, OUTER_VOID);
    onBlocks(joined, prepareBlockingVoxelsForNonConvexRetraction);
    m_globalWorkingSets[2] = gather(-1, 0);
  }

  void fillCorners() { retractNonConvexWrap(); }
  void fillCornersByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP), some;
    onBlocks(wrap, collectRetractNonConvexWrapCandidates);
    VoxelLists found = sorted(gather(0, -1));
    for (auto const& [key, voxels] : wrap) {
      for (short const voxel : voxels) {
        if (!isChecked(voxel)) continue;
        bool const isAny = isRealVolume()
                               ? collectRetractNonConvexWrapCandidates3D(at(key, voxel), some)
                               : collectRetractNonConvexWrapCandidates2D(at(key, voxel), some);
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
    while (erodeRound(wrap, nullptr, back)) {
    }
    expectWrap(wrap);
  }

  void penetrate() { m_numChanged = penetrateWrap(); }
  void penetrateByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, preparePenetration);
    handOver(0, 1, wrap);
    onBlocks(wrap, [](auto* record, auto*) { penetrationKeepWrapAtOuterVoid(record); });
    onBlocks(wrap, applyPenetration);
    for (auto const& [key, counts] : gather(-1, 1)) m_numChanged += counts.at(0);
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
    m_numChanged = !gather(-1, 1).empty();
    expectWrap(wrap);
  }

  void block() { blockGaps(); }
  void blockByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, prepareBlockGaps);
    m_globalWorkingSets[2] = sorted(gather(0, 0));
    setAll(m_globalWorkingSets[2], GEOMETRY);
  }

  void erodeLayer() {
    m_globalWorkingSets[2] = halfOfWrap();
    OpenWrap::erodeLayer(m_globalWorkingSets[2]);
  }
  void erodeLayerByBlock() {
    VoxelLists wrap = voxelsOfState(WRAP), layer = halfOfWrap();
    for (bool goesOn = true; goesOn;) {
      VoxelLists back;
      bool const eroded = erodeRound(wrap, &layer, back);
      goesOn = eroded && !back.empty();
    }
    m_globalWorkingSets[2] = layer;
    expectWrap(wrap);
  }

  void makeRandomFront(unsigned int percent) {
    std::mt19937 random(9);
    DenseWrap(*this).forEach([&](Vec3<int> const& voxel) {
      if (random() % 100 >= percent) return;
      long long key = 0;
      short const address = blockVoxelAddressAndBlockIndex(key, voxel);
      m_dilationFront[key].push_back(address);
      setState(voxel, GEOMETRY, 0);
    });
  }

  VoxelSets voxelSetsByBlock() {
    VoxelSets all;
    SmartAllocVector<long long> border;
    SmartAllocVector<VoxelBackRefItem> references;
    for (auto& [key, front] : m_dilationFront) {
      VoxelSets sets;
      getVoxelSetsPerBlock(blockThreadData(key), &sets, &front);
      for (auto& [id, set] : sets) {
        compressUSVoxelPosList(set, 1);
        uncompressUSVoxelPosList(set);
        auto const number = static_cast<long long>(all.size());
        for (Vec3<int> const& voxel : set) {
          if (!isOnBlockBoundary(voxel, m_dimension)) continue;
          border.push_back(voxelAddress(voxel));
          references.push_back({voxelAddress(voxel), number});
        }
        all.emplace(number, std::move(set));
      }
    }
    std::sort(references.begin(), references.end(),
              [](auto const& a, auto const& b) { return a.voxelAddress < b.voxelAddress; });
    mergeVoxelSets(border, all, references);
    for (auto const& [address, id] : references) {
      VoxelSet const& set = all.at(id);
      EXPECT_EQ(std::count(set.begin(), set.end(), voxelBlockPos(address)), 1);
    }
    return all;
  }

  using OpenWrap::compressLayer;
  using OpenWrap::compressUSVoxelPosList;
  using OpenWrap::deserialize;
  using OpenWrap::getVoxelSets;
  using OpenWrap::m_dilationFront;
  using OpenWrap::numVoidRegionsInNRing;
  using OpenWrap::serialize;
  using OpenWrap::uncompressLayer;
  using OpenWrap::uncompressUSVoxelPosList;
  using OpenWrap::voxelizeTriangle;
  using OpenWrap::VoxelSet;
  using OpenWrap::VoxelSets;

  using OpenWrap::m_blockingGapSizeForPenetrationWithRetraction;
  using OpenWrap::m_useErosion;
  unsigned long long m_numChanged = 0;

  static VoxelLists sorted(VoxelLists lists) {
    for (auto& [key, voxels] : lists) {
      std::sort(voxels.begin(), voxels.end());
      voxels.erase(std::unique(voxels.begin(), voxels.end()), voxels.end());
    }
    compactifyLayer(lists);
    return lists;
  }

 private:
  static Vec3<int> at(long long key, short address) {
    Vec3<int> voxel = voxelBlockOffset(key);
    addBlockVoxel(voxel, address);
    return voxel;
  }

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

  /// Takes a working set and a list of all records; -1 for none.
  VoxelLists gather(int set, int list) {
    VoxelLists all;
    for (auto const& [key, record] : m_blockThreadData) {
      if (list >= 0) addAll(all, {{key, std::exchange(record->voxelLists[list], {})}});
      if (set >= 0) transferGlobalWorkingSets(record.get());
    }
    if (set >= 0) addAll(all, std::exchange(m_globalWorkingSets[set], {}));
    compactifyLayer(all);
    return all;
  }

  /// What jobs have found for other blocks joins the lists of these.
  void handOver(int set, int list, VoxelLists& blocks) {
    for (auto& [key, voxels] : gather(set, -1)) {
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

  /// Single voxels take their time.
  static bool isChecked(short voxel) { return voxel % 64 == 7; }

  static void expectContained(VoxelLists const& some, VoxelLists const& all) {
    for (auto const& [key, voxels] : sorted(some)) {
      std::vector<short> const& others = all.at(key);
      EXPECT_TRUE(std::includes(others.begin(), others.end(), voxels.begin(), voxels.end()));
    }
  }

  void expectWrap(VoxelLists const& wrap) { EXPECT_EQ(sorted(wrap), voxelsOfState(WRAP)); }

  /// What is kept goes back to the wrap, and is told.
  bool erodeRound(VoxelLists& wrap, VoxelLists* layer, VoxelLists& back) {
    KeptVoxels kept;
    onBlocks(wrap, [&](auto* record, auto* list) {
      prepareErodeLayer(record, list, layer ? &layer->at(record->key) : nullptr, &kept);
    });
    VoxelLists gone;
    back.clear();
    for (auto const& [key, voxels] : gather(-1, 0)) {
      for (short const voxel : voxels) {
        (kept[key].contains(voxel) ? back : gone)[key].push_back(voxel);
      }
    }
    addAll(wrap, back);
    setAll(gone, OUTER_VOID);
    return !gone.empty();
  }

  VoxelLists halfOfWrap() const {
    VoxelLists half = voxelsOfState(WRAP);
    for (auto& [key, voxels] : half) {
      std::erase_if(voxels, [](short voxel) { return voxel >> 2 & 1; });
    }
    return half;
  }

  void removeByBlock(bool atOuterVoid) {
    VoxelLists wrap = voxelsOfState(WRAP);
    onBlocks(wrap, [=](auto* record, auto* list) {
      prepareRemoveWrapVoxelAtVoid(record, list, atOuterVoid);
    });
    setAll(gather(-1, 1), atOuterVoid ? OUTER_VOID : INNER_VOID);
    onBlocks(wrap, [](auto* record, auto* list) { setFinalWrapVoxels(record, list, true); });
    expectWrap(wrap);
  }

  /// Most of the geometry as the last layer of a dilation.
  VoxelLists packLayer() {
    VoxelLists layer = voxelsOfState(GEOMETRY);
    for (auto& [key, voxels] : layer) {
      std::erase_if(voxels, [](short voxel) { return voxel % 7 == 0; });
    }
    compressLayer(m_compressedLayers.emplace_back(), layer, false);
    return layer;
  }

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
        if (!isRealVolume()) std::copy(flat.begin(), flat.end(), neighbors.begin());
        int mask = 0;
        for (int i = 0; i < (isRealVolume() ? 6 : 4); ++i)
          mask |= (state(neighbors[i]) == WRAP) << i;
        bool joins = false;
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
    expectContained(givingWaySingly, sorted(givingWay));
  }

  void lockSome() {
    m_lockedWrapVoxels = voxelsOfState(WRAP);
    for (auto& [key, voxels] : m_lockedWrapVoxels) {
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
      {"gaps", &HostWrap::block, &HostWrap::blockByBlock},
  };
  for (Step const& step : steps) {
    for (bool const isFlat : {false, true}) {
      for (int const level : {1, 3}) {
        SCOPED_TRACE(std::string(step.name) + (isFlat ? ", flat" : "") + ", level " +
                     char('0' + level));
        HostWrap whole(2, nullptr), byBlock(3, nullptr);
        for (HostWrap* const wrap : {&whole, &byBlock}) {
          ASSERT_TRUE(wrap->initialize({{}, {70, 40, isFlat ? 1.f : 20.f}}, {}, isFlat));
          fillWithVoids(*wrap, 7);
          wrap->m_useErosion = step.erodes;
          wrap->m_blockingGapSizeForPenetrationWithRetraction = 3;
          wrap->setCompressionLevel(level);
          if (level > 1) wrap->releaseBlocks();
        }
        DenseWrap const before(whole);
        (whole.*step.whole)();
        (byBlock.*step.byBlock)();
        DenseWrap const after(whole);
        EXPECT_GT(after.numDifferences(before), 0u);
        EXPECT_EQ(after.numDifferences(DenseWrap(byBlock)), 0u);
        EXPECT_EQ(whole.m_numChanged, byBlock.m_numChanged);
        EXPECT_EQ(HostWrap::sorted(whole.m_globalWorkingSets[2]),
                  HostWrap::sorted(byBlock.m_globalWorkingSets[2]));
      }
    }
  }
}

/// The sets as sorted lists, in the order of their first voxels.
std::set<std::vector<long long>> contents(HostWrap::VoxelSets const& sets) {
  std::set<std::vector<long long>> all;
  for (auto const& [id, set] : sets) {
    std::vector<long long> voxels;
    for (Vec3<int> const& voxel : set) voxels.push_back(HostWrap::voxelAddress(voxel));
    std::sort(voxels.begin(), voxels.end());
    EXPECT_FALSE(voxels.empty());
    all.insert(std::move(voxels));
  }
  return all;
}

TEST(VoxelSets, AreThePiecesOfTheLastLayerFoundAtOnceOrByBlock) {
  for (bool const isFlat : {false, true}) {
    HostWrap whole(2, nullptr), byBlock(1, nullptr);
    for (HostWrap* const wrap : {&whole, &byBlock}) {
      ASSERT_TRUE(wrap->initialize({{}, {70, 40, isFlat ? 1.f : 40.f}}, {}, isFlat));
      wrap->makeRandomFront(isFlat ? 30 : 6);
    }
    DenseWrap dense(whole);
    std::set<std::vector<long long>> expected;
    for (Vec3<int> const& first : dense.voxels(DenseWrap::GEOMETRY)) {
      std::vector<long long> piece;
      for (DenseWrap::Voxels next = {first}; !next.empty();) {
        Vec3<int> const voxel = next.back();
        next.pop_back();
        if (!dense.is(voxel, DenseWrap::GEOMETRY)) continue;
        dense.set({voxel}, 3);
        piece.push_back(HostWrap::voxelAddress(voxel));
        dense.anyNeighbor(voxel, false, [&](auto const& q) { return next.push_back(q), false; });
      }
      std::sort(piece.begin(), piece.end());
      if (!piece.empty()) expected.insert(piece);
    }

    HostWrap::VoxelSets sets;
    whole.getVoxelSets(sets);
    EXPECT_GT(expected.size(), 50u);
    EXPECT_EQ(contents(sets), expected);
    EXPECT_EQ(dense.numDifferences(DenseWrap(whole)), 0u);
    EXPECT_EQ(contents(byBlock.voxelSetsByBlock()), expected);
    whole.makeRandomFront(0);
    whole.getVoxelSets(sets);
    EXPECT_TRUE(sets.empty());
  }
}

TEST(VoidRegions, AreCountedAroundSingleVoxels) {
  struct Arguments {
    unsigned char stopStates;
    bool innerVoidIsVoid;
    int ringSize;
  };
  for (bool const isFlat : {false, true}) {
    HostWrap wrap(1, nullptr);
    ASSERT_TRUE(wrap.initialize({{}, {70, 40, isFlat ? 1.f : 20.f}}, {}, isFlat));
    fillWithVoids(wrap, 3);
    DenseWrap const dense(wrap);
    for (auto const& [stopStates, innerVoidIsVoid, ringSize] :
         {Arguments{4, false, 2}, {6, false, 1}, {4, true, 2}, {0, false, 3}, {0, true, 0}}) {
      int const stopping = stopStates | (stopStates && !innerVoidIsVoid ? DenseWrap::INNER : 0);
      int const voids = DenseWrap::OUTER | (innerVoidIsVoid ? DenseWrap::INNER : 0);
      int numChecked = 0, numSeparate = 0;
      dense.forEach([&](Vec3<int> const& voxel) {
        if (++numChecked % (isFlat ? 3 : 43) != 0) return;
        int const expected = dense.numVoids(voxel, voids, stopping, ringSize >= 2);
        numSeparate += expected > 1;
        EXPECT_EQ(wrap.numVoidRegionsInNRing(voxel, stopStates, innerVoidIsVoid, ringSize),
                  expected);
        long long key = 0;
        Vec3<short> inBlock;
        HostWrap::voxelBlockPosOfVoxelPos(inBlock, voxel);
        HostWrap::blockVoxelAddressAndBlockIndex(key, voxel);
        if (InBlockPositions::isOnBoundary(inBlock, isFlat ? 2 : 3, ringSize < 2 ? 1 : 2)) return;
        auto const& block = static_cast<VoxelBlock4States const&>(wrap.voxelBlock(key));
        EXPECT_EQ(HostWrap::numVoidRegionsInNRing(inBlock, block, stopStates, innerVoidIsVoid,
                                                  !isFlat, ringSize),
                  expected);
      });
      EXPECT_GT(numSeparate, 5);
    }
  }
}

TEST(Triangles, AreMarkedByManyThreadsWithAMutexForEachBlock) {
  HostWrap whole(1, nullptr), singly(4, nullptr);
  Soup const soup = randomSoup(8, 300, 60, 25);
  for (HostWrap* const wrap : {&whole, &singly}) {
    wrap->addSTLTriangles(soup, true, 0);
    ASSERT_TRUE(wrap->initialize(wrap->m_inputBox, {}, false));
  }
  whole.voxelizeGeometry();

  std::map<long long, std::mutex> mutexes;
  std::unordered_map<long long, std::mutex*> blockMutexes;
  for (auto it = singly.voxelBlockStart(); it != singly.voxelBlockEnd(); ++it) {
    blockMutexes[it->first] = &mutexes[it->first];
  }
  for (auto const& triangle : soup) {
    singly.threadPool()->schedule([&] { singly.voxelizeTriangle(triangle, &blockMutexes); });
  }
  singly.threadPool()->wait();
  EXPECT_EQ(DenseWrap(whole).numDifferences(DenseWrap(singly)), 0u);
}

TEST(PackedLists, AreStoredLikePlainOnes) {
  HostWrap wrap(1, nullptr);
  ASSERT_TRUE(wrap.initialize({{}, {70, 40, 20}}, {}, false));
  wrap.makeRandomFront(20);
  VoxelLists const plain = wrap.m_dilationFront;
  VoxelLists packed = plain;
  for (auto& [key, voxels] : packed) ASSERT_TRUE(HostWrap::compressBlockVoxelList(voxels, true));

  std::stringstream stream;
  unsigned int crc = 0, readCrc = 0;
  std::unordered_set<short> const set = {5, 32767, 0}, empty;
  EXPECT_TRUE(HostWrap::serialize(crc, stream, packed, &wrap, true));
  EXPECT_TRUE(HostWrap::serialize(crc, stream, set));
  EXPECT_TRUE(HostWrap::serialize(crc, stream, empty));
  VoxelLists lists, fromLayer;
  std::unordered_set<short> readSet, readEmpty = {1};
  EXPECT_TRUE(HostWrap::deserialize(readCrc, stream, lists, &wrap));
  EXPECT_TRUE(HostWrap::deserialize(readCrc, stream, readSet));
  EXPECT_TRUE(HostWrap::deserialize(readCrc, stream, readEmpty));
  EXPECT_EQ(lists, plain);
  EXPECT_EQ(readSet, set);
  EXPECT_EQ(readEmpty, empty);
  EXPECT_EQ(crc, readCrc);

  LayerRecord record;
  wrap.compressLayer(record, packed, true);
  EXPECT_TRUE(wrap.uncompressLayer(fromLayer, record));
  EXPECT_EQ(fromLayer, plain);
}

TEST(PackedLists, HoldVoxelsOfLongGrids) {
  HostWrap::VoxelSet set = {{1900000, 5, 2}, {70000, 5, 2}, {3, 2000000, 1}, {9, 9, 1}};
  HostWrap::compressUSVoxelPosList(set, 3);
  HostWrap::uncompressUSVoxelPosList(set);
  EXPECT_EQ(set, (HostWrap::VoxelSet{{9, 9, 1}, {3, 2000000, 1}, {70000, 5, 2}, {1900000, 5, 2}}));
}

}  // namespace
}  // namespace pxg::geometry
