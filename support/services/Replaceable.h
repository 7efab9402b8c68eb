#pragma once

#include <atomic>

namespace krSupport {

// Base of an interface T to a service that the host may supply. T's own virtual operations answer
// as if the service weren't there, and serve until the host installs an object derived from it.
template <class T>
class Replaceable {
 public:
  virtual ~Replaceable() = default;

  static T& get() {
    static T* const absent = new T;  // never deleted: a crash may come while the process ends
    T* const installed = sInstalled;
    return installed ? *installed : *absent;
  }

  // The service stays its owner's, who installs null before it ends.
  static void install(T* service) { sInstalled = service; }

 private:
  static inline std::atomic<T*> sInstalled = nullptr;
};

}  // namespace krSupport
