// Finds the point of a mesh that lies nearest to a place.

#include <shapekernel/shapekernel.h>

#include <iostream>
#include <limits>

using namespace pxg::geometry;

namespace {

struct ClosestPoint {
  Vec3<double> place;
  unsigned int triangle = 0xFFFFFFFF;
  double sqrDistance = std::numeric_limits<double>::infinity();
};

/// The hierarchy must have been built for the mesh as it is. Threads may ask at the same time.
ClosestPoint closestPoint(RawMesh const& mesh, RawMeshBVH const& hierarchy,
                          Vec3<float> const& place) {
  ClosestPoint closest;
  auto const visit = [&](unsigned int triangle, unsigned int, float& sqrBound) {
    Vec3<unsigned int> const& ids = mesh.triangle(triangle);
    Vec3<double> const a(mesh.point(ids.x)), b(mesh.point(ids.y)), c(mesh.point(ids.z));
    Vec3<double> const ca = a - c, cb = b - c;
    Vec3<double> weights;  // of the corners, in the closest point
    double const sqrDistance =
        sqrDistToTriangle(Vec3<double>(place), a, b, c, ca, cb, ca.cross(cb), weights);
    if (!(sqrDistance < closest.sqrDistance)) return;
    closest = {a * weights.x + b * weights.y + c * weights.z, triangle, sqrDistance};
    sqrBound = static_cast<float>(sqrDistance);  // what lies further away is not visited any more
  };
  hierarchy.visitNearest(place, std::numeric_limits<float>::infinity(), visit);
  return closest;
}

}  // namespace

int main() {
  // A pyramid over a square of 2 by 2.
  auto const mesh = std::make_shared<RawMesh>(RawMesh::CREATE_POINTS | RawMesh::CREATE_TRIANGLES);
  for (Vec3<float> const& corner :
       {Vec3<float>(-1, -1, 0), {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}, {0, 0, 1}}) {
    mesh->addPoint(corner);
  }
  for (unsigned int i = 0; i < 4; ++i) mesh->addTriangle(i, (i + 1) % 4, 4);
  mesh->addTriangle(0, 2, 1);
  mesh->addTriangle(0, 3, 2);

  RawMeshBVH hierarchy(mesh);
  hierarchy.build(/*method*/ 0);
  for (Vec3<float> const& place : {Vec3<float>(0, 0, 3), {2, 0, 1}, {0.2f, 0.1f, -1}}) {
    ClosestPoint const found = closestPoint(*mesh, hierarchy, place);
    std::cout << "triangle " << found.triangle << " at " << found.place.x << ' ' << found.place.y
              << ' ' << found.place.z << ", " << std::sqrt(found.sqrDistance) << " away"
              << std::endl;
  }
}
