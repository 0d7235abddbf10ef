// ZYLString, the string type in the whole interface of the library, and a function that prints
// messages.

#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "shapekernel/foundation/export.h"

/// A string of bytes without a fixed encoding. A text that comes from a std::string or a pointer
/// ends at its first NUL character.
class SHAPEKERNEL_EXPORT ZYLString {
 public:
  ZYLString() = default;
  ZYLString(std::string const& text);
  ZYLString(char const* text);
  ZYLString(char const* text, int n);

  bool operator==(ZYLString const& other) const { return m_text == other.m_text; }
  bool operator!=(ZYLString const& other) const { return m_text != other.m_text; }
  bool operator<(ZYLString const& other) const { return m_text < other.m_text; }

  operator std::string() const { return m_text; }
  std::string& nativeString() { return m_text; }
  std::string const& nativeString() const { return m_text; }

  int size() const { return static_cast<int>(m_text.size()); }
  bool isempty() const { return m_text.empty(); }
  std::vector<char> ZYLByteArray() const { return {m_text.begin(), m_text.end()}; }

  /// Returns the text with its leftmost placeholder replaced by the value. A placeholder is a
  /// percent sign with a number, such as "%1"; which number doesn't matter. Sequences such as "$&"
  /// in the value are replaced as in std::regex_replace.
  ZYLString arg(ZYLString const& value) const;
  ZYLString arg(int value) const;
  ZYLString arg(unsigned int value) const;
  ZYLString arg(long value) const;
  ZYLString arg(unsigned long value) const;
  ZYLString arg(long long value) const;
  ZYLString arg(unsigned long long value) const;
  ZYLString arg(double value) const;

  static std::vector<ZYLString> ZYLSplit(ZYLString text, ZYLString separator);
  std::vector<ZYLString> split(ZYLString const& separator) const;

  /// Returns the decimal number at the start of the text; 0 when there is none or it is too large.
  int toInt() const;

  /// Returns true when dashes divide the text into three pieces and the first piece has four
  /// characters, as in "2024-01-31".
  static bool isvalid_date_string(ZYLString text);

  bool serialize(unsigned int& crc, std::ostream& out) const;
  /// Returns false when the version is unknown; the text then stays as it was. Also returns false
  /// when the stream ends too early; the text then holds the characters that could be read.
  bool deserialize(unsigned int& crc, std::istream& in);

  /// Returns a random number whose lowest 8 bits are 0.
  static unsigned int get_id_from_uuid();

 private:
  static constexpr unsigned int m_serializeVersion = 0;
  std::string m_text;
};

/// Writes the text and ends the line.
SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, ZYLString const& text);

namespace pxg::geometry::log {

/// Writes the message and ends the line.
SHAPEKERNEL_EXPORT void printMsg(std::ostream& out, ZYLString const& message);

}  // namespace pxg::geometry::log
