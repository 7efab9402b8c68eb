#pragma once

#include <atomic>

#include "kr/theOnly.h"

namespace krSupport {

// Base of an interface T to a service that the host may supply. T's own virtual operations answer
// as if the service weren't there, and serve until the host installs an object derived from it.
template <class T>
class Replaceable {
 public:
  virtual ~Replaceable() = default;

  static T& get() {
    T* const installed = kr::theOnly<Place>().installed;
    return installed ? *installed : kr::theOnly<T>();
  }

  // The service stays its owner's, who installs null before it ends.
  static void install(T* service) { kr::theOnly<Place>().installed = service; }

 private:
  struct Place {
    std::atomic<T*> installed = nullptr;
  };
};

}  // namespace krSupport
