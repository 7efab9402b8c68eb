#pragma once

#include <atomic>
#include <mutex>

#include "kr/theOnly.h"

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
    Place& place = kr::theOnly<Place>();
    if (T* object = place.object.load(std::memory_order_acquire)) return *object;
    const std::lock_guard lock(place.creation);
    if (!place.object) place.object = new T;
    return *place.object;
  }
  static bool exists() { return kr::theOnly<Place>().object != nullptr; }
  static void destruct() {
    std::atomic<T*>& object = kr::theOnly<Place>().object;
    delete object.load();  // what the destructor calls still finds this object
    object = nullptr;
  }

 protected:
  Singleton() = default;
  ~Singleton() = default;

 private:
  struct Place {
    std::atomic<T*> object = nullptr;
    std::mutex creation;
  };
};

}  // namespace krSupport
