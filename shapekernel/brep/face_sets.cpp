// Moves faces out of a body and back again, and splits a body into its connected components.

#include <functional>
#include <numeric>
#include <queue>

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/shared_list.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

/// Returns the neighbour of a segment if it lies on a face outside of the body, else null.
Face::TrimLoopSegment* neighborOutside(Body const& body, Face::TrimLoopSegment& segment) {
  bool const isOutside = isLinked(segment) && body.faceIdx(segment.neighbor()->face()) == NO_ID;
  return isOutside ? segment.neighbor() : nullptr;
}

void freeSamples(Face::TrimLoopSegment& segment) {
  for (int i = 0; i < segment.numSampleSlots(); ++i) segment.sampleSlot(i).fullClear();
}

/// Returns the start face and all faces that are connected with it through linked segments,
/// directly or through other faces. Marks them in isReached.
///
/// Each step adds the face with the lowest index among those that have been reached but not yet
/// added. This way, the order of the result doesn't depend on the order of the links.
Array<unsigned int> connectedFaces(Body const& body, unsigned int start,
                                   std::vector<bool>& isReached) {
  Array<unsigned int> faces;
  std::priority_queue<unsigned int, std::vector<unsigned int>, std::greater<>> pending;
  auto const reach = [&](unsigned int i) {
    if (i == NO_ID || isReached[i]) return;
    isReached[i] = true;
    pending.push(i);
  };
  reach(start);
  while (!pending.empty()) {
    faces.push_back(pending.top());
    pending.pop();
    geometry::Face const& face = *body.face(static_cast<int>(faces.back()));
    forEachSegment(face, [&](Face::TrimLoopSegment const& segment) {
      if (isLinked(segment)) reach(body.faceIdx(segment.neighbor()->face()));
    });
  }
  return faces;
}

}  // namespace

void Body::cutFaces(Body& cutBody, Array<unsigned int>& newIndices,
                    Array<unsigned int> const& indices, bool keepIfEmpty) {
  if (&cutBody != this) cutBody.clear(false);
  if (&cutBody == this || (indices.empty() && keepIfEmpty)) {
    newIndices.resize(m_faces.size());
    std::iota(newIndices.begin(), newIndices.end(), 0);
    return;
  }
  for (unsigned int const i : indices) {
    m_faces[i]->m_body = &cutBody;
    cutBody.m_faces.push_back(m_faces[i]);
  }
  cutBody.buildFaceIdxMap();
  cutBody.copyShellTransforms(*this, cutBody.m_faces);
  deleteFaces(newIndices, indices);

  for (SmartPtr<Face> const& face : m_faces) {
    forEachSegment(*face, [&](TrimLoopSegment& segment) {
      SmartPtr<TrimLoopSegment> const neighbor = neighborOutside(*this, segment);
      if (!neighbor) return;
      segment.setNeighbor(nullptr);
      freeSamples(segment);
      freeSamples(*neighbor);
    });
  }
}

void Body::restoreBody(Body& cutBody, Array<unsigned int> const& indices) {
  if (&cutBody == this) return;
  for (SmartPtr<Face> const& face : putBack(m_faces, cutBody.m_faces, indices)) {
    adopt(*face);
    unsigned int const shell = face->shellId();
    if (SmartPtr<NURBSSurface::EvalTransform> const own = shellEvalTransform(shell)) {
      face->surface()->setShellEvalTransform(own);
    } else if (SmartPtr<NURBSSurface::EvalTransform> const kept =
                   cutBody.shellEvalTransform(shell)) {
      setShellEvalTransform(shell, kept);
    }
  }
  buildFaceIdxMap();
  cutBody.clear(true);
}

Array<Body*> Body::separateFaceSets(bool takeOverLinks) const {
  Array<Body*> bodies;
  std::vector<bool> isReached(m_faces.size());
  std::vector<Face*> copies(m_faces.size());
  for (unsigned int i = 0; i < m_faces.size(); ++i) {
    if (isReached[i]) continue;
    Array<unsigned int> const indices = connectedFaces(*this, i, isReached);
    Body& body = *bodies.emplace_back(new Body);
    body.m_faces = linkedCopies(indices);
    body.buildFaceIdxMap();
    body.copyShellTransforms(*this, body.m_faces);
    for (std::size_t k = 0; k < indices.size(); ++k) {
      copies[indices[k]] = body.face(static_cast<int>(k));
      copies[indices[k]]->m_body = &body;
    }
  }
  if (!takeOverLinks) return bodies;

  for (std::size_t i = 0; i < m_faces.size(); ++i) {
    forEachSegmentPair(*m_faces[i], *copies[i],
                       [&](TrimLoopSegment& source, TrimLoopSegment& copy) {
                         TrimLoopSegment* const neighbor = neighborOutside(*this, source);
                         if (!neighbor || neighbor->neighbor() != &source) return;
                         copy.setNeighbor(neighbor, source.hasNeighborSameOrientation());
                         for (int slot = 0; slot < source.numSampleSlots(); ++slot) {
                           auto& samples = copy.sampleSlot(slot);
                           for (std::size_t s = 0; s < samples.size(); ++s) {
                             samples[s].setPointAkku(source.sampleSlot(slot)[s].pointAkku());
                           }
                         }
                       });
  }
  return bodies;
}

}  // namespace pxg::geometry
