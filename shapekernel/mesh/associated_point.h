// Points that a reduction has removed from a mesh. Each one is assigned to an edge that is left, so
// that the distance between the reduced mesh and the removed points can be measured.

#pragma once

#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT AssociatedPoint {
 public:
  AssociatedPoint(unsigned int const& point, unsigned int const& edge)
      : m_point(point), m_edge(edge) {}
  AssociatedPoint(AssociatedPoint const&) = default;
  AssociatedPoint& operator=(AssociatedPoint const&) = default;
  virtual ~AssociatedPoint() = default;

  virtual bool isRegular() const = 0;
  virtual bool isBoundary() const = 0;
  /// The feature bits that the point had before it was removed. Only AssociatedFeaturePoint stores
  /// them; all other classes return 0.
  virtual unsigned int feature() const = 0;

  unsigned int const& point() const { return m_point; }
  unsigned int const& getEdge() const { return m_edge; }
  void setEdge(unsigned int const& edge) { m_edge = edge; }

 private:
  unsigned int m_point;
  unsigned int m_edge;
};

class SHAPEKERNEL_EXPORT AssociatedBoundaryPoint : public AssociatedPoint {
 public:
  using AssociatedPoint::AssociatedPoint;

  bool isRegular() const override { return false; }
  bool isBoundary() const override { return true; }
  unsigned int feature() const override { return 0; }
};

class SHAPEKERNEL_EXPORT AssociatedRegularPoint : public AssociatedPoint {
 public:
  AssociatedRegularPoint(unsigned int const& point, unsigned int const& edge,
                         Array<unsigned int> const& ring)
      : AssociatedPoint(point, edge), m_ring(ring) {}

  bool isRegular() const override { return true; }
  bool isBoundary() const override { return false; }
  unsigned int feature() const override { return 0; }

  /// The neighbours of the point at the time when it was removed.
  Array<unsigned int> const& ring() const { return m_ring; }

 private:
  Array<unsigned int> m_ring;
};

class SHAPEKERNEL_EXPORT AssociatedFeaturePoint : public AssociatedRegularPoint {
 public:
  AssociatedFeaturePoint(unsigned int const& point, unsigned int const& edge,
                         Array<unsigned int> const& ring, unsigned int const& feature)
      : AssociatedRegularPoint(point, edge, ring), m_feature(feature) {}

  unsigned int feature() const override { return m_feature; }

 private:
  unsigned int m_feature;
};

}  // namespace pxg::geometry
