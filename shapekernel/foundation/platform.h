// All that the library asks of the operating system. The rest is standard C++.

#pragma once

#include <cstddef>

namespace pxg::geometry::platform {

/// Fills the bytes at random; false when the system can't.
bool randomBytes(void* bytes, std::size_t size);

/// Milliseconds since the system started; wraps around.
unsigned int tickCount();

/// Physical cores, 0 when unknown.
unsigned int physicalCores();

/// Bytes of memory that the process uses, and used at its peak.
struct ProcessMemory {
  unsigned long long resident = 0;
  unsigned long long peakResident = 0;
  unsigned long long committed = 0;
  unsigned long long peakCommitted = 0;
};
ProcessMemory processMemory();

/// Levels of the thread pool's priority table: -1 below normal to 15 time critical. A native thread
/// is named by its system id.
using ThreadId = int;
ThreadId currentThread();
bool setThreadLevel(ThreadId thread, int level);

}  // namespace pxg::geometry::platform
