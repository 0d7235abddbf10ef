// Converts the free-form patches of a CAD system into one closed mesh. The six patches of a pebble
// don't name their neighbours: the library finds the twelve edges that they share. The program
// stores the body and the mesh in the library's own form, and writes the mesh as an OBJ file for
// other programs.

#include <shapekernel/shapekernel.h>

#include <cmath>
#include <fstream>
#include <iostream>

using namespace pxg::geometry;

namespace {

/// Copies the values into an array that an interchange record takes over. The record frees it
/// later.
template <typename T>
T* handOver(std::vector<T> const& values) {
  auto* const array = static_cast<T*>(::operator new(values.size() * sizeof(T)));
  std::copy(values.begin(), values.end(), array);
  return array;
}

/// Creates a bicubic patch: one side of a cube, projected onto an ellipsoid.
VRNFace* patch(int axis, int side) {
  std::vector<double> points;
  for (int i = 0; i < 16; ++i) {
    double c[3];
    c[axis] = side;
    c[(axis + 1) % 3] = side * (i % 4 * 2 - 3) / 3.0;
    c[(axis + 2) % 3] = (i / 4 * 2 - 3) / 3.0;
    double const r = std::hypot(c[0], c[1], c[2]);
    points.insert(points.end(), {30 * c[0] / r, 20 * c[1] / r, 15 * c[2] / r, 1});
  }
  auto* const surface = new VRNSurface{};
  surface->degreeU = surface->degreeV = 3;
  surface->numControlPointsU = surface->numControlPointsV = 4;
  surface->controlPoints = handOver(points);
  surface->numKnotsU = surface->numKnotsV = 2;
  surface->knotsU = surface->knotsV = handOver<double>({0, 1});
  surface->multiplicitiesU = surface->multiplicitiesV = handOver<int>({4, 4});
  auto* const face = new VRNFace{};
  face->surface = surface;
  return face;
}

/// Stores a body. To read it back, pass the bytes to BodyChunk::setCompressedBody, then call
/// decodeBody.
bool store(Body const& body, char const* path) {
  BodyChunk chunk;
  chunk.encodeBody(body, /*multiChunk*/ true);
  bool isMultiChunk = true;
  auto const* const bytes = reinterpret_cast<char const*>(chunk.compressedBody(isMultiChunk));
  std::ofstream file(path, std::ios::binary);
  file.write(bytes, static_cast<std::streamsize>(chunk.sizeOfCompressedBody()));
  return file.flush().good();
}

bool store(RawMesh const& mesh, char const* path) {
  serialization::OutputBuffer file;
  mesh.serialize(file, /*compress*/ true);
  return file.writeToFile(path);
}

}  // namespace

int main() {
  std::vector<VRNFace*> patches;
  for (int axis : {0, 1, 2}) patches.insert(patches.end(), {patch(axis, 1), patch(axis, -1)});
  VRNFaceList list{6, handOver(patches)};
  Body body;
  TarskIO::createDefault(&body, nullptr, /*keepOrientation*/ false, /*removeDuplicates*/ false,
                         /*trimSurfaces*/ false, /*neighborTolerance*/ 0.01)
      ->convertToBody(&list, {}, nullptr);
  TarskIO::deleteVRNFaceList(&list);

  Array<std::shared_ptr<RawMesh>> faceMeshes;
  for (int i = 0; i < body.numFaces(); ++i) faceMeshes.push_back(std::make_shared<RawMesh>(0));
  std::map<unsigned int, TessellatorConfig> perFace;
  BodyTessellator tessellator(faceMeshes, TessellatorConfig(), body, perFace,
                              /*multithreaded*/ true, /*nurbsUVs*/ false, nullptr);
  auto const mesh = tessellator.getGlobalMesh(nullptr);
  if (!mesh) return 1;
  std::cout << body.numFaces() << " faces, " << (body.isClosed() ? "closed" : "open") << ", "
            << mesh->numTriangles() << " triangles\n";

  if (!store(body, "pebble.body") || !store(*mesh, "pebble.mesh")) return 1;
  if (!InstantMesh::dumpObj(*mesh, "pebble.obj")) return 1;
  std::cout << "Open pebble.obj in any viewer." << std::endl;
}
