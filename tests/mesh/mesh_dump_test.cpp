#include <gtest/gtest.h>

#include <sstream>

#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;

namespace {

std::string dumpOf(RawMesh const& mesh) {
  std::ostringstream out;
  mesh.dump(out);
  return out.str();
}

std::string line(char c) { return std::string(70, c) + '\n'; }

}  // namespace

TEST(DumpedMesh, ListsAllElementsAndAttributes) {
  EXPECT_EQ(dumpOf(RawMesh(0)), line('=') + "backrefs     : 0\n" + line('-') + line('-') +
                                    line('-') + line('-') + line('-') + line('^'));

  RawMesh mesh = meshOf(4, {{0, 1, 2}, {0, 1, 2}, {2, 1, 1}, {2, 1, 0}}, 7);
  mesh.createNormalIndices();
  mesh.addNormal(0, 0.5f, 1);
  mesh.createEdgeFeatures();
  mesh.createTriangleFaceIdxArray();
  mesh.createTexCoordNeighbors(1);
  mesh.createColorIndices(0);
  mesh.removeTriangle(1);
  mesh.buildNeighborInfo(true, false);
  mesh.setPointFeature(1, 5);
  mesh.setPointPinned(3, true);
  mesh.setTriangleFaceIdx(3, 8);
  EXPECT_EQ(dumpOf(mesh), line('=') +
                              "points       : 4\n"
                              "normals      : 1\n"
                              "texCoords 1: 4\n"
                              "color set 0: 4\n"
                              "edges        : 9\n"
                              "triangles    : 3\n"
                              "backrefs     : 1\n" +
                              line('-') +
                              "Points:\n"
                              " 0 \t : [0 0 0] 0+0 3+2\n"
                              "d1 \t (5): [1 1 1] 0+1 2+1 2+2 3+1\n"
                              "-2 \t : [2 4 8] 0+2 2+0 3+0\n"
                              "u3*\t : [3 9 27]\n" +
                              line('-') +
                              "Normals:\n"
                              "0\t : [0 0.5 1]\n" +
                              line('-') +
                              "TexCoords:\n"
                              "1_0\t : [0 0]\n"
                              "1_1\t : [0 0]\n"
                              "1_2\t : [0 0]\n"
                              "1_3\t : [0 0]\n" +
                              line('-') +
                              "Colors:\n"
                              "0_0\t : [0 0 0 0]\n"
                              "0_1\t : [0 0 0 0]\n"
                              "0_2\t : [0 0 0 0]\n"
                              "0_3\t : [0 0 0 0]\n" +
                              line('-') +
                              "Triangles:\n"
                              "0\t : vert  [0 1 2]\t neigh [3+1  -  3+2]\t N [0 1 2]\t F [0 0 0]"
                              "\t TC 1 [0 1 2]\t TCneigh 1 [ ?   ?   ? ]\t FI=4294967295"
                              "\t CS 0 [0 1 2]\n"
                              "2\t : vert  [2 1 1]\t neigh [ -   d   - ]\t N [2 1 1]\t F [0 0 0]"
                              "\t TC 1 [2 1 1]\t TCneigh 1 [ ?   ?   ? ]\t FI=4294967295"
                              "\t CS 0 [2 1 1]\n"
                              "3\t : vert  [2 1 0]\t neigh [ -  0+0 0+2]\t N [2 1 0]\t F [0 0 0]"
                              "\t TC 1 [2 1 0]\t TCneigh 1 [ ?   ?   ? ]\t FI=8"
                              "\t CS 0 [2 1 0]\n" +
                              line('^'));
}
