#pragma once

#include <random>

namespace pxg::math {

/// Random numbers whose sequence depends on the seed alone; each thread has one of its own.
class Random {
 public:
  /// Never null.
  static Random* theRandom() {
    thread_local Random random;
    return &random;
  }

  void setSeed(unsigned int seed) { m_engine.seed(seed); }
  unsigned int getUInt() { return static_cast<unsigned int>(m_engine()); }

 private:
  std::mt19937 m_engine;
};

}  // namespace pxg::math
