// The interface through which long operations report their progress to the host, and learn that the
// user wants to cancel.

#pragma once

#include <map>
#include <memory>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry {

/// Receives the progress of operations. The host implements this class. The library calls it only
/// on the thread that started the operation. Operations also accept a null pointer as reporter and
/// then report nothing.
class SHAPEKERNEL_EXPORT ProgressReporter {
 public:
  enum DefaultAnswerType : unsigned int { ANSWER_NONE = 0 };
  enum VerbosityLevel : unsigned int { VERBOSITY_QUIET = 0, VERBOSITY_NORMAL = 1 };

  virtual ~ProgressReporter() = default;

  virtual void beginReport(ZYLString const& title) = 0;
  virtual void endReport() = 0;
  /// Sets the number of steps of the stage that begins.
  virtual void setRange(unsigned int steps) = 0;
  /// Sets the name of the stage that begins.
  virtual void setMessage(ZYLString const& text) = 0;
  virtual void setUnits(ZYLString const& text) = 0;
  virtual void setStep(unsigned int step) = 0;
  virtual void incStep() = 0;
  virtual void incSteps(unsigned int count) = 0;
  /// Returns true when the user wants to cancel the operation. The library asks after setStep.
  virtual bool checkUserCancel() = 0;
  virtual void setAllowUserCancel(bool allowed) = 0;
  virtual bool isUserCancelAllowed() const = 0;
  virtual void beginBusy() = 0;
  virtual void endBusy() = 0;
  /// The library never calls this function or the next one. They remain because hosts may call
  /// them, and find them by their positions in the table of virtual functions.
  virtual void reserved() {}
  virtual bool reservedQuestion() { return false; }

  /// The verbosity is stored for the host alone: no operation of the library reads it.
  VerbosityLevel verbosityLevel() const { return m_verbosityLevel; }
  void setVerbosityLevel(VerbosityLevel level) { m_verbosityLevel = level; }

 protected:
  DefaultAnswerType const& defaultAnswer() const { return m_defaultAnswer; }
  void setDefaultAnswer(DefaultAnswerType const& answer) { m_defaultAnswer = answer; }

  /// These functions store answers that the user has given once for all questions with the same
  /// text. hasAnswerForAll returns false when there is no answer for the text.
  bool hasAnswerForAll(ZYLString const& text, bool& answer) const;
  void setAnswerForAll(ZYLString const& text, bool answer);
  void clearAnswersForAll();

 private:
  std::map<ZYLString, bool> m_answersForAll;
  DefaultAnswerType m_defaultAnswer = ANSWER_NONE;
  VerbosityLevel m_verbosityLevel = VERBOSITY_NORMAL;
};

}  // namespace pxg::geometry

/// A reporter for hosts that want to override only some functions. Pass vrnReporter() to the
/// library; it forwards all calls to the functions of this class. By default they print titles and
/// messages and never cancel.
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
