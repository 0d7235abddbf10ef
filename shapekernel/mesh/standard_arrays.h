// The standard arrays of a mesh: what each array holds and how it is related to other arrays.

#pragma once

#include <array>
#include <span>

#include "shapekernel/arrays/array_container.h"
#include "shapekernel/mesh/edge.h"

namespace pxg::geometry {

/// The kinds of standard arrays. From TEXCOORDS on, each kind has eight arrays, one for each set.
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

/// Describes the standard arrays of one kind: a row of the table in standard_arrays.cpp.
struct StandardArray {
  MeshArray kind;
  // name of the array; where a mesh can have several sets, the number of the set is appended
  char const* name;
  ArrayMemBase::ComponentType type;
  unsigned int numComponents;
  unsigned int defaultWord;  // the value of every component of a new element
  // Where one of the next two members is TEXCOORD_INDICES, but the texture-coordinate set has no
  // index triples, the array of triangles takes its place.
  MeshArray follows;  // the array whose ids this array shares: both gain and lose elements together
  MeshArray indexesInto;  // the array to whose elements the values of this array refer
  // The array with the index triples of this attribute. Once that array exists, the attribute
  // values have ids of their own, and `follows` no longer applies.
  MeshArray indexedBy = MeshArray::NONE;
  // The array that must exist for this one to be useful. Reading a mesh fails when only this one
  // was stored.
  MeshArray needs = MeshArray::NONE;

  constexpr bool hasSets() const { return kind >= MeshArray::TEXCOORDS; }
  /// The value of a new element. Elements with fewer than four components use the first ones.
  constexpr std::array<unsigned int, 4> defaultElement() const {
    return {defaultWord, defaultWord, defaultWord, defaultWord};
  }
  /// Returns true when the array holds a list for each element instead of a single value.
  bool hasLists() const {
    return kind == MeshArray::BACK_REFS || kind == MeshArray::TEXCOORD_BACKREFS;
  }
};

/// The table of standard arrays: one row for each kind, in the order of MeshArray.
std::span<StandardArray const> standardArrays();
inline StandardArray const& standardArray(MeshArray kind) {
  return standardArrays()[static_cast<unsigned int>(kind)];
}

/// The identifier by which files name a standard array.
ArrayID const& standardArrayId(MeshArray kind, unsigned int set = 0);

/// Finds the standard arrays of a mesh by their kind, without a search. Finds only arrays that were
/// passed to `add`, so it must be filled again after arrays were created or deleted.
class ArraysByKind {
 public:
  /// Adds an array. Ignores arrays that are not standard arrays.
  void add(RawDataArrayBase& array);

  /// Returns the array, or null when the mesh has none of this kind.
  RawDataArrayBase* find(MeshArray kind, unsigned int set = 0) const {
    return kind == MeshArray::NONE ? nullptr : m_arrays[indexOf(kind, set)];
  }
  /// Sets `array` to the array of this kind. Sets it to null when there is none, or when its type
  /// is not the expected one.
  template <typename Array>
  void fetch(Array*& array, MeshArray kind, unsigned int set = 0) const {
    array = arrayAs<Array>(find(kind, set));
  }
  /// Returns the array of this kind, for callers that follow a relation between arrays: `kind` is
  /// the member `follows` or `indexesInto` of a StandardArray. When `kind` is TEXCOORD_INDICES and
  /// the set has no index triples, returns the array of triangles instead.
  RawDataArrayBase* findRelative(MeshArray kind, unsigned int set) const;

  /// Calls f(row, set, array) for each array, in the order of MeshArray, until f returns false.
  /// `row` is the StandardArray that describes the array. Returns true when f never returned false.
  template <typename F>
  bool all(F f) const {
    for (unsigned int index = 0; index < m_end; ++index) {
      if (!m_arrays[index]) continue;
      bool const hasSets = index >= NUM_SINGLE;
      unsigned int const kind = hasSets ? NUM_SINGLE + (index - NUM_SINGLE) / MAX_SETS : index;
      unsigned int const set = hasSets ? (index - NUM_SINGLE) % MAX_SETS : 0;
      if (!f(standardArrays()[kind], set, *m_arrays[index])) return false;
    }
    return true;
  }

  static constexpr unsigned int MAX_SETS = 8;
  static constexpr unsigned int NUM_SINGLE = static_cast<unsigned int>(MeshArray::TEXCOORDS);
  static constexpr unsigned int NUM_ARRAYS =
      NUM_SINGLE + (static_cast<unsigned int>(MeshArray::NONE) - NUM_SINGLE) * MAX_SETS;

  static constexpr unsigned int indexOf(MeshArray kind, unsigned int set) {
    unsigned int const row = static_cast<unsigned int>(kind);
    return row < NUM_SINGLE ? row : NUM_SINGLE + (row - NUM_SINGLE) * MAX_SETS + set;
  }

 private:
  std::array<RawDataArrayBase*, NUM_ARRAYS> m_arrays{};
  unsigned int m_end = 0;  // one more than the index of the last array in m_arrays
};

}  // namespace pxg::geometry
