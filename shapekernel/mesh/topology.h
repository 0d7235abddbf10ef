#pragma once

#include <algorithm>

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// What lies around the edges and points of a mesh, for inner loops. With the arrays of a
/// texture-coordinate set, its coordinates take the place of the points.
///
/// The pointers are good until a triangle or point is added. Those of arrays that the mesh doesn't
/// have are null.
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
  /// The next edge that starts where e starts, in the triangle beside that of e, or a NEIGHBOR
  /// word.
  unsigned int nextAroundStart(unsigned int e) const { return neighbors[edge::prev(e)]; }
  /// The edges that start at the point, ascending; none for an id that names no point. Lists that
  /// are out of date can name edges that are gone; those without a place in memory are left out.
  EdgeList edgesFrom(unsigned int point) const {
    if (!backRefs || !backRefs->valid(point)) return {};
    EdgeList const edges = (*backRefs)[point];
    unsigned int count = edges.size();
    while (count > 0 && edges[count - 1] >= numEdges) --count;
    return {edges.data(), count};
  }

  /// Calls visit(e) for the edges from one point to another, ascending, until it returns true. One
  /// of the two can have very many edges: the other one sees them as well.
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

  unsigned int const* corners;    // where each edge starts
  unsigned int const* neighbors;  // the neighbour word of each edge
  unsigned int const* features;   // the feature word of each edge
  unsigned int const* states;     // the state word of each point
  EdgeLists const* backRefs;
  unsigned int numEdges;  // those of removed triangles included

 private:
  static unsigned int const* words(Triples const* triples) {
    return triples ? triples->components().data() : nullptr;
  }
};

/// Whether the ends of an edge have a neighbour in common beside the corners opposite to the edge,
/// and beside one more point. Then more than two triangles would meet where the edge shrinks to a
/// point.
bool haveCommonNeighbor(Topology const& topology, unsigned int edge, unsigned int except = NO_ID);

}  // namespace pxg::geometry
