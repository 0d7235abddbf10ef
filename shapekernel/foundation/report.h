// Helps operations to report their progress. A report lasts from the beginning of an operation to
// its end. It consists of stages, each with a number of steps.

#pragma once

#include <algorithm>
#include <cstddef>

#include "shapekernel/foundation/progress_reporter.h"

namespace pxg::geometry {

/// Begins a report, and ends it in the destructor, so that it also ends after an exception.
class Report {
 public:
  /// Begins the report. Reports nothing when the reporter is null.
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

/// Reports the steps of the current stage. begin() starts the next stage. Reports nothing when the
/// reporter is null.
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
  /// Reports that the stage has reached the given step. Returns false when the user wants to
  /// cancel.
  bool reach(std::size_t step) const {
    show(step);
    return !m_reporter || !m_reporter->checkUserCancel();
  }

 private:
  ProgressReporter* m_reporter;
  unsigned int m_numSteps = 0;
};

}  // namespace pxg::geometry
