#include "shapekernel/brep/body_info.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

constexpr unsigned int VERSION = 21;  // version of the stored format

BodyInfo::FaceInfo::NeighborInfo describeNeighbor(Body const& body,
                                                  Face::TrimLoopSegment const& segment) {
  BodyInfo::FaceInfo::NeighborInfo info;
  if (!isLinked(segment)) return info;
  info.neighborFaceIdx = body.faceIdx(segment.neighbor()->face());
  Array<Vec3<double>> normals;
  info.maxAngle = static_cast<float>(
      segment.maxAngleToNeighbor(lengths::ROUGH_SAMPLING * unitOf(body), normals));

  Vec3<float> sum;
  for (Vec3<double> const& normal : normals) sum += Vec3<float>(normal);
  float const length = sum.length();
  if (length > std::numeric_limits<float>::epsilon()) info.avgNeighborNormal = sum / length;
  for (Vec3<double> const& normal : normals) {
    float const cosine = std::clamp(Vec3<float>(normal).dot(info.avgNeighborNormal), -1.0f, 1.0f);
    float const deviation = std::acos(cosine) / std::numbers::pi_v<float> * 180;
    info.maxNormalDeviation = std::max(info.maxNormalDeviation, deviation);
  }
  return info;
}

BoundingBox<Vec3<float>> toFloat(BoundingBox<Vec3<double>> const& box) {
  if (box.isEmpty()) return {};
  return {Vec3<float>(box.min), Vec3<float>(box.max)};
}

}  // namespace

BodyInfo::BodyInfo() : ItemContainerInfo(VERSION) { fileOriginInfos().emplace_back(); }

void BodyInfo::setInfoFromBody(Body const& body, unsigned int what) {
  if (what & RESIZE) resizeFaceInfo(static_cast<unsigned int>(body.numFaces()));
  if (what & (BOUNDING_BOXES | NEIGHBORS | NORMAL_CONES)) {
    PreparedEvaluation const prepared(body, ParametricBase::EVAL_BEZIER);
    for (int i = 0; i < numFaces(); ++i) describeFace(i, body, what);
  }
  for (int i = 0; i < numFaces(); ++i) m_faceInfos[i].shellId = body.face(i)->shellId();
  if (what & SIZE_IN_MEMORY) setSizeInMemory(body.sizeInMemory(false));
  updateShellIdMap();
  setValid(true);
}

void BodyInfo::describeFace(int i, Body const& body, unsigned int what) {
  Face const& face = *body.face(i);
  FaceInfo& info = m_faceInfos[i];
  if (what & NEIGHBORS) {
    info.neighborInfos.clear();
    forEachSegment(face, [&](Face::TrimLoopSegment const& segment) {
      info.neighborInfos.push_back(describeNeighbor(body, segment));
    });
  }
  double const tolerance = lengths::ROUGH_SAMPLING * unitOf(body);
  if (what & NORMAL_CONES) {
    Vec3<double> axis;
    double angle = 0;
    face.surface()->normalCone(axis, angle, tolerance);
    info.coneAxis = Vec3<float>(axis);
    info.coneAngle = static_cast<float>(angle);
  }
  if (what & BOUNDING_BOXES) info.boundingBox = toFloat(face.boundingBox3D(tolerance));
}

void BodyInfo::setInfoFromDistribution(std::vector<FaceDistributionInfo> const& distribution) {
  m_faceInfos.resize(distribution.size());
  for (std::size_t i = 0; i < distribution.size(); ++i) {
    m_faceInfos[i].shellId = distribution[i].shellId;
    m_faceInfos[i].startTriangleIdx = distribution[i].startTriangleIdx;
    m_faceInfos[i].distributionValue = distribution[i].distributionValue;
    m_faceInfos[i].isASide = distribution[i].isASide != 0;
    m_faceInfos[i].isVisible = distribution[i].isVisible != 0;
  }
}

void BodyInfo::reorderFaces(std::vector<unsigned int> const& order) {
  std::vector<unsigned int> newIndices(m_faceInfos.size());
  std::vector<FaceInfo> reordered;
  reordered.reserve(m_faceInfos.size());
  for (unsigned int const old : order) {
    newIndices[old] = static_cast<unsigned int>(reordered.size());
    reordered.push_back(std::move(m_faceInfos[old]));
  }
  // Updates the indices of neighbour faces. Files can contain indices for which there is no record;
  // these become NO_ID.
  for (FaceInfo& info : reordered) {
    for (FaceInfo::NeighborInfo& neighbor : info.neighborInfos) {
      unsigned int& index = neighbor.neighborFaceIdx;
      index = index < newIndices.size() ? newIndices[index] : NO_ID;
    }
  }
  m_faceInfos = std::move(reordered);
  updateShellIdMap();
}

void BodyInfo::insertFaceInfo(int i, FaceInfo const& info, ZYLString const& fileOrigin) {
  insertItem(m_faceInfos, i, info, fileOrigin);
}

void BodyInfo::insertFaceInfos(int i, BodyInfo const& other) {
  insertItems(m_faceInfos, i, other.m_faceInfos, other);
}

void BodyInfo::updateShellIdMap() {
  m_shellIdMap.clear();
  for (FaceInfo const& info : m_faceInfos) ++m_shellIdMap[info.shellId];
  setDirty();
}

int BodyInfo::numFacesInShell(unsigned int id) const {
  auto const found = m_shellIdMap.find(id);
  return found == m_shellIdMap.end() ? 0 : static_cast<int>(found->second);
}

std::vector<unsigned int> BodyInfo::getShellIDs() const {
  std::vector<unsigned int> ids;
  for (auto const& [id, count] : m_shellIdMap) ids.push_back(id);
  return ids;
}

void BodyInfo::getFaceIndicesOfShell(std::vector<unsigned int>& indices, unsigned int id) const {
  indices.clear();
  if (numFacesInShell(id) == 0) return;
  for (std::size_t i = 0; i < m_faceInfos.size(); ++i) {
    if (m_faceInfos[i].shellId == id) indices.push_back(static_cast<unsigned int>(i));
  }
}

void BodyInfo::getFaceIndicesOfShell(std::set<unsigned int>& indices, unsigned int id) const {
  std::vector<unsigned int> found;
  getFaceIndicesOfShell(found, id);
  indices = std::set<unsigned int>(found.begin(), found.end());
}

}  // namespace pxg::geometry
