#pragma once

#include <algorithm>

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// Gives inner loops fast access to the neighbours of edges and the edges around points. When it is
/// made from the arrays of a texture-coordinate set, texture coordinates take the place of points.
///
/// The pointers are valid until a triangle or point is added to the mesh. Pointers to arrays that
/// the mesh doesn't have are null.
struct Topology {
  using Triples = DataArray<math::Vec3<unsigned int>>;
  using Words = DataArray<unsigned int>;
  using EdgeLists = MultiDataArray<unsigned int>;
  using EdgeList = MultiArrayMem::ConstLocalArray<unsigned int>;

  Topology(Triples const* triangles, EdgeLists const* backRefs_,
           Triples const* neighbors_ = nullptr, Triples const* features_ = nullptr,
           Words const* states_ = nullptr)
      : corners(words(triangles)),
        neighbors(words(neighbors_)),
        features(words(features_)),
        states(states_ ? states_->data() : nullptr),
        backRefs(backRefs_),
        numEdges(triangles ? 3 * triangles->numSlots() : 0) {}

  unsigned int start(unsigned int e) const { return corners[e]; }
  unsigned int end(unsigned int e) const { return corners[edge::next(e)]; }
  unsigned int neighbor(unsigned int e) const { return neighbors[e]; }
  /// Goes around the point where e starts: returns the edge that starts there in the neighbouring
  /// triangle. Returns a NEIGHBOR constant when there is no such triangle.
  unsigned int nextAroundStart(unsigned int e) const { return neighbors[edge::prev(e)]; }
  /// The edges that start at a point, in ascending order; an empty list when the point doesn't
  /// exist. If the back references are out of date, the list can contain edges of removed
  /// triangles. Leaves out only ids beyond the end of the triangle array.
  EdgeList edgesFrom(unsigned int point) const {
    if (!backRefs || !backRefs->valid(point)) return {};
    EdgeList const edges = (*backRefs)[point];
    unsigned int count = edges.size();
    while (count > 0 && edges[count - 1] >= numEdges) --count;
    return {edges.data(), count};
  }

  /// Calls visit(e) for each edge that runs from one point to another, in ascending order, until
  /// visit returns true. Returns whether it did. When many edges start at `from`, it searches the
  /// edges at `to` instead if these are fewer.
  template <typename Visit>
  bool anyEdgeBetween(unsigned int from, unsigned int to, Visit visit) const {
    constexpr unsigned int MANY = 16;
    EdgeList const leaving = edgesFrom(from);
    if (leaving.size() > MANY && backRefs->valid(to)) {
      EdgeList const beyond = edgesFrom(to);
      if (beyond.size() < leaving.size()) {
        return std::any_of(beyond.begin(), beyond.end(), [&](unsigned int e) {
          return start(edge::prev(e)) == from && visit(edge::prev(e));
        });
      }
    }
    return std::any_of(leaving.begin(), leaving.end(),
                       [&](unsigned int e) { return end(e) == to && visit(e); });
  }

  unsigned int const* corners;    // the point at which each edge starts
  unsigned int const* neighbors;  // the neighbour word of each edge
  unsigned int const* features;   // the feature word of each edge
  unsigned int const* states;     // the state word of each point
  EdgeLists const* backRefs;
  unsigned int numEdges;  // number of edge ids, including those of removed triangles

 private:
  static unsigned int const* words(Triples const* triples) {
    return triples ? triples->components().data() : nullptr;
  }
};

/// Returns true when the two ends of an edge have a common neighbour, other than the corners
/// opposite to the edge and the point `except`. Collapsing the edge would then create an edge at
/// which more than two triangles meet.
bool haveCommonNeighbor(Topology const& topology, unsigned int edge, unsigned int except = NO_ID);

}  // namespace pxg::geometry
