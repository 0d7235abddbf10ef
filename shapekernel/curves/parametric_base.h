// What parametric curves and surfaces share: the library's tolerances and the switches of their
// evaluation features.

#pragma once

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT ParametricBase {
 public:
  /// Evaluation features, bits of a mask. An object evaluates without them too, only slower.
  static constexpr int EVAL_NURBS = 1;            // unrolled knots
  static constexpr int EVAL_BEZIER = 2;           // segments of a curve, patches of a surface
  static constexpr int EVAL_FIXED_PARAMETER = 4;  // isolines, surfaces only
  static constexpr int EVAL_NUM_SAMPLES_ESTIMATION = 0x100;

  static constexpr double m_doubleEpsilon = 0x1p-24;
  static constexpr double m_doublePointEpsilon = 1e-4;
  static constexpr float m_floatEpsilon = 0x1p-19f;
  static constexpr float m_floatPointEpsilon = 1e-4f;
  static constexpr double m_g1MaxAngle = 0.1;  // degrees
  static constexpr double m_doubleEpsilonSqr = m_doubleEpsilon * m_doubleEpsilon;
  static constexpr double m_doublePointEpsilonSqr = m_doublePointEpsilon * m_doublePointEpsilon;
  static constexpr float m_floatEpsilonSqr = float(double(m_floatEpsilon) * m_floatEpsilon);
  static constexpr float m_floatPointEpsilonSqr =
      float(double(m_floatPointEpsilon) * m_floatPointEpsilon);

  static double const& doubleEpsilon() { return m_doubleEpsilon; }
  static double const& doublePointEpsilon() { return m_doublePointEpsilon; }
  static float const& floatEpsilon() { return m_floatEpsilon; }
  static float const& floatPointEpsilon() { return m_floatPointEpsilon; }
  static double const& g1MaxAngle() { return m_g1MaxAngle; }
  static double const& squaredDoubleEpsilon() { return m_doubleEpsilonSqr; }
  static double const& squaredDoublePointEpsilon() { return m_doublePointEpsilonSqr; }
  static float const& squaredFloatEpsilon() { return m_floatEpsilonSqr; }
  static float const& squaredFloatPointEpsilon() { return m_floatPointEpsilonSqr; }

  virtual ~ParametricBase();

  /// Builds the features of the mask that are off and returns their bits: hand exactly these to
  /// disableEvaluation, so that what others enabled stays on.
  virtual int enableEvaluation(int features) const = 0;
  virtual void disableEvaluation(int features) const = 0;

 protected:
  /// What happens to this object, not its shape: another one never takes it over.
  struct EditState {
    int numOpen = 0;
    bool isEditing = false;

    EditState() = default;
    EditState(EditState const&) noexcept {}
    EditState& operator=(EditState const&) noexcept { return *this; }
  };

  ParametricBase() = default;
  ParametricBase(ParametricBase const&) = default;
  ParametricBase& operator=(ParametricBase const&) = default;
};

/// A curve over the homogeneous point type V.
template <typename V>
class ParametricCurve : public ParametricBase {};

/// A surface over the homogeneous point type V.
template <typename V>
class ParametricSurface : public ParametricBase {};

}  // namespace pxg::geometry
