// Packs attributes of a point into 64-bit words: a position, a normal, a pair of texture
// coordinates or a tangent frame, each into one word.
//
// Positions and texture coordinates are stored as fixed-point numbers. A unit normal is projected
// onto the octahedron |x| + |y| + |z| = h, where h is the largest number that a component can
// store. The lower half of the octahedron is folded outwards, so that two whole numbers describe
// any direction. Files with voxel fields contain such words, so the same input must always give the
// same word.

#pragma once

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

using math::Vec2;
using math::Vec3;

class SHAPEKERNEL_EXPORT VertexAttributePacker {
 public:
  using Word = unsigned long long;

  /// Sets the number of bits for each attribute, at most 64. The bits are divided evenly among the
  /// components of the attribute.
  constexpr VertexAttributePacker(unsigned int vertexBits, unsigned int normalBits,
                                  unsigned int texCoordBits, unsigned int tangentSpaceBits) {
    setBitsPerVertex(vertexBits);
    setBitsPerNormal(normalBits);
    setBitsPerTexCoord2(texCoordBits);
    setBitsPerTangentSpace(tangentSpaceBits);
  }
  constexpr VertexAttributePacker() : VertexAttributePacker(63, 48, 32, 48) {}

  constexpr void setBitsPerVertex(unsigned int bits) { m_vertex = fraction(bits, 3); }
  constexpr void setBitsPerNormal(unsigned int bits) { m_normal = direction(bits, 2); }
  constexpr void setBitsPerTexCoord2(unsigned int bits) { m_texCoord = fraction(bits, 2); }
  constexpr void setBitsPerTangentSpace(unsigned int bits) { m_tangent = direction(bits, 4); }

  // The number of bits that are in use. It can be lower than the number that was set, because all
  // components have the same number of bits.
  constexpr unsigned int usedBitsPerVertex() const { return 3 * m_vertex.bits; }
  constexpr unsigned int usedBitsPerNormal() const { return 2 * m_normal.bits; }
  constexpr unsigned int usedBitsPerTexCoord2() const { return 2 * m_texCoord.bits; }
  constexpr unsigned int usedBitsPerTangentSpace() const { return 4 * m_tangent.bits; }

  /// Packs a position. Components outside of [0, 1] are clamped.
  void encodeVertex(Word& word, Vec3<float> const& position) const;
  void decodeVertex(Vec3<float>& position, Word word) const;

  /// Packs a unit normal. The zero vector becomes the word 0, which is unpacked as (0, 0, -1).
  void encodeNormal(Word& word, Vec3<float> const& normal) const {
    word =
        m_normal.bits <= MAX_FLOAT_BITS ? encode<float, int>(normal, m_normal) : encodeWide(normal);
  }
  void decodeNormal(Vec3<float>& normal, Word word) const {
    normal =
        m_normal.bits <= MAX_FLOAT_BITS ? decode<float, int>(word, m_normal) : decodeWide(word);
  }

  /// Packs texture coordinates. Coordinates outside of [0, 1] wrap around. Values too large for a
  /// 64-bit number become 0.
  void encodeTexCoord2(Word& word, Vec2<float> const& uv) const;
  void decodeTexCoord2(Vec2<float>& uv, Word word) const;

  void encodeTangentSpace(Word& word, Vec3<float> const& tangent,
                          Vec3<float> const& binormal) const;
  void decodeTangentSpace(Vec3<float>& tangent, Vec3<float>& binormal, Word word) const;

  // These overloads take arrays of plain numbers instead of vectors.
  void encodeVertex(Word& word, float const* p) const { encodeVertex(word, {p[0], p[1], p[2]}); }
  void encodeNormal(Word& word, float const* n) const { encodeNormal(word, {n[0], n[1], n[2]}); }
  void encodeTexCoord2(Word& word, float const* uv) const { encodeTexCoord2(word, {uv[0], uv[1]}); }
  void encodeTangentSpace(Word& word, float const* t, float const* b) const {
    encodeTangentSpace(word, {t[0], t[1], t[2]}, {b[0], b[1], b[2]});
  }
  void decodeVertex(float* position, Word word) const;
  void decodeNormal(float* normal, Word word) const;
  void decodeTexCoord2(float* uv, Word word) const;
  void decodeTangentSpace(float* tangent, float* binormal, Word word) const;

 private:
  /// The format of one component, which is stored as a whole number. `one` is the number that
  /// stands for 1, and `inverse` is 1 / one. Both are 0 when the component has too few bits to
  /// store anything but 0.
  struct Component {
    unsigned int bits = 0;
    long long one = 0;
    double inverse = 0;

    constexpr Word mask() const { return (Word(1) << bits) - 1; }
  };

  /// Normals with at most this many bits for each component are computed in single precision. More
  /// bits need double precision, because a float can't hold all of their values.
  static constexpr unsigned int MAX_FLOAT_BITS = 25;

  static constexpr Component component(unsigned int bits, long long one) {
    return {bits, one, one ? 1.0 / static_cast<double>(one) : 0};
  }
  /// The format of a component between 0 and 1, when totalBits are divided among `count`
  /// components.
  static constexpr Component fraction(unsigned int totalBits, unsigned int count) {
    unsigned int const bits = std::min(totalBits, 64u) / count;
    return component(bits, (1LL << bits) - 1);
  }
  /// The format of a component between -1 and 1, when totalBits are divided among `count`
  /// components.
  static constexpr Component direction(unsigned int totalBits, unsigned int count) {
    unsigned int const bits = std::min(totalBits, 64u) / count;
    return component(bits, bits ? (1LL << (bits - 1)) - 1 : 0);
  }

  /// A step in packing normals. Folds points on the lower half of the octahedron |x| + |y| + |z| =
  /// one outwards, so that x and y alone describe a point. Applied a second time, it folds the
  /// points back.
  template <typename Int>
  static Vec3<Int> folded(Vec3<Int> const& p, Int one) {
    if (p.z >= 0) return p;
    return {(p.x < 0 ? -one : one) - p.x, (p.y < 0 ? -one : one) - p.y, p.z};
  }
  template <typename Real, typename Int>
  static Vec3<Real> unitVector(Vec3<Int> const& p, Component const& c) {
    return (Vec3<Real>(p) * Real(c.inverse)).normalized(std::numeric_limits<float>::epsilon());
  }
  template <typename Real, typename Int>
  static Word encode(Vec3<float> const& normal, Component const& c);
  template <typename Real, typename Int>
  static Vec3<Real> decode(Word word, Component const& c);
  Word encodeWide(Vec3<float> const& normal) const;
  Vec3<float> decodeWide(Word word) const;

  Component m_vertex;
  Component m_normal;
  Component m_texCoord;
  Component m_tangent;
};

/// Packs a unit normal: projects it onto the octahedron |x| + |y| + |z| = c.one, and takes the
/// nearby point with whole-number coordinates whose direction is closest to the normal.
template <typename Real, typename Int>
VertexAttributePacker::Word VertexAttributePacker::encode(Vec3<float> const& normal,
                                                          Component const& c) {
  auto const clamped = [](float v) {
    float const raised = v > -1 ? v : -1;  // NaN becomes -1
    return Real(1 > raised ? raised : 1);
  };
  Vec3<Real> p(clamped(normal.x), clamped(normal.y), clamped(normal.z));
  Real const length = std::abs(p.x) + std::abs(p.y) + std::abs(p.z);
  if (length == 0) return 0;
  p /= length;

  auto const sign = [](Real v) { return Real((v > 0) - (v < 0)); };
  Int const one = static_cast<Int>(c.one);
  Real const x = Real(one) * p.x, y = Real(one) * p.y;
  Real const halfX = sign(p.x) / 2, halfY = sign(p.y) / 2;
  Vec2<Int> const candidates[] = {
      {Int(x), Int(y)},
      {Int(x + halfX), Int(y - halfY)},
      {Int(x + halfX), Int(y + halfY)},
      {Int(x - halfX), Int(y + halfY)},
      {Int(x - halfX), Int(y - halfY)},
  };

  Vec3<Int> best(-one, -one, 0);
  Real bestError = std::numeric_limits<Real>::max();
  for (Vec2<Int> const& q : candidates) {
    Int const height = one - std::abs(q.x) - std::abs(q.y);
    Vec3<Int> const candidate(q.x, q.y, p.z < 0 ? -height : height);
    Real const error = (unitVector<Real>(candidate, c) - p).squaredLength();
    if (height >= 0 && error < bestError) {
      bestError = error;
      best = candidate;
    }
  }
  best = folded(best, one);
  return Word(best.x + one) | Word(best.y + one) << c.bits;
}

template <typename Real, typename Int>
Vec3<Real> VertexAttributePacker::decode(Word word, Component const& c) {
  Int const one = static_cast<Int>(c.one);
  Int const x = static_cast<Int>(word & c.mask()) - one;
  Int const y = static_cast<Int>(word >> c.bits & c.mask()) - one;
  return unitVector<Real>(folded(Vec3<Int>(x, y, one - std::abs(x) - std::abs(y)), one), c);
}

}  // namespace pxg::geometry
