// The last stage of a tessellation: joins the face meshes, removes points along shared edges that
// the shape doesn't need, and removes the same points from the face meshes.

#include <algorithm>
#include <numbers>

#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/reduction/reducer.h"
#include "shapekernel/tessellation/global_mesh.h"

namespace pxg::geometry {

namespace {

/// Removes the edge features on open borders. With them, the reduction could not remove points
/// there.
void clearBorderFeatures(RawMesh& mesh) {
  Topology const topology = mesh.topology();
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    // Triangle t owns the three edges 3 * t to 3 * t + 2, so triangle 4 has the edges 12, 13 and
    // 14.
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      bool const isBorder = topology.neighbor(e) == NEIGHBOR_BOUNDARY;
      if (isBorder && topology.features[e] != 0) mesh.setEdgeFeature(e, 0);
    }
  });
}

}  // namespace

// Returns false once the user cancels. Without data or a reporter there is nobody to ask, so the
// reduction goes on.
bool BodyTessellator::seamReductionProgressCB(ReduceData::ProgressData* data) {
  if (!data || !data->reporter) return true;
  // The range goes to the reporter only when the total has changed.
  if (data->total != data->lastTotal) {
    data->reporter->setRange(data->total);
    data->lastTotal = data->total;
  }
  data->reporter->setStep(data->current);
  return !data->reporter->checkUserCancel();
}

// Returns false when the reduction could not be prepared or didn't finish. m_globalMesh is set by
// then, but gets no segment edges or texture coordinates. A skipped reduction counts as done.
bool BodyTessellator::reduceFaceBoundariesOfGlobalMesh(StageRunner& stage) const {
  stage.begin("Building global mesh", 1);
  if (m_reporter) {
    m_reporter->setStep(0);
    m_reporter->setAllowUserCancel(false);
  }
  m_globalMesh = std::make_shared<RawMesh>(0);
  GlobalMeshLinks links = createGlobalMesh(*m_globalMesh, stage);
  repairCrowdedEdges(links, stage);

  bool isDone = true;
  if (m_config.applySeamReduction() && !m_onlyGridFaces && m_globalMesh->numTriangles() > 0) {
    // Must be built before the reduction, because reduceFaceMeshes looks up the face points of
    // global points that are gone by then.
    GlobalPointInfo const pointInfos(links.points, m_globalMesh->maxPointId() + 1, stage);
    pinSharedEdgeEnds(pointInfos);
    if (m_reporter) {
      m_reporter->setMessage("Prepare seam reduction");
      m_reporter->setAllowUserCancel(false);
    }
    Array<RemovalData> removals;
    isDone = reduceSeams(removals, static_cast<unsigned int>(links.numBoundaryPoints));
    m_globalMesh->doUpdateNeighborInfo(false);
    // Only a finished reduction is repeated in the face meshes. Otherwise they keep all their
    // points.
    if (isDone) reduceFaceMeshes(removals, pointInfos, stage);
  }
  // Unpins all points. The pins were only for this reduction, and a later one by the host could not
  // remove pinned points.
  m_globalMesh->points()->forEachUsed(
      [&](unsigned int p) { m_globalMesh->setPointPinned(p, false); });
  if (!isDone) return false;
  // Must follow the reduction, since it lists edges between the points that are left. It also
  // takes the segments out of links.sharedPoints, so later steps can't read them there.
  listSegmentEdges(links.sharedPoints, stage);
  if (m_nurbsUVs) addTexCoordsToGlobalMesh(links);
  return true;
}

void BodyTessellator::pinSharedEdgeEnds(GlobalPointInfo const& pointInfos) const {
  clearBorderFeatures(*m_globalMesh);
  m_globalMesh->points()->forEachUsed([&](unsigned int p) {
    std::size_t const numFacePoints = pointInfos.facePoints(p).size();
    // An inner point with two face points, one from each side of a seam, stays removable. One with
    // three, as in a corner where three faces meet, is pinned.
    bool const isEdgeEnd = m_globalMesh->boundaryPoint(p) ? numFacePoints == 2 : numFacePoints > 2;
    if (isEdgeEnd) m_globalMesh->setPointPinned(p, true);
  });
}

bool BodyTessellator::reduceSeams(Array<RemovalData>& removals,
                                  unsigned int numBoundaryPoints) const {
  double maxDist = m_config.maxDist(), maxLength = m_config.maxLength();
  // The seams border on faces with their own configurations, so the smallest limits count for the
  // edge length: 0.1 for the body and 0.02 for one face give 0.02.
  for (TessellatorConfig const& config : m_faceConfigs) {
    maxDist = std::min(maxDist, config.maxDist());
    maxLength = std::min(maxLength, config.maxLength());
  }
  ReduceData::ProgressData progress;
  progress.total = numBoundaryPoints;
  progress.reporter = m_reporter;

  ReduceData data;
  data.setMaxDistance(static_cast<float>(0.5 * m_config.maxDist()));
  // The smaller product wins. With maxLength 10 and factor 0.5, maxDist 0.02 and factor 100, the
  // limit is min(5, 2) = 2.
  data.setMaxEdgeLength(static_cast<float>(std::min(maxLength * m_config.seamReductionFactor2(),
                                                    maxDist * m_config.seamReductionFactor1())));
  // The configuration has this angle in degrees, but the reducer gets radians: 18 degrees become
  // about 0.314.
  data.setMaxNormalDeviation(
      static_cast<float>(m_config.maxNormalAngle() * std::numbers::pi / 180));
  data.setMaxDihedralAngle(static_cast<float>(std::numbers::pi / 6));
  data.setFeatureAngle(0);
  data.allowBoundaryVertexRemoval(true);
  // Points inside the faces must stay. Only borders and feature edges may lose points.
  data.allowRegularVertexRemoval(false);
  data.allowBoundaryEdgeCollapse(true);
  data.allowFeatureEdgeCollapse(true);
  data.allowRegularEdgeCollapse(false);
  data.allowBoundaryVertexMoveToRegular(false);
  // The callback gets the address of a local variable, so `progress` must outlive the call of
  // reduce.
  data.setProgressCallback(seamReductionProgressCB, &progress);

  Reducer reducer({m_globalMesh.get()}, {nullptr}, data);
  Array<Array<unsigned int>> featureEdges;
  if (!reducer.prepareReduction(featureEdges)) return false;
  if (m_reporter) m_reporter->setMessage("Reducing seams");
  bool const isDone = reducer.reduce(removals);
  // Runs after an unfinished reduction too, which is why the result is kept until here.
  reducer.cleanUpReduction();
  return isDone;
}

// First sorts the removals by face, then repeats them in each face mesh as edge collapses. So the
// seams of the face meshes keep matching the global mesh.
void BodyTessellator::reduceFaceMeshes(Array<RemovalData> const& removals,
                                       GlobalPointInfo const& pointInfos,
                                       StageRunner& stage) const {
  struct Collapse {
    unsigned int from, to;
  };
  std::vector<std::vector<Collapse>> collapses(m_faceMeshes.size());
  // The order of the removals must be kept. If 5 goes into 6 and then 6 into 7, the reverse order
  // would find no edge from 5 to 6 any more.
  for (RemovalData const& removal : removals) {
    for (auto const& [face, from] : pointInfos.facePoints(removal.removedPoint)) {
      for (auto const& [otherFace, to] : pointInfos.facePoints(removal.targetPoint)) {
        // Only two points of the same face can form an edge of its mesh. If the removed point is
        // 12 in face 0 and 7 in face 3, and the target 13 and 6, face 0 gets 12 to 13 and face 3
        // gets 7 to 6. Where a face touches itself, this also yields pairs without an edge, which
        // are skipped below.
        if (face == otherFace) collapses[face].push_back({from, to});
      }
    }
  }
  stage.runSilently(collapses.size(), [&](std::size_t f) {
    if (collapses[f].empty()) return;
    RawMesh& mesh = *m_faceMeshes[f];
    mesh.buildNeighborInfo(false, false);
    // The neighbors must stay current during the collapses, because each one works on the mesh
    // that the previous one left.
    mesh.doUpdateNeighborInfo(true);
    for (auto const& [from, to] : collapses[f]) {
      // An edge on the border of a face mesh runs in one direction only, so both are tried. The
      // second argument of edgeCollapse is the position of `to` in the edge, 1 or 0, so that `to`
      // stays either way.
      unsigned int e = mesh.findEdge(from, to);
      if (e != NO_ID) {
        mesh.edgeCollapse(e, 1);
      } else if ((e = mesh.findEdge(to, from)) != NO_ID) {
        mesh.edgeCollapse(e, 0);
      }
    }
    mesh.doUpdateNeighborInfo(false);
  });
}

void BodyTessellator::listSegmentEdges(SharedPoints& sharedPoints, StageRunner& stage) const {
  RawMesh const& mesh = *m_globalMesh;
  Topology const topology = mesh.topology();
  std::vector<std::vector<unsigned int>> edges(sharedPoints.segments().size());
  stage.runSilently(static_cast<std::size_t>(m_body->numFaces()), [&](std::size_t f) {
    std::vector<unsigned int> left;
    std::vector<unsigned int> const& first = sharedPoints.segments().firstOfFace;
    // Face f has the segments from first[f] up to, but without, first[f + 1]. With {0, 4, 7}, face
    // 1 has 4, 5 and 6.
    for (unsigned int s = first[f]; s < first[f + 1]; ++s) {
      left.clear();
      // Leaves out removed points, so that their neighbors become a pair: 3, 8, 9 without 8 gives
      // the edge from 3 to 9.
      std::ranges::copy_if(sharedPoints.pointsOf(s), std::back_inserter(left),
                           [&](unsigned int p) { return !mesh.unusedPoint(p); });
      // The boundary of the face may run in the direction of the segment or against it, so both
      // directions are tried.
      for (int pass = 0; pass < 2 && edges[s].empty(); ++pass) {
        for (std::size_t i = 1; i < left.size(); ++i) {
          topology.anyEdgeBetween(left[i - 1], left[i], [&](unsigned int e) {
            // The face on the other side of the seam has edges between the same points. Returning
            // false continues the search in both cases.
            if (mesh.getTriangleFaceIdx(edge::triangle(e)) != f) return false;
            if (edges[s].empty()) edges[s].reserve(left.size() - i);
            edges[s].push_back(e);
            return false;
          });
        }
        std::ranges::reverse(left);
      }
    }
  });
  m_segmentEdges = std::make_shared<SegmentEdges const>(
      SegmentEdges{sharedPoints.takeSegments(), std::move(edges)});
}

void BodyTessellator::addTexCoordsToGlobalMesh(GlobalMeshLinks const& links) const {
  auto const set = static_cast<unsigned int>(m_textureUnitForNurbsUVs);
  m_globalMesh->createTexCoordIndices(set);
  for (std::size_t f = 0; f < m_faceMeshes.size(); ++f) {
    if (!m_faceMeshes[f] || !m_faceMeshes[f]->hasTexCoords(set)) continue;
    RawMesh const& mesh = *m_faceMeshes[f];
    // Maps the coordinates of this face to those of the global mesh; NO_ID marks one not copied
    // yet. Each face has its own map, so faces don't share coordinates even where they share
    // points.
    std::vector<unsigned int> globalIds(mesh.maxTexCoordId(set) + 1, NO_ID);
    auto const globalIdOf = [&](unsigned int id) {
      if (globalIds[id] == NO_ID) {
        globalIds[id] = m_globalMesh->addTexCoord(mesh.texCoord(id, set), set);
      }
      return globalIds[id];
    };
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      unsigned int const global = t < links.triangles[f].size() ? links.triangles[f][t] : NO_ID;
      // The reduction may have removed this triangle from the global mesh.
      if (global == NO_ID || !m_globalMesh->triangleValid(global)) return;
      Vec3<unsigned int> const& ids = mesh.triangleTexCoordIndices(t, set);
      // Corners are matched by position, so both triangles must list their corners in the same
      // order.
      m_globalMesh->setTexCoordIndices(global, globalIdOf(ids.x), globalIdOf(ids.y),
                                       globalIdOf(ids.z), set, false);
    });
  }
}

}  // namespace pxg::geometry
