/*
 * Packs texts and noise with every method, unpacks them again, and checks the exact bytes of the
 * headers, the refusal of unusable arguments and the handling of damaged blocks. Both directions
 * get their output memory from a callback: packed() and unpacked() pass resize(), which makes a
 * vector as large as requested. uncompress() receives a pointer without a length, so the tests of
 * damaged blocks call blockSizes() on the bytes at hand before they unpack, or know the size
 * beforehand. There the callback may also hand out fixed memory, whatever size is requested.
 */
#include "shapekernel/serialization/block_compressor.h"

#include <gtest/gtest.h>

#include "tests/serialization/containers.h"

using namespace pxg::geometry::compression;

namespace {

using Bytes = std::vector<unsigned char>;

/// An allocator that resizes a vector, as the callers in the library do.
void* resize(void* vector, unsigned long long size) {
  auto& bytes = *static_cast<Bytes*>(vector);
  bytes.resize(size);
  return bytes.data();
}

// With the default chunk size of 2 GB, each text here is a single chunk.
Bytes packed(int method, std::string const& raw, unsigned long long chunkSize = 0x80000000) {
  Bytes block;
  void* const result =
      compress(method, &block, resize, raw.data(), raw.size(), nullptr, nullptr, chunkSize);
  EXPECT_EQ(result, block.data());
  return block;
}

std::string unpacked(Bytes const& block) {
  Bytes raw;
  void* const result = uncompress(&raw, resize, block.data());
  // Compares pointers instead of testing for null, because the data pointer of an empty vector may
  // itself be null.
  EXPECT_EQ(result, raw.data());
  return {raw.begin(), raw.end()};
}

Bytes firstBytes(Bytes const& block, std::size_t count) {
  return {block.begin(), block.begin() + static_cast<std::ptrdiff_t>(count)};
}

}  // namespace

TEST(BlockCompressor, GivesBackWhatItPacked) {
  std::string const halfNoise = someText(50000) + randomBytes(50000) + someText(50000);
  Bytes scratch;
  for (int method = STORED; method <= LZMA; ++method) {
    // 64-bit elements give the state the alignment of 8 bytes. Methods that need no state get an
    // empty vector and pass null below.
    std::vector<std::uint64_t> state(sizeofLZ4StateMemory(method) / 8);
    for (std::string const& raw : {std::string(), std::string("a"), someText(1000), someText(65535),
                                   someText(65536), halfNoise, randomBytes(70000)}) {
      // The smallest size cuts the longest text, 150000 bytes, into 30 chunks, just within the
      // limit of 32.
      for (unsigned long long chunkSize : {5000ull, 50000ull, 65536ull, 0x80000000ull}) {
        Bytes const block = packed(method, raw, chunkSize);
        EXPECT_EQ(unpacked(block), raw);
        Bytes reusing;
        // The scratch memory and the state still hold what earlier calls left there, which must
        // not change a byte of the block.
        ASSERT_TRUE(compress(method, &reusing, resize, raw.data(), raw.size(), &scratch,
                             state.empty() ? nullptr : state.data(), chunkSize));
        EXPECT_EQ(reusing, block);

        // The counters start at different nonzero values to show that compressionRate() adds to
        // them rather than overwriting them.
        unsigned long long compressed = 1, uncompressed = 2;
        double const rate = compressionRate(block.data(), compressed, uncompressed);
        EXPECT_EQ(compressed, 1 + block.size());
        EXPECT_EQ(uncompressed, 2 + raw.size());
        EXPECT_TRUE(raw.empty() ? std::isnan(rate) : rate > 0 && rate < 1.01);
        EXPECT_LT(block.size(), raw.size() + 400);
        if (method != STORED && raw == someText(65536)) {
          EXPECT_LT(block.size(), raw.size() / 2);
        }
      }
    }
  }
}

TEST(BlockCompressor, BlocksBeginWithTheirLayout) {
  EXPECT_EQ(packed(LZMA, ""), (Bytes{0, 0, 0}));
  std::string const noise = randomBytes(70000);
  for (int method = STORED; method <= LZMA; ++method) {
    Bytes const narrow = packed(method, noise.substr(0, 1000), 1);
    // Noise does not shrink, so it is stored whatever the method. The size follows the first byte,
    // low byte first: 1000 is 0x03E8. The chunk size of 1 has no effect, as texts below 65536
    // bytes are not divided.
    EXPECT_EQ(firstBytes(narrow, 3), (Bytes{0x00, 0xE8, 0x03}));
    EXPECT_EQ(narrow.size(), 1003u);
    Bytes const wide = packed(method, noise);
    EXPECT_EQ(firstBytes(wide, 5), (Bytes{0x01, 0x70, 0x11, 0x01, 0x00}));
    EXPECT_EQ(wide.size(), 70005u);
  }
  // Bit 0 of the first byte tells whether sizes take four bytes instead of two, and bits 1 and 2
  // tell the method. LZMA therefore gives 0x06 for 65535 bytes and 0x07 for 65536.
  EXPECT_EQ(packed(LZ4, someText(1000))[0], 0x02);
  EXPECT_EQ(packed(LZ4_HIGH, someText(1000))[0], 0x04);
  EXPECT_EQ(packed(LZMA, someText(1000))[0], 0x06);
  EXPECT_EQ(packed(LZMA, someText(65535), 1)[0], 0x06);
  EXPECT_EQ(packed(LZMA, someText(65536))[0], 0x07);

  // Each compressed chunk begins with 5 bytes of LZMA properties. A chunk that is stored
  // uncompressed ends with 5 zero bytes instead.
  Bytes const mixed = packed(LZMA, noise + someText(140000), 70000);
  // The bits from 3 upward hold the number of chunks minus 1: 0x17 >> 3 is 2, for 210000 / 70000 =
  // 3 chunks. The header takes 1 + 6 * 4 = 25 bytes, after which the first chunk begins.
  EXPECT_EQ(firstBytes(mixed, 9), (Bytes{0x17, 0x70, 0x11, 0x01, 0x00, 0x70, 0x11, 0x01, 0x00}));
  EXPECT_EQ(std::string(&mixed[25], &mixed[25 + 70000]), noise);
  EXPECT_EQ(Bytes(&mixed[25 + 70005], &mixed[25 + 70010]), (Bytes{0xDB, 0, 0x10, 0, 0}));
}

TEST(BlockCompressor, RefusesWhatItCannotPack) {
  std::string const raw = someText(100000);
  Bytes block{1, 2, 3};
  auto const result = [&](int method, void const* source, unsigned long long size,
                          unsigned long long chunkSize) {
    return compress(method, &block, resize, source, size, nullptr, nullptr, chunkSize);
  };
  EXPECT_FALSE(result(4, raw.data(), raw.size(), 100000));
  EXPECT_FALSE(result(-1, raw.data(), raw.size(), 100000));
  EXPECT_FALSE(result(LZ4, nullptr, raw.size(), 100000));
  EXPECT_FALSE(result(LZ4, raw.data(), raw.size(), 3124)) << "33 chunks";
  EXPECT_FALSE(result(LZ4, raw.data(), raw.size(), 0));
  // The source holds far fewer bytes than claimed, so the call must refuse the size before it
  // reads any of them.
  EXPECT_FALSE(result(STORED, raw.data(), 1ull << 32, 1ull << 40)) << "a chunk of 4 GB";
  // A chunk size of 0 is no obstacle for 10 bytes, so only the null argument can be the reason for
  // the refusal.
  EXPECT_FALSE(compress(LZ4, nullptr, resize, raw.data(), 10, nullptr, nullptr, 0));
  EXPECT_FALSE(compress(LZ4, &block, nullptr, raw.data(), 10, nullptr, nullptr, 0));
  EXPECT_EQ(block, (Bytes{1, 2, 3})) << "the allocator was called";
  EXPECT_TRUE(result(LZ4, raw.data(), raw.size(), 3125));
  // 100000 / 3125 gives 32 chunks, the most that five bits can hold: 0xFB >> 3 is 31.
  EXPECT_EQ(block[0], 0xFB);

  EXPECT_FALSE(uncompress(nullptr, resize, block.data()));
  EXPECT_FALSE(uncompress(&block, nullptr, block.data()));
  EXPECT_FALSE(uncompress(&block, resize, nullptr));
  unsigned long long compressed = 1, uncompressed = 2;
  EXPECT_EQ(compressionRate(nullptr, compressed, uncompressed), -1.0);
  EXPECT_EQ(compressed + uncompressed, 3u);
  EXPECT_EQ(sizeofLZ4StateMemory(STORED), 0u);
  EXPECT_EQ(sizeofLZ4StateMemory(LZ4), 16416u);
  EXPECT_EQ(sizeofLZ4StateMemory(LZ4_HIGH), 262200u);
  EXPECT_EQ(sizeofLZ4StateMemory(LZMA), 0u);
}

TEST(DamagedBlock, UnpacksSafelyOnceItsSizesAreChecked) {
  std::string const small = someText(700), large = someText(70000);
  for (int method = STORED; method <= LZMA; ++method) {
    for (auto const& [raw, chunkSize] : {std::pair(small, 0ull), std::pair(large, 40000ull)}) {
      Bytes const block = packed(method, raw, chunkSize);
      // Tries every length up to 100 and then doubles it, but stays below the full size, so each
      // of these blocks is incomplete.
      for (std::size_t size = 0; size < block.size(); size = size < 100 ? size + 1 : size * 2) {
        EXPECT_FALSE(blockSizes(std::span(block).first(size))) << size;
      }
      for (std::size_t at = 0; at < std::min<std::size_t>(block.size(), 300); ++at) {
        for (int flip : {1, 2, 4, 8, 16, 32, 64, 128, 255}) {
          // Reads the block like a caller that expects a certain size and has memory for only that
          // many bytes.
          Bytes damaged = block;
          damaged[at] = static_cast<unsigned char>(damaged[at] ^ flip);
          auto const sizes = blockSizes(damaged);
          if (!sizes || sizes->raw != raw.size()) continue;
          Bytes memory(raw.size());
          auto const fixed = [](void* chunk, unsigned long long) { return chunk; };
          // Nothing is expected of the result, because a changed byte in stored text just gives
          // another text of the same size.
          uncompress(memory.data(), fixed, damaged.data());
        }
      }
    }
  }
}

TEST(DamagedBlock, IsNotReportedAsUnpacked) {
  for (int method : {LZ4, LZMA}) {
    Bytes block = packed(method, someText(1000));
    // The size begins at byte 1 with its low byte: 0xE8 ^ 0x0F is 0xE7, and 0x03E7 is 999.
    block[1] ^= 0x0F;  // claims 999 bytes instead of 1000
    Bytes memory(1001);
    auto const fixed = [](void* chunk, unsigned long long) { return chunk; };
    EXPECT_FALSE(uncompress(memory.data(), fixed, block.data()));
    EXPECT_FALSE(uncompress(&memory, resize, block.data()));
    // The vector had 1001 bytes before, so the failed call must have resized it to nothing rather
    // than left a partial text.
    EXPECT_TRUE(memory.empty());
  }
}
