// Runs that are interrupted: cancelled and continued, stored and read back, or with their layers in
// temporary files.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "shapekernel/foundation/checksum.h"
#include "shapekernel/serialization/container.h"
#include "tests/shrinkwrap/run_cases.h"

namespace pxg::geometry {
namespace {

using namespace serialization;

/// A thread pool that reports a cancellation by the user exactly once, at the given check.
class StoppingPool : public ThreadPoolDebug {
 public:
  explicit StoppingPool(int stopAt) : ThreadPoolDebug(1, 250, nullptr), m_left(stopAt) {}
  // The counter drops with each check and equals zero once: with stopAt 7 the seventh check
  // cancels, and later ones compare negative numbers. That is what lets continueRun() finish on
  // the same pool.
  bool checkCancel() override { return --m_left == 0; }

 private:
  int m_left;
};

// Stores the wrap and reads it into a new object with a pool of its own, so that continuing the
// copy isn't cancelled by a StoppingPool. A failed expectation doesn't end the function; the
// caller gets the copy either way.
std::unique_ptr<OpenWrap> storedAndRead(OpenWrap const& wrap) {
  OutputBuffer out;
  EXPECT_FALSE(wrap.serialize(out, false).isNull());
  InputBuffer in(out);
  auto copy = std::make_unique<OpenWrap>(1, nullptr);
  EXPECT_TRUE(copy->deserialize(in, {}));
  return copy;
}

// The seed at (19, 10, 9) lies in the free space between the inner box, which ends at x = 14, and
// the wall at x = 24.
RunCase interiorCase() {
  return {"from within",
          openBox(),
          {.holeSize = 2, .penetrationDepth = 3, .seedPoints = {{19, 10, 9}}}};
}

TEST(CancelledRun, EndsLikeOneThatWasNot) {
  auto cases = runCases();
  cases.push_back(interiorCase());
  for (RunCase const& c : cases) {
    SCOPED_TRACE(c.name);
    OpenWrap whole(1, nullptr);
    ASSERT_EQ(run(whole, c), 0);
    int result = 1;
    // Cancels at check 1, 5, 9 and so on, until a run needs fewer checks than stopAt and returns
    // 0. That last, uninterrupted run is compared as well.
    for (int stopAt = 1; result == 1; stopAt += 4) {
      auto wrap = std::make_unique<OpenWrap>(std::make_shared<StoppingPool>(stopAt), nullptr);
      // Goes through all three levels: stopAt 1, 5 and 9 give 2, 3 and 1.
      wrap->setCompressionLevel(stopAt % 3 + 1);
      result = run(*wrap, c);
      if (result == 1) {
        EXPECT_TRUE(wrap->getWrapVoxels().empty());
        // The layers that erosion keeps from earlier steps are not stored, so such runs can't be
        // compared after reading them back.
        if (stopAt % 8 == 1 && !c.config.useErosion) wrap = storedAndRead(*wrap);
        // Continues the copy that was read back for stopAt 1, 9, 17 and the cancelled object
        // itself for 5, 13, 21.
        ASSERT_EQ(wrap->continueRun(), 0);
      }
      ASSERT_EQ(wrap->getWrapVoxels(), whole.getWrapVoxels()) << "stopped at " << stopAt;
      EXPECT_EQ(wrap->numVoxelsOfState(1), whole.numVoxelsOfState(1));
    }
  }
}

TEST(CancelledRun, HasNothingLeftAfterClear) {
  OpenWrap wrap(std::make_shared<StoppingPool>(7), nullptr);
  ASSERT_EQ(run(wrap, runCases()[0]), 1);
  wrap.clear();
  EXPECT_EQ(storedAndRead(wrap)->numVoxelBlocks(), 0);
  // A cleared wrap has nothing to do and succeeds, unlike one that was never set up, for which
  // continueRun() returns -1.
  EXPECT_EQ(wrap.continueRun(), 0);
  EXPECT_TRUE(wrap.getWrapVoxels().empty());
}

class LayerFolder : public testing::Test {
 protected:
  LayerFolder() { std::filesystem::create_directories(folder); }
  ~LayerFolder() override { std::filesystem::remove_all(folder); }

  std::vector<std::filesystem::path> files() const {
    std::vector<std::filesystem::path> found;
    for (auto const& entry : std::filesystem::directory_iterator(folder)) {
      found.push_back(entry.path());
    }
    return found;
  }

  // The process id keeps test processes that run at the same time out of each other's folder. As a
  // member, the path is set before the constructor's body creates the folder.
  std::filesystem::path const folder =
      std::filesystem::temp_directory_path() / ("layers-" + std::to_string(getpid()));
  RunCase const box = runCases()[0];
};

TEST_F(LayerFolder, HoldsTheLayersOfEachRunAndIsEmptyAfterwards) {
  OpenWrap plain(1, nullptr);
  ASSERT_EQ(run(plain, box), 0);

  // A run with the same settings has been cancelled and has left its files. The second run would
  // choose the same file names.
  OpenWrap stopped(std::make_shared<StoppingPool>(7), nullptr), wrap(1, nullptr);
  ASSERT_TRUE(stopped.setTempDir(folder));
  ASSERT_TRUE(wrap.setTempDir(folder));
  ASSERT_EQ(run(stopped, box), 1);
  std::size_t const numLeft = files().size();
  EXPECT_GT(numLeft, 0u);
  // The copy must be made while the files exist, because storing fails without them. It is
  // continued below, after they are gone, so it can't depend on them.
  auto const copy = storedAndRead(stopped);
  ASSERT_EQ(run(wrap, box), 0);
  // An unchanged count means that the second run has removed as many files as it added, and the
  // continuation below shows that those of the cancelled run are still usable.
  EXPECT_EQ(files().size(), numLeft);
  ASSERT_EQ(stopped.continueRun(), 0);
  EXPECT_TRUE(files().empty());
  ASSERT_EQ(copy->continueRun(), 0);
  for (OpenWrap const* const other : {&wrap, &stopped, &*copy}) {
    EXPECT_EQ(other->getWrapVoxels(), plain.getWrapVoxels());
  }
}

TEST_F(LayerFolder, MissingOrDamagedFilesAreReported) {
  for (bool const isRemoved : {true, false}) {
    OpenWrap wrap(std::make_shared<StoppingPool>(6), nullptr);
    ASSERT_TRUE(wrap.setTempDir(folder));
    ASSERT_EQ(run(wrap, box), 1);
    // files() returns a finished list, so removing files in the loop doesn't disturb a directory
    // iterator.
    for (auto const& file : files()) {
      if (isRemoved) {
        std::filesystem::remove(file);
      } else {
        std::ofstream(file) << "no layer";
      }
    }
    OutputBuffer out;
    EXPECT_TRUE(wrap.serialize(out, false).isNull());
    EXPECT_EQ(wrap.continueRun(), -1);
  }
  // Covers the damaged files too: they have to go although their contents could not be read.
  EXPECT_TRUE(files().empty());

  OpenWrap wrap(1, nullptr);
  std::ofstream(folder / "file") << "no folder";
  EXPECT_TRUE(wrap.setTempDir(folder));
  EXPECT_FALSE(wrap.setTempDir(folder / "missing"));
  EXPECT_FALSE(wrap.setTempDir(folder / "file"));
  EXPECT_EQ(wrap.getTempDir(), folder);
  // The folder was valid when it was set and vanishes before the run, which then has to do without
  // files.
  std::filesystem::remove_all(folder);
  EXPECT_EQ(run(wrap, box), 0) << "the layers stay in memory";
}

/// Returns the payload of the shrink-wrap's chunk, without the chunk of its grid.
std::string payloadOf(std::string const& container) {
  InputBuffer in(container);
  EXPECT_TRUE(in.openChunk(VoxelShrinkWrap::CHUNK_TYPE_VOXELSHRINKWRAP, {}));
  std::stringstream payload;
  payload << in.streamBuffer().rdbuf();
  return payload.str();
}

TEST(StoredShrinkWrap, IsRefusedOrUsableWhateverItsBytes) {
  RunCase const c{"", boxSoup({}, {8, 6, 5}), {.holeSize = 4}};
  OpenWrap wrap(std::make_shared<StoppingPool>(6), nullptr);
  ASSERT_EQ(run(wrap, c), 1);
  // Adds voxels to a block's record and to a working set, so that the payload has such lists to
  // damage, whatever the cancelled run left there.
  wrap.blockThreadData(0)->voxelLists[1] = {5, 6, 7};
  wrap.m_globalWorkingSets[1][0] = {8, 9};
  OutputBuffer out;
  VrnUuid const id = wrap.serialize(out, false);
  std::string const container = out.data(), payload = payloadOf(container);
  InputBuffer in(container);
  auto const grids = in.dependenciesOfChunk(id);
  ASSERT_EQ(grids.size(), 1u);

  std::mt19937 random(3);
  int numRead = 0;
  for (int i = 0; i < 600; ++i) {
    std::string damaged = payload;
    // The new length is at least one byte below the old one, so every fifth payload is cut short.
    // A length of zero can occur, hence the check for empty data in the next loop.
    if (i % 5 == 0) damaged.resize(random() % damaged.size());
    for (int flips = i > 0 ? random() % 3 : 0; flips > 0 && !damaged.empty(); --flips) {
      damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
    }
    OutputBuffer file;
    OpenWrap const& ofWrap = wrap;
    // Writes the grid alone, through the base class. Its id must be the one that the stored chunk
    // depended on, since the damaged chunk names it as its dependency.
    ASSERT_EQ(ofWrap.SemiSparseVoxelGrid::serialize(file, false), *grids.begin());
    ASSERT_TRUE(file.openChunk(wrap.CHUNK_TYPE_VOXELSHRINKWRAP, id, {*grids.begin()}));
    file.streamBuffer().write(damaged.data(), static_cast<std::streamsize>(damaged.size()));
    // The checksum is taken from the damaged bytes. With that of the intact payload, the damage
    // could be noticed before the bytes are interpreted.
    ASSERT_TRUE(file.closeChunk(crc32(0, damaged.data(), damaged.size()), false));

    // Cancelling at check 40 limits how long a wrap with odd but accepted numbers can go on.
    OpenWrap copy(std::make_shared<StoppingPool>(40), nullptr);
    InputBuffer again(file);
    testing::internal::CaptureStdout();
    bool const isRead = copy.deserialize(again, {});
    if (isRead) copy.continueRun();
    testing::internal::GetCapturedStdout();
    numRead += isRead;
    // A refused chunk must leave no half-read grid behind.
    EXPECT_EQ(isRead || copy.numVoxelBlocks() == 0, true);
    if (damaged == payload) {
      EXPECT_TRUE(isRead);
    }
  }
  EXPECT_GT(numRead, 100) << "most bytes belong to plain numbers";
}

}  // namespace
}  // namespace pxg::geometry
