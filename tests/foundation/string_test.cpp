#include <gtest/gtest.h>

#include <sstream>

#include "shapekernel/foundation/zyl_string.h"

namespace {

std::string joined(std::vector<ZYLString> const& pieces) {
  std::string all;
  for (ZYLString const& piece : pieces) all += "(" + piece.nativeString() + ")";
  return all;
}

}  // namespace

TEST(String, FillsItsLeftmostPlaceholder) {
  struct {
    char const *text, *value, *result;
  } const cases[] = {
      {"%2 before %1", "x", "x before %1"},
      {"%%1", "5", "%5"},
      {"%12", "1", "1"},
      {"100%", "1", "100%"},
      // Sequences such as "$&" in a value insert parts of the text. "$1" stands for a group, of
      // which there is none, so it inserts nothing.
      {"x%1y", "a$&b", "xa%1by"},
      {"x%1y", "[$`$']", "x[xy]y"},
      {"%1", "$$ $0 $00 $1 $05 $123 $a $", "$ $0 $00   3 $a $"},
  };
  for (auto const& c : cases) EXPECT_EQ(ZYLString(c.text).arg(ZYLString(c.value)), c.result);

  EXPECT_EQ(ZYLString("%1 %2 %3").arg(-1).arg(4294967295u).arg(std::size_t(7)), "-1 4294967295 7");
  EXPECT_EQ(ZYLString("%1 %2 %3").arg(0.1).arg(1234567.0).arg(0.00001), "0.1 1.23457e+06 1e-05");
  EXPECT_EQ(ZYLString("%" + std::string(100000, '1')).arg(1), "1");
}

TEST(String, SplitsAndConverts) {
  EXPECT_EQ(joined(ZYLString("a|b||c").split("|")), "(a)(b)()(c)");
  EXPECT_EQ(joined(ZYLString("").split("|")), "()");
  EXPECT_EQ(joined(ZYLString("a::b").split("::")), "(a)(:b)");
  EXPECT_EQ(joined(ZYLString("|||").split("||")), "()()(|)");

  std::pair<char const*, int> const numbers[] = {{" 42", 42}, {"42abc", 42}, {"+5", 5},
                                                 {"-7", -7},  {"abc", 0},    {"2147483648", 0},
                                                 {"+-5", 0},  {"0x1A", 0},   {"", 0}};
  for (auto const& [text, number] : numbers) EXPECT_EQ(ZYLString(text).toInt(), number) << text;

  for (char const* date : {"2024-01-15", "2024--"})
    EXPECT_TRUE(ZYLString::isvalid_date_string(date));
  for (char const* other : {"24-01-15", "2024-01", "2024-01-15-00"}) {
    EXPECT_FALSE(ZYLString::isvalid_date_string(other));
  }
}

TEST(String, EndsAtTheFirstNulAndIsPrintedWithALineBreak) {
  std::string const text("ab\0cd", 5);
  EXPECT_EQ(ZYLString(text).size(), 2);
  EXPECT_EQ(ZYLString(text.data(), 5).size(), 2);
  EXPECT_TRUE(ZYLString(nullptr, 0).isempty());
  std::ostringstream out;
  out << ZYLString("one") << ZYLString("two");
  pxg::geometry::log::printMsg(out, "three");
  EXPECT_EQ(out.str(), "one\ntwo\nthree\n");
}
