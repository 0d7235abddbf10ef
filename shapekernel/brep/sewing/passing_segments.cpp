#include "shapekernel/brep/sewing/passing_segments.h"

#include "shapekernel/brep/closeness.h"

namespace pxg::geometry {

PassingSegments::PassingSegments(BodySegments<Body> const& segments, double tolerance)
    : m_segments(segments), m_tolerance(tolerance), m_samples(segments.size()) {
  std::vector<IndexedPrimitiveBVH<Vec3<double>>::BuildPrimitive> boxes;
  for (unsigned int i = 0; i < segments.size(); ++i) {
    if (isLinked(*segments.all[i])) continue;
    m_samples[i] = sampleSegment(*segments.all[i], tolerance);
    BoundingBox<Vec3<double>> box;
    for (Vec3<double> const& p : m_samples[i].points) box.extend(p);
    if (!box.isEmpty()) boxes.push_back({box, i});
  }
  m_boxes.build(boxes, 0);
}

bool PassingSegments::isPassed(unsigned int segment, unsigned int partner, double distance) const {
  Face::TrimLoopSegment const& passed = *m_segments.all[segment];
  Vec2<double> const range = passed.domainRange();
  Vec2<double> uv;
  Vec3<double> middle;
  passed.eval(uv, 0.5 * (range.x + range.y));
  passed.surface()->eval(middle, uv);

  bool isFound = false;
  double const reach = distance + m_tolerance, accuracy = 0.1 * distance;
  m_boxes.visitNearest(middle, reach * reach, [&](unsigned int i, unsigned int, double& bound) {
    Face::TrimLoopSegment const& other = *m_segments.all[i];
    if (isFound || i == partner || m_segments.faces[i] == m_segments.faces[segment] ||
        isLinked(other)) {
      return;
    }
    PointOnSamples found = findOnSamples(m_samples[i].points, m_samples[i].parameters, middle);
    if (found.sqrDist > reach * reach) return;
    Vec3<double> closest;
    other.surface()->findParameter(found.parameter, uv, closest, middle, other, accuracy, accuracy,
                                   true);
    isFound = isWithin(closest, middle, distance);
    if (isFound) bound = -1;
  });
  return isFound;
}

}  // namespace pxg::geometry
