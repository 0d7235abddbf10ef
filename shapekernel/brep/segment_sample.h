// Samples of trim segments. Samples on the two sides of a shared edge can share one point in space,
// so that the meshes of both faces meet there.

#pragma once

#include "shapekernel/brep/face.h"

namespace pxg::geometry {

/// A point in space that several samples share. It is the mean of all points that were added. Only
/// one thread at a time may add points.
class SHAPEKERNEL_EXPORT Face::PointAkku final : public Shared {
 public:
  PointAkku(PointAkku const&) = default;
  PointAkku& operator=(PointAkku const&) = default;

  void addPoint(Vec3<double> const& p, int times = 1) {
    m_sum += p * times;
    m_numPoints += times;
  }
  /// Returns the mean of the added points, or (0, 0, 0) when no point has been added.
  Vec3<double> point() const {
    return m_numPoints > 0 ? m_sum / double(m_numPoints) : Vec3<double>();
  }
  void reset() {
    m_sum = Vec3<double>();
    m_numPoints = 0;
  }
  int const& numAkkumulatedPoints() const { return m_numPoints; }

 private:
  friend class TrimLoopSegmentSample;
  PointAkku() = default;

  int m_numPoints = 0;
  Vec3<double> m_sum;
};

class SHAPEKERNEL_EXPORT Face::TrimLoopSegmentSample {
 public:
  /// Creates a sample without a point in space.
  TrimLoopSegmentSample() : m_pointAkku(new PointAkku) {}
  TrimLoopSegmentSample(double const& t, Vec2<double> const& uv, Vec3<double> const& point)
      : m_t(t), m_point2D(uv), m_pointAkku(new PointAkku) {
    m_pointAkku->addPoint(point);
  }
  // A copied sample shares its point in space with the original.
  TrimLoopSegmentSample(TrimLoopSegmentSample const&) = default;
  TrimLoopSegmentSample& operator=(TrimLoopSegmentSample const&) = default;
  // A sample that was moved from has no point any more. It may only be assigned to or destroyed.
  TrimLoopSegmentSample(TrimLoopSegmentSample&&) noexcept = default;
  TrimLoopSegmentSample& operator=(TrimLoopSegmentSample&&) noexcept = default;

  /// Returns a copy with a point of its own at the same position in space.
  TrimLoopSegmentSample getCopy() const;
  /// Changes parameter, domain point and point in space. The new point in space also applies to all
  /// samples that share it.
  void setSample(double t, Vec2<double> const& uv, Vec3<double> const& point, bool resetFlags);
  /// Makes the sample share another point. The sample's present point is added to that point, which
  /// moves to the new mean.
  void setPointAkku(PointAkku* akku);
  /// Makes the sample share the point of another sample. That point doesn't move.
  void sharePointOf(TrimLoopSegmentSample const& other) { m_pointAkku = other.m_pointAkku; }

  double t() const { return m_t; }
  Vec2<double> const& point2D() const { return m_point2D; }
  /// Changes the domain point, but leaves the point in space where it is.
  void setPoint2D(Vec2<double> const& uv) { m_point2D = uv; }
  Vec3<double> point() const { return m_pointAkku->point(); }
  PointAkku* pointAkku() const { return m_pointAkku.get(); }
  bool operator<(TrimLoopSegmentSample const& other) const { return m_t < other.m_t; }

  unsigned int flags() const { return m_flags; }
  bool isOnIsoline() const { return has(1); }
  bool mandatory() const { return has(2); }
  bool isEndSample() const { return has(4); }
  bool isSegOnDomainBoundary() const { return has(8); }
  bool isFromNeighbor() const { return has(16); }
  void setOnIsoline(bool on) { set(1, on); }
  void setMandatory(bool on) { set(2, on); }
  void setEndSample(bool on) { set(4, on); }
  void setSegOnDomainBoundary(bool on) { set(8, on); }
  void setFromNeighbor(bool on) { set(16, on); }

 private:
  bool has(unsigned int flag) const { return (m_flags & flag) != 0; }
  void set(unsigned int flag, bool on) { m_flags = on ? m_flags | flag : m_flags & ~flag; }

  double m_t = 0;
  Vec2<double> m_point2D;
  SmartPtr<PointAkku> m_pointAkku;
  unsigned int m_flags = 0;
};

}  // namespace pxg::geometry
