// Tests the relations between arrays of a container: connected arrays have the same elements, and
// indexing arrays hold ids of another array's elements.

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

#include "tests/arrays/shapes.h"

using namespace pxg::geometry;

namespace {

/// Makes a container with an array of plain numbers for each of the identifiers.
ArrayContainer numbers(std::vector<ArrayID> const& ids) {
  ArrayContainer container;
  for (ArrayID const& id : ids) container.createArray(ArrayMemBase::TYPE_ID, 1, nullptr, id);
  return container;
}

}  // namespace

TEST(Arrays, AreFoundOnlyUnderTheTypeOfTheirElements) {
  ArrayContainer container;
  struct Case {
    ArrayMemBase::ComponentType type;
    unsigned int numComponents;
    bool pointsFit;
  };
  // Point is three floats, so a lookup under that type succeeds only if both the component type
  // and the number of components agree. Two floats, three ids and three doubles are not found.
  for (Case const& c : {Case{ArrayMemBase::TYPE_FLOAT, 3, true},
                        {ArrayMemBase::TYPE_FLOAT, 2, false},
                        {ArrayMemBase::TYPE_ID, 3, false},
                        {ArrayMemBase::TYPE_DOUBLE, 3, false}}) {
    // A null identifier asks the container to make one up. The result is neither null nor
    // persistent, unlike the named identifiers in shapes.h.
    ArrayID const id = container.createArray(c.type, c.numComponents, nullptr, ArrayID());
    EXPECT_FALSE(id.isNull() || id.isPersistent());
    EXPECT_EQ(container.findArray<Point>(id) != nullptr, c.pointsFit);
  }
}

TEST(Arrays, AreNotCreatedUnderAUsedIdentifierOrWithAnInvalidElementSize) {
  ArrayContainer container;
  // Plain arrays and multi-arrays share one set of identifiers, so once EDGES names a multi-array,
  // no plain array can be created under it.
  EXPECT_EQ(container.createMultiArray(1, 1, nullptr, EDGES), EDGES);
  EXPECT_TRUE(container.createArray(ArrayMemBase::TYPE_FLOAT, 3, nullptr, EDGES).isNull());
  // Nothing has taken POINTS yet, so the null results of this and the next three calls come from
  // the type and the number of components, not from a clash.
  EXPECT_TRUE(container.createArray(3, 1, nullptr, POINTS).isNull());
  EXPECT_TRUE(container.createArray(0, 9, nullptr, POINTS).isNull());
  // 2^31 times 2 is 2^32, a product that wraps to 0 in 32 bits.
  EXPECT_TRUE(container.createArray(1 << 31, 2, nullptr, POINTS).isNull());
  EXPECT_TRUE(container.createMultiArray(4, 0, nullptr, POINTS).isNull());
  // EDGES exists, but as a multi-array. getArray() throws and deleteArray() refuses, and only the
  // call for multi-arrays removes it.
  EXPECT_THROW(container.getArray(EDGES), std::out_of_range);
  EXPECT_FALSE(container.deleteArray(EDGES));
  EXPECT_TRUE(container.deleteMultiArray(EDGES));
}

TEST(ConnectedArrays, HaveTheSameElementsAndHoles) {
  ArrayContainer container;
  float const white[4] = {1, 1, 1, 1};
  container.createArray(ArrayMemBase::TYPE_ID, 3, nullptr, TRIANGLES);
  // White is the default value of the array. It fills slots that appear here because an element
  // was added to a connected array.
  container.createArray(ArrayMemBase::TYPE_FLOAT, 4, white, STATES);
  container.createMultiArray(ArrayMemBase::TYPE_ID, 1, nullptr, EDGES);
  auto& triangles = container.getArray(TRIANGLES);
  auto& colors = *container.findArray<pxg::math::Vec4<float>>(STATES);
  auto& lists = container.getMultiArray(EDGES);
  unsigned int const corners[3] = {0, 1, 2};
  for (int i = 0; i < 5; ++i) triangles.add(corners);
  // Five slots with holes at 2 and 4 leave three elements, at 0, 1 and 3. Arrays that are
  // connected later must take over exactly this pattern.
  triangles.remove(2);
  triangles.remove(4);
  // This list exists before the connection. Afterwards there are three lists, as many as
  // triangles, so it doesn't remain as an additional one.
  lists.createArray(7);

  EXPECT_EQ(colors.connectTo(triangles), 0u);
  // The lists are connected to the colors, not to the triangles, and still get the triangles'
  // elements: a connection joins the whole group. An array can't be connected to itself, which
  // NO_ID reports.
  EXPECT_EQ(lists.connectTo(colors), 0u);
  EXPECT_EQ(colors.connectTo(colors), NO_ID);
  EXPECT_EQ(colors.size(), 3u);
  EXPECT_EQ(lists.numArrays(), 3u);
  EXPECT_FALSE(colors.valid(2) || colors.valid(4) || lists.valid(4));
  // The slot that was freed last is reused first. Slot 4 was removed after slot 2, so this call
  // returns 4 and duplicate() below gets 2.
  EXPECT_EQ(triangles.add(corners), 4u);
  EXPECT_EQ(colors[4].w, 1);
  EXPECT_TRUE(lists.valid(4));

  // Slot 4 gets values that differ from the defaults, to show what duplicate() copies: the color
  // 0.5 arrives in slot 2, but the list there starts out empty.
  colors[4].w = 0.5f;
  lists.addLocalValue(4, 3u);
  EXPECT_EQ(triangles.duplicate(4), 2u);
  EXPECT_EQ(colors[2].w, 0.5f);
  EXPECT_EQ(lists.size(2), 0u);
  // Deleting through one member of the group removes the element from the others, and so does
  // clear() below.
  lists.deleteArray(1);
  EXPECT_FALSE(triangles.valid(1) || colors.valid(1));
  colors.clear();
  EXPECT_TRUE(triangles.empty() && lists.numArrays() == 0);
  // append() returns the id of the first new element. The group is empty, so 2 elements get the
  // ids 0 and 1, and the next 100 get 2 to 101. The colors follow with 102 elements, the last of
  // them white.
  EXPECT_EQ(triangles.append(2), 0u);
  EXPECT_EQ(triangles.append(100), 2u);
  EXPECT_TRUE(colors[101].w == 1 && colors.size() == 102 && lists.numArrays() == 102);

  colors.disconnect();
  // Two arrays are still connected after the colors have left. When the lists leave too, triangles
  // is alone and no longer counts as connected.
  EXPECT_TRUE(lists.isConnected());
  lists.disconnect();
  EXPECT_FALSE(triangles.isConnected());
}

TEST(IndexingArrays, FollowTheElementsThatMove) {
  for (unsigned int const numTriangles : {1u, 2u, 3u, 10u, 100u}) {
    ArrayContainer container = strip(numTriangles);
    expectStrip(container, numTriangles);
    // strip() leaves every second slot free, so there are holes to close.
    EXPECT_FALSE(container.isCompact());
    // The states are connected to the points, so compacting them moves the points as well. The
    // corners of the triangles are ids of points and must be rewritten, while the triangles
    // themselves keep their holes until the whole container is compacted.
    container.getArray(STATES).compact();
    expectStrip(container, numTriangles);
    container.compact();
    EXPECT_TRUE(container.isCompact());
    EXPECT_EQ(container.getArray(TRIANGLES).numSlots(), numTriangles);
    expectStrip(container, numTriangles);
  }
}

TEST(IndexingArrays, CanBeUpdatedWhenElementsMove) {
  ArrayContainer container = numbers({TRIANGLES});
  auto& triangles = *container.findArray<unsigned int>(TRIANGLES);
  for (unsigned int const id : {4u, 5u, 6u, 7u, NO_ID}) triangles.add(id);
  // Slot 0 becomes a hole, which is why the comparison below starts at data() + 1.
  triangles.remove(0);
  MultiArray<RawDataArrayBase*> groups;
  groups.append(groups.createArray(1), &triangles);
  ArrayContainer::IndexUpdateCB observer(groups, 0);
  // The arguments are the new id, the old id and the count: the elements 5 and 6 become 0 and 1.
  // In the next call, 7 becomes 3. The stored ids 5, 6, 7 and NO_ID thus turn into 0, 1, 3 and
  // NO_ID, as NO_ID refers to no element and must stay.
  observer.movedRangeElem(0, 5, 2);
  observer.movedOneElem(3, 7);
  EXPECT_EQ(std::vector(triangles.data() + 1, triangles.data() + 5),
            (std::vector{0u, 1u, 3u, NO_ID}));
}

TEST(IndexingArrays, ShareAnIndexGroupUntilTheLastOneIsGone) {
  ArrayContainer container = numbers({POINTS, TRIANGLES, NEIGHBORS, STATES});
  auto& points = container.getArray(POINTS);
  auto& triangles = container.getArray(TRIANGLES);
  auto& neighbors = container.getArray(NEIGHBORS);
  EXPECT_EQ(triangles.indexInto(points), 0u);
  // An array that already indexes into the points is refused a second target.
  EXPECT_EQ(triangles.indexInto(neighbors), NO_ID);
  // The same 0 as for the triangles: both arrays belong to the one index group of the points.
  EXPECT_EQ(neighbors.indexInto(points), 0u);
  // Connecting and disconnecting an array doesn't affect the arrays that index into it.
  points.disconnect();
  container.getArray(STATES).connectTo(points);
  points.disconnect();
  EXPECT_TRUE(points.isIndexed());
  EXPECT_FALSE(container.getArray(STATES).isIndexed());
  // At this point two arrays index into the points, which are no longer connected to any array.
  // The deletion is refused until the triangles are deleted and the neighbors are deindexed. After
  // the first of these steps the points still count as indexed.
  EXPECT_FALSE(container.deleteArray(POINTS));
  EXPECT_TRUE(container.deleteArray(TRIANGLES));
  EXPECT_TRUE(points.isIndexed());
  neighbors.deindex();
  EXPECT_FALSE(points.isIndexed());
  EXPECT_TRUE(container.deleteArray(POINTS));
}

TEST(IndexingArrays, NoLongerIndexAnArrayThatWasDeleted) {
  ArrayContainer container = strip(3);
  // Unlike the points in the previous test, these are connected to other arrays. They can be
  // deleted although the triangles index into them, and that relation ends with them.
  EXPECT_TRUE(container.deleteArray(POINTS));
  EXPECT_FALSE(container.getArray(TRIANGLES).isIndexing());
  // The states are still connected to the edges, so this moves elements of a group whose indexed
  // member is gone.
  container.getArray(STATES).compact();
  EXPECT_TRUE(container.deleteArray(TRIANGLES));
  EXPECT_FALSE(container.getMultiArray(EDGES).isIndexing());
  // copying visits every listed array, so the deleted ones must not be listed any more
  ArrayContainer const copy = container;
  EXPECT_TRUE(copy.exists(EDGES));
}

TEST(Arrays, AreRelatedOnlyToArraysOfTheirContainer) {
  ArrayContainer container = numbers({TRIANGLES}), other = numbers({POINTS});
  RawDataArray& triangles = container.getArray(TRIANGLES);
  RawDataArray copy = other.getArray(POINTS);  // the copy of an array belongs to no container
  for (RawDataArray* const array : {&other.getArray(POINTS), &copy}) {
    // Both calls must fail without leaving a half-made relation, which the next check would
    // reveal.
    EXPECT_EQ(triangles.connectTo(*array), NO_ID);
    EXPECT_EQ(triangles.indexInto(*array), NO_ID);
    EXPECT_FALSE(triangles.isConnected() || triangles.isIndexing());
  }
}

TEST(CopiedContainer, PointsToItsOwnArrays) {
  ArrayContainer container = strip(5);
  ArrayContainer copy = container;
  // The copy doesn't take over the identity of its source, so its uuid is null.
  EXPECT_TRUE(copy.uuid().isNull());
  // The source is emptied before the copy is compacted. Relations that still pointed to the
  // source's arrays would now break the strip.
  container.clear();
  copy.compact();
  expectStrip(copy, 5);
  VrnUuid const uuid = container.uuid();
  container = copy;
  // Assignment replaces the arrays, but the target keeps its own uuid.
  EXPECT_EQ(container.uuid(), uuid);
  ArrayContainer const& same = container;
  // Assigning a container to itself must not clear the arrays before they are copied.
  container = same;
  expectStrip(container, 5);
}

TEST(Containers, CanSwapTheirArraysWithAllRelations) {
  ArrayContainer a = strip(3), b = strip(5);
  a.swapArrays(b);
  // Compacting moves triangles and then points, so the ids in the neighbors, edges and corners are
  // only right afterwards if the relations were swapped along with the arrays.
  a.getArray(TRIANGLES).compact();
  a.getArray(POINTS).compact();
  expectStrip(a, 5);
  expectStrip(b, 3);
  b.getArray(TRIANGLES).remove(b.getArray(TRIANGLES).currentMaxId());
  // The numbers are connected to the triangles, so removing one of three triangles leaves two
  // numbers.
  EXPECT_EQ(b.getArray(NUMBERS).size(), 2u);
}
