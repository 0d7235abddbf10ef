#include "shapekernel/reduction/healing/patch_merge.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <utility>

#include "shapekernel/foundation/bit_field.h"

namespace pxg::geometry {

namespace {

/// When two patches have at least this many border edges each, the result of comparing them is
/// stored. Patches with shorter borders are compared again each time, which is faster.
constexpr unsigned int LONG_BORDER = 32;

constexpr unsigned long long keyOf(unsigned int patch, unsigned int other) {
  return static_cast<unsigned long long>(patch) << 32 | other;
}

}  // namespace

void PatchMerge::LinkedList::append(LinkedList const& other, std::vector<unsigned int>& next) {
  if (other.size == 0) return;
  (size == 0 ? first : next[last]) = other.first;
  last = other.last;
  size += other.size;
}

PatchMerge::PatchMerge(CoincidentEdges edges, std::span<unsigned int const> positions,
                       std::span<unsigned int const> neighbors)
    : m_edges(std::move(edges)),
      m_neighbors(positions.size(), NO_ID),
      m_patchOf(positions.size() / 3, NO_ID),
      m_nextTriangle(positions.size() / 3, NO_ID),
      m_nextEdge(positions.size(), NO_ID) {
  for (unsigned int e = 0; e < positions.size(); ++e) {
    unsigned int const f = neighbors[e];
    bool const isMutual = f < positions.size() && neighbors[f] == e;
    if (isMutual && positions[e] != NO_ID && positions[f] != NO_ID) m_neighbors[e] = f;
  }
  findPatches();
  listSharedEdges();
}

/// Returns the triangle on the other side of an edge: its neighbour or, without one, the only
/// triangle that could be its neighbour. The result is in doubt when there are several such
/// triangles, or when other edges could have the same neighbour.
PatchMerge::Crossing PatchMerge::crossing(unsigned int edge) const {
  if (m_neighbors[edge] != NO_ID) return {edge::triangle(m_neighbors[edge]), true, false};
  auto const isOpen = [&](unsigned int e) { return m_neighbors[e] == NO_ID; };
  auto const severalOpen = [&](std::span<unsigned int const> edges) {
    auto const first = std::ranges::find_if(edges, isOpen);
    return first != edges.end() && std::any_of(first + 1, edges.end(), isOpen);
  };
  auto const along = m_edges.along(edge), against = m_edges.against(edge);
  if (severalOpen(against)) return {NO_ID, false, true};
  auto const only = std::ranges::find_if(against, isOpen);
  return {only == against.end() ? NO_ID : edge::triangle(*only), false, severalOpen(along)};
}

/// Builds the patches by walking from triangle to triangle. A triangle for which the mesh stores no
/// neighbours becomes a patch of its own if it is in doubt, at any of its edges, which triangles
/// are neighbours.
void PatchMerge::findPatches() {
  BitField isFound(m_patchOf.size());
  std::vector<unsigned int> found;
  auto const visit = [&](unsigned int triangle) {
    if (triangle == NO_ID || isFound[triangle]) return;
    isFound.set(triangle);
    found.push_back(triangle);
  };
  auto const add = [&](Patch& patch, unsigned int triangle) {
    patch.triangles.append({triangle, triangle, 1}, m_nextTriangle);
  };
  // Triangles that become patches of their own. List i holds those with i + 1 edges at which the
  // neighbour is in doubt.
  std::array<std::vector<unsigned int>, 3> single;

  for (unsigned int first = 0; first < m_patchOf.size(); ++first) {
    if (isFound[first] || m_edges.runOf(3 * first) == NO_ID) continue;
    Patch patch;
    found.clear();
    visit(first);
    for (std::size_t i = 0; i < found.size(); ++i) {
      unsigned int const t = found[i];
      unsigned int numDoubts = 0;
      bool isHeld = false;
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        Crossing const beyond = crossing(e);
        visit(beyond.triangle);
        isHeld |= beyond.isNeighbor;
        numDoubts += beyond.isInDoubt;
      }
      if (numDoubts == 0 || isHeld) {
        add(patch, t);
      } else {
        single[numDoubts - 1].push_back(t);
      }
    }
    if (patch.triangles.size != 0) m_patches.push_back(patch);
  }
  for (auto const& triangles : single) {
    for (unsigned int const t : triangles) add(m_patches.emplace_back(), t);
  }

  auto const size = [](Patch const& patch) { return patch.triangles.size; };
  std::ranges::stable_sort(m_patches, std::greater(), size);
  for (unsigned int p = 0; p < m_patches.size(); ++p) {
    for (unsigned int t = m_patches[p].triangles.first; t != NO_ID; t = m_nextTriangle[t]) {
      m_patchOf[t] = p;
    }
  }
}

void PatchMerge::listSharedEdges() {
  for (unsigned int run = 0; run < m_edges.numRuns(); run += 2) {
    std::array const runs = {m_edges.run(run), m_edges.run(run + 1)};
    unsigned int const some = patchOfEdge(runs[runs[0].empty()].front());
    auto const isInSome = [&](unsigned int e) { return patchOfEdge(e) == some; };
    bool const isLong = std::max(runs[0].size(), runs[1].size()) > MAX_SEARCH;
    if (!isLong && std::ranges::all_of(runs[0], isInSome) &&
        std::ranges::all_of(runs[1], isInSome)) {
      continue;
    }
    for (auto const& edges : runs) {
      for (unsigned int const e : edges) {
        m_patches[patchOfEdge(e)].edges.append({e, e, 1}, m_nextEdge);
        noteInLongRun(patchOfEdge(e), e);
      }
    }
  }
}

bool PatchMerge::joinPatches() {
  bool hasJoined = false;
  for (unsigned int const t : triangles()) hasJoined |= joinAround(t);
  return hasJoined;
}

/// Joins the patch of the triangle with the neighbouring patch that has the longest common border.
/// Does nothing when the neighbouring patch is the larger one. In that case, joinPatches() can
/// still join the two patches when it visits the triangles of the larger one.
bool PatchMerge::joinAround(unsigned int triangle) {
  unsigned int const own = m_patchOf[triangle];
  m_candidates.clear();
  for (unsigned int e = 3 * triangle; e < 3 * triangle + 3; ++e) {
    auto const against = m_edges.against(e);
    if (against.empty() || against.size() > MAX_CHOICE) continue;
    // Skips the edge when the patch already has a triangle on the other side: it must not get a
    // second one there.
    if (holds(own, m_edges.runOf(e) ^ 1)) continue;
    std::size_t const before = m_candidates.size();
    for (unsigned int const f : against) {
      if (patchOfEdge(f) != own) m_candidates.push_back(patchOfEdge(f));
    }
    std::sort(m_candidates.begin() + before, m_candidates.end());
  }
  auto const size = [&](unsigned int patch) { return m_patches[patch].triangles.size; };
  auto const isLarger = [&](unsigned int patch) { return size(patch) > size(own); };
  if (std::ranges::all_of(m_candidates, isLarger)) return false;

  unsigned int best = NO_ID, mostMatches = 0;
  for (std::size_t i = 0; i < m_candidates.size(); ++i) {
    unsigned int const candidate = m_candidates[i];
    if (i != 0 && candidate == m_candidates[i - 1]) continue;
    unsigned int const matches = numMatches(own, candidate);
    if (matches > mostMatches ||
        (matches != 0 && matches == mostMatches && size(candidate) > size(best))) {
      best = candidate;
      mostMatches = matches;
    }
  }
  if (best == NO_ID || isLarger(best)) return false;
  absorb(own, best);
  return true;
}

bool PatchMerge::holds(unsigned int patch, unsigned int run) const {
  auto const edges = m_edges.run(run);
  if (edges.size() > MAX_CHOICE) return false;
  if (edges.size() > MAX_SEARCH) return m_patchesInLongRuns.contains(keyOf(patch, run));
  return std::ranges::any_of(edges, [&](unsigned int e) { return patchOfEdge(e) == patch; });
}

void PatchMerge::noteInLongRun(unsigned int patch, unsigned int edge) {
  std::size_t const size = m_edges.along(edge).size();
  if (size > MAX_SEARCH && size <= MAX_CHOICE)
    m_patchesInLongRuns.insert(keyOf(patch, m_edges.runOf(edge)));
}

/// Returns the number of border edges at which triangles of the two patches could become
/// neighbours, because their edges run in opposite directions. Returns 0 when edges of both patches
/// run in the same direction anywhere: the patches must not be joined then.
unsigned int PatchMerge::numMatches(unsigned int patch, unsigned int other) {
  if (m_patches[patch].edges.size > m_patches[other].edges.size) std::swap(patch, other);
  if (m_patches[patch].edges.size < LONG_BORDER) return countMatches(patch, other);
  // Patches never lose edges. So once two of them have edges in the same direction, this stays
  // true, and the stored result of 0 remains valid.
  auto const [lower, upper] = std::minmax(patch, other);
  auto const [found, isNew] = m_comparisons.try_emplace(keyOf(lower, upper));
  Comparison& known = found->second;
  unsigned int const numEdges = m_patches[patch].edges.size + m_patches[other].edges.size;
  if (isNew || (known.matches != 0 && known.numEdges != numEdges)) {
    known = {numEdges, countMatches(patch, other)};
  }
  return known.matches;
}

unsigned int PatchMerge::countMatches(unsigned int patch, unsigned int other) const {
  unsigned int matches = 0;
  for (unsigned int e = m_patches[patch].edges.first; e != NO_ID; e = m_nextEdge[e]) {
    unsigned int const run = m_edges.runOf(e);
    if (holds(other, run)) return 0;
    matches += holds(other, run ^ 1);
  }
  return matches;
}

void PatchMerge::absorb(unsigned int patch, unsigned int other) {
  Patch const absorbed = std::exchange(m_patches[other], {});
  for (unsigned int t = absorbed.triangles.first; t != NO_ID; t = m_nextTriangle[t]) {
    m_patchOf[t] = patch;
  }
  if (!m_patchesInLongRuns.empty()) {
    for (unsigned int e = absorbed.edges.first; e != NO_ID; e = m_nextEdge[e]) {
      noteInLongRun(patch, e);
    }
  }
  m_patches[patch].triangles.append(absorbed.triangles, m_nextTriangle);
  m_patches[patch].edges.append(absorbed.edges, m_nextEdge);
}

/// Finds pairs of positions between which a patch has at least two edges. Calls f once for each
/// such pair and patch, with these edges. Edges of one direction come first.
template <typename F>
void PatchMerge::forEachMeeting(F f) const {
  std::vector<unsigned int> meeting;
  for (unsigned int run = 0; run < m_edges.numRuns(); run += 2) {
    meeting.clear();
    for (unsigned int const direction : {run, run + 1}) {
      auto const edges = m_edges.run(direction);
      meeting.insert(meeting.end(), edges.begin(), edges.end());
    }
    auto const patch = [&](unsigned int e) { return patchOfEdge(e); };
    std::ranges::stable_sort(meeting, {}, patch);
    for (auto first = meeting.begin(); first != meeting.end();) {
      auto const isOther = [&, own = patch(*first)](unsigned int e) { return patch(e) != own; };
      auto const last = std::find_if(first, meeting.end(), isOther);
      if (last - first > 1) f(std::span<unsigned int const>(first, last));
      first = last;
    }
  }
}

void PatchMerge::linkEdges() {
  // Keeps the neighbours that the mesh has stored, except at triangles that CoincidentEdges
  // ignores. Such a triangle loses its neighbours, and they no longer refer to it.
  for (unsigned int e = 0; e < m_neighbors.size(); ++e) {
    if (m_neighbors[e] == NO_ID || m_edges.runOf(e) != NO_ID) continue;
    m_neighbors[std::exchange(m_neighbors[e], NO_ID)] = NO_ID;
  }
  forEachMeeting([&](std::span<unsigned int const> edges) {
    auto const isOpen = [&](unsigned int e) { return m_neighbors[e] == NO_ID; };
    auto const returns = [&](unsigned int e) { return m_edges.runOf(e) % 2 != 0; };
    auto const middle = std::ranges::find_if(edges, returns);
    auto back = middle;
    for (auto forth = edges.begin(); forth != middle; ++forth) {
      if (!isOpen(*forth)) continue;
      back = std::find_if(back, edges.end(), isOpen);
      if (back == edges.end()) return;
      m_neighbors[*forth] = *back;
      m_neighbors[*back] = *forth;
    }
  });
}

std::vector<unsigned int> PatchMerge::edgesInLayers() const {
  std::vector<unsigned int> found;
  forEachMeeting([&](std::span<unsigned int const> edges) {
    if (edges.size() > 2) found.insert(found.end(), edges.begin(), edges.end());
  });
  return found;
}

std::vector<unsigned int> PatchMerge::triangles() const {
  std::vector<unsigned int> nextIndex(m_patches.size());
  auto const forEachTriangle = [&](auto f) {
    for (unsigned int t = 0; t < m_patchOf.size(); ++t) {
      if (m_patchOf[t] != NO_ID) f(t);
    }
  };
  forEachTriangle([&](unsigned int t) { ++nextIndex[m_patchOf[t]]; });
  std::vector<unsigned int> sorted(std::reduce(nextIndex.begin(), nextIndex.end()));
  std::exclusive_scan(nextIndex.begin(), nextIndex.end(), nextIndex.begin(), 0u);
  forEachTriangle([&](unsigned int t) { sorted[nextIndex[m_patchOf[t]]++] = t; });
  return sorted;
}

}  // namespace pxg::geometry
