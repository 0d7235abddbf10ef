// The surface of a face, and its links to the surfaces beyond the four sides of its domain
// (side.h).
//
// Linked surfaces hold references to each other. The tessellation stores its samples in the arrays
// of this class. Surfaces in one surface row are sampled at the same parameters.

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

  /// Copies the shape and the transforms. This surface keeps its neighbours, its arc-length samples
  /// and the samples in slot 0. All other sample slots are removed.
  Surface& operator=(Surface const& other);
  // Replace the shape like the NURBSSurface functions of the same names, and mark the boxes that
  // depend on the surface as outdated.
  void copy(NURBSSurface const& surface);
  void copyWithoutStuff(NURBSSurface const& surface);
  ~Surface() override;

  // Defined in face_surface.cpp:
  /// Returns a copy with the same shape and samples, but without neighbours.
  SmartPtr<Surface> getCopy() const;
  /// Returns the face that the surface belongs to, or null. Several faces may share a surface; then
  /// it belongs to the one that took it last. When that face lets go of the surface, the surface
  /// passes to another of them.
  Face* faceBackRef() const { return m_faceBackRef; }
  /// Returns all faces that share the surface, beginning with faceBackRef().
  std::vector<Face*> faces() const;
  bool isShared() const { return m_faceBackRef && m_faceBackRef->m_nextSharer; }
  /// Returns the box of faceBackRef() in the domain, or the whole domain when the surface belongs
  /// to no face.
  BoundingBox<Vec2<double>> trimmedDomain() const;

  Surface* neighbor(unsigned int side) { return m_neighbors[side].get(); }
  Surface const* neighbor(unsigned int side) const { return m_neighbors[side].get(); }
  Surface* nonConstNeighbor(unsigned int side) const { return m_neighbors[side].get(); }
  unsigned int neighborOrientation(unsigned int side) const { return m_neighborOrientations[side]; }
  unsigned int nonConstNeighborOrientation(unsigned int side) const {
    return m_neighborOrientations[side];
  }
  /// Returns the side of the neighbour that is linked to the given side of this surface. Returns
  /// 0xFFFFFFFF when there is no neighbour, or when the neighbour isn't linked back. Also returns
  /// 0xFFFFFFFF when several sides of the neighbour are linked to this surface and can't be told
  /// apart.
  unsigned int neighborSide(unsigned int side) const;
  /// Returns the side of the neighbour that is linked to the given side of this surface. Used when
  /// two sides of the neighbour are linked to this surface. Compares corners in space to decide
  /// between them, and returns 0xFFFFFFFF when that isn't possible.
  unsigned int neighborSide(unsigned int side, Surface const* neighbor) const;
  /// Sets the neighbour of one side. The neighbour's own link back has to be set by another call. A
  /// former neighbour loses its link to this side. For the orientation code see side.h.
  void setNeighbor(unsigned int side, Surface* neighbor, unsigned int orientation);
  /// Removes the link between this side and its neighbour, in both surfaces.
  void clearNeighbor(unsigned int side);
  /// Starts a walk along the surface row that leaves this surface through a side.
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

  // Defined in face_boxes.cpp:
  using NURBSSurface::computeBoundingBox3D;
  /// Returns the box in space of the region of the surface that lies over a box in the domain. The
  /// result is empty when the box in the domain is narrower than the tolerance.
  BoundingBox<Vec3<double>> computeBoundingBox3D(double tolerance,
                                                 BoundingBox<Vec2<double>> const& box) const;
  /// Marks the boxes of the surface as outdated, and those of the faces that use it. Every edit of
  /// the surface calls this.
  void invalidateBoundingBox(int boxes) const override;

  // Defined in face_memory.cpp:
  /// Clears the samples of this surface and of all surfaces in the two surface rows through it.
  void clearSamples() const;
  void clearOwnSamples() const;
  void swapSamples(Surface* other);
  unsigned int sizeInMemory(bool withCaches) const override;
  void compactMemory() override;

 private:
  friend class Face;
  Surface() = default;
  Surface(Surface const& other) = delete;

  /// Updates the links before the parameter u (axis 0) or v (axis 1) is reversed. The two sides at
  /// the lower and upper bound of this parameter swap their neighbours. The other two sides get new
  /// orientation codes, because they will run in the opposite direction.
  void reverseLinks(int axis);
  void clearNeighbors();
  void outdateBoxesOfFaces(int boxes) const;
  /// Makes faceBackRef() return this face, and adds the face to the list of faces that share the
  /// surface.
  void join(Face& face);
  /// Removes a face from the list of faces that share the surface. When it was the last one, the
  /// links to neighbours are removed.
  void leave(Face& face);

  Face* m_faceBackRef = nullptr;  // first face in the list of faces that share the surface
  mutable SampleSlots<double> m_sampleSlotsU, m_sampleSlotsV;
  mutable double m_maxArcLengthSampleDist = 0;
  mutable Array<double> m_arcLengthSamplesU, m_arcLengthSamplesV;
  std::array<bool, 2> m_changeOrientOfSamples{};
  std::array<SmartPtr<Surface>, side::COUNT> m_neighbors;
  std::array<unsigned int, side::COUNT> m_neighborOrientations{};
};

/// Returns the points in space at the four corners of the domain. Corner 0 is at the lower bounds
/// of u and v, corner 1 at the upper bound of v, corner 2 at the upper bound of u, and corner 3 at
/// both upper bounds.
SHAPEKERNEL_EXPORT std::array<Vec3<double>, 4> cornersOf(NURBSSurface const& surface);

/// Walks along a surface row. Each step enters the next surface through one side and leaves it
/// through the opposite side:
///
///   for (auto i = surface.neighborStart(side); !i.stop(); ++i)
///
/// The walk ends at a side without a mutual link, back at the start, or where the row enters a
/// surface again through the same side.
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

  /// The surface that the last step left, and the side of that surface through which the step went.
  Surface const* current() const { return m_current; }
  unsigned int side() const { return m_side; }
  /// The orientation code (see side.h) of the side that the last step crossed.
  unsigned int orientation() const;
  /// Returns whether the parameter that runs along the surface row has opposite directions in the
  /// two surfaces of the last step.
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
