// Sets and copies the definition of a surface: degrees, control points, weights, knots, periods and
// transforms. Updates the data that depends on them.

#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <ostream>

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/surfaces/net_edit.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/surface_caches.h"

namespace pxg::geometry {

namespace {

/// Copies a transform. If `to` already has an object, its values are overwritten, so that all
/// surfaces that share the object change.
void copyTransform(SmartPtr<NURBSSurface::EvalTransform>& to,
                   SmartPtr<NURBSSurface::EvalTransform> const& from) {
  // A null source only releases this surface's reference. The old object isn't changed, so other
  // surfaces that share it keep their transform.
  if (!from) {
    to = nullptr;
  } else if (to) {
    *to = *from;
  } else {
    // A new object is created here, so that later changes to the copy's transform don't reach the
    // surface it was copied from.
    to = new NURBSSurface::EvalTransform(*from);
  }
}

template <typename T>
std::size_t bytesOf(Array<T> const& values) {
  // Counts the capacity, not the size, because memory that is reserved but unused is occupied too.
  return values.capacity() * sizeof(T);
}

}  // namespace

NURBSSurface::NURBSSurface() = default;
NURBSSurface::NURBSSurface(NURBSSurface&&) noexcept = default;
NURBSSurface::~NURBSSurface() = default;

NURBSSurface::NURBSSurface(NURBSSurface const& other) : ParametricSurface(other) { copy(other); }

// Assignment to itself needs no test here, because copy() returns at once in that case.
NURBSSurface& NURBSSurface::operator=(NURBSSurface const& other) {
  copy(other);
  return *this;
}

NURBSSurface::NURBSSurface(int degreeU, int degreeV, Array<Vec3<double>> const& points,
                           Array<double> const& weights, Array<double> const& knotsU,
                           Array<int> const& multiplicitiesU, Array<double> const& knotsV,
                           Array<int> const& multiplicitiesV, unsigned int flags) {
  // If the input is rejected, the constructor doesn't report it. The surface is then empty, which
  // callers can test with isEmpty().
  setSurface(degreeU, degreeV, points, weights, knotsU, multiplicitiesU, knotsV, multiplicitiesV,
             flags);
}

NURBSSurface::NURBSSurface(int degreeU, int degreeV, Array<Vec4<double>> const& points,
                           Array<double> const& knotsU, Array<int> const& multiplicitiesU,
                           Array<double> const& knotsV, Array<int> const& multiplicitiesV,
                           unsigned int flags) {
  setSurface(degreeU, degreeV, points, knotsU, multiplicitiesU, knotsV, multiplicitiesV, flags);
}

NURBSSurface::NURBSSurface(int degreeU, int degreeV, Vec3<double> const* points,
                           double const* weights, int numKnotsU, double const* knotsU,
                           int const* multiplicitiesU, int numKnotsV, double const* knotsV,
                           int const* multiplicitiesV, unsigned int flags) {
  setSurface(degreeU, degreeV, points, weights, numKnotsU, knotsU, multiplicitiesU, numKnotsV,
             knotsV, multiplicitiesV, flags);
}

NURBSSurface::NURBSSurface(int degreeU, int degreeV, Vec4<double> const* points, int numKnotsU,
                           double const* knotsU, int const* multiplicitiesU, int numKnotsV,
                           double const* knotsV, int const* multiplicitiesV, unsigned int flags) {
  setSurface(degreeU, degreeV, points, numKnotsU, knotsU, multiplicitiesU, numKnotsV, knotsV,
             multiplicitiesV, flags);
}

// The pointer overload can't know the lengths of the arrays, so they are compared here, before the
// lengths are lost.
void NURBSSurface::setSurface(int degreeU, int degreeV, Array<Vec3<double>> const& points,
                              Array<double> const& weights, Array<double> const& knotsU,
                              Array<int> const& multiplicitiesU, Array<double> const& knotsV,
                              Array<int> const& multiplicitiesV, unsigned int flags) {
  // Each factor is converted before the multiplication, so that the product isn't computed as int.
  // A net of 50000 by 50000 points has 2.5e9 points, more than a 32-bit int can hold.
  std::size_t const needed = std::size_t(numDefinedPoints(degreeU, multiplicitiesU)) *
                             std::size_t(numDefinedPoints(degreeV, multiplicitiesV));
  // The weights may be missing altogether, but if there are any, there must be one for each point.
  bool const fits = knotsU.size() == multiplicitiesU.size() &&
                    knotsV.size() == multiplicitiesV.size() && points.size() == needed &&
                    (weights.empty() || weights.size() == needed);
  // The overload recognizes a surface without weights by the null pointer, and data() of an empty
  // array needn't be null. Any mismatch, also one along v, is passed on as 0 knots along u. One
  // axis is enough for this, because the overload reads points only after both axes have accepted
  // their knots.
  setSurface(degreeU, degreeV, points.data(), weights.empty() ? nullptr : weights.data(),
             fits ? int(knotsU.size()) : 0, knotsU.data(), multiplicitiesU.data(),
             int(knotsV.size()), knotsV.data(), multiplicitiesV.data(), flags);
}

void NURBSSurface::setSurface(int degreeU, int degreeV, Array<Vec4<double>> const& points,
                              Array<double> const& knotsU, Array<int> const& multiplicitiesU,
                              Array<double> const& knotsV, Array<int> const& multiplicitiesV,
                              unsigned int flags) {
  bool const fits = knotsU.size() == multiplicitiesU.size() &&
                    knotsV.size() == multiplicitiesV.size() &&
                    points.size() == std::size_t(numDefinedPoints(degreeU, multiplicitiesU)) *
                                         std::size_t(numDefinedPoints(degreeV, multiplicitiesV));
  setSurface(degreeU, degreeV, points.data(), fits ? int(knotsU.size()) : 0, knotsU.data(),
             multiplicitiesU.data(), int(knotsV.size()), knotsV.data(), multiplicitiesV.data(),
             flags);
}

// Builds the new net in a local variable and hands it to setNet. If an axis rejects its knots, the
// net still has no points, and setNet then clears the surface. The previous definition is
// therefore lost on bad input too.
void NURBSSurface::setSurface(int degreeU, int degreeV, Vec3<double> const* points,
                              double const* weights, int numKnotsU, double const* knotsU,
                              int const* multiplicitiesU, int numKnotsV, double const* knotsV,
                              int const* multiplicitiesV, unsigned int flags) {
  ControlNet net;
  if (net.axes[0].set(degreeU, numKnotsU, knotsU, multiplicitiesU, m_nurbsEpsilon) &&
      net.axes[1].set(degreeV, numKnotsV, knotsV, multiplicitiesV, m_nurbsEpsilon)) {
    // With 4 points along u and 3 along v, step(1) is 4 and the count is 12. The caller's points
    // must have the same order as the net, u changing fastest: point (1, 2) is at 1 + 2 * 4 = 9.
    std::size_t const count = net.axes[1].numPoints * net.step(1);
    net.points.assign(points, points + count);
    if (weights) net.weights.assign(weights, weights + count);
    // Must come before the multiplication. If all weights are 1 within the tolerance, they are
    // removed, the loop below does nothing, and the points keep exactly the values that were
    // passed in.
    net.dropUnitWeights(m_nurbsEpsilon);
    for (std::size_t i = 0; i < net.weights.size(); ++i) net.points[i] *= net.weights[i];
  }
  setNet(std::move(net), flags);
}

void NURBSSurface::setSurface(int degreeU, int degreeV, Vec4<double> const* points, int numKnotsU,
                              double const* knotsU, int const* multiplicitiesU, int numKnotsV,
                              double const* knotsV, int const* multiplicitiesV,
                              unsigned int flags) {
  ControlNet net;
  if (net.axes[0].set(degreeU, numKnotsU, knotsU, multiplicitiesU, m_nurbsEpsilon) &&
      net.axes[1].set(degreeV, numKnotsV, knotsV, multiplicitiesV, m_nurbsEpsilon)) {
    std::size_t const count = net.axes[1].numPoints * net.step(1);
    net.points.resize(count);
    net.weights.resize(count);
    for (std::size_t i = 0; i < count; ++i) {
      // These points are already multiplied by their weights, as ControlNet stores them, so no
      // multiplication follows. For example, (2, 4, 6, 2) is the point (1, 2, 3) with weight 2.
      net.points[i] = {points[i].x, points[i].y, points[i].z};
      net.weights[i] = points[i].w;
    }
    net.dropUnitWeights(m_nurbsEpsilon);
  }
  setNet(std::move(net), flags);
}

// The setSurface functions all end here. Takes over the net, clamps its ends and then applies the
// periodic flags: bit 1 for u, bit 2 for v.
void NURBSSurface::setNet(ControlNet&& net, unsigned int flags) {
  // Keeps the evaluation features off until the function returns. The edits that clamping opens
  // are nested in this one, so the dependent data is updated once at the end, also after the early
  // return.
  CompoundEdit const edit(*this);
  m_periodic[0] = m_periodic[1] = false;
  // One infinite or NaN weight makes the whole net unusable. Without weights, the test succeeds.
  bool const isFinite = std::all_of(net.weights.begin(), net.weights.end(),
                                    [](double w) { return std::isfinite(w); });
  if (net.isEmpty() || !isFinite) {
    m_net.clear();
    return;
  }
  m_net = std::move(net);
  // Comes before the flags, because setPeriodicU(true) and setPeriodicV(true) take the period from
  // the range of the axis, which should be that of the final knots.
  makeEndPointInterpolation();
  if (flags & 1) setPeriodicU(true);
  if (flags & 2) setPeriodicV(true);
}

// Copies the definition first and the evaluation data second. The order matters, because
// copyWithoutStuff turns off the features of this surface.
void NURBSSurface::copy(NURBSSurface const& other) {
  if (this == &other) return;
  copyWithoutStuff(other);
  unsigned int const features = other.getEnabledStuff();
  if (other.m_edits.isEditing) {
    // Computes the data that speeds up evaluation anew: while `other` is being edited, its own data
    // may be outdated.
    enableStuff(features);
    return;
  }
  // Both surfaces now have the same net, so finished data can be copied instead of being computed
  // again. Only the two features named below go through enableStuff.
  for (int axis : {0, 1}) caches().unrolledKnots[axis] = other.caches().unrolledKnots[axis];
  caches().patches = other.caches().patches;
  enableStuff(features & (EVAL_FIXED_PARAMETER | EVAL_NUM_SAMPLES_ESTIMATION));
}

void NURBSSurface::copyWithoutStuff(NURBSSurface const& other) {
  if (this == &other) return;
  // Turns the features off while the old net is still in place, so that none of their data
  // outlives the net it was computed from.
  disableStuff(getEnabledStuff());
  m_net = other.m_net;
  m_periodic[0] = other.m_periodic[0];
  m_periodic[1] = other.m_periodic[1];
  copyTransform(m_evalTransform, other.m_evalTransform);
  copyTransform(m_shellEvalTransform, other.m_shellEvalTransform);
  // The results and boxes stay valid because they belong to the net that was just copied. No
  // updateCommon follows, as it would discard them.
  known() = other.known();
  caches().boxes = other.caches().boxes;
  m_nurbsEpsilon = other.m_nurbsEpsilon;
  m_nurbsPointEpsilon = other.m_nurbsPointEpsilon;
  m_nurbsG1MaxAngle = other.m_nurbsG1MaxAngle;
}

void NURBSSurface::clear() {
  disableEvaluation(int(getEnabledStuff()));
  m_net.clear();
  updateCommon(true);
}

// Returns the size in bytes. The discontinuities are counted even without caches, whereas unrolled
// knots, patches, estimates, isolines and samples are counted only with them.
unsigned int NURBSSurface::sizeInMemory(bool withCaches) const {
  std::size_t size =
      sizeof(*this) + sizeof(Caches) + bytesOf(m_net.points) + bytesOf(m_net.weights);
  for (int axis : {0, 1}) {
    size += bytesOf(m_net.axes[axis].knots) + bytesOf(m_net.axes[axis].multiplicities) +
            bytesOf(known().g1Discontinuities[axis]);
    if (!withCaches) continue;
    size += bytesOf(caches().unrolledKnots[axis]);
  }
  if (withCaches) {
    size += bytesOf(caches().patches.points) + known().estimates.sizeInMemory() +
            bytesOf(caches().isolines) + known().patchSamples.sizeInMemory();
    // The capacity of the array above covers the Isoline objects themselves. Their points are
    // separate allocations and are added here.
    for (Isoline const& isoline : caches().isolines) size += bytesOf(isoline.points);
  }
  // Limits the result instead of letting it wrap around. With a 32-bit unsigned int, 5 GiB would
  // otherwise be reported as 1 GiB.
  return unsigned(std::min<std::size_t>(size, std::numeric_limits<unsigned int>::max()));
}

void NURBSSurface::compactMemory() {
  m_net.points.clearCapacity();
  m_net.weights.clearCapacity();
  for (int axis : {0, 1}) {
    m_net.axes[axis].knots.clearCapacity();
    m_net.axes[axis].multiplicities.clearCapacity();
    known().g1Discontinuities[axis].clearCapacity();
  }
  // The samples are replaced by a copy of themselves, as their arrays aren't accessible one by one
  // here.
  known().patchSamples = PatchSamples(known().patchSamples);
}

// Makes up for what setPoint leaves out during an edit: the test whether all weights have become
// 1.
void NURBSSurface::endEdit() {
  m_edits.isEditing = false;
  checkWeights();
}

// Takes the point itself, not multiplied by its weight. The indices aren't checked, so i and j
// must lie within the net.
void NURBSSurface::setPoint(int i, int j, Vec const& point, double weight) {
  std::size_t const k = m_net.index(i, j);
  bool const isOne = std::abs(1 - weight) <= m_nurbsEpsilon;
  // The first weight other than 1 makes the surface rational. All other points get the weight 1,
  // so their stored values remain correct without being multiplied.
  if (!isRational() && !isOne) m_net.weights.assign(m_net.points.size(), 1.0);
  m_net.points[k] = point;
  if (isRational()) {
    // Point (1, 2, 3) with weight 2 is stored as (2, 4, 6). ControlNet::point divides by the
    // weight and returns (1, 2, 3) again.
    m_net.points[k] *= weight;
    m_net.weights[k] = weight;
  }
  // During an edit, the weights are kept even if all of them are 1 for the moment. This avoids
  // scanning the net after each point, and removing and creating the array repeatedly.
  m_edits.isEditing ? updateCommon(true) : checkWeights();
}

// The caller must pass a valid index and keep the knots in ascending order. The multiplicity of
// the knot doesn't change.
void NURBSSurface::setKnot(int axis, int i, double value) {
  m_net.axes[axis].knots[i] = value;
  updateCommon(true);
}

void NURBSSurface::setPeriodic(int axis, bool on, double period) {
  m_periodic[axis] = on;
  // An axis that isn't periodic has the period 0, whatever value was passed.
  m_net.axes[axis].period = on ? period : 0;
}

Vec4<double> NURBSSurface::homogeneousPoint(int i, int j) const {
  std::size_t const k = m_net.index(i, j);
  Vec const& p = m_net.points[k];
  return {p.x, p.y, p.z, m_net.weight(k)};
}

double NURBSSurface::homogeneousPointOrd(int i, int j, int coordinate) const {
  // Coordinates 0 to 2 are x, y and z multiplied by the weight. From 3 on, the result is the
  // weight, which is 1 if the surface isn't rational.
  return homogeneousPoint(i, j)[std::min(coordinate, 3)];
}

int NURBSSurface::knotUMultiplicity(double t, unsigned int& index, double tolerance) const {
  index = findKnotUIdx(t, tolerance);
  // A parameter without a knot within the tolerance has multiplicity 0, and `index` is then NO_ID.
  // The cast selects the overload that takes a knot index instead of a parameter.
  return index == NO_ID ? 0 : knotUMultiplicity(int(index));
}

int NURBSSurface::knotVMultiplicity(double t, unsigned int& index, double tolerance) const {
  index = findKnotVIdx(t, tolerance);
  return index == NO_ID ? 0 : knotVMultiplicity(int(index));
}

int NURBSSurface::knotUMultiplicity(double t, double tolerance) const {
  unsigned int index;
  return knotUMultiplicity(t, index, tolerance);
}

int NURBSSurface::knotVMultiplicity(double t, double tolerance) const {
  unsigned int index;
  return knotVMultiplicity(t, index, tolerance);
}

void NURBSSurface::domainRangeU(double& start, double& end) const {
  Vec2<double> const range = domainRangeU();
  start = range.x, end = range.y;
}

void NURBSSurface::domainRangeV(double& start, double& end) const {
  Vec2<double> const range = domainRangeV();
  start = range.x, end = range.y;
}

void NURBSSurface::domainRanges(Vec2<double>& u, Vec2<double>& v) const {
  u = domainRangeU(), v = domainRangeV();
}

void NURBSSurface::domainRanges(double& startU, double& endU, double& startV, double& endV) const {
  domainRangeU(startU, endU);
  domainRangeV(startV, endV);
}

// Must run after each change of knots or points. Results are discarded before updateStuff runs, so
// that it can't pick up values of the old net.
void NURBSSurface::updateCommon(bool invalidateBoxes) {
  known() = {};
  if (invalidateBoxes) invalidateBoundingBox(255);
  // Within a CompoundEdit the features are off. Its destructor calls this function again once the
  // count is back to 0.
  if (m_edits.numOpen == 0) updateStuff();
}

// Discards all data that was computed from the control net, even if no weights are removed. What
// was computed during an edit may be based on outdated evaluation features.
void NURBSSurface::checkWeights() {
  // Comes first, so that updateStuff already works with the final weights.
  m_net.dropUnitWeights(m_nurbsEpsilon);
  updateCommon(true);
}

// Tests whether the multiplicities along each axis define as many points as the axis says it has.
// An empty surface counts as consistent, because clear() removes knots but keeps the degrees.
bool NURBSSurface::checkConsistency() const {
  auto const fits = [](Axis const& axis) {
    return numDefinedPoints(axis.degree, axis.multiplicities) == axis.numPoints;
  };
  return isEmpty() || (fits(m_net.axes[0]) && fits(m_net.axes[1]));
}

NURBSSurface& NURBSSurface::makeEndPointInterpolation() {
  return makeEndPointInterpolationU().makeEndPointInterpolationV();
}

// Gives the first and last knot the multiplicity degree + 1, which makes the surface start and end
// at its outer control points. For degree 3, both must be 4.
NURBSSurface& NURBSSurface::clamp(int axis) {
  Axis const& along = m_net.axes[axis];
  // The test for an empty surface must come first, since front() and back() need at least one
  // knot. If nothing is to be done, no edit is opened, and the computed data survives.
  bool const isDone = isEmpty() || (along.multiplicities.front() == along.degree + 1 &&
                                    along.multiplicities.back() == along.degree + 1);
  if (!isDone) {
    CompoundEdit const edit(*this);
    clampEnds(m_net, axis);
  }
  return *this;
}

// The features are recorded here, before the body turns them off. A nested edit finds them already
// off, so only the outermost one knows what to restore, and it must be destroyed last.
NURBSSurface::CompoundEdit::CompoundEdit(NURBSSurface& surface)
    : m_surface(surface), m_features(surface.getEnabledStuff()) {
  if (m_surface.m_edits.numOpen++ == 0) m_surface.disableStuff(m_features);
}

// If there is not enough memory to compute the data of an evaluation feature again, the feature
// stays off. The surface can still be evaluated, but more slowly.
NURBSSurface::CompoundEdit::~CompoundEdit() {
  // With two nested edits, the count goes from 2 to 1 here and nothing happens. The outer edit
  // then brings it to 0 and does the update.
  if (--m_surface.m_edits.numOpen > 0) return;
  m_surface.updateCommon(true);
  // A destructor is noexcept by default, so an exception that left it would end the program.
  try {
    m_surface.enableStuff(m_features);
  } catch (std::bad_alloc const&) {
  }
}

std::ostream& operator<<(std::ostream& out, NURBSSurface const& surface) {
  if (surface.isEmpty()) return out << "<empty surface>" << std::endl;
  bool const isClosedU = surface.isClosedU(1e-4), isClosedV = surface.isClosedV(1e-4);
  out << "deg: " << surface.degreeU() << ' ' << surface.degreeV() << std::endl;
  out << "periodic: " << surface.isPeriodicU() << ' ' << surface.isPeriodicV() << std::endl;
  out << "closed: " << isClosedU << ' ' << isClosedV << std::endl;
  out << "# pts: " << surface.numPointsU() << ' ' << surface.numPointsV() << std::endl;
  for (int j = 0; j < surface.numPointsV(); ++j) {
    out << "row " << j << ": [";
    for (int i = 0; i < surface.numPointsU(); ++i) {
      // Prints the stored values: for a rational surface, x, y and z are multiplied by the weight
      // that follows them.
      Vec4<double> const p = surface.homogeneousPoint(i, j);
      out << (i > 0 ? " [" : "[") << p.x << ' ' << p.y << ' ' << p.z;
      if (surface.isRational()) out << ' ' << p.w;
      out << ']';
    }
    out << ']' << std::endl;
  }
  // Writes each knot with its multiplicity. A clamped cubic axis from 0 to 1 without inner knots
  // appears as u: (0|4  1|4).
  auto const writeKnots = [&](char const* name, std::span<double const> knots,
                              std::span<int const> multiplicities) {
    out << name << ": (";
    for (std::size_t i = 0; i < knots.size(); ++i) {
      out << (i > 0 ? "  " : "") << knots[i] << '|' << multiplicities[i];
    }
    out << ')' << std::endl;
  };
  writeKnots("u", surface.knotsU(), surface.knotMultiplicitiesU());
  writeKnots("v", surface.knotsV(), surface.knotMultiplicitiesV());
  return out;
}

bool NURBSSurface::isEqual(NURBSSurface const& other, double tolerance) const {
  if (isRational() != other.isRational()) return false;
  for (int axis : {0, 1}) {
    Axis const &a = m_net.axes[axis], &b = other.m_net.axes[axis];
    // Equal numbers of points along both axes also ensure that the loop below can use the same
    // index for both nets. Knot arrays of different lengths are unequal, because std::equal gets
    // both ends.
    if (a.degree != b.degree || a.numPoints != b.numPoints ||
        !std::equal(a.knots.begin(), a.knots.end(), b.knots.begin(), b.knots.end(),
                    [&](double s, double t) { return std::abs(s - t) <= tolerance; })) {
      return false;
    }
  }
  for (std::size_t i = 0; i < m_net.points.size(); ++i) {
    // Compares the points after division by their weights, using squares to avoid the root. The
    // condition is negated so that a NaN distance counts as a difference.
    if (!((m_net.point(i) - other.m_net.point(i)).squaredLength() <= tolerance * tolerance)) {
      return false;
    }
  }
  return true;
}

// Variants of the functions above for u and v.

void NURBSSurface::setKnotU(int i, double value) { setKnot(0, i, value); }
void NURBSSurface::setKnotV(int i, double value) { setKnot(1, i, value); }
// Uses the current range of the axis as the period. Knots that are changed later don't adjust it.
void NURBSSurface::setPeriodicU(bool on) { setPeriodic(0, on, m_net.axes[0].range()); }
void NURBSSurface::setPeriodicV(bool on) { setPeriodic(1, on, m_net.axes[1].range()); }
void NURBSSurface::setPeriodicU(bool on, double period) { setPeriodic(0, on, period); }
void NURBSSurface::setPeriodicV(bool on, double period) { setPeriodic(1, on, period); }
NURBSSurface& NURBSSurface::makeEndPointInterpolationU() { return clamp(0); }
NURBSSurface& NURBSSurface::makeEndPointInterpolationV() { return clamp(1); }

}  // namespace pxg::geometry
