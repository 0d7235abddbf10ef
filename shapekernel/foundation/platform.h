// Everything that the library needs from the operating system. All other code is standard C++.

#pragma once

#include <cstddef>

namespace pxg::geometry::platform {

/// Fills the memory with random bytes. Returns false when the system can't provide them.
bool randomBytes(void* bytes, std::size_t size);

/// Returns a number that differs between a process and the processes forked from it. Code that must
/// not reuse data after a fork, such as random numbers drawn in advance, compares it with an
/// earlier value. The call is cheap.
unsigned int processMark();

/// Returns the number of physical cores in one memory node (NUMA node). Counts only cores that the
/// process may use. Returns 0 when the number is unknown.
unsigned int coresPerMemoryNode();

/// The physical memory of this process in bytes: its present use and its highest use so far. A
/// value is 0 when unknown.
struct ProcessMemory {
  unsigned long long resident = 0;
  unsigned long long peakResident = 0;
};
ProcessMemory processMemory();

/// Returns freed memory to the operating system. This takes a while, so call it only after large
/// operations.
void returnFreedMemory();

/// Asks the system to provide this memory in large pages. Getting it in many small pages takes
/// longer than filling it. The system may ignore the request.
void preferLargePages(void* memory, std::size_t size);

/// The operating system's id of a thread. It is never 0.
using ThreadId = int;
ThreadId currentThread();

/// setThreadLevel sets the priority of a thread, threadLevel returns it. The levels are -1 below
/// normal, 0 normal, 1 above normal, 2 highest, 15 time critical. Normal is the priority with which
/// the process was started.
///
/// Every process may lower the priority of its threads. Raising a priority needs special rights,
/// even back to the old level. setThreadLevel returns false when the system refuses or there is no
/// such level.
bool setThreadLevel(ThreadId thread, int level);
int threadLevel(ThreadId thread);

}  // namespace pxg::geometry::platform
