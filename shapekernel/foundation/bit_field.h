#pragma once

#include <iosfwd>
#include <utility>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/small_array.h"

namespace pxg::geometry {

/// A growable vector of bits, stored in 64-bit words. Indices are not checked.
///
/// The last word can contain set bits beyond the size: setAll, toggleAll and shrinking leave them
/// there. They become visible when the field grows, so clear the new bits with unsetRange then.
class SHAPEKERNEL_EXPORT BitField {
 public:
  using Word = unsigned long long;

  /// A reference to one bit of a field, as operator[] returns it.
  class BitAccessor {
   public:
    BitAccessor(BitAccessor const&) = default;
    BitAccessor const& operator=(bool const& value) {
      m_word = value ? m_word | m_mask : m_word & ~m_mask;
      return *this;
    }
    BitAccessor const& operator=(BitAccessor const& other) { return *this = bool(other); }
    operator bool() const { return (m_word & m_mask) != 0; }

   protected:
    friend class BitField;
    BitAccessor(Word& word, Word mask) : m_word(word), m_mask(mask) {}

   private:
    Word& m_word;
    Word m_mask;
  };

  /// Iterates over all bits: for (auto i = field.start(); !i.stop(); ++i). The field must have
  /// fewer than 2^32 bits.
  template <typename Field>
  class IteratorT {
   public:
    IteratorT& operator++() {
      ++m_position;
      return *this;
    }
    IteratorT operator++(int) {
      IteratorT const old = *this;
      ++m_position;
      return old;
    }
    auto operator*() const { return (*m_field)[m_position]; }
    bool stop() const { return m_position == static_cast<unsigned int>(m_field->size()); }

   protected:
    friend class BitField;
    explicit IteratorT(Field& field) : m_field(&field) {}

   private:
    unsigned int m_position = 0;
    Field* m_field;
  };
  using Iterator = IteratorT<BitField>;
  using ConstIterator = IteratorT<BitField const>;

  static constexpr unsigned int m_serializeVersion = 1;

  BitField() = default;
  /// Makes a field of n bits, all of them clear.
  explicit BitField(unsigned long long n) : m_words(numWords(n)), m_size(n) {}
  BitField(BitField const&) = default;
  BitField& operator=(BitField const&) = default;
  // Moving a field leaves the source empty.
  BitField(BitField&& other) noexcept
      : m_words(std::move(other.m_words)), m_size(std::exchange(other.m_size, 0)) {}
  BitField& operator=(BitField&& other) noexcept {
    m_words = std::move(other.m_words);
    m_size = std::exchange(other.m_size, 0);
    return *this;
  }

  BitAccessor operator[](unsigned long long i) { return {m_words[i / 64], bit(i)}; }
  bool operator[](unsigned long long i) const { return (m_words[i / 64] & bit(i)) != 0; }

  void set(unsigned long long i) { m_words[i / 64] |= bit(i); }
  void unset(unsigned long long i) { m_words[i / 64] &= ~bit(i); }
  void toggle(unsigned long long i) { m_words[i / 64] ^= bit(i); }

  void setAll();
  void unsetAll();
  void toggleAll();
  // The ranges include both `first` and `last`.
  void setRange(unsigned long long first, unsigned long long last);
  void unsetRange(unsigned long long first, unsigned long long last);
  void toggleRange(unsigned long long first, unsigned long long last);
  bool checkSetAll() const;
  bool checkUnsetAll() const;

  void pushBack(bool value) {
    if (m_size % 64 == 0) m_words.push_back(0);
    (*this)[m_size++] = value;
  }
  /// Reserves memory for one more bit, so that the next pushBack can't fail.
  void makeRoomForOne() {
    if (m_size % 64 == 0) m_words.reserve(m_words.size() + 1);
  }
  void popBack();
  void resize(unsigned long long n);
  void reserve(unsigned long long n) { m_words.reserve(numWords(n)); }
  void clear();
  void clearCapacity() { m_words.shrink_to_fit(); }

  bool empty() const { return m_size == 0; }
  unsigned long long size() const { return m_size; }
  unsigned long long capacity() const { return 64 * m_words.size(); }
  Word* bitContainer() { return m_words.data(); }
  Word const* bitContainer() const { return m_words.data(); }
  unsigned long long bitContainerSize() const { return m_words.size(); }

  Iterator start() { return Iterator(*this); }
  ConstIterator start() const { return ConstIterator(*this); }

  bool serialize(unsigned int& crc, std::ostream& out) const;
  /// Returns false when the version is unknown or the stream ends too early; the field is then
  /// empty.
  bool deserialize(unsigned int& crc, std::istream& in);

 private:
  static constexpr Word bit(unsigned long long i) { return Word(1) << (i % 64); }
  static constexpr unsigned long long numWords(unsigned long long n) {
    return n / 64 + (n % 64 != 0);
  }
  template <typename Change>
  void changeRange(unsigned long long first, unsigned long long last, Change change);

  SmallArray<Word, 2> m_words;
  unsigned long long m_size = 0;
};

}  // namespace pxg::geometry
