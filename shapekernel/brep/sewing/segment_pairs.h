// Finds the trim segments that may be the same edge.

#pragma once

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/sewing/close_pairs.h"

namespace pxg::geometry {

/// Those whose ends meet, by number, of some segments that are still without neighbour. Crowded
/// ones have very many others within the width of a crowd, and no pairs with these.
ClosePairs findSegmentPairs(BodySegments<Body> const& segments,
                            std::vector<unsigned int> const& among, double endTolerance,
                            double crowdWidth);

}  // namespace pxg::geometry
