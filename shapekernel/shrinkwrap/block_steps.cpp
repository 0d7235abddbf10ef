// Carries out the steps of a run for single blocks, for applications that schedule the jobs
// themselves.
//
// A normal run processes all blocks in each step and doesn't call these functions. A run and these
// functions use the same rules, from step_rules.h, and so change the same voxels.
//
// Most jobs call countJob(), which advances the progress bar by one. Where a step needs several
// jobs for each block, only some of them do.

#include "shapekernel/shrinkwrap/block_job.h"
#include "shapekernel/shrinkwrap/step_rules.h"
#include "shapekernel/shrinkwrap/voxel_components.h"
#include "shapekernel/shrinkwrap/voxel_shrink_wrap.h"

namespace pxg::geometry {

namespace {

// The roles of the lists in the voxelLists of a record. Each group belongs to the jobs of one step.
// Applications use the same numbers when they access the lists between two jobs.
//
// Where two names of a group have the same number, the last job of the step replaces the first list
// by the second one.

namespace dilation {
enum List : unsigned int { GROWN = 0 };
}
namespace outer_wrap {
enum List : unsigned int { ENCLOSED = 1 };
}
namespace contraction {
enum List : unsigned int { TO_WRAP = 0, TO_INNER_VOID = 1 };
}
namespace corner_filling {
enum List : unsigned int { BLOCKED = 0 };
}
namespace thinning {
// In the variant with two kinds of hold, HELD_FROM_WITHIN is an intermediate list:
// lockWrapVoxelAtGeometryOrInnerVoid() fills it and lockWrapVoxelsToOuterVoid() splits it again.
// The simpler variant, prepareRemoveWrapVoxelAtVoid(), fills only REMOVED and KEPT. Both variants
// end with setWrapVoxelsToVoid() and setFinalWrapVoxels().
enum List : unsigned int { HELD_FROM_WITHIN = 0, REMOVED = 1, KEPT = 2 };
}
namespace erosion {
enum List : unsigned int { REMOVABLE = 0 };
}
namespace gap_blocking {
enum List : unsigned int { IN_GAPS = 0 };
}
namespace penetration {
enum List : unsigned int { TO_OUTER_VOID = 0, TO_WRAP = 1, NUM_JOINED = 1 };
}
namespace retraction {
// CHANGED holds the voxels that went to inner void as well as those that joined the wrap, so it
// isn't a subset of the TO_WRAP list whose number it takes over.
enum List : unsigned int { TO_WRAP = 1, TO_INNER_VOID = 2, CHANGED = 1 };
}

/// Finds the neighbours that must stay in the wrap because the central voxel separates two regions
/// of outer void. Where the central voxel shares a face with outer void, these are the wrap voxels
/// beside it in the directions parallel to that face.
///
/// Calls visit(step) with the direction of each such neighbour. stateAt(step) must return the state
/// of the neighbour in a direction.
template <typename StateAt, typename Visit>
void visitHeld(bool threeD, StateAt const& stateAt, Visit const& visit) {
  auto const& steps = VoxelGridPositions::m_faceNeighMask;
  for (Vec3<int> const& exposed : steps) {
    if ((!threeD && exposed.z != 0) || stateAt(exposed) != VoxelShrinkWrap::OUTER_VOID) continue;
    for (Vec3<int> const& beside : steps) {
      // A zero dot product leaves the directions at right angles to `exposed`. For exposed = (1,
      // 0, 0), these are (0, ±1, 0) and (0, 0, ±1), or just (0, ±1, 0) in a flat grid. A neighbour
      // beside several exposed faces is visited once for each of them, so visit() must tolerate
      // repeats; the callers here insert into sets.
      if ((!threeD && beside.z != 0) || beside.dot(exposed) != 0) continue;
      if (stateAt(beside) == VoxelShrinkWrap::WRAP) visit(beside);
    }
  }
}

}  // namespace

// Sorts the touched voxels by block first, so that the mutex of a block is locked once per
// triangle and not once per voxel. At most one mutex is held at a time, so triangles that touch
// the same blocks in a different order can't deadlock. Without `blockMutexes` nothing is locked,
// and the caller must keep other threads from changing the same blocks.
void VoxelShrinkWrap::voxelizeTriangle(Triangle const& triangle,
                                       std::unordered_map<long long, std::mutex*>* blockMutexes) {
  std::vector<Vec3<int>> voxels;
  findTouchedVoxels(triangle, voxels);
  VoxelLists lists;
  for (Vec3<int> const& voxel : voxels) {
    long long key = 0;
    short const address = blockVoxelAddressAndBlockIndex(key, voxel);
    lists[key].push_back(address);
  }
  for (auto const& [key, addresses] : lists) {
    std::unique_lock<std::mutex> lock;
    // The lock is declared outside the condition so that it lasts until the end of the iteration
    // and covers the change below. at() never inserts, which lets threads share the map, but it
    // throws when a touched block has no entry.
    if (blockMutexes) lock = std::unique_lock(*blockMutexes->at(key));
    BlockChange(voxelBlock(key)).set(addresses, GEOMETRY);
  }
}

// Replaces the content of `voxels`. As in the other jobs, a null argument ends the call before
// countJob(), so the progress bar doesn't advance.
void VoxelShrinkWrap::collectGeoVoxels(BlockThreadData* record, std::vector<short>* voxels) {
  if (!record || !voxels) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  *voxels = addressesOf(job.states().is(GEOMETRY).block());
}

// Prepares one layer of growth from the voxels in `front` without changing a state. The part
// inside the block goes to the GROWN list, the part in other blocks to globalWorkingSets[0] under
// the keys of those blocks. `front` is consumed: it is emptied once the reached voxels are known.
void VoxelShrinkWrap::prepareCollectDilatedGeoVoxels(BlockThreadData* record,
                                                     std::vector<short>* front) {
  if (!record || !front) return;
  record->owner->countJob();
  BlockJob<2> const job(*record->owner, record->key);
  auto const reached = step_rules::reachedByGeometry(job.states(), job.bitsOf(*front));
  front->clear();
  putList(*record, dilation::GROWN, addressesOf(reached.block()));
  record->globalWorkingSets[0].clear();
  job.addBeyond(record->globalWorkingSets[0], reached);
}

// Adds the reached voxels to globalWorkingSets[0] without clearing it first, unlike
// prepareCollectDilatedGeoVoxels(), so results from earlier calls remain in it. `wrap` and the
// voxel states are left as they are.
void VoxelShrinkWrap::prepareDilateOuterWrap(BlockThreadData* record,
                                             std::vector<short> const* wrap,
                                             bool faceTestGeometry) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockJob<2> const job(*record->owner, record->key);
  job.addTo(record->globalWorkingSets[0],
            step_rules::reachedByWrap(job.states(), job.bitsOf(*wrap), faceTestGeometry));
}

// Floods one block from the seeds: each face-connected region that contains a seed gets `state` as
// a whole. `beyond` receives the voxels of other blocks next to the flooded ones, unfiltered, to
// serve as seeds there. Since voxels that already have `state` are not entered, seeds passed back
// and forth between blocks stop having an effect and the flood ends.
void VoxelShrinkWrap::propagateBlockVoxelStates(VoxelLists& beyond, long long key,
                                                std::vector<short> const& seeds,
                                                unsigned char state, unsigned char keep) {
  countJob();
  DomainBlocks const block(*this, key, 0);
  BlockChange const change(voxelBlock(key));
  constexpr unsigned int ALL_STATES = 15;
  // `state` is the number of a state, while `keep` is a mask with one bit per state. With state =
  // 2 and keep = 1, the mask is 15 & ~(1 | 4) = 10, so the flood passes through voxels of states 1
  // and 3 only.
  VoxelComponents const components(block, ALL_STATES & ~(keep | 1u << state),
                                   VoxelComponents::THROUGH_FACES);
  std::vector<char> isReached(components.size());
  for (short const seed : seeds) {
    Vec3<int> voxel = voxelBlockOffset(key);
    addBlockVoxel(voxel, seed);
    std::size_t const component = components.componentOf(voxel);
    // A seed may lie in a voxel that the flood can't enter, for example one taken from the
    // `beyond` list of another block. It belongs to no component and is skipped. Several seeds in
    // one component just mark it again.
    if (component != VoxelComponents::NONE) isReached[component] = true;
  }
  BlockRows const reached = components.voxelsOf(0, isReached);
  change.set(addressesOf(reached), static_cast<State>(state));
  BlockVoxels<2> const voxels(*this, key);
  voxels.addBeyond(beyond, voxels.bitsOf(reached).touching());
}

void VoxelShrinkWrap::propagateBlockVoxelState(VoxelLists& beyond, long long key, short voxel,
                                               unsigned char state, unsigned char keep) {
  propagateBlockVoxelStates(beyond, key, {voxel}, state, keep);
}

// Splits `wrap` without changing a state: voxels that share a face with outer void stay in it, the
// others move to the ENCLOSED list.
void VoxelShrinkWrap::prepareKeepOuterWrap(BlockThreadData* record, std::vector<short>* wrap) {
  if (!record || !wrap) return;
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> kept = takeVoxels(*wrap, job.states().is(OUTER_VOID).touching().block());
  // At this point `wrap` holds only what takeVoxels() left behind. exchange() hands that rest to
  // the record and puts the kept voxels back in one step.
  putList(*record, outer_wrap::ENCLOSED, std::exchange(*wrap, std::move(kept)));
}

// Decides for each voxel of the layer whether it joins the wrap or becomes inner void, so each one
// ends up in exactly one of the two lists. `layer` itself stays unchanged because the split works
// on a copy. The wrap voxels that give way are collected only when erosion is off.
void VoxelShrinkWrap::prepareCompressedLayerToWrap(BlockThreadData* record,
                                                   std::vector<short> const* layer) {
  if (!record || !layer) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  BlockJob<3> const job(owner, record->key);
  auto const move = step_rules::moveOnto(job.bitsOf(*layer), job.states(), !owner.isRealVolume(),
                                         step_rules::ALL_FACES);
  std::vector<short> left = *layer;
  putList(*record, contraction::TO_WRAP, takeVoxels(left, move.joining.block()));
  putList(*record, contraction::TO_INNER_VOID, std::move(left));
  if (!owner.m_useErosion) job.addTo(record->globalWorkingSets[0], move.givingWay);
}

// Variant for a voxel whose face neighbours all lie in block `key`, since `neighbors` holds
// addresses within that block. It converts them to grid addresses and leaves the decision to the
// grid variant. All six entries are read, or four in a flat grid, whatever `mask` says, so each
// must be a valid address.
bool VoxelShrinkWrap::prepareCompressedLayerToWrapNeighborCheckBlock(
    short const* neighbors, long long key, int mask, std::vector<short>& givingWay) const {
  std::array<long long, 6> addresses{};
  for (std::size_t i = 0; i < (isRealVolume() ? 6 : 4); ++i) {
    Vec3<int> neighbor = voxelBlockOffset(key);
    addBlockVoxel(neighbor, neighbors[i]);
    addresses[i] = voxelAddress(neighbor);
  }
  VoxelLists lists;
  bool const joins = prepareCompressedLayerToWrapNeighborCheckGrid(addresses.data(), mask, lists);
  append(givingWay, lists[key]);
  return joins;
}

// Returns whether the voxel in the middle of `neighbors` joins the wrap. Bit i of `mask` selects
// neighbour i. The voxel itself isn't passed in; it is worked out from the neighbour with the
// lowest set bit, which is the only entry read.
bool VoxelShrinkWrap::prepareCompressedLayerToWrapNeighborCheckGrid(long long const* neighbors,
                                                                    int mask,
                                                                    VoxelLists& givingWay) const {
  // Without a set bit, countr_zero() would return the width of the integer, which is no valid
  // index into `neighbors`.
  if (mask == 0) return false;
  // In three dimensions, the order of `neighbors` is that of m_faceNeighMask, which starts with the
  // neighbour at lower z. A flat grid has no such neighbour, so neighbour i has index i + 1 in
  // m_faceNeighMask.
  auto const first = static_cast<std::size_t>(std::countr_zero(static_cast<unsigned int>(mask)));
  // For mask = 4, `first` is 2. In three dimensions, the voxel is neighbour 2 minus step 2, and
  // the mask stays 4. In a flat grid, it is neighbour 2 minus step 3, and the mask becomes 8, so
  // that its bits match the indices of m_faceNeighMask again.
  int const shift = isRealVolume() ? 0 : 1;
  Vec3<int> const voxel =
      voxelBlockPos(neighbors[first]) - m_faceNeighMask[first + static_cast<std::size_t>(shift)];
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  BlockJob<3> const job(*this, key);
  auto const move = step_rules::moveOnto(job.bitsOf(std::vector{address}), job.states(),
                                         !isRealVolume(), mask << shift);
  if (!m_useErosion) job.addTo(givingWay, move.givingWay);
  return isSet(move.joining.block(), address);
}

// Drops the voxels that share a face with inner void from `givingWay`. The test uses the states at
// the time of the call, so changes to inner void made before it affect the result.
void VoxelShrinkWrap::updateToOuterVoidList(BlockThreadData* record,
                                            std::vector<short>* givingWay) {
  if (!record || !givingWay) return;
  BlockJob<1> const job(*record->owner, record->key);
  takeVoxels(*givingWay, job.states().is(INNER_VOID).touching().block());
}

// Adds to the BLOCKED list instead of replacing it: the list is taken out, extended and put back,
// so calls for several layers accumulate. takeVoxels() alters the list it works on, hence the copy
// of `layer`.
void VoxelShrinkWrap::prepareBlockingVoxelsForNonConvexRetraction(BlockThreadData* record,
                                                                  std::vector<short> const* layer) {
  if (!record || !layer) return;
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> blocking = takeList(*record, corner_filling::BLOCKED), joined = *layer;
  append(blocking, takeVoxels(joined, step_rules::wrapAtInnerVoid(job.states()).block()));
  putList(*record, corner_filling::BLOCKED, std::move(blocking));
}

// Splits the wrap into REMOVED and KEPT and leaves `wrap` empty until setFinalWrapVoxels() refills
// it from KEPT. No state changes here, so jobs for neighbouring blocks can still judge their
// voxels by the same states.
void VoxelShrinkWrap::prepareRemoveWrapVoxelAtVoid(BlockThreadData* record,
                                                   std::vector<short>* wrap, bool atOuterVoid) {
  if (!record || !wrap) return;
  if (atOuterVoid) record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  putList(*record, thinning::REMOVED,
          takeVoxels(*wrap, step_rules::removable(job.states(), atOuterVoid).block()));
  putList(*record, thinning::KEPT, std::exchange(*wrap, {}));
}

// First half of the variant with two kinds of hold. Voxels not held from within go to REMOVED, and
// `wrap` is left empty. setWrapVoxelsToVoid() must apply that list before
// lockWrapVoxelsToOuterVoid() runs, because the latter stores a new list under the same number.
void VoxelShrinkWrap::lockWrapVoxelAtGeometryOrInnerVoid(BlockThreadData* record,
                                                         std::vector<short>* wrap) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  putList(*record, thinning::HELD_FROM_WITHIN,
          takeVoxels(*wrap, step_rules::heldFromWithin(job.states()).block()));
  putList(*record, thinning::REMOVED, std::exchange(*wrap, {}));
}

// Divides the voxels held from within in order of priority: first those held from outside, which
// are kept, then those that touch inner void, which stay in HELD_FROM_WITHIN. Whatever remains
// goes to REMOVED, so setWrapVoxelsToVoid() has to run once more afterwards.
void VoxelShrinkWrap::lockWrapVoxelsToOuterVoid(BlockThreadData* record) {
  if (!record) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> wrap = takeList(*record, thinning::HELD_FROM_WITHIN);
  putList(*record, thinning::KEPT,
          takeVoxels(wrap, step_rules::heldFromOutside(job.states()).block()));
  putList(*record, thinning::HELD_FROM_WITHIN,
          takeVoxels(wrap, job.states().is(INNER_VOID).touching().block()));
  putList(*record, thinning::REMOVED, std::move(wrap));
}

void VoxelShrinkWrap::setWrapVoxelsToVoid(BlockThreadData* record) {
  if (!record) return;
  record->owner->countJob();
  BlockChange(*record->block).set(takeList(*record, thinning::REMOVED), OUTER_VOID);
}

void VoxelShrinkWrap::setFinalWrapVoxels(BlockThreadData* record, std::vector<short>* wrap,
                                         bool keepList0) {
  if (!record || !wrap) return;
  record->owner->countJob();
  *wrap = takeList(*record, thinning::KEPT);
  // The voxels in HELD_FROM_WITHIN are not part of the final `wrap`. They become inner void here,
  // unless keepList0 is set; then the list stays in the record and their states are unchanged.
  if (!keepList0) {
    BlockChange(*record->block).set(takeList(*record, thinning::HELD_FROM_WITHIN), INNER_VOID);
  }
}

// Moves the wrap voxels that can be eroded to REMOVABLE, limited to those also in `layer` if one
// is given. For voxels that separate outer void, it records the neighbours that must stay. These
// may belong to other blocks, so `kept` is complete only after the jobs of all blocks have
// finished, and removals must wait until then.
void VoxelShrinkWrap::prepareErodeLayer(BlockThreadData* record, std::vector<short>* wrap,
                                        std::vector<short>* layer, KeptVoxels* kept) {
  if (!record || !wrap || !kept) return;
  VoxelShrinkWrap& owner = *record->owner;
  BlockJob<2> const job(owner, record->key);
  BlockRows tested = rowsOf(*wrap);
  if (layer) tested = common(tested, rowsOf(*layer));
  bool const isFlat = !owner.isRealVolume();
  auto const exposed = step_rules::exposedWrap(job.states(), isFlat, &tested);
  putList(*record, erosion::REMOVABLE, takeVoxels(*wrap, exposed.removable));
  if (layer) takeVoxels(*layer, exposed.removable);

  // Collected locally first, so that the mutex shared by all blocks is held just for the merge and
  // not during the neighbour searches.
  KeptVoxels held;
  forEachVoxel(exposed.splitting, [&](Vec3<int> const& voxel) {
    owner.prepareErodeLayerGrid(voxelBlockOffset(record->key) + voxel, held, !isFlat);
  });
  std::lock_guard const lock(owner.m_mutex);
  for (auto& [key, voxels] : held) (*kept)[key].merge(voxels);
}

// Looks up neighbours in `block` alone, so the voxel must not lie on a side of the block where a
// neighbour would fall outside. prepareErodeLayerGrid() applies the same rule across block
// borders.
void VoxelShrinkWrap::prepareErodeLayerBlock(short voxel, VoxelBlock4States const& block,
                                             std::unordered_set<short>& kept, bool threeD) {
  Vec3<short> position;
  InBlockPositions::voxelAddress(position, voxel);
  auto const neighbor = [&](Vec3<int> const& step) {
    return InBlockPositions::voxelAddress(position + Vec3<short>(step));
  };
  visitHeld(
      threeD, [&](Vec3<int> const& step) { return block.state(neighbor(step)); },
      [&](Vec3<int> const& step) { kept.insert(neighbor(step)); });
}

void VoxelShrinkWrap::prepareErodeLayerGrid(Vec3<int> const& voxel, KeptVoxels& kept,
                                            bool threeD) const {
  visitHeld(
      threeD, [&](Vec3<int> const& step) { return state(voxel + step, false); },
      [&](Vec3<int> const& step) {
        long long key = 0;
        short const address = blockVoxelAddressAndBlockIndex(key, voxel + step);
        kept[key].insert(address);
      });
}

// The result tells whether any corner was found. The corners are added to globalWorkingSets[0] by
// block, on top of what it already contains.
void VoxelShrinkWrap::collectRetractNonConvexWrapCandidates(BlockThreadData* record,
                                                            std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  record->result = record->owner->findCorners(record->key, *wrap, record->globalWorkingSets[0]);
}

bool VoxelShrinkWrap::collectRetractNonConvexWrapCandidates3D(Vec3<int> const& voxel,
                                                              VoxelLists& found) const {
  long long key = 0;
  short const address = blockVoxelAddressAndBlockIndex(key, voxel);
  return findCorners(key, {address}, found);
}

// Needs no rule of its own, because findCorners() asks the grid whether it is flat.
bool VoxelShrinkWrap::collectRetractNonConvexWrapCandidates2D(Vec3<int> const& voxel,
                                                              VoxelLists& found) const {
  return collectRetractNonConvexWrapCandidates3D(voxel, found);
}

/// Collects the outer void voxels that lie in a concave corner of the wrap and share a face with
/// one of the given voxels. Returns false when there are none.
bool VoxelShrinkWrap::findCorners(long long key, std::vector<short> const& voxels,
                                  VoxelLists& found) const {
  BlockJob<2> const job(*this, key);
  auto const inCorners =
      step_rules::voidInCorners(job.states(), !isRealVolume()) & job.bitsOf(voxels).touching();
  return job.addTo(found, inCorners);
}

// Finds the inner void voxels beside the wrap that lie in gaps too narrow to enter. The blocks
// read on the way are pinned once each and released together at the end, instead of for every
// voxel. The result only says whether the block has wrap voxels, not whether gaps were found.
void VoxelShrinkWrap::prepareBlockGaps(BlockThreadData* record, std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  VoxelLists beyond;
  std::vector<short> found;
  std::set<long long> pinned;
  std::array<long long, 6> neighbors;
  for (short const address : *wrap) {
    Vec3<int> voxel = voxelBlockOffset(record->key);
    addBlockVoxel(voxel, address);
    // In a flat grid, the neighbours along z lie outside the domain and are -1.
    owner.getFaceNeighbors(neighbors, voxel);
    collectGapVoxels(&owner, neighbors, voxel, record->key, beyond, found, pinned);
  }
  for (long long const key : pinned) owner.removeBlockUsage(key, 0);
  record->result = !wrap->empty();
  record->globalWorkingSets[0] = std::move(beyond);
  putList(*record, gap_blocking::IN_GAPS, std::move(found));
}

// Sorts the gap voxels among `neighbors` into `found` for block `key` and `beyond` for other
// blocks. A void voxel between two wrap voxels can be added once from each side, so the lists may
// contain duplicates.
int VoxelShrinkWrap::collectGapVoxels(VoxelShrinkWrap const* owner,
                                      std::span<long long const> neighbors, Vec3<int> const& voxel,
                                      long long key, VoxelLists& beyond, std::vector<short>& found,
                                      std::set<long long>& pinned) {
  for (long long const neighbor : neighbors) {
    if (neighbor < 0) continue;
    long long block = 0;
    short const address = blockVoxelAddressAndBlockIndex(block, neighbor);
    owner->pinOnce(block, pinned);
    if (owner->state(neighbor) != INNER_VOID) continue;
    if (!owner->voxelPlaneCollidesWithGeometry(voxel, voxelBlockPos(neighbor), pinned)) continue;
    (block == key ? found : beyond[block]).push_back(address);
  }
  return 1;
}

// `pinned` keeps the usage count balanced: a block is added only on its first insertion, which
// matches the single removeBlockUsage() per key in prepareBlockGaps().
void VoxelShrinkWrap::pinOnce(long long key, std::set<long long>& pinned) const {
  if (pinned.insert(key).second) addBlockUsage(key, 0);
}

bool VoxelShrinkWrap::voxelPlaneCollidesWithGeometry(Vec3<int> const& from, Vec3<int> const& to,
                                                     std::set<long long>& pinned) const {
  auto const isGeometry = [&](Vec3<int> const& p) {
    // Positions outside the domain count as free of geometry. This check has to come first, since
    // such a position has no block to pin or read.
    if (!contains(p)) return false;
    pinOnce(voxelBlockIndexOfVoxelPos(p), pinned);
    return state(p, true) == GEOMETRY;
  };
  return step_rules::isNarrow(from, to - from, largestGapSize(), !isRealVolume(), isGeometry);
}

// Prepares one step of the wrap inwards, with both lists based on the same unchanged states. Wrap
// voxels are left behind only when erosion is on; otherwise TO_OUTER_VOID is empty and the wrap
// just grows. The result is true if a voxel joins in this block or in another one.
void VoxelShrinkWrap::preparePenetration(BlockThreadData* record, std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  BlockJob<2> const job(owner, record->key);
  VoxelBits<2> const listed = job.bitsOf(*wrap),
                     joining = step_rules::joiningInside(job.states(), listed);
  std::vector<short> left;
  if (owner.m_useErosion) {
    left = addressesOf(
        common(step_rules::leftBehind(job.states(), !owner.isRealVolume()), listed.block()));
  }
  putList(*record, penetration::TO_OUTER_VOID, std::move(left));
  putList(*record, penetration::TO_WRAP, addressesOf(joining.block()));
  record->globalWorkingSets[0].clear();
  bool const goesBeyond = job.addBeyond(record->globalWorkingSets[0], joining);
  record->result = goesBeyond || !record->voxelLists[penetration::TO_WRAP].empty();
}

// Optional job between preparePenetration() and applyPenetration(): wrap voxels that share a face
// with geometry are struck from TO_OUTER_VOID and so remain in the wrap.
void VoxelShrinkWrap::penetrationKeepWrapAtOuterVoid(BlockThreadData* record) {
  if (!record) return;
  record->owner->countJob();
  BlockJob<1> const job(*record->owner, record->key);
  std::vector<short> left = takeList(*record, penetration::TO_OUTER_VOID);
  takeVoxels(left, job.states().is(GEOMETRY).touching().block());
  putList(*record, penetration::TO_OUTER_VOID, std::move(left));
}

void VoxelShrinkWrap::applyPenetration(BlockThreadData* record, std::vector<short>* wrap) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockChange const change(*record->block);
  takeVoxels(*wrap, rowsOf(change.set(takeList(*record, penetration::TO_OUTER_VOID), OUTER_VOID)));
  std::vector<short> const joined = change.set(takeList(*record, penetration::TO_WRAP), WRAP);
  append(*wrap, joined);
  // Stored only after TO_WRAP has been taken, as both use number 1. The list has a single entry,
  // which is a count and not a voxel address: {5} after five voxels joined, {0} after none.
  putList(*record, penetration::NUM_JOINED, {static_cast<short>(joined.size())});
}

// Prepares a step of the wrap back outwards. Wrap voxels that leave become inner void, and the
// voxels that replace them are derived from those leaving. The locked voxels of the block enter
// the rule as an empty list if there are none. Voxels joining in other blocks go to
// globalWorkingSets[1], so set 0 keeps its content.
void VoxelShrinkWrap::prepareRectractPenetration(BlockThreadData* record,
                                                 std::vector<short> const* wrap) {
  if (!record || !wrap) return;
  VoxelShrinkWrap const& owner = *record->owner;
  owner.countJob();
  BlockJob<2> const job(owner, record->key);
  auto const locked = owner.m_lockedWrapVoxels.find(record->key);
  bool const hasLocked = locked != owner.m_lockedWrapVoxels.end();
  VoxelBits<2> const left =
      job.bitsOf(*wrap) &
      step_rules::leaving(job.states(),
                          job.bitsOf(hasLocked ? locked->second : std::vector<short>()));
  VoxelBits<2> const joining = step_rules::joiningOutside(job.states(), left);
  putList(*record, retraction::TO_WRAP, addressesOf(joining.block()));
  putList(*record, retraction::TO_INNER_VOID, addressesOf(left.block()));
  record->globalWorkingSets[1].clear();
  job.addBeyond(record->globalWorkingSets[1], joining);
}

// Removes the leaving voxels from `wrap` before it appends the joining ones, and gathers both in
// `changed`. That list may be stored only at the end, because CHANGED has the number of TO_WRAP,
// which must be taken first.
void VoxelShrinkWrap::retractPenetrationApply(BlockThreadData* record, std::vector<short>* wrap) {
  if (!record || !wrap) return;
  record->owner->countJob();
  BlockChange const change(*record->block);
  std::vector<short> changed = change.set(takeList(*record, retraction::TO_INNER_VOID), INNER_VOID);
  takeVoxels(*wrap, rowsOf(changed));
  std::vector<short> const joined = change.set(takeList(*record, retraction::TO_WRAP), WRAP);
  append(*wrap, joined);
  append(changed, joined);
  putList(*record, retraction::CHANGED, std::move(changed));
}

}  // namespace pxg::geometry
