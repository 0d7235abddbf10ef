// Tests storing meshes and reading them back, also from damaged files.

#include <gtest/gtest.h>

#include <iostream>
#include <sstream>

#include "expected_topology.h"
#include "look.h"
#include "shapekernel/foundation/value_stream.h"
#include "shapekernel/mesh/raw_mesh_utils.h"
#include "shapekernel/serialization/container.h"
#include "shapes.h"

using namespace pxg::geometry;
using namespace pxg::geometry::test;
using serialization::InputBuffer;
using serialization::OutputBuffer;

namespace {

/// The contents of the two chunks in which a mesh is stored.
struct Payloads {
  // The array container's chunk is kept apart from the mesh's own chunk, so that a test can damage
  // one of them or combine two that come from different meshes.
  std::string arrays, members;

  bool operator==(Payloads const&) const = default;
};

/// Returns the rest of a file, from the beginning of a chunk on.
std::string payload(OutputBuffer& out, VrnUuid const& type) {
  InputBuffer in(out);
  EXPECT_TRUE(in.openChunk(type, {}));
  // Reads to the end of the buffer, not of the chunk, so anything written after the chunk would be
  // included. This is why storeArrays() uses a buffer of its own.
  return {std::istreambuf_iterator<char>(in.streamBuffer()), {}};
}

std::string storeArrays(RawMesh const& mesh) {
  OutputBuffer out;
  // The qualified call bypasses the function of RawMesh, so that only the array container is
  // written.
  EXPECT_FALSE(mesh.ArrayContainer::serialize(out, false).isNull());
  return payload(out, ArrayContainer::CHUNK_TYPE_ARRAYCONTAINER);
}

Payloads store(RawMesh const& mesh) {
  OutputBuffer out;
  EXPECT_FALSE(mesh.serialize(out, false).isNull());
  return {storeArrays(mesh), payload(out, RawMesh::CHUNK_TYPE_RAWMESH)};
}

/// Reads a mesh. Discards what reading prints to the standard output.
bool restore(RawMesh& mesh, InputBuffer& in, VrnUuid const& id = {}) {
  std::ostringstream told;
  std::streambuf* const output = std::cout.rdbuf(told.rdbuf());
  bool const good = mesh.deserialize(in, id);
  // The old buffer must be back in place before this function returns, because std::cout would
  // otherwise keep a pointer to the destroyed string stream.
  std::cout.rdbuf(output);
  return good;
}

/// Reads a mesh from chunks with these contents and correct checksums.
bool restore(RawMesh& mesh, Payloads const& payloads) {
  OutputBuffer out;
  VrnUuid const arrays = VrnUuid::createRandom();
  auto const write = [&](VrnUuid const& type, VrnUuid const& id, std::vector<VrnUuid> const& needs,
                         std::string const& payload) {
    out.openChunk(type, id, needs);
    // The checksum is computed from the payload that was passed in, damaged or not. Damage
    // therefore reaches the code that interprets the contents instead of being refused as a
    // checksum error.
    unsigned int crc = 0;
    writeWithCrc(crc, out.streamBuffer(), std::span<char const>(payload));
    out.closeChunk(crc, false);
  };
  // The mesh chunk names the identifier of the array chunk as a dependency, so both calls have to
  // use the same one.
  write(ArrayContainer::CHUNK_TYPE_ARRAYCONTAINER, arrays, {}, payloads.arrays);
  write(RawMesh::CHUNK_TYPE_RAWMESH, VrnUuid::createRandom(), {arrays}, payloads.members);
  InputBuffer in(out);
  return restore(mesh, in);
}

/// Returns a mesh with every kind of array and with free slots.
RawMesh fullMesh() {
  RawMesh mesh = torus(3, 4, 7);
  mesh.createNormalIndices();
  mesh.createEdgeFeatures();
  mesh.createTriangleFeatureArray();
  mesh.createTriangleFaceIdxArray();
  mesh.createTriangleGroupIdArray();
  mesh.createTexCoords(0);
  mesh.createTexCoordNeighbors(1);
  mesh.createColors(0);
  mesh.createColorIndices(2);
  mesh.setNumColorComponents(3, 2);
  mesh.createTangentSpaceIndices(1);
  // Creating index triples for normals doesn't create the normals. An id without a value would be
  // read back as NO_ID, and the mesh would no longer equal the stored one.
  for (unsigned int i = 0; i < 24; ++i) {
    float const x = static_cast<float>(i);
    mesh.addNormal(x, 0, 1);
    mesh.addTangentSpace({x, 0, 0}, {0, x, 0});
  }
  mesh.setTexCoord(3, {0.5f, 4}, 0);
  mesh.setColor(2, {1, 2, 3, 4}, 2);
  mesh.createChartIdxArray(1);
  mesh.setChartIdx(3, 1, 2);
  mesh.setChartIdx(5, 1, 2);
  // The neighbours are built with automatic updates, so they are still valid after the triangle is
  // removed below.
  mesh.buildNeighborInfo(true, false);
  mesh.buildTexCoordNeighborInfo(1, true, false);
  mesh.removeTriangle(4);
  // Adding a point only to remove it leaves a free slot among the points without affecting a
  // triangle.
  mesh.removePoint(mesh.addPoint(0, 0, 0));
  // Called for its effect on the mesh, not for the result: the box becomes part of what is stored.
  mesh.boundingBox();
  // Copying removes spare memory, so that the mesh has as little of it as one that was read.
  return RawMesh(mesh);
}

/// Reads everything to which the ids of a mesh refer, and edits the mesh. Wrong ids that were
/// accepted would cause an invalid access to memory here.
void use(RawMesh& mesh) {
  // The result doesn't matter. Computing it looks up the position and the attribute values at the
  // corners of each used triangle.
  lookOf(mesh);
  for (int i = 0; i < 2; ++i) {
    if (mesh.hasPoints()) mesh.addPoint(1, 2, 3);
    if (mesh.hasTriangles()) {
      mesh.removeTriangle(mesh.triangles()->nextUsed(0));
      mesh.addTriangle(0, 1, 2);
    }
    mesh.compact();
    // The first round builds neighbours without automatic updates, the second with them. Building
    // comes after the edits of a round, so the final comparison sees neighbours that match the
    // triangles.
    if (mesh.hasTriangles()) mesh.buildNeighborInfo(i == 1, false);
  }
  if (mesh.hasTriangles()) expectTrueTopology(mesh);
}

}  // namespace

TEST(StoredMesh, IsReadBackUnchanged) {
  RawMesh const mesh = fullMesh();
  for (bool const compress : {false, true}) {
    OutputBuffer out;
    VrnUuid const id = mesh.serialize(out, compress);
    // A second mesh in the same buffer makes sure that the identifier decides which one is read.
    RawMesh(0).serialize(out, compress);
    InputBuffer in(out);
    RawMesh back(7);
    ASSERT_TRUE(restore(back, in, id));
    // Comparing the stored bytes also finds differences that the accessors checked below would not
    // show. Both sides are stored without compression, whatever the file used.
    EXPECT_TRUE(store(back) == store(mesh));
    EXPECT_EQ(back.serialize(out, false), id);
    EXPECT_TRUE(back.validNeighborInfo() && back.updatesNeighborInfo());
    EXPECT_TRUE(back.validTexCoordNeighborInfo(1));
    EXPECT_EQ(back.texCoordChart(2, 1), (std::set<unsigned int>{3, 5}));
    EXPECT_EQ(lookOf(back), lookOf(mesh));
    // This has to come last, because it edits the mesh.
    use(back);
  }
}

TEST(StoredMesh, StoresItsMembersInAFixedFormat) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}, {0, 2, 1}, {0, 1, 2}, {0, 2, 1}});
  mesh.createChartIdxArray(0);
  mesh.createTexCoords(1);
  // The triangles are put into chart 4 in descending order, but the expected bytes list them as 1,
  // 3.
  mesh.setChartIdx(3, 0, 4);
  mesh.setChartIdx(1, 0, 4);
  mesh.createTexCoordChart(0);
  mesh.createColors(0);
  mesh.boundingBox();

  std::ostringstream out;
  unsigned int crc = 0;
  // The fold writes the values from left to right, each with the size of its type. The types of
  // the literals below are thus part of the format: 0u takes four bytes, U8(0) one.
  auto const write = [&](auto const&... values) { (writeWithCrc(crc, out, values), ...); };
  using U8 = unsigned char;
  constexpr float MAX = std::numeric_limits<float>::max();
  write(0u, U8(0), U8(0), U8(0), U8(0), 0u, 0u, U8(1), 0.f, 0.f, 0.f, 2.f, 4.f, 8.f, 0xFFFFFFFF);
  // Two texture-coordinate sets follow. After its four limits, set 0 has 2 charts: chart 4 with 2
  // triangles, 1 and 3, and chart 5, made by createTexCoordChart(), with 0 triangles. Set 1 on the
  // next line has no chart.
  write(2u, MAX, MAX, -MAX, -MAX, 2u, 4u, 2u, 1u, 3u, 5u, 0u);
  write(MAX, MAX, -MAX, -MAX, 0u);
  // One colour set with four components.
  write(1u, 4u);
  EXPECT_TRUE(store(mesh).members == out.str());
}

TEST(StoredMesh, KeepsChartsWithoutTextureCoordinates) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}}), back;
  // Taken before the chart array exists, so these members list no set. Combined with the later
  // arrays, they give a file in which only the array tells of the charts.
  std::string const membersWithoutSets = store(mesh).members;
  mesh.createChartIdxArray(1);
  mesh.setChartIdx(0, 1, 5);
  ASSERT_TRUE(restore(back, store(mesh)));
  EXPECT_EQ(back.getChartIdx(0, 1), 5u);
  // Charts are counted, not derived from the highest number: chart 5 is the only one.
  EXPECT_EQ(back.numCharts(1), 1u);
  // Some older files don't list the set.
  ASSERT_TRUE(restore(back, {storeArrays(mesh), membersWithoutSets}));
  EXPECT_EQ(back.getChartIdx(0, 1), 5u);
}

TEST(StoredMesh, GetsAnIdentifierOfItsOwnWhenItIsACopy) {
  RawMesh const mesh = meshOf(3, {{0, 1, 2}}), copy = mesh;
  OutputBuffer out;
  VrnUuid const id = mesh.serialize(out, false), copyId = copy.serialize(out, false);
  EXPECT_FALSE(id.isNull() || copyId.isNull());
  EXPECT_NE(id, copyId);
  // Storing the same mesh again must not give it another identifier.
  EXPECT_EQ(copy.serialize(out, false), copyId);
  InputBuffer in(out);
  RawMesh back;
  EXPECT_TRUE(restore(back, in, copyId));
  EXPECT_FALSE(restore(back, in, VrnUuid::createRandom()));
  // The mesh was filled by the successful read before, so this shows that a failed read empties
  // it.
  EXPECT_FALSE(back.hasPoints());
}

TEST(StoredMesh, CanBeReadBackWhenAttributeValuesAreMissing) {
  // The triangle refers to three normals, but only one exists.
  RawMesh mesh = meshOf(3, {{2, 1, 0}}), back;
  mesh.createNormalIndices();
  mesh.addNormal(0, 0, 1);
  OutputBuffer out;
  VrnUuid const id = mesh.serialize(out, false);
  InputBuffer in(out);
  ASSERT_TRUE(restore(back, in, id));
  // Normal 0 exists and keeps its id, while 2 and 1 become NO_ID. The mesh that was stored keeps
  // its own ids, as the next line checks.
  EXPECT_EQ(back.normalTriIndices(0), Triangle(NO_ID, NO_ID, 0));
  EXPECT_EQ(mesh.normalTriIndices(0), Triangle(2, 1, 0));

  // Missing points are treated more strictly than missing normals. Point 3 doesn't exist, so
  // storing fails and returns a null identifier.
  mesh.addTriangle(0, 1, 3);
  EXPECT_TRUE(mesh.serialize(out, false).isNull());
}

TEST(StoredMesh, MarksNeighboursThatContradictItsTrianglesAsOutOfDate) {
  auto const back = [](RawMesh const& mesh) {
    RawMesh result;
    EXPECT_TRUE(restore(result, store(mesh)));
    return result;
  };
  // Three triangles meet between points 0 and 1, so edges 0, 3 and 6 are non-manifold. Edges 1 and
  // 9 are neighbours, as are 8 and 10. The other five are boundary edges.
  RawMesh sound = meshOf(5, {{0, 1, 2}, {1, 0, 3}, {1, 0, 4}, {2, 1, 4}});
  sound.buildNeighborInfo(false, false);
  EXPECT_TRUE(back(sound).validNeighborInfo());
  auto const neighbors = [](RawMesh& mesh) {
    return mesh.findArray<Triangle>(RawMesh::ID_EDGE_NEIGHBORS)->components();
  };
  for (unsigned int e = 0; e < 12; ++e) {
    // The word 2 is wrong for every edge, since edge 2 is itself a boundary edge. Each of the two
    // constants is right for some edges and wrong for the rest.
    for (unsigned int const word : {2u, NEIGHBOR_BOUNDARY, NEIGHBOR_NONMANIFOLD}) {
      RawMesh mesh = sound;
      // std::exchange returns the old word, so this is true when the edge had that word already.
      // Only then may the neighbours still count as valid.
      bool const isSame = std::exchange(neighbors(mesh)[e], word) == word;
      EXPECT_EQ(back(mesh).validNeighborInfo(), isSame) << e << ' ' << word;
    }
  }
  RawMesh mesh = sound;
  // Edge 3 starts at point 1. The neighbour words stay correct, so only the missing back reference
  // can reveal the contradiction.
  mesh.findMultiArray<unsigned int>(RawMesh::ID_BACK_REFS)->removeLocalValue(1, 3);
  EXPECT_FALSE(back(mesh).validNeighborInfo());

  // Point states are computed anew when a mesh is read.
  mesh = sound;
  mesh.setPointPinned(1, true);
  auto& states = *mesh.findArray<unsigned int>(RawMesh::ID_POINT_STATE);
  // Clears just the state bits, because the same word also holds the pin set above, which has to
  // survive.
  for (unsigned int point = 0; point < 5; ++point) states[point] &= ~POINT_STATE_BITS;
  mesh = back(mesh);
  EXPECT_TRUE(mesh.validNeighborInfo() && mesh.pointPinned(1));
  expectTrueTopology(mesh);

  // Stores a mesh without triangles whose texture-coordinate set is marked as having valid
  // neighbours.
  mesh = meshOf(3, {});
  mesh.createTexCoordNeighbors(0);
  mesh.deleteTexCoordIndices(0);
  mesh.buildTexCoordNeighborInfo(0, true, false);
  Payloads payloads = store(mesh);
  // Copies only the base part of the mesh. Triangles can be deleted from it while the members
  // stored above still claim valid neighbours.
  ArrayContainer arrays = mesh;
  arrays.deleteArray(RawMesh::ID_TRIANGLES);
  OutputBuffer out;
  arrays.serialize(out, false);
  payloads.arrays = payload(out, ArrayContainer::CHUNK_TYPE_ARRAYCONTAINER);
  RawMesh damaged;
  EXPECT_TRUE(restore(damaged, payloads));
  EXPECT_FALSE(damaged.validTexCoordNeighborInfo(0));

  // Neighbour words that are out of date can refer to triangles beyond the end of the mesh.
  mesh = sound;
  // Edges 1 and 8 had 9 and 10 as neighbours, which belonged to this triangle. With three
  // triangles left, the last edge is 8.
  mesh.removeTriangle(3);
  mesh.compact();
  EXPECT_FALSE(mesh.validNeighborInfo());
  use(mesh = back(mesh));
}

TEST(StoredMesh, OfOlderVersionsGetsAttributesThatGrowWithItsPoints) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}});
  mesh.createColors(0);
  mesh.setColor(1, {1, 2, 3, 4}, 0);
  // Once disconnected, the colours no longer grow with the points: the file gets four points but
  // three colours. Reading has to add the fourth and connect the array again.
  mesh.getArray(RawMesh::ID_COLORS[0]).disconnect();
  mesh.addPoint(0, 0, 0);
  RawMesh back;
  ASSERT_TRUE(restore(back, store(mesh)));
  EXPECT_EQ(back.numColors(0), 4u);
  EXPECT_EQ(back.color(1, 0), Vec4<float>(1, 2, 3, 4));
  EXPECT_EQ(back.color(3, 0), Vec4<float>());
  back.addPoint(0, 0, 0);
  EXPECT_EQ(back.numColors(0), 5u);
}

TEST(StoredMesh, OfOlderVersionsGetsSortedLists) {
  RawMesh mesh = torus(3, 4, 7), back;
  mesh.buildNeighborInfo(true, false);
  auto& lists = *mesh.findMultiArray<unsigned int>(RawMesh::ID_BACK_REFS);
  // Sorting is switched off first, so that the reversed lists are stored as they are.
  lists.setSortLocalArrays(false);
  lists.forEachUsed([&](unsigned int point) { std::ranges::reverse(lists.localArray(point)); });
  ASSERT_TRUE(restore(back, store(mesh)));
  EXPECT_TRUE(back.validNeighborInfo());
  // Removing and adding a triangle changes the lists that were read. The comparison expects
  // ascending edges, so it also fails if they were left reversed.
  back.removeTriangle(3);
  back.addTriangle(mesh.triangle(3));
  expectTrueTopology(back);

  // A mesh with back references that are out of date can be read. Searches that use them must not
  // run forever.
  lists.addLocalValue(0, lists[0][0]);
  ASSERT_TRUE(restore(back, store(mesh)));
  EXPECT_FALSE(back.validNeighborInfo());
  std::list<RawMeshUtils::TriangleFan> fans;
  RawMeshUtils::getTriangleFans(fans, back, 0);
  EXPECT_EQ(fans.size(), 1u);
}

TEST(StoredMesh, IsRefusedWhenItsIdsNameNoElement) {
  RawMesh const sound = fullMesh();
  auto const isRefused = [&](auto damage) {
    RawMesh mesh = sound, back(7);
    damage(mesh);
    // Only the arrays are damaged. The members come from the intact mesh, so a refusal is due to
    // the arrays.
    bool const good = restore(back, {storeArrays(mesh), store(sound).members});
    EXPECT_TRUE(good || !back.hasPoints());
    return !good;
  };
  for (ArrayID const& id :
       {RawMesh::ID_TRIANGLES, RawMesh::ID_EDGE_NEIGHBORS, RawMesh::ID_NORMAL_INDICES,
        RawMesh::ID_TANGENTSPACE_INDICES, RawMesh::ID_TEXCOORD_INDICES[1],
        RawMesh::ID_TEXCOORD_EDGE_NEIGHBORS[1], RawMesh::ID_COLOR_INDICES[2]}) {
    auto const set = [&](unsigned int word) {
      // Component 7 is corner 1 of triangle 2, as 7 = 3 * 2 + 1. The word is captured by value
      // because the returned function outlives this parameter.
      return [&id, word](RawMesh& mesh) { mesh.findArray<Triangle>(id)->components()[7] = word; };
    };
    EXPECT_TRUE(isRefused(set(72))) << id.name().nativeString();
    // The id 5 names an existing element, so the file is accepted even where it is the wrong one.
    // Wrong neighbours merely count as out of date.
    EXPECT_FALSE(isRefused(set(5))) << id.name().nativeString();
    EXPECT_EQ(isRefused(set(0xFFFFFFFF)), id == RawMesh::ID_TRIANGLES) << id.name().nativeString();
  }
  EXPECT_TRUE(isRefused([](RawMesh& mesh) {
    mesh.findMultiArray<unsigned int>(RawMesh::ID_BACK_REFS)->addLocalValue(1, 72);
  }));
  // The face indices no longer grow with the triangles. One new triangle may reuse the slot freed
  // in fullMesh(), so a second is added to make the array too short.
  EXPECT_TRUE(isRefused([](RawMesh& mesh) {
    mesh.getArray(RawMesh::ID_TRIANGLE_FACE_INDICES).disconnect();
    mesh.addTriangle(0, 1, 2);
    mesh.addTriangle(0, 1, 3);
  }));
  // The replacement has the right identifier but holds floats instead of unsigned integers.
  EXPECT_TRUE(isRefused([](RawMesh& mesh) {
    mesh.ArrayContainer::deleteArray(RawMesh::ID_POINT_STATE);
    mesh.createArray(ArrayMemBase::TYPE_FLOAT, 1, nullptr, RawMesh::ID_POINT_STATE);
  }));
}

TEST(StoredMesh, IsRefusedWhenAnAttributeHasIndexTriplesButNoValues) {
  RawMesh const sound = fullMesh();
  std::string const members = store(sound).members;
  for (ArrayID const& values : {RawMesh::ID_NORMALS, RawMesh::ID_TANGENTS, RawMesh::ID_TEXCOORDS[1],
                                RawMesh::ID_COLORS[2]}) {
    RawMesh mesh = sound, back;
    for (ArrayID const& id : {RawMesh::ID_NORMAL_INDICES, RawMesh::ID_TANGENTSPACE_INDICES,
                              RawMesh::ID_TEXCOORD_INDICES[1], RawMesh::ID_COLOR_INDICES[2]}) {
      mesh.getArray(id).deindex();
    }
    // Checked separately, so that a deletion that failed is not mistaken for a damaged file that
    // was accepted.
    ASSERT_TRUE(mesh.ArrayContainer::deleteArray(values)) << values.name().nativeString();
    EXPECT_FALSE(restore(back, {storeArrays(mesh), members})) << values.name().nativeString();
  }

  // The file contains arrays for more sets than the mesh has.
  RawMesh back;
  EXPECT_FALSE(restore(back, {storeArrays(sound), store(torus(3, 4, 7)).members}));
}

TEST(StoredMesh, DefaultValuesInTheFileAreIgnored) {
  RawMesh mesh = meshOf(3, {{0, 1, 2}}), back;
  mesh.createTexCoordNeighbors(0);
  Triangle const wild(0x7FFFFFF0, 0x7FFFFFF0, 0x7FFFFFF0);
  mesh.getArray(RawMesh::ID_TEXCOORD_INDICES[0]).setDefaultValue(&wild);
  mesh.getArray(RawMesh::ID_TEXCOORD_EDGE_NEIGHBORS[0]).setDefaultValue(&wild);
  ASSERT_TRUE(restore(back, store(mesh)));
  // A new triangle takes its texture-coordinate ids and neighbours from the defaults. If those of
  // the file were used, it would get the wild values.
  back.addTriangle(2, 1, 0);
  EXPECT_EQ(back.texCoordTriIndices(1, 0), Triangle(0, 0, 0));
  EXPECT_EQ(back.texCoordNeighbor(3, 0), NEIGHBOR_NONE);
}

TEST(DamagedMesh, IsRejectedOrUsable) {
  RawMesh small = meshOf(4, tetrahedron(), 7);
  small.createTexCoordNeighbors(0);
  small.createChartIdxArray(0);
  small.setChartIdx(2, 0, 1);
  small.createColors(0);
  small.removeTriangle(1);
  small.compact();
  small.buildNeighborInfo(true, false);
  Payloads const sound = store(small);
  auto const check = [](Payloads const& damaged) {
    RawMesh mesh;
    // A damaged file may still be accepted, but then the mesh must withstand use. If it is
    // refused, nothing of it may remain.
    if (restore(mesh, damaged)) return use(mesh);
    EXPECT_FALSE(mesh.hasPoints() || mesh.hasTriangles() || mesh.numTexCoordSets() ||
                 mesh.numColorSets() || mesh.updatesNeighborInfo());
  };
  // Goes through the bytes of one payload while the other stays intact.
  for (std::string Payloads::*part : {&Payloads::members, &Payloads::arrays}) {
    for (std::size_t i = 0; i < (sound.*part).size(); ++i) {
      Payloads damaged = sound;
      // Flips the lowest bit, the third bit or all bits. Each change starts from the intact byte,
      // so the changes don't add up.
      for (int const change : {1, 4, 0xFF}) {
        (damaged.*part)[i] = static_cast<char>((sound.*part)[i] ^ change);
        check(damaged);
      }
      (damaged.*part).resize(i);
      check(damaged);
    }
  }
}
