#pragma once

#include <atomic>
#include <mutex>

namespace krSupport {

// Base of a class T of which the process has one object, made by the first `instance()` on any
// thread. It lives until `destruct()`, which must not overlap any use of it, and is never deleted
// otherwise. T makes this class its friend and keeps its constructor private.
template <class T>
class Singleton {
 public:
  Singleton(const Singleton&) = delete;
  Singleton& operator=(const Singleton&) = delete;

  static T& instance() {
    if (T* object = sObject.load(std::memory_order_acquire)) return *object;
    const std::lock_guard lock(sCreation);
    if (!sObject) sObject = new T;
    return *sObject;
  }
  static bool exists() { return sObject != nullptr; }
  static void destruct() {
    delete sObject.load();  // what the destructor calls still finds this object
    sObject = nullptr;
  }

 protected:
  Singleton() = default;
  ~Singleton() = default;

 private:
  static inline std::atomic<T*> sObject = nullptr;
  static inline std::mutex sCreation;
};

}  // namespace krSupport
