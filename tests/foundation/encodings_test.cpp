// Tests Base64 texts and half-precision numbers.

#include <gtest/gtest.h>

#include <cmath>

#include "shapekernel/foundation/base64.h"
#include "shapekernel/foundation/half.h"

using namespace pxg::geometry;
using half_float::half;

namespace {

std::vector<unsigned char> bytes(std::string const& text) { return {text.begin(), text.end()}; }

}  // namespace

TEST(Base64, EncodesAndDecodes) {
  // The cases cover two, one and no '=' at the end. The last one consists of the values 62, 63,
  // 62, 63 and so needs both '+' and '/'.
  std::pair<char const*, char const*> const cases[] = {
      {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\xBF", "+/+/"},
  };
  for (auto const& [plain, encoded] : cases) {
    std::string text;
    EXPECT_TRUE(base64::encode(text, bytes(plain)));
    EXPECT_EQ(text, encoded);
    EXPECT_EQ(base64::numEncodedBytes(std::string(plain).size()), text.size());
    std::vector<unsigned char> back;
    EXPECT_TRUE(base64::decode(back, encoded));
    EXPECT_EQ(back, bytes(plain)) << encoded;
  }
}

TEST(Base64, RefusesWhatIsNoText) {
  std::vector<unsigned char> back;
  // The length of "Zm9v=" is no multiple of four. "====" would remove four of three decoded bytes,
  // and "Z=======" seven of six.
  for (char const* wrong : {"Zm9v=", "Zm9#", "Zm=v", "Zm9\xC3", "====", "Z======="}) {
    EXPECT_FALSE(base64::decode(back, wrong)) << wrong;
  }
  // Each '=' at the end removes one decoded byte.
  EXPECT_TRUE(base64::decode(back, "Z==="));
  EXPECT_EQ(back, bytes(""));
  // Eight characters stand for six bytes, and the four '=' leave two.
  EXPECT_TRUE(base64::decode(back, "Zm9v===="));
  EXPECT_EQ(back, bytes("fo"));

  unsigned char two[2];
  unsigned long long length = 2;
  // The length passed in is the room at the target. Three bytes don't fit into two.
  EXPECT_FALSE(base64::decode(two, length, "Zm9v", 4));
  char three[3];
  EXPECT_FALSE(base64::encode(three, 3, two, 1));
}

TEST(Half, DropsTheBitsThatDoNotFit) {
  for (int bits = 0; bits < 0x7C00; ++bits) {
    float const value = half::fromBits(static_cast<std::uint16_t>(bits));
    // Below 0x400 the numbers are multiples of 2^-24. From there on, bits / 0x400 is the exponent:
    // 0x3C00 gives 15 and a remainder of 0, so the value is 0x400 * 2^-10 = 1.
    float const expected = bits < 0x400
                               ? std::ldexp(float(bits), -24)
                               : std::ldexp(float(0x400 + bits % 0x400), bits / 0x400 - 25);
    ASSERT_EQ(value, expected);
    ASSERT_EQ(half(value).bits(), bits);
    ASSERT_EQ(half(-value).bits(), 0x8000 + bits);
    // All floats from this half-precision number up to the next one are converted to this number.
    float const next = bits == 0x7BFF ? 65536 : float(half::fromBits(std::uint16_t(bits + 1)));
    ASSERT_EQ(half(std::nextafter(next, 0.f)).bits(), bits);
  }
  EXPECT_EQ(half(65536).bits(), 0x7C00);
  EXPECT_EQ(half(-HUGE_VALF).bits(), 0xFC00);
  EXPECT_EQ(float(half(-HUGE_VALF)), -HUGE_VALF);
  EXPECT_TRUE(std::isnan(float(half(std::nanf("")))));

  half h(1);
  h += 0.5f;
  // The old value 1.5 is returned and h becomes 2.5, which the next line takes back.
  EXPECT_EQ(h++, 1.5f);
  EXPECT_EQ(--h, 1.5f);
}
