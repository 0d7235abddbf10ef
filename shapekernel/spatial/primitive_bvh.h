// A bounding-volume hierarchy: a tree of boxes around primitives, such as the triangles of a mesh.
// It knows only the box and the index of each primitive.
//
// A query finds the primitives whose boxes are near a point. The caller then does the exact test.
// Several threads may make queries at the same time.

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
  /// A primitive as the caller passes it to build().
  struct BuildPrimitive {
    BoundingBox<T> box;
    unsigned int index = 0;
  };

  struct Node {
    BoundingBox<T> box;
    unsigned int left = NO_ID;   // index of the left child; in a leaf, index of the primitive
    unsigned int right = NO_ID;  // index of the right child; NO_ID in a leaf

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

  /// Builds the hierarchy over the primitives, of which there may be at most 2^30. Method 1 splits
  /// at the centre of the box, method 2 by the surface-area heuristic, and any other method into
  /// halves with the same number of primitives. The primitives are sorted into the order of the
  /// leaves.
  void build(std::vector<BuildPrimitive>& primitives, int method);
  /// Builds the hierarchy on the threads of a pool. The result is the same as on one thread.
  void build(std::vector<BuildPrimitive>& primitives, int method, ThreadPoolBase& pool);

  BoundingBox<T> boundingBox() const { return empty() ? BoundingBox<T>() : nodes[0].box; }
  /// Returns true before the first build. After a build it returns false, even if there were no
  /// primitives.
  bool empty() const { return nodes.empty(); }

  /// Sets `out` to the indices of the primitives whose boxes meet the sphere.
  void getIntersectingLeafNodes(std::vector<unsigned int>& out,
                                BoundingSphere<T> const& sphere) const;

  using Filter = std::function<bool(void*, BoundingSphere<T> const&, unsigned int)>;
  /// Sets `out` to the indices of the primitives whose boxes meet the sphere and which the filter
  /// accepts. The filter gets the pointer `user`, the sphere and the index of a primitive.
  void getIntersectingLeafNodes(std::vector<unsigned int>& out, BoundingSphere<T> const& sphere,
                                void* user, Filter filter) const;

  /// Visits the primitives whose boxes are near `queryPoint`: their squared distance is at most
  /// squaredBound. Visits nearer branches of the tree first. Calls visit(primitive, leaf,
  /// squaredBound) for each.
  ///
  /// To find the nearest primitive, `visit` lowers squaredBound to the squared distance that it has
  /// found, so that farther primitives are skipped. `leaf` is the index of the leaf. When two
  /// primitives are equally near, `visit` can prefer the one with the lower leaf, so that the
  /// result doesn't depend on the order of the visits.
  template <typename Visit>
  void visitNearest(T const& queryPoint, typename T::Scalar squaredBound, Visit&& visit) const;

 protected:
  using Iterator = typename std::vector<BuildPrimitive>::iterator;

  /// Builds the part of the tree below a node. Where the tree gets much deeper than a balanced one,
  /// splits into halves with the same number of primitives, whatever the method.
  void buildRec(std::vector<BuildPrimitive>& primitives, Iterator begin, Iterator end, int node,
                int method);

  // The three functions below split a range: they reorder its primitives and return the start of
  // the right half.
  Iterator splitAtCenter(Iterator begin, Iterator end) const;
  Iterator splitSAH(Iterator begin, Iterator end) const;
  Iterator splitEqualCount(Iterator begin, Iterator end) const;

  void getIntersectingLeafNodesRec(std::vector<unsigned int>& out, BoundingSphere<T> const& sphere,
                                   unsigned int node) const;
  void getIntersectingLeafNodesRec(std::vector<unsigned int>& out, BoundingSphere<T> const& sphere,
                                   unsigned int node, void* user, Filter const& filter) const;

  /// Searches the tree below `node` for the leaf that contains the primitive. Looks only into nodes
  /// whose boxes meet `box`. When there is no such leaf, nodeOut stays as it is.
  void getNodeRec(unsigned int& nodeOut, unsigned int primitive, unsigned int node,
                  BoundingBox<T> const& box) const;

  /// Returns the leaf that contains the primitive, NO_ID when there is none. Enlarges `box` a
  /// little before the search: when a primitive has been cut, its new points are rounded and may
  /// lie slightly outside of its old box.
  unsigned int findLeaf(unsigned int primitive, BoundingBox<T> box) const;

  /// Updates the tree after a primitive has been cut in two, by replacing its leaf by two.
  /// `primitive` is what is left of the old primitive. Does nothing when the tree has no leaf for
  /// it.
  void splitLeaf(BuildPrimitive const& primitive, BuildPrimitive const& newPrimitive);

  /// All nodes of the tree. Node 0 is the root. After a build the nodes are in preorder.
  std::vector<Node> nodes;

 private:
  /// A range of primitives and the node above them. The nodes below this node start at index
  /// `firstBelow`. After `depthLeft` further levels, ranges are only split into halves with the
  /// same number of primitives, which limits the depth of the tree.
  struct Range {
    Iterator begin, end;
    unsigned int node, firstBelow;
    int depthLeft;
  };
  using Halves = std::array<Range, 2>;

  Range makeRange(unsigned int node, Iterator begin, Iterator end);
  Halves split(Range const& range, int method);
  void buildBelow(Range const& range, int method);
  void uniteChildren(unsigned int node);
};

template <typename T>
template <typename Visit>
void IndexedPrimitiveBVH<T>::visitNearest(T const& queryPoint, typename T::Scalar squaredBound,
                                          Visit&& visit) const {
  struct Waiting {
    typename T::Scalar sqrDist;  // NaN for boxes of infinite size, which then count as near
    unsigned int node;
  };
  SmallArray<Waiting, 64> waiting;
  auto const at = [&](unsigned int node) {
    return Waiting{nodes[node].box.squaredDistance(queryPoint), node};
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
