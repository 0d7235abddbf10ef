#include "shapekernel/reduction/reducer.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace pxg::geometry {

namespace {

/// A point with more than MANY_TRIANGLES triangles is only evaluated once it has at most
/// FEW_TRIANGLES, or once the queue is empty. Evaluating it earlier would take too long, because
/// the time grows with the square of the number of triangles.
constexpr unsigned int MANY_TRIANGLES = 250, FEW_TRIANGLES = 50;

bool hasTriangles(ReducedMesh const& reduced) {
  return reduced.mesh && reduced.mesh->hasTriangles() && reduced.mesh->numTriangles() > 0;
}

unsigned int numTriangles(std::vector<ReducedMesh> const& meshes) {
  unsigned int sum = 0;
  for (ReducedMesh const& m : meshes) sum += hasTriangles(m) ? m.mesh->numTriangles() : 0;
  return sum;
}

/// Returns the cosine of the angle, for tests of the form "cosine > cosineOf(angle)". For an angle
/// of 0 or less the result is 2, so that no cosine passes; above pi it is -2, so that each passes.
double cosineOf(double angle) {
  if (!(angle > 0)) return 2;
  return angle > std::numbers::pi_v<float> ? -2 : std::cos(angle);
}

}  // namespace

Reducer::Reducer(Array<RawMesh*> const& meshes, Array<MeshCurvature*> const& curvatures,
                 ReduceData const& data)
    : m_data(&data), m_minDihedralCos(cosineOf(data.getMaxDihedralAngle())) {
  m_regularStar.setReducer(this);
  m_boundaryStar.setReducer(this);
  m_meshes.resize(meshes.size());
  for (unsigned int i = 0; i < meshes.size(); ++i) {
    m_meshes[i].mesh = meshes[i];
    m_meshes[i].index = i;
    if (i < curvatures.size()) m_meshes[i].curvature = curvatures[i];
  }
}

Reducer::~Reducer() = default;

void Reducer::restrictReduction(RawMesh* mesh, std::set<unsigned int> const& triangles) {
  for (ReducedMesh& reduced : m_meshes) {
    if (reduced.mesh != mesh || !hasTriangles(reduced)) continue;
    reduced.isRestricted = !triangles.empty();
    reduced.allowedTriangles = BitField(mesh->maxTriangleId() + 1ull);
    for (unsigned int const t : triangles) {
      if (t < reduced.allowedTriangles.size()) reduced.allowedTriangles.set(t);
    }
  }
}

bool Reducer::prepareReduction(Array<Array<unsigned int>>& featureEdges) {
  featureEdges.assign(m_meshes.size(), {});
  unsigned int const numTrianglesBefore = numTriangles(m_meshes);
  if (numTrianglesBefore == 0) return false;
  double const fraction = m_data->percentage() * 0.01;
  m_triangleTarget = std::max(1u, static_cast<unsigned int>(fraction * numTrianglesBefore));

  unsigned int numPointSlots = 0;
  for (ReducedMesh& reduced : m_meshes) {
    if (!hasTriangles(reduced)) continue;
    prepareMesh(reduced);
    featureEdges[reduced.index] = endsOfFeatureEdges();
    listCandidates(reduced);
    numPointSlots += reduced.mesh->points()->numSlots();
  }

  auto queue = std::make_unique<ReduceQueue>(m_data, m_rawStars.size());
  RemovalInfo const limit(m_data, m_data->getMaxSqrDistance(), m_data->getMaxRoundnessDistortion(),
                          1, 1, 1);
  unsigned int numEvaluated = 0;
  for (ReducedMesh& reduced : m_meshes) {
    if (!hasTriangles(reduced)) continue;
    m_current = &reduced;
    for (unsigned int p = 0; p < reduced.entries.size(); ++p) {
      if (!reduced.mesh->validPointId(p)) continue;
      RemovalInfo info = noRemoval();
      unsigned int& entry = reduced.entries[p];
      if (entry != NO_ID && mustWait(p)) {
        // The point has too many triangles to be evaluated now. It keeps its entry number, under
        // which it can be put into the queue later.
      } else if (entry != NO_ID && evaluateVertexRemoval(p, info) && info < limit) {
        queue->push(entry, info);
        // A removal that exceeds the distance limit can get into the queue, too, but reduce()
        // doesn't carry it out. The point is marked as outdated, so that it is evaluated again when
        // a collapse changes its surroundings.
        reduced.isOutdated[p] = !(info.distanceCosts < m_data->getMaxSqrDistance());
      } else {
        entry = NO_ID;
      }
      if (!reportProgress(++numEvaluated)) return false;
    }
  }
  if (ReduceData::ProgressData* const progress = m_data->getProgessCallbackData()) {
    unsigned int const numKept = std::max(3u, static_cast<unsigned int>(fraction * numPointSlots));
    progress->total = numPointSlots - std::min(numKept, numPointSlots);
  }
  m_queue = std::move(queue);
  return true;
}

void Reducer::prepareMesh(ReducedMesh& reduced) {
  m_current = &reduced;
  RawMesh& mesh = *reduced.mesh;
  // Rebuilds the neighbourhood when the lists of edges at the points or the point states are
  // missing. The first argument forces this: otherwise a mesh with valid neighbours would not get
  // these lists.
  mesh.buildNeighborInfo(!mesh.hasBackRefs() || !mesh.hasPointStates(), false);
  mesh.doUpdateNeighborInfo(true);
  mesh.createPointFeatures();
  mesh.createEdgeFeatures();

  auto const& points = *mesh.points();
  auto const& triangles = *mesh.triangles();
  reduced.topology = mesh.topology();
  reduced.points = points.data();
  if (mesh.hasExplicitNormalIndices()) {
    auto const& normals = *mesh.findArray<Vec3<float>>(RawMesh::ID_NORMALS);
    reduced.normals = normals.data();
    reduced.numNormals = normals.numSlots();
    reduced.normalIds =
        mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_NORMAL_INDICES)->components().data();
  }
  bool hasNormals = false;
  triangles.forEachUsed([&](unsigned int t) {
    for (int c = 0; c < 3; ++c) reduced.hasStrayCorners |= !points.valid(triangles[t][c]);
    hasNormals |= reduced.hasNormals(t);
  });
  if (!hasNormals) reduced.normals = nullptr;
  reduced.features.resize(points.numSlots());
  points.forEachUsed([&](unsigned int p) { reduced.features[p] = mesh.pointFeature(p); });
  reduced.associatedPoints = AssociatedPoints(points.numSlots(), triangles.numSlots());
  reduced.costs = ZeroedArray<CollapseCosts>(3 * std::size_t(triangles.numSlots()));
  reduced.isOutdated.assign(points.numSlots(), false);
  reduced.isWaiting.assign(points.numSlots(), false);

  bool const looksForFeatures = m_data->getFeatureAngle() > 0;
  if (!reduced.curvature && looksForFeatures) {
    m_ownCurvatures.push_back(std::make_unique<MeshCurvature>(mesh));
    reduced.curvature = m_ownCurvatures.back().get();
  }
  if (mesh.numPoints() < 3) reduced.curvature = nullptr;
  if (reduced.curvature) reduced.curvature->compute(true, false, false);
  reduced.limitsCurvature =
      reduced.curvature && m_data->getMaxCurvatureDiff() < std::numeric_limits<float>::max();
  if (looksForFeatures) detectFeatures();
  if (!m_data->isBoundaryUVsRemovalAllowed()) pinTextureSeams();
  triangles.forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      reduced.hasEdgeFeatures |= reduced.topology.features[e] != 0;
    }
  });
}

void Reducer::listCandidates(ReducedMesh& reduced) {
  auto const& points = *reduced.mesh->points();
  auto const& triangles = *reduced.mesh->triangles();
  // Evaluating a collapse needs the normals of all triangles around the point. So when only some
  // triangles have normals, the points of the other triangles are kept.
  std::vector<bool> stays(points.numSlots());
  triangles.forEachUsed([&](unsigned int t) {
    if (!reduced.normals || reduced.hasNormals(t)) return;
    for (int c = 0; c < 3; ++c) {
      if (points.valid(triangles[t][c])) stays[triangles[t][c]] = true;
    }
  });
  markTextureSeams(stays);
  reduced.entries.assign(points.numSlots(), NO_ID);
  points.forEachUsed([&](unsigned int p) {
    if (stays[p] || !isCandidate(p)) return;
    reduced.entries[p] = m_rawStars.size();
    m_rawStars.add(reduced.topology, p);
  });
}

bool Reducer::isCandidate(unsigned int point) const {
  Topology const& topology = m_current->topology;
  unsigned int const state = topology.states[point];
  if (state & (POINT_UNUSED | POINT_NONMANIFOLD | POINT_PINNED)) return false;
  bool const isFeature = (state & POINT_FEATURE_BITS) != 0;
  if (state & POINT_BOUNDARY) {
    if (!m_data->isBoundaryVertexRemovalAllowed()) return false;
  } else if (!isFeature && !m_data->isRegularVertexRemovalAllowed()) {
    return false;
  }
  if (!isFeature) return true;
  // A point where three or more feature edges meet is a corner, which is kept.
  auto const hasFeature = [&](unsigned int e) { return topology.features[e] != 0; };
  return m_data->isFeatureVertexRemovalAllowed() &&
         std::ranges::count_if(topology.edgesFrom(point), hasFeature) <= 2;
}

bool Reducer::evaluateVertexRemoval(unsigned int const& point, RemovalInfo& info) {
  if (!m_current) return false;
  info.mesh = m_current->mesh;
  info.meshIndex = m_current->index;
  bool const isListed = point < m_current->entries.size() && m_current->entries[point] != NO_ID;
  if (!isListed || !isCandidate(point)) return false;
  starOf(point).evaluate(point, info);
  return info.collapseEdge != NO_ID;
}

bool Reducer::mustWait(unsigned int point) {
  Topology const& topology = m_current->topology;
  // Only points that lie on no border and no feature have to wait. The others can move into few
  // neighbours only, so they are evaluated quickly even when they have many triangles.
  bool const isFree = !(topology.states[point] & (POINT_BOUNDARY | POINT_FEATURE_BITS));
  std::vector<bool>::reference isWaiting = m_current->isWaiting[point];
  unsigned int const most = isWaiting ? FEW_TRIANGLES : MANY_TRIANGLES;
  return isWaiting = isFree && topology.edgesFrom(point).size() > most;
}

Star& Reducer::starOf(unsigned int point) {
  if (m_current->topology.states[point] & POINT_BOUNDARY) return m_boundaryStar;
  return m_regularStar;
}

bool Reducer::reduce(Array<RemovalData>& removals) {
  std::unique_ptr<ReduceQueue> const queue = std::move(m_queue);
  if (!queue) return false;
  unsigned int numTrianglesLeft = numTriangles(m_meshes);
  unsigned int numRemoved = 0;
  Array<unsigned int> changedPoints;
  while (numTrianglesLeft >= m_triangleTarget) {
    if (queue->empty()) queueWaitingPoints(*queue);
    if (queue->empty()) break;
    RemovalInfo const removal = queue->top();
    queue->pop();
    if (!(removal.distanceCosts < m_data->getMaxSqrDistance()) ||
        !removal.mesh->edgeValid(removal.collapseEdge)) {
      continue;
    }

    m_current = &m_meshes[removal.meshIndex];
    unsigned int removed = m_current->topology.start(removal.collapseEdge);
    unsigned int target = m_current->topology.end(removal.collapseEdge);
    if (!(removal.collapseValue > 0.5f)) std::swap(removed, target);
    unsigned int const numBefore = removal.mesh->numTriangles();
    starOf(removed).executeEdgeCollapse(removed, removal.collapseEdge, removal.collapseValue,
                                        changedPoints);
    unsigned int const numVanished = numBefore - removal.mesh->numTriangles();
    if (numVanished == 0) continue;
    numTrianglesLeft -= numVanished;
    removals.push_back({removed, target, removal.distanceCosts, removal.mesh});
    if (!reportProgress(++numRemoved)) return false;

    for (unsigned int const p : changedPoints) {
      unsigned int const entry = p < m_current->entries.size() ? m_current->entries[p] : NO_ID;
      if (entry == NO_ID || !m_current->isOutdated[p]) continue;
      if (mustWait(p)) {
        queue->remove(entry);
      } else {
        queueRemoval(*queue, p);
      }
    }
  }
  return true;
}

void Reducer::queueRemoval(ReduceQueue& queue, unsigned int point) {
  m_current->isOutdated[point] = m_current->isWaiting[point] = false;
  RemovalInfo info = noRemoval();
  if (evaluateVertexRemoval(point, info) && info.distanceCosts < m_data->getMaxSqrDistance()) {
    queue.update(m_current->entries[point], info);
  } else {
    queue.remove(m_current->entries[point]);
  }
}

void Reducer::queueWaitingPoints(ReduceQueue& queue) {
  for (ReducedMesh& reduced : m_meshes) {
    if (!hasTriangles(reduced)) continue;
    m_current = &reduced;
    for (unsigned int p = 0; p < reduced.entries.size(); ++p) {
      if (reduced.isWaiting[p]) queueRemoval(queue, p);
    }
  }
}

void Reducer::cleanUpReduction() {
  m_queue.reset();
  m_rawStars = {};
  for (ReducedMesh& reduced : m_meshes) {
    if (!reduced.entries.empty()) unmarkTextureSeams(reduced);
    reduced.entries = {};
    reduced.features = {};
    reduced.associatedPoints = {};
  }
}

RemovalInfo Reducer::noRemoval() const {
  RemovalInfo info(m_data, 0, 0, 0, 0, 0);
  info.reset();
  return info;
}

bool Reducer::reportProgress(unsigned int current) const {
  ReduceData::ProgressData* const progress = m_data->getProgessCallbackData();
  if (!progress || !m_data->getProgressCallback()) return true;
  progress->current = current;
  return m_data->progress();
}

}  // namespace pxg::geometry
