/*
 * Wraps a FanWalk in a shared iterator that advances in place, so all holders see each step.
 */
#include "shapekernel/mesh/fan_iterator.h"

namespace pxg::geometry {

std::shared_ptr<IRawMesh::IFanIterator> RawMesh::fanStart(unsigned int const& point) const {
  return std::make_shared<FanIterator>(*this, point);
}

std::shared_ptr<IRawMesh::IFanIterator> RawMesh::FanIterator::operator++() {
  std::shared_ptr<IFanIterator> self = shared_from_this();
  // Stepping a stopped walk would wrap the unsigned m_stepsLeft below 0.
  if (!stop()) m_walk.next();
  return self;
}

}  // namespace pxg::geometry
