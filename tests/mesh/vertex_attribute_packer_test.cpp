/*
 * Encodes attributes into 64-bit words, decodes them again and compares the result either with
 * exact bit patterns or with error bounds that follow from the number of bits. A packer takes the
 * bits per attribute in the order position, normal, texture coordinate, tangent frame, and an
 * encoded word can only be read by a packer with the same layout. The random generators keep their
 * default seeds, so each run sees the same normals. The last test feeds extreme values and
 * arbitrary words through each pair of functions.
 */
#include "shapekernel/mesh/vertex_attribute_packer.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

using namespace pxg::geometry;

namespace {

using Word = VertexAttributePacker::Word;

constexpr float INF = std::numeric_limits<float>::infinity();
constexpr float NOT_A_NUMBER = std::numeric_limits<float>::quiet_NaN();

/// Returns a packer with the same number of bits for every attribute.
VertexAttributePacker packerOf(unsigned int bits) { return {bits, bits, bits, bits}; }

// Sends a normal through one encoding and decoding with the same packer, so that callers can
// measure the loss directly.
Vec3<float> passed(VertexAttributePacker const& packer, Vec3<float> const& normal) {
  Word word = 0;
  packer.encodeNormal(word, normal);
  Vec3<float> result;
  packer.decodeNormal(result, word);
  return result;
}

Vec3<float> randomNormal(std::minstd_rand& random) {
  std::uniform_real_distribution<float> coordinate(-1, 1);
  Vec3<float> n;
  // Rejects points outside the unit ball, which would favour the directions of the cube's corners,
  // and points shorter than 0.1, whose direction would be less exact after the division by their
  // length.
  while (n.squaredLength() < 0.01f || n.squaredLength() > 1) {
    n = {coordinate(random), coordinate(random), coordinate(random)};
  }
  return n.normalized(0);
}

}  // namespace

TEST(VertexAttributePacker, NormalsHaveFixedBitPatterns) {
  VertexAttributePacker const packer(63, 32, 32, 48);
  struct Case {
    Vec3<float> normal;
    Word u, v;
  };
  // The largest value in use is 65534 and not 65535, because an even number of steps puts 0
  // exactly on a grid point: 65534 / 2 = 32767. With 65535 steps the axes could not be restored
  // exactly.
  for (auto const& [normal, u, v] : {Case{{0, 0, 1}, 32767, 32767},
                                     {{0, 0, -1}, 65534, 65534},
                                     {{1, 0, 0}, 65534, 32767},
                                     {{-1, 0, 0}, 0, 32767},
                                     {{0, 1, 0}, 32767, 65534}}) {
    Word word = 0;
    packer.encodeNormal(word, normal);
    // The first component takes the low 16 bits and the second the high 16 bits, half of the 32
    // bits for normals each.
    EXPECT_EQ(word, u + 65536 * v) << normal;
    EXPECT_EQ(passed(packer, normal), normal);
  }
}

TEST(VertexAttributePacker, NormalsAreAsPreciseAsTheirNumberOfBitsAllows) {
  std::minstd_rand random;
  // Each component gets half of the bits. With 32 bits the tolerance is 6.4 * 2^-15, about 0.0002;
  // with 64 bits that term falls to 3e-9 and the float term decides.
  for (unsigned int bits = 8; bits <= 64; bits += 2) {
    VertexAttributePacker const packer = packerOf(bits);
    // Allows an error of one and a half grid steps along x and y. They are widest in the middle of
    // a face of the octahedron. The last term is the precision of floats.
    double const tolerance = 6.4 * std::pow(2.0, 1 - static_cast<int>(bits) / 2) + 3e-7;
    for (int i = 0; i < 1000; ++i) {
      Vec3<float> const n = randomNormal(random);
      ASSERT_LT((passed(packer, n) - n).length(), tolerance) << n << " with " << bits << " bits";
    }
    for (Vec3<float> const& axis : {Vec3<float>(1, 0, 0), {0, -1, 0}, {0, 0, 1}, {0, 0, -1}}) {
      EXPECT_EQ(passed(packer, axis), axis) << bits << " bits";
    }
  }
  // Voxel fields rely on an error below 0.02 degrees.
  VertexAttributePacker const packer(63, 32, 32, 48);
  for (int i = 0; i < 100000; ++i) {
    Vec3<float> const n = randomNormal(random);
    // For tiny angles the length of the cross product is more exact than the arc cosine of a dot
    // product near 1. The products are computed in double for the same reason.
    double const sine = Vec3<double>(passed(packer, n)).cross(Vec3<double>(n)).length();
    ASSERT_LT(std::asin(sine) * 180 / std::numbers::pi, 0.02) << n;
  }
}

TEST(VertexAttributePacker, PositionsAreClampedAndTextureCoordinatesWrap) {
  VertexAttributePacker const packer;
  Word word = 0;
  packer.encodeVertex(word, {1.5f, -0.2f, 0.5f});
  // Each coordinate has 21 bits: 1.5 is clamped to 1 and gives 2^21 - 1, -0.2 gives 0, and 0.5 *
  // 2097151 = 1048575.5 is rounded up to 1048576, which starts at bit 42.
  EXPECT_EQ(word, 2097151 | 1048576ULL << 42);

  Vec2<float> uv;
  packer.encodeTexCoord2(word, {-0.25f, 1});
  packer.decodeTexCoord2(uv, word);
  // The coordinate -0.25 lands at three quarters of the range, while 1 stays 1 instead of wrapping
  // around to 0.
  EXPECT_EQ(uv, Vec2<float>(49152.0f / 65535, 1));

  // The word still holds the previous coordinates, so the comparison also shows that encoding
  // replaces old bits. Here 40 bits leave 20 for each coordinate.
  VertexAttributePacker(63, 48, 40, 48).encodeTexCoord2(word, {0, 1});
  EXPECT_EQ(word, 1048575ULL << 20);
  for (unsigned int bits = 2; bits <= 64; bits += 2) {
    packerOf(bits).encodeTexCoord2(word, {1, 0});
    // The mask has bits / 2 ones. The shift stays between 32 and 63, so it never reaches the width
    // of the word, which would be undefined.
    EXPECT_EQ(word, ~0ULL >> (64 - bits / 2)) << bits << " bits";
    packerOf(bits).decodeTexCoord2(uv, word);
    EXPECT_EQ(uv, Vec2<float>(1, 0)) << bits << " bits";
  }
}

TEST(VertexAttributePacker, TangentFramesAreStoredAsTwoNormals) {
  VertexAttributePacker const packer(0, 0, 0, 50);
  // A frame has four components, so 50 bits are cut down to 4 * 12.
  EXPECT_EQ(packer.usedBitsPerTangentSpace(), 48u);
  std::minstd_rand random;
  // The two vectors are drawn independently and are in general not perpendicular, so neither could
  // be derived from the other.
  Vec3<float> const tangent = randomNormal(random), binormal = randomNormal(random);
  Word word = 0;
  packer.encodeTangentSpace(word, tangent, binormal);
  Vec3<float> t, b;
  packer.decodeTangentSpace(t, b, word);
  EXPECT_LT((t - tangent).length(), 1e-3f);
  EXPECT_LT((b - binormal).length(), 1e-3f);
}

TEST(VertexAttributePacker, UnpackedValuesAreAlwaysFinite) {
  // Covers no bits at all, odd numbers that cannot be split evenly, and 65, one more than a word
  // has.
  for (unsigned int bits = 0; bits <= 65; ++bits) {
    VertexAttributePacker const packer = packerOf(bits);
    for (float const x : {0.0f, 1e-45f, 3e38f, -INF, INF, NOT_A_NUMBER}) {
      Word vertex = 0, normal = 0, texCoord = 0, frame = 0;
      packer.encodeVertex(vertex, {x, 0, x});
      packer.encodeNormal(normal, {x, 0, 0});
      packer.encodeTexCoord2(texCoord, {x, 0});
      packer.encodeTangentSpace(frame, {x, x, x}, {0, 0, x});
      // A vector without a direction has to give the word 0.
      EXPECT_TRUE(normal == 0 || x != 0);
      // Huge and infinite coordinates and NaN have to give the word 0; NaN fails the comparison on
      // the right as well.
      EXPECT_TRUE(texCoord == 0 || std::abs(x) < 1e38f);

      // The word with all bits set stands for input that need not come from an encoder.
      for (Word const word : {vertex, normal, texCoord, frame, ~0ULL}) {
        // Room for 3 + 3 + 2 + 3 + 3 decoded numbers, which the offsets below fill without
        // overlap.
        float values[14] = {};
        packer.decodeVertex(values, word);
        packer.decodeNormal(values + 3, word);
        packer.decodeTexCoord2(values + 6, word);
        packer.decodeTangentSpace(values + 8, values + 11, word);
        // NaN fails this comparison too, so one check covers both the range and finiteness.
        for (float const v : values) ASSERT_TRUE(std::abs(v) <= 1) << bits << " bits, " << x;
      }
    }
  }
}
