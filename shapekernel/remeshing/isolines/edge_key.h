#pragma once

#include <algorithm>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry {

/// Returns the smallest id among all half-edges that join the same two points, even if more than
/// two triangles meet there. So all these half-edges have the same key.
inline unsigned int edgeKey(Topology const& mesh, unsigned int e) {
  if (mesh.neighbor(e) != NEIGHBOR_NONMANIFOLD) return std::min(e, mesh.neighbor(e));
  unsigned int p = mesh.start(e), q = mesh.end(e), key = e;
  if (mesh.edgesFrom(p).size() > mesh.edgesFrom(q).size()) std::swap(p, q);
  for (unsigned int const out : mesh.edgesFrom(p)) {
    unsigned int const in = edge::prev(out);
    if (mesh.end(out) == q) key = std::min(key, out);
    if (mesh.start(in) == q) key = std::min(key, in);
  }
  return key;
}

}  // namespace pxg::geometry
