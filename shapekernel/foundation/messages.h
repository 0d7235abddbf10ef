// Prints messages to the standard output, as far as the verbosity that the host has set allows.

#pragma once

#include <iostream>

#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry::log {

/// Returns the text with its placeholders (%1, %2 and so on) replaced by the values, from left to
/// right.
template <typename... Values>
ZYLString filledIn(char const* text, Values const&... values) {
  ZYLString message(text);
  ((message = message.arg(values)), ...);
  return message;
}

/// Prints the text as one line when `verbosity` is at least `level`.
template <typename... Values>
void tell(int verbosity, int level, char const* text, Values const&... values) {
  if (verbosity >= level) printMsg(std::cout, filledIn(text, values...));
}

}  // namespace pxg::geometry::log
