#include "shapekernel/arrays/element_format.h"

#include <iostream>

#include "shapekernel/foundation/unaligned.h"

namespace pxg::geometry {

namespace {

template <typename T>
void print(void const* component) {
  std::cerr << loadUnaligned<T>(component);
}

struct TypeInfo {
  char const* name;
  unsigned int size;
  void (*print)(void const* component);
};

constexpr TypeInfo TYPES[] = {
    {"TYPE_FLOAT", 4, print<float>},
    {"TYPE_DOUBLE", 8, print<double>},
    {"TYPE_INT", 4, print<int>},
    {"TYPE_UINT", 4, print<unsigned int>},
    {"TYPE_SHORT", 2, print<short>},
    {"TYPE_USHORT", 2, print<unsigned short>},
    {"TYPE_ID", 4, print<unsigned int>},
    {"TYPE_ID_COMPONENT", 4, print<unsigned int>},
    {"TYPE_CUSTOM", 0, [](void const*) { std::cerr << '*'; }},
    {"TYPE_LINT", 8, print<long long>},
    {"TYPE_ULINT", 8, print<unsigned long long>},
    {"TYPE_LDOUBLE", 8, print<double>},
};

constexpr TypeInfo const* typeInfo(ArrayMemBase::ComponentType type) {
  return type < std::size(TYPES) ? &TYPES[type] : nullptr;
}

/// Returns a * b, or 0 when the product doesn't fit into 32 bits.
unsigned int product(unsigned int a, unsigned int b) {
  auto const bytes = static_cast<unsigned long long>(a) * b;
  return bytes >> 32 ? 0 : static_cast<unsigned int>(bytes);
}

}  // namespace

ArrayMemBase::ArrayMemBase(ComponentType type, unsigned int numComponents)
    : m_componentType(type),
      m_numComponents(numComponents),
      m_componentSize(typeInfo(type) ? typeInfo(type)->size : 0),
      m_elementSize(product(m_componentSize, numComponents)) {}

ArrayMemBase::ArrayMemBase(unsigned int componentSize, unsigned int numComponents)
    : m_componentType(TYPE_CUSTOM),
      m_numComponents(numComponents),
      m_componentSize(componentSize),
      m_elementSize(product(componentSize, numComponents)) {}

void ArrayMemBase::printComponentType() const {
  if (TypeInfo const* const type = typeInfo(m_componentType)) std::cerr << type->name << ' ';
  if (m_componentType == TYPE_CUSTOM) std::cerr << "componentSize(" << m_componentSize << ") ";
  std::cerr << "numComponents(" << m_numComponents << ")" << std::endl;
}

void ArrayMemBase::printComponent(void const* component) const {
  TypeInfo const* const type = typeInfo(m_componentType);
  (type ? type->print : print<unsigned int>)(component);
}

void ArrayMemBase::printElement(void const* element) const {
  std::cerr << '[';
  for (unsigned int i = 0; i < m_numComponents; ++i) {
    if (i) std::cerr << ", ";
    printComponent(static_cast<char const*>(element) + i * m_componentSize);
  }
  std::cerr << ']';
}

void ArrayMemBase::printElements(unsigned int count,
                                 std::function<void const*(unsigned int)> const& elementAt) const {
  for (unsigned int i = 0; i < count; ++i) {
    if (i) std::cerr << ", ";
    if (void const* const element = elementAt(i)) {
      printElement(element);
    } else {
      std::cerr << "[-]";
    }
  }
  std::cerr << std::endl;
}

}  // namespace pxg::geometry
