/*
 * Writes a mesh as OBJ text, first the used points, then the faces that refer to them by number.
 * Two triangles joined by a quad diagonal become one face if neighbours and edge features exist.
 * Failure to open or write gives false.
 */
#include <fstream>
#include <locale>

#include "shapekernel/foundation/bit_field.h"
#include "shapekernel/remeshing/instant_mesh.h"
#include "shapekernel/remeshing/working_mesh.h"

namespace pxg::geometry {

bool InstantMesh::dumpObj(RawMesh const& mesh, char const* path) {
  std::ofstream out;
  // The OBJ format needs a decimal point, whatever locale the program uses.
  out.imbue(std::locale::classic());
  out.open(path);
  if (!out) return false;
  if (!mesh.hasPoints()) return !out.fail();

  std::vector<unsigned int> numbers(mesh.maxPointId() + 1);
  unsigned int count = 0;
  mesh.points()->forEachUsed([&](unsigned int p) {
    Vec3<float> const& v = mesh.point(p);
    out << "v " << v.x << ' ' << v.y << ' ' << v.z << '\n';
    // OBJ counts from 1 and unused slots get no number: used ids 0, 2 and 5 become 1, 2 and 3.
    numbers[p] = ++count;
  });
  auto const writeFace = [&](auto const&... points) {
    out << 'f';
    ((out << ' ' << (points < numbers.size() ? numbers[points] : 0)), ...);
    out << '\n';
  };
  if (mesh.hasTriangles()) {
    Topology const topology = mesh.topology();
    bool const hasQuads = topology.neighbors && topology.features;
    BitField isWritten(topology.numEdges / 3);
    mesh.triangles()->forEachUsed([&](unsigned int t) {
      if (isWritten[t]) return;
      for (unsigned int e = 3 * t; hasQuads && e < 3 * t + 3; ++e) {
        unsigned int const o = topology.neighbor(e);
        if (!edge::isEdge(o) || !(topology.features[e] & QUAD_DIAGONAL)) continue;
        isWritten.set(o / 3);
        // Triangles (a, b, c) and (b, a, d) give a, d, b, c, which keeps their orientation.
        return writeFace(topology.start(e), topology.start(edge::prev(o)), topology.end(e),
                         topology.start(edge::prev(e)));
      }
      writeFace(topology.start(3 * t), topology.start(3 * t + 1), topology.start(3 * t + 2));
    });
  }
  // Closing flushes the buffer, so late write errors still reach the result.
  out.close();
  return !out.fail();
}

}  // namespace pxg::geometry
