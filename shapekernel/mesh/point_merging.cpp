// Merges points that lie close together, and equal attribute values.
//
// Elements are visited in ascending order of their ids. Each one is merged into the nearest earlier
// element that was kept, if there is one close enough. Otherwise it is kept itself. No position or
// value changes: the triangles just name the kept elements instead of the merged ones.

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
  std::set<unsigned int> const* candidates;  // the points that may be merged; null for all points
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

/// Attribute values that are closer together than this count as equal.
constexpr float EQUAL = 0x1p-23f;
constexpr double SQUARED_EQUAL = 0x1p-46;

/// Asks the function `ask` whether to stop the operation. now() asks at every call, afterItem()
/// only at every 10,000th.
class Cancel {
 public:
  explicit Cancel(std::function<bool()> const& ask) : m_ask(ask) {}

  bool now() const { return m_ask && m_ask(); }
  bool afterItem() { return m_ask && ++m_numItems % 10000 == 0 && m_ask(); }

 private:
  std::function<bool()> const& m_ask;
  unsigned int m_numItems = 0;
};

/// Calls f(id) for each id in use until f returns false. Returns false if f did, otherwise true.
template <typename F>
bool forEachWhile(Slots const& slots, F f) {
  for (unsigned int id = slots.nextUsed(0); id < slots.numSlots(); id = slots.nextUsed(id + 1)) {
    if (!f(id)) return false;
  }
  return true;
}

/// A set of triangles that ignores the order of their corners.
class TripleSet {
 public:
  /// Creates an empty set with room for `capacity` triangles.
  explicit TripleSet(unsigned int capacity)
      : m_slots(std::bit_ceil(2 * std::size_t(capacity) + 1), EMPTY) {}

  /// Adds a triangle. Returns false when the set contains it already.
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
  // Marks a free slot. It differs from all stored triples, because these are sorted.
  static constexpr Vec3<unsigned int> EMPTY{1, 0, 0};

  std::vector<Vec3<unsigned int>> m_slots;
};

std::vector<unsigned int> ownIds(Slots const& slots) {
  std::vector<unsigned int> ids(slots.numSlots());
  std::iota(ids.begin(), ids.end(), 0u);
  return ids;
}

/// Returns the new id of an element. An id beyond the end of the list names no element and stays
/// the same.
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

/// A tangent frame: a tangent and its binormal.
struct Frame {
  static constexpr int DIMENSION = 6;
  Vec3<float> tangent, binormal;

  float operator[](int i) const { return i < 3 ? tangent[i] : binormal[i - 3]; }
};

/// Lists, for each texture coordinate, all points of the triangles that use it.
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

  /// Returns true when triangles that use the two texture coordinates have a point in common.
  bool havePointInCommon(unsigned int a, unsigned int b) const {
    std::span few = (*this)[a], many = (*this)[b];
    if (few.size() > many.size()) std::swap(few, many);
    return std::ranges::any_of(few, [&](auto p) { return std::ranges::binary_search(many, p); });
  }

 private:
  std::span<unsigned int const> operator[](std::size_t id) const {
    return std::span(m_points).subspan(m_first[id], m_first[id + 1] - m_first[id]);
  }

  // The index in m_points at which the points of each texture coordinate begin.
  std::vector<std::size_t> m_first;
  std::vector<unsigned int> m_points;
};

/// Updates the corners of triangles after their points were merged, except where a triangle would
/// come to repeat another one. Such triangles stay as they are and are tried again in the next
/// call.
class UpdateWithoutRepeats {
 public:
  explicit UpdateWithoutRepeats(Triples& triangles)
      : m_triangles(triangles), m_updated(triangles.size()) {
    triangles.forEachUsed([&](unsigned int t) { m_notUpdated.push_back(t); });
  }

  /// Updates triangles, and sets the bits of their new corners in isFinal, so that these points are
  /// not merged any more. joined[p] is the point into which point p was merged. Returns false when
  /// no triangle could be updated.
  bool operator()(std::vector<unsigned int> const& joined, BitField& isFinal) {
    return std::erase_if(m_notUpdated, [&](unsigned int t) {
      Vec3<unsigned int> const corners = renumberedOrSame(m_triangles[t], joined);
      if (!m_updated.insert(corners)) return false;
      m_triangles[t] = corners;
      for (int c = 0; c < 3; ++c) {
        if (corners[c] < isFinal.size()) isFinal.set(corners[c]);
      }
      return true;
    });
  }
  bool isComplete() const { return m_notUpdated.empty(); }

 private:
  Triples& m_triangles;
  TripleSet m_updated;                     // the new corners of the triangles updated so far
  std::vector<unsigned int> m_notUpdated;  // triangles whose corners are still to be updated
};

/// Finds the point into which each point is merged, stores it in `joined`, and updates the corners
/// of the triangles. Returns false when settings.cancel stops the operation. Then only some of the
/// triangles may be updated, but each of these completely.
bool mergeCorners(DataArray<Vec3<float>> const& points, Triples* triangles,
                  MergeSettings const& settings, std::vector<unsigned int>& joined) {
  Cancel cancel(settings.cancel);
  BitField isFinal(points.numSlots());  // points that must not be merged any more
  auto const forEachPoint = [&](auto f) {
    auto const visit = [&](unsigned int p) { return isFinal[p] || (f(p), !cancel.afterItem()); };
    if (!settings.candidates) return forEachWhile(points, visit);
    return std::ranges::all_of(*settings.candidates,
                               [&](auto p) { return !points.valid(p) || visit(p); });
  };

  // With keepNonCoincident, a point that no triangle uses is removed only if it was merged into a
  // point at the same position. The rounds below can miss a point at the same position, because
  // each round ignores the points that updated triangles already use. So the unused points are
  // merged once more at the end, each into the nearest of all points that any round has kept.
  bool const mergesUnusedAgain =
      !settings.candidates && settings.keepNonCoincident && !settings.keepUnused;
  NearestIndex<Vec3<float>> allKept(settings.distance);

  auto const joinPoints = [&] {
    if (cancel.now()) return false;
    NearestIndex<Vec3<float>> kept(settings.distance);
    return forEachPoint([&](unsigned int p) {
      joined[p] = join(points, p, kept);
      if (mergesUnusedAgain && joined[p] == p) insertUnlessThere(points, p, allKept);
    });
  };
  if (!joinPoints()) return false;

  if (triangles && !(settings.flags & NO_REPEATED_TRIANGLES)) {
    renumber(*triangles, joined);
  } else if (triangles) {
    // Updates the triangles in rounds. A triangle that would get the same corners as an updated one
    // waits for the next round. Before each new round, the points that no updated triangle uses are
    // merged with each other again. So where triangles lie on top of each other, each round
    // connects one layer of them.
    UpdateWithoutRepeats update(*triangles);
    // With candidates, merges points once more after the last triangle has been updated. Only
    // candidates that no triangle uses are merged then. This decides which of them
    // keepNonCoincident keeps: those that were merged into a point at another position.
    while (update(joined, isFinal) && (settings.candidates || !update.isComplete())) {
      if (!joinPoints()) return false;
    }
  }
  return !mergesUnusedAgain ||
         forEachPoint([&](unsigned int p) { joined[p] = join(points, p, allKept); });
}

/// Merges the values of an attribute. findJoined(id) returns the id of the value into which the
/// value `id` is merged, or `id` itself if it is kept. Returns false when `cancel` stops the
/// operation; then no index triple has changed.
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

/// Merges texture coordinates that lie close together, if triangles that use them have a point in
/// common. So charts that overlap in the texture plane stay separate.
///
/// Each coordinate is compared only with the nearest one that was kept before. Where charts
/// overlap, that one can belong to another chart. The coordinate is then not merged, although its
/// own chart may have an equal one.
bool mergeWithinCharts(CornerAttribute<Vec2<float>>& texCoords, Triples const& triangles,
                       float distance, Cancel cancel) {
  DataArray<Vec2<float>> const& values = std::as_const(texCoords).values();
  PointsAround const points(triangles, texCoords);
  // Where charts overlap, any number of coordinates can lie close together. A search tree stays
  // fast then, unlike NearestIndex.
  IRawMesh::SearchTree<Vec2<float>> tree(32, &values, false);
  return mergeValues(texCoords, cancel, [&](unsigned int id) {
    Vec2<float> const position = values[id];
    if (!isFinite(position)) return id;
    auto const nearest = static_cast<unsigned int>(tree.nearest(position, std::abs(distance)));
    if (nearest != NO_ID && points.havePointInCommon(id, nearest)) return nearest;
    if (nearest == NO_ID || !(values[nearest] == position)) tree.insert(id);
    return id;
  });
}

/// Merges each tangent frame into the first one that equals it.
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
      // The search can stop at an identical frame. If there were an equal frame with a lower id,
      // the identical frame would have been merged into that one, and would not be in the index.
      return !(frame.tangent == other.tangent && frame.binormal == other.binormal);
    });
    if (joined[id] == id) index.insert(frame, id);
    return !cancel.afterItem();
  });
  if (finished) renumber(attribute.indices(), joined);
  return finished;
}

/// Merges equal values of one attribute. For texture coordinates, "equal" means within
/// texCoordDistance. Returns false when settings.cancel stops the operation.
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
  // Merging makes the neighbours out of date, so edits need not update them until it has finished.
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

/// Merges points and attribute values as the settings say. Returns false when settings.cancel stops
/// the operation.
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
