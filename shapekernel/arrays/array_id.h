#pragma once

#include <compare>
#include <iosfwd>

#include "shapekernel/foundation/export.h"
#include "shapekernel/foundation/uuid.h"
#include "shapekernel/foundation/zyl_string.h"

namespace pxg::geometry {

/// The identifier and the name of an array in a container. Arrays are found and compared by their
/// identifiers alone. A null identifier stands for no array.
class SHAPEKERNEL_EXPORT ArrayID {
 public:
  static constexpr unsigned int m_serializeVersion = 0;

  ArrayID() = default;
  ArrayID(VrnUuid const& uuid) : m_uuid(uuid) {}
  ArrayID(ZYLString const& guidText, ZYLString const& name, bool persistent)
      : m_uuid(guidText), m_name(name), m_persistent(persistent) {}

  bool operator==(ArrayID const& other) const { return m_uuid == other.m_uuid; }
  auto operator<=>(ArrayID const& other) const { return m_uuid <=> other.m_uuid; }

  VrnUuid const& uuid() const { return m_uuid; }
  bool isNull() const { return m_uuid.isNull(); }
  /// The name of the array for people. It appears in debug output and has no other effect.
  ZYLString const& name() const { return m_name; }
  /// True when the array is stored with its container.
  bool isPersistent() const { return m_persistent; }

  // serialize doesn't write whether the array is persistent, and deserialize doesn't change this
  // setting.
  bool serialize(unsigned int& crc, std::ostream& out) const;
  bool deserialize(unsigned int& crc, std::istream& in);

 protected:
  friend class ArrayContainer;
  void setPersistent(bool persistent) { m_persistent = persistent; }

 private:
  VrnUuid m_uuid;
  ZYLString m_name;
  bool m_persistent = false;
};

}  // namespace pxg::geometry
