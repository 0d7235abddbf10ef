// Faces that a body holds several times, number by number: a part was handed over twice.
//
// Each of their edges lies on those of all other copies. So only the originals look for neighbours,
// and the copies are linked like them, the second ones with each other and so on.

#pragma once

#include <vector>

#include "shapekernel/brep/body.h"

namespace pxg::geometry {

class FaceCopies {
 public:
  /// Looks among those of the faces that have edges without neighbour. No faces stand for all.
  FaceCopies(Body& body, Body::FaceSet const& faces);

  bool isEmpty() const { return m_originals.empty(); }
  /// The faces without copies. None when there are no copies.
  Body::FaceSet const& originals() const { return m_originals; }
  /// True when there was anything to link.
  bool linkLikeOriginals() const;

 private:
  /// Of equal faces, all but the first: those that follow each other in the body.
  using Copies = std::vector<unsigned int>;

  Body& m_body;
  Body::FaceSet m_originals;
  std::vector<Copies> m_copies;          // of each original that has any
  std::vector<unsigned int> m_copiesOf;  // by face, the number of its copies or NO_ID
};

}  // namespace pxg::geometry
