#include "shapekernel/remeshing/instant_mesh_new.h"

#include "shapekernel/mesh/raw_mesh_bvh.h"
#include "shapekernel/remeshing/isolines/isoline_mesh.h"
#include "shapekernel/remeshing/isolines/line_segment_bvh.h"
#include "shapekernel/remeshing/isolines/line_segment_mesh.h"

namespace pxg::geometry {

InstantMeshNew::InstantMeshNew()
    : m_lineSegmentMesh(emptyGraph()), m_isolineMesh(std::make_shared<IsolineMesh>()) {}
InstantMeshNew::InstantMeshNew(InstantMeshNew const& other) : InstantMeshNew() { *this = other; }

InstantMeshNew& InstantMeshNew::operator=(InstantMeshNew const& other) {
  if (this == &other) return *this;
  InstantMesh::operator=(other);
  // Copies the graph of the isolines instead of sharing it. The edge sets refer to edges of the
  // graph by id. If two objects shared a graph, a change by one of them would make the edge sets of
  // the other one wrong.
  m_lineSegmentMesh = std::make_shared<LineSegmentMesh>(*other.m_lineSegmentMesh);
  m_isolineMesh = other.m_isolineMesh;
  m_edgeSets = other.m_edgeSets;
  m_vertexOfPoint = other.m_vertexOfPoint;
  m_pointOfVertex = other.m_pointOfVertex;
  return *this;
}

InstantMeshNew::~InstantMeshNew() = default;

void InstantMeshNew::run() {
  resetSolution();
  if (!canRun()) return;
  forgetRemovedTriangles();
  optimizeOrientations();
  optimizePositions();
  if (m_isolineMesh->numTriangles() > 0) return;
  m_inputBVH.reset();
  buildUndirectedLineSegmentMesh();
}

WorkingFrame InstantMeshNew::extractionFrame() const {
  WorkingFrame frame;
  if (!m_inputMesh || !(m_targetEdgeLength > 0) || !std::isfinite(m_targetEdgeLength)) return frame;
  BoundingBox<Vec3<double>> box;
  for (Vec3<double> const& p : points()) box.extend(p);
  if (!points().empty()) frame.origin = (box.min + box.max) * 0.5;
  frame.scale = WorkingFrame::scaleFor(m_targetEdgeLength, 8);
  return frame;
}

void InstantMeshNew::buildUndirectedLineSegmentMesh() {
  // Scales the input so that the target edge length becomes 8 to 16. The steps of the algorithm use
  // fixed tolerances, from 0.0001 to 0.1, which then fit any target edge length.
  m_frame = extractionFrame();
  auto const noGraph = emptyGraph();
  auto const noMesh = std::make_shared<IsolineMesh>();
  try {
    extract();
  } catch (...) {
    m_frame = {};
    m_isolineMesh = noMesh;
    m_lineSegmentMesh = noGraph;
    m_edgeSets.clear();
    throw;
  }
  m_isolineMesh = noMesh;
  for (auto p = m_lineSegmentMesh->pointStart(); !p.stop(); ++p) *p = m_frame.fromFrame(*p);
  m_frame = {};
}

void InstantMeshNew::extract() {
  std::vector<IsolineSegment> pieces;
  getIsolineSegments(pieces, 0.05, 0.1, 0.0001);
  std::erase_if(pieces, [](IsolineSegment const& piece) {
    return piece.startVertex == NO_ID || piece.endVertex == NO_ID;
  });
  m_lineSegmentMesh = emptyGraph();
  LineSegmentMeshBVH bvh(m_lineSegmentMesh);
  buildGraph(pieces, bvh);
  std::vector<Polygon> faces;
  if (!pieces.empty()) {
    cleanGraph();
    faces = collectFaces();
    collapseShortSides(faces);
    cutIntoQuads(faces);
    // Collapses short sides a second time, because cutting faces into quads can add new ones: where
    // two corners of a large face lie close to each other.
    collapseShortSides(faces);
  }
  makeResult(faces);
}

void InstantMeshNew::cleanGraph() {
  // Some stages take a search tree over the graph and keep it up to date. No stage called here
  // searches it, so an empty tree without a graph is enough.
  LineSegmentMeshBVH bvh(nullptr);
  auto const length = static_cast<float>(workingEdgeLength());
  auto const quarter = static_cast<float>(0.25 * workingEdgeLength());

  createEdgeSets();
  fillGapBetweenLooseIsolineSegments(bvh, quarter);
  createEdgeSets();
  fillGapBetweenCrossPointsAndCloseIsolineSegments(bvh, 0.05f);
  createEdgeSets();
  fillGapBetweenLooseIsolineSegmentsAndCrossPoints(bvh, quarter);
  createEdgeSets();

  // Marks the edges of the isoline mesh on which lines of the graph lie. The marked edges divide
  // the isoline mesh into faces. Both calls of connectLooseIsolineSegmentsToOtherIsolineSegments
  // need these faces, because they join a loose end only to a line in the same face.
  transferEdgeSetsToMeshEdgeFeatures();
  connectLooseIsolineSegmentsToOtherIsolineSegments(bvh, length);
  createEdgeSets();
  deleteDegenerateEdgeSets();
  deleteLooseIsolineSegments();
  createEdgeSets();
  deleteDegenerateEdgeSets();
  completeCrossingPoints();
  createEdgeSets();
  removeLooseEdgeSets();
  deleteDegenerateEdgeSets();
  createEdgeSets();
  deleteTopologicalDuplicates();
  createEdgeSets();
  connectLooseIsolineSegmentsToOtherIsolineSegments(bvh, length);
  completeCrossingPoints();
  createEdgeSets();
  removeLooseEdgeSets();

  collapseEdgeSetsWithWeakCrossingPoints();
  createEdgeSets();
  removeDuplicateIsolineSegments(bvh, false);
  createEdgeSets();
  collapseBoundaryEdgeSetsWithSingleConnection();
  collapseShortEdgeSetsTowardsBoundary();
  collapseBoundaryEdgeSetsWithSingleConnection();
  collapseShortBoundaryEdgeSets();
  removeLooseEdgeSets();
  collapseShortInteriorEdgeSets();
  alignLineSegmentsWithEdgeSets();
}

}  // namespace pxg::geometry
