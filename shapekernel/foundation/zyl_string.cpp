#include "shapekernel/foundation/zyl_string.h"

#include <algorithm>
#include <charconv>
#include <ostream>
#include <span>
#include <sstream>
#include <string_view>

#include "shapekernel/foundation/value_stream.h"

namespace {

using pxg::geometry::readWithCrc;
using pxg::geometry::writeWithCrc;

bool isDigit(char c) { return c >= '0' && c <= '9'; }

template <typename T>
std::string formatted(T value) {
  std::ostringstream out;
  out << value;
  return out.str();
}

/// Replaces the dollar sequences in a value that takes the place of a placeholder, as
/// std::regex_replace does. "$&" gives the placeholder, "$`" the text before it, "$'" the text
/// after it, and "$$" a dollar sign. "$1" to "$99" would be groups, which a placeholder doesn't
/// have, so they give nothing.
std::string expandDollars(std::string_view text, std::string_view before,
                          std::string_view placeholder, std::string_view after) {
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char const next = text[i] == '$' && i + 1 < text.size() ? text[i + 1] : '\0';
    if (!next) {
      result += text[i];
    } else if (next == '$' || next == '&' || next == '`' || next == '\'') {
      result += next == '$' ? "$" : next == '&' ? placeholder : next == '`' ? before : after;
      ++i;
    } else if (isDigit(next)) {
      std::size_t const digits = i + 2 < text.size() && isDigit(text[i + 2]) ? 2 : 1;
      std::string_view const number = text.substr(i + 1, digits);
      if (number == "0" || number == "00") result.append("$").append(number);
      i += digits;
    } else {
      result += '$';
    }
  }
  return result;
}

}  // namespace

ZYLString::ZYLString(std::string const& text) : m_text(text.c_str()) {}

ZYLString::ZYLString(char const* text) : m_text(text ? text : "") {}

ZYLString::ZYLString(char const* text, int n)
    : m_text(text, text ? std::find(text, text + n, '\0') : text) {}

ZYLString ZYLString::arg(ZYLString const& value) const {
  std::string_view const text = m_text;
  for (std::size_t at = text.find('%'); at != text.npos; at = text.find('%', at + 1)) {
    std::size_t end = at + 1;
    while (end < text.size() && isDigit(text[end])) ++end;
    if (end == at + 1) continue;
    std::string_view const before = text.substr(0, at), after = text.substr(end);
    std::string const inserted =
        expandDollars(value.m_text.c_str(), before, text.substr(at, end - at), after);
    return std::string(before).append(inserted).append(after);
  }
  return m_text;
}

ZYLString ZYLString::arg(int value) const { return arg(ZYLString(formatted(value))); }
ZYLString ZYLString::arg(unsigned int value) const { return arg(ZYLString(formatted(value))); }
ZYLString ZYLString::arg(long value) const { return arg(ZYLString(formatted(value))); }
ZYLString ZYLString::arg(unsigned long value) const { return arg(ZYLString(formatted(value))); }
ZYLString ZYLString::arg(long long value) const { return arg(ZYLString(formatted(value))); }
ZYLString ZYLString::arg(unsigned long long value) const {
  return arg(ZYLString(formatted(value)));
}
ZYLString ZYLString::arg(double value) const { return arg(ZYLString(formatted(value))); }

std::vector<ZYLString> ZYLString::ZYLSplit(ZYLString text, ZYLString separator) {
  std::string const& all = text.m_text;
  std::vector<ZYLString> pieces;
  std::size_t start = 0;
  if (!separator.isempty()) {
    // Continues the search one character after the start of a separator, not at its end. When a
    // separator has several characters, all but the first therefore stay at the start of the next
    // piece.
    for (std::size_t p; (p = all.find(separator.m_text, start)) != all.npos; start = p + 1) {
      pieces.emplace_back(all.substr(start, p - start));
    }
  }
  pieces.emplace_back(all.substr(start));
  return pieces;
}

std::vector<ZYLString> ZYLString::split(ZYLString const& separator) const {
  return ZYLSplit(*this, separator);
}

int ZYLString::toInt() const {
  char const* at = m_text.data();
  char const* const end = at + m_text.size();
  while (at != end && (*at == ' ' || (*at >= '\t' && *at <= '\r'))) ++at;
  // Accepts a plus sign before the digits, which std::from_chars doesn't, but no second sign.
  if (at != end && *at == '+' && (++at == end || !isDigit(*at))) return 0;
  int value = 0;
  return std::from_chars(at, end, value).ec == std::errc() ? value : 0;
}

bool ZYLString::isvalid_date_string(ZYLString text) {
  std::vector<ZYLString> const pieces = ZYLSplit(text, "-");
  return pieces.size() == 3 && pieces[0].size() == 4;
}

bool ZYLString::serialize(unsigned int& crc, std::ostream& out) const {
  writeWithCrc(crc, out, m_serializeVersion);
  writeWithCrc(crc, out, static_cast<unsigned long long>(m_text.size()));
  writeWithCrc(crc, out, std::span<char const>(m_text));
  return out.good();
}

bool ZYLString::deserialize(unsigned int& crc, std::istream& in) {
  unsigned int version = 0xFFFFFFFF;
  readWithCrc(crc, in, version);
  if (version != m_serializeVersion) return false;
  unsigned long long length = 0;
  readWithCrc(crc, in, length);

  // Reads the text in pieces. A damaged length must not make the string allocate more memory than
  // the stream can fill.
  std::string text;
  while (length && in.good()) {
    std::size_t const piece = std::min<unsigned long long>(length, 1 << 16);
    std::size_t const start = text.size();
    text.resize(start + piece);
    readWithCrc(crc, in, std::span<char>(text.data() + start, piece));
    length -= piece;
  }
  m_text = text.c_str();
  return in.good();
}

std::ostream& operator<<(std::ostream& out, ZYLString const& text) {
  return out << text.nativeString().c_str() << std::endl;
}

void pxg::geometry::log::printMsg(std::ostream& out, ZYLString const& message) { out << message; }
