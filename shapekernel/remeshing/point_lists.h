#pragma once

#include <vector>

#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// One list of ids for each owner, such as the input points that were merged into each point of a
/// mesh. An id is in at most one list at a time. Moving a whole list to another owner takes
/// constant time.
class PointLists {
 public:
  PointLists() = default;
  PointLists(std::size_t numOwners, std::size_t numIds) : m_ends(numOwners), m_next(numIds) {}

  bool empty(unsigned int owner) const { return m_ends[owner].first == NO_ID; }

  void append(unsigned int owner, unsigned int id) {
    m_next[id] = NO_ID;
    appendChain(owner, {id, id});
  }
  /// Moves all ids of the owner `from` to the end of the list of `owner`.
  void take(unsigned int owner, unsigned int from) {
    Ends const chain = m_ends[from];
    m_ends[from] = {};
    if (chain.first != NO_ID) appendChain(owner, chain);
  }

  void clear(unsigned int owner) { m_ends[owner] = {}; }

  /// Calls f(id) for each id in the owner's list. f may append all of these ids to lists of other
  /// owners, if the owner's own list is cleared after the loop.
  template <typename F>
  void forEach(unsigned int owner, F&& f) const {
    for (unsigned int id = m_ends[owner].first; id != NO_ID;) {
      unsigned int const next = m_next[id];
      f(id);
      id = next;
    }
  }
  unsigned int numOwners() const { return static_cast<unsigned int>(m_ends.size()); }
  std::size_t numIds() const { return m_next.size(); }

 private:
  struct Ends {
    unsigned int first = NO_ID, last = NO_ID;
  };

  void appendChain(unsigned int owner, Ends chain) {
    Ends& ends = m_ends[owner];
    (ends.first == NO_ID ? ends.first : m_next[ends.last]) = chain.first;
    ends.last = chain.last;
  }

  std::vector<Ends> m_ends;
  std::vector<unsigned int> m_next;
};

}  // namespace pxg::geometry
