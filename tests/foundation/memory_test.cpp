// Tests reference-counted objects, arrays and aligned memory.

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>

#include "shapekernel/foundation/aligned_memory.h"
#include "shapekernel/foundation/array.h"
#include "shapekernel/foundation/ref_counted.h"

using namespace pxg::geometry;

namespace {

struct Piece : Shared {
  explicit Piece(std::string& log) : log(log) {}
  ~Piece() override { log += "destroyed "; }
  void onDelete() override { log += "released "; }
  std::string& log;
};

}  // namespace

TEST(SmartPtr, KeepsItsObjectUntilTheLastOneGoes) {
  std::string log;
  SmartPtr<Piece> first = new Piece(log);
  SmartPtr<Piece> second = first;
  first = first.get();
  first = SmartPtr<Piece>();
  EXPECT_EQ(log, "");
  {
    // A copied object has its own count of references.
    SmartPtr<Piece> const copy = new Piece(*second);
  }
  EXPECT_EQ(log, "released destroyed ");
  second = nullptr;
  EXPECT_EQ(log, "released destroyed released destroyed ");

  EXPECT_TRUE(Array<SmartPtr<Piece>>(3).contains(nullptr));
}

TEST(Array, MovesAndFreesItsElements) {
  Array<char> letters = {'a', 'b', 'c'};
  letters.copy(0, 1, 2);
  EXPECT_EQ(letters, (Array<char>{'b', 'c', 'c'}));
  letters.reserve(100);
  letters.clearCapacity();
  EXPECT_EQ(letters.capacity(), 3u);
  std::string text;
  for (auto letter = letters.start(); !letter.stop(); ++letter) text += *letter;
  EXPECT_EQ(text, "bcc");
  letters.fullClear();
  EXPECT_EQ(letters.capacity(), 0u);
}

TEST(AlignedMemory, KeepsTheBytesOfAChunkThatGrows) {
  AlignedMemAlloc memory(64);
  void* chunk = memory.aquireChunk(100);
  std::memset(chunk, 7, 128);  // the size was rounded up from 100 to 128 bytes
  chunk = memory.aquireCopyAndReturnChunk(1000, 100, chunk, 100);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(chunk) % 64, 0u);
  EXPECT_EQ(static_cast<char*>(chunk)[99], 7);

  // No computer has that much memory: the functions return null, and the old chunk stays.
  EXPECT_EQ(memory.aquireChunk(~0ull - 10), nullptr);
  EXPECT_EQ(memory.aquireCopyAndReturnChunk(~0ull - 10, 1000, chunk, 1000), nullptr);
  EXPECT_EQ(static_cast<char*>(chunk)[99], 7);
  memory.returnChunk(1000, chunk);
  memory.returnChunk(0, nullptr);
}
