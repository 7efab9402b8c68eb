#pragma once

#include <atomic>
#include <utility>

#include "kr/SmallObject.h"
#include "kr/theOnly.h"

namespace QVR::Objects {

// Counted objects start at 0. No function adds a reference for its caller: what is returned is
// borrowed, and whoever wants to keep it holds an AutoPtr or calls AddRef.
class ARefCounted : public kr::SmallObject {
 public:
  ARefCounted() = default;
  ARefCounted(const ARefCounted&) {}
  ARefCounted& operator=(const ARefCounted&) { return *this; }
  virtual ~ARefCounted() = default;

  void AddRef() const { mCount.fetch_add(1, std::memory_order_relaxed); }
  void ReleaseRef() const {
    if (mCount.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
  }
  int RefCount() const { return mCount.load(std::memory_order_acquire); }

 private:
  mutable std::atomic<int> mCount{0};
};

template <class T>
class AutoPtr {
 public:
  AutoPtr(T* object = nullptr) : mObject(object) {
    if (mObject) mObject->AddRef();
  }
  AutoPtr(const AutoPtr& other) : AutoPtr(other.mObject) {}
  AutoPtr(AutoPtr&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
  ~AutoPtr() {
    if (mObject) mObject->ReleaseRef();
  }
  AutoPtr& operator=(AutoPtr other) noexcept {
    std::swap(mObject, other.mObject);
    return *this;
  }

  T* operator->() const { return mObject; }
  operator T*() const { return mObject; }
  T* Get() const { return mObject; }

 private:
  T* mObject;
};

class HeapOperators {};

// Counts the living objects of a class.
template <class T>
class NetObjectCountImpl {
 public:
  static int CurObjectCount() { return Count(); }

 protected:
  NetObjectCountImpl() { ++Count(); }
  NetObjectCountImpl(const NetObjectCountImpl&) { ++Count(); }
  ~NetObjectCountImpl() { --Count(); }

 private:
  struct Counter {
    std::atomic<int> value = 0;
  };
  static std::atomic<int>& Count() { return kr::theOnly<Counter>().value; }
};

}  // namespace QVR::Objects
