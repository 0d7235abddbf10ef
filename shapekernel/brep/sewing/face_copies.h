// Finds faces that a body contains several times with exactly equal surfaces and curves, because
// the same solid was added to the body repeatedly.
//
// Each edge of such a face lies exactly on the edges of all its copies, so positions can't tell
// which of them belong together. Therefore neighbours are only searched for the originals. Then the
// copies are linked like the originals: the first copies with each other, the second ones with each
// other, and so on.

#pragma once

#include <vector>

#include "shapekernel/brep/body.h"

namespace pxg::geometry {

class FaceCopies {
 public:
  /// Searches the listed faces, or all faces when the list is empty. Only faces with at least one
  /// unlinked segment are considered.
  FaceCopies(Body& body, Body::FaceSet const& faces);

  bool isEmpty() const { return m_originals.empty(); }
  /// Returns the searched faces without the copies. The set is empty when there are no copies.
  Body::FaceSet const& originals() const { return m_originals; }
  /// Links copied faces with each other in the same way as their originals are linked. Returns
  /// whether any link was made.
  bool linkLikeOriginals() const;

 private:
  /// The faces that are equal to one original, without the original itself, by rising index.
  using Copies = std::vector<unsigned int>;

  Body& m_body;
  Body::FaceSet m_originals;
  std::vector<Copies> m_copies;          // one entry for each original that has copies
  std::vector<unsigned int> m_copiesOf;  // for each face, its index in m_copies, or NO_ID
};

}  // namespace pxg::geometry
