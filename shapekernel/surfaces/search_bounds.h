#pragma once

#include <span>

#include "shapekernel/surfaces/axis.h"
#include "shapekernel/surfaces/descent.h"

namespace pxg::geometry {

/// The part of a direction in which a closest point is looked for.
///
/// Callers follow a periodic surface beyond its seam. Their bounds are moved by whole periods to
/// where the knots are, and may run on over the seam there: the search has parameters of its own.
class SearchBounds {
 public:
  /// A part of the domain, and what its parameters lack to those of the search.
  struct Part {
    double first;
    double last;
    double shift;
  };

  explicit SearchBounds(Axis const& axis);
  SearchBounds(Axis const& axis, double first, double last);
  SearchBounds(SearchBounds const&) = delete;
  SearchBounds& operator=(SearchBounds const&) = delete;

  SearchRange const& range() const { return m_range; }
  /// One, or two if the seam lies between the bounds.
  std::span<Part const> parts() const { return {m_parts, std::size_t(m_numParts)}; }

  /// From the caller's parameter to that of the search, and back.
  double enter(double t) const;
  double leave(double t) const;

 private:
  void runOnOverSeam(double last);

  Axis const& m_axis;
  double m_first, m_last;  ///< the caller's bounds
  double m_shift = 0;      ///< from the search's parameters to the caller's
  SearchRange m_range;
  Part m_parts[2];
  int m_numParts = 1;
  Array<double> m_knots;  ///< those of the domain and of its next turn
  Array<int> m_multiplicities;
};

}  // namespace pxg::geometry
