#pragma once

#include <utility>

#include "kr/ReferenceCount.h"
#include "nq/nq_records.h"

namespace krNQ {

// Deletes the object and clears the pointer.
template <class T>
void nqDelete(T*& ob) {
  nq_delete(&ob);
}

// Owns one kernel object.
class NQShared : public kr::ReferenceCount {
 public:
  explicit NQShared(nq_ob* ob) : m_ob(ob) {}
  ~NQShared() override { nq_delete(&m_ob); }
  NQShared(const NQShared&) = delete;
  NQShared& operator=(const NQShared&) = delete;

  nq_ob* get() const { return m_ob; }
  nq_ob* release() { return std::exchange(m_ob, nullptr); }  // it is the caller's from now on

 private:
  nq_ob* m_ob;
};

// Shares a kernel object with its copies; the last one deletes it.
template <class T>
class NQSharedHandle {
 public:
  NQSharedHandle() = default;
  NQSharedHandle(T* ob) : m_shared(ob ? new NQShared(ob) : nullptr) {}  // takes the object over
  NQSharedHandle(NQShared* shared) : m_shared(shared) {}                // must hold a T
  NQSharedHandle(std::nullptr_t) {}

  T* get() const { return m_shared ? static_cast<T*>(m_shared->get()) : nullptr; }
  T* operator->() const { return get(); }
  explicit operator bool() const { return get(); }
  // The object is the caller's from now on, and gone from all copies of the handle.
  T* release() { return m_shared ? static_cast<T*>(m_shared->release()) : nullptr; }

  friend bool operator==(const NQSharedHandle& a, const NQSharedHandle& b) {
    return a.get() == b.get();
  }
  friend bool operator<(const NQSharedHandle& a, const NQSharedHandle& b) {
    return std::less<>()(a.get(), b.get());
  }

 private:
  kr::Reference<NQShared> m_shared;
};

}  // namespace krNQ
