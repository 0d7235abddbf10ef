#include "shapekernel/brep/prepared_evaluation.h"

#include <gtest/gtest.h>

#include "tests/brep/shapes.h"

namespace pxg::geometry {
namespace {

TEST(PreparedEvaluation, RestoresTheFormerFeaturesOfEveryPart) {
  constexpr int FEATURES =
      ParametricBase::EVAL_BEZIER | ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION;
  Body body;
  addBox(body, {0, 0, 0}, {1, 2, 3});
  Body::Face& face = *body.face(0);
  Face::TrimLoopSegment const& cut =
      *face.createUvCutSegment(Face::DomainCurve::createLine({0, 0}, {1, 1}, 0, 1), 0);
  face.surface()->enableEvaluation(ParametricBase::EVAL_BEZIER);
  {
    PreparedEvaluation const prepared(body, FEATURES, {0});
    EXPECT_EQ(enabledFeatures(*face.surface()), FEATURES);
    EXPECT_EQ(enabledFeatures(*face.trimmingLoop(0)->segment(2)), FEATURES);
    EXPECT_EQ(enabledFeatures(cut), FEATURES);
    EXPECT_EQ(enabledFeatures(*body.face(1)->surface()), 0);
  }
  EXPECT_EQ(enabledFeatures(*face.surface()), ParametricBase::EVAL_BEZIER);
  EXPECT_EQ(enabledFeatures(*face.trimmingLoop(0)->segment(2)), 0);
  EXPECT_EQ(enabledFeatures(cut), 0);
}

}  // namespace
}  // namespace pxg::geometry
