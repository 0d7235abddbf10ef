// The string of the library's whole interface, and its message output.

#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "shapekernel/foundation/export.h"

/// Holds bytes without an encoding. Texts taken from a std::string or a pointer end at the first
/// NUL.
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

  /// The text with its leftmost placeholder ("%1") replaced by the value, whatever its number.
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

  /// The leading decimal number, 0 when there is none that fits.
  int toInt() const;

  /// True for three pieces between dashes of which the first has four characters.
  static bool isvalid_date_string(ZYLString text);

  bool serialize(unsigned int& crc, std::ostream& out) const;
  /// False on an unknown version or a short stream; the text then holds what arrived.
  bool deserialize(unsigned int& crc, std::istream& in);

  /// 24 random bits, in the upper bytes.
  static unsigned int get_id_from_uuid();

 private:
  static constexpr unsigned int m_serializeVersion = 0;
  std::string m_text;
};

/// Writes the text as a line of its own.
SHAPEKERNEL_EXPORT std::ostream& operator<<(std::ostream& out, ZYLString const& text);

namespace pxg::geometry::log {

/// Writes the message as a line of its own.
SHAPEKERNEL_EXPORT void printMsg(std::ostream& out, ZYLString const& message);

}  // namespace pxg::geometry::log
