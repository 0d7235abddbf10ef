#pragma once

#include <vector>

#include "shapekernel/foundation/number_pair.h"
#include "shapekernel/foundation/vector.h"

namespace pxg::geometry {

/// A list of vectors that stores x, y and z in separate arrays. So two neighbouring vectors can be
/// read, computed and written at once, as a pair.
class VectorArray {
 public:
  using Vec = math::Vec3<double>;
  using VecPair = math::Vec3<math::NumberPair>;

  // add() also writes a copy of the new vector behind the end. With an odd number of vectors, the
  // last pair reads that copy.
  unsigned int size() const { return m_size; }
  void clear() { m_size = 0; }
  void add(Vec const& v) {
    reserve(m_size + 1);
    set(m_size++, v);
    set(m_size, v);
  }

  /// Makes room for the given number of vectors, and for one more that the last pair may touch.
  void reserve(std::size_t size) {
    if (m_x.size() > size) return;
    for (std::vector<double>* c : {&m_x, &m_y, &m_z}) c->resize(size + 1);
  }

  Vec operator[](std::size_t i) const { return {m_x[i], m_y[i], m_z[i]}; }
  void set(std::size_t i, Vec const& v) {
    m_x[i] = v.x;
    m_y[i] = v.y;
    m_z[i] = v.z;
  }

  static VecPair pairOf(Vec const& a, Vec const& b) { return {{a.x, b.x}, {a.y, b.y}, {a.z, b.z}}; }
  /// Returns the pair that consists of the second vector of a and the first vector of b.
  static VecPair between(VecPair const& a, VecPair const& b) {
    return {{a.x[1], b.x[0]}, {a.y[1], b.y[0]}, {a.z[1], b.z[0]}};
  }

  /// Returns the vectors i and i + 1.
  VecPair pair(std::size_t i) const {
    return {math::NumberPair(&m_x[i]), math::NumberPair(&m_y[i]), math::NumberPair(&m_z[i])};
  }
  void setPair(std::size_t i, VecPair const& v) {
    v.x.store(&m_x[i]);
    v.y.store(&m_y[i]);
    v.z.store(&m_z[i]);
  }

 private:
  std::vector<double> m_x, m_y, m_z;
  unsigned int m_size = 0;
};

}  // namespace pxg::geometry
