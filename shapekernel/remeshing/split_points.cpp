// Chooses the places that become points of the result.
//
// First come the ends of all feature lines, then the lattice points on the triangles, those exactly
// on a triangle before those a little beside it. Points near a line count as points of the line,
// and where a line has long gaps, points are added on it.

#include <algorithm>
#include <optional>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/spatial/kd_searcher.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/spatial/primitive_bvh.h"

namespace pxg::geometry {

namespace {

/// Places that are looked up while their number grows.
class Places {
 public:
  Places() : m_tree(32, &m_places, false) {}

  /// The nearest one within the radius, -1 without one.
  int nearest(Vec3<double> const& p, double radius) { return m_tree.nearest(p, radius); }
  unsigned int add(Vec3<double> const& p) {
    m_places.push_back(p);
    m_tree.insert(size() - 1);
    return size() - 1;
  }
  Vec3<double> const& operator[](std::size_t i) const { return m_places[i]; }
  unsigned int size() const { return static_cast<unsigned int>(m_places.size()); }

 private:
  std::vector<Vec3<double>> m_places;
  KdTreeDSAndSearcher<Vec3<double>, std::vector<Vec3<double>>> m_tree;
};

/// The edges of all feature lines, to find the one nearest to a place.
class LineEdges {
 public:
  struct Edge {
    unsigned int id;          // the half-edge
    unsigned int start, end;  // vertices
    Vec3<double> a, b;
  };
  struct Found {
    Edge const* edge;
    Vec3<double> projection;
  };

  explicit LineEdges(std::vector<Edge> edges) : m_edges(std::move(edges)) {
    using Bvh = IndexedPrimitiveBVH<Vec3<double>>;
    std::vector<Bvh::BuildPrimitive> boxes(m_edges.size());
    for (unsigned int i = 0; i < boxes.size(); ++i) {
      boxes[i].box.extend(m_edges[i].a);
      boxes[i].box.extend(m_edges[i].b);
      boxes[i].index = i;
    }
    m_bvh.build(boxes, 0);
  }

  /// The nearest edge that is nearer than the radius; of equally near ones the first.
  std::optional<Found> nearest(Vec3<double> const& p, double radius) const {
    unsigned int best = NO_ID;
    double smallest = radius * radius, bestWeight = 0;
    m_bvh.visitNearest(p, smallest, [&](unsigned int i, unsigned int, double& squaredBound) {
      Edge const& e = m_edges[i];
      double t, weight;
      double const sqrDist = sqrDistToSegment(p, e.a, e.b, t, weight);
      if (!(sqrDist < smallest || (sqrDist == smallest && best != NO_ID && i < best))) return;
      best = i;
      bestWeight = weight;
      squaredBound = smallest = sqrDist;
    });
    if (best == NO_ID) return {};
    Edge const& e = m_edges[best];
    return Found{&e, e.a * bestWeight + e.b * (1 - bestWeight)};
  }

 private:
  std::vector<Edge> m_edges;
  IndexedPrimitiveBVH<Vec3<double>> m_bvh;
};

/// The means of places that lie near each other.
std::vector<Vec3<double>> clusterCenters(std::vector<Vec3<double>> const& places, double scale,
                                         double radius) {
  Places anchors;
  std::vector<Vec3<double>> sums;
  std::vector<unsigned int> counts;
  for (Vec3<double> const& place : places) {
    Vec3<double> const p = place * scale;
    int k = anchors.nearest(p, radius);
    if (k < 0) {
      k = static_cast<int>(anchors.add(p));
      sums.emplace_back();
      counts.push_back(0);
    }
    sums[k] += p;
    ++counts[k];
  }
  for (std::size_t k = 0; k < sums.size(); ++k) sums[k] /= counts[k];
  return sums;
}

}  // namespace

void InstantMesh::computeSplitPoints() {
  HierarchyLevel const& level = finestLevel();
  double const scale = workingFrame().scale;
  double const s = m_targetEdgeLength * scale, r1 = 0.25 * s, r2 = r1 + r1;
  auto const place = [&](unsigned int v) { return level.points[v] * scale; };

  m_splitPoints.clear();
  m_splitPointIds.clear();
  Places points;
  auto const add = [&](unsigned int triangle, unsigned int kind, Vec3<double> const& p) {
    m_splitPoints.push_back({triangle, kind, p});
    return points.add(p);
  };

  std::vector<LineEdges::Edge> edges;
  for (std::vector<unsigned int> const& chain : m_constraintChains) {
    for (unsigned int const e : chain) {
      unsigned int const start = m_inputToLevel0[m_inputMesh->edgeStart(e)];
      unsigned int const end = m_inputToLevel0[m_inputMesh->edgeEnd(e)];
      edges.push_back({e, start, end, place(start), place(end)});
    }
    if (chain.empty()) continue;
    LineEdges::Edge const &first = edges[edges.size() - chain.size()], &last = edges.back();
    if (points.nearest(first.a, r1) < 0) add(first.id / 3, 1, first.a);
    if (points.nearest(last.b, r1) < 0) add(last.id / 3, 1, last.b);
  }

  std::vector<Vec3<double>> found;
  for (int pass = 0; pass < 4; ++pass) {
    double const tolerance = std::array{0.0001, 0.001, 0.01, 0.1}[pass];
    double const spacing = (1 - pass / 3.0) * r1 + pass / 3.0 * r2;
    for (std::size_t i = 0; i < m_keptTriangles.size(); ++i) {
      unsigned int const t = m_keptTriangles[i];
      Vec3<unsigned int> const ids = mappedTriangle(t);
      if (ids.x == NO_ID || ids.y == NO_ID || ids.z == NO_ID) continue;
      Triangle triangle;
      for (int c = 0; c < 3; ++c) {
        triangle.positions[c] = place(ids[c]);
        triangle.texCoords[c] = m_cornerTexCoords[3 * i + c];
      }
      auto const& p = triangle.positions;
      if (math::triangleArea(p[0], p[1], p[2]) < std::numeric_limits<double>::epsilon()) continue;
      found.clear();
      computeSplitPointsOfTriangle(tolerance, found, triangle, m_optimizationType);
      for (Vec3<double> const& q : found) {
        if (points.nearest(q, spacing) < 0) add(t, 0, q);
      }
    }
  }

  if (!edges.empty()) {
    LineEdges const lines(std::move(edges));
    // Of each vertex on a line, the point that is there.
    std::vector<unsigned int> pointAt(level.points.size(), NO_ID);
    // Points on lines have moved onto them since they were entered into the tree.
    std::vector<Vec3<double>> places(points.size());
    BitField isOnLine(points.size());
    auto const attach = [&](unsigned int point, LineEdges::Found const& at) {
      double const toStart = (at.projection - at.edge->a).squaredLength();
      double const toEnd = (at.projection - at.edge->b).squaredLength();
      pointAt[toEnd > toStart ? at.edge->start : at.edge->end] = point;
    };
    auto const addOnLine = [&](LineEdges::Found const& at) {
      places.push_back(at.projection);
      isOnLine.pushBack(true);
      return add(at.edge->id / 3, 1, at.projection);
    };
    for (unsigned int i = 0; i < places.size(); ++i) {
      places[i] = points[i];
      auto const at = lines.nearest(places[i], r1);
      if (!at) continue;
      places[i] = at->projection;
      isOnLine.set(i);
      m_splitPoints[i] = {at->edge->id / 3, 1, at->projection};
      attach(i, *at);
    }

    for (Vec3<double> const& center : clusterCenters(level.fieldPositions, scale, 0.5 * s)) {
      if (points.nearest(center, r1) >= 0) continue;
      auto const at = lines.nearest(center, r2);
      if (!at) continue;
      int near = points.nearest(at->projection, r2);
      if (near >= 0 && isOnLine[near]) continue;
      near = points.nearest(at->projection, r1);
      if (near >= 0) {
        isOnLine.set(near);
      } else {
        attach(addOnLine(*at), *at);
      }
    }

    for (std::vector<unsigned int> const& chain : m_constraintChains) {
      unsigned int current = NO_ID;
      auto const goOnTo = [&](unsigned int next) {
        // Halves the gap before the next point until it is short enough.
        for (unsigned int from = current; from != NO_ID;) {
          if ((places[next] - places[from]).length() <= 1.5 * s) break;
          auto const at = lines.nearest((places[from] + places[next]) * 0.5, r2);
          if (!at) break;
          from = addOnLine(*at);
        }
        current = next;
      };
      for (unsigned int const e : chain) {
        unsigned int const atStart = pointAt[m_inputToLevel0[m_inputMesh->edgeStart(e)]];
        unsigned int const atEnd = pointAt[m_inputToLevel0[m_inputMesh->edgeEnd(e)]];
        if (current == NO_ID) current = atStart != NO_ID ? atStart : atEnd;
        if (current == NO_ID) continue;
        if (atStart != NO_ID && atStart != current) {
          goOnTo(atStart);
        } else if (atEnd != NO_ID && atEnd != current) {
          goOnTo(atEnd);
        }
      }
    }
  }
  std::ranges::stable_sort(m_splitPoints, {}, &SplitPoint::triangle);
}

}  // namespace pxg::geometry
