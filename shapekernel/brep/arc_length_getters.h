// Translates between parameters and shares of arc length, so that points can be spread evenly in
// space. Both classes read the arc-length samples of a face once, when they are made; without
// samples they take parameters for lengths.

#pragma once

#include <memory>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_segment.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

/// For a surface: (a, b) are the shares of the length along u and along v. The first
/// paramByArcLengthBC builds a search tree; after it, threads may ask at the same time.
class SHAPEKERNEL_EXPORT SurfaceArcLengthParamGetter {
 public:
  explicit SurfaceArcLengthParamGetter(Face::Surface const* surface);
  SurfaceArcLengthParamGetter(SurfaceArcLengthParamGetter const& other);
  SurfaceArcLengthParamGetter& operator=(SurfaceArcLengthParamGetter const&) = delete;
  virtual ~SurfaceArcLengthParamGetter();

  /// Of the longest isolines in each direction; -1 without samples.
  void maxArcLengths(double& u, double& v) const;
  void arcLengthBCByParam(Vec2<double>& ab, double u, double v) const;
  void paramByArcLengthBC(Vec2<double>& uv, double a, double b) const;

 protected:
  void buildBaryCoordsTree() const;

 private:
  using BaryCoords = Array<Vec2<double>>;
  using Tree = KdTreeDS<Vec2<double>, BaryCoords>;

  SmartPtr<Face::Surface const> m_surface;
  Array<double> m_samplesU, m_samplesV;
  BaryCoords m_baryCoords;  // (a, b) at the samples, u fastest
  Array<double> m_arcLengthsU, m_arcLengthsV;
  double m_maxArcLengthU = -1, m_maxArcLengthV = -1;
  mutable std::unique_ptr<Tree> m_baryCoordsTree;
};

/// For a trim segment on its surface.
class SHAPEKERNEL_EXPORT SurfaceCurveArcLengthParamGetter {
 public:
  SurfaceCurveArcLengthParamGetter(Face::Surface const* surface,
                                   Face::TrimLoopSegment const* segment);
  virtual ~SurfaceCurveArcLengthParamGetter();

  /// -1 without samples.
  double arcLength() const { return m_arcLength; }
  double arcLengthBCByParam(double t) const;
  double paramByArcLengthBC(double share) const;

 protected:
  /// Interpolates y over the ascending x.
  double interpolationBisection(double at, Array<double> const& x, Array<double> const& y) const;

 private:
  SmartPtr<Face::Surface const> m_surface;
  SmartPtr<Face::TrimLoopSegment const> m_segment;
  Array<double> m_parameters;
  Array<double> m_fractions;
  double m_arcLength = -1;
};

}  // namespace pxg::geometry
