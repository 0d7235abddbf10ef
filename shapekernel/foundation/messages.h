// Messages for hosts that ask for them, by the level that a host sets.

#pragma once

#include <iostream>

#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry::log {

/// The text with the values in the places of %1, %2 and so on.
template <typename... Values>
ZYLString filledIn(char const* text, Values const&... values) {
  ZYLString message(text);
  ((message = message.arg(values)), ...);
  return message;
}

/// Prints a line when the verbosity of the host reaches the level of the message.
template <typename... Values>
void tell(int verbosity, int level, char const* text, Values const&... values) {
  if (verbosity >= level) printMsg(std::cout, filledIn(text, values...));
}

}  // namespace pxg::geometry::log
