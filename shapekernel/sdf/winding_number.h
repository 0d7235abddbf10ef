// Computes winding numbers: how often a set of triangles surrounds a position.
//
// The winding number of a closed surface is 1 inside and 0 outside. This also holds when triangles
// aren't connected, when there are walls inside of a solid, or when there are small gaps.
//
// Each triangle covers a fraction of all directions, as seen from the position. The winding number
// is the sum of these fractions; they are negative for triangles whose front is seen. Triangles far
// away are treated as a group, which makes this fast.

#pragma once

#include <array>
#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT WindingNumber {
 public:
  /// Takes the triangles to use, by their ids. The mesh must not change as long as this object is
  /// used.
  WindingNumber(RawMesh const& mesh, std::span<unsigned int const> triangles);

  // The functions below can be called by several threads at the same time.

  /// Returns the winding number at the position. It is approximate, but exact enough to be rounded
  /// to a whole number.
  float operator()(Vec3<float> const& position) const;

  /// Returns true when the triangles enclose a space, even if there are openings. Otherwise the
  /// winding number doesn't tell inside from outside.
  bool isOfSolid() const { return m_numberInside != 0; }
  /// Returns true when the triangles enclose a space with at most tiny openings.
  bool isClosed() const { return m_isClosed; }
  /// Returns the winding number inside of the solid: 1, or -1 when the front sides face inwards.
  /// Returns 0 when no space is enclosed.
  int numberInside() const { return m_numberInside; }

 private:
  /// Describes a group of triangles. The group of node n consists of two halves, the nodes 2n + 1
  /// and 2n + 2.
  struct Node {
    Vec3<float> center;
    float radius = 0;
    /// sum of the normals of all triangles, each as long as the triangle's area
    Vec3<float> area;
  };
  struct Item {
    Vec3<float> center;
    unsigned int triangle;
  };
  // nodes with at most this many triangles are not divided any more
  static constexpr std::size_t SMALL = 8;

  std::array<Vec3<float>, 3> cornersOf(unsigned int triangle) const;
  /// Computes a node and all nodes below it. Sorts the items, so that the triangles of each node
  /// follow each other. Returns the total area of the triangles.
  float build(std::size_t node, std::span<Item> items);
  /// Finds out whether the triangles enclose a space, and sets m_numberInside and m_isClosed.
  void findInside();

  std::span<Vec3<unsigned int> const> m_corners;
  std::span<Vec3<float> const> m_points;
  std::vector<unsigned int> m_triangles;
  std::vector<Node> m_nodes;
  int m_numberInside = 0;
  bool m_isClosed = false;
};

}  // namespace pxg::geometry
