#pragma once

#include <functional>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

/// What the elements of a memory are made of: each of the same number of equal components.
class SHAPEKERNEL_EXPORT ArrayMemBase {
 public:
  /// The numbers are stored in files.
  enum ComponentType : unsigned int {
    TYPE_FLOAT = 0,
    TYPE_DOUBLE = 1,
    TYPE_INT = 2,
    TYPE_UINT = 3,
    TYPE_SHORT = 4,
    TYPE_USHORT = 5,
    TYPE_ID = 6,            // an element of another array
    TYPE_ID_COMPONENT = 7,  // a component of another array: element x components + component
    TYPE_CUSTOM = 8,        // plain bytes, as many as the caller says
    TYPE_LINT = 9,
    TYPE_ULINT = 10,
    TYPE_LDOUBLE = 11,  // stored as a double
  };

  /// For every type but TYPE_CUSTOM, which has no size of its own.
  ArrayMemBase(ComponentType type, unsigned int numComponents);
  ArrayMemBase(unsigned int componentSize, unsigned int numComponents);

  ComponentType componentType() const { return m_componentType; }
  unsigned int numComponents() const { return m_numComponents; }
  unsigned int componentSize() const { return m_componentSize; }
  /// 0 when no element can have this format.
  unsigned int elementSize() const { return m_elementSize; }

  bool operator==(ArrayMemBase const&) const = default;

 protected:
  // These write to the standard error stream; those for one component or element end no line.
  void printComponentType() const;
  void printComponent(void const* component) const;
  void printElement(void const* element) const;
  /// One line of elements; a null pointer stands for one that is missing.
  void printElements(unsigned int count,
                     std::function<void const*(unsigned int)> const& elementAt) const;

 private:
  ComponentType m_componentType;
  unsigned int m_numComponents;
  unsigned int m_componentSize;
  unsigned int m_elementSize;
};

}  // namespace pxg::geometry
