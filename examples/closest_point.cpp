// Finds the point of a mesh that is closest to a given position.

#include <shapekernel/shapekernel.h>

#include <iostream>
#include <limits>

using namespace pxg::geometry;

namespace {

struct ClosestPoint {
  Vec3<double> position;
  unsigned int triangle = 0xFFFFFFFF;
  double sqrDistance = std::numeric_limits<double>::infinity();
};

/// Returns the closest point. The hierarchy must be up to date with the mesh. Several threads may
/// call this at the same time.
ClosestPoint closestPoint(RawMesh const& mesh, RawMeshBVH const& hierarchy,
                          Vec3<float> const& position) {
  ClosestPoint closest;
  auto const visit = [&](unsigned int triangle, unsigned int, float& sqrBound) {
    Vec3<unsigned int> const& ids = mesh.triangle(triangle);
    Vec3<double> const a(mesh.point(ids.x)), b(mesh.point(ids.y)), c(mesh.point(ids.z));
    Vec3<double> const ca = a - c, cb = b - c;
    Vec3<double> weights;  // barycentric coordinates of the closest point
    double const sqrDistance =
        sqrDistToTriangle(Vec3<double>(position), a, b, c, ca, cb, ca.cross(cb), weights);
    if (!(sqrDistance < closest.sqrDistance)) return;
    closest = {a * weights.x + b * weights.y + c * weights.z, triangle, sqrDistance};
    // The search now skips everything that is farther away.
    sqrBound = static_cast<float>(sqrDistance);
  };
  hierarchy.visitNearest(position, std::numeric_limits<float>::infinity(), visit);
  return closest;
}

}  // namespace

int main() {
  // A pyramid with a square base of 2 by 2.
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
  for (Vec3<float> const& position : {Vec3<float>(0, 0, 3), {2, 0, 1}, {0.2f, 0.1f, -1}}) {
    ClosestPoint const found = closestPoint(*mesh, hierarchy, position);
    std::cout << "triangle " << found.triangle << " at " << found.position.x << ' '
              << found.position.y << ' ' << found.position.z << ", " << std::sqrt(found.sqrDistance)
              << " away" << std::endl;
  }
}
