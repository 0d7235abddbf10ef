// Data that a surface keeps in addition to its definition. This header is separate so that programs
// that use NURBSSurface needn't compile it.

#pragma once

#include "shapekernel/surfaces/bezier_patches.h"
#include "shapekernel/surfaces/nurbs_surface.h"
#include "shapekernel/surfaces/patch_samples.h"
#include "shapekernel/surfaces/sample_estimates.h"

namespace pxg::geometry {

/// Properties that were computed for the present shape. They are discarded when it changes.
struct NURBSSurface::Known {
  struct {
    bool isKnown = false;
    bool along[2] = {};
  } closedness;
  Planarity planarity = Planarity::UNKNOWN;
  int degeneratedSides = -1;  ///< bits of DegeneratedSide; -1 if not yet computed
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
  Array<double> unrolledKnots[2];  ///< data of the feature EVAL_NURBS
  BezierPatches patches;           ///< data of the feature EVAL_BEZIER
  Array<Isoline> isolines;         ///< data of the feature EVAL_FIXED_PARAMETER
  int currentIsoline = 0;
  bool isEstimationEnabled = false;  ///< true while the feature EVAL_NUM_SAMPLES_ESTIMATION is on
};

inline NURBSSurface::Known& NURBSSurface::known() const { return caches().known; }

}  // namespace pxg::geometry
