#include "shapekernel/spatial/primitive_bvh.h"

#include <array>
#include <bit>

#include "shapekernel/foundation/large_vector.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/pool_ranges.h"
#include "shapekernel/foundation/small_array.h"

namespace pxg::geometry {

namespace {

template <typename Iterator>
auto unionBox(Iterator begin, Iterator end) {
  decltype(begin->box) box;
  for (Iterator p = begin; p != end; ++p) box.extend(p->box);
  return box;
}

/// Returns the centre of a box along an axis. Returns 0 instead of NaN, so that centres can always
/// be sorted.
template <typename V>
typename V::Scalar centroid(BoundingBox<V> const& box, int axis) {
  using T = typename V::Scalar;
  T const c = (box.min[axis] + box.max[axis]) * T(0.5);
  return c == c ? c : T(0);
}

/// Returns the box around the centres of all primitives.
template <typename Iterator>
auto centroidBox(Iterator begin, Iterator end) {
  decltype(begin->box) centroids;
  for (Iterator p = begin; p != end; ++p) {
    auto center = p->box.min;
    for (int k = 0; k < center.DIMENSION; ++k) center[k] = centroid(p->box, k);
    centroids.extend(center);
  }
  return centroids;
}

/// Returns the axis along which the box is longest. If several are equally long, returns the lowest
/// one.
template <typename V>
int longestAxis(BoundingBox<V> const& box) {
  V const extent = box.max - box.min;
  int axis = 0;
  for (int k = 1; k < V::DIMENSION; ++k) {
    if (extent[k] > extent[axis]) axis = k;
  }
  return axis;
}

template <typename Iterator>
Iterator medianSplit(Iterator begin, Iterator end, int axis) {
  Iterator const middle = begin + (end - begin) / 2;
  std::nth_element(begin, middle, end, [axis](auto const& a, auto const& b) {
    return centroid(a.box, axis) < centroid(b.box, axis);
  });
  return middle;
}

/// Returns the surface area of a box in space, or the perimeter of a box in the plane. Returns 0
/// for an empty box.
template <typename V>
typename V::Scalar area(BoundingBox<V> const& box) {
  V const d = box.max - box.min;
  if (d.x < 0) return 0;
  if constexpr (V::DIMENSION == 2) {
    return 2 * (d.x + d.y);
  } else {
    return 2 * (d.x * d.y + d.x * d.z + d.y * d.z);
  }
}

template <typename V>
bool meets(BoundingSphere<V> const& sphere, BoundingBox<V> const& box) {
  using T = typename V::Scalar;
  T sqrDist = 0;
  for (int k = 0; k < V::DIMENSION; ++k) {
    T const c = sphere.center[k];
    T const d = box.min[k] > c ? box.min[k] - c : c > box.max[k] ? c - box.max[k] : T(0);
    sqrDist += d * d;
  }
  return sphere.radius * sphere.radius >= sqrDist - std::numeric_limits<T>::epsilon();
}

/// Visits the leaves below a node from right to left. Skips nodes whose boxes don't pass the test.
///
/// Doesn't use recursion, because a very deep tree could overflow the stack. Trees can become very
/// deep when derived classes add nodes to them.
template <typename Nodes, typename Test, typename Visit>
void visitLeaves(Nodes const& nodes, unsigned int node, Test const& test, Visit const& visit) {
  SmallArray<unsigned int, 64> waiting;
  for (;;) {
    auto const& n = nodes[node];
    bool const isOpen = test(n.box);
    if (isOpen && !n.isLeaf()) {
      waiting.push_back(n.left);
      node = n.right;
      continue;
    }
    if (isOpen) visit(node);
    if (waiting.empty()) return;
    node = waiting.back();
    waiting.pop_back();
  }
}

/// Visits the primitives whose boxes meet a sphere. Skips empty boxes, which would meet an infinite
/// sphere.
template <typename Nodes, typename V, typename Visit>
void visitPrimitives(Nodes const& nodes, unsigned int node, BoundingSphere<V> const& sphere,
                     Visit const& visit) {
  visitLeaves(
      nodes, node, [&](BoundingBox<V> const& box) { return meets(sphere, box); },
      [&](unsigned int leaf) {
        if (!nodes[leaf].box.isEmpty()) visit(nodes[leaf].left);
      });
}

}  // namespace

template <typename T>
void IndexedPrimitiveBVH<T>::build(std::vector<BuildPrimitive>& primitives, int method) {
  nodes = {};
  reserveLarge(nodes, 2 * primitives.size() + 1);
  nodes.emplace_back();
  buildRec(primitives, primitives.begin(), primitives.end(), 0, method);
}

template <typename T>
void IndexedPrimitiveBVH<T>::build(std::vector<BuildPrimitive>& primitives, int method,
                                   ThreadPoolBase& pool) {
  constexpr std::ptrdiff_t LARGE = 16384;
  nodes = {};
  reserveLarge(nodes, 2 * primitives.size() + 1);
  nodes.emplace_back();
  std::vector<Range> large = {makeRange(0, primitives.begin(), primitives.end())}, small;
  std::vector<unsigned int> parents;
  while (!large.empty()) {
    std::vector<Halves> halves(large.size());
    runAll(pool, large.size(), 1, [&](std::size_t i) { halves[i] = split(large[i], method); });
    std::vector<Range> next;
    for (std::size_t i = 0; i < large.size(); ++i) {
      if (nodes[large[i].node].isLeaf()) continue;
      parents.push_back(large[i].node);
      for (Range const& half : halves[i]) {
        (half.end - half.begin > LARGE ? next : small).push_back(half);
      }
    }
    large.swap(next);
  }
  runAll(pool, small.size(), 1, [&](std::size_t i) { buildBelow(small[i], method); });
  for (auto parent = parents.rbegin(); parent != parents.rend(); ++parent) uniteChildren(*parent);
}

template <typename T>
void IndexedPrimitiveBVH<T>::buildRec(std::vector<BuildPrimitive>&, Iterator begin, Iterator end,
                                      int node, int method) {
  buildBelow(makeRange(static_cast<unsigned int>(node), begin, end), method);
}

/// Returns the range of all primitives below a node, and allocates the nodes that they need: a tree
/// has one inner node fewer than leaves.
template <typename T>
auto IndexedPrimitiveBVH<T>::makeRange(unsigned int node, Iterator begin, Iterator end) -> Range {
  auto const count = static_cast<std::size_t>(end - begin);
  auto const firstBelow = static_cast<unsigned int>(nodes.size());
  if (count > 1) nodes.resize(nodes.size() + 2 * count - 2);
  // Limits the depth of the tree. Without the limit, each split could separate only a single box
  // from all others. This happens when the boxes share a corner and each one is much larger than
  // the one before, as in some triangle fans.
  int const balancedDepth = std::bit_width(count);
  return {begin, end, node, firstBelow, 2 * balancedDepth + 32};
}

template <typename T>
void IndexedPrimitiveBVH<T>::buildBelow(Range const& range, int method) {
  Halves const halves = split(range, method);
  if (nodes[range.node].isLeaf()) return;
  buildBelow(halves[0], method);
  buildBelow(halves[1], method);
  uniteChildren(range.node);
}

template <typename T>
void IndexedPrimitiveBVH<T>::uniteChildren(unsigned int node) {
  nodes[node].box = nodes[nodes[node].left].box;
  nodes[node].box.extend(nodes[nodes[node].right].box);
}

/// Splits a range: gives the node two children and returns their ranges. When the range can't be
/// split, the node stays a leaf and gets the primitive.
template <typename T>
auto IndexedPrimitiveBVH<T>::split(Range const& range, int method) -> Halves {
  auto const [begin, end, node, firstBelow, depthLeft] = range;
  Iterator split = end;
  if (end - begin > 1) {
    split = depthLeft <= 0 ? splitEqualCount(begin, end)
            : method == 1  ? splitAtCenter(begin, end)
            : method == 2  ? splitSAH(begin, end)
                           : splitEqualCount(begin, end);
  }
  if (split == begin || split == end) {
    nodes[node].box = unionBox(begin, end);
    if (begin != end) nodes[node].left = begin->index;
    return {};
  }
  unsigned int const left = firstBelow;
  unsigned int const right = left + 2 * static_cast<unsigned int>(split - begin) - 1;
  nodes[node].left = left;
  nodes[node].right = right;
  return {Range{begin, split, left, left + 1, depthLeft - 1},
          Range{split, end, right, right + 1, depthLeft - 1}};
}

template <typename T>
auto IndexedPrimitiveBVH<T>::splitEqualCount(Iterator begin, Iterator end) const -> Iterator {
  return medianSplit(begin, end, longestAxis(unionBox(begin, end)));
}

template <typename T>
auto IndexedPrimitiveBVH<T>::splitAtCenter(Iterator begin, Iterator end) const -> Iterator {
  BoundingBox<T> const box = unionBox(begin, end);
  int const axis = longestAxis(box);
  auto const center = centroid(box, axis);
  Iterator const split = std::partition(
      begin, end, [&](BuildPrimitive const& p) { return centroid(p.box, axis) < center; });
  return split != begin && split != end ? split : medianSplit(begin, end, axis);
}

/// Splits by the surface-area heuristic. Sorts the primitives into 16 bins along an axis, and
/// splits between two neighbouring bins. Chooses the split with the lowest cost. The cost of each
/// side is the number of its primitives times the surface area of their common box.
///
/// The axis is the one along which the centres of the boxes are farthest apart. The longest axis of
/// the common box would not always work: the staves of a barrel are long, but their centres all lie
/// at the same height.
template <typename T>
auto IndexedPrimitiveBVH<T>::splitSAH(Iterator begin, Iterator end) const -> Iterator {
  using Scalar = typename T::Scalar;
  constexpr int NUM_BINS = 16;
  struct Bin {
    BoundingBox<T> box;
    std::size_t count = 0;

    void add(Bin const& other) {
      box.extend(other.box);
      count += other.count;
    }
    Scalar cost() const { return static_cast<Scalar>(count) * area(box); }
  };

  BoundingBox<T> const centroids = centroidBox(begin, end);
  int const axis = longestAxis(centroids);
  Scalar const start = centroids.min[axis], extent = centroids.max[axis] - start;
  // When all centres are equal, all primitives go into the first bin.
  auto const binOf = [&](BuildPrimitive const& p) {
    Scalar const bin = (centroid(p.box, axis) - start) / extent * NUM_BINS;
    return !(bin > 0) ? 0 : bin >= NUM_BINS ? NUM_BINS - 1 : static_cast<int>(bin);
  };

  std::array<Bin, NUM_BINS> bins;
  for (Iterator p = begin; p != end; ++p) bins[binOf(*p)].add({p->box, 1});

  std::array<Bin, NUM_BINS> fromRight = bins;
  for (int i = NUM_BINS - 2; i >= 0; --i) fromRight[i].add(fromRight[i + 1]);
  if (fromRight[0].box.isEmpty()) return begin;
  Bin left;
  int best = 0;
  Scalar lowest = std::numeric_limits<Scalar>::max();
  for (int i = 0; i < NUM_BINS - 1; ++i) {
    left.add(bins[i]);
    Scalar const cost = left.cost() + fromRight[i + 1].cost();
    if (cost < lowest) {
      lowest = cost;
      best = i;
    }
  }
  Iterator const split =
      std::partition(begin, end, [&](BuildPrimitive const& p) { return binOf(p) <= best; });
  return split != begin && split != end ? split : medianSplit(begin, end, axis);
}

template <typename T>
void IndexedPrimitiveBVH<T>::getIntersectingLeafNodes(std::vector<unsigned int>& out,
                                                      BoundingSphere<T> const& sphere) const {
  out.clear();
  if (!empty()) getIntersectingLeafNodesRec(out, sphere, 0);
}

template <typename T>
void IndexedPrimitiveBVH<T>::getIntersectingLeafNodes(std::vector<unsigned int>& out,
                                                      BoundingSphere<T> const& sphere, void* user,
                                                      Filter filter) const {
  out.clear();
  if (!empty()) getIntersectingLeafNodesRec(out, sphere, 0, user, filter);
}

template <typename T>
void IndexedPrimitiveBVH<T>::getIntersectingLeafNodesRec(std::vector<unsigned int>& out,
                                                         BoundingSphere<T> const& sphere,
                                                         unsigned int node) const {
  visitPrimitives(nodes, node, sphere, [&](unsigned int primitive) { out.push_back(primitive); });
}

template <typename T>
void IndexedPrimitiveBVH<T>::getIntersectingLeafNodesRec(std::vector<unsigned int>& out,
                                                         BoundingSphere<T> const& sphere,
                                                         unsigned int node, void* user,
                                                         Filter const& filter) const {
  visitPrimitives(nodes, node, sphere, [&](unsigned int primitive) {
    if (filter(user, sphere, primitive)) out.push_back(primitive);
  });
}

template <typename T>
void IndexedPrimitiveBVH<T>::getNodeRec(unsigned int& nodeOut, unsigned int primitive,
                                        unsigned int node, BoundingBox<T> const& box) const {
  visitLeaves(
      nodes, node, [&](BoundingBox<T> const& other) { return other.meets(box); },
      [&](unsigned int leaf) {
        if (nodes[leaf].left == primitive) nodeOut = leaf;
      });
}

template <typename T>
unsigned int IndexedPrimitiveBVH<T>::findLeaf(unsigned int primitive, BoundingBox<T> box) const {
  unsigned int leaf = NO_ID;
  if (empty()) return leaf;
  for (int i = 0; i < T::DIMENSION; ++i) {
    box.min[i] -= typename T::Scalar(1e-4);
    box.max[i] += typename T::Scalar(1e-4);
  }
  getNodeRec(leaf, primitive, 0, box);
  return leaf;
}

template <typename T>
void IndexedPrimitiveBVH<T>::splitLeaf(BuildPrimitive const& primitive,
                                       BuildPrimitive const& newPrimitive) {
  BoundingBox<T> both = primitive.box;
  both.extend(newPrimitive.box);
  unsigned int const leaf = findLeaf(primitive.index, both);
  if (leaf == NO_ID) return;
  auto const n = static_cast<unsigned int>(nodes.size());
  nodes.push_back({primitive.box, primitive.index});
  nodes.push_back({newPrimitive.box, newPrimitive.index});
  nodes[leaf] = {both, n, n + 1};
}

template class IndexedPrimitiveBVH<math::Vec2<float>>;
template class IndexedPrimitiveBVH<math::Vec2<double>>;
template class IndexedPrimitiveBVH<math::Vec3<float>>;
template class IndexedPrimitiveBVH<math::Vec3<double>>;

}  // namespace pxg::geometry
