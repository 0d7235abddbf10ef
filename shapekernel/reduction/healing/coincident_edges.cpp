#include "shapekernel/reduction/healing/coincident_edges.h"

#include <algorithm>
#include <compare>
#include <numeric>

namespace pxg::geometry {

namespace {

/// An edge between two positions, as it is listed at the position with the lower index. `other` is
/// the index of the other position. `returns` is true when the edge runs from the higher to the
/// lower index.
struct Spoke {
  unsigned int other;
  bool returns;
  unsigned int edge;

  auto operator<=>(Spoke const&) const = default;
};

}  // namespace

CoincidentEdges::CoincidentEdges(std::span<unsigned int const> positions)
    : m_runs(positions.size(), NO_ID) {
  auto const forEachSpoke = [&](auto f) {
    for (std::size_t t = 0; t < positions.size(); t += 3) {
      unsigned int const a = positions[t], b = positions[t + 1], c = positions[t + 2];
      if (a == b || b == c || c == a || std::max({a, b, c}) == NO_ID) continue;
      for (unsigned int e = static_cast<unsigned int>(t); e < t + 3; ++e) {
        auto const [lower, upper] = std::minmax(positions[e], positions[edge::next(e)]);
        f(lower, Spoke{upper, positions[e] == upper, e});
      }
    }
  };

  // Puts each edge into a list for the lower of its two position indices. Each list is sorted
  // later, which is faster than sorting a single long one.
  std::vector<unsigned int> ends;
  forEachSpoke([&](unsigned int position, Spoke const&) {
    if (position >= ends.size()) ends.resize(std::max<std::size_t>(position + 1, 2 * ends.size()));
    ++ends[position];
  });
  std::vector<Spoke> spokes(std::reduce(ends.begin(), ends.end()));
  std::exclusive_scan(ends.begin(), ends.end(), ends.begin(), 0u);
  forEachSpoke(
      [&](unsigned int position, Spoke const& spoke) { spokes[ends[position]++] = spoke; });

  m_edges.reserve(spokes.size());
  auto const addRun = [&](auto first, auto last) {
    m_starts.push_back(static_cast<unsigned int>(m_edges.size()));
    for (; first != last; ++first) {
      m_runs[first->edge] = static_cast<unsigned int>(m_starts.size()) - 1;
      m_edges.push_back(first->edge);
    }
  };
  auto first = spokes.begin();
  for (unsigned int const end : ends) {
    auto const endOfPosition = spokes.begin() + end;
    std::sort(first, endOfPosition);
    while (first != endOfPosition) {
      auto const last =
          std::find_if(first, endOfPosition,
                       [&, other = first->other](auto const& s) { return s.other != other; });
      auto const back = std::find_if(first, last, [](auto const& s) { return s.returns; });
      addRun(first, back);
      addRun(back, last);
      first = last;
    }
  }
  m_starts.push_back(static_cast<unsigned int>(m_edges.size()));
}

}  // namespace pxg::geometry
