/*
 * Checks the packed form of a chunk payload by walking its bytes, then the cases in which packing
 * or unpacking must be refused. Packed bytes begin with a four-byte count of blocks, and each
 * block has a 13-byte head before its data. Compressing returns false when it doesn't pay off, and
 * the container then stores the payload raw, so both outcomes are tested.
 */
#include "shapekernel/serialization/chunk_payload.h"

#include <gtest/gtest.h>

#include "shapekernel/foundation/unaligned.h"
#include "tests/serialization/containers.h"

namespace {

using Bytes = std::vector<unsigned char>;

constexpr std::size_t BLOCK = 0x80000;

Bytes bytesOf(std::string const& text) { return {text.begin(), text.end()}; }

}  // namespace

TEST(ChunkPayload, IsPackedInBlocksThatEachBeginWithTheirSizes) {
  for (Bytes const& payload : {bytesOf(someText(100)), Bytes(1200000), bytesOf(someText(700000))}) {
    ByteArray out, back;
    ASSERT_TRUE(compressChunkPayload(out, payload));
    ASSERT_TRUE(uncompressChunkPayload(back, out));
    EXPECT_EQ(Bytes(back.begin(), back.end()), payload);
    Bytes const packed(out.begin(), out.end());

    // For 1200000 bytes this gives 1200000 / 524288 + 1 = 3 blocks, the last with the remaining
    // 151424 bytes.
    std::size_t const count = payload.size() / BLOCK + 1;
    EXPECT_EQ(loadUnaligned<unsigned int>(packed.data()), count);
    std::size_t at = 4;
    for (std::size_t i = 0; i < count; ++i) {
      EXPECT_EQ(Bytes(&packed[at], &packed[at + 5]), (Bytes{0xDB, 0, 0x10, 0, 0}));
      EXPECT_EQ(loadUnaligned<unsigned int>(&packed[at + 5]),
                i + 1 < count ? BLOCK : payload.size() % BLOCK);
      at += 13 + loadUnaligned<unsigned int>(&packed[at + 9]);
    }
    EXPECT_EQ(at, packed.size());
  }
}

TEST(ChunkPayload, StaysRawWhenABlockDoesNotGetSmaller) {
  ByteArray packed;
  for (std::size_t size : {std::size_t(0), std::size_t(1), BLOCK, BLOCK + 1, 2 * BLOCK}) {
    EXPECT_FALSE(compressChunkPayload(packed, Bytes(size))) << size;
  }
  // One byte less than three blocks keeps the last block from being empty, so the noise in the
  // middle block alone causes the refusal.
  Bytes oneBadBlock(3 * BLOCK - 1);
  std::string const noise = randomBytes(BLOCK);
  std::copy(noise.begin(), noise.end(), oneBadBlock.begin() + BLOCK);
  EXPECT_FALSE(compressChunkPayload(packed, oneBadBlock));

  // Compression is requested here, yet exactly three bytes follow the chunk header, and the reader
  // gets them unchanged.
  OutputBuffer out;
  ASSERT_TRUE(out.openChunk(TEXT, A, {}));
  out.streamBuffer() << "xyz";
  ASSERT_TRUE(out.closeChunk(0, true));
  EXPECT_EQ(out.size(), FILE_HEADER_SIZE + CHUNK_HEADER_SIZE + 3);
  InputBuffer in(out);
  ASSERT_TRUE(in.openChunk(TEXT, A));
  EXPECT_EQ(in.streamBuffer().get(), 'x');
}

TEST(ChunkPayload, IsRefusedWhenItsSizesCannotBeTrue) {
  Bytes const payload(BLOCK + 1000, 'x');
  ByteArray out, back;
  ASSERT_TRUE(compressChunkPayload(out, payload));
  Bytes const packed(out.begin(), out.end());
  unsigned int const firstPacked = loadUnaligned<unsigned int>(&packed[13]);
  struct Lie {
    std::size_t at;
    unsigned int value;
  };
  // Offset 0 holds the count, 9 the size of the first block and 13 its packed size. The true count
  // is 2.
  for (Lie const lie :
       {Lie{0, 3}, Lie{0, ~0u}, Lie{9, BLOCK + 1}, Lie{9, BLOCK - 1}, Lie{9, ~0u}, Lie{13, 0},
        Lie{13, firstPacked - 1}, Lie{13, firstPacked + 1}, Lie{13, ~0u}, Lie{4, ~0u}}) {
    Bytes damaged = packed;
    storeUnaligned(&damaged[lie.at], lie.value);
    EXPECT_FALSE(uncompressChunkPayload(back, damaged)) << lie.at << ": " << lie.value;
    EXPECT_EQ(back.size(), 0u);
  }
  for (std::size_t size = 0; size < packed.size(); ++size) {
    EXPECT_FALSE(uncompressChunkPayload(back, std::span(packed).first(size))) << size;
  }
}
