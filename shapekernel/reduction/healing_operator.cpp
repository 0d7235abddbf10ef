/*
 * Heals a triangle mesh by joining points, normals and texture coordinates that lie within a
 * tolerance of each other, then tells whether the mesh is free of nonmanifold edges. The config
 * functions only store settings, and apply() does the work. Each round of healing snaps the values
 * first, then merges points, normals and texture coordinates in this order, because the triangles
 * that collapse while points are merged are handed on to the texture coordinates. Points and
 * texture coordinates share one template for joining along borders. Neighbours and other tables
 * that the mesh didn't have before are deleted at the end.
 */
#include "shapekernel/reduction/healing_operator.h"

#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/reduction/healing/attribute_splitting.h"
#include "shapekernel/reduction/healing/collapsed_texcoords.h"
#include "shapekernel/reduction/healing/solid_pairing.h"

namespace pxg::geometry::operators::mesh {

namespace {

using Triples = RawMesh::Triples;

/// Returns true when two triangles use an edge in the same direction, as happens wherever more than
/// two triangles share an edge. Ignores degenerated triangles.
bool hasNonmanifoldEdges(RawMesh const& mesh) {
  if (!mesh.hasTriangles()) return false;
  // A tolerance of 0 joins no points, not even those with equal coordinates. So surfaces that only
  // touch each other don't count as sharing an edge.
  CornerPositions const positions(*mesh.triangles(), *mesh.points(),
                                  clusterElements(*mesh.points(), 0));
  CoincidentEdges const edges(positions.ofCorners);
  // A run holds the edges of one direction only, and the opposite direction has a run of its own.
  // Two triangles with consistent orientation thus give two runs of size 1, while three triangles
  // at an edge put at least two into the same run.
  for (unsigned int run = 0; run < edges.numRuns(); ++run) {
    if (edges.run(run).size() > 1) return true;
  }
  return false;
}

/// Joins patches until none fit together any more, or for at most 10 rounds. Several rounds are
/// needed, because a patch that has grown can fit to patches that it didn't fit to before. Then
/// makes the triangles on both sides of each joined border neighbours.
void joinAllPatches(PatchMerge& merge) {
  constexpr int MAX_ROUNDS = 10;
  // The condition does the work, so the body is empty. The limit is tested first, so joinPatches()
  // isn't called an eleventh time.
  for (int round = 0; round < MAX_ROUNDS && merge.joinPatches(); ++round) {
  }
  merge.linkEdges();
}

/// Joins surfaces that have a common border. Points are joined in space, and texture coordinates in
/// the texture plane. In the texture plane, corners are only joined when they belong to the same
/// point of the mesh. Returns the positions of all corners.
template <typename V, typename F>
CornerPositions joinAlongBorders(DataArray<V>& elements, Triples& indices, Triples& neighbors,
                                 std::vector<unsigned int> const& representatives,
                                 Triples const& triangles, F isCut) {
  constexpr bool IS_IN_SPACE = V::DIMENSION == 3;
  shrinkEndlessTriangles(elements, indices, representatives);
  CornerPositions positions(indices, elements, representatives);
  // Has to come before CoincidentEdges, which reads these positions. Otherwise, edges of different
  // points that overlap in the texture plane would count as coincident.
  if constexpr (!IS_IN_SPACE) positions.splitByPoints(triangles);
  CoincidentEdges edges(positions.ofCorners);
  // Has to run before PatchMerge is built, which starts from the neighbours stored here. Where two
  // solids touch at an edge with four triangles, this gives two pairs, each within one solid,
  // instead of an edge in doubt.
  if constexpr (IS_IN_SPACE) pairAroundSolids(elements, positions, edges, neighbors);

  PatchMerge merge(std::move(edges), positions.ofCorners, neighbors.components());
  joinAllPatches(merge);
  shareInPatches(elements, indices, positions, merge);
  linkNeighbors(neighbors, indices, positions, merge);

  // Stays empty for texture coordinates, so splitFans gets no layers there.
  std::vector<unsigned int> edgesInLayers;
  if constexpr (IS_IN_SPACE) edgesInLayers = merge.edgesInLayers();
  splitFans(elements, indices, neighbors, edgesInLayers, isCut);
  if constexpr (IS_IN_SPACE) separateLayers(elements, indices, neighbors, edgesInLayers);
  return positions;
}

}  // namespace

void HealingOperator::configMergePoints(MergeMethod method, float tolerance, bool removeUnused,
                                        bool keepReplaced, bool compact) {
  m_points = {method, tolerance, removeUnused, compact};
  m_keepReplacedPoints = keepReplaced;
}

void HealingOperator::configMergeNormals(bool merge, float tolerance, bool removeUnused,
                                         bool compact) {
  // Normals have no borders to follow, so the choice is only between replacing them by
  // representatives and leaving them alone.
  m_normals = {merge ? MERGE_SIMPLE : MERGE_NONE, tolerance, removeUnused, compact};
}

void HealingOperator::configMergeTexCoords(unsigned int set, MergeMethod method,
                                           unsigned int cutFeatureMask, float tolerance,
                                           bool removeUnused, bool compact) {
  // Another call for the same set replaces its earlier settings. The mask has no effect with
  // MERGE_SIMPLE, which doesn't look at edges.
  m_texCoords[set] = {{method, tolerance, removeUnused, compact}, cutFeatureMask};
}

bool HealingOperator::apply() {
  if (!m_mesh.hasPoints() || m_mesh.numPoints() == 0) return true;
  // Healing builds such tables for its own use. What the mesh had is noted before that, so that
  // only the additional ones are deleted at the end.
  bool const hadNeighbors = m_mesh.hasNeighbors(), hadBackRefs = m_mesh.hasBackRefs();
  bool const hadPointWords = m_mesh.hasPointStates() || m_mesh.hasPointFeatures();

  heal();
  // Without merging of points, the mesh counts as manifold unchecked, unless degenerated triangles
  // are deleted below, which always includes the check.
  bool isManifold = m_points.method == MERGE_NONE || !hasNonmanifoldEdges(m_mesh);
  if (m_deleteDegeneratedTriangles) {
    // When degenerated triangles are deleted, the triangles around them can become neighbours. So
    // the mesh is healed again.
    constexpr int MAX_REPETITIONS = 3;
    // Heals at most 3 more times, so 4 times in all, and the loop always ends after a deletion. It
    // ends early when the mesh is manifold or when the number of triangles hasn't changed, since
    // then nothing new can become neighbours.
    for (int repetition = 0;; ++repetition) {
      unsigned int const numTriangles = m_mesh.numTriangles();
      m_mesh.removeDegenerated();
      isManifold = !hasNonmanifoldEdges(m_mesh);
      if (isManifold || repetition == MAX_REPETITIONS || m_mesh.numTriangles() == numTriangles) {
        break;
      }
      heal();
    }
    // The neighbours date from the last heal(), but triangles may have been deleted since.
    if (hadNeighbors) m_mesh.buildNeighborInfo(false, true);
  }

  if (!hadNeighbors) m_mesh.deleteNeighbors();
  if (!hadBackRefs) m_mesh.deleteBackRefs();
  if (!hadPointWords) m_mesh.deletePointStateFeatures();
  m_mesh.boundingBox(true);
  return isManifold;
}

void HealingOperator::heal() {
  m_mesh.indexAllAttributes();
  snapAttributeValues(*m_mesh.findArray<Vec3<float>>(RawMesh::ID_POINTS));
  m_mesh.forEachAttribute([](auto& attribute) {
    if (attribute.kind() != MeshArray::TANGENTS) snapAttributeValues(attribute.values());
  });
  if (!m_mesh.hasTriangles()) return;

  // Stays empty unless points are joined along borders. With MERGE_SIMPLE or MERGE_NONE, the
  // texture coordinates get no collapsed triangles to repair.
  std::vector<unsigned int> collapsed;
  if (m_points.method != MERGE_NONE) collapsed = mergePoints();
  if (m_normals.method != MERGE_NONE && m_mesh.hasNormals()) mergeNormals();
  for (auto const& [set, merging] : m_texCoords) {
    if (merging.method != MERGE_NONE && m_mesh.hasTexCoords(set) && m_mesh.numTexCoords(set) != 0) {
      mergeTexCoords(set, merging, collapsed);
    }
  }
}

std::vector<unsigned int> HealingOperator::mergePoints() {
  auto& points = *m_mesh.findArray<Vec3<float>>(RawMesh::ID_POINTS);
  auto& triangles = *m_mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_TRIANGLES);
  // Marks the points that triangles use before merging, which has to happen now because merging
  // overwrites the indices. If point 5 is replaced by point 2, bit 5 is still set when
  // removeUnused() is called. Indices beyond the last slot are skipped.
  BitField isKept(points.numSlots());
  if (m_keepReplacedPoints) {
    triangles.forEachUsed([&](unsigned int t) {
      for (int c = 0; c < 3; ++c) {
        if (triangles[t][c] < isKept.size()) isKept.set(triangles[t][c]);
      }
    });
  }

  // The neighbours from before the merge tell which triangles are connected beyond doubt. They are
  // built again after it, because the indices have changed.
  m_mesh.buildNeighborInfo(true, true);
  auto& neighbors = *m_mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_EDGE_NEIGHBORS);
  std::vector<unsigned int> const representatives = clusterElements(points, m_points.tolerance);
  std::vector<unsigned int> collapsed;
  if (m_points.method == MERGE_SIMPLE) {
    substituteRepresentatives(triangles, points, representatives);
  } else {
    auto const isCut = [](unsigned int) { return false; };
    CornerPositions const positions =
        joinAlongBorders(points, triangles, neighbors, representatives, triangles, isCut);
    triangles.forEachUsed([&](unsigned int t) {
      // The positions show which triangles have lost their extent by joining.
      if (positions.hasCollapsed(t)) collapsed.push_back(t);
    });
  }
  m_mesh.buildNeighborInfo(true, true);

  if (m_points.removeUnused) removeUnused(points, &triangles, std::move(isKept));
  if (m_points.compact) points.compact();
  return collapsed;
}

void HealingOperator::mergeNormals() {
  auto& normals = *m_mesh.findArray<Vec3<float>>(RawMesh::ID_NORMALS);
  auto& indices = *m_mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_NORMAL_INDICES);
  substituteRepresentatives(indices, normals, clusterElements(normals, m_normals.tolerance));
  if (m_normals.removeUnused) removeUnused(normals, &indices, {});
  if (m_normals.compact) normals.compact();
}

void HealingOperator::mergeTexCoords(unsigned int set, TexCoordMerging const& merging,
                                     std::vector<unsigned int> const& collapsed) {
  bool const hadNeighbors = m_mesh.hasTexCoordNeighbors(set);
  bool const hadBackRefs = m_mesh.hasTexCoordBackRefs(set);
  bool const hadStates = m_mesh.hasTexCoordStates(set);
  // Comes before the neighbours and clusters are computed, so that both are based on the repaired
  // coordinates.
  repairCollapsedTexCoords(m_mesh, set, collapsed, merging.tolerance);

  m_mesh.buildTexCoordNeighborInfo(set, true, true);
  auto& texCoords = *m_mesh.findArray<Vec2<float>>(RawMesh::ID_TEXCOORDS[set]);
  auto& indices = *m_mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_TEXCOORD_INDICES[set]);
  auto& neighbors = *m_mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_TEXCOORD_EDGE_NEIGHBORS[set]);
  std::vector<unsigned int> const representatives = clusterElements(texCoords, merging.tolerance);
  if (merging.method == MERGE_SIMPLE) {
    substituteRepresentatives(indices, texCoords, representatives);
  } else {
    unsigned int const* const features = m_mesh.topology().features;
    auto const isCut = [&](unsigned int e) {
      // One common bit is enough: mask 6 cuts an edge with features 4, but not one with features
      // 1. Without a feature array or with mask 0, no edge is cut.
      return features && (features[e] & merging.cutFeatureMask) != 0;
    };
    // Passes the triangles of the points, too, since corners may only be joined here when they
    // share a point.
    joinAlongBorders(texCoords, indices, neighbors, representatives, *m_mesh.triangles(), isCut);
  }
  m_mesh.buildTexCoordNeighborInfo(set, true, true);

  if (merging.removeUnused) removeUnused(texCoords, &indices, {});
  if (merging.compact) texCoords.compact();
  if (m_mesh.hasChartIdxArray(set)) m_mesh.buildTexCoordChartInfo(set);
  m_mesh.texCoordBoundingBox(set, true);
  if (!hadNeighbors) m_mesh.deleteTexCoordNeighbors(set);
  if (!hadBackRefs) m_mesh.deleteTexCoordBackRefs(set);
  if (!hadStates) m_mesh.deleteTexCoordStates(set);
}

}  // namespace pxg::geometry::operators::mesh
