// Maps the triangles of a face from the domain to space, and adds them to the mesh of the face.

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

#include "shapekernel/tessellation/domain_tolerance.h"
#include "shapekernel/tessellation/face_mesh_marks.h"
#include "shapekernel/tessellation/face_tess_data.h"

namespace pxg::geometry {

namespace {

/// A point on a closed surface counts as lying on the seam if its u or v is within this distance of
/// the upper end of the domain. Points at the lower end needn't be recognized, because it is enough
/// to keep those of the upper end apart from them.
constexpr double SEAM_WIDTH = 0.005;

}  // namespace

void BodyTessellator::liftTriangles(FaceTessData& data,
                                    Array<Vec3<unsigned int>> const& triangles) const {
  RawMesh& mesh = *data.mesh;
  Surface const& surface = *data.surface;
  auto const texUnit = static_cast<unsigned int>(m_textureUnitForNurbsUVs);
  double const pointEpsilon = data.config->pointEpsilon();
  bool const isClosedU = m_nurbsUVs && surface.isClosedU(pointEpsilon);
  bool const isClosedV = m_nurbsUVs && surface.isClosedV(pointEpsilon);
  Vec2<double> const rangeU = surface.domainRangeU(), rangeV = surface.domainRangeV();
  // Points on the seam of a closed surface keep their own texture coordinates, which differ between
  // the two sides. Without texture coordinates, it doesn't matter whether a surface is closed.
  auto const isOnSeam = [&](Vec2<double> const& uv) {
    return (isClosedU && std::abs(rangeU.y - uv.x) <= SEAM_WIDTH) ||
           (isClosedV && std::abs(rangeV.y - uv.y) <= SEAM_WIDTH);
  };
  // True when two domain points are nearly a whole period apart. If they have the same position in
  // space, the face meets itself there, and the points keep separate texture coordinates. A trimmed
  // face on a closed surface can meet itself at any parameter, not only at the ends of the domain.
  auto const areAPeriodApart = [&](Vec2<double> const& a, Vec2<double> const& b) {
    constexpr double NEARLY_A_PERIOD = 0.99;
    return (isClosedU && std::abs(a.x - b.x) > NEARLY_A_PERIOD * (rangeU.y - rangeU.x)) ||
           (isClosedV && std::abs(a.y - b.y) > NEARLY_A_PERIOD * (rangeV.y - rangeV.x));
  };

  auto const distance = static_cast<float>(data.config->mergePointsEpsilon());
  NearestIndex<Vec3<float>>& pointIndex = data.lifted.pointIndex;
  std::vector<FaceTessData::Lifted::Point>& points = data.lifted.points;
  std::vector<unsigned int>&pointOf = data.lifted.pointOf, &seamPoints = data.lifted.seamPoints;
  std::vector<Vec3<unsigned int>>& corners = data.lifted.triangles;
  pointIndex.reset(distance, data.domainPoints.size());
  points.clear();
  pointOf.assign(data.domainPoints.size(), NO_ID);
  corners.clear();
  seamPoints.clear();
  CornerNormals& cornerNormals = data.lifted.cornerNormals;
  cornerNormals.begin(surface);
  auto const exactUvOf = [&](unsigned int domainPoint) {
    return withExactEnds(surface, data.domainPoints[domainPoint], data.domainEpsilon);
  };
  auto const makePoint = [&](unsigned int domainPoint) {
    Vec2<double> const uv = data.domainPoints[domainPoint];
    FaceTessData::PointSource const& source = data.domainPointSources[domainPoint];
    Vec3<double> point, normal;
    if (cornerNormals.eval(point, normal, exactUvOf(domainPoint))) cornerNormals.add(domainPoint);
    if (source.sample) point = source.sample->point();
    Vec3<float> const position(point);
    if (!std::isfinite(position.x) || !std::isfinite(position.y) || !std::isfinite(position.z))
      return NO_ID;
    bool onSeam = isOnSeam(uv);
    if (!onSeam) {
      unsigned int const there = pointIndex.nearest(position);
      if (there != NO_ID) {
        onSeam = areAPeriodApart(uv, Vec2<double>(points[there].uv));
        if (!onSeam) {
          if (cornerNormals.isMissing(normal, Vec3<double>(points[there].normal)))
            cornerNormals.add(domainPoint);
          return there;
        }
      }
    }
    bool const isOnGrid =
        source.isOnGrid || (source.sample && source.sample->isSegOnDomainBoundary());
    unsigned int const features =
        (source.isEndSample ? TRIM_CORNER : 0) | (isOnGrid ? KEPT_IN_SEAM_REDUCTION : 0);
    auto const id = static_cast<unsigned int>(points.size());
    points.push_back({position, Vec3<float>(normal), Vec2<float>(uv), features});
    if (!onSeam) {
      pointIndex.insert(position, id);
      return id;
    }
    seamPoints.push_back(id);
    if (features) {
      pointIndex.forEachAround(position, [&](Vec3<float> const& other, unsigned int otherId) {
        if (squaredDistance(other, position) < double(distance) * distance) {
          points[otherId].features |= features;
        }
        return true;
      });
    }
    return id;
  };
  for (Vec3<unsigned int> const& triangle : triangles) {
    auto const& [a, b, c] = triangle;
    cornerNormals.setTriangle((data.domainPoints[a] + data.domainPoints[b] + data.domainPoints[c]) /
                              3.0);
    Vec3<unsigned int> ids;
    for (int k = 0; k < 3; ++k) {
      unsigned int& id = pointOf[triangle[k]];
      if (id == NO_ID) id = makePoint(triangle[k]);
      ids[k] = id;
    }
    if (ids.x == NO_ID || ids.y == NO_ID || ids.z == NO_ID) continue;
    if (ids.x == ids.y || ids.y == ids.z || ids.z == ids.x) continue;
    for (unsigned int k = 0; k < 3 && cornerNormals.isNeeded(); ++k) {
      cornerNormals.choose(static_cast<unsigned int>(3 * corners.size()) + k, triangle[k],
                           exactUvOf(triangle[k]), Vec3<double>(points[ids[k]].normal));
    }
    corners.push_back(ids);
  }

  mesh.createPointFeatures();
  std::span<Vec3<float>> const positions =
      mesh.appendPoints(static_cast<unsigned int>(points.size()));
  for (unsigned int p = 0; p < points.size(); ++p) {
    positions[p] = points[p].position;
    mesh.setNormal(p, points[p].normal);
    mesh.addPointFeature(p, points[p].features);
    if (m_nurbsUVs) mesh.setTexCoord(p, points[p].uv, texUnit);
  }
  std::ranges::copy(corners,
                    mesh.appendTriangles(static_cast<unsigned int>(corners.size())).begin());

  // Merges the points on seams with others at the same position. All other points were merged when
  // they were created.
  std::set<unsigned int> doubles(seamPoints.begin(), seamPoints.end());
  for (unsigned int const p : seamPoints) {
    pointIndex.forEachAround(mesh.point(p), [&](Vec3<float> const&, unsigned int other) {
      doubles.insert(other);
      return true;
    });
  }
  mesh.mergePointsCandidates(doubles, distance, 1, /*compact*/ false,
                             /*removeDegeneratedTriangles*/ false,
                             std::numeric_limits<float>::epsilon(), /*texCoordSet*/ NO_ID,
                             /*keepNonCoincidentPoints*/ false, /*keepUnusedPoints*/ false, {});
  cornerNormals.addTo(mesh);
}

}  // namespace pxg::geometry
