// Finds all faces that are connected with given start faces through overlapping boxes, directly or
// through other faces. The boxes are in a bounding volume hierarchy. Each face is removed from the
// hierarchy when it is reached, so no face is visited twice.

#include "shapekernel/brep/sewing/touching_faces.h"

#include "shapekernel/brep/surface_samples.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

namespace {

class Flood : IndexedPrimitiveBVH<Vec3<double>> {
 public:
  using IndexedPrimitiveBVH::BuildPrimitive;

  explicit Flood(std::vector<BuildPrimitive>& faces) { build(faces, 0); }

  void run(std::vector<BoundingBox<Vec3<double>>> front) {
    m_front = std::move(front);
    while (!m_front.empty()) {
      BoundingBox<Vec3<double>> const box = m_front.back();
      m_front.pop_back();
      take(box, 0);
    }
  }

  Body::FaceSet const& reached() const { return m_reached; }

 private:
  void take(BoundingBox<Vec3<double>> const& box, unsigned int index) {
    Node& node = nodes[index];
    if (!node.box.meets(box)) return;
    if (node.isLeaf()) {
      m_reached.insert(node.left);
      m_front.push_back(node.box);
      node.box = {};
      return;
    }
    take(box, node.left);
    take(box, node.right);
    node.box = nodes[node.left].box;
    node.box.extend(nodes[node.right].box);
  }

  std::vector<BoundingBox<Vec3<double>>> m_front;
  Body::FaceSet m_reached;
};

}  // namespace

Body::FaceSet TouchingFaces::connectedWith(std::size_t firstStart, Body::FaceSet const& faces) {
  std::vector<Flood::BuildPrimitive> boxes;
  std::vector<Box> starts;
  for (unsigned int const f : faces) {
    boxes.push_back({boxAround(f), f});
    if (f >= firstStart) starts.push_back(boxes.back().box);
  }
  Flood flood(boxes);
  flood.run(std::move(starts));
  return flood.reached();
}

/// Returns the box around the outline of a face. The box is computed only once. If the face has
/// been cut since then, the box is larger than necessary. That costs time, but no touching face is
/// missed.
auto TouchingFaces::boxAround(unsigned int face) -> Box const& {
  if (face >= m_boxes.size()) m_boxes.resize(m_body.numFaces());
  Box& box = m_boxes[face];
  if (!box.isEmpty()) return box;
  double error = 0;
  forEachSegment(*m_body.face(static_cast<int>(face)), [&](Face::TrimLoopSegment const& segment) {
    CurveSamples const samples = sampleSegment(segment, m_tolerance);
    for (Vec3<double> const& p : samples.points) box.extend(p);
    error = std::max(error, largestSagitta(samples.points));
  });
  double const margin = m_tolerance + error;
  box.min = box.min - Vec3<double>(margin, margin, margin);
  box.max = box.max + Vec3<double>(margin, margin, margin);
  return box;
}

}  // namespace pxg::geometry
