// The functions of platform.h for Linux.

#include "shapekernel/foundation/platform.h"

#include <malloc.h>
#include <pthread.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

namespace pxg::geometry::platform {

namespace {

/// What each priority level adds to the nice value of a normal thread. A lower nice value means a
/// higher priority.
constexpr struct { int level, nice; } LEVELS[] = {{-1, 2}, {0, 0}, {1, -2}, {2, -5}, {15, -10}};

/// Returns the nice value that stands for normal priority. It is that of the main thread, read at
/// the first call, when no thread has been given another level yet.
int normalNice() {
  static int const nice = getpriority(PRIO_PROCESS, static_cast<id_t>(getpid()));
  return nice;
}

}  // namespace

bool randomBytes(void* bytes, std::size_t size) {
  auto* at = static_cast<char*>(bytes);
  while (size) {
    ssize_t const got = getrandom(at, size, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    at += got;
    size -= static_cast<std::size_t>(got);
  }
  return true;
}

unsigned int processMark() {
  static std::atomic<unsigned int> mark{0};
  static bool const isKept = pthread_atfork(nullptr, nullptr, [] { ++mark; }) == 0;
  return isKept ? mark.load() : ++mark;
}

unsigned int coresPerMemoryNode() {
  cpu_set_t usable;
  if (sched_getaffinity(0, sizeof usable, &usable) != 0) return 0;
  std::set<std::string> cores, nodes;
  for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
    if (!CPU_ISSET(cpu, &usable)) continue;
    std::string const folder = "/sys/devices/system/cpu/cpu" + std::to_string(cpu);
    // All logical processors of a core name the same list of siblings, so the list identifies the
    // core.
    std::string core;
    if (!(std::ifstream(folder + "/topology/thread_siblings_list") >> core)) return 0;
    cores.insert(core);
    std::error_code failed;
    for (auto const& entry : std::filesystem::directory_iterator(folder, failed)) {
      std::string const name = entry.path().filename();
      if (name.starts_with("node")) nodes.insert(name);
    }
  }
  return static_cast<unsigned int>(cores.size() / (nodes.empty() ? 1 : nodes.size()));
}

ProcessMemory processMemory() {
  ProcessMemory memory;
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    // Example of a line: "VmRSS:     1234 kB".
    if (line.starts_with("VmRSS:")) memory.resident = std::stoull(line.substr(6)) * 1024;
    if (line.starts_with("VmHWM:")) memory.peakResident = std::stoull(line.substr(6)) * 1024;
  }
  return memory;
}

void returnFreedMemory() { malloc_trim(0); }

void preferLargePages(void* memory, std::size_t size) {
  static auto const pageSize = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));
  std::uintptr_t const begin = reinterpret_cast<std::uintptr_t>(memory) & -pageSize;
  std::uintptr_t const end = reinterpret_cast<std::uintptr_t>(memory) + size;
  madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

ThreadId currentThread() { return gettid(); }

bool setThreadLevel(ThreadId thread, int level) {
  int const normal = normalNice();
  for (auto const& entry : LEVELS) {
    if (entry.level != level) continue;
    return threadLevel(thread) == level ||
           setpriority(PRIO_PROCESS, static_cast<id_t>(thread), normal + entry.nice) == 0;
  }
  return false;
}

int threadLevel(ThreadId thread) {
  int const nice = getpriority(PRIO_PROCESS, static_cast<id_t>(thread)) - normalNice();
  int level = -1;
  for (auto const& entry : LEVELS) {
    if (nice <= entry.nice) level = entry.level;
  }
  return level;
}

}  // namespace pxg::geometry::platform
