/*
 * Turns the binary hierarchy into nodes with four children and gathers the leaves near a box.
 * build lets the base class make the binary tree, folds it from the root and then drops it, so
 * searches use only m_nodes and m_root. collect walks those nodes and copies the boxes it finds
 * into groups of four, which can then be searched without the tree.
 */
#include "shapekernel/spatial/wide_bvh.h"

#include <limits>

#include "shapekernel/foundation/large_vector.h"

namespace pxg::geometry {

void WideBVH::build(std::vector<BuildPrimitive>& primitives, int method, ThreadPoolBase& pool) {
  IndexedPrimitiveBVH::build(primitives, method, pool);
  m_nodes = {};
  reserveLarge(m_nodes, primitives.size() / 2 + 1);
  m_root = fold(0);
  nodes = {};
}

WideBVH::Child WideBVH::fold(unsigned int top) {
  if (nodes[top].box.isEmpty()) return {};
  if (nodes[top].isLeaf()) return {nodes[top].left, top};

  std::array<unsigned int, WIDTH> below;
  std::size_t numBelow = 0;
  for (unsigned int const child : {nodes[top].left, nodes[top].right}) {
    if (nodes[child].isLeaf()) {
      below[numBelow++] = child;
    } else {
      below[numBelow++] = nodes[child].left;
      below[numBelow++] = nodes[child].right;
    }
  }
  WideNode folded;
  // A missing child gets an inverted infinite box, so its distance is infinite and no finite bound
  // admits it.
  for (std::size_t i = 0; i < WIDTH; ++i) {
    for (std::size_t axis = 0; axis < 3; ++axis) {
      bool const isThere = i < numBelow;
      constexpr float FAR = std::numeric_limits<float>::infinity();
      folded.min[axis][i] = isThere ? nodes[below[i]].box.min[axis] : FAR;
      folded.max[axis][i] = isThere ? nodes[below[i]].box.max[axis] : -FAR;
    }
  }
  auto const index = static_cast<unsigned int>(m_nodes.size());
  m_nodes.push_back(folded);
  for (std::size_t i = 0; i < numBelow; ++i) {
    // fold appends to m_nodes, so the parent is addressed by its index and not by a reference held
    // across the call.
    Child const child = fold(below[i]);
    m_nodes[index].children[i] = child;
  }
  return {index, INNER};
}

bool WideBVH::Surroundings::collect(WideBVH const& hierarchy,
                                    BoundingBox<math::Vec3<float>> const& box, float reach) {
  // Stays 0 when collect returns false, so visitNearest then visits nothing.
  m_size = 0;
  if (hierarchy.m_root.leaf != INNER) return false;
  // `waiting` lists inner nodes to visit, `found` the leaves near the box. The loop always writes
  // into both lists and counts an entry only if it is valid, which avoids branches.
  std::array<unsigned int, MAX_WAITING> waiting;
  std::array<unsigned int, CAPACITY + WIDTH> found;
  unsigned int numFound = 0;
  waiting[0] = hierarchy.m_root.index;
  for (std::size_t numWaiting = 1; numWaiting > 0;) {
    unsigned int const index = waiting[--numWaiting];
    WideNode const& node = hierarchy.m_nodes[index];
    Lanes const distances = node.squaredDistances(box);
    for (unsigned int i = 0; i < WIDTH; ++i) {
      Child const child = node.children[i];
      bool const isNear = distances[i] <= reach * reach;
      waiting[numWaiting] = child.index;
      numWaiting += isNear & (child.leaf == INNER);
      // Packs node and lane into one number: child 2 of node 5 becomes 22, and 22 / 4 and 22 % 4
      // give them back.
      found[numFound] = WIDTH * index + i;
      numFound += isNear & (child.leaf < NONE);
    }
    // Checked after each node, so at most WIDTH entries go past CAPACITY, for which `found` has
    // the extra room.
    if (numFound > CAPACITY) return false;
  }

  for (; m_size < numFound; ++m_size) {
    WideNode const& node = hierarchy.m_nodes[found[m_size] / WIDTH];
    unsigned int const from = found[m_size] % WIDTH, to = m_size % WIDTH;
    Boxes& boxes = m_boxes[m_size / WIDTH];
    for (std::size_t axis = 0; axis < 3; ++axis) {
      boxes.min[axis][to] = node.min[axis][from];
      boxes.max[axis][to] = node.max[axis][from];
    }
    m_leaves[m_size] = node.children[from];
  }
  return true;
}

}  // namespace pxg::geometry
