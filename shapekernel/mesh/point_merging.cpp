// Merges points that lie close together, and equal attribute values.
//
// Elements are visited by ascending id. Each joins the nearest one before it that stays, if that is
// close enough, or stays itself. Nothing moves and nothing is averaged: triangles only come to name
// those that stay.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/foundation/finite.h"
#include "shapekernel/mesh/corner_attribute.h"
#include "shapekernel/mesh/element_merging.h"
#include "shapekernel/mesh/triangle_order.h"
#include "shapekernel/spatial/kd_searcher.h"

namespace pxg::geometry {

struct MergeSettings {
  std::set<unsigned int> const* candidates;  // null for all points
  float distance;
  unsigned int flags;
  bool compact;
  bool removeDegenerated;
  float texCoordDistance;
  unsigned int texCoordSet;
  bool keepNonCoincident;
  bool keepUnused;
  std::function<bool()> const& cancel;
};

namespace {

using Triples = RawMesh::Triples;
template <typename T>
using DataArray = ArrayContainer::DataArray<T>;

enum MergeFlags : unsigned int {
  MERGE_POINTS = 1,
  MERGE_NORMALS = 2,
  MERGE_TEXCOORDS = 4,
  MERGE_COLORS = 8,
  MERGE_TANGENT_SPACES = 16,
  NO_REPEATED_TRIANGLES = 32,
};

unsigned int flagOf(MeshArray kind) {
  switch (kind) {
    case MeshArray::NORMALS:
      return MERGE_NORMALS;
    case MeshArray::TANGENTS:
      return MERGE_TANGENT_SPACES;
    case MeshArray::TEXCOORDS:
      return MERGE_TEXCOORDS;
    default:
      return MERGE_COLORS;
  }
}

/// Below this distance values count as equal.
constexpr float EQUAL = 0x1p-23f;
constexpr double SQUARED_EQUAL = 0x1p-46;

/// Asks the host now and then whether to stop.
class Cancel {
 public:
  explicit Cancel(std::function<bool()> const& ask) : m_ask(ask) {}

  bool now() const { return m_ask && m_ask(); }
  bool afterItem() { return m_ask && ++m_numItems % 10000 == 0 && m_ask(); }

 private:
  std::function<bool()> const& m_ask;
  unsigned int m_numItems = 0;
};

/// Calls f with the ids in use until it returns false, which then is the answer.
template <typename F>
bool forEachWhile(Slots const& slots, F f) {
  for (unsigned int id = slots.nextUsed(0); id < slots.numSlots(); id = slots.nextUsed(id + 1)) {
    if (!f(id)) return false;
  }
  return true;
}

/// Triangles in any order of their corners.
class TripleSet {
 public:
  /// Has room for so many.
  explicit TripleSet(unsigned int capacity)
      : m_slots(std::bit_ceil(2 * std::size_t(capacity) + 1), EMPTY) {}

  /// False when it is there already.
  bool insert(Vec3<unsigned int> triple) {
    sortTriple(triple);
    unsigned long long hash = triple.x;
    for (unsigned int const id : {triple.y, triple.z}) {
      hash = (hash * 0x9E3779B97F4A7C15) ^ id;
      hash ^= hash >> 32;
    }
    for (std::size_t s = hash;; ++s) {
      Vec3<unsigned int>& slot = m_slots[s & (m_slots.size() - 1)];
      if (slot == triple) return false;
      if (slot == EMPTY) {
        slot = triple;
        return true;
      }
    }
  }

 private:
  static constexpr Vec3<unsigned int> EMPTY{1, 0, 0};  // not in order

  std::vector<Vec3<unsigned int>> m_slots;
};

std::vector<unsigned int> ownIds(Slots const& slots) {
  std::vector<unsigned int> ids(slots.numSlots());
  std::iota(ids.begin(), ids.end(), 0u);
  return ids;
}

/// What becomes of an id; it stays when it names nothing.
unsigned int renumberedOrSame(unsigned int id, std::vector<unsigned int> const& newIds) {
  return id < newIds.size() ? newIds[id] : id;
}

Vec3<unsigned int> renumberedOrSame(Vec3<unsigned int> const& ids,
                                    std::vector<unsigned int> const& newIds) {
  return {renumberedOrSame(ids.x, newIds), renumberedOrSame(ids.y, newIds),
          renumberedOrSame(ids.z, newIds)};
}

void renumber(Triples& triples, std::vector<unsigned int> const& newIds) {
  triples.forEachUsed([&](unsigned int t) { triples[t] = renumberedOrSame(triples[t], newIds); });
}

/// A tangent and its binormal.
struct Frame {
  static constexpr int DIMENSION = 6;
  Vec3<float> tangent, binormal;

  float operator[](int i) const { return i < 3 ? tangent[i] : binormal[i - 3]; }
};

/// For each texture coordinate the points of the triangles that show it.
class PointsAround {
 public:
  PointsAround(Triples const& triangles, CornerAttribute<Vec2<float>> const& texCoords)
      : m_first(texCoords.values().numSlots() + 1) {
    auto const forEachUse = [&](auto f) {
      triangles.forEachUsed([&](unsigned int t) {
        for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
          if (texCoords.id(e) < m_first.size() - 1) f(texCoords.id(e), triangles[t]);
        }
      });
    };
    forEachUse([&](unsigned int id, auto const&) { m_first[id] += 3; });
    std::inclusive_scan(m_first.begin(), m_first.end(), m_first.begin());
    m_points.resize(m_first.back());
    forEachUse([&](unsigned int id, Vec3<unsigned int> const& t) {
      for (int c = 0; c < 3; ++c) m_points[--m_first[id]] = t[c];
    });
    for (std::size_t id = 0; id + 1 < m_first.size(); ++id) {
      std::sort(m_points.begin() + m_first[id], m_points.begin() + m_first[id + 1]);
    }
  }

  bool share(unsigned int a, unsigned int b) const {
    std::span few = (*this)[a], many = (*this)[b];
    if (few.size() > many.size()) std::swap(few, many);
    return std::ranges::any_of(few, [&](auto p) { return std::ranges::binary_search(many, p); });
  }

 private:
  std::span<unsigned int const> operator[](std::size_t id) const {
    return std::span(m_points).subspan(m_first[id], m_first[id + 1] - m_first[id]);
  }

  std::vector<std::size_t> m_first;  // where the points of each begin
  std::vector<unsigned int> m_points;
};

/// Finds the point that each one joins, and renames the corners of the triangles. False when the
/// host stops it, with no triangle half renamed.
bool mergeCorners(DataArray<Vec3<float>> const& points, Triples* triangles,
                  MergeSettings const& settings, std::vector<unsigned int>& joined) {
  bool const noRepeats = settings.flags & NO_REPEATED_TRIANGLES;
  Cancel cancel(settings.cancel);
  // Triangles that would repeat another one wait for the next pass, in which the points that are
  // still unused look for each other again.
  BitField isUsed(points.numSlots());
  BitField isDone(triangles ? triangles->numSlots() : 0);
  TripleSet done(noRepeats && triangles ? triangles->size() : 0);
  unsigned int numDone = 0, numDoneBefore = 0;

  auto const forEachPoint = [&](auto f) {
    auto const visit = [&](unsigned int p) { return isUsed[p] || (f(p), !cancel.afterItem()); };
    if (!settings.candidates) return forEachWhile(points, visit);
    return std::ranges::all_of(*settings.candidates,
                               [&](auto p) { return !points.valid(p) || visit(p); });
  };

  // Unused points that are kept for their distance look for the nearest that stayed in any pass.
  bool const looksAgain =
      !settings.candidates && settings.keepNonCoincident && !settings.keepUnused;
  NearestIndex<Vec3<float>> all(settings.distance);

  do {
    if (cancel.now()) return false;
    NearestIndex<Vec3<float>> index(settings.distance);
    bool const finished = forEachPoint([&](unsigned int p) {
      joined[p] = join(points, p, index);
      if (looksAgain && joined[p] == p) insertUnlessThere(points, p, all);
    });
    if (!finished) return false;
    if (!triangles) break;
    numDoneBefore = numDone;
    triangles->forEachUsed([&](unsigned int t) {
      if (isDone[t]) return;
      Vec3<unsigned int> const corners = renumberedOrSame((*triangles)[t], joined);
      if (noRepeats) {
        if (!done.insert(corners)) return;
        isDone.set(t);
        for (int c = 0; c < 3; ++c) {
          if (corners[c] < isUsed.size()) isUsed.set(corners[c]);
        }
      }
      (*triangles)[t] = corners;
      ++numDone;
    });
  } while (noRepeats && numDone > numDoneBefore &&
           (settings.candidates || numDone < triangles->size()));
  return !looksAgain || forEachPoint([&](unsigned int p) { joined[p] = join(points, p, all); });
}

/// Finds the value that each one joins, and renames them in the triples. False when the host stops
/// it, with no triple changed.
template <typename T, typename F>
bool mergeValues(CornerAttribute<T>& attribute, Cancel cancel, F findJoined) {
  std::vector<unsigned int> joined = ownIds(std::as_const(attribute).values());
  bool const finished = forEachWhile(std::as_const(attribute).values(), [&](unsigned int id) {
    joined[id] = findJoined(id);
    return !cancel.afterItem();
  });
  if (finished) renumber(attribute.indices(), joined);
  return finished;
}

template <typename T>
bool mergeValues(CornerAttribute<T>& attribute, float distance, Cancel cancel) {
  DataArray<T> const& values = std::as_const(attribute).values();
  NearestIndex<T> index(distance);
  return mergeValues(attribute, cancel, [&](unsigned int id) { return join(values, id, index); });
}

/// Texture coordinates that are close in the texture plane alone stay apart.
bool mergeWithinCharts(CornerAttribute<Vec2<float>>& texCoords, Triples const& triangles,
                       float distance, Cancel cancel) {
  DataArray<Vec2<float>> const& values = std::as_const(texCoords).values();
  PointsAround const points(triangles, texCoords);
  // Coordinates of other charts can lie close together in any number.
  IRawMesh::SearchTree<Vec2<float>> tree(32, &values, false);
  return mergeValues(texCoords, cancel, [&](unsigned int id) {
    Vec2<float> const place = values[id];
    if (!isFinite(place)) return id;
    auto const nearest = static_cast<unsigned int>(tree.nearest(place, std::abs(distance)));
    if (nearest != NO_ID && points.share(id, nearest)) return nearest;
    if (nearest == NO_ID || !(values[nearest] == place)) tree.insert(id);
    return id;
  });
}

/// Frames join the first one that equals them.
bool mergeFrames(CornerAttribute<Vec3<float>>& attribute, DataArray<Vec3<float>> const& binormals,
                 Cancel cancel) {
  DataArray<Vec3<float>> const& tangents = attribute.values();
  std::vector<unsigned int> joined = ownIds(tangents);
  NearestIndex<Frame> index(EQUAL);
  bool const finished = forEachWhile(tangents, [&](unsigned int id) {
    Frame const frame{tangents[id], binormals[id]};
    index.forEachAround(frame, [&](Frame const& other, unsigned int otherId) {
      if (otherId < joined[id] && squaredDistance(frame.tangent, other.tangent) < SQUARED_EQUAL &&
          squaredDistance(frame.binormal, other.binormal) < SQUARED_EQUAL) {
        joined[id] = otherId;
      }
      // Nothing lower can be close to the same frame, which would have joined it.
      return !(frame.tangent == other.tangent && frame.binormal == other.binormal);
    });
    if (joined[id] == id) index.insert(frame, id);
    return !cancel.afterItem();
  });
  if (finished) renumber(attribute.indices(), joined);
  return finished;
}

/// Merges the values of one attribute after the other, each kind in its own way.
struct AttributeMerger {
  MergeSettings const& settings;
  Triples const& triangles;
  DataArray<Vec3<float>> const* binormals;

  bool operator()(CornerAttribute<Vec3<float>>& attribute) const {
    if (attribute.kind() != MeshArray::TANGENTS) return mergeValues(attribute, EQUAL, cancel());
    return !binormals || mergeFrames(attribute, *binormals, cancel());
  }
  bool operator()(CornerAttribute<Vec4<float>>& colors) const {
    return mergeValues(colors, EQUAL, cancel());
  }
  bool operator()(CornerAttribute<Vec2<float>>& texCoords) const {
    if (settings.texCoordSet != NO_ID && settings.texCoordSet != texCoords.set()) return true;
    if (settings.candidates) {
      return mergeWithinCharts(texCoords, triangles, settings.texCoordDistance, cancel());
    }
    if (!mergeValues(texCoords, settings.texCoordDistance, cancel())) return false;
    texCoords.indices().forEachUsed([&](unsigned int t) {
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (texCoords.id(e) == NO_ID) texCoords.id(e) = 0;
      }
    });
    return true;
  }

 private:
  Cancel cancel() const { return Cancel(settings.cancel); }
};

}  // namespace

void RawMesh::mergePoints(float const& distance, unsigned int mergeFlags, bool compact,
                          bool removeDegeneratedTriangles, float texCoordDistance,
                          unsigned int texCoordSet, bool keepNonCoincidentPoints,
                          bool keepUnusedPoints, std::function<bool()> cancel) {
  merge({nullptr, distance, mergeFlags, compact, removeDegeneratedTriangles, texCoordDistance,
         texCoordSet, keepNonCoincidentPoints, keepUnusedPoints, cancel});
}

void RawMesh::mergePointsCandidates(std::set<unsigned int> const& candidates, float const& distance,
                                    unsigned int mergeFlags, bool compact,
                                    bool removeDegeneratedTriangles, float texCoordDistance,
                                    unsigned int texCoordSet, bool keepNonCoincidentPoints,
                                    bool keepUnusedPoints, std::function<bool()> cancel) {
  merge({&candidates, distance, mergeFlags, compact, removeDegeneratedTriangles, texCoordDistance,
         texCoordSet, keepNonCoincidentPoints, keepUnusedPoints, cancel});
}

void RawMesh::merge(MergeSettings const& settings) {
  if (numPoints() == 0) return;
  bool const hadNeighborInfo = std::exchange(m_validNeighborInfo, false);
  unsigned int const hadTexCoordNeighborInfo = std::exchange(m_texCoordNeighborInfoValidMask, 0);
  // From here on the lists are out of date, and repairing them would be in vain.
  bool const updatedNeighbors = std::exchange(m_updateNeighbors, false);
  bool const finished = mergeElements(settings);
  m_updateNeighbors = updatedNeighbors;
  if (!finished) return;

  if (settings.compact) rebuildCompact();
  if (hadNeighborInfo) buildNeighborInfo(true, false);
  if (!settings.candidates) return;
  for (unsigned int s = 0; s < numTexCoordSets(); ++s) {
    if ((hadTexCoordNeighborInfo >> s & 1) && hasTexCoords(s)) {
      buildTexCoordNeighborInfo(s, true, false);
    }
  }
}

/// False when the host stops it.
bool RawMesh::mergeElements(MergeSettings const& settings) {
  indexAllAttributes();
  if (Cancel(settings.cancel).now()) return false;

  std::vector<unsigned int> joined = ownIds(*m_points);
  bool const mayJoin = !settings.candidates || !settings.candidates->empty();
  if ((settings.flags & MERGE_POINTS) && mayJoin) {
    if (!mergeCorners(*m_points, m_triangles, settings, joined)) return false;
    m_bboxValid = false;
  }
  bool finished = true;
  auto const merges = [&](auto const& attribute) {
    return attribute.isIndexed() && (settings.flags & flagOf(attribute.kind()));
  };
  forEachAttribute([&](auto& attribute) {
    if (finished && merges(attribute)) {
      finished = AttributeMerger{settings, *m_triangles, m_binormals}(attribute);
    }
  });
  if (!finished) return false;

  if ((settings.flags & MERGE_POINTS) && settings.removeDegenerated) removeDegenerated();
  if ((settings.flags & MERGE_POINTS) && !settings.keepUnused) {
    BitField isKept(m_points->numSlots());
    if (settings.keepNonCoincident) {
      m_points->forEachUsed([&](unsigned int p) {
        isKept[p] = squaredDistance((*m_points)[p], (*m_points)[joined[p]]) > SQUARED_EQUAL;
      });
    }
    removeUnused(*m_points, m_triangles, std::move(isKept));
  }
  forEachAttribute([&](auto& attribute) {
    if (!merges(attribute) || attribute.kind() == MeshArray::TANGENTS) return;
    removeUnused(attribute.values(), &attribute.indices(), BitField(attribute.values().numSlots()));
  });
  return true;
}

void RawMesh::indexAllAttributes() {
  if (hasNormals()) createNormalIndices();
  if (m_tangents) createTangentSpaceIndices(m_tangentSpaceTexCoordSet);
  for (unsigned int s = 0; s < numTexCoordSets(); ++s) {
    if (hasTexCoords(s)) createTexCoordIndices(s);
  }
  for (unsigned int s = 0; s < numColorSets(); ++s) {
    if (hasColors(s)) createColorIndices(s);
  }
}

}  // namespace pxg::geometry
