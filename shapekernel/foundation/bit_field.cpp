/*
 * Implements the bit field's operations on whole words, ranges and streams. The range operations
 * share one template, which hands each affected word and a mask to a small function. The checks
 * ignore bits beyond the size, since other operations can leave them set. Reading takes version,
 * size and words in the order in which they were written.
 */
#include "shapekernel/foundation/bit_field.h"

#include <algorithm>
#include <span>

#include "shapekernel/foundation/value_stream.h"

namespace pxg::geometry {

namespace {

constexpr BitField::Word ALL = ~BitField::Word(0);

}  // namespace

template <typename Change>
void BitField::changeRange(unsigned long long first, unsigned long long last, Change change) {
  // An empty field has no words to change, and a caller's size() - 1 would wrap around.
  if (m_size == 0) return;
  // For the range 60 to 70, `from` selects bits 60 to 63 of word 0 and `upTo` the low 7 bits of
  // word 1. `first` must not exceed `last`.
  Word const from = ALL << first % 64, upTo = ALL >> (63 - last % 64);
  unsigned long long const a = first / 64, b = last / 64;
  if (a == b) {
    change(m_words[a], from & upTo);
    return;
  }
  change(m_words[a], from);
  for (unsigned long long i = a + 1; i < b; ++i) change(m_words[i], ALL);
  change(m_words[b], upTo);
}

void BitField::setRange(unsigned long long first, unsigned long long last) {
  changeRange(first, last, [](Word& word, Word mask) { word |= mask; });
}

void BitField::unsetRange(unsigned long long first, unsigned long long last) {
  changeRange(first, last, [](Word& word, Word mask) { word &= ~mask; });
}

void BitField::toggleRange(unsigned long long first, unsigned long long last) {
  changeRange(first, last, [](Word& word, Word mask) { word ^= mask; });
}

void BitField::setAll() { std::fill(m_words.begin(), m_words.end(), ALL); }

void BitField::unsetAll() { std::fill(m_words.begin(), m_words.end(), Word(0)); }

void BitField::toggleAll() {
  for (Word& word : m_words) word = ~word;
}

bool BitField::checkSetAll() const {
  unsigned long long const whole = m_size / 64;
  if (std::any_of(m_words.begin(), m_words.begin() + whole, [](Word w) { return w != ALL; })) {
    return false;
  }
  // Shifts out the bits beyond the size. With 70 bits, the shift by 58 leaves just the low 6 bits
  // of word 1. At a multiple of 64 no partial word exists, so none is read.
  return m_size % 64 == 0 || ~m_words[whole] << (64 - m_size % 64) == 0;
}

bool BitField::checkUnsetAll() const {
  unsigned long long const whole = m_size / 64;
  if (std::any_of(m_words.begin(), m_words.begin() + whole, [](Word w) { return w != 0; })) {
    return false;
  }
  return m_size % 64 == 0 || m_words[whole] << (64 - m_size % 64) == 0;
}

void BitField::popBack() {
  // Going from 65 bits to 64 drops the second word. The field must not be empty, or the size wraps
  // around.
  if (--m_size % 64 == 0) m_words.pop_back();
}

void BitField::resize(unsigned long long n) {
  m_words.resize(numWords(n));
  m_size = n;
}

void BitField::clear() {
  m_words.clear();
  m_size = 0;
}

bool BitField::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, m_size);
  writeWithCrc(crc, out, std::span<Word const>(m_words));
  return out.good();
}

bool BitField::deserialize(unsigned int& crc, std::istream& in) {
  clear();
  unsigned int version = 0xFFFFFFFF;
  readWithCrc(crc, in, version);
  if (version > m_serializeVersion) return false;
  unsigned long long size = 0;
  if (version == 0) {  // version 0 stored the size in 32 bits
    unsigned int narrow = 0;
    readWithCrc(crc, in, narrow);
    size = narrow;
  } else {
    readWithCrc(crc, in, size);
  }

  // Reads the words in pieces. A damaged size must not make the field allocate more memory than the
  // stream can fill.
  unsigned long long missing = numWords(size);
  while (missing && in.good()) {
    std::size_t const piece = std::min<unsigned long long>(missing, 1 << 13);
    std::size_t const start = m_words.size();
    m_words.resize(start + piece);
    readWithCrc(crc, in, std::span<Word>(m_words.data() + start, piece));
    missing -= piece;
  }
  if (!in.good()) {
    clear();
    return false;
  }
  // Until all words have arrived, the size stays 0 from the call of clear.
  m_size = size;
  return true;
}

}  // namespace pxg::geometry
