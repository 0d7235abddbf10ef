#pragma once

#include <type_traits>
#include <utility>

namespace pxg::geometry {

/// The point by which a spatial structure knows an element. A vector is its own point; for records
/// that carry one, specialise this beside the record:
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
