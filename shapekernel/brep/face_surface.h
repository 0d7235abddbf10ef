// The surface of a face, with its neighbours across the four sides of its domain (side.h).
//
// Neighbours hold each other. Sampling fills the arrays here; surfaces in one row share samples.

#pragma once

#include <array>
#include <vector>

#include "shapekernel/brep/face.h"
#include "shapekernel/brep/sample_slots.h"
#include "shapekernel/brep/side.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT Face::Surface final : public NURBSSurface, public Shared {
 public:
  class NeighborIterator;

  /// Takes over the shape; neighbours and arc-length samples stay.
  Surface& operator=(Surface const& other);
  // Take over a surface as NURBSSurface does, and outdate the boxes that depend on it.
  void copy(NURBSSurface const& surface);
  void copyWithoutStuff(NURBSSurface const& surface);
  ~Surface() override;

  // face_surface.cpp
  /// Shape and samples, without neighbours.
  SmartPtr<Surface> getCopy() const;
  /// The face that the surface belongs to. Other faces may share it: when that one lets go of the
  /// surface, it passes to another of them. Null when there is none.
  Face* faceBackRef() const { return m_faceBackRef; }
  /// All faces that share the surface, that one first.
  std::vector<Face*> faces() const;
  bool isShared() const { return m_faceBackRef && m_faceBackRef->m_nextSharer; }
  /// The 2D box of that face.
  BoundingBox<Vec2<double>> trimmedDomain() const;

  Surface* neighbor(unsigned int side) { return m_neighbors[side].get(); }
  Surface const* neighbor(unsigned int side) const { return m_neighbors[side].get(); }
  Surface* nonConstNeighbor(unsigned int side) const { return m_neighbors[side].get(); }
  unsigned int neighborOrientation(unsigned int side) const { return m_neighborOrientations[side]; }
  unsigned int nonConstNeighborOrientation(unsigned int side) const {
    return m_neighborOrientations[side];
  }
  /// The side of the neighbour that links back, 0xFFFFFFFF when that can't be told.
  unsigned int neighborSide(unsigned int side) const;
  /// Decides by the corners, for a neighbour that links back on two sides.
  unsigned int neighborSide(unsigned int side, Surface const* neighbor) const;
  /// Links this side alone; a former neighbour loses its link back.
  void setNeighbor(unsigned int side, Surface* neighbor, unsigned int orientation);
  /// Parts this side from its neighbour, and the neighbour from it.
  void clearNeighbor(unsigned int side);
  /// Walks the row of surfaces that begins behind a side.
  NeighborIterator neighborStart(unsigned int side) const;

  int numSampleSlots() const { return m_sampleSlotsU.size(); }
  void setNumSampleSlots(int const& count) const;
  Array<double>& sampleSlotU(int const& i) const { return m_sampleSlotsU[i]; }
  Array<double>& sampleSlotV(int const& i) const { return m_sampleSlotsV[i]; }
  Array<double>& arcLengthSamplesU() const { return m_arcLengthSamplesU; }
  Array<double>& arcLengthSamplesV() const { return m_arcLengthSamplesV; }
  double maxArcLengthSampleDist() const { return m_maxArcLengthSampleDist; }
  void setMaxArcLengthSampleDist(double distance) const { m_maxArcLengthSampleDist = distance; }
  bool const& changeOrientOfSamplesU() const { return m_changeOrientOfSamples[0]; }
  bool const& changeOrientOfSamplesV() const { return m_changeOrientOfSamples[1]; }

  // face_boxes.cpp
  using NURBSSurface::computeBoundingBox3D;
  /// Of the part over a box in the domain; empty when that is hardly wider than a line.
  BoundingBox<Vec3<double>> computeBoundingBox3D(double tolerance,
                                                 BoundingBox<Vec2<double>> const& box) const;
  /// Those of the faces with them: every edit of the surface calls this.
  void invalidateBoundingBox(int boxes) const override;

  // face_memory.cpp
  /// Also those of all surfaces in the rows through this one.
  void clearSamples() const;
  void clearOwnSamples() const;
  void swapSamples(Surface* other);
  unsigned int sizeInMemory(bool withCaches) const override;
  void compactMemory() override;

 private:
  friend class Face;
  Surface() = default;
  Surface(Surface const& other) = delete;

  /// Before a parameter is reversed: exchanges the neighbours at its two bounds, and notes the new
  /// sense of the other two sides with both partners.
  void reverseLinks(int axis);
  void clearNeighbors();
  void outdateBoxesOfFaces(int boxes) const;
  /// The surface belongs to the face from now on.
  void join(Face& face);
  /// The neighbours stay as long as there is another face.
  void leave(Face& face);

  Face* m_faceBackRef = nullptr;  // the first of those that share the surface
  mutable SampleSlots<double> m_sampleSlotsU, m_sampleSlotsV;
  mutable double m_maxArcLengthSampleDist = 0;
  mutable Array<double> m_arcLengthSamplesU, m_arcLengthSamplesV;
  std::array<bool, 2> m_changeOrientOfSamples{};
  std::array<SmartPtr<Surface>, side::COUNT> m_neighbors;
  std::array<unsigned int, side::COUNT> m_neighborOrientations{};
};

/// The corners of the domain in space. The bits of an index say where: 1 for the upper v, 2 for the
/// upper u.
SHAPEKERNEL_EXPORT std::array<Vec3<double>, 4> cornersOf(NURBSSurface const& surface);

/// Steps from surface to surface, in through one side and out through the opposite one:
///
///   for (auto i = surface.neighborStart(side); !i.stop(); ++i)
///
/// Ends where nothing links back, at the start, and where the row runs into itself.
class SHAPEKERNEL_EXPORT Face::Surface::NeighborIterator {
 public:
  NeighborIterator& operator++() {
    advance();
    return *this;
  }
  NeighborIterator operator++(int) {
    NeighborIterator const old = *this;
    advance();
    return old;
  }
  Surface const* operator->() const { return m_next; }
  Surface const& operator*() const { return *m_next; }
  bool stop() const { return !m_next || m_next == m_start; }

  /// The surface that the walk steps out of, and the side through which it does.
  Surface const* current() const { return m_current; }
  unsigned int side() const { return m_side; }
  /// The code of the side that is crossed.
  unsigned int orientation() const;
  /// Whether the parameter that runs across that side changes its sense there.
  bool swapOtherParameter() const;

 private:
  friend class Surface;
  NeighborIterator(Surface const& start, unsigned int side);
  void advance();
  bool hasPassedNext() const;

  Surface const* m_start;
  Surface const* m_current;
  Surface const* m_next;
  unsigned int m_startSide;
  unsigned int m_side;
  unsigned int m_nextSide;
};

}  // namespace pxg::geometry
