#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/serialization/container.h"

namespace pxg::geometry {

using Point = math::Vec3<float>;
using Corners = math::Vec3<unsigned int>;

// The arrays of the container that strip() makes, in ascending order of their identifiers.
inline ArrayID const STATES("{10000000-0000-0000-0000-000000000000}", "States", true);
inline ArrayID const POINTS("{20000000-0000-0000-0000-000000000000}", "Points", true);
inline ArrayID const TRIANGLES("{30000000-0000-0000-0000-000000000000}", "Triangles", true);
inline ArrayID const NUMBERS("{40000000-0000-0000-0000-000000000000}", "Numbers", true);
inline ArrayID const NEIGHBORS("{50000000-0000-0000-0000-000000000000}", "Neighbors", true);
inline ArrayID const EDGES("{60000000-0000-0000-0000-000000000000}", "Edges", true);

/// Makes a strip of triangles, with arrays that are related as in a mesh. Triangle i has the
/// corners i, i + 1 and i + 2. The neighbour of each edge is the edge with the same index in
/// triangle i + 1. Each point lists the edges that start there. Every second slot is free.
inline ArrayContainer strip(unsigned int numTriangles) {
  ArrayContainer container;
  Corners const none(NO_ID, NO_ID, NO_ID);
  container.createArray(ArrayMemBase::TYPE_FLOAT, 3, nullptr, POINTS);
  container.createArray(ArrayMemBase::TYPE_ID, 3, &none, TRIANGLES);
  container.createArray(ArrayMemBase::TYPE_UINT, 1, nullptr, STATES);
  container.createArray(ArrayMemBase::TYPE_UINT, 1, nullptr, NUMBERS);
  container.createArray(ArrayMemBase::TYPE_ID_COMPONENT, 3, &none, NEIGHBORS);
  container.createMultiArray(ArrayMemBase::TYPE_ID_COMPONENT, 1, nullptr, EDGES);
  auto& points = *container.findArray<Point>(POINTS);
  auto& triangles = *container.findArray<Corners>(TRIANGLES);
  auto& neighbors = *container.findArray<Corners>(NEIGHBORS);
  auto& edges = *container.findMultiArray<unsigned int>(EDGES);
  triangles.indexInto(points);
  container.getArray(STATES).connectTo(points);
  container.getArray(NUMBERS).connectTo(triangles);
  neighbors.connectTo(triangles);
  neighbors.indexInto(triangles);
  edges.connectTo(points);
  edges.indexInto(triangles);

  // Element i gets the slot 2 i + 1.
  for (unsigned int i = 0; i < numTriangles + 2; ++i) {
    points.add({-1, -1, -1});
    points.add({float(i), 0, 0});
  }
  for (unsigned int i = 0; i < numTriangles; ++i) {
    triangles.add(none);
    unsigned int const t = triangles.add({2 * i + 1, 2 * i + 3, 2 * i + 5});
    (*container.findArray<unsigned int>(NUMBERS))[t] = i;
    for (unsigned int k = 0; k < 3; ++k) {
      edges.addLocalValue(triangles[t][k], 3 * t + k);
      if (i + 1 < numTriangles) neighbors[t][k] = 3 * (t + 2) + k;
    }
  }
  for (unsigned int i = 0; i < numTriangles + 2; ++i) points.remove(2 * i);
  for (unsigned int i = 0; i < numTriangles; ++i) triangles.remove(2 * i);
  return container;
}

/// Checks all relations in a strip. The ids of its elements may have changed.
inline void expectStrip(ArrayContainer const& container, unsigned int numTriangles) {
  auto const& points = *container.findArray<Point>(POINTS);
  auto const& triangles = *container.findArray<Corners>(TRIANGLES);
  auto const& numbers = *container.findArray<unsigned int>(NUMBERS);
  auto const& neighbors = *container.findArray<Corners>(NEIGHBORS);
  auto const& edges = *container.findMultiArray<unsigned int>(EDGES);
  ASSERT_EQ(triangles.size(), numTriangles);
  ASSERT_EQ(points.size(), numTriangles + 2);
  ASSERT_EQ(edges.numArrays(), numTriangles + 2);
  triangles.forEachUsed([&](unsigned int t) {
    for (unsigned int k = 0; k < 3; ++k) {
      EXPECT_EQ(points[triangles[t][k]].x, float(numbers[t] + k));
      unsigned int const neighbor = neighbors[t][k];
      if (numbers[t] + 1 == numTriangles) {
        EXPECT_EQ(neighbor, NO_ID);
      } else {
        EXPECT_EQ(neighbor % 3, k);
        EXPECT_EQ(numbers[neighbor / 3], numbers[t] + 1);
      }
    }
  });
  std::size_t numEdges = 0;
  points.forEachUsed([&](unsigned int p) {
    numEdges += edges[p].size();
    EXPECT_TRUE(std::is_sorted(edges[p].begin(), edges[p].end()));
    for (unsigned int const edge : edges[p]) EXPECT_EQ(triangles.components()[edge], p);
  });
  EXPECT_EQ(numEdges, 3u * numTriangles);
}

/// Uses a container in all ways that its owner might: adds and removes elements in every array, and
/// copies, compacts and stores the container.
inline void use(ArrayContainer& container) {
  for (ArrayID const& id : {STATES, POINTS, TRIANGLES, NUMBERS, NEIGHBORS}) {
    if (!container.existsRawDataArray(id)) continue;
    RawDataArray& array = container.getArray(id);
    std::vector<std::byte> const element(array.elementSize());
    array.add(element.data());
    array.duplicate(array.currentMaxId());
    array.remove(array.currentMaxId());
  }
  if (container.existsRawMultiDataArray(EDGES)) {
    RawMultiDataArray& lists = container.getMultiArray(EDGES);
    lists.createArray(1);
    lists.forEachUsed([&](unsigned int id) {
      if (lists.elementSize() == 4) lists.addLocalValue(id, 3);
    });
  }
  ArrayContainer const copy = container;
  copy.compact();
  serialization::OutputBuffer out;
  EXPECT_FALSE(container.serialize(out, false).isNull());
  container.compact();
}

}  // namespace pxg::geometry
