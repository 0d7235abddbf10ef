// Stored grids: they must be restored completely, and damaged ones must be read safely.

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/foundation/unaligned.h"
#include "shapekernel/serialization/container.h"
#include "shapekernel/voxel/float_field.h"
#include "shapekernel/voxel/normal_field.h"
#include "tests/voxel/layers.h"

namespace {

using HalfField = VoxelBlockFloatBasedField<float, half_float::half>;

// Layers are matched by these ids, not by their numbers: the distances are the third layer of
// Grid, but the first one of the reader that knows no other layer.
constexpr VrnUuid STATES("{11111111-1111-1111-1111-111111111111}");
constexpr VrnUuid BITS("{22222222-2222-2222-2222-222222222222}");
constexpr VrnUuid DISTANCES("{33333333-3333-3333-3333-333333333333}");
constexpr VrnUuid NORMALS("{44444444-4444-4444-4444-444444444444}");

struct Grid : OpenGrid {
  explicit Grid(std::shared_ptr<ThreadPoolBase> pool = nullptr) : OpenGrid(std::move(pool)) {
    addLayer<VoxelBlock4StatesField>(STATES);
    addLayer<VoxelBlock2StatesFieldNC>(BITS);
    addLayer<HalfField>(DISTANCES);
    addLayer<VoxelBlockNormalField>(NORMALS);
  }

  /// Gives the block a field in each layer; only blocks with an even seed get normals. Most voxels
  /// of a field have the same value.
  void fill(VoxelBlock& block, int seed) {
    // Voxel seed gets state 1, voxel 77 + seed state 2 and voxel 154 + seed state 3. The container
    // test looks for the second one.
    for (int i = 0; i < 3; ++i) {
      field<VoxelBlock4StatesField>(block, STATES).setState(short(77 * i + seed), 1 + i, 0);
    }
    field<VoxelBlock2StatesFieldNC>(block, BITS).initialize(seed % 2);
    std::vector<float> distances(32768, float(seed));
    distances[5] = -1;
    field<HalfField>(block, DISTANCES).setFloatData(distances.data());
    if (seed % 2 == 0) field<VoxelBlockNormalField>(block, NORMALS).initialize();
  }

  std::string stored() const {
    std::stringstream stream;
    unsigned int crc = 0;
    EXPECT_TRUE(serialize(crc, stream));
    return stream.str();
  }
  // Only reports the result and expects nothing, because the tests with damaged payloads count on
  // refusals.
  bool restore(std::string const& payload) {
    std::stringstream stream(payload);
    unsigned int crc = 0;
    return deserialize(crc, stream);
  }

  /// Reads and changes values in all fields, to show that whatever has been read can be used.
  void use() {
    for (auto it = voxelBlockStart(); it != voxelBlockEnd(); ++it) {
      VoxelBlock& block = *it->second;
      // Fields of a block without users may be packed, and their voxels can be read only after
      // unpacking.
      block.addBlockUsage();
      for (auto const& [layer, data] : block.m_fields) {
        if (auto* const states = dynamic_cast<VoxelBlock4StatesField*>(data)) {
          for (int i = 0; i < 300; ++i) states->setState(short(i), 1, 0);
        } else if (auto* const bits = dynamic_cast<VoxelBlock2StatesField*>(data)) {
          // 32767 is the last voxel, so a buffer that was restored too short would be overrun
          // here.
          bits->setState(short(32767), !bits->state(short(32767)));
        } else if (auto* const distances = dynamic_cast<HalfField*>(data)) {
          distances->setValue(7, distances->getValue(32767));
        } else if (auto* const normals = dynamic_cast<VoxelBlockNormalField*>(data)) {
          normals->setNormal(7, normals->getNormal(32767));
        }
      }
      // Removes users until none is left, so that the changed fields are packed again. A damaged
      // payload can contain any count, and a full count of 255 never goes down. The remainder is 0
      // for both 0 and 255, which ends the loop in either case.
      while (block.removeBlockUsage() % 255) {
      }
    }
  }
};

/// Returns the offsets of the sections in a payload. A section has its size (8 bytes), its checksum
/// (4 bytes) and its data.
std::vector<std::size_t> sectionsOf(std::string const& payload) {
  // CLASS_COUNT is the offset of the number of block classes, and HEAD is the size and checksum in
  // front of the data of a section.
  constexpr std::size_t GUID = 20, CLASS_COUNT = 9, HEAD = 12;
  std::vector<std::size_t> sections;
  std::size_t at = CLASS_COUNT;
  auto const skip = [&](int count, std::size_t before) {
    // The bytes before the section and its head must fit into the payload before the size is read,
    // as the payload may be cut off anywhere.
    for (; count > 0 && at + before + HEAD <= payload.size(); --count) {
      at += before;
      auto const size = loadUnaligned<unsigned long long>(payload.data() + at);
      // Compares with the bytes that are left instead of adding the size to the offset, since a
      // damaged size could make that sum overflow. The subtraction can't wrap, because the loop
      // condition has made room for the head.
      if (size > payload.size() - at - HEAD) return;
      sections.push_back(at);
      at += HEAD + size;
    }
  };
  int const numClasses = payload.size() > at ? payload[at] : 0;
  at += 2;
  // A block class is preceded by its block count (8 bytes) and its id. With one class, the first
  // section starts at 9 + 2 + 28 = 39 and its data at 51.
  skip(numClasses, 8 + GUID);
  int const numLayers = payload.size() > at ? payload[at] : 0;
  ++at;
  skip(numLayers, GUID);
  return sections;
}

void putChecksums(std::string& payload) {
  for (std::size_t const at : sectionsOf(payload)) {
    auto const size = loadUnaligned<unsigned long long>(payload.data() + at);
    // The checksum covers the data only, not the size. A section whose damaged size exceeds the
    // payload isn't in the list and keeps its old checksum.
    storeUnaligned(payload.data() + at + 8, crc32(0, payload.data() + at + 12, size));
  }
}

}  // namespace

TEST(StoredGrid, ComesBackFromAContainer) {
  Grid grid(std::make_shared<ThreadPool>(4, 250, nullptr));
  // 65535 is the highest position of a block along an axis; 65536 is refused in the last test of
  // this file.
  for (int i = 0; i < 9; ++i) grid.fill(grid.block(i, 2 * i, 65535), i);
  grid.setCompressionLevel(2);
  // The first five blocks lose their only user and are packed, so the payload has both packed and
  // plain fields.
  for (int i = 0; i < 5; ++i) grid.block(i, 2 * i, 65535).removeBlockUsage();
  std::string const payload = grid.stored();
  // Four threads work on the grid, but the order in which they finish must not show in the
  // payload.
  EXPECT_TRUE(grid.stored() == payload);

  serialization::OutputBuffer out;
  VrnUuid const id = grid.serialize(out, true);
  EXPECT_FALSE(id.isNull());
  serialization::InputBuffer in(out);
  Grid copy;
  // This block isn't in the payload and must be gone after reading, which the count of 9 below
  // proves.
  copy.block(1, 1, 1);
  ASSERT_TRUE(copy.deserialize(in, {}));
  EXPECT_EQ(copy.getCompressionLevel(), 2);
  EXPECT_EQ(copy.numVoxelBlocks(), 9);
  EXPECT_TRUE(copy.stored() == payload);
  serialization::OutputBuffer again;
  // The id follows from the content, so the copy gets the same one.
  EXPECT_EQ(copy.serialize(again, false), id);
  for (int i = 0; i < 9; ++i) {
    VoxelBlock& block = copy.block(i, 2 * i, 65535);
    auto const& states = copy.field<VoxelBlock4StatesField>(block, STATES);
    EXPECT_EQ(states.isCompressed(), i < 5);
    // The number of users is stored with each block. Blocks 5 to 8 come back with one user and the
    // others with none, so the latter must be pinned before their voxels are read.
    EXPECT_EQ(block.blockUsage(), i >= 5);
    block.addBlockUsage();
    EXPECT_EQ(states.state(short(77 + i)), 2);
    EXPECT_NEAR(copy.field<HalfField>(block, DISTANCES).getValue(5), -1, 0.01);
    EXPECT_EQ(block.hasField(copy.fieldLayerId(NORMALS)), i % 2 == 0);
  }
}

TEST(StoredGrid, HasAFixedForm) {
  OpenGrid grid;
  std::stringstream stream;
  unsigned int crc = 0;
  EXPECT_TRUE(grid.serialize(crc, stream));
  // The length is given because the text would otherwise end at its first zero byte. The class of
  // blocks is known to the grid but has no blocks, so the class count at offset 9 is 0.
  EXPECT_EQ(stream.str(), std::string("\0\0\0\0\3\0\0\0\1\0\0\0", 12));

  grid.block(3, 0, 0);
  stream.str("");
  EXPECT_TRUE(grid.serialize(crc, stream));
  // Skips the head, so the checksum isn't compared. The data has 4 bytes, the key 3 in 8 bytes and
  // the number of users in one.
  std::string const section = stream.str().substr(39 + 12, 13);
  EXPECT_EQ(section, std::string("\0\0\0\0\3\0\0\0\0\0\0\0\1", 13));
  // The last byte is the number of layers, 0.
  EXPECT_EQ(stream.str().size(), 39u + 12 + 13 + 1);
}

TEST(StoredGrid, LayersUnknownToTheReaderAreSkipped) {
  Grid grid;
  grid.fill(grid.block(1, 2, 3), 2);
  std::stringstream stream(grid.stored());
  unsigned int crc = 0;
  OpenGrid reader;
  unsigned int const layer = reader.addLayer<HalfField>(DISTANCES);
  ASSERT_TRUE(reader.deserialize(crc, stream));
  VoxelBlock& block = reader.block(1, 2, 3);
  EXPECT_EQ(block.m_fields.size(), 1u);
  EXPECT_NEAR(static_cast<HalfField*>(block.fieldPtr(layer))->getValue(5), -1, 0.01);
}

TEST(DamagedGrid, IsDetectedByTheChecksumsOfItsSections) {
  Grid grid;
  grid.fill(grid.block(1, 2, 3), 2);
  std::string const payload = grid.stored();
  auto const sections = sectionsOf(payload);
  // One section holds the blocks, and each of the four layers has its own; the even seed is needed
  // for the normals.
  ASSERT_EQ(sections.size(), 5u);
  for (std::size_t const at : sections) {
    std::string damaged = payload;
    // Changes the second byte of the data, which starts at offset 12 of the section. The size
    // stays right, so only the checksum can reveal the damage.
    damaged[at + 13] ^= 1;
    EXPECT_FALSE(Grid().restore(damaged));
  }
}

TEST(DamagedGrid, IsReadSafelyEvenWhenItsChecksumsAreRight) {
  auto const pool = std::make_shared<ThreadPoolDebug>(1, 250, nullptr);
  Grid grid(pool);
  grid.fill(grid.block(1, 2, 3), 3);
  grid.block(1, 2, 3).removeBlockUsage();
  std::string const payload = grid.stored();
  int numRead = 0;
  auto const tryToRead = [&](std::string damaged) {
    // With matching checksums the damage gets past the first check and reaches the code that reads
    // the fields.
    putChecksums(damaged);
    Grid reader(pool);
    numRead += reader.restore(damaged);
    // The grid is used even if reading failed, since whatever was read until then must be in a
    // valid state.
    reader.use();
  };
  for (std::size_t at = 0; at < payload.size(); ++at) {
    // Flips the lowest bit, the highest bit or all bits, which turns small counts into slightly
    // wrong, huge or negative ones.
    for (int const flip : {1, 128, 255}) {
      std::string damaged = payload;
      damaged[at] = static_cast<char>(damaged[at] ^ flip);
      tryToRead(damaged);
    }
  }
  EXPECT_GT(numRead, 0) << "damage in values can't be seen";
  numRead = 0;
  for (std::size_t size = 0; size < payload.size(); ++size) tryToRead(payload.substr(0, size));
  // No shortened payload may be accepted, not even one that lacks a single byte.
  EXPECT_EQ(numRead, 0);
}

TEST(DamagedGrid, IsRefusedForBlocksThatCannotBe) {
  Grid grid;
  grid.fill(grid.block(1, 2, 3), 2);
  grid.fill(grid.block(2, 2, 3), 3);
  std::string const payload = grid.stored();
  // The first section lists the blocks: 4 bytes, then 9 bytes for each block, its key and its
  // number of users. The second key is therefore at 4 + 9. The next section belongs to the first
  // layer.
  std::size_t const blocks = sectionsOf(payload)[0] + 12, fields = sectionsOf(payload)[1] + 12;
  long long const first = grid.voxelBlockIndexOfVoxelBlockPos(1, 2, 3);
  struct {
    char const* what;
    std::size_t at;
    long long value;
  } const lies[] = {
      {"a block twice", blocks + 4 + 9, first},
      {"a negative key", blocks + 4, -1},
      {"a block beyond the grid", blocks + 4, 65536},
      {"more blocks than bytes", 11, 1LL << 60},
      {"a field without a block", fields + 4 + 8 + 8, 77},
      {"more fields than blocks", fields + 4, 3},
      {"a flat grid of 4 dimensions", 4, 4},
  };
  for (auto const& lie : lies) {
    std::string damaged = payload;
    // The number at offset 4 has only 4 bytes. Writing 8 would also change the class count at
    // offset 9, and the grid could be refused for that instead.
    std::size_t const size = lie.at == 4 ? 4 : 8;
    std::memcpy(damaged.data() + lie.at, &lie.value, size);
    putChecksums(damaged);
    EXPECT_FALSE(Grid().restore(damaged)) << lie.what;
  }
  // Shows that new checksums alone don't spoil a payload, so the refusals above are due to the
  // lies.
  std::string same = payload;
  putChecksums(same);
  EXPECT_TRUE(Grid().restore(same));
}
