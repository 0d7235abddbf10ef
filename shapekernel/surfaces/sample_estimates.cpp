/*
 * Turns the Bezier points of each patch into bounds that tell how finely the surface must be
 * sampled and where it lies. The constructor visits the patches with u changing fastest, copies
 * the points of one patch into a buffer, and derives a box, bends and lengths from them. These are
 * then combined per knot interval and for the whole surface. The lengths of all patches go into
 * the step pyramid, which is built once the loop has finished.
 */
#include "shapekernel/surfaces/sample_estimates.h"

#include <algorithm>
#include <cmath>

namespace pxg::geometry {

namespace {

using Vec = math::Vec3<double>;

struct Estimate {
  math::Vec2<double> bend;
  StepPyramid::Lengths lengths;
};

Estimate estimate(Vec const* points, int degreeU, int degreeV) {
  auto const at = [&](int i, int j) { return points[i + j * (degreeU + 1)]; };
  // The largest squared lengths of the first, second and mixed differences between control points.
  double slopeU = 0, slopeV = 0, bendU = 0, bendV = 0, twist = 0;
  // Compares squared lengths, so that a root is needed only once for each maximum.
  auto const raise = [](double& largest, Vec const& difference) {
    largest = std::max(largest, difference.squaredLength());
  };
  for (int i = 0; i < degreeU; ++i) {
    for (int j = 0; j < degreeV; ++j) {
      Vec const p = at(i, j), nextU = at(i + 1, j), nextV = at(i, j + 1);
      raise(slopeU, nextU - p);
      raise(slopeV, nextV - p);
      raise(twist, at(i + 1, j + 1) - nextV - nextU + p);
      if (i + 2 <= degreeU) raise(bendU, at(i + 2, j) - 2.0 * nextU + p);
      if (j + 2 <= degreeV) raise(bendV, at(i, j + 2) - 2.0 * nextV + p);
    }
  }
  // If a curve has parameters from 0 to 1, its distance from its chord is at most an eighth of its
  // largest second derivative.
  double const mixed = double(degreeU) * degreeV * std::sqrt(twist);
  // The first derivative of a Bezier curve is at most its degree times the longest step between
  // its control points: degree 3 and a step of 2 give 6.
  double const lengthU = degreeU * std::sqrt(slopeU), lengthV = degreeV * std::sqrt(slopeV);
  // The second derivative is at most n * (n - 1) times the largest second difference. For degree 2
  // and a difference of 4, the bend is 2 * 1 * 4 / 8 = 1. For degree 1 this term is 0, and only
  // the twist remains.
  return {{(double(degreeU) * (degreeU - 1) * std::sqrt(bendU) + mixed) * 0.125,
           (double(degreeV) * (degreeV - 1) * std::sqrt(bendV) + mixed) * 0.125},
          {{lengthU, lengthV}, std::max(lengthU, lengthV)}};
}

}  // namespace

SampleEstimates::SampleEstimates(ControlNet const& net, BezierPatches const& bezierPatches) {
  if (net.isEmpty()) return;
  Axis const &u = net.axes[0], &v = net.axes[1];
  intervals[0].resize(u.numIntervals());
  intervals[1].resize(v.numIntervals());
  rowBoxes.resize(v.numIntervals());
  // The cast comes first so that the product isn't computed as an int, which could overflow.
  std::size_t const numPatches = std::size_t(u.numIntervals()) * v.numIntervals();
  boxes.reserve(numPatches);
  bends.reserve(numPatches);
  SmallArray<StepPyramid::Lengths, 16> lengths;
  lengths.reserve(numPatches);
  SmallArray<Vec, 16> points((u.degree + 1) * (v.degree + 1));
  for (int j = 0; j < v.numIntervals(); ++j) {
    for (int i = 0; i < u.numIntervals(); ++i) {
      Vec* out = points.data();
      Box box;
      bool isInHull = true;
      for (int l = 0; l <= v.degree; ++l) {
        // Patches don't share points here, so each takes degree + 1 rows and columns. With degree
        // 3 in both directions, patch i = 1, j = 2 starts at row 8 and column 4.
        WeightedPoint const* const row =
            &bezierPatches.points[(j * (v.degree + 1) + l) * bezierPatches.rowLength];
        for (int k = 0; k <= u.degree; ++k) {
          WeightedPoint const& point = row[i * (u.degree + 1) + k];
          *out = point.euclidean();
          box.extend(*out++);
          // A patch is sure to lie in the hull of its control points only if all weights are
          // positive.
          isInHull = isInHull && point.weight() > 0;
        }
      }
      // If a weight isn't positive, the patch may lie anywhere, so its box is infinite.
      boxes.push_back(isInHull ? box : Box(Box().max, Box().min));
      // An infinite patch box makes the box of its whole row infinite too.
      rowBoxes[j].extend(boxes.back());
      Estimate const patch = estimate(points.data(), u.degree, v.degree);
      bends.push_back(patch.bend);
      lengths.push_back(patch.lengths);
      intervals[0][i] = std::max(intervals[0][i], patch.bend.x);
      intervals[1][j] = std::max(intervals[1][j], patch.bend.y);
    }
  }
  steps = StepPyramid(u, v, {lengths.data(), lengths.size()});
  // An interval needs about sqrt(bend / tolerance) samples, so the sum of roots gives the total
  // for any tolerance. Bends of 4 and 9 with a tolerance of 0.01 give (2 + 3) / 0.1 = 50.
  for (int axis : {0, 1}) {
    for (double bend : intervals[axis]) {
      strongest[axis] = std::max(strongest[axis], bend);
      sumOfRoots[axis] += std::sqrt(bend);
    }
  }
}

std::size_t SampleEstimates::sizeInMemory() const {
  return bends.allocatedBytes() + intervals[0].allocatedBytes() + intervals[1].allocatedBytes() +
         boxes.allocatedBytes() + rowBoxes.allocatedBytes() + steps.sizeInMemory();
}

}  // namespace pxg::geometry
