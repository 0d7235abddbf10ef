#include "shapekernel/arrays/slot_moves.h"

#include <numeric>

namespace pxg::geometry {

std::vector<SlotMove> compactingMoves(Slots const& slots) {
  std::vector<SlotMove> moves;
  if (slots.isCompact()) return moves;
  BitField const& valid = slots.validBits();
  // All slots below `low` are in use or have been filled by a move. All slots from `high` on are
  // free or have been left by a move.
  unsigned int low = 0, high = slots.numSlots();
  for (;;) {
    while (low < high && valid[low]) ++low;
    while (low < high && !valid[high - 1]) --high;
    if (low == high) return moves;
    unsigned int count = 0;
    while (low < high && !valid[low] && valid[high - 1]) {
      ++low;
      --high;
      ++count;
    }
    moves.push_back({low - count, high, count});
  }
}

Renumbering::Renumbering(std::vector<SlotMove> const& moves) {
  if (moves.empty()) return;
  m_firstMoved = moves.back().oldStart;
  m_newIds.resize(moves.front().oldStart + moves.front().count - m_firstMoved);
  std::iota(m_newIds.begin(), m_newIds.end(), m_firstMoved);
  for (SlotMove const& move : moves) {
    for (unsigned int i = 0; i < move.count; ++i) {
      m_newIds[move.oldStart + i - m_firstMoved] = move.newStart + i;
    }
  }
}

}  // namespace pxg::geometry
