// Surface rows: surfaces that continue each other side by side. All surfaces of a row are sampled
// at the same positions along their common sides, so that their sample lines meet there.
//
// A row is sampled along v or along u. Along v, the samples are values of v: each is a line of
// constant v that runs through all surfaces, and neighbouring surfaces meet at a side of constant
// u. Along u, u and v change places. On some surfaces of a row, u and v are exchanged compared with
// the surface that the row was requested for. Therefore each record has its own alongV, which is
// true when values of v are sought on this surface.

#pragma once

#include <limits>
#include <list>
#include <vector>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

/// The fine samples of one line: densely spaced points, of which only a few are selected for the
/// mesh. The line is one of constant u or v on a surface, or a trim segment.
struct BodyTessellator::SurfaceTessData {
  Array<Vec3<double>> points;
  // Normals at the points; empty if the configuration doesn't limit the angle between normals.
  Array<Vec3<double>> normals;
  BitField validNormals;
  Array<double> distances;  // distance from each point to the next
  /// The curvature along the line, at every curvatureStep-th point. Negative where the curvature is
  /// undefined.
  Array<double> curvatures;
  int curvatureStep = 1;
};

/// One surface of a surface row, with its fine samples and the ones selected from them.
struct BodyTessellator::SurfaceArrayTessData {
  Surface const* surface = nullptr;
  unsigned int orientation = 0;  // orientation code (side.h) compared with the requested surface
  // True if the parameter that isn't sampled decreases from the start of the row to its end.
  bool reversed = false;
  bool alongV = false;
  // The parameters of the fine samples. They are in descending order on a surface whose parameter
  // runs in the opposite direction to that of the surface from which they were projected.
  Array<double> params;
  // The indices of the fine samples at corners of this surface (see row_corners.h).
  std::vector<int> corners;
  double boundaryMin = 0, boundaryMax = 0;  // range of the parameter that isn't sampled
  /// Whether the last point projected onto this surface was close to it. If so, the search for the
  /// next point starts there.
  bool matched = false;
  Array<SurfaceTessData> tessData;  // fine samples, one record for each line
  Array<double> rows;  // for each line, the value of the parameter that is constant along it
  // The parameters of the selected samples, a subset of params in ascending order.
  Array<double> selectedParams;
};

/// A surface of a row, and the index of its face.
struct RowMember : Body::SurfaceOrientTupel {
  unsigned int face;
};

/// A request to sample a surface together with all surfaces that continue it side by side.
struct RowRequest {
  Face::Surface const* surface;
  bool alongV;
  TessellatorConfig const* config;
  int numHalvings;  // how often maxDist of the configuration is halved before sampling
  SmallArray<RowMember, 1> members;
  // True if the mesh gets only the lines at the two ends of the domain. The caller then measures
  // whether they are enough.
  bool withoutInnerLines = false;
};

/// The number of fine steps (between densely spaced parameters) for each chord of the mesh. With
/// 48, the end of a chord can be chosen with an accuracy of 1/48 of its length. A whole curve has
/// at least this many steps, too.
inline constexpr int STEPS_FOR_A_CHORD = 48;

/// The number of fine steps for each chord when the angle between normals is limited. More steps
/// are needed then, because most of the change of the normal may lie within a small part of the
/// chord.
inline constexpr int STEPS_FOR_A_BENT_CHORD = 256;

/// The largest number of fine (densely spaced) parameters for a surface. Without it, a very small
/// tolerance set by a host would use up all memory.
inline constexpr std::size_t MOST_FINE_PARAMETERS = 65536;

/// The intervals into which a curve is divided before samples are selected. A new interval begins
/// wherever the normal has turned by the angle limit since the last interval began. Each interval
/// has a length and an angle.
struct FineBreaks {
  // Four values fit without a heap allocation. Most curves have a single interval.
  using Values = SmallArray<double, 4>;

  Values params, lengths, angles;
  // For each interval, the number of chords that is needed to stay within maxDist. Where few chords
  // are needed, appendFineParameters appends only every n-th parameter. If this list is empty, it
  // appends all.
  Values chords;

  void add(double param, double length, double angle) {
    params.push_back(param);
    lengths.push_back(length);
    angles.push_back(angle);
  }
};

/// Decides into how many steps appendFineParameters divides each interval of a curve.
struct FineDensity {
  double most;        // largest number of fine steps for the whole curve
  double perLength;   // number of fine steps for each unit of length
  double angleLimit;  // angle limit in radians; used only for intervals in which the normal turns
  // The largest length that a chord may have. It is used only if FineBreaks::chords isn't empty.
  double lengthLimit = std::numeric_limits<double>::infinity();
};

/// Appends the parameters that divide an interval into equal steps, without its ends.
inline void appendBetween(Array<double>& params, double start, double end, int numSteps) {
  for (int k = 1; k < numSteps; ++k) params.push_back(start + k * (end - start) / numSteps);
}

/// Appends densely spaced parameters in each interval: more in longer intervals, and more where the
/// normal turns in the interval or in one next to it. With withBounds, the ends of the intervals
/// are appended, too.
void appendFineParameters(Array<double>& params, FineBreaks const& breaks,
                          FineDensity const& density, bool withBounds);

/// Selects the lines of a surface on which lengths are measured: the outer ones, the longest, and
/// the most bent. The fine parameters of the surface must have been computed before.
void findLongLines(BodyTessellator::SurfaceArrayTessData& data);

/// Sets the fine parameters of a surface whose lines are straight between knots: each interval
/// between knots gets the same number of steps.
void sampleBetweenKnots(BodyTessellator::SurfaceArrayTessData& data, int numSteps);

/// Evaluates all lines of a surface at its fine parameters: the points and the distances between
/// them.
void evaluateLines(BodyTessellator::SurfaceArrayTessData& data);

/// Rounds a number of steps down, to at least 1. Also returns 1 for NaN, which infinite lengths can
/// lead to.
inline int wholeSteps(double count) { return count > 1 ? static_cast<int>(count) : 1; }

/// Returns how many fine steps a configuration needs for each unit of length.
double fineStepsPerLength(TessellatorConfig const& config);

/// True when a configuration limits the angle between normals. Otherwise no normals are computed.
bool limitsNormals(TessellatorConfig const& config);

}  // namespace pxg::geometry
