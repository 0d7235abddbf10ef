// Rows of surfaces that continue each other: across their u-sides, so that they share lines of
// constant v, or across their v-sides. All surfaces of a row are sampled at the same places, so
// that their lines meet on the sides between them.
//
// A sampling direction is called alongV where v values are sought, whatever the row started with:
// on a surface whose parameters are crossed against the start, v takes the place of u.

#pragma once

#include <limits>
#include <list>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

/// A line on a surface, or any other row of points in space, at all fine parameters.
struct BodyTessellator::SurfaceTessData {
  Array<Vec3<double>> points;
  Array<Vec3<double>> normals;  // only while the angle between normals counts
  BitField validNormals;
  Array<double> distances;  // from each point to the next
  /// Along the sampling direction, at every so many points; below 0 where there is none.
  Array<double> curvatures;
  int curvatureStep = 1;
};

/// One surface of a row.
struct BodyTessellator::SurfaceArrayTessData {
  Surface const* surface = nullptr;
  unsigned int orientation = 0;  // against the surface that the row started with
  bool reversed = false;         // the parameter across the row falls in the order of the row
  bool alongV = false;
  Array<double> params;                     // fine, descending where the surface runs the other way
  double boundaryMin = 0, boundaryMax = 0;  // of the other parameter
  bool matched = false;
  Array<SurfaceTessData> tessData;  // one for each line
  Array<double> rows;               // the other parameter of these lines
  Array<double> selectedParams;     // ascending
};

/// A surface of a row, and the face that it belongs to.
struct RowMember : Body::SurfaceOrientTupel {
  unsigned int face;
};

/// A row that is to be sampled: the one through a surface.
struct RowRequest {
  Face::Surface const* surface;
  bool alongV;
  TessellatorConfig const* config;
  int numHalvings;  // of the distance in the configuration
  SmallArray<RowMember, 1> members;
};

/// Chords are chosen to a fraction of their length: that many steps for each are fine enough. There
/// are no fewer for a whole curve.
inline constexpr int STEPS_FOR_A_CHORD = 48;

/// The same where normals are limited: most of a turn may lie in a small part of the chord.
inline constexpr int STEPS_FOR_A_TURN = 256;

/// No more than this many fine parameters for a surface: tolerances from outside may ask for any
/// number.
inline constexpr std::size_t MOST_FINE_PARAMETERS = 65536;

/// Where a curve is divided before samples are chosen: at its ends, and wherever the normal has
/// turned by the limit since the division before. Lengths and angles belong to the intervals.
struct FineBreaks {
  using Values = SmallArray<double, 4>;  // mostly there is one interval

  Values params, lengths, angles;
  Values chords;  // that the distance limit asks for; without them all steps are taken

  void add(double param, double length, double angle) {
    params.push_back(param);
    lengths.push_back(length);
    angles.push_back(angle);
  }
};

/// How finely the intervals are divided.
struct FineDensity {
  double most;        // steps in all
  double perLength;   // steps for each unit of length
  double angleLimit;  // in radians; only looked at where angles are above 0
  double shortest = std::numeric_limits<double>::infinity();  // chord that a length limit gives
};

/// Divides each interval by its length, and finer where the normal turns, there and next to it.
/// With the inner bounds, they become parameters as well.
void appendFineParameters(Array<double>& params, FineBreaks const& breaks,
                          FineDensity const& density, bool withBounds);

/// Chooses the lines of a surface along which lengths are measured, by its fine parameters.
void findLongLines(BodyTessellator::SurfaceArrayTessData& data);

/// Points and distances of all lines of a surface at its fine parameters.
void evaluateLines(BodyTessellator::SurfaceArrayTessData& data);

/// At least one, also where an infinite length has left no number.
inline int wholeSteps(double count) { return count > 1 ? static_cast<int>(count) : 1; }

/// Fine steps for each unit of length.
double fineStepsPerLength(TessellatorConfig const& config);

/// Whether normals are looked at: not while any angle between them is allowed.
bool limitsNormals(TessellatorConfig const& config);

}  // namespace pxg::geometry
