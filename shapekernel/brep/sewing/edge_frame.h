#pragma once

#include <vector>

#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/sewing/close_pairs.h"
#include "shapekernel/brep/trim_segment.h"

namespace pxg::geometry {

/// The normal of a face, and the direction into the face, at the middle of one of its edges.
struct EdgeFrame {
  Vec3<double> normal;
  Vec3<double> inward;  // unit vector in the face, perpendicular to the edge

  /// The segment must have a curve and a surface, and the face must lie on its left side.
  explicit EdgeFrame(Face::TrimLoopSegment const& segment);
};

/// Returns the angle that a solid fills between two of its faces that meet in an edge, in radians
/// from 0 to 2 pi. Faces that lie on each other give 2 pi, not 0: the solid lies all around them.
double angleInside(EdgeFrame const& a, EdgeFrame const& b);

/// Two segments that may be the edge between two faces of one solid, and the angle that the solid
/// would fill at this edge.
struct Wedge {
  NumberedPair segments;
  double angle;
  bool isConnected;  // whether links connect the two faces, directly or through other faces
};

/// Chooses which segments to link where several edges lie on each other. `wedges` contains the
/// possible pairs of segments. No segment is in more than one of the returned pairs.
std::vector<NumberedPair> chooseWedges(std::vector<Wedge> wedges, std::size_t numSegments);

}  // namespace pxg::geometry
