#pragma once

#include <vector>

#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// What the refinement of one triangle did, in the order in which it happened.
struct Sqrt3RollbackData {
  std::vector<unsigned int> changedTriangles;     // split off or flipped
  std::vector<unsigned int> splitPointTriangles;  // those that got their split point
  /// For each split, the vertex and a corner that tells which of the triangles around it was there
  /// before: the first corner of a triangle, the one opposite to a boundary edge.
  std::vector<math::Vec2<unsigned int>> insertedVertices;
};

/// Many such records, one behind the other in the same three lists.
class RefinementLog {
 public:
  bool empty() const { return m_starts.empty(); }
  void clear() { *this = {}; }
  /// Opens a record.
  void open() {
    m_starts.push_back({m_all.changedTriangles.size(), m_all.splitPointTriangles.size(),
                        m_all.insertedVertices.size()});
  }

  /// Makes room for the splits of so many triangles, and for the flips and points that follow.
  void reserve(std::size_t numSplits) {
    auto const add = [](auto& list, std::size_t n) { list.reserve(list.size() + n); };
    add(m_all.changedTriangles, 6 * numSplits);
    add(m_all.splitPointTriangles, 3 * numSplits);
    add(m_all.insertedVertices, numSplits);
    add(m_starts, numSplits);
  }

  // These write to the last record; without one they do nothing.
  void addChanged(std::initializer_list<unsigned int> triangles) {
    if (!empty()) m_all.changedTriangles.insert(m_all.changedTriangles.end(), triangles);
  }
  void addSplitPoint(unsigned int triangle) {
    if (!empty()) m_all.splitPointTriangles.push_back(triangle);
  }
  void addInserted(unsigned int vertex, unsigned int corner) {
    if (!empty()) m_all.insertedVertices.push_back({vertex, corner});
  }

  /// A copy of the last record, an empty one when there is none.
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
