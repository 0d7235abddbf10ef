// The two triangles at an inner edge, seen as a quad.
//
//        c              The half-edge e runs from a to b in the triangle abc. Its opposite o runs
//      / | \            from b to a in the triangle bad. The quad has the corners a, d, b, c.
//    a---+---b          Flipping the edge replaces the diagonal a-b by c-d.
//      \ | /
//        d

#pragma once

#include <algorithm>
#include <array>
#include <numbers>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/mesh/triangle_normal.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

struct EdgeQuad {
  unsigned int e, o;
  // Half-edges of the four sides: a to d, d to b, b to c, and c to a.
  std::array<unsigned int, 4> outer;
  Vec3<double> a, b, c, d;

  EdgeQuad(WorkingMesh const& mesh, unsigned int edge)
      : e(edge),
        o(mesh.neighbor(edge)),
        outer{edge::next(o), edge::prev(o), edge::next(e), edge::prev(e)},
        a(mesh.position(mesh.start(e))),
        b(mesh.position(mesh.end(e))),
        c(mesh.position(mesh.start(outer[3]))),
        d(mesh.position(mesh.start(outer[1]))) {}

  /// Returns the new ids that a flip of the diagonal gives to the four sides of the quad. The order
  /// of the sides is a-d, d-b, b-c, c-a, as in `outer`.
  std::array<unsigned int, 4> outerAfterFlip() const {
    return {edge::prev(e), edge::next(o), edge::prev(o), edge::next(e)};
  }

  /// The smallest angle in the two triangles, in radians: with the present diagonal, and after a
  /// flip. Both are 0 when the quad isn't convex.
  struct Angles {
    double present = 0, flipped = 0;
    bool isConvex = false;  // true if the angles of the quad at a and b are at most 180 degrees
  };
  Angles angles() const {
    constexpr double PI = std::numbers::pi;
    Vec3<double> const ab = b - a, ad = d - a, db = b - d, bc = c - b, ca = a - c, dc = c - d;
    double const a0 = ad.angle(ab), a1 = db.angle(ab), a2 = (-bc).angle(ab), a3 = (-ca).angle(ab);
    Angles result;
    result.isConvex = a0 + a3 <= PI && a1 + a2 < PI;
    if (!result.isConvex) return result;
    double const b0 = db.angle(dc), b1 = dc.angle(bc), b3 = (-ca).angle(dc), b4 = (-ad).angle(dc);
    result.present = std::min({a0, a1, PI - a0 - a1, a2, a3, PI - a2 - a3});
    result.flipped = std::min({b0, b1, PI - b0 - b1, b3, b4, PI - b3 - b4});
    return result;
  }
};

/// Flips the edge. A flip changes the ids of the four sides, so their features are moved to the new
/// ids. Returns false when the edge can't be flipped.
inline bool flip(RawMesh& mesh, EdgeQuad const& quad) {
  std::array<unsigned int, 4> features{};
  bool const hasFeatures = mesh.hasEdgeFeatures();
  for (int i = 0; hasFeatures && i < 4; ++i) features[i] = mesh.edgeFeature(quad.outer[i]);
  if (!mesh.flipEdge(quad.e, false)) return false;
  std::array const newIds = quad.outerAfterFlip();
  for (int i = 0; hasFeatures && i < 4; ++i) {
    if (mesh.edgeFeature(newIds[i]) != features[i]) mesh.setEdgeFeature(newIds[i], features[i]);
  }
  return true;
}

/// Updates a bit field with one bit for each half-edge after a flip: moves the bits of the four
/// sides to their new ids, and sets the bits of the flipped edge.
inline void markFlipped(BitField& marks, EdgeQuad const& quad) {
  std::array<bool, 4> before;
  for (int i = 0; i < 4; ++i) before[i] = marks[quad.outer[i]];
  for (int i = 0; i < 4; ++i) marks[quad.outerAfterFlip()[i]] = before[i];
  marks.set(quad.e);
  marks.set(quad.o);
}

}  // namespace pxg::geometry
