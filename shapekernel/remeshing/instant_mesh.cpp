#include "shapekernel/remeshing/instant_mesh.h"

#include <algorithm>
#include <iostream>

#include "shapekernel/mesh/raw_mesh_bvh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

InstantMesh::InstantMesh() = default;
InstantMesh::InstantMesh(InstantMesh const& other) = default;
InstantMesh& InstantMesh::operator=(InstantMesh const& other) = default;
InstantMesh::~InstantMesh() = default;

void InstantMesh::run() {
  resetSolution();
  if (!canRun()) return;
  forgetRemovedTriangles();
  optimizeOrientations();
  optimizePositions();
  m_inputBVH.reset();
  splitTriangles();
  collapseEdges();
}

bool InstantMesh::canRun() const {
  if (!m_inputMesh || m_hierarchy.empty()) return false;
  if (!(m_targetEdgeLength > 0) || !std::isfinite(m_targetEdgeLength) ||
      !std::isfinite(m_inverseTargetEdgeLength)) {
    return false;
  }
  std::vector<Vec3<double>> const& points = finestLevel().points;
  double numPoints = 0;
  for (unsigned int const t : m_keptTriangles) {
    Vec3<unsigned int> const corners = mappedTriangle(t);
    if (!isWhole(corners)) continue;
    Vec3<double> const ab = (points[corners.y] - points[corners.x]) * m_inverseTargetEdgeLength;
    Vec3<double> const ac = (points[corners.z] - points[corners.x]) * m_inverseTargetEdgeLength;
    numPoints += 0.5 * ab.cross(ac).length() + ab.length() + ac.length() + (ac - ab).length();
  }
  return numPoints <= MOST_POINTS;
}

Vec3<unsigned int> InstantMesh::mappedTriangle(unsigned int t) const {
  Vec3<unsigned int> result(NO_ID, NO_ID, NO_ID);
  if (!m_inputMesh || !m_inputMesh->hasTriangles() || !m_inputMesh->triangleValid(t)) return result;
  Vec3<unsigned int> const& corners = m_inputMesh->triangle(t);
  for (int c = 0; c < 3; ++c) {
    if (corners[c] < m_inputToLevel0.size()) result[c] = m_inputToLevel0[corners[c]];
  }
  return result;
}

InstantMesh::HierarchyLevel const& InstantMesh::finestLevel() const {
  static HierarchyLevel const none;
  return m_hierarchy.empty() ? none : m_hierarchy.front();
}

WorkingFrame InstantMesh::workingFrame() const {
  WorkingFrame frame;
  if (m_targetEdgeLength > 0 && std::isfinite(m_targetEdgeLength)) {
    frame.scale = WorkingFrame::scaleFor(m_targetEdgeLength, 1);
  }
  return frame;
}

}  // namespace pxg::geometry
