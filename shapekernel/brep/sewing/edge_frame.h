#pragma once

#include <vector>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/sewing/close_pairs.h"
#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

/// How a face lies at the middle of one of its edges.
struct EdgeFrame {
  Vec3<double> normal;
  Vec3<double> inward;  // a unit vector in the face, at a right angle to the edge

  /// The segment has a curve and a surface, and the face on its left.
  explicit EdgeFrame(Face::TrimLoopSegment const& segment);
};

/// The angle that a solid fills between two of its faces, from 0 to two pi. Faces that lie on each
/// other have nothing between them, but all around them.
double angleInside(EdgeFrame const& a, EdgeFrame const& b);

/// What a solid fills between two faces, if their segments belong together.
struct Wedge {
  NumberedPair segments;
  double angle;
  bool isConnected;  // links lead from one face to the other
};

/// The pairs of segments that belong together, of all that lie on each other. Each segment is in
/// one at most.
std::vector<NumberedPair> chooseWedges(std::vector<Wedge> wedges, std::size_t numSegments);

}  // namespace pxg::geometry
