// Tests that a container still works after memory has run out in the middle of an operation.

#include <gtest/gtest.h>

#include <functional>

#include "tests/arrays/failing_allocations.h"
#include "tests/arrays/shapes.h"

using namespace pxg::geometry;

namespace {

// The strip has no array with this identifier, so the case that connects must create it first.
ArrayID const COLORS("{70000000-0000-0000-0000-000000000000}", "Colors", true);

/// Expects that connected arrays have the same ids and free slots.
void expectInStep(ArrayContainer& container) {
  // Arrays that do not exist are left out, since an operation may have deleted them or failed
  // before it created them.
  std::vector<RawDataArrayBase*> arrays;
  for (ArrayID const& id : {STATES, POINTS, TRIANGLES, NUMBERS, NEIGHBORS, COLORS}) {
    if (container.existsRawDataArray(id)) arrays.push_back(&container.getArray(id));
  }
  if (container.exists(EDGES)) arrays.push_back(&container.getMultiArray(EDGES));
  for (RawDataArrayBase* const a : arrays) {
    for (RawDataArrayBase* const b : arrays) {
      // Arrays with the same connection id form a group. A failed operation may leave it shorter
      // or longer than planned, but not with members that differ in their slots.
      if (a->isConnected() && a->connectionId() == b->connectionId()) {
        EXPECT_TRUE(haveSameSlots(*a, *b));
      }
    }
  }
}

struct Case {
  char const* name;
  std::function<void(ArrayContainer&)> operation;
};

}  // namespace

TEST(FailedAllocations, LeaveContainersThatWork) {
  ArrayContainer const other = strip(2);
  std::vector<Case> const cases = {
      {"add",
       [](ArrayContainer& c) {
         // Seventy elements exceed the 64 slots of one word of the bit field, so both the elements
         // and the bits have to grow.
         for (int i = 0; i < 70; ++i) c.findArray<Point>(POINTS)->add({});
       }},
      {"duplicate",
       [](ArrayContainer& c) {
         for (int i = 0; i < 70; ++i) c.getArray(TRIANGLES).duplicate(0);
       }},
      {"create lists",
       [](ArrayContainer& c) {
         for (int i = 0; i < 70; ++i) c.getMultiArray(EDGES).createArray(i % 3);
       }},
      {"fill lists",
       [](ArrayContainer& c) {
         for (unsigned int i = 0; i < 70; ++i) c.getMultiArray(EDGES).addLocalValue(i % 3, i);
       }},
      {"connect",
       [](ArrayContainer& c) {
         c.createArray(ArrayMemBase::TYPE_FLOAT, 4, nullptr, COLORS);
         // The array may be missing at this point, because memory can run out in createArray
         // without an exception that ends the operation.
         if (c.exists(COLORS)) c.getArray(COLORS).connectTo(c.getArray(POINTS));
       }},
      {"connect elsewhere",
       [](ArrayContainer& c) {
         c.getArray(POINTS).disconnect();
         c.getMultiArray(EDGES).connectTo(c.getArray(POINTS));
         c.getArray(STATES).connectTo(c.getArray(TRIANGLES));
       }},
      {"index",
       [](ArrayContainer& c) {
         c.getArray(TRIANGLES).deindex();
         c.getArray(TRIANGLES).indexInto(c.getArray(STATES));
       }},
      {"remove and compact",
       [](ArrayContainer& c) {
         for (unsigned int const id : {0u, 2u}) c.getArray(TRIANGLES).remove(id);
         // The removals leave holes, so that compact has something to move.
         c.getArray(POINTS).remove(1);
         c.compact();
       }},
      {"delete", [](ArrayContainer& c) { c.deleteArray(POINTS); }},
      {"assign", [&](ArrayContainer& c) { c = other; }},
      {"copy", [](ArrayContainer& c) { ArrayContainer const copy = c; }},
  };
  // Compacted once, so that each round starts with arrays without free slots.
  ArrayContainer compactStrip = strip(5);
  compactStrip.compact();
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    // Lets allocation 0 fail, then 1, and so on, each time with a new container. The loop ends
    // when the operation finishes with fewer than n + 1 allocations, so each of its steps has
    // failed once by then.
    for (int n = 0;; ++n) {
      // The copy is made before the counter is set, so its own allocations are not counted.
      ArrayContainer container = compactStrip;
      bool const hasFailed = failsAtAllocation(n, [&] { c.operation(container); });
      expectInStep(container);
      // Using the container after the failure shows that it is not only consistent but can still
      // be changed. The slots are compared again because this may add or remove some.
      use(container);
      expectInStep(container);
      if (!hasFailed) break;
    }
  }
}

TEST(FailedAllocations, LeaveContainersThatWorkWhenReadFromAFile) {
  serialization::OutputBuffer out;
  strip(3).serialize(out, false);
  std::string const file = out.data();
  testing::internal::CaptureStdout();
  for (int n = 0;; ++n) {
    serialization::InputBuffer in(file);
    ArrayContainer container;
    bool good = false;
    bool const hasFailed = failsAtAllocation(n, [&] { good = container.deserialize(in, {}); });
    // Reading may only be refused if an allocation has failed. It may also succeed in spite of a
    // failure.
    EXPECT_TRUE(good || hasFailed);
    expectInStep(container);
    use(container);
    expectInStep(container);
    if (!hasFailed) break;
  }
  testing::internal::GetCapturedStdout();
}
