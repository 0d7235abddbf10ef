// Frees interchange records and everything that they own.

#include "shapekernel/exchange/interchange.h"

#include <new>
#include <set>

#include "shapekernel/exchange/tarsk_io.h"

namespace pxg::geometry {

namespace {

/// Frees memory that has no destructors: the arrays of an interchange record, and its tag, a block
/// in which the application keeps data of its own.
template <typename... Blocks>
void release(Blocks*... blocks) {
  (::operator delete(blocks), ...);
}

}  // namespace

void TarskIO::deleteVRNFaceList(VRNFaceList* list) {
  if (!list) return;
  std::set<VRNSurface*> surfaces;
  for (int i = 0; list->faces && i < list->numFaces; ++i) {
    if (!list->faces[i]) continue;
    surfaces.insert(list->faces[i]->surface);
    deleteVRNFace(list->faces[i]);
  }
  release(list->faces);
  for (VRNSurface* const surface : surfaces) deleteVRNSurface(surface);
}

void TarskIO::deleteVRNCurveList(VRNCurveList* list) {
  if (!list) return;
  for (int i = 0; list->curves && i < list->numCurves; ++i) deleteVRNCurve3D(list->curves[i]);
  release(list->curves);
}

void TarskIO::deleteVRNFace(VRNFace* face) {
  if (!face) return;
  for (int i = 0; face->loops && i < face->numLoops; ++i) deleteVRNTrimLoop(face->loops[i]);
  release(face->loops);
  delete face;
}

void TarskIO::deleteVRNSurface(VRNSurface* surface) {
  if (!surface) return;
  release(surface->tag, surface->knotsU, surface->multiplicitiesU, surface->controlPoints);
  delete surface;
}

void TarskIO::deleteVRNTrimLoop(VRNTrimLoop* loop) {
  if (!loop) return;
  for (int i = 0; loop->segments && i < loop->numSegments; ++i) {
    deleteVRNTrimLoopSegment(loop->segments[i]);
  }
  release(loop->tag, loop->segments);
  delete loop;
}

void TarskIO::deleteVRNTrimLoopSegment(VRNTrimLoopSegment* segment) {
  if (!segment) return;
  deleteVRNCurve2D(segment->curve);
  release(segment->tag);
  delete segment;
}

void TarskIO::deleteVRNCurve2D(VRNCurve2D* curve) {
  if (!curve) return;
  release(curve->tag, curve->knots, curve->multiplicities, curve->controlPoints);
  delete curve;
}

void TarskIO::deleteVRNCurve3D(VRNCurve3D* curve) {
  if (!curve) return;
  release(curve->knots, curve->multiplicities, curve->controlPoints);
  delete curve;
}

}  // namespace pxg::geometry
