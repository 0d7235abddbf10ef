// Computes normals from the triangles: smooth ones everywhere, or with creases where triangles meet
// at a large angle.
//
// With creases, each corner of a triangle has a normal of its own. It is the direction of a sum:
// the triangle's normal, plus all triangle normals around the point that differ from it by less
// than the given angle. The second part contains the triangle's normal again, so that it counts
// twice. Corners at the same point have the same sum if their triangles are parallel. It is then
// computed only once.

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <tuple>

#include "shapekernel/mesh/nearest_index.h"
#include "shapekernel/mesh/raw_mesh.h"
#include "shapekernel/mesh/triangle_normal.h"

namespace pxg::geometry {

namespace {

using Points = ArrayContainer::DataArray<Vec3<float>>;
using Triples = RawMesh::Triples;

/// Points and normals that are closer together than this count as equal. A sum of normals that is
/// shorter than this has no direction.
constexpr float EQUAL = 0x1p-23f;

/// For each point, returns the first point at the same position. Without mergeCoincident, returns
/// each point itself.
std::vector<unsigned int> representatives(Points const& points, bool mergeCoincident) {
  std::vector<unsigned int> ids(points.numSlots());
  std::iota(ids.begin(), ids.end(), 0u);
  if (!mergeCoincident) return ids;
  NearestIndex<Vec3<float>> index(EQUAL);
  points.forEachUsed([&](unsigned int p) {
    unsigned int const nearest = index.nearest(points[p]);
    if (nearest == NO_ID) {
      index.insert(points[p], p);
    } else {
      ids[p] = nearest;
    }
  });
  return ids;
}

struct Faces {
  // The points at the corners of each triangle; NO_ID where there is no valid point.
  std::vector<Vec3<unsigned int>> corners;
  // the unit normal of each triangle; zero for a triangle without area or with an invalid point
  std::vector<Vec3<float>> normals;

  Faces(Points const& points, Triples const& triangles, std::vector<unsigned int> const& pointIds)
      : corners(triangles.numSlots(), {NO_ID, NO_ID, NO_ID}), normals(triangles.numSlots()) {
    triangles.forEachUsed([&](unsigned int t) {
      Vec3<unsigned int> const& p = triangles[t];
      bool isWhole = true;
      for (int c = 0; c < 3; ++c) {
        if (points.valid(p[c])) {
          corners[t][c] = pointIds[p[c]];
        } else {
          isWhole = false;
        }
      }
      if (isWhole) {
        normals[t] = Vec3<float>(unitNormal(points[p.x], points[p.y], points[p.z], EQUAL));
      }
    });
  }

  Vec3<float> const& normal(unsigned int e) const { return normals[edge::triangle(e)]; }

  /// Calls f(edge, point) for each edge that starts at a valid point, in ascending order.
  template <typename F>
  void forEachEdge(F f) const {
    for (unsigned int t = 0; t < corners.size(); ++t) {
      for (int c = 0; c < 3; ++c) {
        if (corners[t][c] != NO_ID) f(3 * t + c, corners[t][c]);
      }
    }
  }
};

/// Computes a smooth normal for each point: the direction of the sum of the triangle normals around
/// it.
std::vector<Vec3<float>> smoothNormals(Faces const& faces, std::size_t numPoints) {
  std::vector<Vec3<double>> sums(numPoints);
  faces.forEachEdge(
      [&](unsigned int e, unsigned int point) { sums[point] += Vec3<double>(faces.normal(e)); });
  std::vector<Vec3<float>> normals(numPoints);
  std::ranges::transform(sums, normals.begin(), [](Vec3<double> const& sum) {
    return Vec3<float>(directionOf(sum, EQUAL));
  });
  return normals;
}

/// Adds up the normals around a point that differ from a direction by less than an angle. The
/// normals are stored in a tree of bounding boxes, so that whole branches can be added or left out
/// when there are many.
class NormalSums {
 public:
  struct Entry {
    Vec3<float> normal;
    unsigned int count;
  };

  /// Builds the tree. It reorders the entries instead of copying them, so they must exist as long
  /// as the tree is used.
  void assign(std::span<Entry> entries) {
    m_entries = entries;
    m_nodes.clear();
    addNode(0, entries.size());
  }

  /// Returns the sum of the normals whose cosine with `direction` is greater than minCosine. `id`
  /// is the node of the tree at which the search starts.
  Vec3<double> within(float minCosine, Vec3<float> const& direction, std::size_t id = 0) const {
    Node const& node = m_nodes[id];
    // Computes bounds for the cosines between `direction` and all normals of this node, from the
    // bounding box of the normals. With these bounds, the node can often be added or left out as a
    // whole. The bounds also hold when the cosines are rounded.
    float lowest = 0, highest = 0;
    for (int i = 0; i < 3; ++i) {
      float const a = direction[i] * node.box.min[i], b = direction[i] * node.box.max[i];
      lowest += std::min(a, b);
      highest += std::max(a, b);
    }
    if (lowest > minCosine) return node.sum;
    Vec3<double> sum;
    if (!(highest > minCosine)) return sum;
    if (node.right != 0) {
      return within(minCosine, direction, id + 1) + within(minCosine, direction, node.right);
    }
    for (Entry const& entry : node.entries) {
      if (entry.normal.dot(direction) > minCosine) sum += Vec3<double>(entry.normal) * entry.count;
    }
    return sum;
  }

 private:
  struct Node {
    std::span<Entry const> entries;
    BoundingBox<Vec3<float>> box;
    Vec3<double> sum;
    // The index of the node with the right half, 0 when there is none. The left half is the next
    // node.
    std::size_t right = 0;
  };

  void addNode(std::size_t begin, std::size_t size) {
    std::span<Entry> const entries = m_entries.subspan(begin, size);
    std::size_t const id = m_nodes.size();
    Node& node = m_nodes.emplace_back();
    node.entries = entries;
    for (Entry const& entry : entries) {
      node.box.extend(entry.normal);
      node.sum += Vec3<double>(entry.normal) * entry.count;
    }
    if (size <= 32) return;

    Vec3<float> const extent = node.box.max - node.box.min;
    int axis = extent.x < extent.y;
    if (extent[axis] < extent.z) axis = 2;
    std::ptrdiff_t const half = static_cast<std::ptrdiff_t>(size / 2);
    std::ranges::nth_element(entries, entries.begin() + half, {},
                             [axis](Entry const& entry) { return entry.normal[axis]; });
    addNode(begin, half);
    m_nodes[id].right = m_nodes.size();
    addNode(begin + half, size - half);
  }

  std::span<Entry> m_entries;
  std::vector<Node> m_nodes;
};

/// Computes the normals at all corners. normalIds[e] receives the index of the normal at the start
/// of edge e. Corners around a point share a normal when their triangles have equal normals.
std::vector<Vec3<float>> creasedNormals(Faces const& faces, std::size_t numPoints, float minCosine,
                                        std::span<unsigned int> normalIds) {
  std::vector<std::size_t> ends(numPoints + 1);
  faces.forEachEdge([&](unsigned int, unsigned int point) { ++ends[point + 1]; });
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  std::vector<unsigned int> edges(ends.back());
  faces.forEachEdge([&](unsigned int e, unsigned int point) { edges[ends[point]++] = e; });

  std::vector<Vec3<float>> normals;
  std::vector<NormalSums::Entry> around;
  NormalSums sums;
  std::size_t begin = 0;
  for (std::size_t point = 0; point < numPoints; ++point) {
    std::span const here = std::span(edges).subspan(begin, ends[point] - begin);
    begin = ends[point];
    if (here.empty()) continue;
    std::ranges::sort(here, {}, [&](unsigned int e) {
      Vec3<float> const& n = faces.normal(e);
      return std::tuple(n.x, n.y, n.z);
    });
    around.clear();
    for (unsigned int const e : here) {
      if (around.empty() || !(around.back().normal == faces.normal(e))) {
        around.push_back({faces.normal(e), 0});
      }
      ++around.back().count;
      normalIds[e] = static_cast<unsigned int>(normals.size() + around.size() - 1);
    }
    std::size_t const first = normals.size();
    for (auto const& entry : around) normals.push_back(entry.normal);
    sums.assign(around);
    for (Vec3<float>& normal : std::span(normals).subspan(first)) {
      // A triangle without a normal gets the sum of all normals around the point.
      bool const hasDirection = normal.squaredLength() >= 1e-8;
      float const least = hasDirection ? minCosine : -std::numeric_limits<float>::infinity();
      normal = Vec3<float>(directionOf(Vec3<double>(normal) + sums.within(least, normal), EQUAL));
    }
  }
  return normals;
}

/// Merges equal normals and updates their indices in normalIds. The result has the order in which
/// the edges first use the normals.
std::vector<Vec3<float>> mergeEqual(std::vector<Vec3<float>> const& normals, Faces const& faces,
                                    std::span<unsigned int> normalIds) {
  std::vector<Vec3<float>> merged;
  std::vector<unsigned int> ids(normals.size(), NO_ID);
  NearestIndex<Vec3<float>> index(EQUAL);
  faces.forEachEdge([&](unsigned int e, unsigned int) {
    Vec3<float> const& normal = normals[normalIds[e]];
    unsigned int& id = ids[normalIds[e]];
    if (id == NO_ID) id = index.nearest(normal);
    if (id == NO_ID) {
      id = static_cast<unsigned int>(merged.size());
      index.insert(normal, id);
      merged.push_back(normal);
    }
    normalIds[e] = id;
  });
  return merged;
}

}  // namespace

void RawMesh::generateNormals(float angle, bool mergeCoincident) {
  if (numPoints() == 0 || numTriangles() == 0 || !createNormals()) return;
  bool const isSmooth = angle >= 180;
  if (!isSmooth && !createNormalIndices()) return;

  std::vector<unsigned int> const pointIds = representatives(*m_points, mergeCoincident);
  Faces const faces(*m_points, *m_triangles, pointIds);
  if (!m_hasNormalIndices) {
    std::vector<Vec3<float>> const normals = smoothNormals(faces, pointIds.size());
    m_points->forEachUsed([&](unsigned int p) { (*m_normals)[p] = normals[pointIds[p]]; });
    return;
  }

  m_triangles->forEachUsed([&](unsigned int t) { (*m_normalIndices)[t] = faces.corners[t]; });
  std::vector<Vec3<float>> normals;
  if (isSmooth) {
    normals = smoothNormals(faces, maxPointId() + 1);
  } else {
    std::span<unsigned int> const normalIds = m_normalIndices->components();
    float const minCosine = std::cos(angle * std::numbers::pi_v<float> / 180);
    normals =
        mergeEqual(creasedNormals(faces, pointIds.size(), minCosine, normalIds), faces, normalIds);
  }
  m_normals->clear();
  m_normals->reserve(static_cast<unsigned int>(normals.size()));
  for (Vec3<float> const& normal : normals) m_normals->add(normal);
}

}  // namespace pxg::geometry
