// Implements ThreadPool.
//
// One mutex guards the jobs, their number and the flag that ends the pool. Workers sleep on one
// condition variable until there is a job. The thread that calls wait() sleeps on another one until
// no job is left.
//
// Waking a thread takes as long as running many small jobs. So schedule() wakes only one worker at
// a time. That worker wakes the next one when it finds more jobs than its own. wait() wakes all
// workers.

#include "shapekernel/foundation/thread_pool.h"

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <string>
#include <utility>

#include "shapekernel/foundation/progress_reporter.h"

namespace pxg::geometry {

namespace {

/// The priority levels that a code of setThreadPriority gives to the calling thread and to the
/// workers. platform::setThreadLevel explains the levels.
struct PriorityCode {
  int code, callingThread, workers;
};

/// All codes of setThreadPriority. Any other code counts as the first one.
constexpr PriorityCode PRIORITY_CODES[] = {
    {0, 0, -1}, {1, 0, 0},   {2, 0, 1},  {3, 0, 2},   {4, 0, 15},   {18, 1, 0},
    {19, 1, 2}, {20, 1, 15}, {35, 2, 2}, {36, 2, 15}, {52, 15, 15},
};

PriorityCode priorityCode(int code) {
  auto const* const found = std::ranges::find(PRIORITY_CODES, code, &PriorityCode::code);
  return found == std::end(PRIORITY_CODES) ? PRIORITY_CODES[0] : *found;
}

char const* levelName(int level) {
  switch (level) {
    case -1:
      return "BELOW_NORMAL";
    case 0:
      return "NORMAL";
    case 1:
      return "ABOVE_NORMAL";
    case 2:
      return "HIGHEST";
    default:
      return "TIME_CRITICAL";
  }
}

}  // namespace

unsigned int ThreadPoolBase::numSystemCPUs(bool hardwareThreads) {
  if (hardwareThreads) return std::thread::hardware_concurrency();
  static unsigned int const cores = platform::coresPerMemoryNode();
  return cores ? cores : std::thread::hardware_concurrency();
}

ThreadPool::ThreadPool(int threadCount, unsigned int updateIntervalMs, ProgressReporter* reporter)
    : ThreadPoolBase(threadCount, updateIntervalMs, reporter),
      m_requestedThreads(threadCount),
      m_updateInterval(updateIntervalMs),
      m_reporter(reporter) {}

ThreadPool::~ThreadPool() {
  try {
    ThreadPool::shutdown(true);
  } catch (...) {
    // Ignores exceptions of the last jobs: nobody waits for these jobs any more.
  }
}

// The new thread sets its own priority level. If the caller set it, it would have to wait until the
// thread has started, which can take longer than the jobs themselves.
ThreadPool::Worker::Worker(ThreadPool& pool)
    : level(PRIORITY_CODES[0].workers), thread([this, &pool, startLevel = level] {
        platform::ThreadId const id = platform::currentThread();
        platform::setThreadLevel(id, startLevel);
        systemId = id;
        systemId.notify_one();
        pool.run();
      }) {}

void ThreadPool::init(int threadCount) {
  if (m_stopped) return;
  reset();
  if (threadCount < 1) threadCount += static_cast<int>(std::thread::hardware_concurrency());
  for (int i = 0; i < std::max(threadCount, 1); ++i) m_workers.emplace_back(*this);
  setThreadPriority(m_priorityCode);
}

unsigned int ThreadPool::numThreads() const {
  if (m_workers.empty()) const_cast<ThreadPool*>(this)->init(m_requestedThreads);
  return static_cast<unsigned int>(m_workers.size());
}

std::thread::id ThreadPool::getThreadId(unsigned int workerIndex) const {
  return workerIndex < numThreads() ? m_workers[workerIndex].thread.get_id() : std::thread::id();
}

unsigned int ThreadPool::numRemainingJobs() {
  std::lock_guard const lock(m_mutex);
  return static_cast<unsigned int>(m_jobs.size());
}

void ThreadPool::schedule(std::function<void()> job) {
  // Replaces an empty job by one that throws the same exception as a call of the empty job would.
  // Otherwise, the worker that gets the empty job would take it as the signal to end.
  if (!job) job = [] { throw std::bad_function_call(); };
  if (m_workers.empty()) init(m_requestedThreads);
  std::lock_guard const lock(m_mutex);
  if (m_stopped) throw std::logic_error("a job for a thread pool that has been shut down");
  m_jobs.push_back(std::move(job));
  ++m_pending;
  wakeWorker();
}

/// Wakes one sleeping worker if there is something to do for it. The caller must hold the lock.
void ThreadPool::wakeWorker() {
  if ((m_jobs.empty() && !m_helpersWanted) || !m_sleeping || m_waking) return;
  m_waking = true;
  m_jobAvailable.notify_one();
}

std::function<void()> ThreadPool::getNextJob() {
  std::unique_lock lock(m_mutex);
  while (m_jobs.empty() && !m_helpersWanted && !m_stopped) {
    ++m_sleeping;
    m_jobAvailable.wait(lock);
    --m_sleeping;
    m_waking = false;
  }
  if (m_stopped) return {};
  std::function<void()> job;
  if (m_jobs.empty()) {
    --m_helpersWanted;
    ++m_pending;
    job = [work = m_sharedWork] { (*work)(); };
  } else {
    job = std::move(m_jobs.front());
    m_jobs.pop_front();
  }
  wakeWorker();
  return job;
}

void ThreadPool::run() {
  while (std::function<void()> job = getNextJob()) {
    runAndKeepException(job);
    job = nullptr;  // wait() must not return before the values captured by the job are freed
    std::lock_guard const lock(m_mutex);
    if (--m_pending == 0) m_allDone.notify_all();
  }
}

/// Calls `work`. If it throws, stores the exception for wait(), unless an earlier one is stored.
template <typename Work>
void ThreadPool::runAndKeepException(Work const& work) noexcept {
  try {
    work();
  } catch (...) {
    std::lock_guard const lock(m_mutex);
    if (!m_exception) m_exception = std::current_exception();
  }
}

void ThreadPool::wait() {
  std::unique_lock lock(m_mutex);
  if (!m_jobs.empty()) m_jobAvailable.notify_all();
  while (m_pending) {
    m_allDone.wait_for(lock, m_updateInterval, [this] { return m_pending == 0; });
    lock.unlock();
    // Stores an exception of the reporter instead of passing it on at once. The jobs still use data
    // of the caller, so wait() must not return before they have finished.
    runAndKeepException([this] { updateDataInMainThread(); });
    lock.lock();
  }
  if (m_exception) std::rethrow_exception(std::exchange(m_exception, nullptr));
}

void ThreadPool::runTogether(std::size_t mostThreads, std::function<void()> const& work) {
  // Asks for the number of threads only if more than one is wanted, because asking starts the
  // threads.
  if (mostThreads > 1) mostThreads = std::min<std::size_t>(mostThreads, numThreads());
  if (mostThreads <= 1) return work();
  {
    std::lock_guard const lock(m_mutex);
    m_sharedWork = &work;
    m_helpersWanted = mostThreads - 1;
    wakeWorker();
  }
  runAndKeepException(work);
  {
    // From now on no more workers may join, so that wait() doesn't wait for workers that are still
    // waking up.
    std::lock_guard const lock(m_mutex);
    m_helpersWanted = 0;
  }
  wait();
}

void ThreadPool::reset() {
  m_cancelled = false;
  m_progress = 0;
}

void ThreadPool::updateDataInMainThread() {
  if (!m_reporter) return;
  m_reporter->setStep(m_progress);
  if (m_reporter->checkUserCancel()) m_cancelled = true;
}

void ThreadPool::shutdown(bool waitFirst) {
  if (m_stopped) return;
  if (waitFirst) runAndKeepException([this] { wait(); });
  {
    std::lock_guard const lock(m_mutex);
    m_stopped = true;
  }
  m_jobAvailable.notify_all();
  for (Worker& worker : m_workers) worker.thread.join();
  m_pending = 0;  // jobs that have not started will never run, so wait() must not wait for them
  if (waitFirst && m_exception) std::rethrow_exception(std::exchange(m_exception, nullptr));
}

void ThreadPool::setThreadPriority(int code) {
  PriorityCode const levels = priorityCode(code);
  m_priorityCode = levels.code;
  if (m_workers.empty()) return;

  auto const set = [this](platform::ThreadId thread, int level, std::string const& name) {
    if (platform::setThreadLevel(thread, level) || !m_priorityCode) return;
    std::cout << "setting priority of " << name << " to " << levelName(level) << " failed"
              << std::endl;
  };
  std::cout << "setting main thread to priority = " << levelName(levels.callingThread) << std::endl;
  set(platform::currentThread(), levels.callingThread, "main thread");
  std::cout << "setting pool threads to priority = " << levelName(levels.workers) << std::endl;
  for (std::size_t i = 0; i < m_workers.size(); ++i) {
    if (std::exchange(m_workers[i].level, levels.workers) == levels.workers) continue;
    m_workers[i].systemId.wait(0);
    set(m_workers[i].systemId, levels.workers, "thread " + std::to_string(i));
  }
}

ThreadPoolDebug::ThreadPoolDebug(unsigned int threadCount, unsigned int updateIntervalMs,
                                 ProgressReporter* reporter)
    : ThreadPoolBase(threadCount, updateIntervalMs, reporter),
      m_threadCount(threadCount ? threadCount : numSystemCPUs(true)) {}

}  // namespace pxg::geometry
