// Finds the edges of a face mesh that run along the UV cuts of the face. A UV cut is a curve in the
// domain at which the texture coordinates are cut apart.
//
// The mesh has the surface parameters of its points as texture coordinates. These are compared with
// the cuts.

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/spatial/primitive_bvh.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

namespace {

using Uv = Vec2<double>;
using Sample = Face::TrimLoopSegmentSample;

/// Sorts the samples of a cut, and adds samples at its ends if they are missing.
void completeSamples(Face::TrimLoopSegment const& segment) {
  constexpr double TOLERANCE = 1e-5;
  auto& samples = segment.sampleSlot(0);
  std::stable_sort(samples.begin(), samples.end());
  Vec2<double> const range = segment.domainRange();
  Uv start, end;
  Vec3<double> startPoint, endPoint;
  segment.boundaryPoints(startPoint, endPoint, start, end);
  if (samples.empty() || std::abs(samples.front().t() - range.x) > TOLERANCE) {
    samples.insert(samples.begin(), Sample(range.x, start, startPoint));
  }
  if (std::abs(samples.back().t() - range.y) > TOLERANCE) {
    samples.push_back(Sample(range.y, end, endPoint));
  }
}

/// The straight lines between successive samples of some cuts, in the domain.
class CutLines {
 public:
  CutLines(Face::Surface const& surface, Array<Face::TrimLoopSegment const*> const& segments) {
    std::vector<IndexedPrimitiveBVH<Uv>::BuildPrimitive> boxes;
    for (Face::TrimLoopSegment const* segment : segments) {
      auto const& samples = segment->sampleSlot(0);
      for (std::size_t i = 0; i < samples.size(); ++i) {
        Uv const uv = onCollapsedSide(surface, samples[i].point2D());
        if (i > 0 && uv != m_last) {
          BoundingBox<Uv> box(uv, uv);
          box.extend(m_last);
          boxes.push_back({box, static_cast<unsigned int>(m_lines.size())});
          m_lines.push_back({m_last, uv});
        }
        m_last = uv;
      }
    }
    m_bvh.build(boxes, 0);
  }

  bool passNear(Uv const& uv, double distance) const {
    bool isNear = false;
    m_bvh.visitNearest(uv, distance * distance, [&](unsigned int i, unsigned int, double& bound) {
      double const sqrDist =
          math::squaredDistancePointSegment(uv, m_lines[i].first, m_lines[i].second);
      if (!(sqrDist < distance * distance)) return;
      isNear = true;
      bound = -1;
    });
    return isNear;
  }

 private:
  /// Moves a point on a collapsed side of the domain to the start of this side, because all its
  /// points are the same point in space.
  static Uv onCollapsedSide(Face::Surface const& surface, Uv uv) {
    unsigned int const sides = surface.isOnDegeneratedSide(uv, ParametricBase::doubleEpsilon());
    if (sides & (NURBSSurface::DEGENERATED_U_MIN | NURBSSurface::DEGENERATED_U_MAX)) {
      uv.y = surface.knotV(0);
    } else if (sides) {
      uv.x = surface.knotU(0);
    }
    return uv;
  }

  std::vector<std::pair<Uv, Uv>> m_lines;
  IndexedPrimitiveBVH<Uv> m_bvh;
  Uv m_last;
};

}  // namespace

IRawMesh::FeatureFlag BodyTessellator::uvSetCutFeature(unsigned int uvSet) {
  return IRawMesh::FeatureFlag(uvSet < 4 ? IRawMesh::TEXCOORD_CUT_0 << uvSet : 0);
}

void BodyTessellator::markUvCutEdges(RawMesh* mesh, Body::Face const* face,
                                     TessellatorConfig const& config,
                                     IRawMesh::FeatureFlag edgeFeature,
                                     IRawMesh::FeatureFlag pointFeature, int texUnit) {
  if (!mesh || face->surface()->isEmpty()) return;
  BoundingBox<Uv> const& domain = face->surface()->boundingBox2D();
  std::map<unsigned int, Array<TrimLoopSegment const*>> cuts;
  for (int i = 0; i < face->uvCutSegments()->numSegments(); ++i) {
    TrimLoopSegment const* const cut = face->uvCutSegments()->segment(i);
    BoundingBox<Uv> const& box = cut->boundingBox2D();
    if (!domain.contains(box.min) || !domain.contains(box.max)) continue;
    cuts[face->uvCutSegmentUvSetIndex(i)].push_back(cut);
  }
  for (auto const& [uvSet, segments] : cuts) {
    markSegmentEdges(mesh, face, segments, config, uvSetCutFeature(uvSet) | edgeFeature,
                     pointFeature, texUnit);
  }
}

void BodyTessellator::markSegmentEdges(RawMesh* mesh, Body::Face const* face,
                                       Array<TrimLoopSegment const*> const& segments,
                                       TessellatorConfig const& config, unsigned int edgeFeatures,
                                       IRawMesh::FeatureFlag pointFeature, int texUnit) {
  auto const set = static_cast<unsigned int>(texUnit);
  if (mesh->numPoints() == 0 || mesh->numTriangles() == 0 || segments.empty()) return;
  if (!mesh->hasTexCoords(set)) return;
  for (TrimLoopSegment const* segment : segments) completeSamples(*segment);
  mesh->createPointFeatures();
  mesh->createEdgeFeatures();
  mesh->buildNeighborInfo(false, false);

  CutLines const cuts(*face->surface(), segments);
  double const tolerance = std::max(1e-5, face->surface()->domainEpsilon(config.pointEpsilon()));
  mesh->triangles()->forEachUsed([&](unsigned int t) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const neighbor = mesh->neighbor(e);
      bool const hasNeighbor = mesh->regularNeighbor(neighbor);
      if (hasNeighbor && neighbor < e) continue;
      Uv const middle((mesh->edgeStartTexCoord(e, set) + mesh->edgeEndTexCoord(e, set)) * 0.5f);
      if (!cuts.passNear(middle, tolerance)) continue;
      mesh->addEdgeFeature(e, edgeFeatures);
      if (hasNeighbor) mesh->addEdgeFeature(neighbor, edgeFeatures);
      if (pointFeature == 0) continue;
      mesh->addPointFeature(mesh->edgeStart(e), edgeFeatures | pointFeature);
      mesh->addPointFeature(mesh->edgeEnd(e), edgeFeatures | pointFeature);
    }
  });
}

}  // namespace pxg::geometry
