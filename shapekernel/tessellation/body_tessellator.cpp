#include "shapekernel/tessellation/body_tessellator.h"

#include <algorithm>
#include <compare>
#include <numeric>
#include <tuple>
#include <utility>

#include "shapekernel/tessellation/body_segments.h"

namespace pxg::geometry {

VersionInfo const BodyTessellator::s_TessellatorVersion = {1, 0, 1};

BodyTessellator::BodyTessellator(FaceMeshes const& faceMeshes, TessellatorConfig const& config,
                                 Body const& body, FaceConfigMap& faceConfigs, bool multithreaded,
                                 bool nurbsUVs, ProgressReporter* reporter)
    : m_faceMeshes(faceMeshes),
      m_config(soundLimits(config)),
      m_body(&body),
      m_faceConfigMap(&faceConfigs),
      m_reporter(reporter),
      m_multithreaded(multithreaded),
      m_numThreads(0),
      m_nurbsUVs(nurbsUVs) {
  init();
}

BodyTessellator::BodyTessellator(FaceMeshes const& faceMeshes, TessellatorConfig const& config,
                                 Body const& body, FaceConfigMap& faceConfigs, bool multithreaded,
                                 int numThreads, bool nurbsUVs, ProgressReporter* reporter)
    : BodyTessellator(faceMeshes, config, body, faceConfigs,
                      multithreaded && numThreads >= 0 && numThreads != 1, nurbsUVs, reporter) {
  m_numThreads = numThreads;
}

BodyTessellator::BodyTessellator(BodyTessellator const& other) = default;
BodyTessellator::~BodyTessellator() = default;

void BodyTessellator::init() {
  auto const numFaces = static_cast<unsigned int>(m_body->numFaces());
  m_arePlainGrids.resize(numFaces);
  m_faceConfigs.assign(numFaces, m_config);
  for (auto const& [face, config] : *m_faceConfigMap) {
    if (face < numFaces) m_faceConfigs[face] = soundLimits(config);
  }

  std::vector<unsigned int> faces(numFaces);
  std::iota(faces.begin(), faces.end(), 0u);
  std::ranges::stable_sort(faces, [&](unsigned int a, unsigned int b) {
    auto const &x = m_faceConfigs[a], &y = m_faceConfigs[b];
    auto order = std::strong_order(x.maxDist(), y.maxDist());
    if (order == 0) order = std::strong_order(x.maxLength(), y.maxLength());
    if (order == 0) order = std::strong_order(x.maxNormalAngle(), y.maxNormalAngle());
    return order < 0;
  });
  unsigned int group = 0;
  TessellatorConfig const* ofGroup = nullptr;
  for (unsigned int const face : faces) {
    if (ofGroup && *ofGroup != m_faceConfigs[face]) ++group;
    if (!ofGroup || *ofGroup != m_faceConfigs[face]) ofGroup = &m_faceConfigs[face];
    m_surfaceGroups[m_body->face(static_cast<int>(face))->surface()] = group;
  }
  prepareFaceMeshes();
}

void BodyTessellator::prepareFaceMeshes() const {
  for (std::shared_ptr<RawMesh> const& mesh : m_faceMeshes) {
    if (!mesh) continue;
    mesh->clear();
    mesh->createPoints();
    mesh->createTriangles();
    mesh->createNormals();
    if (m_nurbsUVs) mesh->createTexCoords(static_cast<unsigned int>(m_textureUnitForNurbsUVs));
  }
  m_areMeshesPrepared = true;
}

bool BodyTessellator::hasFreshFaceMeshes() const {
  // Checks that the meshes are still empty. m_areMeshesPrepared alone doesn't tell, because another
  // tessellator that uses the same meshes may have filled them.
  auto const isFresh = [](auto const* array) { return array && array->numSlots() == 0; };
  return std::exchange(m_areMeshesPrepared, false) &&
         std::ranges::all_of(m_faceMeshes, [&](std::shared_ptr<RawMesh> const& mesh) {
           return !mesh || (isFresh(mesh->points()) && isFresh(mesh->triangles()));
         });
}

std::shared_ptr<RawMesh> BodyTessellator::getGlobalMesh(ThreadPool* pool) {
  if (!m_globalMesh) tessellate(pool);
  return m_globalMesh;
}

std::vector<unsigned int> const& BodyTessellator::getGlobalEdgeIndicesOfSegment(
    TrimLoopSegment const* segment) const {
  static std::vector<unsigned int> const NONE;
  unsigned int const i = m_segmentEdges ? m_segmentEdges->segments.find(segment) : NO_ID;
  return i == NO_ID ? NONE : m_segmentEdges->edges[i];
}

}  // namespace pxg::geometry
