// Copies faces so that the copies are linked with each other like their sources.
//
// A copied face has its segments and samples in the same order as the source. So both faces are
// visited in parallel, and each copied object is recorded together with its source. Sorted by
// source, this record tells which copies have to be linked or have to share a point.

#include <algorithm>

#include "shapekernel/brep/segment_list.h"

namespace pxg::geometry {

namespace {

/// A list of (source, value) pairs, in which the values of a source can be looked up.
template <typename Source, typename T>
class Notes {
 public:
  void add(Source const* source, T* value) { m_notes.emplace_back(source, value); }
  /// Sorts the pairs by source. Values of the same source keep their order.
  void sort() { std::stable_sort(m_notes.begin(), m_notes.end(), isBefore); }
  /// Returns the value that was added last for a source, or null. sort() has to be called before.
  T* find(Source const* source) const {
    auto const end =
        std::upper_bound(m_notes.begin(), m_notes.end(), Note(source, nullptr), isBefore);
    return end != m_notes.begin() && end[-1].first == source ? end[-1].second : nullptr;
  }
  /// For each source with several values, calls visit(value, last) for all values but the last one,
  /// which is passed as `last`. sort() has to be called before.
  template <typename Visit>
  void forEachRepeated(Visit visit) const {
    for (auto first = m_notes.begin(); first != m_notes.end();) {
      auto end = first + 1;
      while (end != m_notes.end() && end->first == first->first) ++end;
      for (; first != end - 1; ++first) visit(*first->second, *end[-1].second);
      first = end;
    }
  }

 private:
  using Note = std::pair<Source const*, T*>;
  static bool isBefore(Note const& a, Note const& b) { return std::less<>()(a.first, b.first); }

  std::vector<Note> m_notes;
};

}  // namespace

struct Body::FaceCopyMaps {
  Notes<Surface, Surface> surfaces;
  Notes<TrimLoopSegment, TrimLoopSegment> segments;
  Notes<Face::PointAkku, Face::TrimLoopSegmentSample> samples;
};

void Body::setMapEntriesForFaceCopy(Face const* source, Face* copy, FaceCopyMaps& maps) {
  maps.surfaces.add(source->surface(), copy->surface());
  forEachSegmentPair(*source, *copy, [&](TrimLoopSegment const& segment, TrimLoopSegment& copied) {
    maps.segments.add(&segment, &copied);
    for (int slot = 0; slot < segment.numSampleSlots(); ++slot) {
      auto const& samples = segment.sampleSlot(slot);
      auto& copies = copied.sampleSlot(slot);
      for (std::size_t i = 0; i < samples.size(); ++i) {
        maps.samples.add(samples[i].pointAkku(), &copies[i]);
      }
    }
  });
}

void Body::completeMapEntries(FaceCopyMaps& maps) {
  maps.surfaces.sort();
  maps.segments.sort();
  maps.samples.sort();
  maps.samples.forEachRepeated(
      [](Face::TrimLoopSegmentSample& sample, Face::TrimLoopSegmentSample const& last) {
        sample.setPointAkku(last.pointAkku());
      });
}

void Body::applyMapEntriesForFaceCopy(Face const* source, Face* copy, FaceCopyMaps const& maps) {
  SmartPtr<Surface> const surface = maps.surfaces.find(source->surface());
  if (copy->surface() != surface.get()) {
    geometry::Face* const owner = surface->faceBackRef();
    copy->setSurface(surface);
    // setSurface has made the copied face the owner of the surface: the face that faceBackRef()
    // returns. If the source face isn't the owner of its surface, the copied face must not be the
    // owner either. Then the former owner gets the surface back.
    if (owner && source->surface()->faceBackRef() != source) owner->setSurface(surface);
  }
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    surface->setNeighbor(side, maps.surfaces.find(source->surface()->neighbor(side)),
                         source->surface()->neighborOrientation(side));
  }
  forEachSegmentPair(*source, *copy, [&](TrimLoopSegment const& segment, TrimLoopSegment& copied) {
    TrimLoopSegment const* const neighbor = segment.neighbor();
    if (!neighbor || neighbor->neighbor() != &segment) return;
    TrimLoopSegment* const copiedNeighbor = maps.segments.find(neighbor);
    if (copiedNeighbor) copied.setNeighbor(copiedNeighbor, segment.hasNeighborSameOrientation());
  });
}

std::vector<SmartPtr<Body::Face>> Body::linkedCopies(Array<unsigned int> const& indices) const {
  std::vector<SmartPtr<Face>> copies;
  copies.reserve(indices.size());
  FaceCopyMaps maps;
  for (unsigned int const i : indices) {
    copies.push_back(m_faces[i]->getCopy());
    setMapEntriesForFaceCopy(m_faces[i].get(), copies.back().get(), maps);
  }
  completeMapEntries(maps);
  for (std::size_t k = 0; k < copies.size(); ++k) {
    applyMapEntriesForFaceCopy(m_faces[indices[k]].get(), copies[k].get(), maps);
  }
  return copies;
}

void Body::copyShellTransforms(Body const& source, std::vector<SmartPtr<Face>> const& faces) {
  std::set<unsigned int> shells;
  for (SmartPtr<Face> const& face : faces) {
    SmartPtr<NURBSSurface::EvalTransform> const transform =
        source.shellEvalTransform(face->shellId());
    if (transform && shells.insert(face->shellId()).second) {
      m_shellEvalTransforms[face->shellId()] = new NURBSSurface::EvalTransform(*transform);
    }
  }
  if (shells.empty()) return;
  for (SmartPtr<Face> const& face : m_faces) {
    if (!shells.contains(face->shellId())) continue;
    face->surface()->setShellEvalTransform(m_shellEvalTransforms[face->shellId()]);
  }
}

void Body::copy(Body const& source, Array<unsigned int> const& indices) {
  if (this == &source) return;
  std::vector<SmartPtr<Face>> copies = source.linkedCopies(indices);
  clear(false);
  m_faces.swap(copies);
  m_nurbsEpsilon = source.m_nurbsEpsilon;
  m_nurbsPointEpsilon = source.m_nurbsPointEpsilon;
  m_nurbsG1MaxAngle = source.m_nurbsG1MaxAngle;
  m_cadIdentifier = source.m_cadIdentifier;
  for (SmartPtr<Face> const& face : m_faces) adopt(*face);
  buildFaceIdxMap();
  copyShellTransforms(source, m_faces);
}

void Body::copyFaces(Body& destination, Array<unsigned int> const& indices) const {
  destination.copy(*this, indices);
}

}  // namespace pxg::geometry
