// How an operation talks to its reporter: a report from beginning to end, and in it stages, each
// with a range that its steps keep to.

#pragma once

#include <algorithm>
#include <cstddef>

#include "shapekernel/foundation/progress_reporter.h"

namespace pxg::geometry {

/// Between the beginning of a report and its end, however that comes.
class Report {
 public:
  /// The reporter may be null, here and below.
  Report(ProgressReporter* reporter, char const* title) : m_reporter(reporter) {
    if (m_reporter) m_reporter->beginReport(title);
  }
  ~Report() {
    if (m_reporter) m_reporter->endReport();
  }
  Report(Report const&) = delete;
  Report& operator=(Report const&) = delete;

 private:
  ProgressReporter* m_reporter;
};

/// The steps of one stage after another.
class StageSteps {
 public:
  explicit StageSteps(ProgressReporter* reporter) : m_reporter(reporter) {}

  void begin(ZYLString const& message, std::size_t numSteps) {
    m_numSteps = static_cast<unsigned int>(numSteps);
    if (!m_reporter) return;
    m_reporter->setMessage(message);
    m_reporter->setRange(m_numSteps);
  }
  void show(std::size_t step) const {
    if (m_reporter) m_reporter->setStep(std::min(static_cast<unsigned int>(step), m_numSteps));
  }
  /// The same; false when the user cancels.
  bool reach(std::size_t step) const {
    show(step);
    return !m_reporter || !m_reporter->checkUserCancel();
  }

 private:
  ProgressReporter* m_reporter;
  unsigned int m_numSteps = 0;
};

}  // namespace pxg::geometry
