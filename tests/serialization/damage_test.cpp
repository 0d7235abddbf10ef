// Damaged containers: the reader must report an error or return exactly what was stored.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/foundation/unaligned.h"
#include "tests/serialization/containers.h"

namespace {

// Covers the bytes from `first` up to but not including `end`, and overwrites the four bytes at
// `end`, which must exist.
void putChecksum(std::string& bytes, std::size_t first, std::size_t end) {
  storeUnaligned(bytes.data() + end, crc32(0, bytes.data() + first, end - first));
}

// Holds a container with a raw chunk and a compressed one that depends on it, so that damage can
// hit both ways of storing. The writer's size between the two is the position of the second
// header.
struct Fixture {
  std::string const first = someText(300), second = someText(400);
  std::size_t secondHeader;
  std::string bytes;

  Fixture() {
    OutputBuffer out;
    store(out, TEXT, A, first);
    secondHeader = out.size();
    store(out, NOTE, B, second, true, {A});
    bytes = out.data();
  }

  /// Reads both chunks of damaged bytes. Each must either be refused or have its original text.
  void expectSound(std::string const& damaged, std::string const& what) const {
    InputBuffer in(damaged);
    // No chunk has this id, so the search has to walk over all headers it can reach. The result
    // doesn't matter, only that the walk copes with damage.
    in.dependenciesOfChunk(TEXT);
    // A refused chunk is replaced by the expected text and passes, so this fails only when a wrong
    // text is returned as if it were right.
    EXPECT_EQ(restore(in, TEXT).value_or(first), first) << what;
    EXPECT_EQ(restore(in, NOTE).value_or(second), second) << what;
  }
};

}  // namespace

TEST(DamagedContainer, IsDetectedByItsChecksum) {
  Fixture const stored;
  for (std::size_t bit = 0; bit < stored.bytes.size() * 8; ++bit) {
    std::string damaged = stored.bytes;
    // Bit 10, for example, is bit 2 of byte 1.
    damaged[bit / 8] = static_cast<char>(damaged[bit / 8] ^ 1 << bit % 8);
    ASSERT_FALSE(InputBuffer(damaged).isValid()) << bit;
  }
  for (std::size_t size = 0; size < stored.bytes.size(); ++size) {
    ASSERT_FALSE(InputBuffer(stored.bytes.substr(0, size)).isValid()) << size;
  }
}

TEST(DamagedContainer, IsReadSafelyEvenWhenItsChecksumsAreRight) {
  Fixture const stored;
  std::size_t const end = stored.bytes.size() - 4;
  // The second header is 20 bytes longer because of its one dependency.
  std::size_t const secondData = stored.secondHeader + CHUNK_HEADER_SIZE + 20;
  for (std::size_t at = 0; at < end; ++at) {
    for (int flip : {1, 2, 4, 8, 16, 32, 64, 128, 255}) {
      std::string damaged = stored.bytes;
      damaged[at] = static_cast<char>(damaged[at] ^ flip);
      // The checksum of the whole container comes last because it covers the other three. A flip
      // that hits one of these checksums is simply undone.
      putChecksum(damaged, 0, FILE_HEADER_SIZE - 4);
      putChecksum(damaged, FILE_HEADER_SIZE, FILE_HEADER_SIZE + CHUNK_HEADER_SIZE - 4);
      putChecksum(damaged, stored.secondHeader, secondData - 4);
      putChecksum(damaged, 0, end);
      stored.expectSound(damaged, std::to_string(at) + " ^ " + std::to_string(flip));
      // The reader accepts any title in the first 80 bytes, but no change in the 24 bytes between
      // the title and the header's checksum.
      bool const isTitle = at < 80, isFormat = at >= 80 && at < FILE_HEADER_SIZE - 4;
      if (isTitle || isFormat) {
        EXPECT_EQ(InputBuffer(damaged).isValid(), isTitle) << at;
      }
    }
  }
  for (std::size_t size = 0; size < end; ++size) {
    // Keeps `size` bytes of content and four more as room for the new checksum.
    std::string cut = stored.bytes.substr(0, size + 4);
    putChecksum(cut, 0, size);
    stored.expectSound(cut, std::to_string(size));
    InputBuffer in(cut);
    // The first chunk ends where the second header starts, so it can be read exactly when the cut
    // lies there or later.
    EXPECT_EQ(restore(in, TEXT).has_value(), size >= stored.secondHeader) << size;
  }
}

TEST(DamagedContainer, WithImpossibleChunkPositionsIsInvalid) {
  Fixture const stored;
  struct Lie {
    std::size_t field;
    unsigned long long value;
  };
  // Offsets within a chunk header. The value written at the last one is eight bytes wide, so it
  // fills both the checksum of the payload at 61 and the number of dependencies at 65.
  constexpr std::size_t DATA_START = 44, DATA_END = 52, DEPENDENCIES = 61;
  // The data would start inside its own header, end before it starts, or run into the final
  // checksum or far past the end.
  for (Lie const lie :
       {Lie{DATA_START, FILE_HEADER_SIZE}, Lie{DATA_START, ~0ull}, Lie{DATA_END, FILE_HEADER_SIZE},
        Lie{DATA_END, stored.bytes.size()}, Lie{DATA_END, ~0ull}, Lie{DEPENDENCIES, ~0ull}}) {
    std::string damaged = stored.bytes;
    storeUnaligned(damaged.data() + FILE_HEADER_SIZE + lie.field, lie.value);
    putChecksum(damaged, FILE_HEADER_SIZE, FILE_HEADER_SIZE + CHUNK_HEADER_SIZE - 4);
    putChecksum(damaged, 0, damaged.size() - 4);
    InputBuffer in(damaged);
    // Opening checks only the file header and the overall checksum. The false position is noticed
    // when a search reaches the chunk header, and the reader is invalid from then on.
    EXPECT_TRUE(in.isValid());
    EXPECT_TRUE(in.firstChunkOfType(NOTE).isNull());
    EXPECT_FALSE(in.isValid());
    EXPECT_FALSE(in.openChunk(TEXT, A));
  }
}

TEST(MissingContainer, GivesAnInvalidReader) {
  std::string const empty = testing::TempDir() + "empty_container";
  // The temporary stream creates the file and closes it at the end of the statement.
  std::ofstream{empty};
  for (std::string const& path : {std::string("/no/such/file"), testing::TempDir(), empty}) {
    InputBuffer in(path.c_str());
    EXPECT_FALSE(in.isValid()) << path;
    EXPECT_TRUE(in.firstChunkOfType(TEXT).isNull());
    EXPECT_FALSE(in.openChunk(TEXT, {}));
    EXPECT_FALSE(in.closeChunk(0));
  }
  std::filesystem::remove(empty);
}
