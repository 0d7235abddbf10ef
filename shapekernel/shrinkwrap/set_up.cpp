// Sets up a run: converts the settings into numbers of voxels, and creates a grid with enough space
// around the input for the geometry to grow.

#include <algorithm>
#include <cmath>
#include <iostream>
#include <limits>
#include <new>
#include <sstream>
#include <stdexcept>

#include "shapekernel/foundation/platform.h"
#include "shapekernel/foundation/progress_reporter.h"
#include "shapekernel/shrinkwrap/block_rows.h"
#include "shapekernel/shrinkwrap/layer_record.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

/// The highest number of voxels that stepsOf returns, unless the caller passes another limit. It is
/// higher than MAX_VOXELS_OF_AXIS. A length that has been reduced to this limit is therefore still
/// too long for a grid, and is recognized as such.
constexpr int MAX_STEPS = (1 << 21) - 1;
/// The highest number of voxels along a side of the input. Larger inputs are treated as if they had
/// this size. The limit is much higher than MAX_STEPS, so that sizeRatio can tell how much larger
/// the voxels have to be.
constexpr int MAX_INPUT_EXTENT = 1 << 26;
/// The highest number of voxels that the domain may have along an axis.
constexpr int MAX_VOXELS_OF_AXIS = 32 * (VoxelGridPositions::VoxelBlockOrdMax + 1) - 32;

/// Returns the number of voxels that a length covers, rounded up. Returns 0 for negative lengths
/// and NaN.
int stepsOf(float length, float voxelSize, int most = MAX_STEPS) {
  float const steps = std::ceil(length / voxelSize);
  return steps > 0 ? static_cast<int>(std::min(steps, static_cast<float>(most))) : 0;
}

int inWholeBlocks(int voxels) { return (voxels + 31) / 32 * 32; }

/// Returns the factor by which the domain has too many voxels. The domain is small enough when the
/// result is at most 1. The limits are `maxNumVoxels` for the whole domain, and MAX_VOXELS_OF_AXIS
/// for each axis.
double sizeRatio(BoundingBox<Vec3<int>> const& domain, long long maxNumVoxels) {
  double numVoxels = 1, longest = 0;
  for (int i = 0; i < 3; ++i) {
    double const length = domain.max[i] - domain.min[i] + 1.0;
    numVoxels *= length;
    longest = std::max(longest, length);
  }
  return std::max(numVoxels / static_cast<double>(maxNumVoxels),
                  std::pow(longest / MAX_VOXELS_OF_AXIS, 3));
}

/// Returns the smallest useful voxel size: the distance between successive float numbers near the
/// largest coordinate of the wrap. With smaller voxels, neighbouring corners of voxels would be
/// rounded to the same position.
float finestVoxelSize(BoundingBox<Vec3<float>> const& box, float offset) {
  float farthest = 0;
  for (int i = 0; i < 3; ++i) {
    farthest = std::max({farthest, std::abs(box.min[i]), std::abs(box.max[i])});
  }
  // Adds the offset, because the wrap lies outside the input by this distance. Also adds a
  // millionth, which is at least eight times the smallest voxel size, because the grid extends
  // beyond the wrap.
  farthest = (farthest + std::max(0.f, offset)) * 1.000001f;
  return std::nextafter(farthest, std::numeric_limits<float>::infinity()) - farthest;
}

/// Formats a number with separators, such as 1,234,567.
std::string withSeparators(unsigned long long number) {
  std::string text = std::to_string(number);
  for (auto i = static_cast<int>(text.size()) - 3; i > 0; i -= 3) {
    text.insert(static_cast<std::size_t>(i), 1, ',');
  }
  return text;
}

std::ostream& operator<<(std::ostream& out, Vec3<int> const& v) {
  return out << "[" << v.x << " " << v.y << " " << v.z << "]";
}

}  // namespace

/// Creates blocks whose voxels have one of four states each, and the fields that store these
/// states.
class VoxelShrinkWrap::FourStatesFactory : public VoxelBlockFactory, public VoxelBlockFieldFactory {
 public:
  explicit FourStatesFactory(VoxelShrinkWrap const& owner)
      : VoxelBlockFactory(owner), m_owner(owner) {}

  VoxelBlock* createVoxelBlock() const override {
    auto block = std::make_unique<VoxelBlock4States>(m_owner, NO_FIELD_LAYER);
    block->setStatesField(
        static_cast<VoxelBlock4StatesField*>(request4StatesField(*block, m_owner.m_4statesLayer)));
    return block.release();
  }

  VoxelBlockField* createVoxelBlockField(VoxelBlock& block) const override {
    auto* const ofFourStates = dynamic_cast<VoxelBlock4States*>(&block);
    if (!ofFourStates) return nullptr;
    if (!ofFourStates->statesField()) {
      ofFourStates->setStatesField(
          static_cast<VoxelBlock4StatesField*>(request4StatesField(block, m_owner.m_4statesLayer)));
    }
    return ofFourStates->statesField();
  }

 private:
  VoxelShrinkWrap const& m_owner;
};

VoxelShrinkWrap::VoxelShrinkWrap(int threads, ProgressReporter* reporter)
    : SemiSparseVoxelGrid(threads, reporter) {
  registerFactories();
}

VoxelShrinkWrap::VoxelShrinkWrap(std::shared_ptr<ThreadPoolBase> pool, ProgressReporter* reporter)
    : SemiSparseVoxelGrid(std::move(pool), reporter) {
  registerFactories();
}

VoxelShrinkWrap::~VoxelShrinkWrap() = default;

void VoxelShrinkWrap::registerFactories() {
  auto const factory = std::make_shared<FourStatesFactory>(*this);
  m_4statesLayer = registerFieldLayer(m_4statesFieldId, factory);
  if (m_4statesLayer == NO_FIELD_LAYER) {
    std::cout << "could not register layer for VoxelBlock4StatesField" << std::endl;
    throw std::runtime_error("no layer is left for the states of the voxels");
  }
  registerVoxelBlock(VoxelBlock4States::m_voxelBlock4statesId, factory);
}

VoxelBlockField* VoxelShrinkWrap::request4StatesField(VoxelBlock& block, unsigned int layer) {
  if (layer >= MAX_FIELD_LAYERS) return nullptr;
  VoxelBlockField*& field = block.m_fields[layer];
  if (!field) field = new VoxelBlock4StatesField;
  return field;
}

bool VoxelShrinkWrap::initialize(BoundingBox<Vec3<float>> const& inputBox,
                                 VoxelShrinkWrapConfig const& config, bool twoD) {
  if (m_passState > 0) return true;
  auto box = inputBox.isEmpty() ? BoundingBox<Vec3<float>>({}, {}) : inputBox;
  float const scale = config.sizesInPercent ? (box.max - box.min).length() / 100 : 1;
  m_retractNonConvexRegions = config.retractNonConvexRegions;
  m_useErosion = config.useErosion;
  if (m_verboseLevel >= 1) printConfig(config, scale);

  float const requested = config.voxelSize * scale;
  float voxelSize = std::max(requested, config.minVoxelSize);
  float const finest = finestVoxelSize(box, config.offset * scale);
  if (voxelSize > 0 && voxelSize <= finest) {
    voxelSize = finest;
    // Rounds the start of the box down to a multiple of the voxel size. Otherwise, voxel corners
    // could lie halfway between two float numbers, and neighbouring corners would be rounded to the
    // same one.
    for (int i = 0; i < 3; ++i) box.min[i] = std::floor(box.min[i] / finest) * finest;
  }
  if (requested < voxelSize) {
    std::ostringstream text;
    text << "reset voxelsize of " << requested << " to minimum voxelsize of " << voxelSize;
    log::printMsg(std::cout, text.str());
  }
  m_seedPoints = config.seedPoints;

  // Allows at least as many voxels as a single block has, because a grid can't be smaller.
  long long const maxNumVoxels = std::max(config.maxNumVoxels, twoD ? 1024LL : 32768LL);
  auto const setUp = [&] {
    return initialize(box, voxelSize, config.offset * scale, config.holeSize * scale,
                      config.blockingGapSize * scale, config.penetrationDepth * scale,
                      config.finalPenetrationDepth * scale, maxNumVoxels, twoD);
  };
  if (!setUp()) return false;
  for (double ratio; (ratio = sizeRatio(m_voxelDomain, maxNumVoxels)) > 1;) {
    // Enlarges the voxels. Their number falls with the third power of their size, so an exponent of
    // 1/3 would just reach the limit. The exponent is a little larger, and the factor at least
    // 1.01, so that a few rounds suffice.
    voxelSize *= std::max(std::pow(static_cast<float>(ratio), 0.334f), 1.01f);
    log::printMsg(std::cout, ZYLString("reset voxelsize of %1 to %2 (limit of %3 voxels exceeded)")
                                 .arg(static_cast<double>(requested))
                                 .arg(static_cast<double>(voxelSize))
                                 .arg(static_cast<unsigned long long>(maxNumVoxels)));
    if (!setUp()) return false;
  }

  m_configuredNumDilations = m_numDilations;
  m_configuredNumContractions = m_numContractions;
  m_configuredPenetrationDepthWithRetraction = m_penetrationDepthWithRetraction;
  m_configuredFinalPenetrationDepth = m_finalPenetrationDepth;
  m_savedIgnoreTriangleFeatures = m_ignoreTriangleFeatures;
  setAlgorithmState(SET_UP);
  return true;
}

bool VoxelShrinkWrap::initialize(BoundingBox<Vec3<float>> const& box, float voxelSize, float offset,
                                 float holeSize, float blockingGapSize, float penetrationDepth,
                                 float finalPenetrationDepth, long long maxNumVoxels, bool twoD) {
  if (!(voxelSize > 0) || !std::isfinite(voxelSize)) return false;
  m_actualVoxelSize = voxelSize;
  int const offsetSteps = stepsOf(offset, voxelSize);
  m_penetrationDepthWithRetraction = stepsOf(penetrationDepth, voxelSize);
  m_finalPenetrationDepth = stepsOf(finalPenetrationDepth, voxelSize);
  m_blockingGapSizeForPenetrationWithRetraction = stepsOf(blockingGapSize, voxelSize);

  m_gridOrigin = box.min;
  Vec3<int> extent;
  for (int i = 0; i < 3; ++i) {
    extent[i] = std::max(stepsOf(box.max[i] - box.min[i], voxelSize, MAX_INPUT_EXTENT), 1);
  }
  m_numFirstPassSteps = std::max({extent.x, extent.y, extent.z});
  if (twoD && extent.z > 1) return false;

  int const holeSteps = stepsOf(holeSize, voxelSize);
  int margin = 0;
  if (m_seedPoints.empty()) {
    // Each step grows the geometry by one voxel. To close holes, the number of steps is limited to
    // the longest side of the input in voxels, because more steps don't close any further openings.
    // The number of steps for the offset is not limited.
    m_numDilations = std::max(std::min(holeSteps, m_numFirstPassSteps), offsetSteps);
    // Leaves some outer void around the grown geometry.
    margin = m_numDilations + 8;
  } else {
    m_numFirstPassSteps += m_numFirstPassSteps % 2;
    if (m_doubleFirstPassVoxelSize) m_numFirstPassSteps /= 2;
    m_numDilations = std::min(std::max(holeSteps, offsetSteps), m_numFirstPassSteps);
    margin = (m_numFirstPassSteps + 2) * (m_doubleFirstPassVoxelSize ? 2 : 1);
  }
  m_numContractions = std::max(m_numDilations - offsetSteps, 0);
  for (int i = 0; i < (twoD ? 2 : 3); ++i) {
    extent[i] = inWholeBlocks(extent[i] + 2 * margin);
    m_gridOrigin[i] -= static_cast<float>(margin) * voxelSize;
  }

  SemiSparseVoxelGrid::initialize(twoD);
  m_voxelDomain = {{}, extent - Vec3<int>(1, 1, 1)};
  if (sizeRatio(m_voxelDomain, maxNumVoxels) > 1) return true;
  if (!makeBlocks()) return false;
  if (m_verboseLevel >= 1) printGrid();
  return true;
}

/// Returns false when the number of blocks exceeds the range of int, or when there isn't enough
/// memory.
bool VoxelShrinkWrap::makeBlocks() try {
  Vec3<int> const count = voxelBlockSize();
  Vec3<unsigned long long> const n(count);
  if (n.x * n.y * n.z > std::numeric_limits<int>::max()) return false;
  m_voxelBlocks.reserve(n.x * n.y * n.z);
  for (int z = 0; z < count.z; ++z) {
    for (int y = 0; y < count.y; ++y) {
      for (int x = 0; x < count.x; ++x) {
        VoxelBlock* const block =
            voxelBlockPtr(voxelAddress(x, y, z), VoxelBlock4States::m_voxelBlock4statesId);
        if (!block) return false;
        stateField(*block).makeHomogeneous(m_outsideState);
      }
    }
  }
  return true;
} catch (std::bad_alloc const&) {
  SemiSparseVoxelGrid::clear();
  return false;
}

void VoxelShrinkWrap::printConfig(VoxelShrinkWrapConfig const& config, float scale) const {
  std::ostringstream text;
  auto const size = [&](float value) {
    text << value;
    if (config.sizesInPercent) text << "% = " << value * scale;
  };
  text << "VoxelShrinkWrapConfig:\n  use " << (m_threadPool ? m_threadPool->numThreads() : 1)
       << " CPUs\n  voxelSize: ";
  size(config.voxelSize);
  text << "\n  holeSize: ";
  size(config.holeSize);
  text << "\n  offset: ";
  size(config.offset);
  text << "\n  retract non-convex regions: " << (config.retractNonConvexRegions != 0)
       << "\n  penetration depth: ";
  size(config.penetrationDepth);
  text << " ";
  size(config.finalPenetrationDepth);
  text << "\n  gap size for blocking penetration: ";
  size(config.blockingGapSize);
  log::printMsg(std::cout, text.str());
}

void VoxelShrinkWrap::printGrid() {
  printMemoryUsage("empty volume");
  log::printMsg(std::cout,
                ZYLString("voxelsize: %1 units").arg(static_cast<double>(m_actualVoxelSize)));
  std::ostringstream text;
  text << "size of voxel grid: " << size() << " = " << withSeparators(numVoxels()) << " voxels ("
       << Vec3<int>(size().x / 32, size().y / 32, size().z / 32) << " = " << numVoxelBlocks()
       << " blocks)";
  log::printMsg(std::cout, text.str());
}

void VoxelShrinkWrap::setCompressionLevel(int level) {
  if (getShrinkWrapPassState() >= VOXELIZED && m_passState < FINISHED) return;
  if (m_passState >= FINISHED) {
    bool const packed = m_compressionLevel > 1, packs = level > 1;
    for (auto const& [key, block] : m_voxelBlocks) {
      bool const isCompressed = stateField(*block).isCompressed();
      if (packs && !packed && !isCompressed) block->removeBlockUsage();
      if (packed && !packs && isCompressed) block->addBlockUsage();
    }
  }
  SemiSparseVoxelGrid::setCompressionLevel(level);
}

void VoxelShrinkWrap::clear() {
  SemiSparseVoxelGrid::clear();
  m_wrapVoxels.clear();
  m_compressedLayers.clear();
  m_erosionLayers.clear();
  m_dilationFront.clear();
  for (VoxelLists& set : m_globalWorkingSets) set.clear();
  freeBlockThreadData();
  m_actualVoxelSize = 0;
  m_numDilations = m_numContractions = 0;
  m_penetrationDepthWithRetraction = m_finalPenetrationDepth = 0;
  m_blockingGapSizeForPenetrationWithRetraction = 0;
  m_numProgressSteps = 0;
  m_numFirstPassSteps = 0;
  m_seedPoints.clear();
  m_seedVoxels.clear();
  m_lockedWrapVoxels.clear();
  m_retractedBlockKeys.clear();
  m_retractNonConvexRegions = true;
  m_memoryBaseline = 0;
  m_primaryTrianglePacks = {};
  m_secondaryTrianglePacks = {};
  m_numPrimaryTriangles = m_numSecondaryTriangles = 0;
}

void VoxelShrinkWrap::printMemoryUsage(char const* label) {
  auto const [resident, peakResident] = platform::processMemory();
  if (resident == 0) return;
  unsigned long long const current = resident >> 20, peak = peakResident >> 20;
  if (m_memoryBaseline == 0) {
    m_memoryBaseline = current;
    return;
  }
  unsigned long long const base = m_memoryBaseline < current ? m_memoryBaseline : 0;
  log::printMsg(std::cout, ZYLString("%1 | mem: %2/%3 MB (%4/%5 MB peak)")
                               .arg(ZYLString(label))
                               .arg(current - base)
                               .arg(current)
                               .arg(peak - base)
                               .arg(peak));
}

/// Estimates how many blocks all stages together will process, and sets the range of the progress.
/// In the code below, times(n) stands for a stage that visits every block n times.
///
/// The estimate is added to that of an earlier run of this object, because the progress continues
/// from there. The sum is stored together with the shrink-wrap, so another estimate would change
/// the stored bytes.
void VoxelShrinkWrap::setupProgressReporter() {
  Vec3<int> const numBlocks = voxelBlockSize();
  auto const blocks = static_cast<unsigned long long>(numVoxelBlocks());
  int dilations = m_numDilations, contractions = m_numContractions;
  int penetrations = m_penetrationDepthWithRetraction, finals = m_finalPenetrationDepth;
  std::uint64_t triangles = m_numPrimaryTriangles;
  if (!m_seedPoints.empty()) triangles += m_numSecondaryTriangles;

  for (int pass = m_seedPoints.empty() ? 1 : 2; pass > 0; --pass) {
    auto const times = [&](auto count) { return static_cast<unsigned long long>(count) * blocks; };
    std::uint64_t steps = triangles >> 16;
    steps += times(1) + times(std::max(dilations + 1, 0));
    // Adds steps for a grid that no stage uses. Without them, the estimate would change, which is
    // stored together with the shrink-wrap.
    //
    // Along each axis, the unused grid has as many cells as there are blocks, rounded up to a power
    // of two. Each cell counts two steps. The grid is then halved again and again, and each cell of
    // these coarser grids counts one step.
    auto const enclosing = [](int n) {
      return std::bit_ceil(static_cast<unsigned int>(std::max(n, 2)));
    };
    std::array<std::uint64_t, 3> cells = {enclosing(numBlocks.x), enclosing(numBlocks.y),
                                          enclosing(numBlocks.z)};
    steps += cells[0] * cells[1] * cells[2];
    while (cells[0] > 1 || cells[1] > 1 || cells[2] > 1) {
      steps += cells[0] * cells[1] * cells[2];
      for (std::uint64_t& n : cells) n = std::max<std::uint64_t>(n / 2, 1);
    }
    steps += times(1 + std::max<std::size_t>(m_seedPoints.size(), 1)) + times(2);
    steps += times(6 * std::max(contractions, 0)) + times(4) + times(7);
    if (penetrations > 0) steps += times(4 * penetrations) + times(4 * penetrations) + times(5);
    if (finals > 0) steps += times(2 * finals) + times(5);
    m_numProgressSteps += steps;

    dilations = contractions = m_numFirstPassSteps / (m_doubleFirstPassVoxelSize ? 2 : 1);
    penetrations = finals = 0;
  }
  if (!m_progressReporter) return;
  m_progressReporter->setMessage("Create VoxelShrinkWrap ...");
  m_progressReporter->setRange(static_cast<unsigned int>(m_numProgressSteps));
}

void VoxelShrinkWrap::reportProgress(unsigned long long steps) {
  if (!m_progressReporter) return;
  for (; steps > 0; --steps) m_threadPool->increaseProgressBar();
  m_threadPool->updateDataInMainThread();
}

}  // namespace pxg::geometry
