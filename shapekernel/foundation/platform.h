// All that the library asks of the operating system. The rest is standard C++.

#pragma once

#include <cstddef>

namespace pxg::geometry::platform {

/// Fills the bytes at random; false when the system can't.
bool randomBytes(void* bytes, std::size_t size);

/// Differs between a process and those forked from it: for what they must not share. Cheap to ask.
unsigned int processMark();

/// Physical cores of one memory node, of those that the process may use; 0 when unknown.
unsigned int coresPerMemoryNode();

/// Bytes of memory that the process uses, and used at its peak; 0 when unknown.
struct ProcessMemory {
  unsigned long long resident = 0;
  unsigned long long peakResident = 0;
};
ProcessMemory processMemory();

/// Hands freed memory back to the system, which takes a while: for after large steps only.
void returnFreedMemory();

/// A hint to back memory by large pages: getting it in small ones takes longer than filling it.
void preferLargePages(void* memory, std::size_t size);

/// The system's number of a thread; never 0.
using ThreadId = int;
ThreadId currentThread();

/// Levels of priority: -1 below normal, 0 normal, 1 above normal, 2 highest, 15 time critical.
/// Normal is what the process was started with. Any thread may be lowered, but it takes special
/// rights to raise one, also back to where it was: false when the system refuses.
bool setThreadLevel(ThreadId thread, int level);
int threadLevel(ThreadId thread);

}  // namespace pxg::geometry::platform
