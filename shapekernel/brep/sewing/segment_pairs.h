// Finds pairs of trim segments that may be the same edge.

#pragma once

#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/sewing/close_pairs.h"

namespace pxg::geometry {

/// Returns the pairs of unlinked segments whose ends coincide within endTolerance. Only the
/// segments whose numbers are in `among` are considered. A segment that has very many others within
/// crowdWidth gets no pairs, and is listed as crowded.
ClosePairs findSegmentPairs(BodySegments<Body> const& segments,
                            std::vector<unsigned int> const& among, double endTolerance,
                            double crowdWidth);

}  // namespace pxg::geometry
