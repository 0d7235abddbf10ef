// Interchange records: the form in which a host application hands over bodies and curves.
//
// The host fills the records exactly as they are laid out here. Fields named `unused` are free for
// its own use. A list owns its records, and a record owns its arrays and tags. All of these must be
// allocated by operator new. Surfaces are owned by the list of faces, because several faces may
// share one. TarskIO reads the records and can free them.
//
// Records that can't be used are skipped without a message. Their faceIndex or wireIndex is then
// NO_ID. An unusable control point, such as one with NaN, is replaced by the one before it.
//
// Control points are homogeneous: the coordinates multiplied by the weight, then the weight. Knots
// have one of two forms. With multiplicities, there are numKnots distinct rising values. Without
// them (the pointer is null or numKnots is 0), `knots` holds all degree + 1 + numControlPoints
// values of the knot vector.

#pragma once

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/zyl_string.h"

/// A curve in the domain of a surface.
struct VRNCurve2D {
  void* tag = nullptr;
  int degree = 0;
  int numControlPoints = 0;
  int numKnots = 0;
  double* knots = nullptr;
  int* multiplicities = nullptr;
  double* controlPoints = nullptr;  // for each point: u * weight, v * weight, weight
};

/// One segment of a trimming loop: a part of a curve in the domain of the surface.
struct VRNTrimLoopSegment {
  static constexpr unsigned int REVERSED = 1;

  void* tag = nullptr;
  void* unused = nullptr;
  VRNCurve2D* curve = nullptr;
  // The range of curve parameters that the segment covers. Both values must be set. If the range is
  // empty, there is no segment, and the hole or even the whole face is missing.
  double rangeStart = 0;
  double rangeEnd = 0;
  // Segment of the adjacent face along the same edge; not owned.
  VRNTrimLoopSegment* neighbor = nullptr;
  int unused2 = 0;
  unsigned int flags = 0;
};

/// A closed loop: each segment begins where the one before it ends. If a face goes all around a
/// cylinder, its outline has four segments: the two circles, and the seam in both directions. If
/// each circle is a loop of its own, the face is lost, because a circle is a straight line in the
/// domain and encloses nothing there.
struct VRNTrimLoop {
  void* tag = nullptr;
  int numSegments = 0;
  VRNTrimLoopSegment** segments = nullptr;
};

struct VRNSurface {
  static constexpr unsigned int PERIODIC_U = 1;
  static constexpr unsigned int PERIODIC_V = 2;

  void* tag = nullptr;
  int degreeU = 0;
  int degreeV = 0;
  int numControlPointsU = 0;
  int numControlPointsV = 0;
  int numKnotsU = 0;
  int numKnotsV = 0;
  double* knotsU = nullptr;
  // knotsV and multiplicitiesV are never freed, because they may point into the arrays knotsU and
  // multiplicitiesU.
  double* knotsV = nullptr;
  int* multiplicitiesU = nullptr;
  int* multiplicitiesV = nullptr;
  // Holds x * weight, y * weight, z * weight, weight; row by row, u changes fastest.
  double* controlPoints = nullptr;
  unsigned int flags = 0;
  double periodU = 0;
  double periodV = 0;
};

struct VRNFace {
  static constexpr unsigned int REVERSED = 1;

  ZYLString name;
  VRNSurface* surface = nullptr;
  int numLoops = 0;
  VRNTrimLoop** loops = nullptr;  // the outer loop comes first
  unsigned int flags = 0;
  // Set by the conversion: index of the face in the body, or NO_ID if there is none.
  unsigned int faceIndex = pxg::geometry::NO_ID;
};

struct VRNFaceList {
  int numFaces = 0;
  VRNFace** faces = nullptr;
};

/// A curve in space that doesn't belong to a face.
struct VRNCurve3D {
  ZYLString name;
  int degree = 0;
  int numControlPoints = 0;
  int numKnots = 0;
  double* knots = nullptr;
  int* multiplicities = nullptr;
  double* controlPoints = nullptr;  // for each point: x * weight, y * weight, z * weight, weight
  // Set by the conversion: index of the wire in the wire set, or NO_ID if there is none.
  unsigned int wireIndex = pxg::geometry::NO_ID;
};

struct VRNCurveList {
  int numCurves = 0;
  VRNCurve3D** curves = nullptr;
};

// These sizes must not change, because hosts may write the fields by their offsets.
static_assert(sizeof(VRNFace) == 64 && sizeof(VRNSurface) == 96 && sizeof(VRNTrimLoop) == 24);
static_assert(sizeof(VRNTrimLoopSegment) == 56 && sizeof(VRNCurve2D) == 48);
static_assert(sizeof(VRNCurve3D) == 80);
