// The two triangles at an inner edge, and the quad that they make.
//
//        c              e runs from a to b in the triangle abc, o from b to a in bad. The quad has
//      / | \            the corners a, d, b, c; a flip replaces the diagonal a-b by c-d.
//    a---+---b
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
  std::array<unsigned int, 4> outer;  // a to d, d to b, b to c, c to a
  Vec3<double> a, b, c, d;

  EdgeQuad(WorkingMesh const& mesh, unsigned int edge)
      : e(edge),
        o(mesh.neighbor(edge)),
        outer{edge::next(o), edge::prev(o), edge::next(e), edge::prev(e)},
        a(mesh.place(mesh.start(e))),
        b(mesh.place(mesh.end(e))),
        c(mesh.place(mesh.start(outer[3]))),
        d(mesh.place(mesh.start(outer[1]))) {}

  /// Where the outer edges are once the diagonal has been flipped.
  std::array<unsigned int, 4> outerAfterFlip() const {
    return {edge::prev(e), edge::next(o), edge::prev(o), edge::next(e)};
  }

  /// The smallest angle of the two triangles with either diagonal.
  struct Angles {
    double present = 0, flipped = 0;
    bool isConvex = false;  // at the ends of the present diagonal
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

/// Flips the edge; the features of the outer edges stay where they are.
inline bool flip(RawMesh& mesh, EdgeQuad const& quad) {
  std::array<unsigned int, 4> words{};
  bool const hasFeatures = mesh.hasEdgeFeatures();
  for (int i = 0; hasFeatures && i < 4; ++i) words[i] = mesh.edgeFeature(quad.outer[i]);
  if (!mesh.flipEdge(quad.e, false)) return false;
  std::array const places = quad.outerAfterFlip();
  for (int i = 0; hasFeatures && i < 4; ++i) {
    if (mesh.edgeFeature(places[i]) != words[i]) mesh.setEdgeFeature(places[i], words[i]);
  }
  return true;
}

/// The same for marks that half-edges have elsewhere. Those of the flipped edge itself are set.
inline void markFlipped(BitField& marks, EdgeQuad const& quad) {
  std::array<bool, 4> before;
  for (int i = 0; i < 4; ++i) before[i] = marks[quad.outer[i]];
  for (int i = 0; i < 4; ++i) marks[quad.outerAfterFlip()[i]] = before[i];
  marks.set(quad.e);
  marks.set(quad.o);
}

}  // namespace pxg::geometry
