// The stages of a run, and how a cancelled run continues.
//
// The object stores the number of the last finished stage and, for some stages, the number of
// remaining steps. Both are also stored in containers. A run that was cancelled and continued
// therefore gives the same result as one without interruption.

#include <algorithm>
#include <cmath>

#include "shapekernel/foundation/platform.h"
#include "shapekernel/foundation/progress_reporter.h"
#include "shapekernel/foundation/timer.h"
#include "shapekernel/shrinkwrap/domain_blocks.h"
#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/voxel_rules.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

/// Returns the voxel that contains a point, given in units of a voxel. Returns (-1, -1, -1), which
/// is outside every domain, when the coordinates are too large or not numbers.
Vec3<int> voxelAt(Vec3<float> const& point) {
  Vec3<int> voxel;
  for (int i = 0; i < 3; ++i) {
    if (!(std::abs(point[i]) < 2147483648.f)) return {-1, -1, -1};
    voxel[i] = static_cast<int>(point[i]);
  }
  return voxel;
}

void sortAndUnify(VoxelLists& lists) {
  for (auto& [key, voxels] : lists) {
    std::sort(voxels.begin(), voxels.end());
    voxels.erase(std::unique(voxels.begin(), voxels.end()), voxels.end());
  }
}

}  // namespace

int VoxelShrinkWrap::run(VoxelShrinkWrapConfig const& config) {
  return initialize(m_inputBox, config, false) ? continueRun() : FAILED;
}

int VoxelShrinkWrap::run2D(VoxelShrinkWrapConfig const& config) {
  return initialize(m_inputBox, config, true) ? continueRun() : FAILED;
}

int VoxelShrinkWrap::continueRun() {
  if (m_passState == FINISHED) return m_hasFailed ? FAILED : 0;
  if (m_passState == 0) return FAILED;
  if (m_voxelBlocks.empty()) {
    // The object has been cleared, so there is nothing to wrap.
    m_passState = FINISHED;
    return 0;
  }
  Timer const timer;
  m_threadPool->reset();
  // New blocks are pinned. Releases them, so that they are packed while nobody uses them.
  if (m_compressionLevel > 1) {
    for (auto const& [key, block] : m_voxelBlocks) block->removeBlockUsage();
  }
  setupProgressReporter();

  int result = 0;
  if (!m_seedPoints.empty() && m_passState < FINAL_PASS) {
    result = doFirstPass();
    if (result != 0) return result;
    tell(1, "time for 1. pass of voxel-shrink-wrap: %1 s", timer.current());
    prepareFinalPass();
  }
  result = doShrinkWrapPass(m_releaseInputTriangles);
  if (result == CANCELLED || result == UNREADABLE) return result == CANCELLED ? result : FAILED;

  setStates(m_keepAsGeometryVoxels, GEOMETRY);
  // The wrap of the first pass has served as geometry to close the space around the seed points. It
  // lies behind the final wrap, so it becomes inner void like everything that the seed points can't
  // reach.
  setStates(m_temporaryGeometryVoxels, INNER_VOID);
  m_temporaryGeometryVoxels.clear();
  m_seedPoints.clear();
  unpackBlocks();
  m_passState = FINISHED;
  m_hasFailed = result != 0;
  m_compressionLevel = 1;
  ThreadPoolBase::resetThreadLocalStorage(m_threadPool.get());
  if (m_progressReporter) {
    m_progressReporter->setStep(static_cast<unsigned int>(m_numProgressSteps) - 1);
  }
  tell(1, "time for complete voxel-shrink-wrap: %1 s", timer.current());
  return result;
}

/// Pins all blocks permanently, so that the results can be read without pinning.
void VoxelShrinkWrap::unpackBlocks() {
  std::vector<VoxelBlock*> blocks;
  blocks.reserve(m_voxelBlocks.size());
  for (auto const& [key, block] : m_voxelBlocks) blocks.push_back(block);
  runAll(*m_threadPool, blocks.size(), 64,
         [&](std::size_t i) { blocks[i]->addBlockUsageIfNeeded(m_4statesLayer); });
}

/// Runs the first of two passes, which wraps the input from outside. It uses as many steps as are
/// needed to close all openings, so that only the voids inside remain.
int VoxelShrinkWrap::doFirstPass() {
  if (getShrinkWrapPassState() == SET_UP) {
    m_ignoreTriangleFeatures = true;
    m_numDilations = m_numContractions = m_numFirstPassSteps;
    m_penetrationDepthWithRetraction = m_finalPenetrationDepth = 0;
    if (m_doubleFirstPassVoxelSize) {
      m_actualVoxelSize *= 2;
      m_numDilations = m_numContractions = m_numFirstPassSteps / 2;
    }
  }
  int const result = doShrinkWrapPass(false);
  return result == UNREADABLE ? FAILED : result;
}

/// Sets up the second pass. The wrap of the first pass becomes geometry, which closes the space
/// around the seed points.
void VoxelShrinkWrap::prepareFinalPass() {
  int const scale = m_doubleFirstPassVoxelSize ? 2 : 1;
  m_actualVoxelSize /= static_cast<float>(scale);
  m_seedVoxels.clear();
  for (Vec3<float> const& seed : m_seedPoints) {
    m_seedVoxels.push_back(voxelAt((seed - m_gridOrigin) / m_actualVoxelSize));
  }
  m_numDilations = m_configuredNumDilations;
  m_numContractions = m_configuredNumContractions;
  m_penetrationDepthWithRetraction = m_configuredPenetrationDepthWithRetraction;
  m_finalPenetrationDepth = m_configuredFinalPenetrationDepth;
  m_ignoreTriangleFeatures = m_savedIgnoreTriangleFeatures;

  for (auto const& [key, block] : m_voxelBlocks) stateField(*block).makeHomogeneous(OUTER_VOID);
  for (auto const& [key, voxels] : m_wrapVoxels) {
    for (short const address : voxels) {
      Vec3<int> coarse = voxelBlockOffset(key);
      addBlockVoxel(coarse, address);
      for (int i = 0; i < scale * scale * scale; ++i) {
        Vec3<int> const voxel = coarse * scale + Vec3<int>(i & 1, i >> 1 & 1, i >> 2);
        if (!contains(voxel)) continue;
        long long fineKey = 0;
        short const fineAddress = blockVoxelAddressAndBlockIndex(fineKey, voxel);
        m_temporaryGeometryVoxels[fineKey].push_back(fineAddress);
      }
    }
  }
  m_wrapVoxels.clear();
  setStates(m_temporaryGeometryVoxels, GEOMETRY);
  m_passState = FINAL_PASS;
}

int VoxelShrinkWrap::doShrinkWrapPass(bool releaseTriangles) {
  int const numKept = std::max(m_numDilations - m_numContractions, 0);
  bool const isFirstOfTwo = !m_seedPoints.empty() && m_passState < FINAL_PASS;
  m_wrapVoxels.clear();
  tell(1, "# dilation steps: %1", m_numDilations + 1);
  tell(1, "# contraction steps: %1", m_numContractions);
  tell(1, "=> # dilations to keep: %1", numKept);
  tell(1, "# penetration steps: %1 %2", m_penetrationDepthWithRetraction, m_finalPenetrationDepth);
  tell(1, "gap size for blocking penetration: %1", m_blockingGapSizeForPenetrationWithRetraction);

  if (getShrinkWrapPassState() < VOXELIZED) {
    tell(1, "voxelize geometry");
    unsigned long long const numVoxels = voxelizeGeometry();
    if (releaseTriangles) {
      m_primaryTrianglePacks = {};
      m_secondaryTrianglePacks = {};
    }
    setAlgorithmState(VOXELIZED);
    if (numVoxels == 0) return 0;
  }

  Timer timer;
  if (getShrinkWrapPassState() < DILATED) {
    if (!dilate(numKept)) return CANCELLED;
    setAlgorithmState(DILATED);
    realignMemory();
  }
  int result = 0;
  if (getShrinkWrapPassState() < SETS_REMOVED) {
    tell(1, "remove inner voxelsets");
    result = removeInnerVoxelSets();
    setAlgorithmState(SETS_REMOVED);
    realignMemory();
    tellMemory(2, "finished dilation steps (total: %1 s)", timer.current());
    timer.start();
  }
  if (result == 0) {
    result = shrink(isFirstOfTwo);
    if (result != 0) return result;
  }
  return finishPass(result == NO_VOXEL_SETS ? 0 : result);
}

bool VoxelShrinkWrap::dilate(int numKept) {
  tell(1, "do dilation steps");
  // There is one record for each finished step, so their number tells which step comes next.
  while (static_cast<int>(m_compressedLayers.size()) <= m_numDilations) {
    Timer const timer;
    auto const step = static_cast<int>(m_compressedLayers.size());
    doDilationStep(numKept <= step && step < m_numDilations);
    if (m_threadPool->checkCancel()) return false;
    tellMemory(2, "  finished dilation step %1/%2 (%3 s)", step, m_numDilations, timer.current());
  }
  // The contraction moves the wrap back onto the stored layers. It never reaches the first numKept
  // layers, and the last layer becomes wrap directly, so the records of these are removed.
  m_compressedLayers.erase(m_compressedLayers.begin(),
                           std::next(m_compressedLayers.begin(), numKept));
  m_compressedLayers.pop_back();
  return true;
}

/// Moves the wrap from the outermost layer back to the geometry, and then into inner voids that are
/// wide enough.
int VoxelShrinkWrap::shrink(bool isFirstOfTwo) {
  Timer timer;
  if (getShrinkWrapPassState() < VOID_CLEANED) {
    tell(1, "make clean voids");
    makeCleanVoid();
    double const floodTime = timer.current();
    keepOuterWrap();
    tell(1, "finished making clean voids ([%1 %2] s)", floodTime, timer.current() - floodTime);
    m_globalWorkingSets[BLOCKED_VOXELS].clear();
    setAlgorithmState(VOID_CLEANED);
  }
  if (getShrinkWrapPassState() < CONTRACTED) {
    if (int const result = contract(); result != 0) return result;
    setAlgorithmState(CONTRACTED);
    realignMemory();
  }
  if (getShrinkWrapPassState() < SKINNY) {
    tellMemory(2, "finished contraction steps (total: %1 s)", timer.current());
    thinOut();
    setAlgorithmState(SKINNY);
  }
  if (m_retractNonConvexRegions && getShrinkWrapPassState() < CORNERS_FILLED) {
    if (!fillCorners()) return CANCELLED;
    setAlgorithmState(CORNERS_FILLED);
  }
  if (getShrinkWrapPassState() < OUTER_WRAP_KEPT) {
    m_globalWorkingSets[BLOCKED_VOXELS].clear();
    keepOuterWrap();
    setAlgorithmState(OUTER_WRAP_KEPT);
  }
  if (!isFirstOfTwo && m_configuredPenetrationDepthWithRetraction > 0 &&
      getShrinkWrapPassState() < RETRACTED && !penetrateAndRetract()) {
    return CANCELLED;
  }
  bool const penetrates = !isFirstOfTwo && m_configuredFinalPenetrationDepth > 0;
  if (getShrinkWrapPassState() < FINALLY_PENETRATED) {
    if (penetrates) {
      tell(1, "do final penetration steps");
      if (!penetrate(m_finalPenetrationDepth, m_configuredFinalPenetrationDepth, false)) {
        return CANCELLED;
      }
      m_finalPenetrationDepth = m_configuredFinalPenetrationDepth;
    }
    setAlgorithmState(FINALLY_PENETRATED);
  }
  if (penetrates && getShrinkWrapPassState() < FINALLY_SKINNY) {
    thinOut();
    setAlgorithmState(FINALLY_SKINNY);
  }
  tell(1, "number of wrap-voxels: %1", numVoxelsOfState(WRAP));
  return 0;
}

int VoxelShrinkWrap::contract() {
  tell(1, "do contraction steps");
  if (m_useErosion && m_erosionLayers.empty()) {
    DomainBlocks const blocks(*this);
    m_erosionLayers.push_back(std::make_shared<VoxelRows>(blocks, voxelsOfState(WRAP)));
  }
  while (!m_compressedLayers.empty()) {
    Timer const timer;
    if (!addCompressedLayerToWrap()) return UNREADABLE;
    double const layerTime = timer.current();
    dilateOuterWrap(true);
    double const dilationTime = timer.current() - layerTime;
    if (m_useErosion) {
      erodeLayers();
      erodeLayer(m_wrapVoxels);
    } else {
      removeWrapVoxelsAtVoid(true);
    }
    removeWrapVoxelsAtVoid(false);
    double const total = timer.current();
    tellMemory(2, "  finished contraction step %1 (%2 [%3 %4 %5] s)", m_compressedLayers.size(),
               total, layerTime, dilationTime, total - layerTime - dilationTime);
    if (m_threadPool->checkCancel()) return CANCELLED;
  }
  m_erosionLayers.clear();
  dilateOuterWrap(false);
  retractPenetration();
  return 0;
}

/// Repeats rounds of corner filling until nothing changes. Returns false when the run was
/// cancelled.
bool VoxelShrinkWrap::fillCorners() {
  tell(1, "Start retraction of non-convex wrap at interior void");
  Timer const timer;
  sortAndUnify(m_globalWorkingSets[BLOCKED_VOXELS]);
  m_retractedBlockKeys.clear();
  // Each round moves the wrap by one voxel. The number of rounds is not known in advance. For the
  // progress, one round for each voxel along the longest side of the input is assumed. More rounds
  // are rarely needed.
  auto const usualRounds = static_cast<unsigned long long>(std::max(m_numFirstPassSteps, 1));
  auto const numSteps = static_cast<unsigned long long>(numVoxelBlocks());
  unsigned long long numReported = 0;
  for (unsigned long long round = 1; retractNonConvexWrap() > 0; ++round) {
    unsigned long long const numDone = numSteps * std::min(round, usualRounds) / usualRounds;
    reportProgress(numDone - std::exchange(numReported, numDone));
    if (m_threadPool->checkCancel()) return false;
  }
  m_retractedBlockKeys.clear();
  tell(1, "Finished retraction of non-convex wrap (%1 s)", timer.current());
  return true;
}

void VoxelShrinkWrap::thinOut() {
  Timer const timer;
  makeSkinnyWrap(false);
  tellMemory(2, "finished skinny wrap (%1 s)", timer.current());
}

bool VoxelShrinkWrap::penetrateAndRetract() {
  int const configured = m_configuredPenetrationDepthWithRetraction;
  int& stepsLeft = m_penetrationDepthWithRetraction;
  if (getShrinkWrapPassState() < PENETRATED) {
    tell(1, "blocking penetration for gaps < %1 voxels",
         m_blockingGapSizeForPenetrationWithRetraction);
    if (!penetrate(stepsLeft, configured, true)) return false;
    setAlgorithmState(PENETRATED);
  }
  if (getShrinkWrapPassState() < PENETRATED_SKINNY) {
    thinOut();
    // Allows the wrap twice as many steps for the way out as for the way in. This is only an upper
    // limit: the loop below ends as soon as a step changes nothing.
    stepsLeft = 2 * configured;
    setAlgorithmState(PENETRATED_SKINNY);
  }
  Timer const timer;
  while (stepsLeft > 0) {
    Timer const stepTimer;
    bool const changed = retractPenetration();
    tellMemory(2, "finished retraction step %1 (total: %2 s)", 2 * configured - stepsLeft,
               stepTimer.current());
    stepsLeft = changed ? stepsLeft - 1 : 0;
    if (changed && m_threadPool->checkCancel()) return false;
  }
  tellMemory(1, "finished retraction (%1 s)", timer.current());
  // The gaps were filled with geometry to keep the wrap out. They become void again.
  setStates(m_globalWorkingSets[BLOCKED_VOXELS], INNER_VOID);
  m_globalWorkingSets[BLOCKED_VOXELS].clear();
  m_lockedWrapVoxels.clear();
  stepsLeft = configured;
  setAlgorithmState(RETRACTED);
  return true;
}

/// Moves the wrap into the inner void until no steps are left or a step changes nothing. Returns
/// false when the run was cancelled. When the steps will be retracted later, the function first
/// locks the initial wrap, and keeps the wrap out of narrow gaps.
bool VoxelShrinkWrap::penetrate(int& stepsLeft, int numSteps, bool isRetractedLater) {
  char const* const kind = isRetractedLater ? "" : "final ";
  Timer const timer;
  m_retractedBlockKeys.clear();
  while (stepsLeft > 0) {
    Timer const stepTimer;
    if (isRetractedLater && m_blockingGapSizeForPenetrationWithRetraction > 0) blockGaps();
    if (isRetractedLater && stepsLeft == numSteps) {
      tell(1, "lock wrap voxels at step %1", 0);
      lockWrapVoxelsForRetractPenetration();
    }
    unsigned long long const numReached = penetrateWrap();
    if (m_useErosion) erodeLayer(m_wrapVoxels);
    tellMemory(2, "  finished %1penetration step %2/%3 (%4 s)", kind, numSteps - stepsLeft,
               numSteps, stepTimer.current());
    stepsLeft = numReached > 0 ? stepsLeft - 1 : 0;
    if (numReached > 0 && m_threadPool->checkCancel()) return false;
  }
  m_retractedBlockKeys.clear();
  tellMemory(2, "finished %1penetration steps (total: %2 s)", kind, timer.current());
  return true;
}

int VoxelShrinkWrap::finishPass(int result) {
  Timer timer;
  if (getShrinkWrapPassState() < FINAL_VOID_CLEANED) {
    // Thinning may have left enclosed voids within thick wrap. They can't be reached from outside,
    // so they have to become inner void.
    bool const hasSeeds = !m_seedVoxels.empty();
    if (hasSeeds) tell(1, "make clean voids");
    makeCleanVoid();
    if (hasSeeds) tell(1, "time for making 2. pass final clean void: %1 s", timer.current());
    setAlgorithmState(FINAL_VOID_CLEANED);
    timer.start();
  }
  makeSkinnyWrap(true);
  m_wrapVoxels = voxelsOfState(WRAP);
  tell(1, "sorting %1 wrap-voxels (%2 s)", numWrapVoxels(), timer.current());
  freeBlockThreadData();
  return result;
}

void VoxelShrinkWrap::setStates(VoxelLists const& voxels, State state) {
  DomainBlocks const blocks(*this);
  VoxelRows const rows(blocks, voxels);
  std::vector<unsigned int> const list = rows.blocks();
  std::vector<VoxelChanges> changes(list.size());
  for (std::size_t i = 0; i < list.size(); ++i) changes[i].set(*rows.of(list[i]), state);
  applyChanges(blocks, list, changes);
}

void VoxelShrinkWrap::realignMemory() {
  if (m_compressionLevel < 2) return;
  auto const compact = [](VoxelLists& lists) {
    compactifyLayer(lists);
    for (auto& [key, voxels] : lists) voxels.shrink_to_fit();
    lists.rehash(0);
  };
  compact(m_dilationFront);
  compact(m_temporaryGeometryVoxels);
  for (VoxelLists& set : m_globalWorkingSets) compact(set);
  m_blockThreadData.rehash(0);
  ThreadPoolBase::resetThreadLocalStorage(m_threadPool.get());
  platform::returnFreedMemory();
}

}  // namespace pxg::geometry
