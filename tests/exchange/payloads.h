// Creates blocks of older versions by hand, and damaged ones.

#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "shapekernel/exchange/payload_writer.h"
#include "shapekernel/exchange/stored_block.h"

namespace pxg::geometry {

using Bytes = Array<unsigned char>;

inline Bytes payloadOf(unsigned char const* block, bool multiChunk) {
  Bytes payload;
  StoredBlock::ofUnknownLength(block, multiChunk ? BlockForm::MANY_CHUNKS : BlockForm::ONE_CHUNK)
      .unpack(payload);
  return payload;
}

/// Creates a block of one chunk that contains the payload uncompressed.
inline Bytes plainBlock(Bytes const& payload) {
  PayloadWriter block;
  for (int property : {0xDB, 0, 0x10, 0, 0}) block.integer(property, 1);
  block.integer(static_cast<unsigned int>(payload.size()), 4);
  block.integer(static_cast<unsigned int>(payload.size() + 1), 4);
  block.copy(payload.data(), payload.size());
  block.zeros(1);
  return block.array();
}

/// Calls the function with payloads that have some wrong bytes or are too short. The test only
/// checks that reading them is safe, which the sanitizers verify.
inline void feedDamaged(Bytes const& payload, int count,
                        std::function<void(Bytes const& payload)> const& read) {
  std::mt19937 random(5);
  constexpr unsigned int NUMBERS[] = {0, 1, 2, 7, 0x7F, 0xFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
  for (int i = 0; i < count; ++i) {
    Bytes damaged = payload;
    for (unsigned int n = random() % 3 + 1; n > 0; --n) {
      // Half of the changes affect the first 200 bytes, because the numbers of elements are stored
      // there.
      std::size_t const at =
          random() % (random() % 2 ? damaged.size() : std::min<std::size_t>(damaged.size(), 200));
      unsigned int const number = random() % 2 ? NUMBERS[random() % std::size(NUMBERS)] : random();
      for (std::size_t k = 0; k < (random() % 2 ? 1 : 4) && at + k < damaged.size(); ++k) {
        damaged[at + k] = static_cast<unsigned char>(number >> 8 * k);
      }
    }
    if (random() % 8 == 0) damaged.resize(random() % damaged.size() + 1);
    read(damaged);
  }
}

}  // namespace pxg::geometry
