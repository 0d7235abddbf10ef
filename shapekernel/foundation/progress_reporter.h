// How long operations tell the host about their progress and learn that the user cancels.

#pragma once

#include <map>
#include <memory>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry {

/// The host implements it. The library calls it only from the thread that started the operation;
/// where a reporter is null, nothing is reported.
class SHAPEKERNEL_EXPORT ProgressReporter {
 public:
  enum DefaultAnswerType : unsigned int { ANSWER_NONE = 0 };
  enum VerbosityLevel : unsigned int { VERBOSITY_QUIET = 0, VERBOSITY_NORMAL = 1 };

  virtual ~ProgressReporter() = default;

  virtual void beginReport(ZYLString const& title) = 0;
  virtual void endReport() = 0;
  /// The number of steps of the stage that follows.
  virtual void setRange(unsigned int steps) = 0;
  /// The name of the stage that follows.
  virtual void setMessage(ZYLString const& text) = 0;
  virtual void setUnits(ZYLString const& text) = 0;
  virtual void setStep(unsigned int step) = 0;
  virtual void incStep() = 0;
  virtual void incSteps(unsigned int count) = 0;
  /// True when the user wants the operation cancelled; asked after setStep.
  virtual bool checkUserCancel() = 0;
  virtual void setAllowUserCancel(bool allowed) = 0;
  virtual bool isUserCancelAllowed() const = 0;
  virtual void beginBusy() = 0;
  virtual void endBusy() = 0;
  /// The library calls neither of these two; they keep their places for hosts that do.
  virtual void reserved() {}
  virtual bool reservedQuestion() { return false; }

  /// Kept for hosts; no operation reads it.
  VerbosityLevel verbosityLevel() const { return m_verbosityLevel; }
  void setVerbosityLevel(VerbosityLevel level) { m_verbosityLevel = level; }

 protected:
  DefaultAnswerType const& defaultAnswer() const { return m_defaultAnswer; }
  void setDefaultAnswer(DefaultAnswerType const& answer) { m_defaultAnswer = answer; }

  /// Answers that the user gave once for all questions of one text.
  bool hasAnswerForAll(ZYLString const& text, bool& answer) const;
  void setAnswerForAll(ZYLString const& text, bool answer);
  void clearAnswersForAll();

 private:
  std::map<ZYLString, bool> m_answersForAll;
  DefaultAnswerType m_defaultAnswer = ANSWER_NONE;
  VerbosityLevel m_verbosityLevel = VERBOSITY_NORMAL;
};

}  // namespace pxg::geometry

/// A reporter for hosts that override only what they need: pass vrnReporter() to the library, which
/// then calls the operations here. By default it prints titles and messages and never cancels.
class SHAPEKERNEL_EXPORT pxgVrnProgressReporter {
 public:
  pxgVrnProgressReporter();
  pxgVrnProgressReporter(pxgVrnProgressReporter const& other);
  pxgVrnProgressReporter& operator=(pxgVrnProgressReporter const& other);
  virtual ~pxgVrnProgressReporter();

  virtual void beginReport(ZYLString const& title);
  virtual void endReport() {}
  virtual void setRange(unsigned int) {}
  virtual void setMessage(ZYLString const& text);
  virtual void setUnits(ZYLString const&) {}
  virtual void setStep(unsigned int) {}
  virtual void incStep() {}
  virtual void incSteps(unsigned int) {}
  virtual bool checkUserCancel() { return false; }
  virtual void setAllowUserCancel(bool) {}
  virtual bool isUserCancelAllowed() const { return false; }
  virtual void beginBusy() {}
  virtual void endBusy() {}

  pxg::geometry::ProgressReporter* vrnReporter() { return m_inner.get(); }

 private:
  std::unique_ptr<pxg::geometry::ProgressReporter> m_inner;
};
