#pragma once

#include <functional>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// The format of the elements in a memory: each has the same number of components, and all
/// components have the same type.
class SHAPEKERNEL_EXPORT ArrayMemBase {
 public:
  /// The values are stored in files, so they must not change.
  enum ComponentType : unsigned int {
    TYPE_FLOAT = 0,
    TYPE_DOUBLE = 1,
    TYPE_INT = 2,
    TYPE_UINT = 3,
    TYPE_SHORT = 4,
    TYPE_USHORT = 5,
    TYPE_ID = 6,  // id of an element in another array
    // component of an element in another array: element id * number of components + component index
    TYPE_ID_COMPONENT = 7,
    TYPE_CUSTOM = 8,  // bytes without a known type; the caller gives their number
    TYPE_LINT = 9,
    TYPE_ULINT = 10,
    TYPE_LDOUBLE = 11,  // stored as a double
  };

  /// The first constructor is for all component types except TYPE_CUSTOM. The second one makes
  /// components of TYPE_CUSTOM, whose size in bytes the caller chooses.
  ArrayMemBase(ComponentType type, unsigned int numComponents);
  ArrayMemBase(unsigned int componentSize, unsigned int numComponents);

  ComponentType componentType() const { return m_componentType; }
  unsigned int numComponents() const { return m_numComponents; }
  unsigned int componentSize() const { return m_componentSize; }
  /// Returns the size of an element in bytes, 0 when the format is invalid.
  unsigned int elementSize() const { return m_elementSize; }

  bool operator==(ArrayMemBase const&) const = default;

 protected:
  // The functions below write to the standard error stream. printComponent and printElement don't
  // end the line.
  void printComponentType() const;
  void printComponent(void const* component) const;
  void printElement(void const* element) const;
  /// Prints elements 0 to count - 1 in one line. `elementAt` returns the address of an element, or
  /// null when there is none with this id.
  void printElements(unsigned int count,
                     std::function<void const*(unsigned int)> const& elementAt) const;

 private:
  ComponentType m_componentType;
  unsigned int m_numComponents;
  unsigned int m_componentSize;
  unsigned int m_elementSize;
};

}  // namespace pxg::geometry
