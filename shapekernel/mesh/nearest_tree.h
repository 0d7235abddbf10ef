#pragma once

#include <span>
#include <vector>

#include "shapekernel/arrays/data_arrays.h"
#include "shapekernel/foundation/bounding_box.h"

namespace pxg::geometry {

/// Finds the nearest of the texture coordinates that are in the tree, however many lie close.
///
/// All that will ever be in it are known from the start, so the tree is balanced: only the boxes
/// grow, each around what is in the tree below it. Where few lie closer together than the distance,
/// NearestIndex is faster.
class NearestTree {
 public:
  /// Nothing is closer than 0. From the largest float on, everything is close.
  NearestTree(DataArray<math::Vec2<float>> const& places, float distance);

  /// The lowest id of those that are nearest; NO_ID when none is closer than the distance, as for
  /// places that are infinite or no numbers.
  unsigned int nearest(math::Vec2<float> const& place) const;
  /// Of several at the same place, only the first may be inserted.
  void insert(unsigned int id);

 private:
  struct Entry {
    math::Vec2<float> place;
    unsigned int id;
    bool isIn;
  };
  struct Nearest {
    unsigned int id;
    double squaredDistance;
  };

  /// Gives the entries to the leaves below a node.
  void distribute(std::size_t node, std::span<Entry> entries);
  void search(std::size_t node, math::Vec2<float> const& place, Nearest& nearest) const;

  double m_squaredDistance;
  std::vector<Entry> m_entries;  // leaf by leaf
  // Node n has the children 2n and 2n + 1; the second half are leaves.
  std::vector<BoundingBox<math::Vec2<double>>> m_boxes;
  std::vector<std::span<Entry>> m_leaves;
  std::vector<std::size_t> m_leafOf;  // by id; 0 for what is no place
};

}  // namespace pxg::geometry
