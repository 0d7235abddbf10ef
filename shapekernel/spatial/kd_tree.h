// A kd-tree: a search tree over points in an array that belongs to the caller.
//
// The tree grows by insertion. First search for a point with a searcher (kd_searcher.h). If it is
// new, append it to the array and insert its index into the tree. Each inner node divides its cell
// at a coordinate. Each leaf holds a short list of indices together with copies of the coordinates,
// so that searches needn't read the array. Therefore, the coordinates of inserted elements must not
// change.
//
// When points are inserted in order, such as samples along a curve, always the newest leaf is
// split, and the tree would become a long chain. When a leaf gets too deep, a part of the tree is
// rebuilt.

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

/// How a leaf with too many elements is split. The split is along the longest axis of its cell.
/// With any other value, leaves are never split.
enum KdTreeSplitMethod : int {
  SPLIT_MIDPOINT = 0,  // in the middle between the lowest and the highest coordinate
  SPLIT_MEDIAN = 1,
  SURFACE_AREA_HEURISTICS = 2,  // not supported, because it suits only searches with rays
};

template <typename T, typename DataArrayT>
class KdTreeSearcher;

/// The nodes of a kd-tree and the lists in its leaves: everything that is independent of the
/// caller's array.
template <typename T>
class KdTreeBase {
 public:
  using Point = PointOf<T>;
  using Scalar = typename Point::Scalar;
  using Box = BoundingBox<Point>;

  /// A node together with its depth and its cell. Valid until the tree changes.
  struct NodeCursor {
    KdTreeBase const* tree;
    std::uint32_t node = ROOT;
    unsigned int depth = 0;
    Box box;

    /// Makes a cursor for the root. Its cell is the tree's box. If `atRoot` is false, the cell
    /// stays empty until the caller sets it.
    NodeCursor(KdTreeBase const* tree_, bool atRoot) : tree(tree_) {
      if (atRoot) box = tree->m_box;
    }
    /// Finds the leaf whose cell contains the point.
    NodeCursor(KdTreeBase const* tree_, Point const& point)
        : NodeCursor(tree_, point, tree_->m_box) {}
    /// Finds the leaf whose cell contains the point. Uses `rootBox` as the cell of the root,
    /// instead of the tree's box.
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

  /// Returns true when every element below the node of the cursor lies in the cell of its leaf.
  virtual bool checkSubtree(NodeCursor const& c) const = 0;

  unsigned int numNodes() const { return 2 * numLeaves() - 1; }
  unsigned int numLeaves() const {
    return static_cast<unsigned int>(m_leafLists.size() - m_unusedLists.size());
  }
  /// Returns the largest depth that a leaf has ever had. The root has depth 0.
  unsigned int maxDepth() const { return m_maxDepth; }

 protected:
  template <typename, typename>
  friend class KdTreeSearcher;

  static constexpr int DIMENSION = Point::DIMENSION;
  static constexpr std::uint32_t ROOT = 0;

  /// A node of the tree. The two children of an inner node are next to each other in m_nodes.
  struct Node {
    Scalar split;
    // The upper 30 bits are the index of the lower child or, in a leaf, the index of its list. The
    // lower two bits are the axis of the split, or LEAF.
    std::uint32_t link;
  };
  static constexpr unsigned int LEAF = 3;
  /// A split method that gives both sides about the same number of entries; see evenSplit. It is
  /// used only when subtrees are rebuilt.
  static constexpr int SPLIT_EVENLY = -2;
  /// The number of axes that can be split. Node::link has no room for a fourth one.
  static constexpr int SPLIT_AXES = std::min(DIMENSION, 3);

  /// What a leaf stores for an element: its coordinates, and its index in the caller's array.
  struct Entry {
    Scalar coordinates[DIMENSION];
    std::uint32_t index;

    Entry() = default;
    Entry(Point const& point, std::uint32_t i) : index(i) {
      for (int k = 0; k < DIMENSION; ++k) coordinates[k] = point[k];
    }
  };

  struct LeafList {
    std::uint32_t first = 0;  // index of the first entry in m_entries
    std::uint32_t size = 0;
    std::uint32_t capacity = 0;
    bool inseparable = false;  // true after a split has failed because all points are equal
  };

  /// What a nearest query stores for an insertion that follows it: the leaf that the query reached
  /// first, and the box of the tree at that time.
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

  /// Builds the tree from all entries at once. The tree must be empty. The leaves use the given
  /// list directly instead of copying the entries.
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

  /// Inserts an element. If its leaf is full, splits the leaf along the longest axis of the leaf's
  /// cell. This cell is computed from the box of the whole tree. When `hint` names this leaf, the
  /// box in `hint` is used instead: the box that the tree had before the insertion.
  void insertPoint(Point const& point, std::uint32_t index, Hint const* hint) {
    m_box.extend(point);
    std::uint32_t node = ROOT;
    while (!isLeaf(node)) node = child(node, !isBelow(node, point));
    LeafList& list = m_leafLists[listNumber(node)];
    Entry const entry(point, index);
    if (list.size < m_maxLeafSize || !splits() ||
        (list.inseparable && samePosition(entry, entries(list).front()))) {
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

  /// Turns a leaf into an inner node with two leaves. The lower leaf takes over the list of the old
  /// one, the upper leaf gets an empty list.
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

  /// Rebuilds the lowest subtree that contains the point and is much deeper than its number of
  /// leaves requires.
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

  /// Visits the leaves below a node. At each inner node, calls visitInner first, then visits the
  /// leaves of the lower child, then those of the upper child.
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

  /// Splits a leaf until no leaf gets too many of the given entries. Then copies the entries into
  /// the lists of the resulting leaves.
  void splitIntoLists(int method, NodeCursor const& c, std::vector<Entry>& entries) {
    std::vector<Entry> spare(entries.size());
    subdivide(method, c, entries, spare.data(), [&](LeafList& list, std::span<Entry const> leaf) {
      list.size = 0;
      for (Entry const& e : leaf) append(list, e);
    });
  }

  /// Splits a leaf until no leaf gets too many entries. Then calls `store` for each resulting leaf,
  /// with its list and its entries. `spare` is work memory for as many entries as are given.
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
                         return samePosition(e, entries.front());
                       });
    store(list, entries);
  }

  /// Splits a leaf along the longest axis of its cell. If all points have the same coordinate on
  /// this axis, tries the next longest axis. SPLIT_MEDIAN doesn't try other axes.
  ///
  /// Moves the entries of the lower side to the front and returns their number. Returns 0 when the
  /// leaf can't be split.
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

  /// Returns the middle between the lowest and the highest coordinate. When rounding leaves no
  /// number between the two, returns the lowest one, which still separates them.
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

  /// Returns the coordinate at which to split: the median. When no entry lies above the median, the
  /// upper side would be empty. In that case, returns the next lower coordinate instead.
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

  /// Returns true when x comes before y in ascending order. NaN comes after all numbers.
  static bool isBefore(Scalar x, Scalar y) { return x < y || (y != y && x == x); }

  /// Moves the entries whose coordinate is at most `value` to the front, and returns their number.
  /// The order within both groups stays the same.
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

  /// Returns true when two entries have the same position, so that no split can separate them.
  static bool samePosition(Entry const& a, Entry const& b) {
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

  /// Doubles the room of a list by moving the list to the end of m_entries. A short list gets room
  /// for a full leaf at once, but for 32 entries at most.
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
  // What rebuilt subtrees have left free: m_unusedChildren holds the index of the first node of
  // each free pair in m_nodes, m_unusedLists the indices of free lists in m_leafLists. There are
  // always as many free pairs as free lists.
  std::vector<std::uint32_t> m_unusedChildren;
  std::vector<std::uint32_t> m_unusedLists;
  int m_splitMethod;
  unsigned int m_maxLeafSize;
  unsigned int m_maxDepth = 0;
};

/// A kd-tree over the elements of an array. The array must have operator[] and size() and must
/// outlive the tree.
template <typename T, typename DataArrayT>
class KdTreeDS : public KdTreeBase<T> {
  using Base = KdTreeBase<T>;

 public:
  using typename Base::NodeCursor;
  using typename Base::Point;

  /// Makes a tree for the array. If `build` is true, inserts all elements of the array at once.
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

  /// Inserts element i. Call this right after a nearest query of the searcher for the same point.
  /// If a leaf must be split, its cell is then computed from the box that the tree had during the
  /// query, without the new point.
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
