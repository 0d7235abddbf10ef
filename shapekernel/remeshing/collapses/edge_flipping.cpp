// Flips edges between two nearly coplanar triangles when this makes the smallest angle of the pair
// larger.

#include <cmath>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/edge_quad.h"
#include "shapekernel/remeshing/instant_mesh.h"

namespace pxg::geometry {

namespace {

constexpr int MOST_PASSES = 50;
/// The smallest gain in the smallest angle, in radians, that is worth a flip. Without it, rounding
/// would flip the diagonals of squares.
constexpr double LEAST_GAIN = 1e-6;

bool isFlat(Vec3<double> const& n, Vec3<double> const& other) {
  constexpr double COSINE = 0.9396926207859084;  // cosine of 20 degrees
  return n.dot(other) >= COSINE * std::sqrt(n.squaredLength() * other.squaredLength()) &&
         n.dot(other) > 0;
}

/// Returns false when a flip would turn a triangle over, compared with the two present triangles or
/// with the triangles around them.
bool staysUpright(WorkingMesh const& mesh, EdgeQuad const& q) {
  Vec3<double> const adb = (q.d - q.a).cross(q.b - q.d), abc = (q.b - q.a).cross(q.c - q.b);
  Vec3<double> const dbc = (q.b - q.d).cross(q.c - q.b), dca = (q.c - q.d).cross(q.a - q.c);
  if (dbc.dot(adb) < 0 || dca.dot(abc) < 0) return false;
  Vec3<double> const* const before[] = {&adb, &adb, &abc, &abc};
  Vec3<double> const* const after[] = {&dca, &dbc, &dbc, &dca};
  for (int i = 0; i < 4; ++i) {
    unsigned int const beside = mesh.neighbor(q.outer[i]);
    if (!edge::isEdge(beside)) continue;
    Vec3<double> const n = mesh.normal(beside);
    double const now = n.dot(*before[i]), then = n.dot(*after[i]);
    if ((now < 0 && then > 0) || (now > 0 && then < 0)) return false;
  }
  return true;
}

}  // namespace

void InstantMesh::maximizeAngles() {
  RawMesh& mesh = *m_resultMesh;
  WorkingMesh const view(mesh);
  BitField isTried(view.numEdges);
  // Triangles to look at in the next pass: those near the last flips. Nothing has changed around
  // the others.
  BitField isOpen(view.numEdges / 3);
  isOpen.setAll();
  auto const isWorthFlipping = [&](unsigned int e) {
    unsigned int const o = view.neighbor(e);
    if (!edge::isEdge(o) || isTried[e] || view.isFeature(e) || view.isFeature(o)) return false;
    if (!isFlat(view.normal(e), view.normal(o))) return false;
    EdgeQuad const quad(view, e);
    EdgeQuad::Angles const angles = quad.angles();
    return angles.isConvex && angles.flipped > angles.present + LEAST_GAIN &&
           staysUpright(view, quad);
  };
  bool hasFlipped = true;
  for (int pass = 0; pass < MOST_PASSES && hasFlipped; ++pass) {
    hasFlipped = false;
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      if (!isOpen[t]) return;
      isOpen.unset(t);
      for (unsigned int e = 3 * t; e < 3 * t + 3; ++e) {
        if (!isWorthFlipping(e)) continue;
        EdgeQuad const quad(view, e);
        isTried.set(quad.e);
        isTried.set(quad.o);
        if (!flip(mesh, quad)) continue;
        hasFlipped = true;
        isOpen.set(t);
        isOpen.set(quad.o / 3);
        for (unsigned int const h :
             {edge::next(quad.e), edge::prev(quad.e), edge::next(quad.o), edge::prev(quad.o)}) {
          if (edge::isEdge(view.neighbor(h))) isOpen.set(view.neighbor(h) / 3);
        }
      }
    });
  }
}

}  // namespace pxg::geometry
