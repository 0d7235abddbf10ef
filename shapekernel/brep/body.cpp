// Operations on all faces of a body: indices, tolerances, shells, boxes and evaluation features.

#include "shapekernel/brep/body.h"

#include <numeric>
#include <unordered_map>

#include "shapekernel/brep/body_face.h"
#include "shapekernel/brep/memory_size.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

Array<unsigned int> allFaces(Body const& body) {
  Array<unsigned int> indices(body.numFaces());
  std::iota(indices.begin(), indices.end(), 0);
  return indices;
}

}  // namespace

Body::Body() = default;

Body::Body(Body const& other) { copy(other, allFaces(other)); }

Body& Body::operator=(Body const& other) {
  copy(other, allFaces(other));
  return *this;
}

Body::~Body() { clear(true); }

Body::Face* Body::createFace(unsigned int index) {
  SmartPtr<Face> const face = new Face;
  adopt(*face);
  unsigned int const position = std::min(index, static_cast<unsigned int>(m_faces.size()));
  // Allocates the entry for the map from faces to indices before the list of faces changes. If
  // there is no memory for the entry, neither the list nor the map has changed.
  decltype(m_face2IdxMap) entry{{face.get(), position}};
  m_faces.insert(m_faces.begin() + position, face);
  if (position + 1 < m_faces.size()) shiftIndices(position, 1);
  m_face2IdxMap.merge(entry);
  return face.get();
}

unsigned int Body::faceIdx(geometry::Face const* face) const {
  auto const found = m_face2IdxMap.find(face);
  return found == m_face2IdxMap.end() ? NO_ID : found->second;
}

unsigned int Body::faceIdx(Surface const* surface) const {
  return surface && surface->faceBackRef() ? faceIdx(surface->faceBackRef()) : NO_ID;
}

void Body::buildFaceIdxMap() {
  m_face2IdxMap.clear();
  updateFaceIdxMap(0);
}

void Body::updateFaceIdxMap(std::size_t first) {
  for (std::size_t i = first; i < m_faces.size(); ++i) {
    m_face2IdxMap[m_faces[i].get()] = static_cast<unsigned int>(i);
  }
}

void Body::shiftIndices(unsigned int first, int step) {
  for (auto& [face, index] : m_face2IdxMap) {
    if (index >= first) index += step;
  }
}

void Body::adopt(Face& face) {
  face.m_body = this;
  face.setNurbsEpsilon(m_nurbsEpsilon);
  face.setNurbsPointEpsilon(m_nurbsPointEpsilon);
  face.setNurbsG1MaxAngle(m_nurbsG1MaxAngle);
}

void Body::release(std::span<SmartPtr<Face> const> faces) {
  std::unordered_map<Surface const*, geometry::Face*> heirs;
  for (SmartPtr<Face> const& face : faces) {
    if (face->m_body == this) face->m_body = nullptr;
    SmartPtr<Surface> const surface = face->surface();
    if (!surface->isShared()) continue;
    auto const [heir, isNew] = heirs.try_emplace(surface.get(), nullptr);
    if (isNew) {
      auto const sharers = surface->faces();
      auto const stays = [&](geometry::Face const* sharer) { return faceIdx(sharer) != NO_ID; };
      auto const found = std::ranges::find_if(sharers, stays);
      if (found != sharers.end()) heir->second = *found;
    }
    if (!heir->second) continue;
    face->setSurface(surface->getCopy());
    heir->second->setSurface(surface);
  }
}

void Body::unshareSurfaces() {
  for (SmartPtr<Face> const& face : m_faces) face->unshareSurface();
}

void Body::setNurbsEpsilon(double epsilon) const {
  m_nurbsEpsilon = epsilon;
  for (SmartPtr<Face> const& face : m_faces) face->setNurbsEpsilon(epsilon);
}

void Body::setNurbsPointEpsilon(double epsilon) const {
  m_nurbsPointEpsilon = epsilon;
  for (SmartPtr<Face> const& face : m_faces) face->setNurbsPointEpsilon(epsilon);
}

void Body::setNurbsG1MaxAngle(double degrees) const {
  m_nurbsG1MaxAngle = degrees;
  for (SmartPtr<Face> const& face : m_faces) face->setNurbsG1MaxAngle(degrees);
}

Array<unsigned int> Body::shellIds() const {
  Array<unsigned int> ids;
  std::set<unsigned int> seen;
  for (SmartPtr<Face> const& face : m_faces) {
    if (seen.insert(face->shellId()).second) ids.push_back(face->shellId());
  }
  return ids;
}

Array<unsigned int> Body::facesOfShell(unsigned int id) const {
  Array<unsigned int> indices;
  for (std::size_t i = 0; i < m_faces.size(); ++i) {
    if (m_faces[i]->shellId() == id) indices.push_back(static_cast<unsigned int>(i));
  }
  return indices;
}

void Body::setShellEvalTransform(unsigned int id, SmartPtr<NURBSSurface::EvalTransform> transform) {
  m_shellEvalTransforms[id] = transform;
  for (SmartPtr<Face> const& face : m_faces) {
    if (face->shellId() == id) face->surface()->setShellEvalTransform(transform);
  }
}

SmartPtr<NURBSSurface::EvalTransform> Body::shellEvalTransform(unsigned int id) const {
  auto const found = m_shellEvalTransforms.find(id);
  return found == m_shellEvalTransforms.end() ? nullptr : found->second;
}

BoundingBox<Vec3<double>> const& Body::boundingBox(double tolerance) const {
  computeBoundingBox(tolerance);
  return m_boundingBox;
}

void Body::computeBoundingBox(double tolerance) const {
  m_boundingBox = {};
  for (SmartPtr<Face> const& face : m_faces) m_boundingBox.extend(face->boundingBox3D(tolerance));
}

void Body::invalidateBoundingBox(int boxes) const {
  for (SmartPtr<Face> const& face : m_faces) face->invalidateBoundingBox(boxes);
}

int Body::enableEvaluation(int features) const {
  int enabled = 0;
  for (SmartPtr<Face> const& face : m_faces) {
    enabled |= face->enableEvaluation(features);
    TrimLoop const& cuts = *face->uvCutSegments();
    for (int i = 0; i < cuts.numSegments(); ++i) {
      enabled |= cuts.segment(i)->enableEvaluation(features);
    }
  }
  return enabled;
}

void Body::disableEvaluation(int features) const {
  for (SmartPtr<Face> const& face : m_faces) {
    face->disableEvaluation(features);
    TrimLoop const& cuts = *face->uvCutSegments();
    for (int i = 0; i < cuts.numSegments(); ++i) cuts.segment(i)->disableEvaluation(features);
  }
}

void Body::limitKnotMultiplicity(double const& tolerance) {
  unshareSurfaces();
  for (SmartPtr<Face> const& face : m_faces) face->limitKnotMultiplicity(tolerance);
}

bool Body::isClosed() const {
  bool isClosed = true;
  for (SmartPtr<Face> const& face : m_faces) {
    forEachSegment(static_cast<Face const&>(*face), [&](TrimLoopSegment const& segment) {
      isClosed = isClosed && segment.neighbor() && segment.neighbor()->face();
    });
  }
  return isClosed;
}

void Body::clear(bool freeMemory) {
  for (SmartPtr<Face> const& face : m_faces) {
    if (face->m_body == this) face->m_body = nullptr;
  }
  m_faces.clear();
  if (freeMemory) m_faces.shrink_to_fit();
  m_face2IdxMap.clear();
  m_shellEvalTransforms.clear();
}

unsigned int Body::sizeInMemory(bool withCaches) const {
  std::size_t size = sizeof(*this) + m_faces.capacity() * sizeof(m_faces[0]);
  for (SmartPtr<Face> const& face : m_faces) size += face->sizeInMemory(withCaches);
  return reportedSize(size);
}

void Body::compactMemory() {
  m_faces.shrink_to_fit();
  for (SmartPtr<Face> const& face : m_faces) face->compactMemory();
}

}  // namespace pxg::geometry
