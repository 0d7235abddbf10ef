// Finds feature edges: those at which the surface bends sharply, so that a reduction must keep
// them.
//
// A coarse mesh of a smooth surface also bends sharply at its edges, but these edges aren't
// features. A smooth surface is recognised by its mean curvature, which is nearly the same at
// neighbouring points.

#include <algorithm>
#include <cmath>

#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/reduction/reducer.h"

namespace pxg::geometry {

namespace {

/// The feature bit that this file sets at feature edges and at their end points.
constexpr unsigned int MARK = 1;

std::span<unsigned int> featuresOf(RawMesh& mesh) {
  return mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_EDGE_FEATURES)->components();
}

/// Calls f with each edge of each triangle.
template <typename F>
void forEachEdge(RawMesh const& mesh, F f) {
  mesh.triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) f(e);
  });
}

/// Marks the points that have a marked edge, and removes the mark from all others.
void markPoints(RawMesh& mesh) {
  if (!mesh.checkUpdatePointStateForEdgeFeature(MARK)) return;
  Topology const topology = mesh.topology();
  auto const isMarked = [&](unsigned int e) {
    return ((topology.features[e] | topology.features[edge::prev(e)]) & MARK) != 0;
  };
  mesh.points()->forEachUsed([&](unsigned int p) {
    mesh.removePointFeature(p, MARK);
    if (std::ranges::any_of(topology.edgesFrom(p), isMarked)) mesh.addPointFeature(p, MARK);
  });
}

}  // namespace

void Reducer::detectFeatures() {
  RawMesh& mesh = *m_current->mesh;
  auto const& points = *mesh.points();
  auto const& triangles = *mesh.triangles();
  std::vector<Vec3<double>> normals(triangles.numSlots());
  triangles.forEachUsed([&](unsigned int t) {
    Vec3<unsigned int> const& p = triangles[t];
    if (!points.valid(p.x) || !points.valid(p.y) || !points.valid(p.z)) return;
    normals[t] =
        unitNormal(points[p.x], points[p.y], points[p.z], std::numeric_limits<float>::epsilon());
  });

  float const leastCosine = m_data->getFeatureAngleCos();
  auto const bends = [&](unsigned int e, unsigned int opposite) {
    unsigned int const t = edge::triangle(e), u = edge::triangle(opposite);
    Vec3<double> const &normal = normals[t], &other = normals[u];
    if (normal == Vec3<double>() || other == Vec3<double>()) return false;
    if (leastCosine > normal.dot(other)) return true;
    return m_current->hasNormals(t) && m_current->hasNormals(u) &&
           (leastCosine > mesh.edgeStartNormal(e).dot(mesh.edgeEndNormal(opposite)) ||
            leastCosine > mesh.edgeStartNormal(opposite).dot(mesh.edgeEndNormal(e)));
  };
  std::span<unsigned int> const features = featuresOf(mesh);
  forEachEdge(mesh, [&](unsigned int e) {
    unsigned int const opposite = m_current->topology.neighbor(e);
    features[e] &= ~MARK;
    if (edge::isEdge(opposite) && bends(e, opposite)) features[e] |= MARK;
  });
  unmarkSmoothBorders();
  unmarkSmoothTriangles();
  markPoints(mesh);
}

void Reducer::checkFeaturePoints() {
  unmarkSmoothBorders();
  markPoints(*m_current->mesh);
}

void Reducer::checkFeatureEdges() {
  unmarkSmoothTriangles();
  markPoints(*m_current->mesh);
}

void Reducer::unmarkSmoothBorders() {
  Topology const& topology = m_current->topology;
  std::vector<unsigned int> smooth;
  m_current->mesh->points()->forEachUsed([&](unsigned int p) {
    if (!(topology.states[p] & POINT_BOUNDARY)) return;
    auto const isSmooth = [&](unsigned int e) {
      float const bend = std::abs(meanCurvature(p) - meanCurvature(topology.end(e)));
      return topology.features[e] != 0 && bend < m_data->getFeatureCurvatureDiff();
    };
    if (std::ranges::all_of(topology.edgesFrom(p), isSmooth)) smooth.push_back(p);
  });

  std::span<unsigned int> const features = featuresOf(*m_current->mesh);
  for (unsigned int const p : smooth) {
    for (unsigned int const e : topology.edgesFrom(p)) {
      features[e] &= ~MARK;
      unsigned int const opposite = topology.neighbor(e);
      if (edge::isEdge(opposite)) features[opposite] &= ~MARK;
    }
  }
}

void Reducer::unmarkSmoothTriangles() {
  Topology const& topology = m_current->topology;
  std::vector<unsigned int> smooth;
  forEachEdge(*m_current->mesh, [&](unsigned int diagonal) {
    unsigned int const opposite = topology.neighbor(diagonal);
    if (!edge::isEdge(opposite)) return;
    // Finds the smallest and the largest mean curvature at the four corners of the two triangles
    // that share this edge. When the two curvatures are nearly equal, the surface counts as smooth
    // there, and the edges of the two triangles aren't features.
    float least = std::numeric_limits<float>::max(), most = -least;
    for (unsigned int const e :
         {edge::next(diagonal), edge::prev(diagonal), edge::next(opposite), edge::prev(opposite)}) {
      if (topology.features[e] == 0) return;
      float const curvature = meanCurvature(topology.start(e));
      least = std::min(least, curvature);
      most = std::max(most, curvature);
    }
    if (most - least < m_data->getFeatureCurvatureDiff()) {
      smooth.push_back(edge::triangle(diagonal));
    }
  });

  std::span<unsigned int> const features = featuresOf(*m_current->mesh);
  for (unsigned int const t : smooth) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) features[e] &= ~MARK;
  }
}

Array<unsigned int> Reducer::endsOfFeatureEdges() const {
  Topology const& topology = m_current->topology;
  Array<unsigned int> ends;
  forEachEdge(*m_current->mesh, [&](unsigned int e) {
    unsigned int const opposite = topology.neighbor(e);
    if (topology.features[e] == 0 || (edge::isEdge(opposite) && opposite < e)) return;
    ends.push_back(topology.start(e));
    ends.push_back(topology.end(e));
  });
  return ends;
}

float Reducer::gaussianCurvature(unsigned int const& point) const {
  bool const isKnown = m_current->curvature && m_current->isPoint(point);
  return isKnown ? m_current->curvature->gaussian(point) : 0;
}

float Reducer::meanCurvature(unsigned int const& point) const {
  bool const isKnown = m_current->curvature && m_current->isPoint(point);
  return isKnown ? m_current->curvature->mean(point) : 0;
}

}  // namespace pxg::geometry
