// The byte buffers that each thread keeps for itself (thread-local storage of the thread pools).

#include <map>

#include "shapekernel/foundation/thread_pool.h"

namespace pxg::geometry {

namespace {

// A std::map, because references to its buffers stay valid when other buffers are added.
std::map<unsigned long long, std::vector<unsigned char>>& buffers() {
  thread_local std::map<unsigned long long, std::vector<unsigned char>> ofThisThread;
  return ofThisThread;
}

}  // namespace

void ThreadPoolBase::initializeThreadLocalStorage(unsigned long long key, unsigned long long size) {
  std::vector<unsigned char>& buffer = buffers()[key];
  if (buffer.size() < size) buffer.resize(size);
}

std::vector<unsigned char>& ThreadPoolBase::threadLocalStorage(unsigned long long key) {
  return buffers()[key];
}

unsigned long long ThreadPoolBase::sizeOfThreadLocalStorage(unsigned long long key) {
  return buffers()[key].size();
}

void ThreadPoolBase::resetThreadLocalStorage() { buffers().clear(); }

void ThreadPoolBase::resetThreadLocalStorage(unsigned long long key) { buffers().erase(key); }

void ThreadPoolBase::resetThreadLocalStorage(ThreadPoolBase* pool) {
  if (!pool) return;
  for (unsigned int i = pool->numThreads(); i > 0; --i) {
    pool->schedule([] { resetThreadLocalStorage(); });
  }
  pool->wait();
}

}  // namespace pxg::geometry
