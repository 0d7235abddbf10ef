// Converts between parameters and fractions of arc length (0 at the start, 1 at the end), so that
// points can be distributed evenly in space. One class does this for surfaces, the other for trim
// segments.
//
// The constructor of each class copies the arc-length samples that the tessellation has stored in
// the surface or segment. Without such samples, lengths are assumed to be proportional to
// parameters.

#pragma once

#include <memory>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_segment.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

/// Converts parameters (u, v) of a surface to (a, b), the fractions of the arc length along u and
/// along v, and back. The first call of paramByArcLengthBC builds a search tree and must have
/// returned before several threads call it at the same time.
class SHAPEKERNEL_EXPORT SurfaceArcLengthParamGetter {
 public:
  explicit SurfaceArcLengthParamGetter(Face::Surface const* surface);
  SurfaceArcLengthParamGetter(SurfaceArcLengthParamGetter const& other);
  SurfaceArcLengthParamGetter& operator=(SurfaceArcLengthParamGetter const&) = delete;
  virtual ~SurfaceArcLengthParamGetter();

  /// Sets u to the length of the longest sample line along u, and v to the length of the longest
  /// sample line along v. Both are -1 when the surface has no arc-length samples.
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
  // For each point of the grid of samples, its arc length along u and along v, as fractions of the
  // lengths of the two sample lines through the point. u changes fastest.
  BaryCoords m_baryCoords;
  Array<double> m_arcLengthsU, m_arcLengthsV;
  double m_maxArcLengthU = -1, m_maxArcLengthV = -1;
  mutable std::unique_ptr<Tree> m_baryCoordsTree;
};

/// Converts parameters of a trim segment to fractions of its arc length on the surface, and back.
class SHAPEKERNEL_EXPORT SurfaceCurveArcLengthParamGetter {
 public:
  SurfaceCurveArcLengthParamGetter(Face::Surface const* surface,
                                   Face::TrimLoopSegment const* segment);
  virtual ~SurfaceCurveArcLengthParamGetter();

  /// Returns the length of the segment on the surface, or -1 when the segment has no arc-length
  /// samples.
  double arcLength() const { return m_arcLength; }
  double arcLengthBCByParam(double t) const;
  double paramByArcLengthBC(double fraction) const;

 protected:
  /// Interpolates linearly between samples (x[i], y[i]): returns the y that belongs to the x `at`.
  /// The values of x must be rising.
  double interpolationBisection(double at, Array<double> const& x, Array<double> const& y) const;

 private:
  SmartPtr<Face::Surface const> m_surface;
  SmartPtr<Face::TrimLoopSegment const> m_segment;
  Array<double> m_parameters;
  Array<double> m_fractions;
  double m_arcLength = -1;
};

}  // namespace pxg::geometry
