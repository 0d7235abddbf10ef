// Which elements fill which holes when a memory is compacted, and what that does to the ids that
// other arrays hold.

#pragma once

#include <vector>

#include "shapekernel/arrays/slots.h"

namespace pxg::geometry {

/// The elements from oldStart on go to the slots from newStart on, in the same order.
struct SlotMove {
  unsigned int newStart;
  unsigned int oldStart;
  unsigned int count;

  bool operator==(SlotMove const&) const = default;
};

/// The moves that leave no hole: the highest elements fill the lowest free slots, neighbours
/// together. No element moves twice, and no slot is both left and filled.
SHAPEKERNEL_EXPORT std::vector<SlotMove> compactingMoves(Slots const& slots);

/// The ids of elements after the moves. What names no moved element stays: other ids, and the codes
/// that lie above all slots.
class SHAPEKERNEL_EXPORT Renumbering {
 public:
  explicit Renumbering(std::vector<SlotMove> const& moves);

  unsigned int operator()(unsigned int id) const {
    unsigned int const i = id - m_firstMoved;
    return i < m_newIds.size() ? m_newIds[i] : id;
  }

 private:
  // All ids from the lowest that moves to the highest.
  unsigned int m_firstMoved = 0;
  std::vector<unsigned int> m_newIds;
};

}  // namespace pxg::geometry
