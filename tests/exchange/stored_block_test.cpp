/*
 * Checks that payloads survive being packed into a block and unpacked again, first through
 * StoredBlock alone and then through the chunk classes that keep such blocks. Two tests pin the
 * layout byte by byte, another feeds cut and damaged blocks to the reader, and the last ones reach
 * the protected pack functions of the chunk classes through derived structs. The generators have
 * fixed seeds, so a failure repeats.
 */
#include "shapekernel/exchange/stored_block.h"

#include <gtest/gtest.h>

#include <random>

#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/wire_set_chunk.h"

namespace pxg::geometry {
namespace {

using Bytes = Array<unsigned char>;

// A MANY_CHUNKS block puts at most this many payload bytes into one chunk, so CHUNK + 1 bytes take
// two chunks.
constexpr std::size_t CHUNK = 524288;
constexpr BlockForm FORMS[] = {BlockForm::ONE_CHUNK, BlockForm::MANY_CHUNKS, BlockForm::ONE_STREAM};

/// Creates a payload that begins with the version number 3.
Bytes payload(std::size_t size, bool isNoise) {
  std::mt19937 random(7);
  Bytes bytes(size);
  for (std::size_t i = 0; i < size; ++i) {
    bytes[i] = static_cast<unsigned char>(isNoise ? random() : i / 100);
  }
  // The version is stored in the first four bytes, lowest byte first. A shorter payload holds just
  // the start of it, which is why version() gives 0 for a size of 1.
  for (std::size_t i = 0; i < 4 && i < size; ++i) bytes[i] = i == 0 ? 3 : 0;
  return bytes;
}

// Reads four bytes, lowest first, so 1, 2, 0, 0 gives 513. The position at + 3 must lie inside the
// array. The last byte is cast before the shift, since 0x80 or more would reach the sign bit of an
// int.
unsigned int word(Bytes const& bytes, std::size_t at) {
  return bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16 | unsigned(bytes[at + 3]) << 24;
}

/// Makes the protected functions of BodyChunk accessible to the tests.
struct OpenBodyChunk : BodyChunk {
  using BodyChunk::compressMultiChunk;
  using BodyChunk::compressSingleChunk;
  using BodyChunk::decompressMultiChunk;
  using BodyChunk::decompressSingleChunk;
  using BodyChunk::sizeOfCompressedChunk;
  using BodyChunk::sizeOfUncompressedChunk;
};

struct OpenWireSetChunk : WireSetChunk {
  using WireSetChunk::compressWireSet;
  using WireSetChunk::decompressWireSet;
};

TEST(StoredBlock, GivesBackPayloadsOfAnySize) {
  for (BlockForm form : FORMS) {
    for (std::size_t size : {1, 4, 39, 1000, 524288, 524289}) {
      for (bool isNoise : {false, true}) {
        Bytes const raw = payload(size, isNoise), block = StoredBlock::pack(raw, form);
        StoredBlock const view(block, form);
        Bytes read;
        ASSERT_TRUE(view.unpack(read)) << size;
        EXPECT_EQ(read, raw);
        EXPECT_EQ(view.size(), block.size());
        EXPECT_EQ(view.payloadSize(), size);
        EXPECT_EQ(view.version(), size < 4 ? 0 : 3) << size;
        // Here the reader gets no length and has to find the end of the block from what is stored
        // in it.
        EXPECT_EQ(StoredBlock::ofUnknownLength(block.data(), form).size(), block.size());
      }
    }
    EXPECT_TRUE(StoredBlock::pack({}, form).empty());
  }
}

TEST(StoredBlock, HasTheStoredLayout) {
  Bytes const tiny = {9, 0, 0, 0, 77, 1};
  Bytes const plain = StoredBlock::pack(tiny, BlockForm::ONE_CHUNK);
  // After the first five bytes come the payload size 6 and the stored size 7. The data are the six
  // payload bytes and a closing 0, which makes the stored size one larger than the payload.
  EXPECT_EQ(plain, (Bytes{0xDB, 0, 0x10, 0, 0, 6, 0, 0, 0, 7, 0, 0, 0, 9, 0, 0, 0, 77, 1, 0}));

  Bytes const many = StoredBlock::pack(payload(CHUNK + 1, false), BlockForm::MANY_CHUNKS);
  EXPECT_EQ(word(many, 0), 1u);
  EXPECT_EQ(word(many, 4), 2u);
  // The first 8 bytes are followed by the 13-byte headers of both chunks and then by their data.
  // In a header, the payload size is at offset 5 and the stored size at offset 9.
  EXPECT_EQ(word(many, 8 + 5), CHUNK);
  EXPECT_EQ(word(many, 8 + 13 + 5), 1u);
  EXPECT_EQ(many.size(), 8 + 26 + word(many, 8 + 9) + word(many, 8 + 13 + 9));
  // If the payload fills its chunk exactly, no empty chunk follows.
  EXPECT_EQ(word(StoredBlock::pack(payload(CHUNK, false), BlockForm::MANY_CHUNKS), 4), 1u);
}

TEST(StoredBlock, ReadsAnEmptyLastChunk) {
  Bytes const raw = payload(CHUNK, false);
  Bytes block = StoredBlock::pack(raw, BlockForm::MANY_CHUNKS);
  block[4] = 2;
  Bytes const emptyChunk = {0xDB, 0, 0x10, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0};
  // Position 21 is 8 + 13, just behind the first header. The headers have to stay together, so the
  // new one goes here and its single data byte goes to the end of the block.
  block.insert(block.begin() + 21, emptyChunk.begin(), emptyChunk.end());
  block.push_back(0);
  Bytes read;
  EXPECT_TRUE(StoredBlock(block, BlockForm::MANY_CHUNKS).unpack(read));
  EXPECT_EQ(read, raw);
}

TEST(StoredBlock, RefusesSizesThatContradictItsBytes) {
  Bytes read;
  for (BlockForm form : FORMS) {
    Bytes const block = StoredBlock::pack(payload(3000, false), form);
    for (std::size_t length = 0; length < block.size(); ++length) {
      StoredBlock const cut({block.data(), length}, form);
      EXPECT_FALSE(cut.unpack(read));
      EXPECT_LE(cut.size(), length);
      EXPECT_EQ(cut.version(), 0);
    }
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
      Bytes damaged = block;
      damaged[random() % 40] = static_cast<unsigned char>(random());
      StoredBlock const view(damaged, form);
      EXPECT_LE(view.size(), damaged.size());
      EXPECT_LE(view.payloadSize(), damaged.size() * 8192);
      view.version();
      bool const isRead = view.unpack(read);
      // The array may still hold the result of an earlier round, so this also shows that a failed
      // unpack empties it.
      EXPECT_EQ(isRead, !read.empty());
    }
  }
}

TEST(BodyChunk, KeepsOneBlockOfEachKind) {
  Bytes const block = StoredBlock::pack(payload(100, false), BlockForm::ONE_CHUNK);
  int const size = static_cast<int>(block.size());
  BodyChunk chunk;
  bool isMulti = false;
  EXPECT_EQ(chunk.compressedBody(isMulti), nullptr);
  EXPECT_TRUE(isMulti);
  EXPECT_EQ(chunk.sizeOfCompressedBody(), 0u);
  EXPECT_FALSE(chunk.hasInvalidDataChunks());

  chunk.setCompressedBody(block.data(), size, false);
  BodyChunk const copy = chunk;
  // A negative size drops the block. The copy was made before and must still have one.
  chunk.setCompressedBody(block.data(), -1, true);
  EXPECT_EQ(chunk.compressedBody(isMulti), nullptr);
  ASSERT_NE(copy.compressedBody(isMulti), nullptr);
  EXPECT_FALSE(isMulti);
  EXPECT_EQ(copy.sizeOfCompressedBody(), block.size());
  EXPECT_EQ(copy.sizeOfUncompressedBody(), 100u);
  EXPECT_FALSE(copy.hasInvalidDataChunks());

  // The block has version 3. This is too new for UVs, but the block of the body info isn't checked.
  chunk.setCompressedBodyInfo(block.data(), 5, false);
  EXPECT_FALSE(chunk.hasInvalidDataChunks());
  chunk.setCompressedBodyUvs(block.data(), size, false);
  EXPECT_TRUE(chunk.hasInvalidDataChunks());
  EXPECT_EQ(BodyChunk::maxSupportedComprBodyInfoVersion(), 21);
}

TEST(BodyChunk, PacksBlocksOfDerivedClasses) {
  OpenBodyChunk const chunk;
  Bytes const raw = payload(CHUNK + 5, false);
  Bytes read;
  unsigned char *single = nullptr, *multi = nullptr;
  chunk.compressSingleChunk(single, raw);
  chunk.compressMultiChunk(multi, raw);
  EXPECT_EQ(BodyChunk::versionOfSingleChunk(single), 3);
  EXPECT_EQ(BodyChunk::versionOfMultiChunk(multi), 3);
  EXPECT_TRUE(chunk.decompressSingleChunk(single, read) && read == raw);
  EXPECT_TRUE(chunk.decompressMultiChunk(multi, read) && read == raw);
  EXPECT_EQ(chunk.sizeOfUncompressedChunk(nullptr, multi), raw.size());
  // With both blocks given, the size of the single one counts.
  EXPECT_EQ(chunk.sizeOfCompressedChunk(single, multi),
            StoredBlock::pack(raw, BlockForm::ONE_CHUNK).size());
  chunk.deleteChunk(single);
  chunk.compressMultiChunk(multi, {});
  EXPECT_TRUE(!single && !multi);
  EXPECT_EQ(BodyChunk::versionOfMultiChunk(nullptr), 0);
}

TEST(WireSetChunk, KeepsPayloadsThatDontGetSmaller) {
  OpenWireSetChunk const chunk;
  EXPECT_EQ(chunk.sizeOfCompressedWireSet(), 13u);
  for (std::size_t size = 1; size < 400; ++size) {
    Bytes const raw = payload(size, true);
    Bytes read;
    // The chunk is const, yet this call replaces the block it keeps. After the loop it holds the
    // payload of 399 bytes.
    chunk.compressWireSet(raw);
    chunk.decompressWireSet(read);
    ASSERT_EQ(read, raw);
  }
  EXPECT_FALSE(chunk.hasInvalidDataChunks());
  EXPECT_EQ(WireSetChunk::versionOfChunk(chunk.compressedWireSet()), 3);
  chunk.deleteComprWireSet();
  EXPECT_EQ(chunk.compressedWireSet(), nullptr);
}

}  // namespace
}  // namespace pxg::geometry
