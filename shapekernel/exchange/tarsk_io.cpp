/*
 * Sets up converters and finds the input record of a converted segment. The constructor only
 * stores its arguments; the conversion itself reads them later.
 */
#include "shapekernel/exchange/tarsk_io.h"

namespace pxg::geometry {

TarskIO::TarskIO(Body* body, WireSet* wireSet, unsigned int flags)
    : m_body(body), m_wireSet(wireSet), m_flags(flags) {}

TarskIO::~TarskIO() = default;

std::shared_ptr<TarskIO> TarskIO::createDefault(Body* body, WireSet* wireSet, bool keepOrientation,
                                                bool removeDuplicates, bool trimSurfaces,
                                                double neighborTolerance) {
  // These steps are always on. If all three switches are false, the result is 0x66 | 0x101 =
  // 0x167.
  unsigned int flags =
      FIND_SURFACE_NEIGHBORS | FIND_SEGMENT_NEIGHBORS | DELETE_SHORT_SEGMENTS | DELETE_EMPTY_FACES;
  if (!keepOrientation) flags |= ORIENT_LOOPS | ORIENT_FACES;
  if (removeDuplicates) flags |= REMOVE_DUPLICATES;
  if (trimSurfaces) flags |= TRIM_SURFACES;
  auto const converter = std::make_shared<TarskIO>(body, wireSet, flags);
  // Only this tolerance is passed on; the least segment length and surface area keep their
  // defaults.
  converter->setNeighborTolerance(neighborTolerance);
  return converter;
}

VRNTrimLoopSegment* TarskIO::inputVRNTrimLoopSegment(Face::TrimLoopSegment* segment) const {
  auto const found = m_inputSegments.find(segment);
  return found != m_inputSegments.end() ? found->second.input : nullptr;
}

}  // namespace pxg::geometry
