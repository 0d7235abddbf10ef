// Objects that count the references to them, and SmartPtr, the pointer that does the counting.

#pragma once

#include <atomic>
#include <type_traits>

#include "shapekernel/foundation/export.h"

namespace pxg::geometry {

struct Atomic {
  using Count = std::atomic<int>;
  static void inc(Count& count) { count.fetch_add(1); }
  static void dec(Count& count) { count.fetch_sub(1); }
  static bool incTestNotZero(Count& count) { return count.fetch_add(1) != -1; }
  static bool decTestZero(Count& count) { return count.fetch_sub(1) == 1; }
};

struct NonAtomic {
  using Count = int;
  static void inc(Count& count) { ++count; }
  static void dec(Count& count) { --count; }
  static bool incTestNotZero(Count& count) { return ++count != 0; }
  static bool decTestZero(Count& count) { return --count == 0; }
};

class SHAPEKERNEL_EXPORT RefCountableBase {
 public:
  RefCountableBase(RefCountableBase const&) {}
  RefCountableBase& operator=(RefCountableBase const&) { return *this; }

 protected:
  RefCountableBase() = default;
  virtual ~RefCountableBase() = default;
  friend struct RefCountedSimpleDeletePolicy;
};

struct RefCountedSimpleDeletePolicy {
  static void free(RefCountableBase const* object) { delete object; }
};

template <typename T>
class SmartPtr;

/// A base class that holds the number of SmartPtrs to the object. A copy of an object starts with a
/// count of 0.
template <typename ThreadingPolicy, typename DeletePolicy>
class RefCountable : public RefCountableBase {
 public:
  RefCountable(RefCountable const& other) : RefCountableBase(other) {}
  RefCountable& operator=(RefCountable const&) { return *this; }

 protected:
  RefCountable() = default;
  ~RefCountable() override = default;

  /// Called once, after the last reference is gone and before the object is destroyed.
  virtual void onDelete() {}

 private:
  template <typename T>
  friend class SmartPtr;

  void ref() const { ThreadingPolicy::inc(m_count); }
  void unref() const {
    if (ThreadingPolicy::decTestZero(m_count)) {
      const_cast<RefCountable*>(this)->onDelete();
      DeletePolicy::free(this);
    }
  }

  mutable typename ThreadingPolicy::Count m_count{0};
};

/// Shares the ownership of a reference-counted object. Copying a SmartPtr costs an atomic
/// operation, so pass plain references to the object into inner loops.
template <typename T>
class SmartPtr {
 public:
  SmartPtr() = default;
  SmartPtr(T* object) : m_object(object) { ref(m_object); }
  SmartPtr(SmartPtr const& other) : SmartPtr(other.m_object) {}
  SmartPtr(SmartPtr&& other) noexcept : m_object(other.m_object) { other.m_object = nullptr; }
  template <typename U>
  requires std::is_convertible_v<U*, T*> SmartPtr(SmartPtr<U> const& other)
      : SmartPtr(other.get()) {}
  ~SmartPtr() { unref(m_object); }

  // Assignment adds the reference to the new object before it removes the one to the old object.
  // Otherwise, assigning a pointer to itself would destroy the object.
  SmartPtr& operator=(SmartPtr const& other) { return *this = other.m_object; }
  SmartPtr& operator=(SmartPtr&& other) noexcept {
    if (this != &other) {
      T* const old = m_object;
      m_object = other.m_object;
      other.m_object = nullptr;
      unref(old);
    }
    return *this;
  }
  SmartPtr& operator=(T* object) {
    ref(object);
    T* const old = m_object;
    m_object = object;
    unref(old);
    return *this;
  }

  T* get() const { return m_object; }
  T* operator->() const { return m_object; }
  T& operator*() const { return *m_object; }
  explicit operator bool() const { return m_object != nullptr; }

  friend bool operator==(SmartPtr const& a, SmartPtr const& b) { return a.m_object == b.m_object; }
  friend bool operator==(SmartPtr const& a, T const* b) { return a.m_object == b; }

 private:
  static void ref(T* object) {
    if (object) counted(*object);
  }
  static void unref(T* object) {
    if (object) released(*object);
  }
  template <typename P, typename D>
  static void counted(RefCountable<P, D> const& object) {
    object.ref();
  }
  template <typename P, typename D>
  static void released(RefCountable<P, D> const& object) {
    object.unref();
  }

  T* m_object = nullptr;
};

/// The base class of all objects in the library that can have several owners.
using Shared = RefCountable<Atomic, RefCountedSimpleDeletePolicy>;

}  // namespace pxg::geometry
