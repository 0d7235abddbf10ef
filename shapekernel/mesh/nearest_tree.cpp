#include "shapekernel/mesh/nearest_tree.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "shapekernel/mesh/nearest_index.h"

namespace pxg::geometry {

using math::Vec2;

NearestTree::NearestTree(DataArray<Vec2<float>> const& places, float distance)
    : m_leafOf(places.numSlots()) {
  double const limit = std::abs(distance);
  bool const isUnlimited = limit >= std::numeric_limits<float>::max();
  m_squaredDistance = isUnlimited ? std::numeric_limits<double>::infinity() : limit * limit;
  m_entries.reserve(places.size());
  places.forEachUsed([&](unsigned int id) {
    Vec2<float> const& place = places[id];
    if (std::isfinite(place.x) && std::isfinite(place.y)) m_entries.push_back({place, id, false});
  });
  constexpr std::size_t LEAF_SIZE = 16;
  std::size_t const numLeaves = std::bit_ceil(m_entries.size() / LEAF_SIZE + 1);
  m_boxes.resize(2 * numLeaves);
  m_leaves.resize(numLeaves);
  distribute(1, m_entries);
}

void NearestTree::distribute(std::size_t node, std::span<Entry> entries) {
  if (node >= m_leaves.size()) {
    m_leaves[node - m_leaves.size()] = entries;
    for (Entry const& entry : entries) m_leafOf[entry.id] = node;
    return;
  }
  BoundingBox<Vec2<float>> box;
  for (Entry const& entry : entries) box.extend(entry.place);
  int const axis = box.max.x - box.min.x < box.max.y - box.min.y;
  std::size_t const half = entries.size() / 2;
  std::ranges::nth_element(entries, entries.begin() + static_cast<std::ptrdiff_t>(half), {},
                           [axis](Entry const& entry) { return entry.place[axis]; });
  distribute(2 * node, entries.first(half));
  distribute(2 * node + 1, entries.subspan(half));
}

unsigned int NearestTree::nearest(Vec2<float> const& place) const {
  Nearest nearest{NO_ID, m_squaredDistance};
  if (std::isfinite(place.x) && std::isfinite(place.y)) search(1, place, nearest);
  return nearest.id;
}

void NearestTree::search(std::size_t node, Vec2<float> const& place, Nearest& nearest) const {
  auto const isNearer = [&](double distance, unsigned int id) {
    return distance < nearest.squaredDistance ||
           (distance == nearest.squaredDistance && id < nearest.id && nearest.id != NO_ID);
  };
  if (node >= m_leaves.size()) {
    for (Entry const& entry : m_leaves[node - m_leaves.size()]) {
      double const distance = squaredDistance(place, entry.place);
      if (entry.isIn && isNearer(distance, entry.id)) nearest = {entry.id, distance};
    }
    return;
  }
  Vec2<double> const p(place);
  double const distances[] = {m_boxes[2 * node].squaredDistance(p),
                              m_boxes[2 * node + 1].squaredDistance(p)};
  bool const first = distances[1] < distances[0];
  for (bool const child : {first, !first}) {
    if (isNearer(distances[child], 0)) search(2 * node + child, place, nearest);
  }
}

void NearestTree::insert(unsigned int id) {
  std::size_t const leaf = m_leafOf[id];
  if (leaf == 0) return;
  std::span<Entry> const entries = m_leaves[leaf - m_leaves.size()];
  Entry& entry = *std::ranges::find(entries, id, &Entry::id);
  entry.isIn = true;
  Vec2<double> const place(entry.place);
  for (std::size_t node = leaf; node != 0 && !m_boxes[node].contains(place); node /= 2) {
    m_boxes[node].extend(place);
  }
}

}  // namespace pxg::geometry
