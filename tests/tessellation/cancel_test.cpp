// Tests what a run reports about its progress, and that the host can cancel it at any stage.

#include <gtest/gtest.h>

#include <limits>
#include <stdexcept>
#include <vector>

#include "tests/tessellation/shapes.h"

namespace pxg::geometry {
namespace {

/// A reporter that cancels the run when it is asked for the n-th time, where n is `atQuestion`, and
/// each time after that. It also checks that no step is larger than the announced range.
class Canceller : public ProgressReporter {
 public:
  explicit Canceller(int atQuestion) : m_left(atQuestion) {}
  int numOpenReports() const { return m_numOpenReports; }
  bool hasCancelled() const { return m_left <= 0; }

  void beginReport(ZYLString const&) override { ++m_numOpenReports; }
  void endReport() override { --m_numOpenReports; }
  void setRange(unsigned int steps) override { m_range = steps; }
  void setMessage(ZYLString const&) override {}
  void setUnits(ZYLString const&) override {}
  void setStep(unsigned int step) override { EXPECT_LE(step, m_range); }
  void incStep() override {}
  void incSteps(unsigned int) override {}
  bool checkUserCancel() override { return --m_left <= 0; }
  void setAllowUserCancel(bool) override {}
  bool isUserCancelAllowed() const override { return true; }
  void beginBusy() override {}
  void endBusy() override {}

 private:
  int m_left;
  int m_numOpenReports = 0;
  unsigned int m_range = 0;
};

TEST(BodyTessellator, ARunAfterACancelGivesTheMeshOfAnUntouchedBody) {
  Body body = makePlateWithHoles(2, 20);
  linkAll(body);
  std::string const expected = fingerprint(tessellate(body));
  int numCancelled = 0;
  for (int question = 1; question < 10000; question += 1 + question / 4) {
    SCOPED_TRACE(question);
    body.clearSamples(3);
    Tessellation result = withEmptyMeshes(body);
    BodyTessellator::FaceConfigMap faceConfigs;
    Canceller reporter(question);
    BodyTessellator tessellator(result.faces, {}, body, faceConfigs, false, false, &reporter);
    bool const isDone = tessellator.tessellate(nullptr);
    EXPECT_EQ(reporter.numOpenReports(), 0);
    EXPECT_EQ(isDone, !reporter.hasCancelled());
    if (isDone) break;
    ++numCancelled;

    BodyTessellator again(result.faces, {}, body, faceConfigs, false, false, nullptr);
    result.global = again.getGlobalMesh(nullptr);
    EXPECT_EQ(fingerprint(result), expected);
  }
  EXPECT_GT(numCancelled, 5);
}

/// A reporter that throws at a given progress report. Counts only the reports since trim segments
/// began to be sampled.
class Thrower final : public Canceller {
 public:
  explicit Thrower(int atReport) : Canceller(std::numeric_limits<int>::max()), m_left(atReport) {}
  void setMessage(ZYLString const& text) override {
    m_isCounting |= text.nativeString() == "Tessellating trimming loops";
  }
  void setStep(unsigned int) override {
    if (m_isCounting && --m_left == 0) throw std::runtime_error("enough");
  }

 private:
  int m_left;
  bool m_isCounting = false;
};

TEST(BodyTessellator, AReporterThatThrowsLeavesLinesAndPointsAsTheyAre) {
  Body body = makePlateWithHoles(6, 5);
  linkAll(body);
  std::string const expectedMesh = fingerprint(tessellate(body));
  auto const linesOf = [&] {
    std::vector<Array<double>> lines;
    for (int i = 0; i < body.numFaces(); ++i) {
      lines.push_back(body.face(i)->surface()->sampleSlotU(0));
      lines.push_back(body.face(i)->surface()->sampleSlotV(0));
    }
    return lines;
  };
  auto const expectedLines = linesOf();
  for (int report = 1; report <= 20; ++report) {
    SCOPED_TRACE(report);
    body.clearSamples(3);
    Tessellation const result = withEmptyMeshes(body);
    BodyTessellator::FaceConfigMap faceConfigs;
    Thrower reporter(report);
    BodyTessellator tessellator(result.faces, {}, body, faceConfigs, true, 2, false, &reporter);
    EXPECT_THROW(tessellator.tessellate(nullptr), std::runtime_error);
    EXPECT_EQ(linesOf(), expectedLines);
    EXPECT_EQ(fingerprint(tessellate(body)), expectedMesh);
  }
}

TEST(BodyTessellator, ReportedStepsStayWithinTheRangeOfEachStage) {
  Body body = makePlateWithHoles(2, 20);
  linkAll(body);
  Tessellation const result = withEmptyMeshes(body);
  BodyTessellator::FaceConfigMap faceConfigs;
  Canceller reporter(std::numeric_limits<int>::max());
  BodyTessellator tessellator(result.faces, {}, body, faceConfigs, true, 2, false, &reporter);
  EXPECT_TRUE(tessellator.tessellate(nullptr));
}

}  // namespace
}  // namespace pxg::geometry
