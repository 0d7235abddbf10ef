/*
 * Tests the container from writer to reader, and the memory stream against the standard one. A
 * writer collects chunks one after the other, and a reader takes its content from a file, from
 * bytes or from the writer itself. Each chunk must be opened, streamed and closed before the next
 * one, on both sides. The caller computes the checksum of a chunk: the writer stores the number it
 * is given, and the reader compares it with the number given on closing.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/serialization/memory_stream.h"
#include "tests/serialization/containers.h"

namespace {

// Expects an even number of digits, since each pair becomes one byte: "C2" gives the byte 0xC2.
std::string fromHex(std::string const& hex) {
  std::string bytes;
  for (std::size_t i = 0; i < hex.size(); i += 2) {
    bytes += static_cast<char>(std::stoi(hex.substr(i, 2), nullptr, 16));
  }
  return bytes;
}

// The title is padded with spaces to 32 + 48 = 80 bytes. The 28 bytes after it end with the
// checksum of the header, which makes 108 bytes.
std::string const FILE_HEADER = "Trivakon ShapeKernel Binary Dump" + std::string(48, ' ') +
                                fromHex(
                                    "00000000"
                                    "38D272AECC01463BA544749D1BF6D021"
                                    "00000000"
                                    "96D25572");

// Owns a path in the temporary folder and deletes the file there when it goes out of scope, also
// when an assertion leaves the test early. The process id in the name keeps test processes that
// run at the same time apart.
class TemporaryFile {
 public:
  TemporaryFile() : m_path(testing::TempDir() + "container_" + std::to_string(getpid())) {}
  ~TemporaryFile() { std::filesystem::remove(m_path); }
  char const* path() const { return m_path.c_str(); }

 private:
  std::string m_path;
};

}  // namespace

TEST(Container, IsStoredInAFixedFormat) {
  OutputBuffer out;
  EXPECT_EQ(out.size(), FILE_HEADER_SIZE);
  // The dependencies are given unsorted and with a duplicate, but are stored as a sorted set: a
  // count of 2, then A and B.
  ASSERT_TRUE(out.openChunk(TEXT, VrnUuid("22222222222222222222222222222222"), {B, A, B}));
  out.streamBuffer() << "abc";
  ASSERT_TRUE(out.closeChunk(0x352441C2, false));
  // Numbers are stored with the lowest byte first. With two dependencies of 20 bytes each, the
  // chunk header takes 73 + 40 = 113 bytes, so the data starts at 108 + 113 = 221 = 0xDD and ends
  // three bytes later at 0xE0. The last four bytes are a checksum of everything before them.
  EXPECT_EQ(out.data(), FILE_HEADER + fromHex("00000000"
                                              "00000000"
                                              "11111111111111111111111111111111"
                                              "00000000"
                                              "22222222222222222222222222222222"
                                              "DD00000000000000"
                                              "E000000000000000"
                                              "00"
                                              "C2412435"
                                              "02000000"
                                              "00000000"
                                              "0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A0A"
                                              "00000000"
                                              "B0B0B0B0B0B0B0B0B0B0B0B0B0B0B0B0"
                                              "5B3DDEB9"
                                              "616263"
                                              "15C75A7B"));
}

TEST(Container, ReadsBackFromAFileFromItsBytesAndFromTheWriter) {
  OutputBuffer out;
  ASSERT_TRUE(store(out, TEXT, B, someText(1000), true, {A}));
  ASSERT_TRUE(store(out, TEXT, A, "second"));
  ASSERT_TRUE(store(out, NOTE, NOTE, ""));
  TemporaryFile file;
  ASSERT_TRUE(out.writeToFile(file.path()));
  EXPECT_FALSE(out.writeToFile("/no/such/folder/file"));

  // The order matters: constructing a reader from the writer empties the writer, so its bytes must
  // be copied out before that.
  InputBuffer fromFile(file.path()), fromBytes(out.data()), fromWriter(out);
  EXPECT_EQ(out.size(), 0u);
  for (InputBuffer* in : {&fromFile, &fromBytes, &fromWriter}) {
    ASSERT_TRUE(in->isValid());
    // The reader has not seen any chunk yet, so it finds B, which was stored before A.
    EXPECT_EQ(in->firstChunkOfType(TEXT), B);
    EXPECT_EQ(in->dependenciesOfChunk(B), std::set{A});
    EXPECT_FALSE(in->openChunk(NOTE, B)) << "has another type";
    EXPECT_EQ(restore(*in, TEXT), someText(1000));
    // To find this chunk, the reader has to pass the second text, so from here on it knows both
    // texts.
    EXPECT_EQ(restore(*in, NOTE), "");
    EXPECT_EQ(in->firstChunkOfType(TEXT), A) << "of the known ones, the smallest";
    EXPECT_EQ(restore(*in, TEXT), "second");
    EXPECT_EQ(restore(*in, TEXT, B), someText(1000)) << "again, backwards";

    EXPECT_TRUE(in->firstChunkOfType(B).isNull());
    EXPECT_TRUE(in->dependenciesOfChunk(TEXT).empty());
    EXPECT_FALSE(in->openChunk(TEXT, TEXT));
    EXPECT_TRUE(in->isValid()) << "although the searches passed the last chunk";
  }
}

TEST(Container, ChunksDoNotNest) {
  OutputBuffer out;
  EXPECT_FALSE(out.closeChunk(0, false));
  ASSERT_TRUE(out.openChunk(TEXT, A, {}));
  // This copy of the bytes shows two things: that the refused second opening changes nothing, and
  // what the header looks like before closing fills it in.
  std::string const open = out.data();
  EXPECT_FALSE(out.openChunk(TEXT, B, {}));
  EXPECT_EQ(out.data(), open);
  // The first 44 bytes would hold the type and id, and the next 16 the start and end of the data.
  EXPECT_EQ(open.substr(FILE_HEADER_SIZE, 60), std::string(44, '\0') + std::string(16, '\xFF'))
      << "a chunk that was never closed has no name and lies nowhere";
  EXPECT_TRUE(out.closeChunk(0, true));
  EXPECT_FALSE(out.closeChunk(0, true));
  EXPECT_EQ(out.size(), FILE_HEADER_SIZE + CHUNK_HEADER_SIZE);

  ASSERT_TRUE(store(out, NOTE, B, "next"));
  InputBuffer in(out);
  ASSERT_TRUE(in.openChunk(TEXT, A));
  EXPECT_FALSE(in.openChunk(NOTE, B));
  EXPECT_TRUE(in.firstChunkOfType(NOTE).isNull()) << "nothing is searched while a chunk is open";
  EXPECT_TRUE(in.dependenciesOfChunk(B).empty());
  EXPECT_TRUE(in.closeChunk(0));
  EXPECT_EQ(restore(in, NOTE), "next");
}

TEST(Container, AChunkClosesOnlyWhenReadToItsEndWithTheRightChecksum) {
  for (bool compress : {false, true}) {
    std::string const payload = someText(500);
    OutputBuffer out;
    ASSERT_TRUE(out.openChunk(TEXT, A, {}));
    out.streamBuffer() << payload;
    ASSERT_TRUE(out.closeChunk(7, compress));
    ASSERT_TRUE(store(out, TEXT, B, "next"));
    std::string const bytes = out.data();

    // The lengths lie around the true size of 500: nothing, one byte too few, all, one too many
    // and far too many.
    for (int read : {0, 499, 500, 501, 10000}) {
      InputBuffer in(bytes);
      ASSERT_TRUE(in.openChunk(TEXT, A));
      std::string got(static_cast<std::size_t>(read), '\0');
      in.streamBuffer().read(got.data(), read);
      // A refused close leaves the chunk open, so the right checksum can still close it in the
      // next line.
      EXPECT_FALSE(in.closeChunk(8));
      EXPECT_EQ(in.closeChunk(7), read == 500) << read;
      // The next chunk can be opened only after this one was closed, so a wrong read length blocks
      // it too.
      EXPECT_EQ(restore(in, TEXT, B).has_value(), read == 500) << read;
    }
  }
}

TEST(Container, AWriterCanContinueAfterItsContentWasRead) {
  OutputBuffer out;
  ASSERT_TRUE(store(out, TEXT, A, "first"));
  InputBuffer first(out);
  ASSERT_TRUE(store(out, TEXT, B, "second"));
  ASSERT_TRUE(out.openChunk(TEXT, A, {}));
  // Discards the second text as well as the chunk that is still open. The size becomes 0, not that
  // of a file header, but the writer can be used again at once.
  out.reset();
  EXPECT_EQ(out.size(), 0u);
  ASSERT_TRUE(store(out, TEXT, B, "third"));
  InputBuffer third(out.data());
  // The first reader is used only now, to show that its content doesn't depend on what the writer
  // did later.
  EXPECT_EQ(restore(first, TEXT), "first");
  EXPECT_EQ(restore(third, TEXT), "third");
}

TEST(MemoryStream, BehavesLikeTheStandardOne) {
  std::stringstream standard;
  MemoryStream ours;
  std::mt19937 random(1);
  for (int step = 0; step < 2000; ++step) {
    std::string const bytes = randomBytes(random() % 20);
    auto const position = static_cast<std::streamoff>(random() % 300);
    // The action is drawn once, when the lambda is created, so both streams perform the same step
    // with the same bytes and position.
    auto const act = [&, action = random() % 10](std::iostream& stream) {
      std::string got(bytes.size(), '\0');
      // Without this, an error in an earlier step would make all later operations fail, and the
      // comparison would stop testing anything.
      stream.clear();
      switch (action) {
        case 0:
          stream.seekp(position);
          break;
        case 1:
          stream.seekg(position);
          break;
        case 2:
          stream.seekg(-position, std::ios::end);
          break;
        case 3:
          stream.seekp(-3, std::ios::cur);
          break;
        case 4:
          stream.put('x');
          break;
        case 5:
          // At the end of the stream this appends the byte 0xFF, and the state tells it apart from
          // a stored 0xFF.
          got += static_cast<char>(stream.get());
          break;
        case 6:
          stream.read(got.data(), static_cast<std::streamsize>(got.size()));
          got += std::to_string(stream.gcount());
          break;
        case 7:
          stream.unget();
          break;
        case 8:
          stream.readsome(got.data(), static_cast<std::streamsize>(got.size()));
          break;
        default:
          stream.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
      }
      auto const state = stream.rdstate();
      // The state must be saved before this, and cleared because the positions are reported as -1
      // while the stream has failed.
      stream.clear();
      return std::tuple(got, state, std::streamoff(stream.tellg()), std::streamoff(stream.tellp()));
    };
    ASSERT_EQ(act(ours), act(standard)) << step;
  }
  auto const& bytes = ours.buffer().bytes();
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), standard.str());
}
