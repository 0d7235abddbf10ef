// The first program of the README; fails unless the points of the square have been joined.

#include <shapekernel/shapekernel.h>

#include <iostream>

using namespace pxg::geometry;

int main() {
  // A square of two triangles that know nothing of each other.
  Vec3<float> const corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  RawMesh mesh(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (Vec3<float> const& corner : corners) mesh.addPoint(corner);
  mesh.addTriangle(0, 1, 2);
  mesh.addTriangle(3, 4, 5);

  mesh.mergePoints(1e-4f, 1, true, true, 0, 0, false, false, {});
  std::cout << mesh.numPoints() << " points are left" << std::endl;
  return mesh.numPoints() == 4 ? 0 : 1;
}
