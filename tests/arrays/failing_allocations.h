#pragma once

#include <new>

namespace pxg::geometry {

/// Allocations of this program until the one that fails; below 0 none does.
extern int allocationsLeft;

/// Lets allocation n of an operation fail, the first for n = 0. Returns whether it came to that.
template <typename Operation>
bool failsAtAllocation(int n, Operation const& operation) {
  allocationsLeft = n;
  try {
    operation();
  } catch (std::bad_alloc const&) {
  }
  bool const hasFailed = allocationsLeft < 0;
  allocationsLeft = -1;
  return hasFailed;
}

}  // namespace pxg::geometry
