// The relations between the arrays of a container. Connected arrays have the same element ids and
// free slots. An array that indexes into another one holds ids of that array's elements.
//
// Which array indexes into which is decided by the pointer m_indexedArray of each array. The table
// of index groups and the group ids are kept only because files contain them.
//
// Each operation allocates all memory that it needs before it changes an array. If it failed
// halfway, connected arrays would no longer have the same elements.

#include <algorithm>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/foundation/no_id.h"

namespace pxg::geometry {

namespace {

bool haveSameElements(RawDataArrayBase const& a, RawDataArrayBase const& b) {
  return &a == &b || (a.isConnected() && a.connectionId() == b.connectionId());
}

}  // namespace

template <typename F>
void ArrayContainer::forEachConnected(unsigned int connection, F f) const {
  for (RawDataArrayBase* const array : m_connections[connection]) visitArray(*array, f);
}

unsigned int ArrayContainer::connect(RawDataArrayBase& a, RawDataArrayBase& b) {
  if (a.id() == b.id()) return NO_ID;
  if (a.isConnected()) {
    if (haveSameElements(a, b)) return a.m_connectionId;
    m_connections.remove(a.m_connectionId, &a);
    a.m_connectionId = NO_ID;
  }
  visitArray(a, [&](auto& to) { visitArray(b, [&](auto const& from) { to.conform(from); }); });
  if (!b.isConnected()) {
    unsigned int const connection = m_connections.createArray(4);
    m_connections.append(connection, &b);
    b.m_connectionId = connection;
  }
  m_connections.append(b.m_connectionId, &a);
  return a.m_connectionId = b.m_connectionId;
}

void ArrayContainer::disconnect(RawDataArrayBase& array) {
  if (!array.isConnected()) return;
  unsigned int const connection = array.m_connectionId;
  if (m_connections[connection].size() > 2) {
    m_connections.remove(connection, &array);
    array.m_connectionId = NO_ID;
  } else {
    for (RawDataArrayBase* const member : m_connections[connection]) member->m_connectionId = NO_ID;
    m_connections.deleteArray(connection);
  }
  updateIndexGroupIds();
}

void ArrayContainer::makeRoomInConnected(unsigned int connection, ArrayID const& except) {
  forEachConnected(connection, [&](auto& array) {
    if (array.id() != except) array.makeRoomForOne();
  });
}

void ArrayContainer::addDefaultToConnected(unsigned int connection, ArrayID const& except) {
  forEachConnected(connection, [&](auto& array) {
    if (array.id() != except) array.addDefault();
  });
}

void ArrayContainer::duplicateInConnected(unsigned int connection, ArrayID const& except,
                                          unsigned int id) {
  forEachConnected(connection, [&](auto& array) {
    if (array.id() != except) array.doDuplicate(id);
  });
}

void ArrayContainer::removeFromConnected(unsigned int connection, unsigned int id) {
  forEachConnected(connection, [&](auto& array) { array.doRemove(id); });
}

void ArrayContainer::reserveConnected(unsigned int connection, unsigned int n) {
  forEachConnected(connection, [&](auto& array) { array.doReserve(n); });
}

void ArrayContainer::clearConnected(unsigned int connection) {
  forEachConnected(connection, [&](auto& array) { array.doClear(); });
}

void ArrayContainer::compactConnected(unsigned int connection, unsigned int) const {
  std::span<RawDataArrayBase* const> const members = m_connections[connection];
  if (!members.empty()) compactWithOthers(*members.front());
}

/// Compacts an array and all arrays connected to it. Then updates the ids in every array that
/// indexes into one of these arrays.
void ArrayContainer::compactWithOthers(RawDataArrayBase& array) const {
  Slots const& slots = visitArray(array, [](auto& a) -> Slots const& { return a; });
  if (slots.isCompact()) return;
  std::vector<SlotMove> const moves = compactingMoves(slots);
  Renumbering const newIds(moves);
  auto const compact = [&](auto& a) { a.doCompact(moves, newIds); };
  if (array.isConnected()) {
    forEachConnected(array.m_connectionId, compact);
  } else {
    visitArray(array, compact);
  }
  if (moves.empty()) return;
  forEachArray([&](auto& other) {
    if (other.isIndexing() && haveSameElements(*other.m_indexedArray, array)) {
      other.adjustIndices(newIds);
    }
  });
}

void ArrayContainer::compact() const {
  forEachArray([&](RawDataArrayBase& array) { compactWithOthers(array); });
}

bool ArrayContainer::isCompact() const {
  bool result = true;
  forEachArray([&](auto const& array) { result = result && array.isCompact(); });
  return result;
}

unsigned int ArrayContainer::addToIndexGroup(RawDataArrayBase& indexing,
                                             RawDataArrayBase& referenced) {
  if (!referenced.isIndexed()) {
    unsigned int const group = m_indexGroups.createArray(1);
    forEachArray([&](RawDataArrayBase& array) {
      if (haveSameElements(array, referenced)) array.m_indexGroupId = group;
    });
  }
  std::span<RawDataArrayBase* const> const listed = m_indexGroups[referenced.m_indexGroupId];
  if (std::find(listed.begin(), listed.end(), &indexing) == listed.end()) {
    m_indexGroups.append(referenced.m_indexGroupId, &indexing);
  }
  return referenced.m_indexGroupId;
}

void ArrayContainer::removeFromIndexGroup(RawDataArrayBase& indexing,
                                          RawDataArrayBase& referenced) {
  if (indexing.m_indexedArray != &referenced) return;
  indexing.m_indexedArray = nullptr;
  leaveIndexGroups(indexing);
}

/// Removes an array from all index groups that list it. Searches all groups, because the array into
/// which it indexes may store the id of another group.
void ArrayContainer::leaveIndexGroups(RawDataArrayBase& array) {
  for (unsigned int group = m_indexGroups.nextUsed(0); group < m_indexGroups.numSlots();
       group = m_indexGroups.nextUsed(group + 1)) {
    m_indexGroups.remove(group, &array);
    if (m_indexGroups[group].empty()) m_indexGroups.deleteArray(group);
  }
  updateIndexGroupIds();
}

/// Corrects the index group ids of all arrays after an array has left its groups or its connection.
/// The group of an array A must list an array that indexes into A or into an array connected to A.
/// If the group no longer does so, A gets the id of another group that does, or NO_ID when there is
/// none.
void ArrayContainer::updateIndexGroupIds() {
  forEachArray([&](RawDataArrayBase& array) {
    if (!array.isIndexed()) return;
    unsigned int found = NO_ID;
    m_indexGroups.forEachUsed([&](unsigned int group) {
      bool const pointsHere =
          std::ranges::any_of(m_indexGroups[group], [&](RawDataArrayBase const* member) {
            return member->isIndexing() && haveSameElements(*member->m_indexedArray, array);
          });
      if (pointsHere && (found == NO_ID || group == array.m_indexGroupId)) found = group;
    });
    array.m_indexGroupId = found;
  });
}

void ArrayContainer::forgetRelations() {
  m_connections.clear();
  m_indexGroups.clear();
  forEachArray([](RawDataArrayBase& array) {
    array.m_connectionId = array.m_indexGroupId = NO_ID;
    array.m_indexedArray = nullptr;
  });
}

/// Removes all relations of an array, so that it can be deleted. Returns false, with nothing
/// changed, when others index into it and it is connected to no array.
bool ArrayContainer::release(RawDataArrayBase& array) {
  std::vector<RawDataArrayBase*> followers;
  forEachArray([&](RawDataArrayBase& other) {
    if (other.m_indexedArray == &array) followers.push_back(&other);
  });
  if (!followers.empty() && !array.isConnected()) return false;
  disconnect(array);
  leaveIndexGroups(array);
  for (RawDataArrayBase* const follower : followers) follower->deindex();
  return true;
}

void ArrayContainer::IndexUpdateCB::movedRangeElem(unsigned int newStart, unsigned int oldStart,
                                                   unsigned int count) {
  for (RawDataArrayBase* const array : (*m_groups)[m_group]) {
    visitArray(*array, [&](auto& a) { a.adjustIndices(newStart, oldStart, count); });
  }
}

}  // namespace pxg::geometry
