#pragma once

#include <chrono>

namespace pxg::geometry {

/// A stopwatch that measures in whole milliseconds and returns seconds.
class Timer {
 public:
  void start() { m_start = Clock::now(); }
  /// Ends a measurement and adds it to the total. A second call without start() in between measures
  /// again from the same start.
  void stop() {
    m_last = current();
    m_total += m_last;
  }

  /// Returns the seconds since the last start(), whether or not stop() has been called.
  double current() const {
    using namespace std::chrono;
    return static_cast<double>(duration_cast<milliseconds>(Clock::now() - m_start).count()) / 1000;
  }
  /// Returns the seconds between start() and stop() in the last measurement.
  double last() const { return m_last; }
  /// Returns the sum of all measurements in seconds.
  double total() const { return m_total; }
  /// Sets last() and total() to 0. A measurement that is running continues.
  void reset() { m_last = m_total = 0; }

 private:
  using Clock = std::chrono::steady_clock;

  Clock::time_point m_start = Clock::now();
  double m_last = 0;
  double m_total = 0;
};

}  // namespace pxg::geometry
