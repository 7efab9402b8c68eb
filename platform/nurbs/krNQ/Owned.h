#pragma once

#include <utility>

#include "nq/nq_records.h"

namespace krNQ {

// The one owner of a kernel object. It stands in for the plain pointer in calls of the kernel.
template <class T>
class Owned {
 public:
  Owned() = default;
  explicit Owned(T* ob) : m_ob(ob) {}  // takes the object over
  Owned(Owned&& other) noexcept : m_ob(other.release()) {}
  Owned& operator=(Owned&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~Owned() { nq_delete(&m_ob); }

  T* get() const { return m_ob; }
  operator T*() const { return m_ob; }
  T* operator->() const { return m_ob; }
  T** address() { return &m_ob; }  // for calls that fill an empty pointer or replace the object
  T* release() { return std::exchange(m_ob, nullptr); }
  void reset(T* ob = nullptr) {
    T* old = std::exchange(m_ob, ob);
    nq_delete(&old);
  }

 private:
  T* m_ob = nullptr;
};

using OwnedSpline = Owned<nq_spline>;
using OwnedCurve = Owned<nq_curve>;
using OwnedSurface = Owned<nq_surface>;

}  // namespace krNQ
