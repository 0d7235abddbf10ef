/*
 * Measures the gap between a trimmed face and its triangle mesh by sampling one shape about
 * sampleDistance apart and finding the nearest point on the other. Construction prepares what the
 * passes share: a hierarchy of the triangles, one of the boundary edges, and the trim loops
 * flattened to polygons in uv. The passes chosen by checkFlags then run one after another and put
 * their samples into a single result, which keeps the maximum, a running mean and a short sorted
 * list of the worst. The body check gives each meshed face its own checker, possibly on several
 * threads, and merges the results afterwards in face order.
 */
#include "shapekernel/tessellation/tessellation_check.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "shapekernel/brep/arc_length_getters.h"
#include "shapekernel/foundation/stage_runner.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/tessellation/body_tessellator.h"

namespace pxg::geometry {

namespace {

using Point = Vec3<double>;
using Uv = Vec2<double>;

/// The largest number of samples for a triangle, a trim segment or a face.
constexpr double MOST_SAMPLES = 1e6;

/// Returns the number of steps of about sampleDistance along a length, but at most `most`.
int numSteps(double length, double sampleDistance, double most) {
  // Rounds to the nearest whole number and adds one, so a length of 0 still gives one step and
  // callers can divide by the result. For a length of 10 and a distance of 4, 2.5 rounds to 3 and
  // gives 4 steps of 2.5.
  double const steps = std::floor(length / sampleDistance + 0.5) + 1;
  // The comparison is made in doubles before the cast, because converting a double beyond the
  // range of int is undefined.
  return steps <= most ? static_cast<int>(steps) : static_cast<int>(most);
}

/// Returns the number of steps along u and v. If the grid would have too many points, both numbers
/// are reduced by the same factor.
Vec2<int> numGridSteps(double lengthU, double lengthV, double sampleDistance) {
  double stepsU = std::floor(lengthU / sampleDistance + 0.5) + 1;
  double stepsV = std::floor(lengthV / sampleDistance + 0.5) + 1;
  if (!(stepsU * stepsV <= MOST_SAMPLES)) {
    // Multiplying both numbers by this factor brings their product down to the limit. For 10000 by
    // 400 steps the factor is sqrt(1e6 / 10000 / 400) = 0.5, which leaves 5000 by 200.
    double const factor = std::sqrt(MOST_SAMPLES / stepsU / stepsV);
    // A long, thin surface can leave one number below 1 after scaling, so both are clamped. For
    // 4e6 by 1 steps the factor is 0.5: u is cut from 2e6 to 1e6, and v is raised from 0.5 to 1.
    // The upper bound for v is never below 1, because stepsU is at most MOST_SAMPLES here.
    stepsU = std::clamp(stepsU * factor, 1.0, MOST_SAMPLES);
    stepsV = std::clamp(stepsV * factor, 1.0, MOST_SAMPLES / stepsU);
  }
  return {static_cast<int>(stepsU), std::max(1, static_cast<int>(stepsV))};
}

/// Finds the point nearest to `query` on all primitives of a hierarchy. measure(primitive, nearest)
/// sets the nearest point of one primitive and returns its squared distance. Returns false if there
/// is no primitive.
template <typename Measure>
bool findNearest(IndexedPrimitiveBVH<Vec3<float>> const& hierarchy, Vec3<float> const& query,
                 Vec3<float>& nearest, Measure measure) {
  float least = std::numeric_limits<float>::infinity();
  hierarchy.visitNearest(query, least, [&](unsigned int primitive, unsigned int, float& bound) {
    Vec3<float> candidate;
    float const sqrDist = measure(primitive, candidate);
    // The negated comparison also drops a NaN distance. Of several equally near primitives, the
    // first one visited wins.
    if (!(sqrDist < least)) return;
    // Lowering the bound tells the traversal how near a primitive must be to matter, while `least`
    // keeps the value for the comparison above and for the return value.
    bound = least = sqrDist;
    nearest = candidate;
  });
  return std::isfinite(least);
}

}  // namespace

// The evaluation features are enabled before the body runs, because createTrimPolygons already
// evaluates the surface. The returned bits are kept for the destructor. Raising maxWorstSamples to
// at least 1 stops a negative number from becoming a huge size and lets addSampleToResult call
// back() on a full list.
CheckFaceTessellation::CheckFaceTessellation(RawMesh& mesh, Body::Face const& face,
                                             double tolerance, int maxWorstSamples,
                                             TessellatorConfig const& config)
    : m_mesh(mesh),
      m_face(face),
      m_config(config),
      m_tolerance(tolerance),
      m_maxWorstSamples(static_cast<std::size_t>(std::max(1, maxWorstSamples))),
      m_enabledFeatures(face.enableEvaluation(ParametricBase::EVAL_BEZIER |
                                              ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION)) {
  createMeshHierarchies();
  createTrimPolygons();
}

// Builds everything anew instead of copying the members, because the trim polygons are constructed
// with the address of this object's own m_trimPoints. The copy also makes its own enableEvaluation
// call, which matches the disableEvaluation call in its destructor. Only the measured result is
// taken over.
CheckFaceTessellation::CheckFaceTessellation(CheckFaceTessellation const& other)
    : CheckFaceTessellation(other.m_mesh, other.m_face, other.m_tolerance,
                            static_cast<int>(other.m_maxWorstSamples), other.m_config) {
  m_result = other.m_result;
}

CheckFaceTessellation::~CheckFaceTessellation() { m_face.disableEvaluation(m_enabledFeatures); }

void CheckFaceTessellation::createMeshHierarchies() {
  // Without points or triangles both hierarchies stay empty. findNearest then returns false, and
  // the passes from face to mesh add no samples.
  if (!m_mesh.hasPoints() || !m_mesh.hasTriangles()) return;
  // Comes before the first boundaryEdge query. maxDistMeshToFace asks for boundary edges again
  // later and relies on this call too.
  m_mesh.buildNeighborInfo(false, false);
  std::vector<Hierarchy::BuildPrimitive> triangles, edges;
  m_mesh.triangles()->forEachUsed([&](unsigned int t) {
    BoundingBox<Vec3<float>> box;
    // Triangle t owns the edges 3t to 3t + 2, so triangle 4 has 12, 13 and 14. Their start points
    // are the three corners, which is enough for the box of the triangle.
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      box.extend(m_mesh.edgeStartPoint(e));
      if (!m_mesh.boundaryEdge(e)) continue;
      BoundingBox<Vec3<float>> ofEdge(m_mesh.edgeStartPoint(e), m_mesh.edgeStartPoint(e));
      ofEdge.extend(m_mesh.edgeEndPoint(e));
      // Stores the index of the edge, not of the triangle, because checkFaceBoundary passes it
      // straight to edgeStartPoint and edgeEndPoint.
      edges.push_back({ofEdge, e});
    }
    triangles.push_back({box, t});
  });
  m_triangles.build(triangles, 0);
  m_boundaryEdges.build(edges, 0);
}

void CheckFaceTessellation::createTrimPolygons() {
  Face::Surface const& surface = *m_face.surface();
  Uv const rangeU = surface.domainRangeU(), rangeV = surface.domainRangeV();
  // Scales with the smaller side of the domain, so that a tiny domain does not lose its real
  // corners. Ranges of 0.01 and 5 give 1e-7; domains larger than 1 stay at 1e-5.
  double const samePlace = 1e-5 * std::min({1.0, rangeU.y - rangeU.x, rangeV.y - rangeV.x});
  for (int l = 0; l < m_face.numTrimmingLoops(); ++l) {
    // The polygon is added before anything can be skipped, so its index equals the index of the
    // loop. isInside depends on this order.
    auto& polygon = m_trimPolygons.emplace_back(&m_trimPoints);
    if (surface.isEmpty()) continue;
    Face::TrimLoop const& loop = *m_face.trimmingLoop(l);
    auto const firstPoint = static_cast<unsigned int>(m_trimPoints.size());
    for (int s = 0; s < loop.numSegments(); ++s) {
      Face::TrimLoopSegment const& segment = *loop.segment(s);
      if (segment.isEmpty()) continue;
      Array<double> parameters;
      Array<Point> points;
      surface.arcLength(parameters, points, segment, 0.5 * m_tolerance);
      for (double const t : parameters) {
        Uv uv;
        segment.eval(uv, t);
        // Drops points that repeat the one before, as happens where one segment ends and the next
        // begins. The size test comes first because m_trimPoints is shared by all loops, and its
        // last point may still belong to the previous loop.
        bool const isNew = polygon.size() == 0 || (uv - m_trimPoints.back()).length() > samePlace;
        if (!isNew) continue;
        polygon.pushBack(static_cast<unsigned int>(m_trimPoints.size()));
        m_trimPoints.push_back(uv);
      }
    }
    // Closes the polygon by repeating the index of its first point, not the point itself.
    if (polygon.size() >= 2) polygon.pushBack(firstPoint);
    polygon.boundingBox();
  }
}

// Treats loop 0 as the outer boundary and all later loops as holes: uv must lie in the first
// polygon and in none of the others. A point in a hole fails at that hole's polygon. A face
// without trim loops has no inside, so the result is false.
bool CheckFaceTessellation::isInside(Uv const& uv) const {
  for (std::size_t i = 0; i < m_trimPolygons.size(); ++i) {
    if (m_trimPolygons[i].isInside(uv) != (i == 0)) return false;
  }
  return !m_trimPolygons.empty();
}

void CheckFaceTessellation::maxDistance(double sampleDistance, int checkFlags) {
  // The negated comparison rejects NaN as well as zero and negative distances.
  if (!(sampleDistance > 0) || m_face.surface()->isEmpty()) return;
  if (checkFlags & MESH_TO_FACE) maxDistMeshToFace(sampleDistance, checkFlags);
  if (checkFlags & FACE_TO_MESH) maxDistFaceToMesh(sampleDistance, checkFlags);
}

void CheckFaceTessellation::maxDistFaceToMesh(double sampleDistance, int checkFlags) {
  checkFaceInterior(sampleDistance);
  if (checkFlags & BOUNDARY) checkFaceBoundary(sampleDistance);
}

void CheckFaceTessellation::checkFaceInterior(double sampleDistance) {
  Face::Surface const& surface = *m_face.surface();
  SurfaceArcLengthParamGetter const lengths(&surface);
  double lengthU, lengthV;
  lengths.maxArcLengths(lengthU, lengthV);
  if (lengthU < 0 || lengthV < 0) {
    // The surface has no arc-length samples. Its size is then the length of its longest line of
    // constant v, and of its longest line of constant u. Only lines at the parameters from
    // parametrizationU and parametrizationV are measured.
    Array<double> u, v;
    surface.parametrizationU(u, m_tolerance);
    surface.parametrizationV(v, m_tolerance);
    auto const lengthOf = [&](Uv const& start, Uv const& end) {
      return surface.arcLength(NURBSSurface::DomainCurve::createLine(start, end, 0, 1),
                               m_tolerance);
    };
    for (double const y : v) lengthU = std::max(lengthU, lengthOf({u.front(), y}, {u.back(), y}));
    for (double const x : u) lengthV = std::max(lengthV, lengthOf({x, v.front()}, {x, v.back()}));
  }
  Vec2<int> const steps = numGridSteps(lengthU, lengthV, sampleDistance);
  for (int j = 0; j <= steps.y; ++j) {
    for (int i = 0; i <= steps.x; ++i) {
      Uv uv;
      // Takes fractions of the arc length rather than of the parameter range, so that samples are
      // spaced evenly on the surface even where its parametrization is uneven. Both step counts
      // are at least 1, so the divisions are valid.
      lengths.paramByArcLengthBC(uv, double(i) / steps.x, double(j) / steps.y);
      if (!isInside(uv)) continue;
      SamplePoint sample;
      surface.eval(sample.facePoint, uv);
      Vec3<float> const query(sample.facePoint);
      Vec3<float> nearest;
      bool const isFound =
          findNearest(m_triangles, query, nearest, [&](unsigned int t, Vec3<float>& candidate) {
            Vec3<float> a, b, c, weights;
            m_mesh.trianglePoints(t, a, b, c);
            Vec3<float> const e1 = a - c, e2 = b - c;
            float const sqrDist = sqrDistToTriangle(query, a, b, c, e1, e2, e1.cross(e2), weights);
            candidate = a * weights.x + b * weights.y + c * weights.z;
            return sqrDist;
          });
      if (!isFound) continue;
      sample.meshPoint = Point(nearest);
      // Measured again from the double face point, because the squared distance from the search is
      // only a float.
      sample.distance = (sample.facePoint - sample.meshPoint).length();
      sample.type = 9;
      addSampleToResult(sample);
    }
  }
}

void CheckFaceTessellation::checkFaceBoundary(double sampleDistance) {
  Face::Surface const& surface = *m_face.surface();
  forEachSegment(m_face, [&](Face::TrimLoopSegment const& segment) {
    if (segment.isEmpty()) return;
    // Skips a seam inside the face, because it is no boundary of the mesh.
    if (segment.neighbor() && segment.neighbor()->face() == &m_face) return;
    SurfaceCurveArcLengthParamGetter const lengths(&surface, &segment);
    double const length =
        lengths.arcLength() >= 0 ? lengths.arcLength() : surface.arcLength(segment, m_tolerance);
    // Skips a side that has collapsed to a point, because it is no boundary of the mesh.
    if (length <= m_tolerance) return;
    int const steps = numSteps(length, sampleDistance, MOST_SAMPLES);
    // Includes both ends of the segment, so a corner where two segments meet is sampled by each of
    // them.
    for (int k = 0; k <= steps; ++k) {
      Uv uv;
      segment.eval(uv, lengths.paramByArcLengthBC(double(k) / steps));
      SamplePoint sample;
      surface.eval(sample.facePoint, uv);
      Vec3<float> const query(sample.facePoint);
      Vec3<float> nearest;
      bool const isFound =
          findNearest(m_boundaryEdges, query, nearest, [&](unsigned int e, Vec3<float>& candidate) {
            // Computes in doubles. In floats, edges shorter than 0.3 mm would count as points if
            // the body is in metres.
            Point const a(m_mesh.edgeStartPoint(e)), b(m_mesh.edgeEndPoint(e));
            double t, weightOfA;
            double const sqrDist = sqrDistToSegment(sample.facePoint, a, b, t, weightOfA);
            candidate = Vec3<float>(a * weightOfA + b * (1 - weightOfA));
            return static_cast<float>(sqrDist);
          });
      if (!isFound) continue;
      sample.meshPoint = Point(nearest);
      sample.distance = (sample.facePoint - sample.meshPoint).length();
      sample.type = 10;
      addSampleToResult(sample);
    }
  });
}

// Projects the query onto each segment that is not empty and keeps the nearest foot point. The
// cost grows with the number of segments, so the caller uses it only for samples at or beyond the
// trimming.
Vec3<double> CheckFaceTessellation::nearestOnTrimming(Point const& query) const {
  Point nearest;
  double least = std::numeric_limits<double>::infinity();
  forEachSegment(m_face, [&](Face::TrimLoopSegment const& segment) {
    if (segment.isEmpty()) return;
    double t;
    Uv uv;
    Point foot;
    m_face.surface()->findParameter(t, uv, foot, query, segment, m_tolerance, m_tolerance, false);
    double const sqrDist = (foot - query).squaredLength();
    if (sqrDist < least) least = sqrDist, nearest = foot;
  });
  return nearest;
}

void CheckFaceTessellation::maxDistMeshToFace(double sampleDistance, int checkFlags) {
  if (!m_mesh.hasPoints() || !m_mesh.hasTriangles()) return;
  Face::Surface const& surface = *m_face.surface();
  Uv const rangeU = surface.domainRangeU(), rangeV = surface.domainRangeV();
  m_mesh.triangles()->forEachUsed([&](unsigned int t) {
    Vec3<float> corners[3];
    m_mesh.trianglePoints(t, corners[0], corners[1], corners[2]);
    Point const a(corners[0]), ab = Point(corners[1]) - a, ac = Point(corners[2]) - a;
    // Half of the points of a square grid lie in the triangle, hence the factor of 2.
    int const steps =
        numSteps(std::max(ab.length(), ac.length()), sampleDistance, std::sqrt(2 * MOST_SAMPLES));
    bool const isBoundary[3] = {m_mesh.boundaryEdge(3 * t), m_mesh.boundaryEdge(3 * t + 1),
                                m_mesh.boundaryEdge(3 * t + 2)};
    // Carries the parameters found for one sample to the next as the start of its search. It
    // begins anew for each triangle, whose first sample therefore searches the whole surface.
    Uv uv;
    bool hasStart = false;
    for (int i = 0; i <= steps; ++i) {
      // The shrinking row length keeps i + j within steps, so no sample leaves the triangle. Two
      // steps give rows of 3, 2 and 1 points.
      for (int j = 0; j <= steps - i; ++j) {
        SamplePoint sample;
        sample.meshPoint = a + ac * (double(i) / steps) + ab * (double(j) / steps);
        auto const project = [&](bool startGiven) {
          surface.findParameter(uv, sample.facePoint, sample.meshPoint, m_tolerance, m_tolerance,
                                startGiven, rangeU.x, rangeU.y, rangeV.x, rangeV.y, false);
          return (sample.meshPoint - sample.facePoint).length() <= m_config.maxDist();
        };
        // Starts the search at the point before, which is close. If the result is too far away, it
        // may be on another fold of the surface, so the whole surface is searched.
        if (!hasStart || !project(true)) project(false);
        hasStart = true;
        // Matches the three edges to the grid: i == 0 runs from corner 0 to corner 1, j == steps -
        // i from corner 1 to corner 2, and j == 0 from corner 2 back to corner 0.
        bool const isOnBorder = (isBoundary[0] && i == 0) || (isBoundary[1] && j == steps - i) ||
                                (isBoundary[2] && j == 0);
        sample.type = checkFlags & MARK_SURFACE ? 5 : 4;
        // The projection ignores trimming and may land on a part of the surface that the face does
        // not cover. Such samples, and those on the border of the mesh, are measured against the
        // trim loops instead. Without BOUNDARY the distance to the untrimmed surface stands.
        if ((checkFlags & BOUNDARY) && (isOnBorder || !isInside(uv))) {
          sample.facePoint = nearestOnTrimming(sample.meshPoint);
          sample.type = 6;
        }
        sample.distance = (sample.meshPoint - sample.facePoint).length();
        addSampleToResult(sample);
      }
    }
  });
}

void CheckFaceTessellation::addSampleToResult(SamplePoint const& sample) {
  // maxSample starts with a distance of -1, so even a first sample at distance 0 replaces it.
  if (sample.distance > m_result.maxSample.distance) m_result.maxSample = sample;
  ++m_result.numSamples;
  if (!(sample.distance > m_config.maxDist())) return;

  // The old count weights the old mean. With a mean of 2 over 3 samples, a new distance of 6 gives
  // (3 * 2 + 6) / 4 = 3.
  double const count = m_result.numSamplesAboveLimit++;
  m_result.meanDistanceAboveLimit =
      (count * m_result.meanDistanceAboveLimit + sample.distance) / (count + 1);
  auto& worst = m_result.worstSamples;
  auto const isFarther = [](SamplePoint const& a, SamplePoint const& b) {
    return a.distance > b.distance;
  };
  // The list is sorted from far to near, so its last entry is the one to beat, and a tie leaves
  // the list as it is. With a limit of 3 and the distances 9, 7 and 5, a sample at 8 removes 5 and
  // leaves 9, 8 and 7.
  if (worst.size() == m_maxWorstSamples) {
    if (!isFarther(sample, worst.back())) return;
    worst.pop_back();
  }
  // upper_bound places a sample behind others of equal distance, so ties stay in the order of
  // arrival.
  worst.insert(std::upper_bound(worst.begin(), worst.end(), sample, isFarther), sample);
}

CheckFaceTessellation::Result CheckBodyTessellation::check(double tolerance, double sampleDistance,
                                                           int checkFlags, int maxWorstSamples,
                                                           bool multithreaded) {
  using Result = CheckFaceTessellation::Result;
  Result total;
  // The arc-length parametrization of the body is determined before any face is checked, because
  // the passes over the faces space their samples by it. If that fails, the result is empty, with
  // a maxSample.distance of -1.
  if (!(sampleDistance > 0) ||
      !BodyTessellator::determineArcLengthParametrization(m_body, 1, nullptr)) {
    return total;
  }
  // Holds the same features that each face checker enables, for the whole body and until all
  // checks are done.
  PreparedEvaluation const prepared(
      m_body, ParametricBase::EVAL_BEZIER | ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION);
  // Taking the smaller count keeps both index accesses in range if the list of meshes and the body
  // differ in length.
  auto const numFaces = std::min(static_cast<std::size_t>(m_body.numFaces()), m_meshes.size());
  std::vector<Result> results(numFaces);
  std::optional<ThreadPool> pool;
  if (multithreaded) pool.emplace(0, 250u, nullptr);
  StageRunner(nullptr, pool ? &*pool : nullptr, multithreaded)
      .runSilently(numFaces, [&](std::size_t i) {
        // The slot of a skipped face keeps its default values: no samples, and a distance of -1
        // that can never become the maximum in the merge.
        if (!m_meshes[i]) return;
        auto const own = m_faceConfigs.find(static_cast<unsigned int>(i));
        CheckFaceTessellation face(*m_meshes[i], *m_body.face(static_cast<int>(i)), tolerance,
                                   maxWorstSamples,
                                   own != m_faceConfigs.end() ? own->second : m_config);
        face.maxDistance(sampleDistance, checkFlags);
        // Each task writes only its own slot, so no lock is needed. The result is copied out
        // before the checker is destroyed.
        results[i] = face.result();
      });

  double sumOfMeans = 0;
  int numAbove = 0;
  // Merging happens after all tasks, in the order of the faces, so the outcome does not depend on
  // which thread finished first.
  for (std::size_t i = 0; i < numFaces; ++i) {
    Result& result = results[i];
    auto const face = static_cast<unsigned int>(i);
    // The face checkers do not know their index and leave it at NO_ID, so it is filled in before
    // the samples are copied to the total.
    result.maxSample.faceIndex = face;
    for (auto& sample : result.worstSamples) sample.faceIndex = face;
    total.worstSamples.insert(total.worstSamples.end(), result.worstSamples.begin(),
                              result.worstSamples.end());
    total.numSamples += result.numSamples;
    total.numSamplesAboveLimit += result.numSamplesAboveLimit;
    // Each face counts equally, however many samples it has. One sample with a mean of 4 on one
    // face and 99 with a mean of 2 on another give 3, not 2.02.
    sumOfMeans += result.meanDistanceAboveLimit;
    numAbove += result.numSamplesAboveLimit > 0;
    if (result.maxSample.distance > total.maxSample.distance) total.maxSample = result.maxSample;
  }
  if (numAbove > 0) total.meanDistanceAboveLimit = sumOfMeans / numAbove;
  // Each face's list is already sorted, but the joined list is not. The stable sort keeps samples
  // of equal distance in the order of their faces.
  std::ranges::stable_sort(total.worstSamples,
                           [](auto const& a, auto const& b) { return a.distance > b.distance; });
  return total;
}

}  // namespace pxg::geometry
