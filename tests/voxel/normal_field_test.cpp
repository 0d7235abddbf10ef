/*
 * Sends the normals of a full block through packing, storing, reading and unpacking with two
 * compression methods and bounds the angular error. A pinned block drives the packing: releasing
 * its last usage packs the field, and a new usage unpacks it.
 */
#include "shapekernel/voxel/normal_field.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "shapekernel/serialization/block_compressor.h"
#include "shapekernel/spatial/point_distances.h"
#include "shapekernel/voxel/semi_sparse_voxel_grid.h"

using namespace pxg::geometry;

TEST(NormalField, KeepsNormalsThroughPacking) {
  SemiSparseVoxelGrid grid(1, nullptr);
  VoxelBlock block(grid);
  auto& field = *new VoxelBlockNormalField;
  block.m_fields[0] = &field;
  field.initialize();
  // Eight consecutive voxels share a normal. Its x and y lie on the unit circle before scaling, so
  // the length is never zero.
  auto const normalAt = [](int voxel) {
    int const i = voxel / 8;
    return Vec3<float>(std::cos(float(i)), std::sin(float(i)), float(i % 64 - 32)).normalized(0);
  };
  for (int i = 0; i < 32768; ++i) ASSERT_TRUE(field.setNormal(short(i), normalAt(i)));
  EXPECT_TRUE(field.setNormal(0, {0, 0, 0}));
  // A vector that is not of unit length is refused and voxel 1 keeps its normal, which the loop
  // below relies on.
  EXPECT_FALSE(field.setNormal(1, {5, 1, 0}));
  EXPECT_FALSE(field.setNormal(1, {NAN, 1, 0}));

  for (int const method : {compression::LZ4, compression::LZMA}) {
    VoxelBlockNormalField::setCompressionMethod(method);
    block.removeBlockUsage();
    EXPECT_TRUE(field.isCompressed());
    // Bits 1 and 2 of the first byte hold the method.
    EXPECT_EQ(field.fieldData()[0] >> 1 & 3, method);
    std::stringstream stream;
    unsigned int crc = 0;
    EXPECT_TRUE(field.serialize(crc, stream));
    ASSERT_TRUE(field.deserialize(crc, stream));
    block.addBlockUsage();
    double largest = 0;
    // Starts at 1 because voxel 0 was given the zero vector.
    for (int i = 1; i < 32768; ++i) {
      Vec3<double> const normal(field.getNormal(short(i)));
      largest = std::max(largest, pxg::math::angleBetween(normal, Vec3<double>(normalAt(i))));
    }
    EXPECT_LT(largest, 0.02 * M_PI / 180);
  }
  field.freeNormalData();
  std::stringstream stream;
  unsigned int crc = 0;
  EXPECT_TRUE(field.serialize(crc, stream));
  EXPECT_EQ(stream.str(), std::string("\0\0\7", 3));
}
