#pragma once

#include <sys/single_threaded.h>

#include <cstddef>
#include <utility>

#include "kr/SmallObject.h"
#include "kr/core.h"
#include "kr/functional.h"

namespace kr {

class ImplBase {
 public:
  virtual ~ImplBase() = default;
};

// Both return the new value. As long as the process has one thread, nothing needs a lock.
inline int atomic_increment(int* value) {
  return __libc_single_threaded ? ++*value : __atomic_add_fetch(value, 1, __ATOMIC_RELAXED);
}
inline int atomic_decrement(int* value) {
  return __libc_single_threaded ? --*value : __atomic_sub_fetch(value, 1, __ATOMIC_ACQ_REL);
}

// Base of objects that delete themselves when their last Reference goes. They may also live on
// the stack or be deleted by hand as long as no Reference has held them. A constructor must not
// put `this` into a Reference that ends before the constructor does.
class ReferenceCount : public SmallObject {
 public:
  ReferenceCount() = default;
  ReferenceCount(const ReferenceCount&) {}
  ReferenceCount& operator=(const ReferenceCount&) { return *this; }
  virtual ~ReferenceCount() { KR_CHECK(m_refs == 0 || m_refs == kDying); }

  void ref() const { atomic_increment(&m_refs); }
  void unref() const {
    if (atomic_decrement(&m_refs) == 0) destroy();
  }
  int refs() const { return __atomic_load_n(&m_refs, __ATOMIC_RELAXED); }

 private:
  static constexpr int kDying = -(1 << 30);

  void destroy() const;

  mutable int m_refs = 0;
};

template <class T>
class Reference {
 public:
  using element_type = T;

  Reference(T* object = nullptr) : m_object(object) {
    if (m_object) m_object->ref();
  }
  Reference(const Reference& other) : Reference(other.m_object) {}
  Reference(Reference&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Reference(const Reference<U>& other)
      : Reference(other.get()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Reference(Reference<U>&& other)
  noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
  ~Reference() {
    if (m_object) m_object->unref();
  }

  Reference& operator=(const Reference& other) {
    if (m_object != other.m_object) Reference(other).swap(*this);
    return *this;
  }
  Reference& operator=(Reference&& other) noexcept {
    Reference(std::move(other)).swap(*this);
    return *this;
  }

  void reset() { Reference().swap(*this); }
  void swap(Reference& other) noexcept { std::swap(m_object, other.m_object); }

  T* get() const { return m_object; }
  T* operator->() const {
    KR_CHECK(m_object);
    return m_object;
  }
  T& operator*() const {
    KR_CHECK(m_object);
    return *m_object;
  }
  explicit operator bool() const { return m_object; }

 private:
  template <class U>
  friend class Reference;

  T* m_object;
};

// References and pointers compare and hash by address.
template <class T, class U>
bool operator==(const Reference<T>& a, const Reference<U>& b) {
  return a.get() == b.get();
}
template <class T, class U>
bool operator==(const Reference<T>& a, U* b) {
  return a.get() == b;
}
template <class T>
bool operator==(const Reference<T>& a, std::nullptr_t) {
  return !a.get();
}
template <class T, class U>
bool operator<(const Reference<T>& a, const Reference<U>& b) {
  return std::less<>()(a.get(), b.get());
}
template <class T, class U>
bool operator<(const Reference<T>& a, U* b) {
  return std::less<>()(a.get(), b);
}
template <class T, class U>
bool operator<(U* a, const Reference<T>& b) {
  return std::less<>()(a, b.get());
}

template <class T>
inline constexpr bool relocatable<Reference<T>> = true;

template <class T>
struct hash<Reference<T>> {
  unsigned operator()(const Reference<T>& reference) const { return hash<T*>()(reference.get()); }
};

}  // namespace kr
