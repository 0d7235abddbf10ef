#include "shapekernel/brep/curve_text.h"
#include "shapekernel/brep/face_surface.h"
#include "shapekernel/brep/trim_loop.h"

namespace pxg::geometry {

namespace {

constexpr char const* SIDE_NAMES[] = {
    "top neighbor   : ", "bottom neighbor: ", "left neighbor  : ", "right neighbor : "};
constexpr char const* ORIENTATION_NAMES[] = {"identical", "vice versa", "ortho",
                                             "ortho vice versa"};

void printSurface(std::ostream& out, Face::Surface const& surface) {
  out << "Underlying surface " << &surface << ":" << std::endl << surface;
  out << "Face back ref: " << surface.faceBackRef() << std::endl;
  out << "Trimmed domain: ";
  BoundingBox<Vec2<double>> const box = surface.trimmedDomain();
  if (box.max.x >= box.min.x && box.max.y >= box.min.y) {
    out << "[BBox min: [" << box.min.x << " " << box.min.y << "] max: [" << box.max.x << " "
        << box.max.y << "]]" << std::endl;
  } else {
    out << "[BBox is invalid]" << std::endl;
  }
  for (unsigned int side = 0; side < side::COUNT; ++side) {
    if (!surface.neighbor(side)) continue;
    unsigned int const orientation = surface.neighborOrientation(side);
    out << SIDE_NAMES[side] << surface.neighbor(side) << " "
        << (orientation < 4 ? ORIENTATION_NAMES[orientation] : "unknown") << std::endl;
  }
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Face const& face) {
  out << "-------------------- Face " << &face << " --------------------" << std::endl;
  printSurface(out, *face.surface());
  out << "^^^^^^^^^^^^^^^^^^" << std::endl;
  for (int l = 0; l < face.numTrimmingLoops(); ++l) {
    Face::TrimLoop const& loop = *face.trimmingLoop(l);
    out << "Trimming loop " << l << " (" << &loop << ")" << std::endl;
    for (int i = 0; i < loop.numSegments(); ++i) {
      Face::TrimLoopSegment const& segment = *loop.segment(i);
      out << "  segment " << &segment << ":   neighbor: ";
      if (segment.neighbor()) {
        out << segment.neighbor()
            << (segment.hasNeighborSameOrientation() ? " sameOrient" : " otherOrient");
      } else {
        out << "NULL";
      }
      out << std::endl << "    ";
      printCurve(out, segment, " ");
    }
  }
  return out << "--------------------------------------------------------" << std::endl;
}

}  // namespace pxg::geometry
