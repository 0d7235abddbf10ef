// Makes lines for display: along the boundary of a face mesh, and along the UV cuts of the face, at
// which its texture coordinates are cut apart.

#include <algorithm>
#include <list>

#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapekernel/tessellation/body_tessellator.h"
#include "shapekernel/tessellation/face_mesh_marks.h"

namespace pxg::geometry {

// Turns parts of a face mesh into line strips for display. One path matches samples of the trim
// loops to mesh points by position and makes a strip per segment, marking mesh edges as open
// borders where the segment has no neighbor. The other follows chains of edges that carry a given
// feature, and copies their points with texture coordinates. Both clear the line set first, so an
// early return leaves it empty. The first creates the edge features of the mesh, while the second
// needs them to exist.
void BodyTessellator::createFaceBoundaryEdges(LineSet& lineSet, RawMesh* mesh,
                                              Body::Face const* face,
                                              TessellatorConfig const& config) {
  lineSet.clear();
  if (!mesh || mesh->numPoints() == 0 || mesh->numTriangles() == 0) return;
  mesh->buildNeighborInfo(false, false);
  mesh->createEdgeFeatures();

  // Finds the mesh point at the position of each sample.
  NearestIndex<Vec3<float>> samplePoints(static_cast<float>(config.mergePointsEpsilon()));
  std::vector<unsigned int> meshPoints;
  forEachSegment(*face, [&](TrimLoopSegment const& segment) {
    for (Face::TrimLoopSegmentSample const& sample : segment.sampleSlot(0)) {
      Vec3<float> const point(sample.point());
      if (samplePoints.nearest(point) != NO_ID) continue;
      samplePoints.insert(point, static_cast<unsigned int>(meshPoints.size()));
      // Keeps one slot per distinct sample position, at the index stored in samplePoints. A slot
      // that stays NO_ID has no mesh point.
      meshPoints.push_back(NO_ID);
    }
  });
  mesh->points()->forEachUsed([&](unsigned int p) {
    if (mesh->unusedPoint(p)) return;
    unsigned int const sample = samplePoints.nearest(mesh->point(p));
    // If several mesh points match one sample, the last one visited wins.
    if (sample != NO_ID) meshPoints[sample] = p;
  });

  forEachSegment(*face, [&](TrimLoopSegment const& segment) {
    lineSet.beginStrip();
    unsigned int last = NO_ID;
    bool isFirst = true;
    for (Face::TrimLoopSegmentSample const& sample : segment.sampleSlot(0)) {
      Vec3<float> const position(sample.point());
      unsigned int const id = samplePoints.nearest(position);
      unsigned int const point = id == NO_ID ? NO_ID : meshPoints[id];
      bool isOnMesh = true;
      if (!isFirst && last != NO_ID && point != NO_ID) {
        // Looks for the mesh edge in both directions, because the trim loop may run against it.
        unsigned int e = mesh->findEdge(last, point);
        if (e == NO_ID) e = mesh->findEdge(point, last);
        isOnMesh = e != NO_ID;
        if (isOnMesh && !segment.neighbor()) mesh->addEdgeFeature(e, OPEN_BORDER);
      }
      // A sample is left out only if it and its predecessor both have mesh points, but no edge
      // joins these. A sample without a mesh point is still drawn.
      if (isOnMesh) lineSet.addIndex(lineSet.addPoint(position));
      // Moves on even after a skipped sample, so the next edge is looked up from there.
      last = point;
      isFirst = false;
    }
  });
}

void BodyTessellator::createUvCutEdges(LineSet& lineSet, RawMesh* mesh, unsigned int feature,
                                       int textureUnit) {
  lineSet.clear();
  if (!mesh || mesh->numPoints() == 0 || mesh->numTriangles() == 0 || !mesh->hasEdgeFeatures()) {
    return;
  }
  auto const set = static_cast<unsigned int>(textureUnit);
  if (!mesh->hasTexCoords(set)) return;
  std::list<std::list<unsigned int>> chains;
  RawMeshUtils::getFeatureEdgeLists(chains, *mesh, feature);
  for (std::list<unsigned int> const& chain : chains) {
    lineSet.beginStrip();
    auto const add = [&](Vec3<float> const& point, Vec2<float> const& texCoord) {
      lineSet.addIndex(lineSet.addPoint(point));
      lineSet.addTexCoord(texCoord);
    };
    add(mesh->edgeStartPoint(chain.front()), mesh->edgeStartTexCoord(chain.front(), set));
    // Edges must run head to tail: a chain of 3 gives 4 points, the first start and then each end.
    for (unsigned int const e : chain) add(mesh->edgeEndPoint(e), mesh->edgeEndTexCoord(e, set));
  }
}

}  // namespace pxg::geometry
