/*
 * Packs positions, normals, texture coordinates and tangent pairs into bit fields of one word, and
 * unpacks them. Positions and texture coordinates are scaled by `one`, rounded and shifted into
 * place, with the first component in the lowest bits; decoding masks each field and multiplies by
 * `inverse`. Directions go through the encode and decode templates instead. A word must be decoded
 * with the same bit counts that encoded it.
 */
#include "shapekernel/mesh/vertex_attribute_packer.h"

namespace pxg::geometry {

namespace {

using Word = VertexAttributePacker::Word;

/// Rounds to the nearest whole number, halves away from zero, and returns it in two's complement.
/// Returns 0 when it doesn't fit into 64 bits.
template <typename Real>
Word rounded(Real v) {
  Real const half = Real(0.5);
  // Mirrors negative values so that halves move away from zero: 2.5 gives 3, and -2.5 gives
  // -floor(3.0) = -3.
  Real const whole = v >= 0 ? std::floor(v + half) : -std::floor(half - v);
  // The range is tested before the cast, because converting a value that doesn't fit is undefined.
  // NaN fails the comparison and gives 0 as well.
  return std::abs(whole) < Real(0x1p63) ? static_cast<Word>(static_cast<long long>(whole)) : 0;
}

// `components` must have room for V::DIMENSION floats.
template <typename V>
void copyTo(float* components, V const& v) {
  for (int i = 0; i < V::DIMENSION; ++i) components[i] = v[i];
}

}  // namespace

void VertexAttributePacker::encodeVertex(Word& word, Vec3<float> const& position) const {
  word = 0;
  for (unsigned int i = 0; i < 3; ++i) {
    float const raised = position[i] > 0 ? position[i] : 0;  // NaN becomes 0
    float const clamped = 1 > raised ? raised : 1;
    // Needs no mask, since clamping limits the number to `one`. If `one` is 1023, 0.5 becomes
    // 511.5 and is stored as 512.
    word |= rounded(clamped * static_cast<float>(m_vertex.one)) << i * m_vertex.bits;
  }
}

void VertexAttributePacker::decodeVertex(Vec3<float>& position, Word word) const {
  for (unsigned int i = 0; i < 3; ++i) {
    Word const number = word >> i * m_vertex.bits & m_vertex.mask();
    position[i] = static_cast<float>(number) * static_cast<float>(m_vertex.inverse);
  }
}

VertexAttributePacker::Word VertexAttributePacker::encodeWide(Vec3<float> const& normal) const {
  return encode<double, long long>(normal, m_normal);
}

Vec3<float> VertexAttributePacker::decodeWide(Word word) const {
  return Vec3<float>(decode<double, long long>(word, m_normal));
}

void VertexAttributePacker::encodeTexCoord2(Word& word, Vec2<float> const& uv) const {
  // Components with more than 23 bits need double precision. A float has 24 bits, and `rounded`
  // needs one of them for the half that it adds.
  bool const isWide = m_texCoord.bits > 23;
  // Unlike positions, coordinates aren't clamped. The mask keeps the low bits, so numbers out of
  // range wrap around: with a 10-bit mask, -1 becomes 1023.
  auto const number = [&](float c) {
    return m_texCoord.mask() & (isWide ? rounded(c * static_cast<double>(m_texCoord.one))
                                       : rounded(c * static_cast<float>(m_texCoord.one)));
  };
  word = number(uv.x) | number(uv.y) << m_texCoord.bits;
}

void VertexAttributePacker::decodeTexCoord2(Vec2<float>& uv, Word word) const {
  bool const isWide = m_texCoord.bits > 23;
  auto const coordinate = [&](Word number) {
    // Removes the bits of v when u is read from the unshifted word.
    number &= m_texCoord.mask();
    return isWide ? static_cast<float>(static_cast<double>(number) * m_texCoord.inverse)
                  : static_cast<float>(number) * static_cast<float>(m_texCoord.inverse);
  };
  uv = {coordinate(word), coordinate(word >> m_texCoord.bits)};
}

void VertexAttributePacker::encodeTangentSpace(Word& word, Vec3<float> const& tangent,
                                               Vec3<float> const& binormal) const {
  // Each direction takes two fields of m_tangent.bits, so the binormal starts above both fields of
  // the tangent.
  word = encode<float, int>(tangent, m_tangent) | encode<float, int>(binormal, m_tangent)
                                                      << 2 * m_tangent.bits;
}

void VertexAttributePacker::decodeTangentSpace(Vec3<float>& tangent, Vec3<float>& binormal,
                                               Word word) const {
  tangent = decode<float, int>(word, m_tangent);
  binormal = decode<float, int>(word >> 2 * m_tangent.bits, m_tangent);
}

void VertexAttributePacker::decodeVertex(float* position, Word word) const {
  Vec3<float> p;
  decodeVertex(p, word);
  copyTo(position, p);
}

void VertexAttributePacker::decodeNormal(float* normal, Word word) const {
  Vec3<float> n;
  decodeNormal(n, word);
  copyTo(normal, n);
}

void VertexAttributePacker::decodeTexCoord2(float* uv, Word word) const {
  Vec2<float> p;
  decodeTexCoord2(p, word);
  copyTo(uv, p);
}

void VertexAttributePacker::decodeTangentSpace(float* tangent, float* binormal, Word word) const {
  Vec3<float> t, b;
  decodeTangentSpace(t, b, word);
  copyTo(tangent, t);
  copyTo(binormal, b);
}

}  // namespace pxg::geometry
