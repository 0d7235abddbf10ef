#include "shapekernel/foundation/progress_reporter.h"

#include <iostream>

namespace pxg::geometry {

bool ProgressReporter::hasAnswerForAll(ZYLString const& text, bool& answer) const {
  auto const found = m_answersForAll.find(text);
  if (found == m_answersForAll.end()) return false;
  answer = found->second;
  return true;
}

void ProgressReporter::setAnswerForAll(ZYLString const& text, bool answer) {
  m_answersForAll[text] = answer;
}

void ProgressReporter::clearAnswersForAll() { m_answersForAll.clear(); }

}  // namespace pxg::geometry

namespace {

/// Forwards every call to the adapter that owns this reporter.
class ForwardingReporter : public pxg::geometry::ProgressReporter {
 public:
  explicit ForwardingReporter(pxgVrnProgressReporter& adapter) : m_adapter(adapter) {}

  void beginReport(ZYLString const& title) override { m_adapter.beginReport(title); }
  void endReport() override { m_adapter.endReport(); }
  void setRange(unsigned int steps) override { m_adapter.setRange(steps); }
  void setMessage(ZYLString const& text) override { m_adapter.setMessage(text); }
  void setUnits(ZYLString const& text) override { m_adapter.setUnits(text); }
  void setStep(unsigned int step) override { m_adapter.setStep(step); }
  void incStep() override { m_adapter.incStep(); }
  void incSteps(unsigned int count) override { m_adapter.incSteps(count); }
  bool checkUserCancel() override { return m_adapter.checkUserCancel(); }
  void setAllowUserCancel(bool allowed) override { m_adapter.setAllowUserCancel(allowed); }
  bool isUserCancelAllowed() const override { return m_adapter.isUserCancelAllowed(); }
  void beginBusy() override { m_adapter.beginBusy(); }
  void endBusy() override { m_adapter.endBusy(); }

 private:
  pxgVrnProgressReporter& m_adapter;
};

}  // namespace

pxgVrnProgressReporter::pxgVrnProgressReporter()
    : m_inner(std::make_unique<ForwardingReporter>(*this)) {}

// A copy gets an m_inner of its own, because m_inner forwards its calls to the object that owns it.
// Copies only the values that are stored in m_inner, such as the verbosity.
pxgVrnProgressReporter::pxgVrnProgressReporter(pxgVrnProgressReporter const& other)
    : pxgVrnProgressReporter() {
  *m_inner = *other.m_inner;
}

pxgVrnProgressReporter& pxgVrnProgressReporter::operator=(pxgVrnProgressReporter const& other) {
  *m_inner = *other.m_inner;
  return *this;
}

pxgVrnProgressReporter::~pxgVrnProgressReporter() = default;

// Writing a ZYLString ends the line already. The empty line that std::endl adds is part of the
// output that hosts expect.
void pxgVrnProgressReporter::beginReport(ZYLString const& title) {
  std::cout << title << std::endl;
}

void pxgVrnProgressReporter::setMessage(ZYLString const& text) {
  std::cout << "message: " << text << std::endl;
}
