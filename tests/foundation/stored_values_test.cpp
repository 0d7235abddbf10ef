// Tests the bytes and checksums of stored values. Existing files depend on them.

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <sstream>
#include <string>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/uuid.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/foundation/zyl_string.h"

using namespace pxg::geometry;

namespace {

unsigned int checksum(std::string const& bytes, unsigned int start = 0) {
  return crc32(start, bytes.data(), bytes.size());
}

/// Computes the checksum by its definition: bit by bit, with each byte taken as a signed number.
unsigned int plainChecksum(std::string const& bytes) {
  unsigned int r = 0xFFFFFFFF;
  for (char c : bytes) {
    r ^= static_cast<unsigned int>(static_cast<int>(static_cast<signed char>(c)));
    for (int i = 0; i < 8; ++i) r = r & 1 ? r >> 1 ^ 0xEDB88320 : r >> 1;
  }
  return ~r;
}

template <typename T>
std::string stored(T const& value) {
  std::ostringstream out;
  unsigned int crc = 0;
  EXPECT_TRUE(value.serialize(crc, out));
  EXPECT_EQ(crc, checksum(out.str()));
  return out.str();
}

template <typename T>
bool restore(T& value, std::string const& bytes) {
  std::istringstream in(bytes);
  unsigned int crc = 0;
  return value.deserialize(crc, in);
}

}  // namespace

TEST(Checksum, TakesBytesAsSignedNumbers) {
  EXPECT_EQ(checksum("123456789"), 0xCBF43926);
  EXPECT_EQ(checksum("\xFF"), 0xFFFFFFFF);
  EXPECT_EQ(checksum("\x80"), 0x3F459352u);
  EXPECT_EQ(checksum(std::string("\x80\0", 2)), 0x57589AC6u);
  EXPECT_EQ(checksum("", 17), 17u);
}

TEST(Checksum, EqualsItsDefinitionAtEveryLengthAndChains) {
  std::string bytes;
  unsigned int random = 1;
  for (int n = 0; n < 300; ++n) {
    EXPECT_EQ(checksum(bytes), plainChecksum(bytes)) << n;
    EXPECT_EQ(checksum(bytes.substr(n / 3), checksum(bytes.substr(0, n / 3))), checksum(bytes));
    random = random * 1664525 + 1013904223;
    bytes += static_cast<char>(random >> 24);
  }
}

TEST(ValueStream, ReadsAndWritesTheBytesOfValuesAndArrays) {
  std::stringstream stream;
  unsigned int written = 0, read = 0, values[] = {0x04030201, 0x08070605};
  writeWithCrc(written, stream, values[0]);
  writeWithCrc(written, stream, std::span(values));
  EXPECT_EQ(stream.str(), "\1\2\3\4\1\2\3\4\5\6\7\b");
  EXPECT_EQ(written, checksum(stream.str()));

  // The stream has only two bytes. The other two bytes of the value stay as they were, and all four
  // enter the checksum.
  stream.str("\x0A\x0B");
  readWithCrc(read, stream, values[1]);
  EXPECT_EQ(values[1], 0x08070B0Au);
  EXPECT_EQ(read, checksum("\x0A\x0B\7\b"));
  EXPECT_TRUE(stream.fail());
}

TEST(Identifier, ReadsTheUsualTextForms) {
  VrnUuid const id("{38D272AE-CC01-463B-A544-749D1BF6D021}");
  EXPECT_EQ(id.bytes()[0], 0x38);
  EXPECT_EQ(id.bytes()[15], 0x21);
  for (char const* same :
       {"38D272AE-CC01-463B-A544-749D1BF6D021", "38d272aecc01463ba544749d1bf6d021",
        "{38D272AECC01463BA544749D1BF6D021}"}) {
    EXPECT_EQ(VrnUuid(same), id) << same;
  }
  for (char const* wrong :
       {"", "{", "{}", "{38D272AE-CC01-463B-A544-749D1BF6D021",
        "38D272AE-CC01-463B-A544-749D1BF6D021}", "38D272AE-CC01463BA544749D1BF6D021",
        "38D272AECC01-463B-A544-749D1BF6D021", "38D272AE-CC01-463B-A544-749D1BF6D021 ",
        "38D272AE-CC01-463B-A544-749D1BF6D02G", "38D272AE-CC01-463B-A544-749D1BF6D0"}) {
    EXPECT_TRUE(VrnUuid(wrong).isNull()) << wrong;
  }
}

TEST(Identifier, IsOrderedByteByByte) {
  VrnUuid const ascending[] = {
      VrnUuid("00000000000000000000000000000100"), VrnUuid("00000000000000000001000000000000"),
      VrnUuid("01000000000000000000000000000000"), VrnUuid("01000000000000020000000000000001"),
      VrnUuid("01000000000000020000000000000100"), VrnUuid("7FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF"),
      VrnUuid("80000000000000000000000000000000")};
  for (VrnUuid const& a : ascending) {
    for (VrnUuid const& b : ascending) EXPECT_EQ(a <=> b, &a <=> &b);
  }
}

TEST(Identifier, IsDifferentInAForkedProcess) {
  VrnUuid::createRandom();
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  pid_t const child = fork();
  VrnUuid const id = VrnUuid::createRandom();
  if (child == 0) _exit(write(ends[1], &id, sizeof(id)) != sizeof(id));
  VrnUuid ofChild;
  EXPECT_EQ(read(ends[0], &ofChild, sizeof(ofChild)), static_cast<ssize_t>(sizeof(ofChild)));
  EXPECT_FALSE(ofChild.isNull());
  EXPECT_NE(ofChild, id);
  waitpid(child, nullptr, 0);
  for (int const end : ends) close(end);
}

TEST(Identifier, IsStoredAfterAVersionNumber) {
  VrnUuid const id = VrnUuid::createRandom();
  EXPECT_FALSE(id.isNull());
  std::string const bytes = stored(id);
  EXPECT_EQ(bytes.size(), 20u);
  VrnUuid back;
  EXPECT_TRUE(restore(back, bytes));
  EXPECT_EQ(back, id);
  EXPECT_FALSE(restore(back, "\1" + bytes.substr(1)));
  EXPECT_EQ(back, id);
  EXPECT_FALSE(restore(back, bytes.substr(0, 10)));
  EXPECT_EQ(ZYLString::get_id_from_uuid() % 256, 0u);
}

TEST(StoredString, KeepsItsBytesAndSurvivesDamage) {
  std::string const bytes = stored(ZYLString("ab"));
  EXPECT_EQ(bytes, std::string("\0\0\0\0\2\0\0\0\0\0\0\0ab", 14));
  ZYLString back;
  EXPECT_TRUE(restore(back, bytes));
  EXPECT_EQ(back, ZYLString("ab"));
  // Tries a stored length that is larger than any memory.
  EXPECT_FALSE(restore(back, std::string("\0\0\0\0", 4) + std::string(8, '\x7F') + "xyz"));
  EXPECT_EQ(back, ZYLString("xyz"));
}

TEST(StoredBitField, KeepsItsBitsAndSurvivesDamage) {
  BitField field(70);
  field.setRange(3, 66);
  std::string const bytes = stored(field);
  EXPECT_EQ(bytes.size(), 4u + 8 + 16);
  BitField back;
  EXPECT_TRUE(restore(back, bytes));
  EXPECT_EQ(back.size(), 70u);
  EXPECT_FALSE(back[2]);
  EXPECT_TRUE(back[3] && back[66]);

  // Version 0 stored the size in 32 bits.
  EXPECT_TRUE(restore(back, std::string("\0\0\0\0\2\0\0\0\2\0\0\0\0\0\0\0", 16)));
  EXPECT_EQ(back.size(), 2u);
  EXPECT_TRUE(back[1]);

  EXPECT_FALSE(restore(back, std::string("\1\0\0\0", 4) + std::string(8, '\xFF') + "12345678"));
  EXPECT_TRUE(back.empty());
  EXPECT_EQ(back.bitContainerSize(), 0u);
}
