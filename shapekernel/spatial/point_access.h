#pragma once

#include <type_traits>
#include <utility>

namespace pxg::geometry {

/// Returns the position of an element for spatial data structures. A vector is its own position.
/// For records that contain a position, specialise this template beside the record:
///
///   template <>
///   struct PointAccess<Record> {
///     static math::Vec3<double> const& point(Record const& r) { return r.position; }
///   };
template <typename T>
struct PointAccess {
  static T const& point(T const& element) { return element; }
};

template <typename T>
using PointOf = std::remove_cvref_t<decltype(PointAccess<T>::point(std::declval<T const&>()))>;

}  // namespace pxg::geometry
