// Interchange records: how a host hands over bodies and curves of any origin.
//
// Hosts fill the records as they lie in memory here; fields without a name are theirs. A list owns
// its records, records own their arrays and tags, and all of these come from operator new. Surfaces
// belong to the list of faces, which may share them. TarskIO reads the records and frees them.
//
// What can't be used is left out without a word: such a face keeps the index NO_ID. A control point
// that is no number takes the place of the one before it.
//
// Control points are homogeneous: coordinates times weight, then the weight. Knots come in one of
// two forms: with multiplicities, as numKnots rising values; without (null, or numKnots 0), as the
// whole knot vector of degree + 1 + numControlPoints values.

#pragma once

#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/zyl_string.h"

/// In the parameter plane of a surface.
struct VRNCurve2D {
  void* tag = nullptr;
  int degree = 0;
  int numControlPoints = 0;
  int numKnots = 0;
  double* knots = nullptr;
  int* multiplicities = nullptr;
  double* controlPoints = nullptr;  // u w, v w, w
};

/// A piece of a trimming loop.
struct VRNTrimLoopSegment {
  static constexpr unsigned int REVERSED = 1;

  void* tag = nullptr;
  void* unused = nullptr;
  VRNCurve2D* curve = nullptr;
  // The piece of the curve between two of its parameters. Set both: without a length there is no
  // segment, and the hole or the whole face is missing.
  double rangeStart = 0;
  double rangeEnd = 0;
  VRNTrimLoopSegment* neighbor = nullptr;  // of the adjacent face, along the same edge; not owned
  int unused2 = 0;
  unsigned int flags = 0;
};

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
  // Those of v are never freed: they may lie in the blocks of u.
  double* knotsV = nullptr;
  int* multiplicitiesU = nullptr;
  int* multiplicitiesV = nullptr;
  double* controlPoints = nullptr;  // x w, y w, z w, w; row by row, u fastest
  unsigned int flags = 0;
  double periodU = 0;
  double periodV = 0;
};

struct VRNFace {
  static constexpr unsigned int REVERSED = 1;

  ZYLString name;
  VRNSurface* surface = nullptr;
  int numLoops = 0;
  VRNTrimLoop** loops = nullptr;  // the outer one first
  unsigned int flags = 0;
  unsigned int faceIndex =
      pxg::geometry::NO_ID;  // set by the conversion: the face of the body, if there is one
};

struct VRNFaceList {
  int numFaces = 0;
  VRNFace** faces = nullptr;
};

/// A free curve in space.
struct VRNCurve3D {
  ZYLString name;
  int degree = 0;
  int numControlPoints = 0;
  int numKnots = 0;
  double* knots = nullptr;
  int* multiplicities = nullptr;
  double* controlPoints = nullptr;  // x w, y w, z w, w
  unsigned int wireIndex =
      pxg::geometry::NO_ID;  // set by the conversion: the wire of the set, if there is one
};

struct VRNCurveList {
  int numCurves = 0;
  VRNCurve3D** curves = nullptr;
};

// Hosts may fill the records by their offsets.
static_assert(sizeof(VRNFace) == 64 && sizeof(VRNSurface) == 96 && sizeof(VRNTrimLoop) == 24);
static_assert(sizeof(VRNTrimLoopSegment) == 56 && sizeof(VRNCurve2D) == 48);
static_assert(sizeof(VRNCurve3D) == 80);
