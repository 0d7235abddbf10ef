// How often triangles go around a place.
//
// Around the inside of a solid it goes once, around the outside never. That holds however its
// triangles are joined: by themselves, several times at the same place, with walls between them or
// with small gaps.
//
// The number is the part of all directions in which triangles are seen from the place, less those
// that are seen from the front. Triangles far away are taken together.

#pragma once

#include <array>
#include <span>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT WindingNumber {
 public:
  /// The mesh must stay as it is.
  WindingNumber(RawMesh const& mesh, std::span<unsigned int const> triangles);

  // Any thread may ask.

  /// Good enough to tell whole numbers apart.
  float operator()(Vec3<float> const& place) const;

  /// Whether the triangles enclose a space, up to openings. If not, numbers tell no side.
  bool isOfSolid() const { return m_numberInside != 0; }
  /// The same, but for tiny openings.
  bool isClosed() const { return m_isClosed; }
  /// -1 when the front is inside, 0 when there is no inside.
  int numberInside() const { return m_numberInside; }

 private:
  /// What stands for many triangles. Those of node n are halved between nodes 2 n + 1 and 2 n + 2.
  struct Node {
    Vec3<float> center;
    float radius = 0;
    /// The sum of the normals, each as long as the triangle's area.
    Vec3<float> area;
  };
  struct Item {
    Vec3<float> center;
    unsigned int triangle;
  };
  static constexpr std::size_t SMALL = 8;  // triangles that are not divided any more

  std::array<Vec3<float>, 3> cornersOf(unsigned int triangle) const;
  /// The area of the triangles, which are put into their order.
  float build(std::size_t node, std::span<Item> items);
  void findInside();

  std::span<Vec3<unsigned int> const> m_corners;
  std::span<Vec3<float> const> m_points;
  std::vector<unsigned int> m_triangles;
  std::vector<Node> m_nodes;
  int m_numberInside = 0;
  bool m_isClosed = false;
};

}  // namespace pxg::geometry
