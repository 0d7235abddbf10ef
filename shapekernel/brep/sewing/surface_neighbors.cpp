// Links surfaces that touch along whole sides of their domains, and finds the surface rows that
// they form.
//
// Two sides can only lie on each other if they have the same end points. So the corners of all
// surfaces are numbered, equal corners get the same number, and only sides between the same two
// corners are compared.

#include <algorithm>
#include <functional>
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "shapekernel/brep/model_lengths.h"
#include "shapekernel/brep/prepared_evaluation.h"
#include "shapekernel/brep/segment_list.h"
#include "shapekernel/brep/sewing/close_pairs.h"
#include "shapekernel/foundation/no_id.h"
#include "shapekernel/mesh/nearest_index.h"

namespace pxg::geometry {

namespace {

using Surface = Face::Surface;

/// The corners at which each side of the domain starts and ends when it runs counter-clockwise. The
/// numbers are indices into the result of cornersOf.
constexpr std::array<std::array<int, 2>, side::COUNT> ENDS{{{3, 1}, {0, 2}, {1, 0}, {2, 3}}};

/// Returns a side of the domain as a line in the direction of the rising parameter.
Face::DomainCurve lineAlong(Surface const& surface, unsigned int side) {
  BoundingBox<Vec2<double>> const domain = surface.boundingBox2D();
  auto const [k, isUpper] = side::BOUNDS[side];
  Vec2<double> start = domain.min, end = domain.max;
  start[k] = end[k] = isUpper ? domain.max[k] : domain.min[k];
  return Face::DomainCurve::createLine(start, end, 0, 1);
}

/// A side of a surface with samples for comparisons. Sides that are too short have no samples and
/// match nothing.
class SampledSide {
 public:
  SampledSide(Surface const& surface, unsigned int side, double tolerance)
      : m_side(side), m_line(lineAlong(surface, side)) {
    m_line.enableEvaluation(ParametricBase::EVAL_BEZIER |
                            ParametricBase::EVAL_NUM_SAMPLES_ESTIMATION);
    double const unit = unitOf(surface);
    double const length = surface.arcLength(m_line, lengths::ROUGH_SAMPLING * unit);
    if (!(length >= lengths::SHORTEST_SIDE * unit)) return;
    Array<double> parameters;
    Face::prepareCheckAdjacencyData(parameters, m_samples, &m_line, &surface, tolerance);
  }
  SampledSide(SampledSide const&) = delete;
  SampledSide& operator=(SampledSide const&) = delete;

  /// Returns the orientation code (side.h) of two sides that lie on each other, or NO_ID if they
  /// don't. `sqrDeviation` receives the largest squared distance between them.
  unsigned int compare(SampledSide& other, double tolerance, double& sqrDeviation) {
    Array<double> parameters;
    int const adjacency = Face::checkAdjacency(parameters, m_samples, other.m_samples, tolerance,
                                               sqrDeviation, adjacency::NUM_SAMPLES);
    if (adjacency == adjacency::DIFFERENT) return NO_ID;
    bool const isCrossed = side::BOUNDS[m_side].constant != side::BOUNDS[other.m_side].constant;
    return (adjacency == adjacency::OPPOSITE ? side::REVERSED : 0) |
           (isCrossed ? side::CROSSED : 0);
  }

  Vec3<double> middle() const { return halfWay(m_samples.samplePoints); }

 private:
  unsigned int m_side;
  Face::DomainCurve m_line;
  Face::CheckAdjacencyData m_samples;  // samples along the side; empty if the side is too short
};

class SurfaceSearch {
 public:
  using DuplicateTest = std::function<bool(Surface const*, Surface const*)>;

  /// The surfaces must be distinct and not empty.
  SurfaceSearch(std::vector<Surface*> const& surfaces, double tolerance,
                DuplicateTest areDuplicates)
      : m_surfaces(surfaces),
        m_tolerance(tolerance),
        m_areDuplicates(std::move(areDuplicates)),
        m_choices(side::COUNT * surfaces.size()) {}

  /// Links each free side to the side that lies closest to it. Returns the surfaces that got a
  /// link.
  std::vector<Surface*> run() {
    std::vector<Side> const sides = sortedSides();
    for (auto first = sides.begin(); first != sides.end();) {
      auto const last = std::find_if(
          first, sides.end(), [&](Side const& side) { return side.corners != first->corners; });
      compareAll({first, last});
      first = last;
    }
    std::vector<Surface*> linked;
    for (unsigned int i = 0; i < m_choices.size(); ++i) {
      if (m_choices[i].side == NO_ID) continue;
      surfaceOf(i).setNeighbor(i % side::COUNT, &surfaceOf(m_choices[i].side),
                               m_choices[i].orientation);
      if (linked.empty() || linked.back() != &surfaceOf(i)) linked.push_back(&surfaceOf(i));
    }
    return linked;
  }

 private:
  /// A side of a surface, and the numbers of its two corners. The sides of surface s have the
  /// numbers 4 s to 4 s + 3.
  struct Side {
    // Numbers of the two corners, the lower number first.
    std::pair<unsigned int, unsigned int> corners;
    unsigned int number;
    // Whether the counter-clockwise direction leads from the higher to the lower corner number.
    bool runsToLowerCorner;

    auto operator<=>(Side const&) const = default;
  };
  /// The best partner that has been found for a side.
  struct Choice {
    unsigned int side = NO_ID;
    unsigned int orientation = NO_ID;
    double sqrDeviation = std::numeric_limits<double>::max();
    // Whether the side and its partner run in opposite directions, if each runs counter-clockwise
    // around the domain of its own surface.
    bool runsOpposite = true;
  };

  Surface& surfaceOf(unsigned int side) const { return *m_surfaces[side / side::COUNT]; }
  bool isLinked(unsigned int side) const { return surfaceOf(side).neighbor(side % side::COUNT); }

  /// Returns the sides of all surfaces, sorted by their corners. Leaves out surfaces with a
  /// collapsed side, and surfaces whose corners 1 and 2 coincide, which lie diagonally opposite
  /// each other.
  std::vector<Side> sortedSides() const {
    NearestIndex<Vec3<double>> index(static_cast<float>(m_tolerance));
    unsigned int numCorners = 0;
    auto const numberOf = [&](Vec3<double> const& corner) {
      unsigned int const known = index.nearest(corner);
      if (known != NO_ID) return known;
      index.insert(corner, numCorners);
      return numCorners++;
    };
    std::vector<Side> sides;
    for (unsigned int s = 0; s < m_surfaces.size(); ++s) {
      std::array<unsigned int, 4> corners;
      std::ranges::transform(cornersOf(*m_surfaces[s]), corners.begin(), numberOf);
      auto const collapses = [&](auto const& ends) { return corners[ends[0]] == corners[ends[1]]; };
      if (std::ranges::any_of(ENDS, collapses) || corners[1] == corners[2]) continue;
      for (unsigned int side = 0; side < side::COUNT; ++side) {
        unsigned int const start = corners[ENDS[side][0]], end = corners[ENDS[side][1]];
        sides.push_back({std::minmax({start, end}), side::COUNT * s + side, start > end});
      }
    }
    std::sort(sides.begin(), sides.end());
    return sides;
  }

  /// Compares sides that have the same two corners, each with all others. Skips pairs in which both
  /// sides already have a neighbour. In a large group, only sides with close middle points are
  /// compared.
  void compareAll(std::span<Side const> group) {
    std::vector<std::unique_ptr<SampledSide>> samples(group.size());
    auto const samplesOf = [&](std::size_t i) -> SampledSide& {
      unsigned int const number = group[i].number;
      if (!samples[i]) {
        samples[i] =
            std::make_unique<SampledSide>(surfaceOf(number), number % side::COUNT, m_tolerance);
      }
      return *samples[i];
    };
    auto const compare = [&](std::size_t i, std::size_t j) {
      unsigned int const a = group[i].number, b = group[j].number;
      if (&surfaceOf(a) == &surfaceOf(b) || (isLinked(a) && isLinked(b))) return;
      double sqrDeviation = 0;
      unsigned int const orientation =
          samplesOf(i).compare(samplesOf(j), m_tolerance, sqrDeviation);
      if (orientation == NO_ID || isDuplicate(a / side::COUNT, b / side::COUNT)) return;
      double const rounding = ParametricBase::m_doubleEpsilon * unitOf(surfaceOf(a));
      if (sqrDeviation <= rounding * rounding) sqrDeviation = 0;
      bool const runsOpposite = group[i].runsToLowerCorner != group[j].runsToLowerCorner;
      keepBetter(a, {b, orientation, sqrDeviation, runsOpposite});
      keepBetter(b, {a, orientation, sqrDeviation, runsOpposite});
    };
    if (group.size() > CROWD_SIZE) {
      std::vector<Vec3<double>> middles;
      for (std::size_t i = 0; i < group.size(); ++i) middles.push_back(samplesOf(i).middle());
      std::vector<double> const crowdWidths(
          group.size(), lengths::AMBIGUOUS_EDGES * unitOf(surfaceOf(group.front().number)));
      for (auto const [i, j] : findClosePairs(middles, 2 * m_tolerance, crowdWidths).pairs) {
        compare(i, j);
      }
      return;
    }
    for (std::size_t i = 0; i < group.size(); ++i) {
      for (std::size_t j = i + 1; j < group.size(); ++j) compare(i, j);
    }
  }

  /// Makes `choice` the partner of a side if it is better than the best partner so far. The partner
  /// with the smaller deviation is better. Deviations can be equal, because between exact surfaces
  /// they are all 0. Then a partner whose counter-clockwise direction agrees with that of the side
  /// is better. If that doesn't decide either, the lower side number does.
  void keepBetter(unsigned int side, Choice const& choice) {
    Choice& best = m_choices[side];
    auto const rank = [](Choice const& c) {
      return std::tie(c.sqrDeviation, c.runsOpposite, c.side);
    };
    if (!isLinked(side) && rank(choice) < rank(best)) best = choice;
  }

  /// Returns whether two surfaces are duplicates. Takes their indices, the lower one first, and
  /// tests each pair only once.
  bool isDuplicate(unsigned int a, unsigned int b) {
    auto const [known, isNew] = m_duplicates.try_emplace({a, b}, false);
    if (isNew) known->second = m_areDuplicates(m_surfaces[a], m_surfaces[b]);
    return known->second;
  }

  std::vector<Surface*> const& m_surfaces;
  double m_tolerance;
  DuplicateTest m_areDuplicates;
  std::vector<Choice> m_choices;  // best partner of each side, by side number
  std::map<std::pair<unsigned int, unsigned int>, bool> m_duplicates;
};

/// Returns the surfaces and all surfaces that are in a surface row with one of them. Each row is
/// visited only once, however many of its surfaces are in the list.
std::vector<Surface*> withRows(std::vector<Surface*> const& surfaces) {
  std::vector<Surface*> found;
  // Tells which surface rows through a surface have been visited: bit 0 for the row that crosses
  // the sides where u is constant, bit 1 for the row that crosses the sides where v is constant.
  std::unordered_map<Surface const*, unsigned int> walked;
  auto const pass = [&](Surface* surface, unsigned int side) {
    auto const [rows, isNew] = walked.try_emplace(surface, 0);
    if (isNew) found.push_back(surface);
    unsigned int const row = 1u << side::BOUNDS[side].constant;
    return std::exchange(rows->second, rows->second | row) & row;
  };
  for (Surface* const surface : surfaces) {
    for (unsigned int const side : {side::LEFT, side::TOP}) {
      if (pass(surface, side)) continue;
      for (unsigned int const start : {side, side::opposite(side)}) {
        for (auto i = surface->neighborStart(start); !i.stop();) {
          Surface* const next = i.current()->nonConstNeighbor(i.side());
          ++i;
          pass(next, i.side());
        }
      }
    }
  }
  return found;
}

/// Returns the surfaces of the faces without repetitions, in the order of the faces.
std::vector<Surface*> surfacesOf(Body& body, Body::FaceSet const& faces) {
  std::vector<Surface*> surfaces;
  std::unordered_set<Surface const*> seen;
  forEachFace(body, faces, [&](unsigned int f) {
    Surface* const surface = body.face(static_cast<int>(f))->surface();
    if (seen.insert(surface).second) surfaces.push_back(surface);
  });
  return surfaces;
}

bool isConsistent(Surface const& surface, unsigned int side) {
  Surface const* const neighbor = surface.neighbor(side);
  unsigned int const back = surface.neighborSide(side);
  if (neighbor == &surface || back == NO_ID || neighbor->neighbor(back) != &surface) {
    return false;
  }
  unsigned int const beside = side ^ 2;
  return surface.neighbor(beside) != neighbor &&
         surface.neighbor(side::opposite(beside)) != neighbor;
}

}  // namespace

bool Body::determineSurfaceNeighbors(double const& tolerance, FaceSet const& faces) {
  std::vector<Surface*> surfaces = surfacesOf(*this, faces);
  std::erase_if(surfaces, [](Surface const* surface) { return surface->isEmpty(); });
  if (surfaces.empty()) return false;
  PreparedEvaluation const prepared(*this, ParametricBase::EVAL_BEZIER, faces);
  auto const areDuplicates = [&](Surface const* a, Surface const* b) {
    return checkDuplicateSurfaces(a, b, tolerance, true);
  };
  std::vector<Surface*> const linked = SurfaceSearch(surfaces, tolerance, areDuplicates).run();
  bool const isFixed = checkAndFixConsistencyOfSurfaceNeighbors();
  for (Surface const* const surface : withRows(linked)) surface->clearOwnSamples();
  return !linked.empty() || isFixed;
}

unsigned int Body::checkSurfaceAdjacency(Surface const* a, int sideA, Surface const* b, int sideB,
                                         double& sqrDeviation, double const& tolerance) const {
  sqrDeviation = 0;
  auto const isSide = [](int side) { return 0 <= side && side < static_cast<int>(side::COUNT); };
  if (!isSide(sideA) || !isSide(sideB) || a->isEmpty() || b->isEmpty()) return NO_ID;
  SampledSide first(*a, sideA, tolerance), second(*b, sideB, tolerance);
  return first.compare(second, tolerance, sqrDeviation);
}

bool Body::checkAndFixConsistencyOfSurfaceNeighbors() const {
  bool changed = false;
  for (SmartPtr<Face> const& face : m_faces) {
    Surface& surface = *face->surface();
    for (unsigned int side = 0; side < side::COUNT; ++side) {
      if (!surface.neighbor(side) || isConsistent(surface, side)) continue;
      SmartPtr<Surface> const neighbor = surface.neighbor(side);
      unsigned int const back = surface.neighborSide(side);
      surface.clearNeighbor(side);
      if (back != NO_ID) neighbor->clearNeighbor(back);
      changed = true;
    }
  }
  return changed;
}

void Body::clearSurfaceNeighbors(FaceSet const& faces) {
  for (Surface* const surface : withRows(surfacesOf(*this, faces))) {
    for (unsigned int const side : side::SEARCH_ORDER) surface->clearNeighbor(side);
  }
}

void Body::clearSamples(unsigned int samples) const {
  if (samples & geometry::Face::SURFACE_SAMPLES) {
    std::vector<Surface*> surfaces;
    for (SmartPtr<Face> const& face : m_faces) surfaces.push_back(face->surface());
    for (Surface const* const surface : withRows(surfaces)) surface->clearOwnSamples();
  }
  for (SmartPtr<Face> const& face : m_faces) {
    face->clearSamples(samples & ~geometry::Face::SURFACE_SAMPLES);
  }
}

void Body::neighboredSurfaces(std::list<SurfaceOrientTupel>& row, Surface const* start,
                              bool acrossUSides,
                              std::map<Surface const*, unsigned int> const* groups) const {
  auto const isInGroup = [&](Surface const* surface) {
    if (!groups) return true;
    auto const own = groups->find(start), other = groups->find(surface);
    return own != groups->end() && other != groups->end() && own->second == other->second;
  };
  // Walks from `start` through a side and calls add() for each surface. Stops before a surface of
  // another group, or before the surface `end`.
  auto const walk = [&](unsigned int side, Surface const* end, auto add) {
    SurfaceOrientTupel reached{start, 0, false};
    for (auto i = start->neighborStart(side); !i.stop(); ++i) {
      reached.surface = &*i;
      reached.orientation ^= i.orientation();
      reached.swapOtherParameter ^= i.swapOtherParameter();
      if (reached.surface == end || !isInGroup(reached.surface)) return;
      add(reached);
    }
  };
  unsigned int const side = acrossUSides ? side::LEFT : side::BOTTOM;
  row.clear();
  walk(side, nullptr, [&](SurfaceOrientTupel const& reached) { row.push_front(reached); });
  row.push_back({start, 0, false});
  walk(side::opposite(side), row.front().surface,
       [&](SurfaceOrientTupel const& reached) { row.push_back(reached); });
}

}  // namespace pxg::geometry
