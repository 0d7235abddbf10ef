// A search tree over points that lie in an array of the caller.
//
// The tree grows by insertion: ask a searcher (kd_searcher.h) whether a point is there already,
// append it to the array, insert its index. Each inner node halves its cell at a coordinate; the
// leaves hold short lists of indices. They keep the coordinates beside the indices, which saves a
// query the way to the array, so the coordinates of inserted elements may not change.
//
// Points that come in order, as samples of a curve do, leave nothing but the newest leaf to split
// and would make a chain of the tree. Where it gets so deep, a part of it is built anew.

#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <span>
#include <vector>

#include "shapekernel/foundation/bounding_box.h"
#include "shapekernel/spatial/point_access.h"

namespace pxg::geometry {

/// How an overfull leaf is split on the longest axis of its cell; other values never split.
enum KdTreeSplitMethod : int {
  SPLIT_MIDPOINT = 0,  // in the middle of its points' range
  SPLIT_MEDIAN = 1,
  SURFACE_AREA_HEURISTICS = 2,  // refused: it says how often rays meet a box, not searches
};

template <typename T, typename DataArrayT>
class KdTreeSearcher;

/// The tree of cells with the lists in its leaves.
template <typename T>
class KdTreeBase {
 public:
  using Point = PointOf<T>;
  using Scalar = typename Point::Scalar;
  using Box = BoundingBox<Point>;

  /// Names a node and knows its cell. Valid until the tree changes.
  struct NodeCursor {
    KdTreeBase const* tree;
    std::uint32_t node = ROOT;
    unsigned int depth = 0;
    Box box;

    /// The root, or an empty cell to be filled in.
    NodeCursor(KdTreeBase const* tree_, bool atRoot) : tree(tree_) {
      if (atRoot) box = tree->m_box;
    }
    /// The leaf whose cell holds the point.
    NodeCursor(KdTreeBase const* tree_, Point const& point)
        : NodeCursor(tree_, point, tree_->m_box) {}
    /// The same, with the cell cut out of another box than the tree's.
    NodeCursor(KdTreeBase const* tree_, Point const& point, Box const& rootBox)
        : tree(tree_), box(rootBox) {
      while (!tree->isLeaf(node)) *this = child(!tree->isBelow(node, point));
    }

    NodeCursor child(bool upper) const {
      NodeCursor result = *this;
      (upper ? result.box.min : result.box.max)[tree->axis(node)] = tree->splitValue(node);
      result.node = tree->child(node, upper);
      ++result.depth;
      return result;
    }
  };

  KdTreeBase(int splitMethod, unsigned int maxLeafSize)
      : m_nodes{{0, LEAF}},
        m_leafLists(1),
        m_splitMethod(splitMethod),
        m_maxLeafSize(maxLeafSize) {}
  virtual ~KdTreeBase() = default;

  /// True when every element below the cursor lies in the cell of its leaf.
  virtual bool checkSubtree(NodeCursor const& c) const = 0;

  unsigned int numNodes() const { return 2 * numLeaves() - 1; }
  unsigned int numLeaves() const {
    return static_cast<unsigned int>(m_leafLists.size() - m_unusedLists.size());
  }
  /// The depth of the deepest leaf that there has been; the root has depth 0.
  unsigned int maxDepth() const { return m_maxDepth; }

 protected:
  template <typename, typename>
  friend class KdTreeSearcher;

  static constexpr int DIMENSION = Point::DIMENSION;
  static constexpr std::uint32_t ROOT = 0;

  /// The two children stand side by side.
  struct Node {
    Scalar split;
    std::uint32_t link;  // the lower child or a leaf's list; in the low two bits the axis, or LEAF
  };
  static constexpr unsigned int LEAF = 3;
  /// A method of its own for subtrees that are built anew.
  static constexpr int SPLIT_EVENLY = -2;
  /// The link leaves no room for a fourth axis.
  static constexpr int SPLIT_AXES = std::min(DIMENSION, 3);

  /// What a leaf holds of an element.
  struct Entry {
    Scalar coordinates[DIMENSION];
    std::uint32_t index;

    Entry() = default;
    Entry(Point const& point, std::uint32_t i) : index(i) {
      for (int k = 0; k < DIMENSION; ++k) coordinates[k] = point[k];
    }
  };

  struct LeafList {
    std::uint32_t first = 0;  // in m_entries
    std::uint32_t size = 0;
    std::uint32_t capacity = 0;
    bool inseparable = false;  // a split failed because its points are all the same
  };

  /// The leaf that a nearest query came to first, and the tree's box at that time.
  struct Hint {
    std::uint32_t leaf;
    Box rootBox;
  };

  bool isLeaf(std::uint32_t node) const { return axis(node) == LEAF; }
  unsigned int axis(std::uint32_t node) const { return m_nodes[node].link & 3; }
  Scalar splitValue(std::uint32_t node) const { return m_nodes[node].split; }
  std::span<Entry const> leafEntries(std::uint32_t leaf) const {
    return entries(m_leafLists[listNumber(leaf)]);
  }
  std::uint32_t child(std::uint32_t node, bool upper) const {
    return (m_nodes[node].link >> 2) + upper;
  }
  bool isBelow(std::uint32_t node, Point const& point) const {
    return point[axis(node)] <= splitValue(node);
  }

  /// Inserts all entries into an empty tree. They become the leaf lists where they stand.
  void build(std::vector<Entry> entries) {
    m_entries = std::move(entries);
    for (Entry const& entry : m_entries) {
      Point point;
      for (int k = 0; k < DIMENSION; ++k) point[k] = entry.coordinates[k];
      m_box.extend(point);
    }
    auto const spare = std::make_unique_for_overwrite<Entry[]>(m_entries.size());
    subdivide(m_splitMethod, NodeCursor(this, true), m_entries, spare.get(),
              [&](LeafList& list, std::span<Entry const> leaf) {
                list.first = static_cast<std::uint32_t>(leaf.data() - m_entries.data());
                list.size = list.capacity = static_cast<std::uint32_t>(leaf.size());
              });
  }

  /// A leaf that must be split is split by its cell, which is older than the tree's box where the
  /// leaf was hinted at.
  void insertPoint(Point const& point, std::uint32_t index, Hint const* hint) {
    m_box.extend(point);
    std::uint32_t node = ROOT;
    while (!isLeaf(node)) node = child(node, !isBelow(node, point));
    LeafList& list = m_leafLists[listNumber(node)];
    Entry const entry(point, index);
    if (list.size < m_maxLeafSize || !splits() ||
        (list.inseparable && samePlace(entry, entries(list).front()))) {
      append(list, entry);
      return;
    }
    std::span<Entry const> const old = entries(list);
    std::vector<Entry> all(old.begin(), old.end());
    all.push_back(entry);
    Box const& rootBox = hint && hint->leaf == node ? hint->rootBox : m_box;
    NodeCursor const leaf(this, point, rootBox);
    splitIntoLists(m_splitMethod, leaf, all);
    if (leaf.depth > 4 * std::bit_width(numLeaves()) + 32) rebalance(point);
  }

  Box m_box;

 private:
  std::uint32_t listNumber(std::uint32_t leaf) const { return m_nodes[leaf].link >> 2; }
  std::span<Entry const> entries(LeafList const& list) const {
    return {m_entries.data() + list.first, list.size};
  }

  /// Turns a leaf into an inner node with two leaves: the lower one takes over its list.
  void makeInnerNode(std::uint32_t node, Scalar value, unsigned int axis) {
    if (m_unusedLists.empty()) {
      m_nodes.resize(m_nodes.size() + 2);
      m_unusedChildren.push_back(static_cast<std::uint32_t>(m_nodes.size() - 2));
      m_leafLists.push_back({});
      m_unusedLists.push_back(static_cast<std::uint32_t>(m_leafLists.size() - 1));
    }
    std::uint32_t const lower = m_unusedChildren.back(), newList = m_unusedLists.back();
    m_unusedChildren.pop_back();
    m_unusedLists.pop_back();
    m_nodes[lower] = m_nodes[node];
    m_nodes[lower + 1] = {0, newList << 2 | LEAF};
    m_nodes[node] = {value, lower << 2 | axis};
  }

  /// Builds the lowest subtree anew that holds the point and is much deeper than its number of
  /// leaves calls for.
  void rebalance(Point const& point) {
    std::vector<NodeCursor> path = {NodeCursor(this, true)};
    while (!isLeaf(path.back().node)) {
      path.push_back(path.back().child(!isBelow(path.back().node, point)));
    }
    unsigned int numLeaves = 1;
    for (unsigned int height = 0; path.size() > 1 && height <= 3 * std::bit_width(numLeaves) + 24;
         ++height) {
      std::uint32_t const last = path.back().node;
      path.pop_back();
      std::uint32_t const lower = child(path.back().node, false);
      visitLeavesBelow(lower == last ? lower + 1 : lower, [&](std::uint32_t) { ++numLeaves; });
    }

    std::uint32_t const top = path.back().node;
    std::vector<Entry> all;
    std::vector<std::uint32_t> lists, children;
    visitLeavesBelow(
        top,
        [&](std::uint32_t leaf) {
          std::span<Entry const> const its = leafEntries(leaf);
          all.insert(all.end(), its.begin(), its.end());
          lists.push_back(listNumber(leaf));
        },
        [&](std::uint32_t node) { children.push_back(child(node, false)); });
    m_unusedChildren.reserve(m_unusedChildren.size() + children.size());
    m_unusedLists.insert(m_unusedLists.end(), lists.begin() + 1, lists.end());
    m_unusedChildren.insert(m_unusedChildren.end(), children.begin(), children.end());
    m_nodes[top] = {0, lists.front() << 2 | LEAF};
    splitIntoLists(SPLIT_EVENLY, path.back(), all);
  }

  /// Goes up through the leaves; visitInner gets the nodes above them, each before its children.
  template <typename VisitLeaf, typename VisitInner = void (*)(std::uint32_t)>
  void visitLeavesBelow(
      std::uint32_t node, VisitLeaf const& visitLeaf,
      VisitInner const& visitInner = [](std::uint32_t) {}) const {
    std::vector<std::uint32_t> waiting = {node};
    while (!waiting.empty()) {
      node = waiting.back();
      waiting.pop_back();
      if (isLeaf(node)) {
        visitLeaf(node);
      } else {
        visitInner(node);
        waiting.push_back(child(node, true));
        waiting.push_back(child(node, false));
      }
    }
  }

  /// Splits a leaf that is to hold these entries and copies them into the lists.
  void splitIntoLists(int method, NodeCursor const& c, std::vector<Entry>& entries) {
    std::vector<Entry> spare(entries.size());
    subdivide(method, c, entries, spare.data(), [&](LeafList& list, std::span<Entry const> leaf) {
      list.size = 0;
      for (Entry const& e : leaf) append(list, e);
    });
  }

  /// Splits the leaf while the entries are too many for one, and stores each part in its list. The
  /// spare room is as large as the entries.
  template <typename Store>
  void subdivide(int method, NodeCursor const& c, std::span<Entry> entries, Entry* spare,
                 Store const& store) {
    bool const tooMany = entries.size() > m_maxLeafSize && splits();
    if (std::size_t const numLower = tooMany ? splitLeaf(method, c, entries, spare) : 0) {
      m_maxDepth = std::max(m_maxDepth, c.depth + 1);
      subdivide(method, c.child(false), entries.first(numLower), spare, store);
      subdivide(method, c.child(true), entries.subspan(numLower), spare, store);
      return;
    }
    LeafList& list = m_leafLists[listNumber(c.node)];
    list.inseparable = tooMany && std::all_of(entries.begin(), entries.end(), [&](Entry const& e) {
                         return samePlace(e, entries.front());
                       });
    store(list, entries);
  }

  /// Splits the longest axis of the cell. Where that can't separate the points, as in flat sets far
  /// from all others, the next longest is tried, except by the median. Returns how many entries,
  /// now in front, went to the lower side; 0 when the leaf stays.
  std::size_t splitLeaf(int method, NodeCursor const& c, std::span<Entry> entries, Entry* spare) {
    Point const extent = c.box.max - c.box.min;
    unsigned int tried = 0;
    for (int attempt = 0; attempt < SPLIT_AXES; ++attempt) {
      int axis = -1;
      for (int k = 0; k < SPLIT_AXES; ++k) {
        if (!(tried >> k & 1) && (axis < 0 || extent[k] >= extent[axis])) axis = k;
      }
      if (attempt == 0 && extent[axis] == 0) return 0;
      tried |= 1u << axis;

      Scalar const value = method == SPLIT_MIDPOINT ? midpoint(entries, axis)
                           : method == SPLIT_MEDIAN ? median(entries, axis, spare)
                                                    : evenSplit(entries, axis, spare);
      std::size_t const numLower = partition(entries, axis, value, spare);
      if (numLower > 0 && numLower < entries.size()) {
        makeInnerNode(c.node, value, axis);
        return numLower;
      }
      if (method == SPLIT_MEDIAN) break;
    }
    return 0;
  }

  /// The middle of the range, or its lower end where rounding leaves nothing between them.
  static Scalar midpoint(std::span<Entry const> entries, int axis) {
    Scalar low = std::numeric_limits<Scalar>::max(), high = std::numeric_limits<Scalar>::lowest();
    for (Entry const& entry : entries) {
      Scalar const x = entry.coordinates[axis];
      low = x < low ? x : low;
      high = x > high ? x : high;
    }
    Scalar middle = (high + low) * Scalar(0.5);
    if (!std::isfinite(middle)) {
      Scalar const most = std::numeric_limits<Scalar>::max();
      middle = std::clamp(low, -most, most) / 2 + std::clamp(high, -most, most) / 2;
    }
    return low <= middle && middle < high ? middle : low;
  }

  static Scalar median(std::span<Entry const> entries, int axis, Entry* spare) {
    std::copy(entries.begin(), entries.end(), spare);
    Entry* const middle = spare + entries.size() / 2;
    std::nth_element(spare, middle, spare + entries.size(), [&](Entry const& a, Entry const& b) {
      return isBefore(a.coordinates[axis], b.coordinates[axis]);
    });
    return middle->coordinates[axis];
  }

  /// The median, or the next lower value where nothing lies above it: so any two places part, and
  /// after a few splits neither side has much more than half.
  static Scalar evenSplit(std::span<Entry const> entries, int axis, Entry* spare) {
    Scalar const middle = median(entries, axis, spare);
    Entry const* lower = nullptr;
    for (Entry const& entry : entries) {
      Scalar const x = entry.coordinates[axis];
      if (isBefore(middle, x)) return middle;
      if (isBefore(x, middle) && (!lower || isBefore(lower->coordinates[axis], x))) lower = &entry;
    }
    return lower ? lower->coordinates[axis] : middle;
  }

  /// What is not a number comes last.
  static bool isBefore(Scalar x, Scalar y) { return x < y || (y != y && x == x); }

  /// Moves the entries up to the value to the front and keeps the order on both sides.
  static std::size_t partition(std::span<Entry> entries, int axis, Scalar value, Entry* spare) {
    std::size_t numLower = 0, numUpper = 0;
    for (std::size_t i = 0; i < entries.size(); ++i) {
      Entry const entry = entries[i];
      bool const lower = entry.coordinates[axis] <= value;
      entries[numLower] = entry;
      spare[numUpper] = entry;
      numLower += lower;
      numUpper += !lower;
    }
    std::copy(spare, spare + numUpper, entries.begin() + numLower);
    return numLower;
  }

  bool splits() {
    if (m_splitMethod == SURFACE_AREA_HEURISTICS) {
      std::fputs("Error: SURFACE_AREA_HEURISTICS makes no sense for search trees.\n", stderr);
      m_splitMethod = -1;
    }
    return m_splitMethod == SPLIT_MIDPOINT || m_splitMethod == SPLIT_MEDIAN;
  }

  /// True when no split can ever separate the two.
  static bool samePlace(Entry const& a, Entry const& b) {
    for (int k = 0; k < SPLIT_AXES; ++k) {
      Scalar const x = a.coordinates[k], y = b.coordinates[k];
      if (!(x == y || (x != x && y != y))) return false;
    }
    return true;
  }

  void append(LeafList& list, Entry const& entry) {
    if (list.size == list.capacity) grow(list);
    m_entries[list.first + list.size++] = entry;
  }

  /// Lists get room for a whole leaf of usual size at once; larger ones double.
  void grow(LeafList& list) {
    auto const first = static_cast<std::uint32_t>(m_entries.size());
    std::uint32_t const capacity = std::max(std::clamp(m_maxLeafSize, 1u, 32u), 2 * list.capacity);
    m_entries.resize(m_entries.size() + capacity);
    std::copy_n(m_entries.begin() + list.first, list.size, m_entries.begin() + first);
    list.first = first;
    list.capacity = capacity;
  }

  std::vector<Node> m_nodes;
  std::vector<LeafList> m_leafLists;
  std::vector<Entry> m_entries;
  // What was left when a subtree was built anew: as many pairs of nodes as lists.
  std::vector<std::uint32_t> m_unusedChildren;
  std::vector<std::uint32_t> m_unusedLists;
  int m_splitMethod;
  unsigned int m_maxLeafSize;
  unsigned int m_maxDepth = 0;
};

/// The tree over the elements of an array, which offers operator[] and size() and outlives the
/// tree.
template <typename T, typename DataArrayT>
class KdTreeDS : public KdTreeBase<T> {
  using Base = KdTreeBase<T>;

 public:
  using typename Base::NodeCursor;
  using typename Base::Point;

  /// Indexes the whole array at once if told to build.
  KdTreeDS(int splitMethod, unsigned int maxLeafSize, DataArrayT const* data, bool build)
      : Base(splitMethod, maxLeafSize), m_data(data) {
    if (!build) return;
    std::vector<typename Base::Entry> entries;
    entries.reserve(data->size());
    if constexpr (requires { data->valid(data->currentMaxId()); }) {
      for (unsigned int i = 0; entries.size() < data->size(); ++i) {
        if (data->valid(i)) entries.emplace_back(point(i), i);
      }
    } else {
      for (unsigned int i = 0; i < data->size(); ++i) entries.emplace_back(point(i), i);
    }
    this->build(std::move(entries));
  }

  void insert(unsigned int i) { this->insertPoint(point(i), i, nullptr); }

  /// Inserts the element for whose point the searcher's last nearest query was, so that the tree
  /// grows as if the leaf found then had been kept.
  void insertAt(unsigned int i, KdTreeSearcher<T, DataArrayT>& searcher) {
    this->insertPoint(point(i), i, searcher.m_hasHint ? &searcher.m_hint : nullptr);
    searcher.m_hasHint = false;
  }

  bool checkSubtree(NodeCursor const& c) const override {
    if (!this->isLeaf(c.node)) {
      unsigned int const axis = this->axis(c.node);
      auto const value = this->splitValue(c.node);
      if (c.box.min[axis] > value || value > c.box.max[axis]) return false;
      return checkSubtree(c.child(false)) && checkSubtree(c.child(true));
    }
    for (auto const& entry : this->leafEntries(c.node)) {
      Point const p = point(entry.index);
      for (int k = 0; k < Point::DIMENSION; ++k) {
        if (c.box.min[k] > p[k] || p[k] > c.box.max[k]) return false;
      }
    }
    return true;
  }

 private:
  Point point(unsigned int i) const { return PointAccess<T>::point((*m_data)[i]); }

  DataArrayT const* m_data;
};

}  // namespace pxg::geometry
