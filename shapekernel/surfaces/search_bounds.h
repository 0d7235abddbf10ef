#pragma once

#include <span>

#include "shapekernel/surfaces/axis.h"
#include "shapekernel/surfaces/descent.h"

namespace pxg::geometry {

/// The range of one parameter in which a closest point is searched.
///
/// On a periodic surface, the caller's bounds may lie outside the domain. They are then moved by
/// whole periods into the domain, or as close to it as possible. The moved range may still extend
/// across the end of the domain. So the search uses parameters of its own, and this class converts
/// between them and the caller's.
class SearchBounds {
 public:
  /// A part of the domain that is searched. If the searched range extends across the end of the
  /// domain, it has two parts. The second one lies at the start of the domain, and its `shift` is
  /// one period: added to parameters of this part, it makes them continue the first part.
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
  /// Returns the searched parts of the domain. There are two if the searched range extends across
  /// the end of the domain, otherwise one.
  std::span<Part const> parts() const { return {m_parts, std::size_t(m_numParts)}; }

  /// On a periodic surface, move a parameter by whole periods: toSearch moves it into the range of
  /// the search, toCaller back into the bounds that the caller gave.
  double toSearch(double t) const;
  double toCaller(double t) const;

 private:
  void extendAcrossSeam(double last);

  Axis const& m_axis;
  double m_first, m_last;  ///< the bounds given by the caller
  /// What is subtracted from the caller's parameters to get those of the search: a number of whole
  /// periods.
  double m_shift = 0;
  SearchRange m_range;
  Part m_parts[2];
  int m_numParts = 1;
  Array<double> m_knots;  ///< the knots of the domain and of its next period
  Array<int> m_multiplicities;
};

}  // namespace pxg::geometry
