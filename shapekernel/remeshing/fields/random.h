#pragma once

#include <random>

namespace pxg::math {

/// A random number generator. The same seed always gives the same sequence.
class Random {
 public:
  /// Returns the generator of the calling thread. Never null.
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
