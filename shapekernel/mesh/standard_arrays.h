// The arrays that a mesh knows by name: what each holds and which other array it goes with.

#pragma once

#include <array>
#include <span>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// From TEXCOORDS on there is one array for each of eight sets.
enum class MeshArray : unsigned int {
  POINTS,
  TRIANGLES,
  EDGE_NEIGHBORS,
  BACK_REFS,
  POINT_STATE,
  NORMALS,
  NORMAL_INDICES,
  EDGE_FEATURES,
  TANGENTS,
  BINORMALS,
  TANGENTSPACE_INDICES,
  TRIANGLE_FEATURES,
  TRIANGLE_FACE_INDICES,
  TRIANGLEGROUP_INDICES,
  CHART_INDICES,
  TEXCOORDS,
  TEXCOORD_INDICES,
  TEXCOORD_CHART_INDICES,
  TEXCOORD_BACKREFS,
  TEXCOORD_STATES,
  TEXCOORD_EDGE_NEIGHBORS,
  COLORS,
  COLOR_INDICES,
  NONE,
};

struct StandardArray {
  MeshArray kind;
  char const* name;  // to which a set adds its number
  ArrayMemBase::ComponentType type;
  unsigned int numComponents;
  unsigned int defaultWord;  // every component of a new element
  // Where a texture-coordinate set has no index triples, the triangles take their place.
  MeshArray follows;      // the array whose elements it has, hole by hole
  MeshArray indexesInto;  // the array whose ids it holds
  // The index triples that, once they exist, free it from what it follows.
  MeshArray indexedBy = MeshArray::NONE;
  // The array whose values it tells more of. Without them it isn't there either.
  MeshArray needs = MeshArray::NONE;

  constexpr bool hasSets() const { return kind >= MeshArray::TEXCOORDS; }
  /// What a new element is.
  constexpr std::array<unsigned int, 4> defaultElement() const {
    return {defaultWord, defaultWord, defaultWord, defaultWord};
  }
  /// Holds a list for each element.
  bool hasLists() const {
    return kind == MeshArray::BACK_REFS || kind == MeshArray::TEXCOORD_BACKREFS;
  }
};

/// One row for each kind, in their order.
std::span<StandardArray const> standardArrays();
inline StandardArray const& standardArray(MeshArray kind) {
  return standardArrays()[static_cast<unsigned int>(kind)];
}

/// What files call the array.
ArrayID const& standardArrayId(MeshArray kind, unsigned int set = 0);

/// The standard arrays that a mesh has when this is made, at hand without a search.
class ArraysByKind {
 public:
  /// Leaves out what is no standard array.
  void add(RawDataArrayBase& array);

  /// Null when there is none.
  RawDataArrayBase* find(MeshArray kind, unsigned int set = 0) const {
    return kind == MeshArray::NONE ? nullptr : m_arrays[placeOf(kind, set)];
  }
  /// Null also when it isn't of the type that is asked for.
  template <typename Array>
  void fetch(Array*& array, MeshArray kind, unsigned int set = 0) const {
    array = arrayAs<Array>(find(kind, set));
  }
  /// What an array of the set follows or indexes into: the triangles for want of index triples.
  RawDataArrayBase* findRelative(MeshArray kind, unsigned int set) const;

  /// Calls f(row, set, array) for each, in the order of the table, until f says false. Returns
  /// whether it never did.
  template <typename F>
  bool all(F f) const {
    for (unsigned int place = 0; place < m_end; ++place) {
      if (!m_arrays[place]) continue;
      bool const hasSets = place >= NUM_SINGLE;
      unsigned int const kind = hasSets ? NUM_SINGLE + (place - NUM_SINGLE) / MAX_SETS : place;
      unsigned int const set = hasSets ? (place - NUM_SINGLE) % MAX_SETS : 0;
      if (!f(standardArrays()[kind], set, *m_arrays[place])) return false;
    }
    return true;
  }

  static constexpr unsigned int MAX_SETS = 8;
  static constexpr unsigned int NUM_SINGLE = static_cast<unsigned int>(MeshArray::TEXCOORDS);
  static constexpr unsigned int NUM_PLACES =
      NUM_SINGLE + (static_cast<unsigned int>(MeshArray::NONE) - NUM_SINGLE) * MAX_SETS;

  static constexpr unsigned int placeOf(MeshArray kind, unsigned int set) {
    unsigned int const row = static_cast<unsigned int>(kind);
    return row < NUM_SINGLE ? row : NUM_SINGLE + (row - NUM_SINGLE) * MAX_SETS + set;
  }

 private:
  std::array<RawDataArrayBase*, NUM_PLACES> m_arrays{};
  unsigned int m_end = 0;  // behind the last one
};

}  // namespace pxg::geometry
