// Clears samples that a tessellation has stored in faces, and measures and reduces the memory that
// faces use.

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/memory_size.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

/// Clears the samples of linked segments as well, because both sides of a shared edge must have the
/// same samples.
void Face::clearSamples(unsigned int samples) const {
  if (samples & SURFACE_SAMPLES) m_surface->clearSamples();
  if (!(samples & SEGMENT_SAMPLES)) return;
  forEachSegment(*this, [](TrimLoopSegment const& segment) {
    segment.clearSamples();
    if (segment.neighbor()) segment.neighbor()->clearSamples();
  });
}

void Face::Surface::clearSamples() const {
  clearOwnSamples();
  for (unsigned int const side : side::SEARCH_ORDER) {
    for (NeighborIterator i = neighborStart(side); !i.stop(); ++i) i->clearOwnSamples();
  }
}

void Face::Surface::clearOwnSamples() const {
  m_sampleSlotsU.clearSlots();
  m_sampleSlotsV.clearSlots();
  m_arcLengthSamplesU.clear();
  m_arcLengthSamplesV.clear();
}

void Face::Surface::swapSamples(Surface* other) {
  std::swap(m_sampleSlotsU, other->m_sampleSlotsU);
  std::swap(m_sampleSlotsV, other->m_sampleSlotsV);
  std::swap(m_maxArcLengthSampleDist, other->m_maxArcLengthSampleDist);
  m_arcLengthSamplesU.swap(other->m_arcLengthSamplesU);
  m_arcLengthSamplesV.swap(other->m_arcLengthSamplesV);
  m_changeOrientOfSamples.swap(other->m_changeOrientOfSamples);
}

void Face::compactMemory() { m_trimmingLoops.clearCapacity(); }

void Face::Surface::compactMemory() {
  NURBSSurface::compactMemory();
  m_sampleSlotsU.compactMemory();
  m_sampleSlotsV.compactMemory();
  m_arcLengthSamplesU.clearCapacity();
  m_arcLengthSamplesV.clearCapacity();
}

void Face::TrimLoop::compactMemory() { m_segments.clearCapacity(); }

void Face::TrimLoopSegment::compactMemory() {
  NURBSCurve::compactMemory();
  m_sampleSlots.compactMemory();
  if (m_curve3D) m_curve3D->compactMemory();
}

unsigned int Face::sizeInMemory(bool withCaches) const {
  std::size_t size = sizeof(*this) + m_surface->sizeInMemory(withCaches) +
                     m_trimmingLoops.capacity() * sizeof(m_trimmingLoops[0]);
  for (SmartPtr<TrimLoop> const& loop : m_trimmingLoops) size += loop->sizeInMemory(withCaches);
  return reportedSize(size);
}

unsigned int Face::Surface::sizeInMemory(bool withCaches) const {
  std::size_t const samples = m_arcLengthSamplesU.capacity() + m_arcLengthSamplesV.capacity();
  return reportedSize(NURBSSurface::sizeInMemory(withCaches) + sizeof(*this) -
                      sizeof(NURBSSurface) + m_sampleSlotsU.allocatedBytes() +
                      m_sampleSlotsV.allocatedBytes() + samples * sizeof(double));
}

unsigned int Face::TrimLoop::sizeInMemory(bool withCaches) const {
  std::size_t size = sizeof(*this) + m_segments.capacity() * sizeof(m_segments[0]);
  for (SmartPtr<TrimLoopSegment> const& segment : m_segments) {
    size += segment->sizeInMemory(withCaches);
  }
  return reportedSize(size);
}

unsigned int Face::TrimLoopSegment::sizeInMemory(bool withCaches) const {
  std::size_t size = NURBSCurve::sizeInMemory(withCaches) + sizeof(*this) - sizeof(NURBSCurve) +
                     m_sampleSlots.allocatedBytes();
  for (int slot = 0; slot < numSampleSlots(); ++slot) {
    size += m_sampleSlots[slot].size() * sizeof(PointAkku);
  }
  if (m_curve3D) size += m_curve3D->sizeInMemory(withCaches);
  return reportedSize(size);
}

}  // namespace pxg::geometry
