#include "shapekernel/remeshing/isolines/face_division.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "shapekernel/spatial/point_distances.h"

namespace pxg::geometry {

namespace {

/// An additional length, in edge lengths. It is added to the length of an outline for each corner
/// of the outline, and to the length of a path for each end of the path that needs a new corner. So
/// paths between existing corners are preferred as cuts.
constexpr float PRICE_OF_CORNER = 0.5f;
/// Outlines longer than LARGE edge lengths are cut in two by a path across the face. The longer of
/// the two new outlines must be shorter than the old outline by at least LEAST_SAVING edge lengths.
constexpr float LARGE = 10;
constexpr float LEAST_SAVING = 2;
/// The largest allowed distance, in edge lengths, between an outline and the straight lines that
/// join its corners, and between a surface and the polygon through these corners. Where an outline
/// is farther away it gets another corner; where a surface is farther away, a line is marked across
/// it.
constexpr float HIGH = 0.5f;
/// The search for a cut runs in rounds. Each round starts from NUM_STARTS points of the outline,
/// and there are up to NUM_TRIES rounds until a cut is found.
constexpr std::size_t NUM_STARTS = 8;
constexpr std::size_t NUM_TRIES = 8;
/// The distance between the start points of one round and the next. It is a prime number, so that
/// no start point is used twice.
constexpr std::size_t STRIDE = 7919;
/// The largest number of times that each triangle of a face is processed, on average. It limits the
/// time for faces with thousands of holes that are much smaller than an edge length; some regions
/// of these faces can stay large.
constexpr std::size_t MOST_EFFORT = 40;

}  // namespace

FaceDivision::FaceDivision(RawMesh const& mesh, float length, BitField& isOutline,
                           BitField& isCorner)
    : m_mesh(mesh),
      m_topology(mesh.topology()),
      m_length(length),
      m_isOutline(isOutline),
      m_isCorner(isCorner),
      m_isVisited(isOutline.size()),
      m_faces(mesh.triangles()->numSlots()),
      m_groups(mesh.triangles()->numSlots()),
      m_positions(mesh.points()->numSlots()),
      m_records(mesh.points()->numSlots()) {}

std::vector<FaceDivision::Triangles> FaceDivision::divide(Triangles face) {
  setCurrentFace(face);
  cutOpen(face, findOutlines(face));
  std::vector<Triangles> result, waiting;
  std::size_t effort = MOST_EFFORT * face.size();
  waiting.push_back(std::move(face));
  while (!waiting.empty()) {
    Triangles region = std::move(waiting.back());
    waiting.pop_back();
    if (effort < region.size()) {
      result.push_back(std::move(region));
      continue;
    }
    effort -= region.size();
    setCurrentFace(region);
    std::vector<Outline> const outlines = findOutlines(region);
    auto const numCuts = std::ranges::count_if(outlines, [&](Outline const& outline) {
      return cutAcross(outline) || cutOverTop(region, outline);
    });
    if (numCuts > 0) {
      for (Triangles& rest : splitAtLines(region)) waiting.push_back(std::move(rest));
    } else {
      result.push_back(std::move(region));
    }
  }
  return result;
}

void FaceDivision::setCurrentFace(Triangles const& face) {
  ++m_face;
  for (unsigned int const t : face) m_faces[t] = m_face;
}

unsigned int FaceDivision::nextOnOutline(unsigned int e) const {
  for (e = edge::next(e); !m_isOutline[e];) e = edge::next(m_topology.neighbor(e));
  return e;
}

/// Finds the outlines of a face that have a corner or are long enough to get one. The others are
/// stored in m_smallOutlines.
std::vector<FaceDivision::Outline> FaceDivision::findOutlines(Triangles const& face) {
  for (unsigned int const t : face) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) m_isVisited.unset(e);
  }
  std::vector<Outline> result;
  m_smallOutlines.clear();
  for (unsigned int const t : face) {
    for (unsigned int first = 3 * t; first < 3 * t + 3; ++first) {
      if (!m_isOutline[first] || m_isVisited[first]) continue;
      auto const number = static_cast<unsigned int>(result.size());
      Outline outline;
      for (unsigned int e = first; !m_isVisited[e]; e = nextOnOutline(e)) {
        m_isVisited.set(e);
        outline.edges.push_back(e);
      }
      bool const hasCorner = addCorners(outline.edges);
      for (unsigned int const e : outline.edges) {
        unsigned int const p = m_topology.start(e);
        m_positions[p] = {m_face, number, outline.length};
        outline.length += m_mesh.edgeVector(e).length();
        if (m_isCorner[p]) outline.length += PRICE_OF_CORNER * m_length;
      }
      if (hasCorner || outline.length > m_length) {
        result.push_back(std::move(outline));
      } else {
        m_smallOutlines.push_back(first);
        for (unsigned int const e : outline.edges) m_positions[m_topology.start(e)].outline = NO_ID;
      }
    }
  }
  return result;
}

/// Adds corners where an outline is far from the straight lines between its corners. Returns false
/// when the outline has no corner at all.
bool FaceDivision::addCorners(std::vector<unsigned int>& edges) {
  auto const isCorner = [&](unsigned int e) { return m_isCorner[m_topology.start(e)]; };
  auto const first = std::ranges::find_if(edges, isCorner);
  if (first == edges.end()) return false;
  std::rotate(edges.begin(), first, edges.end());
  auto const at = [&](std::size_t i) { return m_mesh.edgeStartPoint(edges[i % edges.size()]); };
  for (std::size_t begin = 0; begin < edges.size();) {
    std::size_t end = begin + 1;
    while (end < edges.size() && !isCorner(edges[end])) ++end;
    std::size_t farthest = end;
    float most = HIGH * m_length;
    for (std::size_t i = begin + 1; i < end; ++i) {
      float t;
      float const distance = math::distancePointSegment(at(i), at(begin), at(end), t);
      if (!(distance > most)) continue;
      most = distance;
      farthest = i;
    }
    // If a corner was added, the edges before it are examined again.
    if (farthest == end) {
      begin = end;
    } else {
      m_isCorner.set(m_topology.start(edges[farthest]));
    }
  }
  keepTip(edges);
  return true;
}

/// Keeps the tip of thin shapes. A face with only two sides is removed later, and a tip at one of
/// its two corners would be lost. So the face gets a third corner.
void FaceDivision::keepTip(std::vector<unsigned int> const& edges) {
  auto const isCorner = [&](unsigned int e) { return m_isCorner[m_topology.start(e)]; };
  if (std::ranges::count_if(edges, isCorner) != 2) return;
  auto const second = std::find_if(edges.begin() + 1, edges.end(), isCorner);
  Vec3<float> const chord = m_mesh.edgeStartPoint(edges.front()) - m_mesh.edgeStartPoint(*second);
  if (chord.length() <= HIGH * m_length) return;
  auto const isTip = [&](unsigned int e) {
    auto const isLine = [&](unsigned int other) { return m_isOutline[other]; };
    return std::ranges::count_if(m_topology.edgesFrom(m_topology.start(e)), isLine) == 2;
  };
  if (!isTip(edges.front()) && !isTip(*second)) return;
  auto const count = second - edges.begin(), rest = edges.end() - second;
  m_isCorner.set(m_topology.start(count > rest ? edges[count / 2] : second[rest / 2]));
}

float FaceDivision::priceOf(unsigned int p) const {
  return m_isCorner[p] ? 0 : PRICE_OF_CORNER * m_length;
}

/// Searches shortest paths through the current face from the given points. Calls visit(p, distance)
/// for each point on an outline that is reached, the nearest first, until visit returns false. The
/// paths touch outlines only at their ends.
template <typename Visit>
void FaceDivision::search(std::vector<unsigned int> const& starts, Visit visit) {
  ++m_search;
  m_queue.clear();
  auto const enqueue = [&](unsigned int p, Record const& found) {
    Record& record = m_records[p];
    bool const isKnown = record.search == m_search;
    if (isKnown && (record.edge == NO_ID || !(record.distance > found.distance))) return;
    record = found;
    m_queue.emplace_back(found.distance, p);
    std::ranges::push_heap(m_queue, std::greater<>());
  };
  for (unsigned int const p : starts) enqueue(p, {priceOf(p), NO_ID, p, m_search});
  while (!m_queue.empty()) {
    std::ranges::pop_heap(m_queue, std::greater<>());
    auto const [distance, p] = m_queue.back();
    m_queue.pop_back();
    ++m_numVisits;
    Record const record = m_records[p];
    // Skips an outdated entry: a shorter path to p has been found since.
    if (distance > record.distance) continue;
    if (m_positions[p].face == m_face && record.edge != NO_ID) {
      if (m_positions[p].outline != NO_ID && !visit(p, distance)) return;
      continue;
    }
    for (unsigned int const e : m_topology.edgesFrom(p)) {
      if (m_faces[e / 3] != m_face || m_isOutline[e]) continue;
      enqueue(m_topology.end(e),
              {distance + m_mesh.edgeVector(e).length(), e, record.start, m_search});
    }
  }
}

/// Appends the shortest path from the point p back to the start of the last search. Stops early at
/// an edge that has been marked as a line since that search.
void FaceDivision::appendPath(std::vector<unsigned int>& path, unsigned int p) const {
  for (unsigned int e = m_records[p].edge; e != NO_ID && !m_isOutline[e];) {
    path.push_back(m_topology.neighbor(e));
    e = m_records[m_topology.start(e)].edge;
  }
}

/// Marks the edges of a path as a new line. It gets corners at its ends and about every edge
/// length.
void FaceDivision::mark(std::vector<unsigned int> const& path) {
  float length = 0;
  for (unsigned int const e : path) length += m_mesh.edgeVector(e).length();
  float const step = length / std::max(1.0f, std::round(length / m_length));
  float done = 0, next = step;
  m_isCorner.set(m_topology.start(path.front()));
  m_isCorner.set(m_topology.end(path.back()));
  for (unsigned int const e : path) {
    m_isOutline.set(e);
    m_isOutline.set(m_topology.neighbor(e));
    // Records the inner points of the new line as points of an outline. Later paths touch outlines
    // only at their ends, so they can't cross this line.
    if (e != path.front()) m_positions[m_topology.start(e)] = {m_face};
    float const after = done + m_mesh.edgeVector(e).length();
    if (after >= next) {
      m_isCorner.set(next - done < after - next ? m_topology.start(e) : m_topology.end(e));
      // `next` is the distance along the path at which the next corner is due. The small addition
      // makes sure that, in spite of rounding, `next` lies beyond `after`.
      next += step * std::ceil((after - next) / step + 1e-3f);
    }
    done = after;
  }
}

/// Returns true when a face has one outline and no handles. Small outlines are treated as if they
/// were filled.
///
/// By Euler's formula, the points and triangles of a disc are together one more than its edges. An
/// outline has as many points as edges, so it is enough to count the inner ones. Each inner edge is
/// counted from both sides, and each small outline counts as one more triangle.
bool FaceDivision::isDisc(Triangles const& face, std::vector<Outline> const& outlines) {
  if (outlines.size() != 1) return false;
  ++m_search;
  std::size_t numInnerPoints = 0, numInnerSides = 0;
  for (unsigned int const t : face) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const p = m_topology.start(e);
      numInnerSides += !m_isOutline[e];
      // The records mark the points that have been counted.
      if (m_positions[p].face == m_face || m_records[p].search == m_search) continue;
      m_records[p].search = m_search;
      ++numInnerPoints;
    }
  }
  return numInnerPoints + face.size() + m_smallOutlines.size() == numInnerSides / 2 + 1;
}

/// Finds out where a face must be cut open to become a disc. Returns one edge for each cut, those
/// with the shortest cuts first. A cut consists of its edge and the shortest paths from both ends
/// of the edge back to the outlines. There are no more cuts than needed.
///
/// To find the edges, neighbouring triangles are joined into groups across their common edges,
/// beginning with the edges that have the longest cuts. An edge between two triangles that are in
/// the same group already is one of the edges to cut.
std::vector<unsigned int> FaceDivision::findCutEdges(Triangles const& face,
                                                     std::vector<Outline> const& outlines) {
  std::vector<unsigned int> starts;
  for (Outline const& outline : outlines) {
    for (unsigned int const e : outline.edges) starts.push_back(m_topology.start(e));
  }
  search(starts, [](unsigned int, float) { return true; });

  for (unsigned int const t : face) m_groups.isolate(t);
  // Joins the triangles around each small outline into one group, as if the outline were filled. So
  // no cut leads to a small outline.
  for (unsigned int const first : m_smallOutlines) {
    unsigned int e = first;
    do {
      for (e = edge::next(e); !m_isOutline[e]; e = edge::next(m_topology.neighbor(e))) {
        m_groups.join(e / 3, m_topology.neighbor(e) / 3);
      }
    } while (e != first);
  }
  auto const isAtSmallOutline = [&](unsigned int p) {
    return m_positions[p].face == m_face && m_positions[p].outline == NO_ID;
  };
  std::vector<std::pair<float, unsigned int>> edges;
  for (unsigned int const t : face) {
    for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
      unsigned int const p = m_topology.start(e), q = m_topology.end(e), n = m_topology.neighbor(e);
      if (m_isOutline[e] || n < e || isAtSmallOutline(p) || isAtSmallOutline(q)) continue;
      Record const &atP = m_records[p], &atQ = m_records[q];
      // If the search has not reached both ends of an edge, the triangles beside the edge are
      // joined at once. Edges on the shortest paths are left out: cuts run along these paths, so
      // triangles must not be joined across them.
      if (atP.search != m_search || atQ.search != m_search) {
        m_groups.join(t, n / 3);
      } else if (atP.edge != n && atQ.edge != e) {
        edges.emplace_back(atP.distance + m_mesh.edgeVector(e).length() + atQ.distance, e);
      }
    }
  }
  std::ranges::sort(edges, std::greater<>());
  std::vector<unsigned int> result;
  for (auto const& [length, e] : edges) {
    if (!m_groups.join(e / 3, m_topology.neighbor(e) / 3)) result.push_back(e);
  }
  std::ranges::reverse(result);
  return result;
}

/// Joins the outlines of a face by short paths and cuts its handles open. Afterwards the face has a
/// single outline, and every path from one side to another divides it in two.
void FaceDivision::cutOpen(Triangles const& face, std::vector<Outline> const& outlines) {
  if (outlines.empty() || isDisc(face, outlines)) return;
  for (unsigned int const e : findCutEdges(face, outlines)) {
    unsigned int const p = m_topology.start(e), q = m_topology.end(e);
    std::vector<unsigned int> path, rest;
    appendPath(rest, p);
    // The paths from both ends of the edge can lead back to the same start point and share their
    // last edges. Then the closed ring is marked first, and the shared edges after it.
    bool const isRing = m_records[p].start == m_records[q].start;
    if (!isRing) {
      for (std::size_t i = rest.size(); i-- > 0;) path.push_back(m_topology.neighbor(rest[i]));
    }
    path.push_back(e);
    appendPath(path, q);
    mark(path);
    if (!isRing) continue;
    rest.clear();
    appendPath(rest, p);
    if (!rest.empty()) mark(rest);
  }
}

/// Divides a face by the path that shortens its outline most. Such a path roughly halves the face,
/// so few steps are needed. Returns false when no path is good enough.
bool FaceDivision::cutAcross(Outline const& outline) {
  if (outline.length <= LARGE * m_length) return false;
  unsigned int from = NO_ID, to = NO_ID;
  float bestSaving = LEAST_SAVING * m_length;
  auto const searchFrom = [&](unsigned int start) {
    search({start}, [&](unsigned int p, float distance) {
      if (distance > outline.length / 2 - bestSaving) return false;
      if (m_positions[p].outline != m_positions[start].outline) return true;
      float const along = std::abs(m_positions[p].distance - m_positions[start].distance);
      float const saved = std::min(along, outline.length - along) - distance - priceOf(p);
      if (saved > bestSaving) {
        bestSaving = saved;
        from = start;
        to = p;
      }
      return true;
    });
  };
  // Searches in rounds, each from other start points. One round may not be enough: from some points
  // no edge leads into the face, and where narrow parts branch, most paths cut off little. Further
  // rounds follow until a path shortens the outline by an eighth, or until they have taken too
  // long.
  std::size_t const count = outline.edges.size(), step = (count + NUM_STARTS - 1) / NUM_STARTS;
  std::size_t const mostVisits = m_numVisits + outline.edges.size();
  for (std::size_t first = 0; first < step; ++first) {
    bool const isRoundNeeded = from == NO_ID ? first < NUM_TRIES : bestSaving < outline.length / 8;
    if (!isRoundNeeded || (first >= NUM_TRIES && m_numVisits > mostVisits)) break;
    for (std::size_t i = first * STRIDE % step; i < count; i += step) {
      searchFrom(m_topology.start(outline.edges[i]));
    }
  }
  if (from == NO_ID) return false;
  search({from}, [&](unsigned int p, float) { return p != to; });
  std::vector<unsigned int> path;
  appendPath(path, to);
  mark(path);
  return true;
}

/// Returns the point of a face that is farthest from the polygon through the corners of the
/// outline, or NO_ID when all points are near this polygon. `ring` contains the points of the
/// outline in order, without lines that lead into the face and back.
unsigned int FaceDivision::findTop(Triangles const& face, std::vector<unsigned int> const& ring,
                                   bool hasLinesInside) {
  if (ring.empty()) return NO_ID;
  Vec3<float> center, normal;
  for (unsigned int const p : ring) center += m_mesh.point(p);
  center /= static_cast<float>(ring.size());
  for (std::size_t i = 0; i < ring.size(); ++i) {
    Vec3<float> const &p = m_mesh.point(ring[i]), &q = m_mesh.point(ring[(i + 1) % ring.size()]);
    normal += (p - center).cross(q - center);
  }
  normal.normalize(0);
  auto const forEachPoint = [&](auto visit) {
    for (unsigned int const t : face) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) visit(m_topology.start(e));
    }
  };
  // Most faces are flat and have no lines inside. This quick test spares them the slower search
  // below.
  float lowest = 0, highest = 0;
  forEachPoint([&](unsigned int p) {
    float const height = normal.dot(m_mesh.point(p) - center);
    lowest = std::min(lowest, height);
    highest = std::max(highest, height);
  });
  if (!hasLinesInside && highest - lowest <= HIGH * m_length) return NO_ID;

  std::vector<Vec3<float>> corners;
  for (unsigned int const p : ring) {
    if (m_isCorner[p]) corners.push_back(m_mesh.point(p));
  }
  if (corners.size() < 3) {
    // An outline with fewer than three corners will get more of them later. Until then, up to 16
    // evenly spaced points of the outline are used as its corners.
    corners.clear();
    for (std::size_t i = 0; i < ring.size(); i += ring.size() / 16 + 1) {
      corners.push_back(m_mesh.point(ring[i]));
    }
  }
  // Prefers points on lines that are already marked: their squared distance from the polygon is
  // multiplied by this factor. The point with the largest result becomes the top.
  constexpr float PREFERENCE = 1.5f;
  float const least = HIGH * HIGH * m_length * m_length;
  unsigned int top = NO_ID;
  float most = 0;
  forEachPoint([&](unsigned int p) {
    float sqrDistance = (m_mesh.point(p) - center).squaredLength();
    for (std::size_t i = 0; sqrDistance > least && i < corners.size(); ++i) {
      sqrDistance = std::min(sqrDistance, sqrDistToTriangle(m_mesh.point(p), center, corners[i],
                                                            corners[(i + 1) % corners.size()]));
    }
    if (!(sqrDistance > least)) return;
    float const rank = m_positions[p].face == m_face ? PREFERENCE * sqrDistance : sqrDistance;
    if (!(rank > most)) return;
    most = rank;
    top = p;
  });
  return top;
}

/// Marks a line over the top of a face that rises far above its outline or sinks far below it.
/// Returns false when the face has no such top.
///
/// Lines that lead into the face and back don't count as part of the outline here. Their points get
/// the position at which the line leaves the outline.
bool FaceDivision::cutOverTop(Triangles const& face, Outline const& outline) {
  auto const isInnerLine = [&](unsigned int e) {
    unsigned int const n = m_topology.neighbor(e);
    return edge::isEdge(n) && m_faces[n / 3] == m_face;
  };
  float around = 0;
  std::vector<unsigned int> ring;
  for (unsigned int const e : outline.edges) m_positions[m_topology.start(e)].outline = NO_ID;
  for (unsigned int const e : outline.edges) {
    if (isInnerLine(e)) {
      for (unsigned int const p : {m_topology.start(e), m_topology.end(e)}) {
        if (m_positions[p].outline == NO_ID) m_positions[p].distance = around;
      }
      continue;
    }
    ring.push_back(m_topology.start(e));
    m_positions[ring.back()] = {m_face, 0, around};
    around += m_mesh.edgeVector(e).length();
  }
  unsigned int const top = findTop(face, ring, ring.size() < outline.edges.size());
  if (top == NO_ID) return false;

  // Marks the new line in two halves, which lead from `top` to two points of the outline. The first
  // half ends at the nearest outline point. If `top` lies on an existing line, that line serves as
  // the first half.
  auto const markPathTo = [&](unsigned int p) {
    std::vector<unsigned int> path;
    appendPath(path, p);
    mark(path);
  };
  // Position of the end of the first half, as a distance along the outline.
  float firstEnd = m_positions[top].distance;
  if (m_positions[top].face != m_face) {
    unsigned int first = NO_ID;
    search({top}, [&](unsigned int p, float) {
      first = p;
      return false;
    });
    if (first == NO_ID) return false;
    markPathTo(first);
    firstEnd = m_positions[first].distance;
  }
  // Chooses the end of the second half: a point far from the end of the first half, measured along
  // the outline. The outline point second nearest to `top` would not do. Behind a narrow neck, as
  // at the foot of a pin, it can lie close to the end of the first half.
  unsigned int last = NO_ID;
  float farthest = 0;
  search({top}, [&](unsigned int p, float) {
    float const along = std::abs(m_positions[p].distance - firstEnd), rest = around - along;
    if (std::min(along, rest) > farthest) {
      farthest = std::min(along, rest);
      last = p;
    }
    return farthest <= around / 4;
  });
  if (last == NO_ID) return false;
  markPathTo(last);
  return true;
}

/// Returns the regions into which the marked lines divide a face.
std::vector<FaceDivision::Triangles> FaceDivision::splitAtLines(Triangles const& face) {
  std::vector<Triangles> result;
  for (unsigned int const first : face) {
    if (m_faces[first] != m_face) continue;
    Triangles& region = result.emplace_back(1, first);
    m_faces[first] = 0;
    for (std::size_t i = 0; i < region.size(); ++i) {
      for (unsigned int e = 3 * region[i]; e < 3 * region[i] + 3; ++e) {
        if (m_isOutline[e]) continue;
        unsigned int const t = m_topology.neighbor(e) / 3;
        if (m_faces[t] != m_face) continue;
        m_faces[t] = 0;
        region.push_back(t);
      }
    }
  }
  return result;
}

}  // namespace pxg::geometry
