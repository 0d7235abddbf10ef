// Computes the expected neighbours, back references and point states from the triangles alone, to
// compare a mesh with them.

#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "shapekernel/mesh/raw_mesh.h"

namespace pxg::geometry::test {

struct ExpectedTopology {
  std::map<unsigned int, unsigned int> neighbors;            // the neighbour word of each edge
  std::map<unsigned int, std::vector<unsigned int>> starts;  // the edges that start at each point
  std::map<unsigned int, unsigned int> states;

  ExpectedTopology(RawMesh::Triples const& triangles, Slots const& points) {
    auto const start = [&](unsigned int e) { return triangles[e / 3][e % 3]; };
    auto const end = [&](unsigned int e) { return triangles[e / 3][(e + 1) % 3]; };

    // For each pair of points, the edges that run from the first to the second.
    std::map<std::pair<unsigned int, unsigned int>, std::vector<unsigned int>> between;
    for (unsigned int t = 0; t < triangles.numSlots(); ++t) {
      if (!triangles.valid(t)) continue;
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        neighbors[e] = start(e) == end(e) ? NEIGHBOR_DEGENERATED : NEIGHBOR_BOUNDARY;
        if (!points.valid(start(e))) continue;
        starts[start(e)].push_back(e);
        if (points.valid(end(e)) && start(e) != end(e)) between[{start(e), end(e)}].push_back(e);
      }
    }
    for (auto const& [ends, edges] : between) {
      auto const found = between.find({ends.second, ends.first});
      std::size_t const numAgainst = found == between.end() ? 0 : found->second.size();
      for (unsigned int const e : edges) {
        if (edges.size() == 1 && numAgainst == 1) neighbors[e] = found->second[0];
        if (edges.size() + numAgainst > 2 || edges.size() > 1) neighbors[e] = NEIGHBOR_NONMANIFOLD;
      }
    }
    for (unsigned int p = 0; p < points.numSlots(); ++p) {
      if (points.valid(p)) states[p] = stateOf(starts[p]);
    }
  }

 private:
  unsigned int stateOf(std::vector<unsigned int> const& edges) const {
    if (edges.empty()) return POINT_UNUSED;
    auto const in = [](unsigned int e) { return e / 3 * 3 + (e + 2) % 3; };

    // Follows the fan of the first edge. A closed fan leads back to that edge.
    std::vector<unsigned int> fan;
    unsigned int e = edges[0];
    while (e < NEIGHBOR_NONMANIFOLD && std::ranges::find(fan, e) == fan.end()) {
      fan.push_back(e);
      e = neighbors.at(in(e));
    }
    unsigned int numOut = 0, numIn = 0, state = 0;
    for (unsigned int const f : edges) {
      unsigned int const out = neighbors.at(f), before = neighbors.at(in(f));
      numOut += out == NEIGHBOR_BOUNDARY;
      numIn += before == NEIGHBOR_BOUNDARY;
      for (unsigned int const word : {out, before}) {
        if (word == NEIGHBOR_NONMANIFOLD || word == NEIGHBOR_DEGENERATED)
          state |= POINT_NONMANIFOLD;
      }
      if (before == NEIGHBOR_DEGENERATED) state |= POINT_DEGENERATED;
      if (before == NEIGHBOR_DEGENERATED && out == before) state |= POINT_SINGULARITY;
    }
    if (e == edges[0]) {
      if (fan.size() == edges.size()) return POINT_REGULAR;
      return POINT_NONMANIFOLD | (numOut ? POINT_BOUNDARY : POINT_REGULAR);
    }
    if (numOut + numIn != 0) state |= POINT_BOUNDARY;
    if (numOut + numIn != 2) state |= POINT_NONMANIFOLD;
    return state;
  }
};

inline void expectTrue(Topology const& topology, ExpectedTopology const& expected) {
  for (auto const& [edge, word] : expected.neighbors) {
    ASSERT_EQ(topology.neighbor(edge), word) << "edge " << edge;
  }
  for (auto const& [point, state] : expected.states) {
    auto const list = topology.edgesFrom(point);
    ASSERT_EQ(std::vector(list.begin(), list.end()), expected.starts.at(point))
        << "point " << point;
    ASSERT_EQ(topology.states[point] & POINT_STATE_BITS, state) << "point " << point;
  }
}

/// Expects that neighbours, back references and point states are correct for the triangles.
inline void expectTrueTopology(RawMesh const& mesh) {
  expectTrue(mesh.topology(), ExpectedTopology(*mesh.triangles(), *mesh.points()));
}

/// Expects that the neighbours, back references and states of a texture-coordinate set are correct
/// for its index triples.
inline void expectTrueTexCoordTopology(RawMesh const& mesh, unsigned int set) {
  auto const* const triples = mesh.findArray<Vec3<unsigned int>>(RawMesh::ID_TEXCOORD_INDICES[set]);
  auto const* const texCoords = mesh.findArray<Vec2<float>>(RawMesh::ID_TEXCOORDS[set]);
  expectTrue(mesh.texCoordTopology(set), ExpectedTopology(*triples, *texCoords));
}

/// Expects that the triangles around each point form one closed fan, or that the point has none.
inline void expectClosedManifold(RawMesh const& mesh) {
  ExpectedTopology const expected(*mesh.triangles(), *mesh.points());
  for (auto const& [point, state] : expected.states) {
    ASSERT_TRUE(state == POINT_REGULAR || state == POINT_UNUSED) << "point " << point;
  }
  expectTrue(mesh.topology(), expected);
}

}  // namespace pxg::geometry::test
