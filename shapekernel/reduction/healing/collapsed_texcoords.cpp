// Closes the gaps that collapsed triangles would leave in a texture. The collapsed triangles and
// those around them are copied into a flat mesh, with their texture coordinates as points. A
// reduction of this flat mesh removes the collapsed triangles, and the other triangles stretch to
// fill the gaps. The corners of the stretched triangles become the new texture coordinates.

#include "shapekernel/reduction/healing/collapsed_texcoords.h"

#include <algorithm>
#include <numbers>

#include "shapekernel/mesh/element_merging.h"
#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

/// Returns the given triangles and all triangles that share a point with them, in ascending order.
std::vector<unsigned int> withSurroundings(std::vector<unsigned int> const& triangles,
                                           Topology const& topology) {
  std::vector<unsigned int> all = triangles;
  // points whose triangles are in `all` already, because several given triangles can share a point
  BitField isDone(topology.backRefs->numSlots());
  for (unsigned int const t : triangles) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const point = topology.start(e);
      if (isDone[point]) continue;
      isDone.set(point);
      for (unsigned int const f : topology.edgesFrom(point)) all.push_back(edge::triangle(f));
    }
  }
  std::ranges::sort(all);
  all.erase(std::unique(all.begin(), all.end()), all.end());
  return all;
}

/// Removes the given triangles from the mesh by a reduction. Sets the limits of the reduction as
/// wide as possible, so that they don't keep any of these triangles.
void reduceAway(RawMesh& mesh, std::set<unsigned int> const& triangles) {
  ReduceData data;
  data.setMaxNormalDeviation(std::numbers::pi_v<float>);
  data.setMaxDihedralAngle(std::numbers::pi_v<float>);
  data.setFeatureAngle(0);
  data.allowFeatureVertexMoveToRegular(true);
  Array<RawMesh*> meshes;
  meshes.pushBack(&mesh);
  Reducer reducer(meshes, {}, data);
  reducer.restrictReduction(&mesh, triangles);
  Array<Array<unsigned int>> featureEdges;
  Array<RemovalData> removals;
  if (reducer.prepareReduction(featureEdges)) reducer.reduce(removals);
  reducer.cleanUpReduction();
}

}  // namespace

void repairCollapsedTexCoords(RawMesh& mesh, unsigned int set,
                              std::vector<unsigned int> const& collapsed, float tolerance) {
  if (collapsed.empty()) return;
  auto const& texCoords = *mesh.findArray<Vec2<float>>(RawMesh::ID_TEXCOORDS[set]);
  RawMesh plane(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  NearestIndex<Vec2<float>> index(tolerance);
  auto const pointAt = [&](Vec2<float> const& uv) {
    unsigned int point = index.nearest(uv);
    if (point == NO_ID) {
      point = plane.addPoint(uv.x, uv.y, 0);
      index.insert(uv, point);
    }
    return point;
  };

  // for each triangle of the flat mesh, the id of the triangle from which it was copied
  std::vector<unsigned int> laidOut;
  std::set<unsigned int> vanishing;
  for (unsigned int const t : withSurroundings(collapsed, mesh.topology())) {
    Vec3<unsigned int> const& ids = mesh.texCoordTriIndices(t, set);
    if (!texCoords.valid(ids.x) || !texCoords.valid(ids.y) || !texCoords.valid(ids.z)) continue;
    unsigned int const inPlane = plane.addTriangle(
        pointAt(texCoords[ids.x]), pointAt(texCoords[ids.y]), pointAt(texCoords[ids.z]));
    laidOut.push_back(t);
    if (std::ranges::binary_search(collapsed, t)) vanishing.insert(inPlane);
  }
  if (!vanishing.empty()) reduceAway(plane, vanishing);

  for (unsigned int i = 0; i < laidOut.size(); ++i) {
    if (!plane.triangleValid(i)) continue;
    for (int c = 0; c < 3; ++c) {
      Vec3<float> const& moved = plane.point(plane.triangle(i)[c]);
      mesh.setTexCoord(mesh.texCoordTriIndices(laidOut[i], set)[c], {moved.x, moved.y}, set);
    }
  }
  for (unsigned int const t : collapsed) {
    unsigned int const id = mesh.texCoordTriIndices(t, set).x;
    if (texCoords.valid(id)) mesh.setTexCoordIndices(t, id, id, id, set, false);
  }
}

}  // namespace pxg::geometry
