// A bounding-volume hierarchy over primitives of which it knows only their boxes and numbers.
//
// A query names the primitives whose boxes come near to a point; the exact test is the caller's.
// Threads may query at the same time.

#pragma once

#include <array>
#include <functional>
#include <utility>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/foundation/small_array.h"
#include "shapekernel/foundation/thread_pool.h"

namespace pxg::math {

template <typename V>
struct BoundingSphere {
  V center;
  typename V::Scalar radius;

  BoundingSphere(V const& center_, typename V::Scalar radius_) : center(center_), radius(radius_) {}
};

}  // namespace pxg::math

namespace pxg::geometry {

using math::BoundingSphere;

template <typename T>
class IndexedPrimitiveBVH {
 public:
  /// A primitive as the caller describes it.
  struct BuildPrimitive {
    BoundingBox<T> box;
    unsigned int index = 0;
  };

  struct Node {
    BoundingBox<T> box;
    unsigned int left = NO_ID;   // the left child, or a leaf's primitive
    unsigned int right = NO_ID;  // the right child, or NO_ID in a leaf

    bool isLeaf() const { return right == NO_ID; }
  };

  IndexedPrimitiveBVH() = default;
  IndexedPrimitiveBVH(IndexedPrimitiveBVH const&) = default;
  IndexedPrimitiveBVH(IndexedPrimitiveBVH&&) noexcept = default;
  IndexedPrimitiveBVH& operator=(IndexedPrimitiveBVH const&) = default;
  IndexedPrimitiveBVH& operator=(IndexedPrimitiveBVH&& other) noexcept {
    if (this != &other) nodes = std::move(other.nodes);
    return *this;
  }
  ~IndexedPrimitiveBVH() = default;

  /// Method 1 splits at the centre, 2 by the surface-area heuristic, any other into halves of equal
  /// count. The primitives, at most 2^30, are left in the order of the leaves.
  void build(std::vector<BuildPrimitive>& primitives, int method);
  /// The same by many threads.
  void build(std::vector<BuildPrimitive>& primitives, int method, ThreadPoolBase& pool);

  BoundingBox<T> boundingBox() const { return empty() ? BoundingBox<T>() : nodes[0].box; }
  /// True until the first build, even one over no primitives.
  bool empty() const { return nodes.empty(); }

  /// The primitives whose boxes come within the sphere.
  void getIntersectingLeafNodes(std::vector<unsigned int>& out,
                                BoundingSphere<T> const& sphere) const;

  using Filter = std::function<bool(void*, BoundingSphere<T> const&, unsigned int)>;
  /// Only those that the filter accepts; it is handed the user pointer, the sphere and a primitive.
  void getIntersectingLeafNodes(std::vector<unsigned int>& out, BoundingSphere<T> const& sphere,
                                void* user, Filter filter) const;

  /// Visits the primitives whose boxes lie within the bound, nearer halves first:
  /// visit(primitive, leaf, squaredBound). The visitor lowers the bound to what it has found, and
  /// so ends the search for the nearest; the number of the leaf tells equally near ones apart.
  template <typename Visit>
  void visitNearest(T const& place, typename T::Scalar squaredBound, Visit&& visit) const;

 protected:
  using Iterator = typename std::vector<BuildPrimitive>::iterator;

  /// Splits at the median, whatever the method, where the tree gets much deeper than a balanced
  /// one.
  void buildRec(std::vector<BuildPrimitive>& primitives, Iterator begin, Iterator end, int node,
                int method);

  // These reorder a range and return the start of its right part.
  Iterator splitAtCenter(Iterator begin, Iterator end) const;
  Iterator splitSAH(Iterator begin, Iterator end) const;
  Iterator splitEqualCount(Iterator begin, Iterator end) const;

  void getIntersectingLeafNodesRec(std::vector<unsigned int>& out, BoundingSphere<T> const& sphere,
                                   unsigned int node) const;
  void getIntersectingLeafNodesRec(std::vector<unsigned int>& out, BoundingSphere<T> const& sphere,
                                   unsigned int node, void* user, Filter const& filter) const;

  /// Searches below a node for the leaf that holds the primitive, in nodes whose boxes meet the
  /// given one. Without such a leaf, nodeOut keeps its value.
  void getNodeRec(unsigned int& nodeOut, unsigned int primitive, unsigned int node,
                  BoundingBox<T> const& box) const;

  /// That leaf, NO_ID when there is none. What was cut out of the primitive may lie beside it
  /// by as much as its points were rounded.
  unsigned int findLeaf(unsigned int primitive, BoundingBox<T> box) const;

  /// After a primitive has been cut in two: what it is now, and the new one. Without its leaf
  /// nothing happens.
  void splitLeaf(BuildPrimitive const& primitive, BuildPrimitive const& newPrimitive);

  /// Node 0 is the root; a build numbers the nodes in preorder.
  std::vector<Node> nodes;

 private:
  /// Primitives, the node over them, and where the nodes below it will stand.
  struct Range {
    Iterator begin, end;
    unsigned int node, firstBelow;
    int depthLeft;
  };
  using Halves = std::array<Range, 2>;

  Range wholeBelow(unsigned int node, Iterator begin, Iterator end);
  Halves split(Range const& range, int method);
  void buildBelow(Range const& range, int method);
  void uniteChildren(unsigned int node);
};

template <typename T>
template <typename Visit>
void IndexedPrimitiveBVH<T>::visitNearest(T const& place, typename T::Scalar squaredBound,
                                          Visit&& visit) const {
  struct Waiting {
    typename T::Scalar sqrDist;  // no number beside boxes without end, which are always near
    unsigned int node;
  };
  SmallArray<Waiting, 64> waiting;
  auto const at = [&](unsigned int node) {
    return Waiting{nodes[node].box.squaredDistance(place), node};
  };
  if (!empty()) waiting.push_back(at(0));
  while (!waiting.empty()) {
    auto const [sqrDist, node] = waiting.back();
    waiting.pop_back();
    if (sqrDist > squaredBound) continue;
    if (nodes[node].isLeaf()) {
      if (!nodes[node].box.isEmpty()) visit(nodes[node].left, node, squaredBound);
      continue;
    }
    Waiting nearer = at(nodes[node].left), farther = at(nodes[node].right);
    if (farther.sqrDist < nearer.sqrDist) std::swap(nearer, farther);
    if (!(farther.sqrDist > squaredBound)) waiting.push_back(farther);
    if (!(nearer.sqrDist > squaredBound)) waiting.push_back(nearer);
  }
}

extern template class SHAPEKERNEL_EXPORT IndexedPrimitiveBVH<math::Vec2<float>>;
extern template class SHAPEKERNEL_EXPORT IndexedPrimitiveBVH<math::Vec2<double>>;
extern template class SHAPEKERNEL_EXPORT IndexedPrimitiveBVH<math::Vec3<float>>;
extern template class SHAPEKERNEL_EXPORT IndexedPrimitiveBVH<math::Vec3<double>>;

}  // namespace pxg::geometry
