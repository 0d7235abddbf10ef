#include "shapekernel/reduction/healing/coincident_edges.h"

#include <algorithm>
#include <compare>
#include <numeric>

namespace pxg::geometry {

namespace {

/// An edge in the list of its lower position: the index of the other position, whether the edge
/// leads back to the lower position, and its id.
struct Spoke {
  unsigned int other;
  bool returns;
  unsigned int edge;

  auto operator<=>(Spoke const&) const = default;
};

}  // namespace

CoincidentEdges::CoincidentEdges(std::span<unsigned int const> places)
    : m_runs(places.size(), NO_ID) {
  auto const forEachSpoke = [&](auto f) {
    for (std::size_t t = 0; t < places.size(); t += 3) {
      unsigned int const a = places[t], b = places[t + 1], c = places[t + 2];
      if (a == b || b == c || c == a || std::max({a, b, c}) == NO_ID) continue;
      for (unsigned int e = static_cast<unsigned int>(t); e < t + 3; ++e) {
        auto const [lower, upper] = std::minmax(places[e], places[edge::next(e)]);
        f(lower, Spoke{upper, places[e] == upper, e});
      }
    }
  };

  // Groups the edges by their lower position first. Sorting many short lists is faster than sorting
  // a single long one.
  std::vector<unsigned int> ends;
  forEachSpoke([&](unsigned int place, Spoke const&) {
    if (place >= ends.size()) ends.resize(std::max<std::size_t>(place + 1, 2 * ends.size()));
    ++ends[place];
  });
  std::vector<Spoke> spokes(std::reduce(ends.begin(), ends.end()));
  std::exclusive_scan(ends.begin(), ends.end(), ends.begin(), 0u);
  forEachSpoke([&](unsigned int place, Spoke const& spoke) { spokes[ends[place]++] = spoke; });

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
    auto const endOfPlace = spokes.begin() + end;
    std::sort(first, endOfPlace);
    while (first != endOfPlace) {
      auto const last = std::find_if(
          first, endOfPlace, [&, other = first->other](auto const& s) { return s.other != other; });
      auto const back = std::find_if(first, last, [](auto const& s) { return s.returns; });
      addRun(first, back);
      addRun(back, last);
      first = last;
    }
  }
  m_starts.push_back(static_cast<unsigned int>(m_edges.size()));
}

}  // namespace pxg::geometry
