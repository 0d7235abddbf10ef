/*
 * Stores tessellation configs in body and wire set chunks, reads them back and checks what
 * survives. The first test follows one set of configs through both kinds of chunk and works out
 * the expected sizes. The second changes bytes of a payload, wraps it as a block again and
 * requires a failed decode to leave its outputs alone.
 */
#include <gtest/gtest.h>

#include "shapekernel/exchange/body_chunk.h"
#include "shapekernel/exchange/wire_set_chunk.h"
#include "shapekernel/tessellation/tessellator_config.h"
#include "tests/exchange/payloads.h"

namespace pxg::geometry {
namespace {

using Configs = std::map<unsigned int, TessellatorConfig>;

TessellatorConfig makeConfig(double maxDist, int quality = 2) {
  TessellatorConfig config;
  config.setMaxDist(maxDist);
  config.setMaxNormalAngle(15);
  config.setQuality(quality);
  return config;
}

TEST(TessConfigs, StoreOnlyConfigsThatDifferFromThatOfTheWholeBody) {
  // 258 is 0x102, and the quality is expected back as 2, which is its low byte.
  TessellatorConfig const whole = makeConfig(0.02, 258);
  TessellatorConfig same = whole, hidden = whole;
  same.setApplySeamReduction(false);
  hidden.setMaxTangentDist(5);
  Configs const source = {{1, same}, {4, hidden}, {7, makeConfig(0.005)}, {0xFFFFFFFF, hidden}};
  BodyChunk chunk;
  WireSetChunk wireChunk;
  chunk.encodeTessConfig(whole, {}, false);
  wireChunk.encodeTessConfig(whole, {});
  EXPECT_EQ(chunk.sizeOfUncompressedTessConfigs(), 1061u);
  EXPECT_EQ(StoredBlock::ofUnknownLength(wireChunk.compressedTessConfigs(), BlockForm::ONE_STREAM)
                .payloadSize(),
            46u);
  chunk.encodeTessConfig(whole, source, false);
  // Items 4 and 7 are stored, so with the config of the whole body there are 3 * 25 bytes of
  // configs and 2 * 8 bytes for items. Item 1 counts as equal to the whole, and 0xFFFFFFFF is left
  // out too.
  EXPECT_EQ(chunk.sizeOfUncompressedTessConfigs(), 12u + 25 * 3 + 8 * 2 + 1024);
  wireChunk.encodeTessConfig(whole, source);

  TessellatorConfig read;
  // Item 1 isn't in the payload and must keep its 9, while item 7 must be overwritten.
  Configs configs = {{1, makeConfig(9)}, {7, makeConfig(9)}};
  ASSERT_TRUE(chunk.decodeTessConfig(read, configs));
  EXPECT_TRUE(read.maxDist() == 0.02 && read.maxNormalAngle() == 15 && read.quality() == 2);
  EXPECT_EQ(read.mergePointsEpsilon(), 1e-4);
  ASSERT_EQ(configs.size(), 3u);
  EXPECT_EQ(configs[1].maxDist(), 9);
  // The different tangent distance gets item 4 stored, but the distance itself is not: the default
  // comes back.
  EXPECT_EQ(configs[4].maxTangentDist(), TessellatorConfig().maxTangentDist());
  EXPECT_EQ(configs[7].mergePointsEpsilon(), 0.01 * 0.005);

  ASSERT_TRUE(wireChunk.decodeTessConfig(read = {}, configs));
  EXPECT_EQ(read.mergePointsEpsilon(), TessellatorConfig().mergePointsEpsilon());
  EXPECT_TRUE(configs[7].maxDist() == 0.005 && configs[7].quality() == 2);
}

TEST(TessConfigs, RefuseDamageAndChangeNothing) {
  TessellatorConfig config = makeConfig(0.5);
  Configs configs;
  BodyChunk chunk;
  EXPECT_TRUE(chunk.decodeTessConfig(config, configs));
  EXPECT_EQ(config.mergePointsEpsilon(), 1e-4);

  chunk.encodeTessConfig(makeConfig(0.02), {{7, makeConfig(0.01)}}, false);
  bool multiChunk;
  Bytes payload = payloadOf(chunk.compressedTessConfigs(multiChunk), false);
  // Without the last 1024 bytes, the damage falls on the 12 + 2 * 25 + 8 = 70 bytes in front of
  // them.
  payload.resize(payload.size() - 1024);
  int numRefused = 0;
  feedDamaged(payload, 5000, [&](Bytes const& damaged) {
    Bytes const block = plainBlock(damaged);
    chunk.setCompressedTessConfigs(block.data(), static_cast<int>(block.size()), false);
    TessellatorConfig read = config;
    Configs items;
    if (chunk.decodeTessConfig(read, items)) return;
    ++numRefused;
    ASSERT_TRUE(read == config && items.empty());
  });
  // Shows that the check for unchanged outputs ran at least once.
  EXPECT_GT(numRefused, 0);
}

}  // namespace
}  // namespace pxg::geometry
