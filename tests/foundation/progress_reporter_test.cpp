#include "shapekernel/foundation/progress_reporter.h"

#include <gtest/gtest.h>

using namespace pxg::geometry;

TEST(ProgressReporter, RemembersAnswersForAll) {
  // Makes the protected functions public, which hosts can call in their derived classes.
  struct Answers : ProgressReporter {
    using ProgressReporter::clearAnswersForAll;
    using ProgressReporter::defaultAnswer;
    using ProgressReporter::hasAnswerForAll;
    using ProgressReporter::setAnswerForAll;
    void beginReport(ZYLString const&) override {}
    void endReport() override {}
    void setRange(unsigned int) override {}
    void setMessage(ZYLString const&) override {}
    void setUnits(ZYLString const&) override {}
    void setStep(unsigned int) override {}
    void incStep() override {}
    void incSteps(unsigned int) override {}
    bool checkUserCancel() override { return false; }
    void setAllowUserCancel(bool) override {}
    bool isUserCancelAllowed() const override { return false; }
    void beginBusy() override {}
    void endBusy() override {}
  } answers;
  EXPECT_EQ(answers.verbosityLevel(), 1u);
  EXPECT_EQ(answers.defaultAnswer(), 0u);

  bool answer = true;
  EXPECT_FALSE(answers.hasAnswerForAll("Overwrite?", answer));
  EXPECT_TRUE(answer);
  answers.setAnswerForAll("Overwrite?", true);
  answers.setAnswerForAll("Overwrite?", false);
  Answers const copy = answers;
  answers.clearAnswersForAll();
  EXPECT_FALSE(answers.hasAnswerForAll("Overwrite?", answer));
  EXPECT_TRUE(copy.hasAnswerForAll("Overwrite?", answer));
  EXPECT_FALSE(answer);
}

TEST(ProgressReporter, TheLibraryCallsTheHostThroughAnAdapter) {
  struct Host : pxgVrnProgressReporter {
    void setAllowUserCancel(bool value) override { allowed = value; }
    bool isUserCancelAllowed() const override { return allowed; }
    bool allowed = true;
  } host;
  host.vrnReporter()->setVerbosityLevel(ProgressReporter::VERBOSITY_QUIET);
  Host copy = host;
  copy.vrnReporter()->setAllowUserCancel(false);
  EXPECT_FALSE(copy.vrnReporter()->isUserCancelAllowed());
  EXPECT_TRUE(host.vrnReporter()->isUserCancelAllowed());
  EXPECT_EQ(copy.vrnReporter()->verbosityLevel(), ProgressReporter::VERBOSITY_QUIET);

  testing::internal::CaptureStdout();
  host.vrnReporter()->beginReport("Tessellating Body");
  host.vrnReporter()->setMessage("faces");
  EXPECT_FALSE(host.vrnReporter()->checkUserCancel());
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Tessellating Body\n\nmessage: faces\n\n");
}
