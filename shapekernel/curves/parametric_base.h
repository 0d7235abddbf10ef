// The common base of parametric curves and surfaces: default tolerances, and the features that
// speed up evaluation.

#pragma once

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

class SHAPEKERNEL_EXPORT ParametricBase {
 public:
  /// Evaluation features: data that is computed in advance to speed up evaluation. Each is a bit,
  /// and functions take several as a mask. Curves and surfaces can be evaluated without them, but
  /// more slowly.
  static constexpr int EVAL_NURBS = 1;   // knots, each repeated as often as its multiplicity
  static constexpr int EVAL_BEZIER = 2;  // Bezier segments of a curve, Bezier patches of a surface
  static constexpr int EVAL_FIXED_PARAMETER = 4;  // isolines of a surface; curves ignore this bit
  static constexpr int EVAL_NUM_SAMPLES_ESTIMATION = 0x100;

  static constexpr double m_doubleEpsilon = 0x1p-24;
  static constexpr double m_doublePointEpsilon = 1e-4;
  static constexpr float m_floatEpsilon = 0x1p-19f;
  static constexpr float m_floatPointEpsilon = 1e-4f;
  // Largest angle between tangents at a knot that counts as smooth, in degrees.
  static constexpr double m_g1MaxAngle = 0.1;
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

  /// Switches on the features in the mask that are off, and returns the bits of these. Pass the
  /// returned value to disableEvaluation later, so that features which somebody else enabled stay
  /// on.
  virtual int enableEvaluation(int features) const = 0;
  virtual void disableEvaluation(int features) const = 0;

 protected:
  /// Records whether the object is being edited. A copy of the object starts with a fresh state,
  /// because the edit concerns only the original.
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

/// The base class of NURBSCurve<V>. V is the type of a homogeneous point: the coordinates times the
/// weight, followed by the weight.
template <typename V>
class ParametricCurve : public ParametricBase {};

/// The base class of NURBSSurface. V is the type of a homogeneous point: the coordinates times the
/// weight, followed by the weight.
template <typename V>
class ParametricSurface : public ParametricBase {};

}  // namespace pxg::geometry
