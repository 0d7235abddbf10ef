#pragma once

#include <chrono>

namespace pxg::geometry {

/// A stopwatch that counts whole milliseconds and tells seconds.
class Timer {
 public:
  void start() { m_start = Clock::now(); }
  /// A second stop measures again from the same start.
  void stop() {
    m_last = current();
    m_total += m_last;
  }

  /// Since the last start, stopped or not.
  double current() const {
    using namespace std::chrono;
    return static_cast<double>(duration_cast<milliseconds>(Clock::now() - m_start).count()) / 1000;
  }
  /// The last interval from start to stop.
  double last() const { return m_last; }
  /// The sum of all intervals.
  double total() const { return m_total; }
  /// Forgets last and total; a running interval goes on.
  void reset() { m_last = m_total = 0; }

 private:
  using Clock = std::chrono::steady_clock;

  Clock::time_point m_start = Clock::now();
  double m_last = 0;
  double m_total = 0;
};

}  // namespace pxg::geometry
