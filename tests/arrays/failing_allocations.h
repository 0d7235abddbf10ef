#pragma once

#include <new>

namespace pxg::geometry {

/// The number of allocations that succeed before one fails. Below 0, none fails.
extern int allocationsLeft;

/// Runs an operation and lets its allocation n fail, counted from 0. Returns false when the
/// operation has made fewer allocations, so that none has failed.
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
