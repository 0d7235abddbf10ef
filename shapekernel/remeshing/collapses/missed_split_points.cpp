// Inserts the split points that were not found in the triangle where they were expected. Split
// points are the points that stay in the result. Each one is inserted into the nearest triangle of
// the whole working mesh.

#include <sstream>

#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

namespace {

/// A bounding volume hierarchy over the triangles of the working mesh. It stores the leaf of each
/// triangle, so that it can be updated quickly after each split.
class TriangleBVH : public IndexedPrimitiveBVH<Vec3<float>> {
 public:
  explicit TriangleBVH(RawMesh const& mesh) : m_mesh(mesh), m_leaves(mesh.maxTriangleId() + 1) {
    std::vector<BuildPrimitive> triangles;
    triangles.reserve(mesh.numTriangles());
    mesh.triangles()->forEachUsed([&](unsigned int t) { triangles.push_back({boxOf(t), t}); });
    build(triangles, 0);
    for (unsigned int n = 0; n < nodes.size(); ++n) {
      if (nodes[n].isLeaf() && nodes[n].left < m_leaves.size()) m_leaves[nodes[n].left] = n;
    }
  }

  /// Updates the hierarchy after a triangle was split: `triangle` is the piece that kept the id,
  /// `added` the new piece.
  void split(unsigned int triangle, unsigned int added) {
    unsigned int const leaf = m_leaves[triangle], first = static_cast<unsigned int>(nodes.size());
    nodes.push_back({boxOf(triangle), triangle});
    nodes.push_back({boxOf(added), added});
    nodes[leaf].left = first;
    nodes[leaf].right = first + 1;
    m_leaves.resize(std::max<std::size_t>(m_leaves.size(), added + 1));
    m_leaves[triangle] = first;
    m_leaves[added] = first + 1;
  }

 private:
  BoundingBox<Vec3<float>> boxOf(unsigned int triangle) const {
    BoundingBox<Vec3<float>> box;
    for (int c = 0; c < 3; ++c) box.extend(m_mesh.point(m_mesh.triangle(triangle)[c]));
    return box;
  }

  RawMesh const& m_mesh;
  std::vector<unsigned int> m_leaves;  // for each triangle, its leaf node
};

struct Nearest {
  unsigned int triangle = NO_ID;
  Vec3<double> position;
};

/// Returns the triangle nearest to a position within the radius, and the nearest point on it.
Nearest nearestTriangle(RawMesh const& mesh, TriangleBVH const& bvh, Vec3<float> const& position,
                        float radius) {
  constexpr double ON_IT = 1e-12;
  Nearest best;
  Vec3<double> const p(position);
  double smallest = std::numeric_limits<double>::max();
  bvh.visitNearest(
      position, radius * radius, [&](unsigned int t, unsigned int, float& squaredBound) {
        Vec3<unsigned int> const& ids = mesh.triangle(t);
        Vec3<double> const a(mesh.point(ids.x)), b(mesh.point(ids.y)), c(mesh.point(ids.z));
        Vec3<double> const e1 = a - c, e2 = b - c;
        Vec3<double> weights;
        double const distance = sqrDistToTriangle(p, a, b, c, e1, e2, e1.cross(e2), weights);
        if (!(distance < smallest || (distance == smallest && t < best.triangle))) return;
        smallest = distance;
        best = {t, a * weights.x + b * weights.y + c * weights.z};
        // The position lies on this triangle. A negative bound ends the search, which would
        // otherwise look at all triangles whose boxes contain the position.
        squaredBound = distance < ON_IT ? -1 : std::min(squaredBound, static_cast<float>(distance));
      });
  return best;
}

}  // namespace

void InstantMesh::insertMissedSplitPoints() {
  if (m_missedSplitPoints.empty()) return;
  RawMesh& mesh = *m_resultMesh;
  TriangleBVH bvh(mesh);
  WorkingFrame const frame = workingFrame();
  auto const radius = static_cast<float>(m_targetEdgeLength * frame.scale);
  double const sqrCorner = double(m_pointSnapTolerance) * m_pointSnapTolerance;

  std::vector<Vec3<float>> stillMissed;
  for (Vec3<float> const& p : m_missedSplitPoints) {
    Nearest const nearest = nearestTriangle(mesh, bvh, p, radius);
    if (nearest.triangle == NO_ID) {
      stillMissed.push_back(p);
      continue;
    }
    Vec3<unsigned int> const ids = mesh.triangle(nearest.triangle);
    Vec3<double> const from(p);
    auto const isThere = [&](unsigned int id) {
      return (Vec3<double>(mesh.point(id)) - from).squaredLength() <= sqrCorner;
    };
    unsigned int point = NO_ID;
    for (int c = 0; c < 3 && point == NO_ID; ++c) {
      if (isThere(ids[c])) point = ids[c];
    }
    if (point != NO_ID) {
      mesh.addPointFeature(point, SPLIT_POINT);
      m_splitPointIds.push_back(point);
      continue;
    }

    Vec4<unsigned int> pieces(NO_ID, NO_ID, NO_ID, NO_ID);
    Vec3<double> to = nearest.position;
    bool isOnEdge = false;
    for (unsigned int c = 0; c < 3 && !isOnEdge; ++c) {
      Vec3<double> const a(mesh.point(ids[c])), b(mesh.point(ids[(c + 1) % 3]));
      double parameter, weight;
      isOnEdge = std::sqrt(sqrDistToSegment(from, a, b, parameter, weight)) < m_edgeSnapTolerance;
      if (!isOnEdge) continue;
      to = a * weight + b * (1 - weight);
      point = mesh.splitEdge(3 * nearest.triangle + c, Vec3<float>(to), 0.5f, pieces);
    }
    if (!isOnEdge) {
      point = mesh.splitTriangle(nearest.triangle, NO_ID, pieces);
      if (point != NO_ID) mesh.setPoint(point, Vec3<float>(to));
    }
    if (pieces.x == NO_ID) {
      // Keeps the point in the list of missed points, because an edge where more than two triangles
      // meet can't be split.
      stillMissed.push_back(p);
      continue;
    }
    mesh.addPointFeature(point, SPLIT_POINT);
    m_splitPointIds.push_back(point);
    if (m_verboseLevel >= 3) {
      std::ostringstream text;
      text << "split point " << frame.fromFrame(p)
           << ":  nearest point: " << frame.fromFrame(mesh.point(point))
           << "  dist: " << static_cast<float>((to - from).length() / frame.scale);
      tell(3, "%1", text.str());
    }
    // Updates the search tree. After the split of a triangle there are three pieces: x, y and z.
    // After the split of an edge there are two on each side of it: x and y, z and w.
    bvh.split(pieces.x, pieces.y);
    if (pieces.w != NO_ID) {
      bvh.split(pieces.z, pieces.w);
    } else if (pieces.z != NO_ID) {
      bvh.split(pieces.x, pieces.z);
    }
  }
  m_missedSplitPoints = std::move(stillMissed);
  if (!m_missedSplitPoints.empty()) {
    tell(2, "got %1 missed split points", m_missedSplitPoints.size());
  }
}

}  // namespace pxg::geometry
