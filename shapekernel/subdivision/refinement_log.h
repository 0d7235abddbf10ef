#pragma once

#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// The record of one refinement: what has changed, in the order in which it happened.
struct Sqrt3RollbackData {
  // triangles that were split or added, or that had an edge flipped
  std::vector<unsigned int> changedTriangles;
  std::vector<unsigned int> splitPointTriangles;  // triangles of even levels that got a split point
  /// For each split, the new point and one corner that the triangle had before. If the triangle was
  /// split at a point inside it, this is its first corner. Of the three new triangles, the one with
  /// an edge from the new point to this corner has kept the old id. If a boundary edge was split at
  /// two points, the new point is the first of them, and the corner is the one opposite to the
  /// edge.
  std::vector<math::Vec2<unsigned int>> insertedVertices;
};

/// A stack with a record for each refinement. The lists of all records are stored one behind the
/// other in m_all, and m_starts tells where each record begins.
class RefinementLog {
 public:
  bool empty() const { return m_starts.empty(); }
  void clear() { *this = {}; }
  /// Starts a new record.
  void open() {
    m_starts.push_back({m_all.changedTriangles.size(), m_all.splitPointTriangles.size(),
                        m_all.insertedVertices.size()});
  }

  /// Reserves memory for splitting numSplits triangles, with the flips and split points that
  /// follow.
  void reserve(std::size_t numSplits) {
    auto const add = [](auto& list, std::size_t n) { list.reserve(list.size() + n); };
    add(m_all.changedTriangles, 6 * numSplits);
    add(m_all.splitPointTriangles, 3 * numSplits);
    add(m_all.insertedVertices, numSplits);
    add(m_starts, numSplits);
  }

  // The add functions append to the last record. They do nothing when there is no record.
  void addChanged(std::initializer_list<unsigned int> triangles) {
    if (!empty()) m_all.changedTriangles.insert(m_all.changedTriangles.end(), triangles);
  }
  void addSplitPoint(unsigned int triangle) {
    if (!empty()) m_all.splitPointTriangles.push_back(triangle);
  }
  void addInserted(unsigned int vertex, unsigned int corner) {
    if (!empty()) m_all.insertedVertices.push_back({vertex, corner});
  }

  /// Returns a copy of the last record, or an empty record if there is none.
  Sqrt3RollbackData last() const {
    if (empty()) return {};
    Start const& start = m_starts.back();
    auto const tail = [](auto const& all, std::size_t first) {
      return std::remove_cvref_t<decltype(all)>(all.begin() + first, all.end());
    };
    return {tail(m_all.changedTriangles, start.changed),
            tail(m_all.splitPointTriangles, start.splitPoints),
            tail(m_all.insertedVertices, start.inserted)};
  }
  void removeLast() {
    m_all.changedTriangles.resize(m_starts.back().changed);
    m_all.splitPointTriangles.resize(m_starts.back().splitPoints);
    m_all.insertedVertices.resize(m_starts.back().inserted);
    m_starts.pop_back();
  }

 private:
  struct Start {
    std::size_t changed, splitPoints, inserted;
  };

  Sqrt3RollbackData m_all;
  std::vector<Start> m_starts;
};

}  // namespace pxg::geometry
