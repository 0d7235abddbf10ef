// Compacting a memory: which elements move into which free slots, and how this changes the ids that
// other arrays hold.

#pragma once

#include <vector>

#include "shapekernel/arrays/slots.h"

namespace pxg::geometry {

/// A move of `count` elements. They lie in the slots from oldStart on and go to the slots from
/// newStart on, in the same order.
struct SlotMove {
  unsigned int newStart;
  unsigned int oldStart;
  unsigned int count;

  bool operator==(SlotMove const&) const = default;
};

/// Returns the moves that fill all free slots. The elements with the highest ids go into the lowest
/// free slots, and neighbouring elements move together. No element moves twice, and no slot is both
/// left and filled.
SHAPEKERNEL_EXPORT std::vector<SlotMove> compactingMoves(Slots const& slots);

/// Translates the ids of elements to their ids after the moves. The ids of elements that don't move
/// stay the same. So do special values above all ids, such as NO_ID.
class SHAPEKERNEL_EXPORT Renumbering {
 public:
  explicit Renumbering(std::vector<SlotMove> const& moves);

  unsigned int operator()(unsigned int id) const {
    unsigned int const i = id - m_firstMoved;
    return i < m_newIds.size() ? m_newIds[i] : id;
  }

 private:
  // The new id of each element, for all old ids from m_firstMoved to the highest id that moves.
  unsigned int m_firstMoved = 0;
  std::vector<unsigned int> m_newIds;
};

}  // namespace pxg::geometry
