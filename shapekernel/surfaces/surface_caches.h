// What a surface keeps beside its definition. No host needs to compile it.

#pragma once

#include "shapekernel/surfaces/bezier_patches.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/patch_samples.h"
#include "shapekernel/surfaces/sample_estimates.h"

namespace pxg::geometry {

/// Found out about the present shape.
struct NURBSSurface::Known {
  struct {
    bool isKnown = false;
    bool along[2] = {};
  } closedness;
  Planarity planarity = Planarity::UNKNOWN;
  int degeneratedSides = -1;  ///< -1 while unknown
  bool g1DiscontinuitiesValid = false;
  Array<double> g1Discontinuities[2];
  SampleEstimates estimates;
  PatchSamples patchSamples;
};

struct NURBSSurface::Caches {
  Known known;
  struct {
    bool isDomainKnown = false;
    bool isSpaceKnown = false;
    BoundingBox<Uv> domain;
    BoundingBox<Vec> space;
  } boxes;
  Array<double> unrolledKnots[2];  ///< EVAL_NURBS
  BezierPatches patches;           ///< EVAL_BEZIER
  Array<Isoline> isolines;         ///< EVAL_FIXED_PARAMETER
  int currentIsoline = 0;
  bool isEstimationEnabled = false;  ///< EVAL_NUM_SAMPLES_ESTIMATION
};

inline NURBSSurface::Known& NURBSSurface::known() const { return caches().known; }

}  // namespace pxg::geometry
